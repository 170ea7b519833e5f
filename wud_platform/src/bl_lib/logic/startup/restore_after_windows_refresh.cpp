/*
 * Keeps what the user has agreed to in an XML file in the data folder, and brings it back from the
 * same place below "Windows.old". Signals and changes of participation lead to
 * SaveRestorableSettings, which collects the present state and replaces the file as a whole.
 * Restore goes the other way: it checks the system, the old folder and each part of the old path,
 * then hands the values to the participation and eula objects and deletes the old file. A failure
 * on either way is thrown, and it leaves the file that was there for the next attempt.
 */
#include "restore_after_windows_refresh.h"

#include "common/own_folder.h"
#include "common/put_in_place.h"
#include "common/system_owned.h"
#include "platform/qon/storage.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

QON_RECORD(bl::RestorableSettings)

namespace bl {
namespace {

constexpr const char* kSource = "logic\\restore_after_windows_refresh";

// Windows 8 is 6.2, so 6.1 is turned down and 6.2 is taken. 10.0 passes by its major number alone.
bool IsRefreshKnown(const qon::OsVersion& version) {
  return version.major > 6 || (version.major == 6 && version.minor >= 2);
}

// The old system keeps its folders below its own: "C:\ProgramData" is in "C:\Windows.old".
std::u16string PathInOldWindows(const std::u16string& oldWindows, const std::u16string& path) {
  // Dropping two characters takes off the drive and its colon: "C:\Data\f.xml" becomes
  // "C:\Windows.old" and "\Data\f.xml". The result is on the drive of the old system, whatever
  // drive the path was on.
  qon::Check(path.size() >= 3, kSource, 0);
  return oldWindows + path.substr(2);
}

qon::objptr_t<qon::IStorage> OpenFile(qon::IServiceLocator* locator, const std::u16string& path,
                                      bool readOnly, std::uint32_t line) {
  qon::objptr_t<qon::IStorage> storage;
  const auto factory = qon::GetInterface<qon::IXmlStorageFactory>(locator);
  qon::CheckResult(factory->CreateXmlStorageFromFile(path, readOnly, storage.Ref()), kSource, line);
  return storage;
}

// Where no old system is, anybody can make a folder of that name. A link among the parts would lead
// to a file that has another purpose.
bool BelongsToSystem(const std::u16string& path, std::vector<windows::File>& parts) {
  // The search starts behind "C:\", so the drive itself is not checked.
  // "C:\Windows.old\Data\f.xml" is checked as "C:\Windows.old", then "C:\Windows.old\Data", and at
  // npos as the whole path, after which the loop ends.
  for (std::size_t end = 2; end != path.npos;) {
    end = path.find(u'\\', end + 1);
    if (!OpenSystemOwned(path.substr(0, end), parts.emplace_back())) return false;
  }
  return true;
}

RestorableSettings ReadSettings(qon::IServiceLocator* locator, const std::u16string& path) {
  const auto serializer = qon::GetInterface<qon::IStorageSerializer>(locator);
  const auto storage = OpenFile(locator, path, /*readOnly=*/true, 311);
  RestorableSettings settings;
  // A damaged file throws here, before RestoreFrom has changed or deleted anything.
  qon::CheckResult(serializer->Deserialize(storage.Get(), settings), kSource, 315);
  return settings;
}

// Beside the old file, which may be damaged, and then into its place. Users may have made a folder
// of either name.
void WriteSettings(qon::IServiceLocator* locator, const std::u16string& path,
                   RestorableSettings settings) {
  const std::u16string written = path + u".new";
  MakeOwnFolder(std::u16string(qon::filesystem::GetParentPath(path)));
  // An earlier save may have stopped halfway and left its file under this name.
  RemoveEntry(written);
  const auto serializer = qon::GetInterface<qon::IStorageSerializer>(locator);
  const auto storage = OpenFile(locator, written, /*readOnly=*/false, 296);
  qon::CheckResult(serializer->Serialize(storage.Get(), settings), kSource, 298);
  // An error in writing has to show up here, while the file in place is still the old one.
  qon::CheckResult(storage->Flush(), kSource, 299);
  if (qon::filesystem::CheckIsDirectory(path) == qon::sOk) RemoveEntry(path);
  if (!PutInPlace(written, path)) throw qon::SystemException(kSource, 299, u"");
}

}  // namespace

// IEula and INyqParticipation are what the constructor takes besides the environment, in the same
// order.
const LogicConstructor kConstructor =
    Constructs<RestoreAfterWindowsRefresh, IEula, INyqParticipation>(
        0xB9891AA7, Inside<IRestoreAfterWindowsRefresh>());

RestoreAfterWindowsRefresh::RestoreAfterWindowsRefresh(LogicEnvironment& environment,
                                                       qon::objptr_t<IEula> eula,
                                                       qon::objptr_t<INyqParticipation> nyqInfo)
    : Logic(environment, "RestoreAfterWindowsRefresh"),
      m_eula(std::move(eula)),
      m_nyqInfo(std::move(nyqInfo)) {
  using Self = RestoreAfterWindowsRefresh;
  Connect(Signals().OnPostMigrate, &Self::SaveRestorableSettings);
  Connect(Signals().OnPostInstall, &Self::OnPostInstall);
  Connect(Signals().OnPostOsUpgrade, &Self::SaveRestorableSettings);
  Connect(Signals().OnEulaAccepted, &Self::SaveRestorableSettings);
  SubscribeEvents<INyqParticipationEventsSubscription>(this);
}

// The new value is not taken from the argument: GetRestorableSettings asks for the membership
// itself.
result_t RestoreAfterWindowsRefresh::OnParticipationChanged(bool) {
  SaveRestorableSettings();
  return qon::sOk;
}

// Until it is done: a refusal must not be forgotten.
void RestoreAfterWindowsRefresh::SaveRestorableSettings() {
  // Each attempt also collects the state again, so a late one stores what holds then and not what
  // held at the signal.
  RetryUntilDone(&RestoreAfterWindowsRefresh::WriteRestorableSettings);
}

void RestoreAfterWindowsRefresh::WriteRestorableSettings() {
  std::scoped_lock lock(m_saveLock);
  // The settings are complete before WriteSettings begins, so a failed question to the eula leaves
  // the disk untouched.
  WriteSettings(GetServiceLocator(), GetStoragePath(), GetRestorableSettings());
  QON_TRACE(Tracer(), 700) << "Restorable settings have been saved.";
}

bool RestoreAfterWindowsRefresh::IsEulaAccepted() const {
  bool isAccepted = false;
  // A failure must not pass for "not accepted": a save would then replace a good version with an
  // empty one.
  qon::CheckResult(m_eula->IsAccepted(isAccepted), kSource, 235);
  return isAccepted;
}

RestorableSettings RestoreAfterWindowsRefresh::GetRestorableSettings() const {
  const bool isEulaAccepted = IsEulaAccepted();
  qon::OsVersion version;
  qon::CheckResult(qon::GetOsVersion(version), kSource, 241);
  return {.useNyq = m_nyqInfo->CheckMembership() == qon::sOk,
          .versionOfAcceptedEula = isEulaAccepted ? GetProductVersion() : std::u16string(),
          .osMajorVersion = version.major,
          .osMinorVersion = version.minor};
}

// The result is sOk when the file came from the same system version, sFalse when there was nothing
// to bring back, and an error when something was thrown on the way.
result_t RestoreAfterWindowsRefresh::Restore() {
  return Guard([this] {
    qon::OsVersion version;
    if (!qon::QON_SUCCEEDED(qon::GetOsVersion(version)) || !IsRefreshKnown(version)) {
      return qon::sFalse;
    }
    QON_TRACE(Tracer(), 700) << "restoring...";
    const std::u16string windows = windows::SHGetFolderPath(windows::CSIDL_WINDOWS);
    if (windows.empty()) throw qon::SystemException(kSource, 69, u"");
    const std::u16string oldWindows = windows + u".old";
    if (qon::filesystem::CheckExists(oldWindows) != qon::sOk) {
      QON_TRACE(Tracer(), 700) << "Old settings are not found.";
      return qon::sFalse;
    }
    // An agreement accepted in the new system stands, and so does the choice about participation.
    // The old file is neither read nor deleted then.
    if (IsEulaAccepted()) {
      QON_TRACE(Tracer(), 700) << "The user has chosen anew since.";
      return qon::sFalse;
    }
    return RestoreFrom(oldWindows) ? qon::sOk : qon::sFalse;
  });
}

// True says that the file was saved under this system version. The agreement may still be left
// open, when the product has another version by now.
bool RestoreAfterWindowsRefresh::RestoreFrom(const std::u16string& oldWindows) {
  const std::u16string storagePath = GetStoragePath();
  QON_TRACE(Tracer(), 700) << "Windows old path = " << oldWindows;
  QON_TRACE(Tracer(), 700) << "Storage path = " << storagePath;
  const std::u16string oldPath = PathInOldWindows(oldWindows, storagePath);
  std::vector<windows::File> parts;
  if (!BelongsToSystem(oldPath, parts)) {
    QON_TRACE(Tracer(), 300) << "Old settings are not the system's: " << oldPath;
    return false;
  }
  const RestorableSettings settings = ReadSettings(GetServiceLocator(), oldPath);
  // The parts opened for the check are held while the file is read, and are given up before it is
  // deleted.
  parts.clear();
  qon::OsVersion version;
  qon::GetOsVersion(version);
  // After an upgrade to another version the user decides anew.
  const bool isSameSystem =
      settings.osMajorVersion == version.major && settings.osMinorVersion == version.minor;
  if (isSameSystem) {
    // First, as whoever has accepted the agreement takes part until he says no.
    qon::CheckResult(m_nyqInfo->SetParticipant(settings.useNyq), kSource, 0);
    QON_TRACE(Tracer(), 700) << "nyq state has been restored.";
    RestoreEula(settings);
  }
  // Reached for another system version too, so that the file is used up once it has been read.
  // When storing a value throws, it stays and Restore can be called again.
  qon::filesystem::DeleteFile(oldPath);
  return isSameSystem;
}

void RestoreAfterWindowsRefresh::RestoreEula(const RestorableSettings& settings) {
  const std::u16string version = GetProductVersion();
  if (version.empty() || version != settings.versionOfAcceptedEula) {
    QON_TRACE(Tracer(), 700) << "eula state has not been found for current version.";
    return;
  }
  qon::CheckResult(m_eula->AcceptSilently(), kSource, 0);
  QON_TRACE(Tracer(), 700) << "eula state has been restored.";
}

std::u16string RestoreAfterWindowsRefresh::GetStoragePath() const {
  // Expanded at each call, so a save follows a data folder that has been set elsewhere.
  return qon::filesystem::Join(ExpandEnvironmentString(u"%DataFolder%"), u"last_settings.xml");
}

std::u16string RestoreAfterWindowsRefresh::GetProductVersion() const {
  return ExpandEnvironmentString(u"%ProductVersion%", u"16.0.1.596");
}

}  // namespace bl
