/*
 * Keeps settings by service name and passes each change through hooks, store and listeners, in
 * that order. Writes from the interface are logged, checked against refusals and copied before
 * they reach Set, which tests also call directly. Calls for a component are first turned into
 * calls for its service. One mutex guards the containers, and it is free whenever a hook, sink or
 * receiver runs, so that these may call back.
 */
#include "platform/testing/settings.h"

#include "platform/testing/host_service.h"
#include "qon/record.h"
#include "qon/utf.h"

namespace fake {

using qon::anyptr_t;
using qon::objptr_t;
using qon::result_t;

namespace {

// Returns a value, not a reference, so the result may be used after the lock is gone. A missing
// key gives a default one: 0 for a refusal, an empty pointer for settings, an empty Component.
template <class Map, class Key>
typename Map::mapped_type Find(const Map& map, const Key& key) {
  const auto found = map.find(key);
  return found == map.end() ? typename Map::mapped_type() : found->second;
}

const HostService<Settings, qon::ISettingsManager, qon::IServiceSettingsHook, qon::ISettingsEvents>
    kService;

}  // namespace

Settings::Settings(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
Settings::~Settings() = default;

// The hooks are copied under the lock and called without it; the objptr_t copies hold them
// meanwhile. They get the settings by reference, so what they leave there is stored and told. A
// removal has nothing to configure and skips them.
void Settings::Set(const std::u16string& service, anyptr_t settings) {
  const std::string name = qon::ToUtf8(service);
  std::vector<objptr_t<qon::IServiceSettingsSink>> hooks;
  if (settings) {
    std::scoped_lock lock(m_lock);
    hooks.assign(m_hooks.begin(), m_hooks.end());
  }
  for (const auto& hook : hooks) hook->OnConfigureService(name, settings);
  {
    std::scoped_lock lock(m_lock);
    // Stored before the sinks are told, so a sink that asks sees the new state. A removal leaves
    // the name with an empty pointer, which reads as not found but still appears in All().
    m_settings[service] = settings;
  }
  for (const auto& sink : SinksOf(name)) {
    if (settings) {
      sink->OnSettingsChanged(name, settings);
    } else {
      sink->OnSettingsRemoved(name);
    }
  }
}

// Takes the lock itself, so the caller must not hold it. A subscription with an empty service
// matches every name.
std::vector<objptr_t<qon::ISettingsEventsSink>> Settings::SinksOf(
    const std::string& service) const {
  std::scoped_lock lock(m_lock);
  std::vector<objptr_t<qon::ISettingsEventsSink>> sinks;
  for (const Subscription& subscription : m_subscriptions) {
    if (subscription.service.empty() || subscription.service == service) {
      sinks.emplace_back(subscription.sink);
    }
  }
  return sinks;
}

anyptr_t Settings::Get(const std::u16string& service) const {
  std::scoped_lock lock(m_lock);
  return Find(m_settings, service);
}

std::map<std::u16string, anyptr_t> Settings::All() const {
  std::scoped_lock lock(m_lock);
  return m_settings;
}

// The defaults serve GetDefaultSettings; nothing goes into m_settings here. A second call for the
// same component replaces the first.
void Settings::AddComponent(qon::ClassId component, std::u16string service, anyptr_t defaults) {
  std::scoped_lock lock(m_lock);
  m_components[component] = {std::move(service), std::move(defaults)};
}

void Settings::Refuse(const std::u16string& service, result_t result) {
  std::scoped_lock lock(m_lock);
  m_refusals[service] = result;
}

// Whoever gets settings may change them: he gets a copy.
result_t Settings::GetServiceSettings(const std::u16string& service, anyptr_t& settings) {
  std::scoped_lock lock(m_lock);
  // A refusal wins over settings that exist. A stored 0 acts like no entry, which is how Refuse
  // lifts one.
  if (const result_t refusal = Find(m_refusals, service)) return refusal;
  const anyptr_t found = Find(m_settings, service);
  if (!found) return eSettingsNotFound;
  settings = qon::RecordRef(found).Copy();
  return qon::sOk;
}

result_t Settings::SetServiceSettings(const std::u16string& service, const anyptr_t& settings) {
  // Logged before the checks, so refused and empty writes are in the log too.
  m_calls->Add("SetServiceSettings", service);
  if (!settings) return qon::eInvalidArgument;
  {
    std::scoped_lock lock(m_lock);
    if (const result_t refusal = Find(m_refusals, service)) return refusal;
  }
  // Set locks the same mutex, which is not recursive, so the block above must have ended.
  Set(service, qon::RecordRef(settings).Copy());
  return qon::sOk;
}

result_t Settings::GetDefaultSettings(qon::ClassId component, std::uint32_t,
                                      qon::IDefaultSettingsReceiver* receiver) {
  anyptr_t defaults;
  {
    std::scoped_lock lock(m_lock);
    defaults = Find(m_components, component).defaults;
  }
  if (!defaults) return eSettingsNotFound;
  return receiver->OnDefaultSettings(qon::RecordRef(defaults).Copy());
}

// An unknown component gives an empty service name and ends here, without a log entry. Otherwise
// the write is logged, and can be refused, under the service's name.
result_t Settings::SetComponentSettings(qon::ClassId component, const anyptr_t& settings) {
  std::u16string service;
  {
    std::scoped_lock lock(m_lock);
    service = Find(m_components, component).service;
  }
  return service.empty() ? eSettingsNotFound : SetServiceSettings(service, settings);
}

// Keeps a plain pointer: the sink must be unregistered before it dies. One registered twice runs
// twice for each change, and Unregister takes out both.
result_t Settings::Register(qon::IServiceSettingsSink* sink) {
  std::scoped_lock lock(m_lock);
  m_hooks.push_back(sink);
  return qon::sOk;
}

result_t Settings::Unregister(qon::IServiceSettingsSink* sink) {
  std::scoped_lock lock(m_lock);
  return std::erase(m_hooks, sink) ? qon::sOk : qon::eNotFound;
}

result_t Settings::Subscribe(const std::string& service, qon::ISettingsEventsSink* sink) {
  std::scoped_lock lock(m_lock);
  m_subscriptions.push_back({service, sink});
  return qon::sOk;
}

// Drops all subscriptions of the sink. A Set that has already collected its sinks still tells this
// one.
result_t Settings::Unsubscribe(qon::ISettingsEventsSink* sink) {
  std::scoped_lock lock(m_lock);
  return std::erase_if(m_subscriptions, [sink](const auto& s) { return s.sink == sink; })
             ? qon::sOk
             : qon::eNotFound;
}

}  // namespace fake
