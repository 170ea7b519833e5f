// Fills the fields with which statistics describe the operating system. All records that have them
// name them alike.
#pragma once

#include "platform/qon/system_info.h"
#include "platform/windows/machine.h"
#include "qon/exception.h"

namespace bl {

// What the machine does not tell stays as it is.
template <class Event>
void FillOsFields(qon::IServiceLocator* locator, Event& event) {
  event.osType = 1;
  windows::OsVersion version;
  if (windows::GetVersionEx(version)) {
    event.osMajorVer = version.major;
    event.osMinorVer = version.minor;
    event.osBuildNumber = version.build;
    event.osServicePackNumber = version.servicePackMajor;
  }
  std::uint32_t unused = 0;
  bool is64Bit = false;
  if (const auto system = qon::TryGetInterface<qon::ISystemInfo>(locator)) {
    system->Is64BitSystem(unused, is64Bit);
    system->GetEdition(event.osEdition, event.osEditionEx);
  }
  event.osBits = is64Bit ? 64 : 32;
}

}  // namespace bl
