#include "settings_takeover.h"

#include <openssl/evp.h>

#include <algorithm>

#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/registry.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/clock.h"
#include "platform/windows/file.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "upgrade/refusals.h"
#include "upgrade/settings_upgrader.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

using qon::result_t;

constexpr std::uint64_t kLongestWait = 3 * qon::in_file_time::kDay;

qon::objptr_t<IPersistentValue> OpenTime(const qon::objptr_t<IPersistentStorage>& storage,
                                         const char* name) {
  return OpenPersistentValue<std::uint64_t>(storage, "", name, 0);
}
std::uint64_t GetTime(const qon::objptr_t<IPersistentValue>& value) {
  return GetPersistentValue<std::uint64_t>(value);
}

void AddSwitches(const tessel::cProfileTree& profile, tessel::RegistryKey& key) {
  if (profile.isMonitoring) {
    key.SetValue(profile.name, tessel::SettingsValue::Number(profile.m_cfg.enabled));
  }
  for (const tessel::cProfileTree& child : profile.children) AddSwitches(child, key);
}

// What the registry has refused is written anew, and nothing else.
result_t WriteAgain(const qon::objptr_t<IPersistentValue>& value) {
  PersistentLockGuard lock(*value);
  return value->Set(qon::variant_t(value->Get()));
}

}  // namespace

SettingsTakeover::SettingsTakeover(LogicEnvironment& environment,
                                   qon::objptr_t<IPersistentStorage> storage)
    : LogicAccessories(environment),
      m_storage(std::move(storage)),
      m_done(OpenTime(m_storage, "SettingsTakenOver")),
      m_failed(OpenTime(m_storage, kFailedTakeover)),
      m_failedSince(OpenTime(m_storage, "SettingsNotTakenOverSince")),
      m_left(OpenSettingsLeft(m_storage)),
      m_noteOutcome(GetServiceLocator(), [this] { return NoteOutcome(); }) {}

void SettingsTakeover::Begin() {
  const File file = FindFile();
  if (file.time == 0) {
    QON_TRACE(ModuleTracer(), 700) << "bl\tNo upgrade, cfg not exists: " << file.path;
  } else if (file.time == GetTime(m_done)) {
    QON_TRACE(ModuleTracer(), 700) << "bl\tNo upgrade, cfg was taken over before: " << file.path;
  } else {
    Attempt(file);
  }
}

void SettingsTakeover::TryAgain() {
  const std::uint64_t failed = GetTime(m_failed);
  if (failed == 0) return;
  const File file = FindFile();
  if (file.time == failed) Attempt(file);
}

void SettingsTakeover::OnClockSet(std::uint64_t difference) {
  if (GetTime(m_failed) != 0)
    SetPersistentValue(m_failedSince, GetTime(m_failedSince) + difference);
}

void SettingsTakeover::Stop() {
  if (m_noteOutcome.IsAwaited()) NoteOutcome();
}

SettingsTakeover::File SettingsTakeover::FindFile() const {
  std::u16string folder;
  upgrade::Insist([&] {
    folder = GetEnvironmentString(u"ProductRoot");
    return folder.empty() ? qon::eNotReady : qon::sOk;
  });
  File file{qon::filesystem::Join(folder, u"install.cfg")};
  windows::FileData data;
  if (windows::GetFileData(file.path, data)) file.time = data.lastWriteTime;
  return file;
}

void SettingsTakeover::Attempt(const File& file) {
  const std::uint64_t now = windows::GetSystemTimeAsFileTime();
  const bool hasFailed = file.time == GetTime(m_failed);
  if (hasFailed) {
    const qon::Blob settings = DescribeSettings();
    if (settings.empty()) return;  // nobody knows whether they have changed
    if (const char* reason = FindReasonToGiveUp(now, settings)) {
      QON_TRACE(ModuleTracer(), 300)
          << "bl\tUpgrade is given up, as " << reason << ": " << file.path;
      return SetDone(file);
    }
  }
  if (!hasFailed || now < GetTime(m_failedSince)) SetPersistentValue(m_failedSince, now);
  // Should the machine lose its power now, half of the settings may be the old ones.
  m_noteOutcome.Cancel();
  SetPersistentValue(m_left, qon::Blob());
  const result_t result = Upgrade(file);
  if (qon::QON_SUCCEEDED(result)) return SetDone(file);
  QON_TRACE(ModuleTracer(), 300) << "bl\tUpgrade failed, err = " << qon::Hex(result);
  SetPersistentValue(m_left, DescribeSettings());
  SetPersistentValue(m_failed, file.time);
  m_noteOutcome.Take();
}

const char* SettingsTakeover::FindReasonToGiveUp(std::uint64_t now,
                                                 const qon::Blob& settings) const {
  const std::uint64_t since = GetTime(m_failedSince);
  if (now > since && now - since > kLongestWait) return "it has failed for three days";
  const auto left = GetPersistentValue<qon::Blob>(m_left);
  return left.empty() || left == settings ? nullptr : "the settings have changed since it failed";
}

result_t SettingsTakeover::Upgrade(const File& file) const {
  const auto upgrader = upgrade::CreateSettingsUpgrader(Environment().GetTM(), m_storage);
  return upgrader ? upgrader->Upgrade(nullptr, file.path, 0) : qon::eNotInitialized;
}

void SettingsTakeover::SetDone(const File& file) {
  SetPersistentValue(m_done, file.time);
  SetPersistentValue<std::uint64_t>(m_failed, 0);
  m_noteOutcome.Take();
}

result_t SettingsTakeover::NoteOutcome() {
  if (GetTime(m_failed) != 0 && GetPersistentValue<qon::Blob>(m_left).empty()) {
    SetPersistentValue(m_left, DescribeSettings());
    if (GetPersistentValue<qon::Blob>(m_left).empty()) return qon::eNotReady;
  }
  return std::min(
      {WriteAgain(m_done), WriteAgain(m_left), WriteAgain(m_failedSince), WriteAgain(m_failed)});
}

// What the user sets. The mode ends with the first steps.
qon::Blob SettingsTakeover::DescribeSettings() const {
  auto* const tasks = Environment().GetTM();
  tessel::cProductSettings settings;
  tessel::cProfileTree product;
  const auto read = [&](qon::RecordRef record, auto extent) {
    return upgrade::Insist(
        [&] { return tasks->GetProfileInfo(tessel::profile::kProduct, record, extent); });
  };
  if (!tasks || read(settings, tasks->kWhole) < 0 || read(product, tasks->kWithoutSettings) < 0) {
    return {};
  }
  settings.InitMode = 0;
  tessel::RegistryKey described;
  tessel::WriteRecord(settings, described.Create(u"settings"));
  AddSwitches(product, described.Create(u"guards"));
  const std::string text = tessel::WriteSettingsFile(described);
  qon::Blob digest(32);
  const bool isMade =
      EVP_Digest(text.data(), text.size(), digest.data(), nullptr, EVP_sha256(), nullptr) == 1;
  return isMade ? digest : qon::Blob();
}

}  // namespace bl
