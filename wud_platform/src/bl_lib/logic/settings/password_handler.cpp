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
constexpr const char* kGetArea = "GetAreaValue(area, settingsValue, enabled)";
constexpr const char* kSetArea = "SetAreaValue(area, settingsValue, enabled)";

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

// Who has switched the guard on without ever choosing a password must be able to get back in. A
// program tries all short passwords in no time, were it not for the pause; while the product stops
// there is none, and no answer.
result_t PasswordHandler::CheckPasswordOf(const windows::Sid& user,
                                          const std::u16string& password) {
  return Guard([&]() -> result_t {
    Guesses* guesses;
    {
      std::scoped_lock lock(Lock());
      guesses = &m_guesses[user];
    }
    std::scoped_lock turn(guesses->turn);
    const qon::anyptr_t held = GetHeld();
    const auto& settings = *held.As<tessel::cBLBaseSettings>();
    if (!settings.EnablePswrdProtect || settings.m_PrtctPassword.empty()) return kProtectionOff;
    const bool isPauseDue = guesses->wrong >= kFreeGuesses;
    if (isPauseDue && m_stop.Wait(kGuessPause) == windows::WaitResult::kSignalled) {
      return qon::eCancelled;
    }
    const bool isRight = IsPasswordRight(settings.m_PrtctPassword, password);
    guesses->wrong = isRight ? 0 : guesses->wrong + 1;
    return isRight ? qon::sOk : qon::sFalse;
  });
}

result_t PasswordHandler::IsPasswordProtectionEnabled(bool& enabled) {
  return Guard([&] { enabled = GetHeld().As<tessel::cBLBaseSettings>()->EnablePswrdProtect != 0; });
}

result_t PasswordHandler::IsPasswordAreaEnabled(const std::string& area, bool& enabled) {
  const result_t result = Guard([&] { enabled = SwitchOf(area, GetHeld(), 211, kGetArea) != 0; });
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
  return ChangeSettings(
      [&](ProductSettings& settings) { settings.m_PrtctPassword = HashPassword(password); });
}

result_t PasswordHandler::EnablePasswordProtection() {
  return ChangeSettings([](ProductSettings& settings) { settings.EnablePswrdProtect = 1; });
}

result_t PasswordHandler::DisablePasswordProtection() {
  return ChangeSettings([](ProductSettings& settings) {
    settings.EnablePswrdProtect = 0;
    settings.m_PrtctPassword.clear();
  });
}

result_t PasswordHandler::UpdatePasswordArea(const std::string& area, bool enabled) {
  QON_TRACE(Tracer(), 700) << "Update pass area " << area << " to " << (enabled ? 1 : 0);
  const result_t result = ChangeSettings(
      [&](ProductSettings& settings) { SwitchOf(area, settings, 240, kSetArea) = enabled; });
  return qon::TraceFailedResult(Tracer(), kSource, 116, "UpdateAreaToSettings(area, enabled)",
                                result);
}

result_t PasswordHandler::UpdatePasswordSettings(const PasswordSettings& wanted) {
  QON_TRACE(Tracer(), 700) << "Update pass settings";
  return ChangeSettings([&](ProductSettings& settings) {
    for (const auto& [enabled, area] : wanted.areas) {
      SwitchOf(area, settings, 132, kSetArea) = enabled;
    }
    settings.EnablePswrdProtect = wanted.enabled;
    if (!wanted.enabled) {
      settings.m_PrtctPassword.clear();
    } else if (!wanted.password.empty()) {
      settings.m_PrtctPassword = HashPassword(wanted.password);
    }
  });
}

// What is to be stored is held before, so that it passes like what others store.
result_t PasswordHandler::ChangeSettings(const std::function<void(ProductSettings&)>& change) {
  return Guard([&] {
    std::scoped_lock changes(m_changes);
    ProductSettings settings = ReadSettings();
    KeepGuards(settings);
    const qon::anyptr_t before = GetHeld();
    change(settings);
    Hold(qon::anyptr_t(settings));
    const result_t stored = Guard(
        [&] { return Environment().GetTM().SetProfileInfo(tessel::profile::kProduct, settings); });
    if (!qon::QON_SUCCEEDED(stored)) Hold(before);
    qon::RequireResult(
        Tracer(), kSource, 243,
        "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->SetProfileInfo(\"Product\", "
        "settings, 0, 0))",
        stored);
  });
}

PasswordHandler::ProductSettings PasswordHandler::ReadSettings() const {
  ProductSettings settings;
  qon::RequireResult(
      Tracer(), kSource, 204,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->GetProfileInfo(\"Product\", "
      "settings))",
      Environment().GetTM().GetProfileInfo(tessel::profile::kProduct, settings));
  return settings;
}

// What is in force.

// Until the product has brought its settings, the profile has them.
qon::anyptr_t PasswordHandler::GetHeld() {
  {
    std::scoped_lock lock(Lock());
    if (m_held) return m_held;
  }
  OnSettingsApplied(ReadSettings());
  std::scoped_lock lock(Lock());
  return m_held;
}

void PasswordHandler::OnSettingsApplied(qon::RecordRef settings) {
  std::scoped_lock lock(Lock());
  if (!m_held) m_held = settings.Copy();
}

void PasswordHandler::Hold(qon::anyptr_t settings) {
  std::scoped_lock lock(Lock());
  const std::u16string& password = m_held.As<tessel::cBLBaseSettings>()->m_PrtctPassword;
  if (!password.empty()) m_lastHeld[password] = windows::GetTickCount64();
  m_held = std::move(settings);
}

void PasswordHandler::OnCustomizeSettings(const std::string&, qon::RecordRef settings,
                                          std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  const bool isProduct = settings.IsBasedOn(tessel::cBLBaseSettings::serid);
  if (isProduct && direction == tessel::kSettingsStored) KeepGuards(settings);
}

void PasswordHandler::KeepGuards(qon::RecordRef settings) {
  GetHeld();
  std::scoped_lock lock(Lock());
  const auto& held = *m_held.As<tessel::cBLBaseSettings>();
  auto& stored = *settings.As<tessel::cBLBaseSettings>();
  const auto last = m_lastHeld.find(stored.m_PrtctPassword);
  if (!held.m_PrtctPassword.empty()) {
    stored.m_PrtctPassword = held.m_PrtctPassword;
  } else if (last != m_lastHeld.end() && windows::GetTickCount64() - last->second < kWindowLife) {
    stored.m_PrtctPassword.clear();
    stored.EnablePswrdProtect = 0;
  }
  if (held.EnablePswrdProtect) {
    stored.EnablePswrdProtect = 1;
    for (const auto& [area, setting] : m_areas) {
      if (SwitchOf(area, m_held, 274, kGetArea)) SwitchOf(area, settings, 274, kSetArea) = 1;
    }
  }
  Hold(settings.Copy());
}

// Of several who store settings in the same moment, one with the former password may be the last.
void PasswordHandler::OnSettingsChanged(qon::RecordRef oldSettings, qon::RecordRef newSettings) {
  PasswordSettings told = ReadPasswordSettings(newSettings);
  if (told.password != GetHeld().As<tessel::cBLBaseSettings>()->m_PrtctPassword) {
    FireAsync([this] { ChangeSettings([](ProductSettings&) {}); });
  }
  if (AreEqual(told, ReadPasswordSettings(oldSettings))) return;
  QON_TRACE(Tracer(), 700) << "Pass settings changed";
  told.password.clear();
  if (!IsStopping()) {
    TellAsync(GetListeners(), &IPasswordSettingsEvents::OnPasswordSettingsChanged, told);
  }
}

// Areas.

std::uint32_t& PasswordHandler::SwitchOf(const std::string& area, qon::RecordRef settings,
                                         std::uint32_t line, const char* purpose) {
  std::scoped_lock lock(Lock());
  const auto known = m_areas.find(area);
  const qon::Field* const field =
      known != m_areas.end() ? settings.Type()->Find(known->second) : nullptr;
  const bool isSwitch = field && field->type->kind == qon::ValueKind::kUnsigned &&
                        field->type->size == sizeof(std::uint32_t);
  qon::RequireResult(Tracer(), kSource, line, purpose, isSwitch ? qon::sOk : qon::eNotFound);
  return field->In<std::uint32_t>(settings.Value());
}

PasswordSettings PasswordHandler::ReadPasswordSettings(qon::RecordRef settings) {
  const auto* const product = settings.As<tessel::cBLBaseSettings>();
  qon::Check(product != nullptr, kSource, 270);
  PasswordSettings result{.enabled = product->EnablePswrdProtect != 0,
                          .password = product->m_PrtctPassword};
  std::scoped_lock lock(Lock());
  for (const auto& [area, setting] : m_areas) {
    result.areas.push_back({SwitchOf(area, settings, 274, kGetArea) != 0, area});
  }
  return result;
}

}  // namespace bl
