/*
 * Fills the registry's tree from a settings file; the file name is a property and has to be set
 * before Init, which reads it once.
 */
#include "platform/tessel/registry.h"

#include "platform/qon/win32_result.h"
#include "platform/tessel/property.h"
#include "platform/windows/file.h"

namespace tessel {

result_t TesselRegistry::Init() {
  // Without a name the tree stays in memory only, which counts as success.
  if (m_fileName.empty()) return qon::sOk;
  const auto content = windows::ReadWholeFile(m_fileName);
  if (!content) return fake::Win32Result(windows::GetLastError());
  return ReadSettingsFile(*content, m_top);
}

result_t TesselRegistry::AccessProperty(PropertyId id, PropertyAccess& access) {
  // How it is opened makes no difference here.
  return id == kFileName ? AccessText(m_fileName, access) : qon::sOk;
}

}  // namespace tessel
