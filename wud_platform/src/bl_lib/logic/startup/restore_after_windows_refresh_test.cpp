/*
 * Runs saving and restoring against fake drives, a fake machine and a fake environment. The
 * doubles for the eula and the participation hold the user's state, and signals sent through the
 * core make the logic save it. Refresh then moves the saved file to where an old system has it and
 * clears the doubles. Restore is judged by its result, by the state of the doubles and by the
 * files that are left.
 */
#include "restore_after_windows_refresh.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/environment.h"
#include "platform/testing/machine.h"
#include "platform/windows/file_security.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

constexpr const char16_t* kFile = u"C:\\Data\\last_settings.xml";
// What the logic has to derive from kFile: the drive is taken off and the old system's folder put
// in front.
constexpr const char16_t* kOldFile = u"C:\\Windows.old\\Data\\last_settings.xml";

// The answer is filled in even when result is an error. With an error set, a save fails although
// the state itself is unchanged.
struct Eula final : qon::Object<IEula> {
  result_t AcceptSilently() override { return isAccepted = true, qon::sOk; }
  result_t IsAccepted(bool& accepted) override { return accepted = isAccepted, result; }
  bool isAccepted = false;
  result_t result = qon::sOk;
};
// A successful change is passed on to the subscribers, so SetParticipant also makes the logic
// save. With an error set, neither the state changes nor does anybody hear of it.
struct Nyq final
    : qon::Object<INyqParticipation, EventsSubscriptionImpl<INyqParticipationEventsSubscription>> {
  result_t SetParticipant(bool participate) override {
    if (!qon::QON_SUCCEEDED(result)) return result;
    isParticipant = participate;
    NotifySinks(&INyqParticipationEvents::OnParticipationChanged, participate);
    return qon::sOk;
  }
  result_t CheckMembership() override { return isParticipant ? qon::sOk : qon::sFalse; }
  bool isParticipant = false;
  result_t result = qon::sOk;
};

class RestoreAfterWindowsRefreshTest : public ::testing::Test {
 protected:
  RestoreAfterWindowsRefreshTest() {
    core.environment->Set(u"DataFolder", u"C:\\Data");
    core.environment->Set(u"ProductVersion", u"16.0.1.1");
    drives.MakeFolder(u"C:\\Data");
    // Registered before the logic is made, as its constructor subscribes to these events.
    core.Register<INyqParticipationEventsSubscription>(nyq);
    logic = MakeLogic<RestoreAfterWindowsRefresh>(core.Environment(), eula, nyq);
  }
  // What the user had agreed to is in the old system's folder; the new product knows of nothing.
  void Refresh() {
    // Set before the participation, whose change writes the file with both values.
    eula->isAccepted = true;
    nyq->SetParticipant(true);
    drives.MakeFolder(u"C:\\Windows.old\\Data");
    ASSERT_TRUE(windows::MoveFile(kFile, kOldFile, true));
    // Set directly: SetParticipant(false) would send the event and have the logic save once more.
    eula->isAccepted = nyq->isParticipant = false;
  }
  static bool Exists(const char16_t* path) {
    return windows::GetFileAttributes(path) != windows::INVALID_FILE_ATTRIBUTES;
  }

  // Members are destroyed in reverse order, so the logic goes first and the fakes that it works on
  // go last.
  fake::DriveRoot drives;
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<Eula> eula = qon::MakeObject<Eula>();
  const qon::objptr_t<Nyq> nyq = qon::MakeObject<Nyq>();
  qon::objptr_t<RestoreAfterWindowsRefresh> logic;
};

TEST_F(RestoreAfterWindowsRefreshTest, BringsBackWhatTheUserAgreedTo) {
  // Without "C:\Windows.old" there is nothing to read, and that is no error.
  EXPECT_EQ(logic->Restore(), qon::sFalse);  // no refresh
  Refresh();
  EXPECT_EQ(logic->Restore(), qon::sOk);
  EXPECT_TRUE(eula->isAccepted);
  EXPECT_TRUE(nyq->isParticipant);
  // The old file is used once and then deleted.
  EXPECT_FALSE(Exists(kOldFile));
}

TEST_F(RestoreAfterWindowsRefreshTest, AgreesToNothingInTheNameOfAUser) {
  const windows::Sid user = machine->sessions[0].user;
  const auto link = [this](const char16_t* path) {
    ASSERT_TRUE(windows::MoveFile(path, u"C:\\moved"));
    drives.Link(path, u"C:\\moved");
  };
  // The first three rows give one part of the path to a user, the next three put a link in its
  // place. In the last one nothing is forged, but the user has already accepted in the new system.
  const std::function<void()> forgeries[] = {
      [&] { windows::SetFileOwner(u"C:\\Windows.old", user); },
      [&] { windows::SetFileOwner(u"C:\\Windows.old\\Data", user); },
      [&] { windows::SetFileOwner(kOldFile, user); },
      [&] { link(u"C:\\Windows.old"); },
      [&] { link(u"C:\\Windows.old\\Data"); },
      [&] { link(kOldFile); },
      [&] { eula->isAccepted = true; },
  };
  int row = 0;
  for (const auto& forge : forgeries) {
    Refresh();
    forge();
    // The last row accepts the agreement itself, so the state is compared with the one before
    // Restore and not with false.
    const bool wasAccepted = eula->isAccepted;
    EXPECT_EQ(logic->Restore(), qon::sFalse) << row;
    EXPECT_EQ(eula->isAccepted, wasAccepted) << row;
    EXPECT_FALSE(nyq->isParticipant) << row++;
    qon::filesystem::RemoveAll(u"C:\\Windows.old");
    qon::filesystem::RemoveAll(u"C:\\moved");
    // "C:\moved" is a folder after the first two links and a file after the third.
    qon::filesystem::DeleteFile(u"C:\\moved");
  }
  Refresh();
  // TrustedInstaller owns parts of Windows itself, so its files count as the system's.
  windows::SetFileOwner(kOldFile, *windows::ConvertStringSidToSid(windows::kTrustedInstaller));
  EXPECT_EQ(logic->Restore(), qon::sOk);
}

TEST_F(RestoreAfterWindowsRefreshTest, AsksAgainForWhatIsNew) {
  Refresh();
  core.environment->Set(u"ProductVersion", u"16.0.1.2");
  EXPECT_EQ(logic->Restore(), qon::sOk);
  EXPECT_FALSE(eula->isAccepted);
  EXPECT_TRUE(nyq->isParticipant);

  Refresh();
  std::string old = *windows::ReadWholeFile(kOldFile);
  // Searched from the field's name on, so that no other "10" in the file is changed. With "11" in
  // its place the file speaks of another system: nothing is restored, but it is deleted all the
  // same.
  const std::size_t version = old.find("10", old.find("osMajorVersion"));
  ASSERT_NE(version, old.npos);
  drives.Write(kOldFile, old.replace(version, 2, "11"));
  EXPECT_EQ(logic->Restore(), qon::sFalse);
  EXPECT_FALSE(nyq->isParticipant);
  EXPECT_FALSE(Exists(kOldFile));
}

// Accepted alone, the agreement would make a participant of a user who has left.
TEST_F(RestoreAfterWindowsRefreshTest, AcceptsNothingBeforeARefusalIsStored) {
  Refresh();
  nyq->result = qon::eAccessDenied;
  // The participation is stored first, so its error ends Restore before the agreement is touched.
  // The file is still there, and the second call completes both.
  EXPECT_LT(logic->Restore(), 0);
  EXPECT_FALSE(eula->isAccepted);
  EXPECT_TRUE(Exists(kOldFile));
  nyq->result = qon::sOk;
  EXPECT_EQ(logic->Restore(), qon::sOk);
  EXPECT_TRUE(eula->isAccepted);
}

TEST_F(RestoreAfterWindowsRefreshTest, RemembersARefusalAsSoonAsTheDiskHasRoom) {
  fake::StoppedClock clock;
  nyq->SetParticipant(false);
  // The file as it looks with the refusal in it, for comparison at the end.
  const auto refusal = windows::ReadWholeFile(kFile);
  nyq->SetParticipant(true);
  machine->fileErrors[u"C:\\Data"] = 112;
  nyq->SetParticipant(false);
  machine->fileErrors.clear();
  // No further signal is sent after the error is gone. The save that follows can only be the
  // logic's own retry, which the clock has to reach.
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_EQ(windows::ReadWholeFile(kFile), refusal);
}

TEST_F(RestoreAfterWindowsRefreshTest, LeavesAFileThatItCannotRead) {
  Refresh();
  drives.Write(kOldFile, "<broken");
  // Reading fails before the deletion, so the file is kept.
  EXPECT_LT(logic->Restore(), 0);
  EXPECT_TRUE(Exists(kOldFile));
}

TEST_F(RestoreAfterWindowsRefreshTest, KeepsTheOldFileWhenSavingFails) {
  eula->isAccepted = true;
  core.Signals().OnEulaAccepted();
  const auto saved = windows::ReadWholeFile(kFile);
  ASSERT_TRUE(saved);
  EXPECT_THAT(*saved, HasSubstr("16.0.1.1"));
  // The first save fails because the eula gives no answer, the second because the folder refuses
  // to be written.
  eula->result = qon::eNotReady;
  core.Signals().OnPostMigrate();
  eula->result = qon::sOk;
  // The state now differs from the saved one, so a save that went through would change the file.
  // The last signal shows that it does.
  eula->isAccepted = false;
  machine->fileErrors[u"C:\\Data"] = 112;
  core.Signals().OnPostMigrate();
  machine->fileErrors.clear();
  EXPECT_EQ(windows::ReadWholeFile(kFile), saved);
  core.Signals().OnPostMigrate();
  EXPECT_NE(windows::ReadWholeFile(kFile), saved);
}

TEST_F(RestoreAfterWindowsRefreshTest, SavesInPlaceOfWhatIsDamagedOrMissing) {
  drives.Write(kFile, "<broken");
  core.Signals().OnPostMigrate();
  EXPECT_THAT(windows::ReadWholeFile(kFile).value_or(""), HasSubstr("osMajorVersion"));
  windows::DeleteFile(kFile);
  // Both names become folders with something in them, so each has to be removed with its contents
  // before a file can take the name.
  for (const char16_t* ending : {u"", u".new"}) {
    drives.MakeFolder(std::u16string(kFile) + ending + u"\\folder");
  }
  core.Signals().OnPostMigrate();
  EXPECT_THAT(windows::ReadWholeFile(kFile).value_or(""), HasSubstr("osMajorVersion"));
  // Neither "C:\New" nor the folder below it exists, so the save has to make them.
  core.environment->Set(u"DataFolder", u"C:\\New\\Data");
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  EXPECT_TRUE(Exists(u"C:\\New\\Data\\last_settings.xml"));
}

}  // namespace
}  // namespace bl
