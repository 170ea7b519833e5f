// The host's settings manager, with what tests ask it:
//
//   host.Get<fake::Settings>().Set(u"plugins.virtual_keyboard_facade", qon::anyptr_t(settings));
//   ...
//   EXPECT_TRUE(host.Get<fake::Settings>().Get(u"NyqPermissionSettings"));
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/qon/service_hooks.h"
#include "platform/qon/settings_manager.h"
#include "platform/testing/call_log.h"

namespace fake {

class Settings final
    : public qon::Object<qon::ISettingsManager, qon::IServiceSettingsHook, qon::ISettingsEvents> {
 public:
  explicit Settings(std::shared_ptr<CallLog> calls);
  ~Settings() override;

  // Changes settings as the user does: those who listen are told. Empty settings remove them.
  void Set(const std::u16string& service, qon::anyptr_t settings);
  qon::anyptr_t Get(const std::u16string& service) const;
  std::map<std::u16string, qon::anyptr_t> All() const;
  // A component that runs as a service: its settings are the service's, and begin with these.
  void AddComponent(qon::ClassId component, std::u16string service, qon::anyptr_t defaults);
  // Every operation on these settings fails with this, until it is 0.
  void Refuse(const std::u16string& service, qon::result_t result);

  qon::result_t GetServiceSettings(const std::u16string& service, qon::anyptr_t& settings) override;
  qon::result_t SetServiceSettings(const std::u16string& service,
                                   const qon::anyptr_t& settings) override;
  qon::result_t GetDefaultSettings(qon::ClassId component, std::uint32_t level,
                                   qon::IDefaultSettingsReceiver* receiver) override;
  qon::result_t SetComponentSettings(qon::ClassId component,
                                     const qon::anyptr_t& settings) override;
  qon::result_t Register(qon::IServiceSettingsSink* sink) override;
  qon::result_t Unregister(qon::IServiceSettingsSink* sink) override;
  qon::result_t Subscribe(const std::string& service, qon::ISettingsEventsSink* sink) override;
  qon::result_t Unsubscribe(qon::ISettingsEventsSink* sink) override;

 private:
  struct Component {
    std::u16string service;
    qon::anyptr_t defaults;
  };
  struct Subscription {
    std::string service;
    qon::ISettingsEventsSink* sink;  // held only while it is told
  };

  std::vector<qon::objptr_t<qon::ISettingsEventsSink>> SinksOf(const std::string& service) const;

  const std::shared_ptr<CallLog> m_calls;
  mutable std::mutex m_lock;
  std::map<std::u16string, qon::anyptr_t> m_settings;
  std::map<std::u16string, qon::result_t> m_refusals;
  std::map<qon::ClassId, Component> m_components;
  std::vector<qon::IServiceSettingsSink*> m_hooks;
  std::vector<Subscription> m_subscriptions;
};

}  // namespace fake
