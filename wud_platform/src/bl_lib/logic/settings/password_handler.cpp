#include "password_handler.h"

#include <algorithm>

#include "password_hash.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/clock.h"
#include "qon/security_token.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\password_handler";
constexpr int kFreeGuesses = 5;
constexpr std::uint32_t kGuessPause = 1000;  // in milliseconds
// For so long a window of the settings may stay open, with what has been removed since.
constexpr std::uint64_t kWindowLife = 3600'000;

bool AreEqual(const PasswordSettings& a, const PasswordSettings& b) {
  return a.enabled == b.enabled && a.password == b.password &&
         std::equal(a.areas.begin(), a.areas.end(), b.areas.begin(), b.areas.end(),
                    [](const auto& x, const auto& y) { return x.enabled == y.enabled; });
}

// The handler as a program outside of the host gets it: its user guesses in a line of his own.
class PasswordHandlerForCaller final
    : public qon::Object<IPasswordHandler, IPasswordSettingsEventsSubscription> {
 public:
  PasswordHandlerForCaller(PasswordHandler& handler, windows::Sid user)
      : m_handler(&handler), m_user(std::move(user)) {}

  result_t CheckPassword(const std::u16string& password) override {
    return m_handler->CheckPasswordOf(m_user, password);
  }
  result_t CheckPasswordForArea(const std::u16string& password, const std::string& area) override {
    return m_handler->CheckPasswordForAreaOf(m_user, password, area);
  }

  result_t IsPasswordProtectionEnabled(bool& enabled) override {
    return m_handler->IsPasswordProtectionEnabled(enabled);
  }
  result_t IsPasswordAreaEnabled(const std::string& area, bool& enabled) override {
    return m_handler->IsPasswordAreaEnabled(area, enabled);
  }
  result_t UpdatePassword(const std::u16string& password) override {
    return m_handler->UpdatePassword(password);
  }
  result_t UpdatePasswordSettings(const PasswordSettings& settings) override {
    return m_handler->UpdatePasswordSettings(settings);
  }
  result_t DisablePasswordProtection() override { return m_handler->DisablePasswordProtection(); }
  result_t EnablePasswordProtection() override { return m_handler->EnablePasswordProtection(); }
  result_t UpdatePasswordArea(const std::string& area, bool enabled) override {
    return m_handler->UpdatePasswordArea(area, enabled);
  }

  result_t Subscribe(IPasswordSettingsEvents* sink) override { return m_handler->Subscribe(sink); }
  result_t Unsubscribe(IPasswordSettingsEvents* sink) override {
    return m_handler->Unsubscribe(sink);
  }

 private:
  const qon::objptr_t<PasswordHandler> m_handler;
  const windows::Sid m_user;
};

}  // namespace

const LogicConstructor kConstructor =
    Constructs<PasswordHandler>(0x23A2B984, Inside<IPasswordAreasRegistration, ICallerService>());

PasswordHandler::PasswordHandler(LogicEnvironment& environment) : Logic(environment, "PHandler") {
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

// Checks.

result_t PasswordHandler::GetForCaller(std::uint32_t processId, qon::InterfaceId id, void** out) {
  return Guard([&] {
    windows::Token caller;
    const result_t result = qon::OpenProcessTokenById(processId, caller);
    if (!qon::QON_SUCCEEDED(result)) return result;
    return qon::MakeObject<PasswordHandlerForCaller>(*this, caller.user)->QueryInterface(id, out);
  });
}

// Who has switched the guard on without ever choosing a password must be able to get back in.
result_t PasswordHandler::CheckPasswordOf(const windows::Sid& user,
                                          const std::u16string& password) {
  return Guard([&] {
    Guesses* guesses;
    {
      std::scoped_lock lock(Lock());
      guesses = &m_guesses[user];
    }
    std::scoped_lock turn(guesses->turn);
    const qon::anyptr_t held = GetHeld();
    const auto& settings = *held.As<tessel::cBLBaseSettings>();
    if (!settings.EnablePswrdProtect || settings.m_PrtctPassword.empty()) return kProtectionOff;
    return JudgeGuess(*guesses, settings.m_PrtctPassword, password);
  });
}

// A program tries all short passwords in no time, were it not for the pause. Who asks at such a
// moment while the product stops gets no answer, as there is no pause any more.
result_t PasswordHandler::JudgeGuess(Guesses& guesses, const std::u16string& stored,
                                     const std::u16string& password) {
  if (std::exchange(guesses.stored, stored) != stored) guesses.wrong = 0;
  const bool isStopped = m_stop.Wait(0) == windows::WaitResult::kSignalled;
  if (isStopped && guesses.wrong >= kFreeGuesses) return qon::eCancelled;
  const bool isRight = IsPasswordRight(stored, password);
  if (!isRight) ++guesses.wrong;
  if (guesses.wrong > kFreeGuesses) m_stop.Wait(kGuessPause);
  if (isRight) guesses.wrong = 0;
  return isRight ? qon::sOk : qon::sFalse;
}

result_t PasswordHandler::IsPasswordProtectionEnabled(bool& enabled) {
  return Guard([&] { enabled = ReadPasswordSettings(GetHeld()).enabled; });
}

result_t PasswordHandler::IsPasswordAreaEnabled(const std::string& area, bool& enabled) {
  const result_t result = Guard([&] {
    qon::RequireResult(Tracer(), kSource, 211, "GetAreaValue(area, settingsValue, enabled)",
                       GetArea(GetHeld(), area, enabled));
  });
  return qon::TraceFailedResult(Tracer(), kSource, 66, "UpdateAreaFromSettings(area, enabled)",
                                result);
}

result_t PasswordHandler::CheckPasswordForAreaOf(const windows::Sid& user,
                                                 const std::u16string& password,
                                                 const std::string& area) {
  bool enabled = false;
  const result_t result =
      qon::TraceFailedResult(Tracer(), kSource, 79, "IsPasswordAreaEnabled(area, enabled)",
                             IsPasswordAreaEnabled(area, enabled));
  if (!qon::QON_SUCCEEDED(result)) return result;
  return enabled ? CheckPasswordOf(user, password) : kAreaNotProtected;
}

// Changes.

result_t PasswordHandler::UpdatePassword(const std::u16string& password) {
  QON_TRACE(Tracer(), 700) << "Update pass";
  return Guard([&] {
    const std::u16string stored = HashPassword(password);
    ChangeSettings([&](ProductSettings& settings) { settings.m_PrtctPassword = stored; });
  });
}

result_t PasswordHandler::EnablePasswordProtection() {
  return Guard(
      [&] { ChangeSettings([](ProductSettings& settings) { settings.EnablePswrdProtect = 1; }); });
}

result_t PasswordHandler::DisablePasswordProtection() {
  return Guard([&] {
    ChangeSettings([](ProductSettings& settings) {
      settings.EnablePswrdProtect = 0;
      settings.m_PrtctPassword.clear();
    });
  });
}

result_t PasswordHandler::UpdatePasswordArea(const std::string& area, bool enabled) {
  QON_TRACE(Tracer(), 700) << "Update pass area " << area << " to " << (enabled ? 1 : 0);
  const result_t result = Guard([&] {
    ChangeSettings([&](ProductSettings& settings) {
      qon::RequireResult(Tracer(), kSource, 240, "SetAreaValue(area, settingsValue, enabled)",
                         SetArea(settings, area, enabled));
    });
  });
  return qon::TraceFailedResult(Tracer(), kSource, 116, "UpdateAreaToSettings(area, enabled)",
                                result);
}

result_t PasswordHandler::UpdatePasswordSettings(const PasswordSettings& wanted) {
  QON_TRACE(Tracer(), 700) << "Update pass settings";
  return Guard([&] {
    const bool isNewPassword = wanted.enabled && !wanted.password.empty();
    const std::u16string stored = isNewPassword ? HashPassword(wanted.password) : u"";
    ChangeSettings([&](ProductSettings& settings) {
      for (const auto& [enabled, area] : wanted.areas) {
        qon::CheckResult(SetArea(settings, area, enabled), kSource, 132);
      }
      settings.EnablePswrdProtect = wanted.enabled;
      if (isNewPassword || !wanted.enabled) settings.m_PrtctPassword = stored;
    });
  });
}

// What is to be stored is held before, so that it passes like what others store.
void PasswordHandler::ChangeSettings(const std::function<void(ProductSettings&)>& change) {
  std::scoped_lock changes(m_changes);
  ProductSettings settings = ReadSettings();
  KeepGuards(settings, GetHeld());
  const std::u16string former = settings.m_PrtctPassword;
  change(settings);
  const qon::anyptr_t before = Hold(qon::anyptr_t(settings));
  if (!former.empty()) {
    std::scoped_lock lock(Lock());
    m_removed[former] = windows::GetTickCount64();
  }
  const result_t stored = Guard([&] {
    auto* const tasks = Environment().GetTM();
    return tasks ? tasks->SetProfileInfo(tessel::profile::kProduct, settings)
                 : qon::eNotInitialized;
  });
  if (!qon::QON_SUCCEEDED(stored)) Hold(before);
  qon::RequireResult(
      Tracer(), kSource, 243,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->SetProfileInfo(\"Product\", "
      "settings, 0, 0))",
      stored);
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

// Until the product has brought its settings, the profile has them.
qon::anyptr_t PasswordHandler::GetHeld() {
  {
    std::scoped_lock lock(Lock());
    if (m_held) return m_held;
  }
  const qon::anyptr_t stored(ReadSettings());
  std::scoped_lock lock(Lock());
  if (!m_held) m_held = stored;
  return m_held;
}

qon::anyptr_t PasswordHandler::Hold(qon::anyptr_t settings) {
  std::scoped_lock lock(Lock());
  return std::exchange(m_held, std::move(settings));
}

// What others store.

void PasswordHandler::OnCustomizeSettings(const std::string&, qon::RecordRef settings,
                                          std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  const bool isProduct = settings.IsBasedOn(tessel::cBLBaseSettings::serid);
  if (isProduct && direction == tessel::kSettingsStored) KeepGuards(settings, GetHeld());
}

void PasswordHandler::KeepGuards(qon::RecordRef settings, qon::RecordRef held) {
  auto& stored = *settings.As<tessel::cBLBaseSettings>();
  const auto& own = *held.As<tessel::cBLBaseSettings>();
  std::scoped_lock lock(Lock());
  if (!own.m_PrtctPassword.empty()) {
    stored.m_PrtctPassword = own.m_PrtctPassword;
  } else if (WasRemovedLately(stored.m_PrtctPassword)) {
    stored.m_PrtctPassword.clear();
    stored.EnablePswrdProtect = 0;
  }
  if (!own.EnablePswrdProtect) return;
  stored.EnablePswrdProtect = 1;
  for (const auto& [enabled, area] : ReadPasswordSettings(held).areas) {
    if (enabled) SetArea(settings, area, true);
  }
}

bool PasswordHandler::WasRemovedLately(const std::u16string& password) const {
  const auto removed = m_removed.find(password);
  return removed != m_removed.end() && windows::GetTickCount64() - removed->second < kWindowLife;
}

void PasswordHandler::OnSettingsApplied(qon::RecordRef settings) { Hold(settings.Copy()); }

// The product may be brought older settings last, when some are stored at once.
void PasswordHandler::OnSettingsChanged(qon::RecordRef oldSettings, qon::RecordRef newSettings) {
  if (AreEqual(ReadPasswordSettings(newSettings), ReadPasswordSettings(oldSettings))) return;
  QON_TRACE(Tracer(), 700) << "Pass settings changed";
  const qon::anyptr_t changed = newSettings.Copy();
  {
    std::scoped_lock lock(Lock());
    if (m_held) KeepGuards(changed, m_held);
    m_held = changed;
  }
  if (IsStopping()) return;
  PasswordSettings told = ReadPasswordSettings(changed);
  told.password.clear();
  TellAsync(GetListeners(), &IPasswordSettingsEvents::OnPasswordSettingsChanged, told);
}

// Areas.

// Null for an unknown area, and in settings that don't have its switch.
const qon::Field* PasswordHandler::FindSwitch(qon::RecordRef settings, const std::string& area) {
  std::scoped_lock lock(Lock());
  const auto known = m_areas.find(area);
  if (known == m_areas.end()) return nullptr;
  const qon::Field* const field = settings.Type()->Find(known->second);
  return field && field->type->kind == qon::ValueKind::kUnsigned ? field : nullptr;
}

result_t PasswordHandler::GetArea(qon::RecordRef settings, const std::string& area, bool& enabled) {
  const qon::Field* const field = FindSwitch(settings, area);
  if (!field) return qon::eNotFound;
  enabled = qon::ReadUnsigned(*field->type, field->locate(settings.Value())) != 0;
  return qon::sOk;
}

result_t PasswordHandler::SetArea(qon::RecordRef settings, const std::string& area, bool enabled) {
  const qon::Field* const field = FindSwitch(settings, area);
  if (!field) return qon::eNotFound;
  qon::WriteUnsigned(*field->type, field->locate(settings.Value()), enabled);
  return qon::sOk;
}

PasswordSettings PasswordHandler::ReadPasswordSettings(qon::RecordRef settings) {
  const auto* const product = settings.As<tessel::cBLBaseSettings>();
  qon::Check(product != nullptr, kSource, 270);
  PasswordSettings result{.enabled = product->EnablePswrdProtect != 0,
                          .password = product->m_PrtctPassword};
  std::scoped_lock lock(Lock());
  for (const auto& [area, setting] : m_areas) {
    bool enabled = false;
    qon::CheckResult(GetArea(settings, area, enabled), kSource, 274);
    result.areas.push_back({enabled, area});
  }
  return result;
}

}  // namespace bl
