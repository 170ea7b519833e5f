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
using Time = StoredValue<std::uint64_t>;

// Times of files that are none.
constexpr std::uint64_t kNoFile = 0;
constexpr std::uint64_t kUnseen = 1;  // nobody has looked yet whether there is one

constexpr std::uint64_t kLongestWait = 3 * qon::in_file_time::kDay;
constexpr std::uint32_t kTriesInFourMinutes = 9, kTriesInThreeDays = 20;
// Each attempt stores all settings, and with them all timetables begin anew: a daily scan must come
// to its turn.
constexpr std::uint32_t kLongestInterval = 24 * 60 * 60 * 1000;

Time OpenDue(const Storage& storage) { return {storage, "", kDueSettings, kNoFile}; }
Time OpenDone(const Storage& storage) { return {storage, "", "SettingsTakenOver", kNoFile}; }
// The user's settings after the last attempt.
StoredValue<qon::Blob> OpenLeft(const Storage& storage) {
  return {storage, "", "SettingsLeft", {}, kSecret};
}

RegistryKey GetLeft(const Storage& storage) {
  const auto stored = OpenLeft(storage).Get();
  RegistryKey left;
  tessel::ReadSettingsFile({reinterpret_cast<const char*>(stored.data()), stored.size()}, left);
  return left;
}
void SetLeft(const Storage& storage, const RegistryKey& left) {
  const std::string text = tessel::WriteSettingsFile(left);
  OpenLeft(storage).Set(qon::Blob(text.begin(), text.end()));
}

// Only "not found" means that there is none: a disk may refuse a look.
bool FindFile(const std::u16string& path, std::uint64_t& time) {
  windows::FileData file;
  const bool isThere = windows::GetFileData(path, file);
  time = isThere ? file.lastWriteTime : kNoFile;
  return isThere || qon::filesystem::CheckExists(path) == qon::sFalse;
}

}  // namespace

bool AreOldSettingsDue(const Storage& storage) { return OpenDue(storage).Get() != kNoFile; }

void SetOldSettingsDone(const Storage& storage) {
  const Time due = OpenDue(storage);
  if (due.Get() == kNoFile) return;
  OpenDone(storage).Set(due.Get());
  due.Set(kNoFile);
  OpenLeft(storage).Set({});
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
  if (OpenLeft(m_storage).Get().size() == 1) SetOldSettingsDone(m_storage);
}

void SettingsTakeover::Begin() {
  if (!AreOldSettingsDue(m_storage)) OpenDue(m_storage).Set(kUnseen);
  TryAgain();
}

void SettingsTakeover::Stop() {
  m_attempt.Cancel();
  std::scoped_lock barrier(m_lock);
}

result_t SettingsTakeover::Attempt() {
  std::scoped_lock lock(m_lock);
  const Time due = OpenDue(m_storage);
  if (due.Get() == kNoFile) return qon::sOk;
  const std::u16string folder = GetEnvironmentString(u"ProductRoot");
  const std::u16string path = qon::filesystem::Join(folder, u"install.cfg");
  std::uint64_t file = kNoFile;
  if (folder.empty() || !FindFile(path, file)) return qon::eNotReady;
  if (file == kNoFile || file == OpenDone(m_storage).Get()) {
    QON_TRACE(ModuleTracer(), 700)
        << "bl\tNo upgrade, cfg " << (file == kNoFile ? "not exists: " : "was taken over before: ")
        << path;
    due.Set(kNoFile);
    return qon::sOk;
  }
  if (file != due.Get()) {  // a new one
    SetLeft(m_storage, {});
    due.Set(file);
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
