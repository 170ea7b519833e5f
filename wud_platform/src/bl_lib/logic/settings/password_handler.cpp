#include "password_handler.h"

#include <algorithm>

#include "password_hash.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/logic_pipeline.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\password_handler";
constexpr int kMostRestores = 10;  // in a row
constexpr int kFreeGuesses = 5;
constexpr std::uint32_t kGuessPause = 1000;  // in milliseconds

// The switch of an area in the settings; null when they have none of that name.
const qon::Field* FindSwitch(qon::RecordRef settings, const std::string& setting) {
  const qon::Field* const field = settings ? settings.Type()->Find(setting) : nullptr;
  return field && field->type->kind == qon::ValueKind::kUnsigned ? field : nullptr;
}

result_t GetAreaValue(qon::RecordRef settings, const std::string& setting, bool& enabled) {
  const qon::Field* const field = FindSwitch(settings, setting);
  if (!field) return qon::eNotFound;
  enabled = qon::ReadUnsigned(*field->type, field->locate(settings.Value())) != 0;
  return qon::sOk;
}

result_t SetAreaValue(qon::RecordRef settings, const std::string& setting, bool enabled) {
  const qon::Field* const field = FindSwitch(settings, setting);
  if (!field) return qon::eNotFound;
  qon::WriteUnsigned(*field->type, field->locate(settings.Value()), enabled);
  return qon::sOk;
}

auto FindArea(std::vector<PasswordAreaState>& areas, const std::string& area) {
  return std::find_if(areas.begin(), areas.end(), [&](const auto& a) { return a.area == area; });
}

void SetArea(PasswordSettings& settings, const std::string& area, bool enabled) {
  const auto known = FindArea(settings.areas, area);
  if (known == settings.areas.end()) {
    settings.areas.push_back({enabled, area});
  } else {
    known->enabled = enabled;
  }
}

bool AreEqual(const PasswordSettings& a, const PasswordSettings& b) {
  return a.enabled == b.enabled && a.password == b.password &&
         std::equal(a.areas.begin(), a.areas.end(), b.areas.begin(), b.areas.end(),
                    [](const auto& x, const auto& y) { return x.enabled == y.enabled; });
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<PasswordHandler>(0x23A2B984, Inside<IPasswordAreasRegistration>());

PasswordHandler::PasswordHandler(LogicEnvironment& environment)
    : Logic(environment, "PHandler"), m_pipeline(CreatePipeline()) {
  Connect(Signals().OnSettingsChanged, &PasswordHandler::OnSettingsChanged);
  Connect(Signals().OnSettingsApplied, &PasswordHandler::OnSettingsApplied);
  Connect(Signals().OnCustomizeSettings, &PasswordHandler::OnCustomizeSettings);
  Connect(Signals().OnStop, &PasswordHandler::OnStop);
  m_stop.Create(false);
}

void PasswordHandler::OnStop() { m_stop.Set(); }

result_t PasswordHandler::RegisterArea(const std::string& area, const std::string& setting) {
  std::scoped_lock lock(Lock());
  m_areas[area] = setting;
  return qon::sOk;
}

// Who has switched the guard on without ever choosing a password must be able to get back in.
result_t PasswordHandler::CheckPassword(const std::u16string& password) {
  return Guard([&] {
    std::scoped_lock turn(m_guesses);
    const PasswordSettings current = GetCurrent();
    if (!current.enabled || current.password.empty()) return kProtectionOff;
    return JudgeGuess(current.password, password);
  });
}

// A program tries all short passwords in no time, were it not for the pause. Who asks at such a
// moment while the product stops gets no answer, as there is no pause any more.
result_t PasswordHandler::JudgeGuess(const std::u16string& stored, const std::u16string& password) {
  if (std::exchange(m_guessed, stored) != stored) m_wrongGuesses = 0;
  const bool isStopped = m_stop.Wait(0) == windows::WaitResult::kSignalled;
  if (isStopped && m_wrongGuesses >= kFreeGuesses) return qon::eCancelled;
  const bool isRight = IsPasswordRight(stored, password);
  if (!isRight) ++m_wrongGuesses;
  if (m_wrongGuesses > kFreeGuesses) m_stop.Wait(kGuessPause);
  if (isRight) m_wrongGuesses = 0;
  return isRight ? qon::sOk : qon::sFalse;
}

result_t PasswordHandler::IsPasswordProtectionEnabled(bool& enabled) {
  return Guard([&] { enabled = GetCurrent().enabled; });
}

result_t PasswordHandler::IsPasswordAreaEnabled(const std::string& area, bool& enabled) {
  return Guard([&] {
    const auto setting = FindSetting(area);
    if (!setting) return qon::eNotFound;
    {
      std::scoped_lock lock(Lock());
      const auto known = FindArea(m_current.areas, area);
      if (known != m_current.areas.end()) {
        enabled = known->enabled;
        return qon::sOk;
      }
    }
    return qon::TraceFailedResult(Tracer(), kSource, 66, "UpdateAreaFromSettings(area, enabled)",
                                  UpdateAreaFromSettings(area, *setting, enabled));
  });
}

result_t PasswordHandler::UpdateAreaFromSettings(const std::string& area,
                                                 const std::string& setting, bool& enabled) {
  return Guard([&] {
    std::scoped_lock changes(m_changes);
    const std::uint64_t version = GetVersion();
    qon::RequireResult(Tracer(), kSource, 211, "GetAreaValue(area, settingsValue, enabled)",
                       GetAreaValue(ReadSettings(), setting, enabled));
    UpdateUnlessOutdated(version, [&](PasswordSettings& held) { SetArea(held, area, enabled); });
  });
}

result_t PasswordHandler::CheckPasswordForArea(const std::u16string& password,
                                               const std::string& area) {
  bool enabled = false;
  const result_t result =
      qon::TraceFailedResult(Tracer(), kSource, 79, "IsPasswordAreaEnabled(area, enabled)",
                             IsPasswordAreaEnabled(area, enabled));
  if (!qon::QON_SUCCEEDED(result)) return result;
  return enabled ? CheckPassword(password) : kAreaNotProtected;
}

// What is stored and what is held change together: a password that could not be stored does not
// open anything.
result_t PasswordHandler::UpdatePassword(const std::u16string& password) {
  QON_TRACE(Tracer(), 700) << "Update pass";
  return Guard([&] {
    const std::u16string stored = HashPassword(password);
    ChangeSettings([&](ProductSettings& settings) { settings.m_PrtctPassword = stored; },
                   [&](PasswordSettings& held) { held.password = stored; });
  });
}

result_t PasswordHandler::EnablePasswordProtection() {
  return Guard([&] {
    ChangeSettings([](ProductSettings& settings) { settings.EnablePswrdProtect = 1; },
                   [](PasswordSettings& held) { held.enabled = true; });
  });
}

result_t PasswordHandler::DisablePasswordProtection() {
  return Guard([&] {
    ChangeSettings(
        [](ProductSettings& settings) {
          settings.EnablePswrdProtect = 0;
          settings.m_PrtctPassword.clear();
        },
        [](PasswordSettings& held) {
          held.enabled = false;
          held.password.clear();
        });
  });
}

result_t PasswordHandler::UpdatePasswordArea(const std::string& area, bool enabled) {
  QON_TRACE(Tracer(), 700) << "Update pass area " << area << " to " << (enabled ? 1 : 0);
  return Guard([&] {
    const auto setting = FindSetting(area);
    if (!setting) return qon::eNotFound;
    return qon::TraceFailedResult(Tracer(), kSource, 116, "UpdateAreaToSettings(area, enabled)",
                                  UpdateAreaToSettings(area, *setting, enabled));
  });
}

result_t PasswordHandler::UpdateAreaToSettings(const std::string& area, const std::string& setting,
                                               bool enabled) {
  return Guard([&] {
    ChangeSettings(
        [&](ProductSettings& settings) {
          qon::RequireResult(Tracer(), kSource, 240, "SetAreaValue(area, settingsValue, enabled)",
                             SetAreaValue(settings, setting, enabled));
        },
        [&](PasswordSettings& held) { SetArea(held, area, enabled); });
  });
}

// What is held of the areas follows when the new settings come back.
result_t PasswordHandler::UpdatePasswordSettings(const PasswordSettings& wanted) {
  QON_TRACE(Tracer(), 700) << "Update pass settings";
  return Guard([&] {
    const bool isNewPassword = wanted.enabled && !wanted.password.empty();
    const std::u16string stored = isNewPassword ? HashPassword(wanted.password) : u"";
    ChangeSettings(
        [&](ProductSettings& settings) {
          for (const auto& [enabled, area] : wanted.areas) {
            const auto setting = FindSetting(area);
            qon::CheckResult(setting ? SetAreaValue(settings, *setting, enabled) : qon::eNotFound,
                             kSource, 132);
          }
          settings.EnablePswrdProtect = wanted.enabled;
          if (isNewPassword || !wanted.enabled) settings.m_PrtctPassword = stored;
        },
        [&](PasswordSettings& held) {
          if (isNewPassword) held.password = stored;
        });
  });
}

PasswordHandler::ProductSettings PasswordHandler::ReadSettings() const {
  auto* const tasks = Environment().GetTM();
  ProductSettings settings;
  qon::RequireResult(
      Tracer(), kSource, 204,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->GetProfileInfo(\"Product\", "
      "settings))",
      tasks ? tasks->GetProfileInfo(tessel::profile::kProduct, settings) : qon::eNotInitialized);
  return settings;
}

// Until the product has brought its settings, nothing is held.
PasswordSettings PasswordHandler::GetCurrent() {
  {
    std::scoped_lock lock(Lock());
    if (m_version != 0) return m_current;
  }
  return ReadCurrent();
}

PasswordSettings PasswordHandler::ReadCurrent() {
  try {
    return ReadPasswordSettings(ReadSettings());
  } catch (...) {
    std::scoped_lock lock(Lock());
    if (m_version == 0 && !m_current.enabled) throw;
    return m_current;
  }
}

void PasswordHandler::ChangeSettings(const std::function<void(ProductSettings&)>& change,
                                     const Update& update) {
  std::scoped_lock changes(m_changes);
  const std::uint64_t version = GetVersion();
  ProductSettings settings = ReadSettings();
  const std::u16string former = settings.m_PrtctPassword;
  KeepOwn(settings);
  change(settings);
  // The settings come back while they are stored, and are compared with it.
  const Own before = ReplaceOwn(settings, former);
  m_storing = std::this_thread::get_id();
  const result_t stored = Guard([&] {
    auto* const tasks = Environment().GetTM();
    return tasks ? tasks->SetProfileInfo(tessel::profile::kProduct, settings)
                 : qon::eNotInitialized;
  });
  m_storing = std::thread::id();
  if (!qon::QON_SUCCEEDED(stored)) {
    std::scoped_lock lock(Lock());
    m_own = before;
  }
  qon::RequireResult(
      Tracer(), kSource, 243,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->SetProfileInfo(\"Product\", "
      "settings, 0, 0))",
      stored);
  UpdateUnlessOutdated(version, update);
  {
    std::scoped_lock lock(Lock());
    ReplaceFormer(m_current);
  }
  CheckOwnLater();
}

PasswordHandler::Own PasswordHandler::ReplaceOwn(const ProductSettings& settings,
                                                 const std::u16string& former) {
  std::scoped_lock lock(Lock());
  Own before = m_own;
  m_own.enabled = settings.EnablePswrdProtect != 0;
  m_own.password = settings.m_PrtctPassword;
  m_own.former.insert({former, before.password});  // others may have stored an older one since
  m_own.former.erase(m_own.password);
  return before;
}

// Settings that a change of the handler's has overtaken bring what it has replaced. Without a
// password there is no guard that they could switch on.
void PasswordHandler::ReplaceFormer(PasswordSettings& settings) const {
  if (!m_own.former.contains(settings.password)) return;
  settings.password = m_own.password;
  settings.enabled = m_own.enabled || (settings.enabled && !m_own.password.empty());
}

void PasswordHandler::KeepOwn(tessel::cBLBaseSettings& settings) {
  std::scoped_lock lock(Lock());
  PasswordSettings kept{.enabled = settings.EnablePswrdProtect != 0,
                        .password = settings.m_PrtctPassword};
  ReplaceFormer(kept);
  if (!m_own.password.empty()) kept.password = m_own.password;
  settings.m_PrtctPassword = kept.password;
  settings.EnablePswrdProtect = kept.enabled || m_own.enabled;
}

// Others may have begun to store settings before a change of the handler's, and end after it.
void PasswordHandler::CheckOwnLater() {
  {
    std::scoped_lock lock(Lock());
    if (m_own.former.empty()) return;
  }
  m_pipeline->Enqueue(LogicPipelineTask::Create([this] { RestoreOwn(); }, u"PHandler").Get());
}

void PasswordHandler::RestoreOwn() {
  std::scoped_lock changes(m_changes);
  RestoreHeldByProduct();
  const ProductSettings stored = ReadSettings();
  ProductSettings own = stored;
  KeepOwn(own);
  if (own.m_PrtctPassword == stored.m_PrtctPassword &&
      own.EnablePswrdProtect == stored.EnablePswrdProtect) {
    m_restored = 0;
    return;
  }
  // Somebody changes each time what is stored, and has the last word.
  if (++m_restored > kMostRestores) return;
  QON_TRACE(Tracer(), 500) << "An older password was stored, restoring the present one";
  ChangeSettings([](ProductSettings&) {}, [](PasswordSettings&) {});
}

// The host may bring the product settings in another order than it has stored them. Later it asks
// for what the product holds, and stores that.
void PasswordHandler::RestoreHeldByProduct() {
  if (GetVersion() == 0) return;  // it holds none yet
  const ProductSyncDataAccessor data(Environment().Core(), true);
  ProductStateData& product = data.GetData().GetStateData();
  ProductSettings own = product.Settings();
  KeepOwn(own);
  product.Set(&tessel::cBLBaseSettings::m_PrtctPassword, own.m_PrtctPassword);
  product.Set(&tessel::cBLBaseSettings::EnablePswrdProtect, own.EnablePswrdProtect);
}

// The product brings its settings after each change, whoever made it: these are the newer ones.
void PasswordHandler::UpdateUnlessOutdated(std::uint64_t version, const Update& update) {
  std::scoped_lock lock(Lock());
  if (m_version == version) update(m_current);
}

void PasswordHandler::Replace(PasswordSettings settings) {
  std::scoped_lock lock(Lock());
  ReplaceFormer(settings);
  m_current = std::move(settings);
  ++m_version;
}

std::uint64_t PasswordHandler::GetVersion() {
  std::scoped_lock lock(Lock());
  return m_version;
}

std::optional<std::string> PasswordHandler::FindSetting(const std::string& area) {
  std::scoped_lock lock(Lock());
  const auto found = m_areas.find(area);
  if (found == m_areas.end()) return std::nullopt;
  return found->second;
}

PasswordSettings PasswordHandler::ReadPasswordSettings(qon::RecordRef settings) {
  const auto* const product = settings.As<tessel::cBLBaseSettings>();
  qon::Check(product != nullptr, kSource, 270);
  PasswordSettings result;
  std::scoped_lock lock(Lock());
  for (const auto& [area, setting] : m_areas) {
    bool enabled = false;
    qon::CheckResult(GetAreaValue(settings, setting, enabled), kSource, 274);
    result.areas.push_back({enabled, area});
  }
  result.enabled = product->EnablePswrdProtect != 0;
  result.password = product->m_PrtctPassword;
  return result;
}

// A window of the settings stores all of them as it has read them, maybe before the password was
// set, or switched off.
void PasswordHandler::OnCustomizeSettings(const std::string&, qon::RecordRef settings,
                                          std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  auto* const product = settings.As<tessel::cBLBaseSettings>();
  if (!product || direction != tessel::kSettingsStored) return;
  std::thread::id own = std::this_thread::get_id();
  if (m_storing.compare_exchange_strong(own, std::thread::id())) return;
  const PasswordSettings current = ReadCurrent();
  if (!current.password.empty()) product->m_PrtctPassword = current.password;
  if (current.enabled) product->EnablePswrdProtect = 1;
  for (const auto& [enabled, area] : current.areas) {
    if (current.enabled && enabled) SetAreaValue(settings, FindSetting(area).value_or(""), true);
  }
  KeepOwn(*product);  // which may not be stored yet
}

void PasswordHandler::OnSettingsApplied(qon::RecordRef settings) {
  Replace(ReadPasswordSettings(settings));
}

void PasswordHandler::OnSettingsChanged(qon::RecordRef oldSettings, qon::RecordRef newSettings) {
  CheckOwnLater();
  PasswordSettings changed = ReadPasswordSettings(newSettings);
  if (AreEqual(changed, ReadPasswordSettings(oldSettings))) return;
  QON_TRACE(Tracer(), 700) << "Pass settings changed";
  Replace(changed);
  changed.password.clear();
  NotifyChange(std::move(changed));
}

void PasswordHandler::NotifyChange(PasswordSettings settings) {
  if (IsStopping()) return;
  const auto notify = [this, settings = std::move(settings)] {
    NotifySinks(&IPasswordSettingsEvents::OnPasswordSettingsChanged, settings);
  };
  m_pipeline->Enqueue(LogicPipelineTask::Create(notify, u"PHandler").Get());
}

}  // namespace bl
