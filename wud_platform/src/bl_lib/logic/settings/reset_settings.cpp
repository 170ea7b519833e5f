#include "reset_settings.h"

#include <algorithm>

#include "platform/product/tasks.h"
#include "platform/qon/settings_manager.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/text_case.h"
#include "qon/system.h"
#include "upgrade/base_settings.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/password_handler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/src/bl_lib/settings_takeover.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\reset_settings";
constexpr qon::ClassId kWebProtection = 0x549A4573;
constexpr qon::ClassId kProxyProvider = 0xF54C7DA0;

// Stores the default settings of a component as its settings.
class DefaultSettingsReceiver final : public qon::Object<qon::IDefaultSettingsReceiver> {
 public:
  DefaultSettingsReceiver(qon::objptr_t<qon::ISettingsManager> manager, qon::ClassId component)
      : m_manager(std::move(manager)), m_component(component) {}

  result_t OnDefaultSettings(const qon::anyptr_t& settings) override {
    return m_manager->SetComponentSettings(m_component, settings);
  }

 private:
  const qon::objptr_t<qon::ISettingsManager> m_manager;
  const qon::ClassId m_component;
};

void Require(result_t result, std::uint32_t line, const char16_t* failure) {
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::ResultCodeException(kSource, line, result, failure);
  }
}

void ReplaceOrAdd(std::vector<tessel::OrvikUserSettings>& users,
                  const tessel::OrvikUserSettings& user) {
  const auto found = std::find_if(users.begin(), users.end(), [&](const auto& other) {
    return windows::EqualNoCase(other.userId, user.userId);
  });
  if (found == users.end()) {
    users.push_back(user);
  } else {
    *found = user;
  }
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ResetSettings, IVirtualAndSecuredKeyboard, ipm::IIpmUserPreferencesStorage>(
        0x0E19CF29);

ResetSettings::ResetSettings(LogicEnvironment& environment,
                             qon::objptr_t<IVirtualAndSecuredKeyboard> keyboard,
                             qon::objptr_t<ipm::IIpmUserPreferencesStorage> preferences)
    : Logic(environment, "ResetSettings"),
      m_keyboard(std::move(keyboard)),
      m_ipmUserPreferences(std::move(preferences)) {}

result_t ResetSettings::Reset(const std::u16string& userId) {
  QON_TRACE(Tracer(), 700) << "Reset settings";
  const result_t results[] = {
      Guard([&] { ResetProductSettings(); }),
      Guard([&] { ResetSecureBanking(userId); }),
      Guard([&] { SetDefaultSettings(kWebProtection); }),
      m_keyboard->ResetKeyboardSettings(),
      Guard([&] { SetDefaultSettings(kProxyProvider); }),
      Guard([&] { ActivatePlugins(); }),
      Guard([&] { ResetPreferences(userId); }),
  };
  const auto* const failure = std::find_if(std::begin(results), std::end(results), &IsRefused);
  return failure == std::end(results) ? qon::sOk : *failure;
}

void ResetSettings::ResetProductSettings() const {
  tessel::ITaskManager& tasks = Environment().GetTM();
  tessel::cProductSettings running, defaults;
  qon::RequireResult(
      Tracer(), kSource, 64,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->GetProfileInfo(\"Product\", "
      "&cfgOrig))",
      tasks.GetProfileInfo(tessel::profile::kProduct, running));
  qon::RequireResult(
      Tracer(), kSource, 70,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->GetSettingsByLevel("
      "\"Product\", ((tDWORD)-2), ((tBOOL)0), &cfgSpecial))",
      tasks.GetSettingsByLevel(tessel::profile::kProduct, tessel::kSettingsRecommended, false,
                               defaults));
  upgrade::CopyBaseSettingsFields(defaults, running, upgrade::CopyMode::kReset,
                                  /*isGuiController=*/false);
  // The password outlives whatever is stored, but not this.
  const auto password = Environment().Core()->QueryService<IPasswordHandler>();
  const result_t disabled = password ? password->DisablePasswordProtection() : qon::sOk;
  qon::RequireResult(
      Tracer(), kSource, 77,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->SetProfileInfo(\"Product\", "
      "&cfgSpecial, 0, 0))",
      tasks.SetProfileInfo(tessel::profile::kProduct, defaults));
  const auto storage = Environment().Core()->QueryService<IPersistentStorage>();
  if (storage) SetOldSettingsDone(storage);
  qon::CheckResult(disabled, kSource, 77);
}

// The other users keep what they have set.
void ResetSettings::ResetSecureBanking(const std::u16string& userId) const {
  qon::objptr_t<product::IMonitoringTask> task;
  const auto tasks = qon::GetInterface<product::IMonitoringTaskManager>(GetServiceLocator());
  qon::CheckResult(tasks->GetTask(u"Orvik", task.Ref()), kSource, 92);
  qon::anyptr_t defaults, running;
  Require(task->GetDefaultSettings(defaults), 96, u"Can't get default config");
  Require(task->GetSettings(running), 99, u"Can't get settings");
  const qon::anyptr_t settings = qon::RecordRef(defaults).Copy();
  auto* const target = settings.As<tessel::OrvikTaskSettings>();
  const auto* const source = running.As<tessel::OrvikTaskSettings>();
  Require(target ? qon::sOk : qon::eInvalidType, 96, u"Can't get default config");
  Require(source ? qon::sOk : qon::eInvalidType, 99, u"Can't get settings");
  for (const tessel::OrvikUserSettings& user : source->users) {
    if (!windows::EqualNoCase(user.userId, userId)) ReplaceOrAdd(target->users, user);
  }
  Require(task->SetSettings(settings), 121, u"Can't set settings");
}

void ResetSettings::SetDefaultSettings(qon::ClassId component) const {
  QON_TRACE(Tracer(), 700) << "Set default settings for " << qon::Hex(component);
  qon::objptr_t<qon::ISettingsManager> manager;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), manager), kSource, 182);
  const auto receiver = qon::MakeObject<DefaultSettingsReceiver>(manager, component);
  qon::CheckResult(manager->GetDefaultSettings(component, 1, receiver.Get()), kSource, 189);
}

void ResetSettings::ActivatePlugins() const {
  qon::RequireResult(
      Tracer(), kSource, 142,
      "ts_qon::TesselErrorToQonResult(GetLogicEnvironment().GetTM()->EnableProfile("
      "\"PluginActivator\", ((tBOOL)(!((tBOOL)0))), ((tBOOL)(!((tBOOL)0))), 0))",
      Environment().GetTM().EnableProfile(tessel::profile::kPluginActivator, true, true));
}

void ResetSettings::ResetPreferences(const std::u16string& userId) const {
  qon::objptr_t<ipm::IIpmUserPreferences> preferences;
  qon::RequireResult(
      Tracer(), kSource, 150,
      "m_ipmUserPreferences->GetUserPreferences(qon::text::Cast<qon::string8_t>(userId), "
      "userPreferences.Ref())",
      m_ipmUserPreferences->GetUserPreferences(qon::ToUtf8(userId), preferences.Ref()));
  qon::RequireResult(Tracer(), kSource, 151, "userPreferences->ResetUserSettings()",
                     preferences->ResetUserSettings());
}

}  // namespace bl
