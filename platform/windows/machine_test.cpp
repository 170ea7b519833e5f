#include "platform/windows/machine.h"

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/event_log.h"
#include "platform/testing/machine.h"
#include "platform/windows/event_log.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/last_error.h"
#include "platform/windows/library.h"
#include "platform/windows/power_status.h"

namespace windows {
namespace {

using testing::ElementsAre;

TEST(Machine, ThreadsActForOthersOnTheirOwn) {
  fake::Machine machine;
  const Sid user = machine->sessions[0].user;
  machine->processes.push_back({.id = 88, .sessionId = 1, .user = user});
  machine->processes.push_back({.id = 89, .terminated = true});
  EXPECT_FALSE(OpenThreadToken());
  EXPECT_EQ(GetLastError(), ERROR_NO_TOKEN);
  const auto token = OpenProcessToken(88);
  ASSERT_TRUE(token && ImpersonateLoggedOnUser(*token));
  EXPECT_EQ(OpenThreadToken()->user, user);
  std::thread([] { EXPECT_FALSE(OpenThreadToken()); }).join();
  RevertToSelf();
  EXPECT_EQ(GetThreadUser(), ConvertStringSidToSid(kLocalSystem));
  EXPECT_FALSE(OpenProcessToken(89) || OpenProcessToken(90));
  std::u16string name, domain;
  ASSERT_TRUE(LookupAccountSid(user, name, domain));
  EXPECT_EQ(domain + u"\\" + name, u"HOME\\User");
  EXPECT_THAT(machine.calls->Take(),
              ElementsAre("ImpersonateLoggedOnUser S-1-5-21-1-2-3-1001", "RevertToSelf"));
}

TEST(Machine, RecordsAndRefusesWhatIsDoneToFiles) {
  fake::DriveRoot drives;
  fake::Machine machine;
  ASSERT_TRUE(CreateDirectory(u"C:\\a") && WriteFileAtomically(u"C:\\a\\b", "x"));
  ASSERT_TRUE(MoveFile(u"C:\\a\\b", u"C:\\c") && DeleteFile(u"C:\\c"));
  EXPECT_THAT(machine.calls->Take(), ElementsAre("CreateDirectory C:\\a", "WriteFile C:\\a\\b",
                                                 "MoveFile C:\\a\\b to C:\\c", "DeleteFile C:\\c"));
  machine->fileErrors[u"C:\\A"] = ERROR_DISK_FULL;
  EXPECT_FALSE(WriteFileAtomically(u"C:\\a\\b", "x"));
  EXPECT_EQ(GetLastError(), ERROR_DISK_FULL);
  EXPECT_TRUE(WriteFileAtomically(u"C:\\ab", "x"));
}

TEST(Machine, RunsOnBatteryWhileItsOwnIsDischarged) {
  fake::DriveRoot drives;
  const std::string supplies = drives.Native() + "/C/supplies";
  EXPECT_FALSE(RunsOnBattery(supplies));
  drives.Write(u"C:\\supplies\\mouse\\status", "Discharging\n");
  drives.Write(u"C:\\supplies\\mouse\\scope", "Device\n");
  EXPECT_FALSE(RunsOnBattery(supplies));
  drives.Write(u"C:\\supplies\\BAT0\\status", "Discharging\n");
  EXPECT_TRUE(RunsOnBattery(supplies));
}

TEST(Machine, HasFoldersForItsUsers) {
  fake::Machine machine;
  const Token user{machine->sessions[0].user}, stranger{*ConvertStringSidToSid(u"S-1-5-21-9")};
  EXPECT_EQ(SHGetFolderPath(CSIDL_DESKTOP, &user), u"C:\\Users\\User\\Desktop");
  EXPECT_EQ(SHGetFolderPath(CSIDL_DESKTOP),
            u"C:\\Windows\\System32\\config\\systemprofile\\Desktop");
  EXPECT_EQ(SHGetFolderPath(CSIDL_DESKTOP, &stranger), u"");
  machine->folders[CSIDL_COMMON_APPDATA] = u"D:\\Data";
  EXPECT_EQ(SHGetFolderPath(CSIDL_COMMON_APPDATA, &stranger), u"D:\\Data");
}

TEST(EventLog, KeepsWhatIsReported) {
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  fake::Machine machine;
  {
    EventLog log(u"Product");
    ASSERT_TRUE(log);
    EXPECT_TRUE(log.Report(EVENTLOG_INFORMATION_TYPE, 0x40021235, u"Принято"));
    EXPECT_TRUE(log.Report(EVENTLOG_ERROR_TYPE, 7, u""));
  }
  const std::vector<Event> events = ReadEvents();
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[0].source, u"Product");
  EXPECT_EQ(events[0].text, u"Принято");
  EXPECT_EQ(events[0].id, 0x40021235u);
  EXPECT_EQ(events[0].time, fake::StoppedClock::kDefaultTime);
  EXPECT_EQ(events[1].type, EVENTLOG_ERROR_TYPE);
  machine->Part<fake::EventLogErrors>().open = ERROR_ACCESS_DENIED;
  EXPECT_FALSE(EventLog(u"Product"));
  EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
}

int Answer() { return 42; }

TEST(Library, IsFoundByItsWindowsName) {
  fake::Machine machine;
  fake::DriveRoot drives;
  machine->libraries[u"made_up.dll"]["Answer"] = reinterpret_cast<void*>(&Answer);
  const ModuleHandle madeUp = LoadLibrary(u"C:\\Folder\\MADE_UP");
  ASSERT_TRUE(madeUp);
  EXPECT_EQ(GetModuleFileName(madeUp), u"C:\\Folder\\MADE_UP.dll");
  EXPECT_EQ(GetProcAddress<int()>(madeUp, "Answer")(), 42);
  EXPECT_FALSE(GetProcAddress(madeUp, "Question"));
  EXPECT_EQ(GetLastError(), ERROR_PROC_NOT_FOUND);
  EXPECT_TRUE(FreeLibrary(madeUp));
  EXPECT_FALSE(FreeLibrary(madeUp));

  EXPECT_FALSE(LoadLibrary(u"none.dll"));
  EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
  drives.Write(u"C:\\Windows\\broken.dll", "no library");
  EXPECT_FALSE(LoadLibrary(u"broken.dll"));
  EXPECT_EQ(GetLastError(), ERROR_BAD_EXE_FORMAT);
}

TEST(Library, LoadsSharedObjectsFromTheDrives) {
  fake::Machine machine;
  fake::DriveRoot drives;
  drives.LinkNative(u"C:\\Program Files\\z.dll", "/usr/lib/x86_64-linux-gnu/libz.so.1");
  const ModuleHandle library = LoadLibrary(u"c:\\program files\\Z.dll");
  ASSERT_TRUE(library);
  const void* function = GetProcAddress(library, "zlibVersion");
  ASSERT_TRUE(function);
  EXPECT_EQ(GetModuleHandleFromAddress(function), library);
  EXPECT_TRUE(FreeLibrary(library));
}

TEST(Library, KnowsTheFileOfACodeAddress) {
  fake::Machine machine;
  const auto fileOf = [](auto* function) {
    return GetModuleFileName(GetModuleHandleFromAddress(reinterpret_cast<void*>(function)));
  };
  EXPECT_EQ(fileOf(&Answer), u"C:\\Program Files\\Morvath Lab\\OXR16.0.1\\oxr.exe");
  EXPECT_EQ(fileOf(&GetDriveType), u"C:\\Program Files\\Morvath Lab\\OXR16.0.1\\libplatform.so");
}

TEST(Library, CarriesResources) {
  fake::Machine machine;
  machine->resources[{"RULES", "XML"}] = {'<', '/', '>'};
  const ModuleHandle program = GetModuleHandle(u"");
  EXPECT_EQ(FindResource(program, "RULES", "XML")->size(), 3u);
  EXPECT_FALSE(FindResource(program, "RULES", "TXT"));
}

}  // namespace
}  // namespace windows
