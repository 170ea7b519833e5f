#include "remote_connection_checker.h"

#include <gmock/gmock.h>

#include "platform/product/process_monitor.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/process_trust.h"
#include "platform/testing/system_info.h"
#include "platform/windows/file.h"
#include "signature/tool/test_authority.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

constexpr const char* kShellExtension = "{8104F165-786B-4A1C-AEED-F9D2D3765388}";
constexpr const char16_t* kUserInterface = u"C:\\Product\\oxrui.exe";

// As much of a program file as its check looks at.
std::string MakeProgram() {
  std::string image(0x200, 'x');
  const std::uint32_t header = 0x80, signature = 0x4550;
  const std::uint16_t mark = 0x5A4D, kind = 0x10B;
  std::memcpy(&image[0], &mark, sizeof mark);
  std::memcpy(&image[0x3C], &header, sizeof header);
  std::memcpy(&image[header], &signature, sizeof signature);
  std::memcpy(&image[header + 0x18], &kind, sizeof kind);
  return image;
}

// What a client gets.
struct Client final : qon::Object<IServiceLocatorReceiver> {
  result_t SetServiceLocator(qon::IServiceLocator* given) override {
    return locator = given, qon::sOk;
  }
  qon::objptr_t<qon::IServiceLocator> locator;
};

class RemoteConnectionCheckerTest : public ::testing::Test {
 protected:
  enum Outcome { kNothing, kLimited, kFull };

  RemoteConnectionCheckerTest() {
    core.environment->Set(u"ProductRoot", u"C:\\Product");
    drives.Write(kUserInterface, signing::SignForTests(MakeProgram(), kUserInterface));
    drives.Write(u"C:\\Product\\dbghelp.prg",
                 signing::CompanionFile(
                     {signing::TestRootRegistry(), signing::TestIntermediateRegistry(), ""}));
  }

  std::uint32_t Start(std::u16string path, std::uint32_t attributes = 0, std::uint32_t flags = 0) {
    machine->processes.push_back({.id = ++lastProcess, .imagePath = path});
    machine->Part<fake::ProcessTrust>().attributes[path] = attributes;
    machine->Part<fake::ProcessTrust>().flags[lastProcess] = flags;
    return lastProcess;
  }
  // The application control still knows it.
  std::uint32_t End(std::uint32_t process) {
    machine->processes.back().terminated = true;
    return process;
  }
  Outcome Connect(std::uint32_t process, const char* clientId = "GUI") {
    const auto client = qon::MakeObject<Client>();
    bool fullAccess = false;
    const result_t result =
        checker->OnRemoteConnection(process, clientId, fullAccess, client.Get());
    if (result != qon::sOk) {
      EXPECT_EQ(result, qon::eAccessDenied);
      EXPECT_FALSE(client->locator);
      return kNothing;
    }
    EXPECT_EQ(fullAccess, bool{qon::TryGetInterface<qon::IEnvironment>(client->locator.Get())});
    return fullAccess ? kFull : kLimited;
  }
  void SetSelfProtection(bool on) {
    ProductSyncDataAccessor data(core.Core(), true);
    data.GetData().GetStateData().Set(&tessel::cProductSettings::EnableSelfProtection, on);
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  qon::objptr_t<RemoteConnectionChecker> checker =
      MakeLogic<RemoteConnectionChecker>(core.Environment());
  std::uint32_t lastProcess = 100;
};

TEST_F(RemoteConnectionCheckerTest, LetsInTheProductsOwnPrograms) {
  const struct {
    const char* peer;
    std::uint32_t process;
    Outcome outcome;
  } peers[] = {
      {"signed, in its place", Start(u"c:\\PRODUCT\\oxrui.exe"), kFull},
      {"unsigned", Start(u"C:\\Tools\\a.exe"), kNothing},
      {"signed, elsewhere", Start(u"C:\\Tools\\b.exe", product::kImageSigned), kFull},
      {"other marks, elsewhere", Start(u"C:\\Tools\\c.exe", ~product::kImageSigned), kNothing},
      {"unknown", Start(u""), kNothing},
      {"gone", 7, kNothing},
      {"ended, in its place", End(Start(kUserInterface, 0, 0x8000)), kNothing},
      {"ended, signed", End(Start(u"C:\\Tools\\b.exe", product::kImageSigned)), kNothing},
  };
  for (const auto& [peer, process, outcome] : peers) {
    EXPECT_EQ(Connect(process), outcome) << peer;
    EXPECT_EQ(Connect(process, kShellExtension), kLimited) << peer;
  }
}

TEST_F(RemoteConnectionCheckerTest, KeepsOutAnInterfaceThatWasChangedAfterItWasSigned) {
  std::string changed = signing::SignForTests(MakeProgram(), kUserInterface);
  changed[0x1FF] ^= 1;
  drives.Write(kUserInterface, changed);
  EXPECT_EQ(Connect(Start(kUserInterface)), kNothing);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("oxrui.exe' is not valid"));
  // The driver has seen the program that runs, not the file as it is now.
  EXPECT_EQ(Connect(Start(kUserInterface, 0, 0x8000)), kFull);
  core.Remove<product::IProcessTools>();
  EXPECT_EQ(Connect(Start(kUserInterface, 0, 0x8000)), kNothing);
}

TEST_F(RemoteConnectionCheckerTest, ChecksNobodyWhereTheProductDoesNotDefendItself) {
  const std::uint32_t stranger = Start(u"C:\\Tools\\a.exe");
  const auto isSkipped = [&] {
    EXPECT_EQ(Connect(stranger), Connect(stranger, kShellExtension));
    return Connect(stranger) == kFull;
  };
  core.lifeCycle->isSelfDefenceAvailable = false;
  EXPECT_TRUE(isSkipped());
  core.lifeCycle->isSelfDefenceAvailable = true;
  SetSelfProtection(false);
  EXPECT_TRUE(isSkipped());
  SetSelfProtection(true);
  for (const char16_t* mask : {u"*", u"c:\\tools\\?.EXE", u"*tools*"}) {
    core.environment->Set(u"SkipRemoteConnectionCheckMask", mask);
    EXPECT_TRUE(isSkipped());
  }
  core.environment->Set(u"SkipRemoteConnectionCheckMask", u"tools\\*");
  EXPECT_EQ(Connect(stranger), kNothing);
}

TEST_F(RemoteConnectionCheckerTest, KnowsTheUserInterfaceWithoutTheApplicationControl) {
  core.Remove<product::IProcessMonitor>();
  EXPECT_EQ(Connect(Start(kUserInterface)), kFull);
  EXPECT_EQ(Connect(End(Start(kUserInterface))), kNothing);
  EXPECT_EQ(Connect(Start(u"C:\\Tools\\oxrui.exe", product::kImageSigned)), kNothing);
  drives.Write(kUserInterface, MakeProgram());
  EXPECT_EQ(Connect(Start(kUserInterface)), kNothing);
}

// The product has no self-defence until it is adapted to the new system.
TEST_F(RemoteConnectionCheckerTest, ChecksAlsoAfterAnUpgradeOfTheSystem) {
  core.lifeCycle->isSelfDefenceAvailable = false;
  core.Get<fake::SystemInfo>().isOsExchanged = true;
  core.Remove<product::IProcessMonitor>();
  core.Remove<product::IProcessTools>();
  const auto isChecked = [&] {
    return Connect(Start(u"C:\\Tools\\a.exe")) == kNothing &&
           Connect(Start(kUserInterface)) == kFull;
  };
  EXPECT_TRUE(isChecked());
  checker = MakeLogic<RemoteConnectionChecker>(core.Environment());
  core.Get<fake::SystemInfo>().isOsExchanged = false;
  EXPECT_TRUE(isChecked()) << "the driver comes with the next start";
}

TEST_F(RemoteConnectionCheckerTest, RemembersTheKeysThatSomebodyKeepsToHimself) {
  const char16_t* const keys = u"C:\\Product\\dbghelp.prg";
  core.Signals().OnObjectInitDone();
  core.WaitForTasks();
  {
    windows::File held;
    ASSERT_TRUE(held.Open(keys, windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
    EXPECT_EQ(Connect(Start(kUserInterface)), kFull);
    drives.Write(kUserInterface, MakeProgram());
    EXPECT_EQ(Connect(Start(kUserInterface)), kNothing);
  }
  EXPECT_TRUE(windows::DeleteFile(keys)) << "updates replace it";
}

// Answers whatever it is asked for.
struct Service final : qon::Object<qon::IObject> {
  result_t QueryInterface(qon::InterfaceId, void** out) override {
    return Object::QueryInterface(qon::IObject::iid, out);
  }
};

TEST_F(RemoteConnectionCheckerTest, GivesTheShellExtensionThreeServices) {
  const auto client = qon::MakeObject<Client>();
  const auto service = qon::MakeObject<Service>();
  bool fullAccess = true;
  checker->OnRemoteConnection(Start(kUserInterface), kShellExtension, fullAccess, client.Get());
  const auto isAnswered = [&](qon::InterfaceId id) {
    qon::objptr_t<qon::IObject> found;
    const result_t result = client->locator->GetService(id, 0, found.RefVoid());
    EXPECT_EQ(result, found ? qon::sOk : qon::eNoInterface);
    return bool(found);
  };
  for (const qon::InterfaceId id : {0xEA513970u, 0xF224B269u, 0x2D3C1251u}) {
    EXPECT_FALSE(isAnswered(id));
    core.Register(id, service.Get());
    EXPECT_TRUE(isAnswered(id));
  }
  EXPECT_FALSE(isAnswered(product::IProcessMonitor::iid));
}

TEST_F(RemoteConnectionCheckerTest, FailsWithoutTheProductsFolder) {
  core.environment->Remove(u"ProductRoot");
  const auto client = qon::MakeObject<Client>();
  bool fullAccess = false;
  EXPECT_LT(checker->OnRemoteConnection(Start(kUserInterface), "GUI", fullAccess, client.Get()), 0);
  EXPECT_FALSE(client->locator);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to expand product root path"));
}

}  // namespace
}  // namespace bl
