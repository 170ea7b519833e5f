/*
 * Checks what SystemEventLog leaves in a fake registry and event log, and the trace text when a
 * step is made to fail. Errors are planted in the fake machine before the step that should meet
 * them.
 */
#include "common/sys_event_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/event_log.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/windows/event_log.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using Kind = SystemEventLog::EventKind;

constexpr const char16_t* kKey =
    u"SYSTEM\\CurrentControlSet\\Services\\EventLog\\Morvath Event Log\\QIV";

class SysEventLog : public ::testing::Test {
 protected:
  fake::Machine machine;
  fake::Host host;
};

TEST_F(SysEventLog, RegistersItsSourceAndWritesEntries) {
  // This object is gone at once, but its registration stays; the next one must replace the old
  // path.
  SystemEventLog(host.Locator(), u"QIV", u"C:\\old.dll");
  SystemEventLog log(host.Locator(), u"QIV", u"C:\\Product\\bl.dll");
  windows::RegistryKey key;
  windows::RegistryValue value;
  ASSERT_EQ(key.Open(windows::HKEY_LOCAL_MACHINE, kKey, windows::KEY_READ), 0u);
  EXPECT_EQ(key.GetValue(u"EventMessageFile", value), 0u);
  EXPECT_EQ(value, windows::RegistryValue::Text(u"C:\\Product\\bl.dll", windows::REG_EXPAND_SZ));

  log.Write(Kind::kInformation, 0x40021235, u"accepted");
  log.Write(Kind::kError, 1, u"");
  log.Write(Kind::kWarning, 1, u"");
  // No enumerator has this number, so it shows what the default case makes of it.
  log.Write(static_cast<Kind>(77), 1, u"");
  const auto events = windows::ReadEvents();
  ASSERT_EQ(events.size(), 4u);
  EXPECT_EQ(events[0].source, u"QIV");
  EXPECT_EQ(events[0].id, 0x40021235u);
  EXPECT_EQ(events[0].text, u"accepted");
  // The types in the order of the writes: information is 4, error 1, warning 2 and a successful
  // audit 8.
  const int types[] = {4, 1, 2, 8};
  for (int i = 0; i < 4; ++i) EXPECT_EQ(events[i].type, types[i]);
}

TEST_F(SysEventLog, TracesWhatFailsAndGoesOn) {
  // Must come before the constructor, which is where the source is registered. The error on the
  // upper key also meets the one below it.
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\SYSTEM"] = windows::ERROR_ACCESS_DENIED;
  SystemEventLog log(host.Locator(), u"QIV", u"C:\\bl.dll");
  EXPECT_THAT(
      host.tracer->Text(),
      HasSubstr(
          "300 SystemEventLog creation failed, winErr: 5, sourceName = QIV, "
          "messageMapModule = C:\\bl.dll\n300 CheckFailedException - . At sys_event_log(51)"));
  log.Write(Kind::kInformation, 1, u"accepted");
  // The entry arrives although its source was never registered.
  EXPECT_EQ(windows::ReadEvents().size(), 1u);

  // The log can still be opened, so this failure comes from the report; 112 is the code of a full
  // disk.
  machine->Part<fake::EventLogErrors>().report = windows::ERROR_DISK_FULL;
  log.Write(Kind::kInformation, 1, u"accepted");
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("300 Failed to write message 'accepted' to system log: 112"));
  machine->Part<fake::EventLogErrors>().open = windows::ERROR_ACCESS_DENIED;
  // Drops the calls made so far. The next list then holds only those of one Write, and shows that
  // nothing is reported after a failed opening.
  machine.calls->Take();
  log.Write(Kind::kInformation, 1, u"accepted");
  EXPECT_THAT(machine.calls->Take(), ::testing::ElementsAre("OpenEventLog QIV"));
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("300 sys_event_log:76(logHandle.IsValid()),(bool) failed: result = 0, "
                        "Failed to open system event log!"));
}

}  // namespace
}  // namespace bl
