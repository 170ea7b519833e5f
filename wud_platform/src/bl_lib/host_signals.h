// Turns what the host tells and asks into signals, to which the components listen, and what they
// answer into results for it: about tasks, their settings and their questions.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "platform/qon/service_hooks.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/message.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/records/requests.h"
#include "settings_delivery.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class HostSignals final : public Logic<qon::IServiceSettingsSink, qon::ISettingsEventsSink>,
                          public tessel::ILegacyBlService {
 public:
  using Profile = const tessel::cProfileBase&;

  explicit HostSignals(LogicEnvironment& environment);

  // Makes the objects that the host finds here by name, and listens to its services.
  result_t Begin();
  void End();
  SettingsDelivery& ProductSettings() { return m_productSettings; }
  // Scheduled tasks have to wait until the product starts.
  void AllowScheduledTasks() { m_areScheduledTasksAllowed = true; }

  result_t OnMessage(const tessel::Message& message);
  result_t OnTaskStart(Profile profile, qon::RecordRef parameters);
  result_t OnScheduledTaskStart(Profile profile, qon::RecordRef schedule);
  // Replaces "<ProductName>" and its like.
  result_t ExpandParameters(std::u16string& text);

  // Settings of the host's services.
  result_t OnServiceHook4(const std::string& service, const qon::anyptr_t& settings) override {
    return Signals().OnServiceHook4(service, settings), qon::sOk;
  }
  result_t OnConfigureService(const std::string& service, qon::anyptr_t& settings) override {
    return Signals().OnConfigureService(service, settings), qon::sOk;
  }
  result_t OnServiceHook5(const std::string& service, const qon::anyptr_t& settings) override {
    return Signals().OnServiceHook5(service, settings), qon::sOk;
  }
  result_t OnSettingsChanged(const std::string& service, const qon::anyptr_t& settings) override {
    return Signals().OnServiceSettingsChanged(service, settings), qon::sOk;
  }
  result_t OnServiceRemoved(const std::string&) override { return qon::sOk; }
  result_t OnSettingsRemoved(const std::string&) override { return qon::sOk; }

  // From the task manager and other plug-ins of the older framework.
  result_t SetSettings(qon::RecordRef settings) override { return m_productSettings.Set(settings); }
  result_t GetSettings(qon::RecordRef settings) override;
  result_t CustomizeSettings(const std::string& profile, qon::RecordRef settings,
                             std::uint32_t value, tessel::enCustomizeSettingsDirection direction,
                             std::uint32_t* extra) override;
  result_t GetStatistics(qon::RecordRef statistics) override;
  result_t GetProductService(std::string_view name, tessel::Object** out) override;
  result_t AskAction(const tessel::cProfileBase* profile, std::uint32_t action, qon::RecordRef info,
                     std::uint64_t* userInterface, std::uint32_t* waitForUserInterface) override;
  result_t FilterTaskMessage(std::uint32_t taskId, std::uint32_t session,
                             std::uint32_t messageClass, std::uint32_t messageId,
                             qon::RecordRef data) override;

 private:
  void OnTaskMessage(std::uint32_t messageId, qon::RecordRef task);
  result_t AnswerNameRequest(tessel::cNameRequest& request);
  void CustomizeTaskSettings(const std::string& profile, qon::RecordRef settings);

  result_t AskUser(std::uint32_t action, qon::RecordRef info, std::uint64_t* userInterface,
                   std::uint32_t* waitForUserInterface);
  bool ShouldBeShown(std::uint32_t action, qon::RecordRef info);
  result_t PreprocessTask(Profile profile, std::uint32_t reason, qon::RecordRef argument);
  result_t CheckSleepingMode(qon::RecordRef request);

  const bool m_managedSystem;
  SettingsDelivery m_productSettings;
  std::atomic<bool> m_areScheduledTasksAllowed{false};
  int m_settingsHook = -1;  // the subscription
  std::unique_ptr<tessel::Object> m_productServices;
  std::unique_ptr<tessel::Object> m_cryptoHelper;
};

}  // namespace bl
