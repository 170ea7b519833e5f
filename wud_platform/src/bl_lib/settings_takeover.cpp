#include "settings_takeover.h"

#include "platform/windows/clock.h"
#include "platform/windows/file.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "upgrade/settings_upgrader.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

using qon::result_t;
using tessel::RegistryKey;
using Storage = qon::objptr_t<IPersistentStorage>;
using Value = qon::objptr_t<IPersistentValue>;

// Times of files that are none.
constexpr std::uint64_t kNoFile = 0;
constexpr std::uint64_t kUnseen = 1;  // nobody has looked yet whether there is one

constexpr std::uint64_t kLongestWait = 3 * qon::in_file_time::kDay;
constexpr std::uint32_t kTriesInFourMinutes = 9, kTriesInThreeDays = 20;
// Each attempt stores all settings, and with them all timetables begin anew: a daily scan must come
// to its turn.
constexpr std::uint32_t kLongestInterval = 24 * 60 * 60 * 1000;

std::uint64_t GetTime(const Value& value) { return GetPersistentValue<std::uint64_t>(value); }
void SetTime(const Value& value, std::uint64_t time) { SetPersistentValue(value, time); }

Value OpenDue(const Storage& storage) {
  return OpenPersistentValue<std::uint64_t>(storage, "", kDueSettings, kNoFile);
}
Value OpenDone(const Storage& storage) {
  return OpenPersistentValue<std::uint64_t>(storage, "", "SettingsTakenOver", kNoFile);
}
// The user's settings after the last attempt.
Value OpenLeft(const Storage& storage) {
  return OpenPersistentValue<qon::Blob>(storage, "", "SettingsLeft", {}, kSecret);
}

RegistryKey GetLeft(const Storage& storage) {
  const auto stored = GetPersistentValue<qon::Blob>(OpenLeft(storage));
  RegistryKey left;
  tessel::ReadSettingsFile({reinterpret_cast<const char*>(stored.data()), stored.size()}, left);
  return left;
}
void SetLeft(const Storage& storage, const RegistryKey& left) {
  const std::string text = tessel::WriteSettingsFile(left);
  SetPersistentValue(OpenLeft(storage), qon::Blob(text.begin(), text.end()));
}

// Only "not found" means that there is none: a disk may refuse a look.
bool FindFile(const std::u16string& path, std::uint64_t& time) {
  windows::FileData file;
  const bool isThere = windows::GetFileData(path, file);
  time = isThere ? file.lastWriteTime : kNoFile;
  return isThere || qon::filesystem::CheckExists(path) == qon::sFalse;
}

}  // namespace

bool AreOldSettingsDue(const Storage& storage) { return GetTime(OpenDue(storage)) != kNoFile; }

void SetOldSettingsDone(const Storage& storage) {
  const Value due = OpenDue(storage);
  if (GetTime(due) == kNoFile) return;
  SetTime(OpenDone(storage), GetTime(due));
  SetTime(due, kNoFile);
  SetPersistentValue(OpenLeft(storage), qon::Blob());
}

void NoteOwnChange(const Storage& storage, std::u16string_view name, qon::RecordRef before,
                   qon::RecordRef after) {
  if (!AreOldSettingsDue(storage)) return;
  RegistryKey former, present;
  DescribeSettings(name, before, former);
  DescribeSettings(name, after, present);
  PersistentLockGuard lock(*storage);
  RegistryKey left = GetLeft(storage);
  FollowChange(former, present, left);
  SetLeft(storage, left);
}

SettingsTakeover::SettingsTakeover(LogicEnvironment& environment, Storage storage)
    : LogicAccessories(environment),
      m_storage(std::move(storage)),
      m_triesLeft(kTriesInFourMinutes),
      m_attempt(
          GetServiceLocator(), [this] { return Attempt(); }, {}, kLongestInterval) {
  // By this mark an older version remembered that the user had no use for them any more.
  if (GetPersistentValue<qon::Blob>(OpenLeft(m_storage)).size() == 1) SetOldSettingsDone(m_storage);
}

void SettingsTakeover::Begin() {
  if (!AreOldSettingsDue(m_storage)) SetTime(OpenDue(m_storage), kUnseen);
  TryAgain();
}

void SettingsTakeover::Stop() {
  m_attempt.Cancel();
  std::scoped_lock barrier(m_lock);
}

result_t SettingsTakeover::Attempt() {
  std::scoped_lock lock(m_lock);
  const Value due = OpenDue(m_storage);
  if (GetTime(due) == kNoFile) return qon::sOk;
  const std::u16string folder = GetEnvironmentString(u"ProductRoot");
  const std::u16string path = qon::filesystem::Join(folder, u"install.cfg");
  std::uint64_t file = kNoFile;
  if (folder.empty() || !FindFile(path, file)) return qon::eNotReady;
  if (file == kNoFile || file == GetTime(OpenDone(m_storage))) {
    QON_TRACE(ModuleTracer(), 700)
        << "bl\tNo upgrade, cfg " << (file == kNoFile ? "not exists: " : "was taken over before: ")
        << path;
    SetTime(due, kNoFile);
    return qon::sOk;
  }
  if (file != GetTime(due)) {  // a new one
    SetLeft(m_storage, {});
    SetTime(due, file);
    m_triesLeft = kTriesInThreeDays;
  }
  const result_t result = TakeOver(path);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(ModuleTracer(), 300) << "bl\tUpgrade failed, err = " << qon::Hex(result);
    if (!IsInVain(file)) return result;
    QON_TRACE(ModuleTracer(), 300) << "bl\tUpgrade is given up, as it has failed for three days";
  }
  SetOldSettingsDone(m_storage);
  return qon::sOk;
}

// Before the first user comes nobody misses anything, and some services come late at each start.
// The machine may have been off for weeks since the installation.
bool SettingsTakeover::IsInVain(std::uint64_t file) {
  if (!IsInitMode() && m_triesLeft > 0) --m_triesLeft;
  return m_triesLeft == 0 && file + kLongestWait < windows::GetSystemTimeAsFileTime();
}

// The user keeps what he has changed since the last attempt.
result_t SettingsTakeover::TakeOver(const std::u16string& path) {
  tessel::ITaskManager& tasks = Environment().GetTM();
  RegistryKey left = GetLeft(m_storage), before, after;
  const result_t described = DescribeSettings(tasks, before);
  if (!left.keys.empty() && !qon::QON_SUCCEEDED(described)) return described;
  const SettingsNames changed = FindChanges(left, before);
  // Should the machine lose its power now, half of the others may be the old ones.
  left.keys.EraseIf([&](const RegistryKey& key) { return !changed.contains(key.name); });
  SetLeft(m_storage, left);
  const result_t result =
      upgrade::CreateSettingsUpgrader(&tasks, m_storage)->Upgrade(nullptr, path, 0, changed);
  if (qon::QON_SUCCEEDED(result)) return result;
  DescribeSettings(tasks, after);
  CopyKey(left, after);
  SetLeft(m_storage, after);
  return result;
}

}  // namespace bl
