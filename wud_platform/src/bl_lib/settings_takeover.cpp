#include "settings_takeover.h"

#include <bit>

#include "platform/windows/clock.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "upgrade/settings_upgrader.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

using qon::result_t;
using tessel::RegistryKey;
using Storage = qon::objptr_t<IPersistentStorage>;
using Value = qon::objptr_t<IPersistentValue>;

constexpr std::uint64_t kLongestWait = 3 * qon::in_file_time::kDay;
constexpr std::uint32_t kTriesInFourMinutes = 9, kTriesInAnHour = 16;
// Times of files that are none.
constexpr std::uint64_t kNoFile = 0;
constexpr std::uint64_t kUnseen = 1;  // nobody can tell whether there is one

Value OpenTime(const Storage& storage, const char* name) {
  return OpenPersistentValue<std::uint64_t>(storage, "", name, 0);
}
std::uint64_t GetTime(const Value& value) { return GetPersistentValue<std::uint64_t>(value); }
void SetTime(const Value& value, std::uint64_t time) { SetPersistentValue(value, time); }

Value OpenDone(const Storage& storage) { return OpenTime(storage, "SettingsTakenOver"); }

Value OpenSettingsLeft(const Storage& storage) {
  return OpenPersistentValue<qon::Blob>(storage, "", "SettingsLeft", {}, kSecret);
}
RegistryKey GetSettingsLeft(const Value& value) {
  const auto stored = GetPersistentValue<qon::Blob>(value);
  RegistryKey left;
  tessel::ReadSettingsFile({reinterpret_cast<const char*>(stored.data()), stored.size()}, left);
  return left;
}
void SetSettingsLeft(const Value& value, const RegistryKey& left) {
  const std::string text = tessel::WriteSettingsFile(left);
  SetPersistentValue(value, qon::Blob(text.begin(), text.end()));
}

// Empty while the host does not tell.
std::u16string GetPath(const LogicAccessories& product) {
  const std::u16string folder = product.GetEnvironmentString(u"ProductRoot");
  return folder.empty() ? folder : qon::filesystem::Join(folder, u"install.cfg");
}

// Only "not found" means that there is none: a disk may refuse a look.
std::uint64_t FindFile(const LogicAccessories& product) {
  std::uint64_t time = kUnseen;
  TryThreeTimes([&] {
    const std::u16string path = GetPath(product);
    if (path.empty()) return qon::eNotReady;
    windows::FileData file;
    if (windows::GetFileData(path, file)) {
      time = file.lastWriteTime;
      return qon::sOk;
    }
    const std::uint32_t error = windows::GetLastError();
    const bool isMissing =
        error == windows::ERROR_FILE_NOT_FOUND || error == windows::ERROR_PATH_NOT_FOUND;
    if (isMissing) time = kNoFile;
    return isMissing ? qon::sOk : qon::Win32ErrorToResult(error);
  });
  return time;
}

// Whether it may be the one that is due: either may be unseen.
bool IsDue(std::uint64_t file, std::uint64_t due) {
  return due != kNoFile && file != kNoFile && (file == due || file == kUnseen || due == kUnseen);
}

}  // namespace

bool AreOldSettingsDue(const LogicAccessories& product, const Value& failed) {
  const std::uint64_t due = GetTime(failed);
  return due != kNoFile && IsDue(FindFile(product), due);
}

void ForgetOldSettings(const Storage& storage) {
  const Value due = OpenTime(storage, kFailedTakeover);
  if (GetTime(due) == kNoFile) return;
  SetTime(OpenDone(storage), GetTime(due));
  SetTime(due, kNoFile);
}

void NoteOwnChange(const Storage& storage, std::u16string_view name, qon::RecordRef before,
                   qon::RecordRef after) {
  if (GetTime(OpenTime(storage, kFailedTakeover)) == kNoFile) return;
  RegistryKey former, present;
  DescribeSettings(name, before, former);
  DescribeSettings(name, after, present);
  const Value value = OpenSettingsLeft(storage);
  PersistentLockGuard lock(*value);
  RegistryKey left = GetSettingsLeft(value);
  FollowChange(former, present, left);
  SetSettingsLeft(value, left);
}

SettingsTakeover::SettingsTakeover(LogicEnvironment& environment, Storage storage)
    : LogicAccessories(environment),
      m_storage(std::move(storage)),
      m_done(OpenDone(m_storage)),
      m_due(OpenTime(m_storage, kFailedTakeover)),
      m_dueSince(OpenTime(m_storage, "SettingsNotTakenOverSince")),
      m_left(OpenSettingsLeft(m_storage)),
      m_tryAgain(GetServiceLocator(), [this] { return TryNow(); }) {
  // So an older version has marked that the user wants others.
  if (GetPersistentValue<qon::Blob>(m_left).size() == 1) ForgetOldSettings(m_storage);
}

void SettingsTakeover::Begin() {
  std::scoped_lock lock(m_lock);
  const std::uint64_t file = FindFile(*this);
  if (file == kNoFile) {
    QON_TRACE(ModuleTracer(), 700) << "bl\tNo upgrade, cfg not exists: " << GetPath(*this);
  } else if (file == GetTime(m_done)) {
    QON_TRACE(ModuleTracer(), 700)
        << "bl\tNo upgrade, cfg was taken over before: " << GetPath(*this);
  } else if (!qon::QON_SUCCEEDED(Attempt(file))) {
    m_tryAgain.TakeLater();
  }
}

void SettingsTakeover::TryAgain() {
  {
    std::scoped_lock lock(m_lock);
    m_tries = 0;
  }
  m_tryAgain.Take();
}

result_t SettingsTakeover::TryNow() {
  std::scoped_lock lock(m_lock);
  if (GetTime(m_due) == kNoFile) return qon::sOk;
  const std::uint64_t file = FindFile(*this);
  if (!IsDue(file, GetTime(m_due)) || file == GetTime(m_done)) {
    // One that was unseen in the first steps may not exist, or have been taken over long before.
    SetDone(GetTime(m_done));
    return qon::sOk;
  }
  // Each attempt stores all settings, and with them all timetables begin anew: from the second hour
  // on they are rare.
  ++m_tries;
  if (m_tries > kTriesInAnHour && !std::has_single_bit(m_tries)) return qon::eNotReady;
  const result_t result = Attempt(file);
  // Some services come late at each start. Before the first user comes nobody misses anything.
  const bool isLast = HasFailedForDays() && m_tries >= kTriesInFourMinutes && file != kUnseen;
  if (qon::QON_SUCCEEDED(result) || !isLast || IsInitMode()) return result;
  QON_TRACE(ModuleTracer(), 300) << "bl\tUpgrade is given up, as it has failed for three days";
  SetDone(file);
  return qon::sOk;
}

bool SettingsTakeover::HasFailedForDays() const {
  const std::uint64_t now = windows::GetSystemTimeAsFileTime(), since = GetTime(m_dueSince);
  return now > since && now - since > kLongestWait;
}

void SettingsTakeover::Stop() {
  m_tryAgain.Cancel();
  std::scoped_lock lock(m_lock);
  if (GetTime(m_due) != kNoFile) NoteSettingsLeft();
}

result_t SettingsTakeover::Attempt(std::uint64_t file) {
  const std::uint64_t now = windows::GetSystemTimeAsFileTime();
  const bool isNew = !IsDue(file, GetTime(m_due));
  if (isNew || now < GetTime(m_dueSince)) SetTime(m_dueSince, now);
  const result_t result = TakeOver(file, isNew);
  if (qon::QON_SUCCEEDED(result)) {
    SetDone(file);
  } else {
    QON_TRACE(ModuleTracer(), 300) << "bl\tUpgrade failed, err = " << qon::Hex(result);
    NoteSettingsLeft();
  }
  return result;
}

result_t SettingsTakeover::TakeOver(std::uint64_t file, bool isNew) {
  SettingsNames changed;
  const result_t found = isNew ? qon::sOk : FindChangesSince(changed);
  if (!qon::QON_SUCCEEDED(found)) return found;
  // Should the machine lose its power now, half of the settings may be the old ones.
  RegistryKey left;
  MarkAsChanged(changed, left);
  SetSettingsLeft(m_left, left);
  SetTime(m_due, file);
  const auto upgrader = upgrade::CreateSettingsUpgrader(&Environment().GetTM(), m_storage);
  if (!upgrader || file == kUnseen) return qon::eNotReady;
  return upgrader->Upgrade(nullptr, GetPath(*this), 0, changed);
}

result_t SettingsTakeover::FindChangesSince(SettingsNames& changed) const {
  RegistryKey settings;
  const result_t result = DescribeSettings(Environment().GetTM(), settings);
  changed = FindChanges(GetSettingsLeft(m_left), settings);
  return result;
}

void SettingsTakeover::SetDone(std::uint64_t file) {
  SetTime(m_done, file);
  SetTime(m_due, kNoFile);
  SetPersistentValue(m_left, qon::Blob());
}

// What nobody tells now is noted after the next attempt, or at the stop.
void SettingsTakeover::NoteSettingsLeft() {
  RegistryKey settings;
  DescribeSettings(Environment().GetTM(), settings);
  PersistentLockGuard lock(*m_left);
  // What was noted before stays: the user may have changed it since.
  CopyKey(GetSettingsLeft(m_left), settings);
  SetSettingsLeft(m_left, settings);
}

}  // namespace bl
