/*
 * Stands between the host and the module's components: calls and messages come in, are raised as
 * signals, and what the listeners answer goes back as a result code. Begin makes the objects that
 * GetProductService hands out and subscribes to the host's settings services; End takes this back.
 * Some questions are settled here without listeners, such as name requests and the reading of the
 * product settings. Scheduled tasks are cancelled until AllowScheduledTasks has been called.
 */
#include "host_signals.h"

#include "common/parameter_expansion.h"
#include "installer_access.h"
#include "platform/qon/system_info.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/statistics.h"
#include "platform/tessel/structure.h"
#include "platform/tessel/task_manager.h"
#include "qon/scoped_revert_impersonation.h"
#include "qon/system.h"
#include "settings_expansion.h"
#include "startup_helpers.h"
#include "startup_task_data.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr std::uint32_t kCryptoHelperClass = 0xFDE9;
constexpr std::uint32_t kGiveWay = 0x20;

// A failed query counts as not managed. The constructor asks once and keeps the answer, so a later
// change of the state does not show in the statistics.
bool IsManagedSystem() {
  std::uint32_t state = 0;
  const result_t result =
      AskHost<qon::ISystemInfo>(ts_qon::GetSL(), [&](auto& info) { return info.GetState(state); });
  return qon::QON_SUCCEEDED(result) && state == qon::ISystemInfo::kManagedState;
}

}  // namespace

// Support finds the traces under the name of the life cycle.
HostSignals::HostSignals(LogicEnvironment& environment)
    : Logic(environment, "BlImpl"),
      m_managedSystem(IsManagedSystem()),
      m_productSettings(environment) {}

// Only the product services are essential: without them, or when their Init fails, this returns
// before anything is subscribed. The object then stays in its member, where End can still close
// it. A missing crypto helper is traced and otherwise accepted.
result_t HostSignals::Begin() {
  m_productServices = g_root.load()->CreateObject(InstallerAccess::kClassId);
  if (!m_productServices) return qon::Code(0x800000C7);
  // The core has to be in place before Init; the object later passes it on to the sessions that it
  // creates.
  result_t result =
      tessel::SetValue(*m_productServices, InstallerAccess::kCore, Environment().Core().get());
  if (qon::QON_SUCCEEDED(result)) result = m_productServices->Init();
  if (!qon::QON_SUCCEEDED(result)) return result;
  m_cryptoHelper = g_root.load()->CreateObject(kCryptoHelperClass);
  if (!m_cryptoHelper) QON_TRACE(Tracer(), 300) << "Failed to create cryptohelper object";

  // Shared by both lambdas, so that the second unregisters from the very hook that the first has
  // found.
  const auto hook = std::make_shared<qon::objptr_t<qon::IServiceSettingsHook>>();
  SubscribeEvents(
      [this, hook] {
        const result_t found = qon::GetInterface(GetServiceLocator(), *hook);
        return qon::QON_SUCCEEDED(found) ? (*hook)->Register(this) : found;
      },
      [this, hook] { return (*hook)->Unregister(this); }, qon::IServiceSettingsHook::iid,
      &m_settingsHook);
  SubscribeEvents<qon::ISettingsEvents>(static_cast<qon::ISettingsEventsSink*>(this));
  return qon::sOk;
}

void HostSignals::End() {
  // The settings hook is given up before the objects go. The check below is for a Begin that got
  // no product services.
  UnsubscribeEvents(m_settingsHook);
  if (m_productServices) m_productServices->Close();
  m_productServices = nullptr;
  m_cryptoHelper = nullptr;
}

// Gives 0 for what it merely watches and 1 for a name request that it could answer. A message
// whose record is not of the expected type is passed over.
result_t HostSignals::OnMessage(const tessel::Message& message) {
  switch (message.messageClass) {
    case tessel::kTaskMessageClass:
      if (message.As<tessel::cProfileBase>()) OnTaskMessage(message.messageId, message.Record());
      return 0;
    case tessel::kNetworkGuardClass:
      if (auto* event = message.As<tessel::cNetworkGuardEvent>()) {
        // The kind is written into the message's own record: 1 for on, 2 for off. Any other
        // message id leaves it as it came.
        if (message.messageId == tessel::kNetworkGuardOn) event->kind = 1;
        if (message.messageId == tessel::kNetworkGuardOff) event->kind = 2;
      }
      return 0;
    case tessel::kNameRequestClass: {
      auto* request = message.As<tessel::cNameRequest>();
      return request ? AnswerNameRequest(*request) : 0;
    }
    default:
      return 0;
  }
}

// OnMessage has already made sure that the record is a profile, so the pointer is not tested
// again. Changes to the state go into that same record, and the listeners signalled afterwards see
// them.
void HostSignals::OnTaskMessage(std::uint32_t messageId, qon::RecordRef task) {
  auto& profile = *task.As<tessel::cProfileBase>();
  switch (messageId) {
    case tessel::kTaskStateChanged:
      // What ends with the product has not failed.
      if (profile.state == tessel::kTaskFailed && IsStopping()) {
        profile.state = tessel::kTaskStopped;
      }
      // The setting is read at each start of an ordinary task, so a change reaches the tasks that
      // start later, not those already running.
      if (profile.state == tessel::kTaskStarting && IsOrdinaryProfile(profile) &&
          ReadProductSetting(Environment().Core(), &tessel::cProductSettings::GiveWayToPrograms)) {
        Environment().GetTM().SetTaskFlags(profile.m_nRuntimeId, kGiveWay);
      }
      // Comes after the correction above, so listeners hear of a stop and not of a failure while
      // the product ends. A task that is over raises both signals, the change of state first.
      Signals().OnTaskStateChanged(profile);
      if (IsTaskOver(profile.state)) Signals().OnTaskFinished(profile);
      break;
    case tessel::kProfileAdded:
      Signals().OnProfileAdded(profile);
      break;
    case tessel::kProfileRemoved:
      Signals().OnProfileRemoved(profile);
      break;
    case tessel::kProfileModified:
      Signals().OnProfileModified(profile);
      break;
    case tessel::kProfileSettingsChanged:
      Signals().OnTaskChanged(profile);
      break;
    case tessel::kTaskCannotRun:
      // No report is made while the product stops or for profiles that are not ordinary. Otherwise
      // the state is set first, because the sink receives this same record.
      if (IsStopping() || !IsOrdinaryProfile(profile)) break;
      profile.state = tessel::kTaskNeverRan;
      if (const auto reports = Environment().Core()->QueryService<ILegacyEventSink>()) {
        reports->Process(eNtfTaskCanNotExecute, task);
      }
      break;
  }
}

// The host knows some names only by number; an object of its own gives them.
result_t HostSignals::AnswerNameRequest(tessel::cNameRequest& request) {
  // The order is fixed: the number goes in, Init runs, and only then can the text be read. The
  // chain ends at the first failure, but an object that was created is closed in either case.
  const auto name = g_root.load()->CreateObject(99);
  const bool found = name && qon::QON_SUCCEEDED(tessel::SetValue(*name, 0x30402000, request.id)) &&
                     qon::QON_SUCCEEDED(name->Init()) &&
                     qon::QON_SUCCEEDED(tessel::GetText(*name, 0x20900041, request.name));
  if (name) name->Close();
  return found ? 1 : 0;
}

result_t HostSignals::GetSettings(qon::RecordRef settings) {
  result_t result = qon::eInvalidArgument;
  // A record that is not based on cBLBaseSettings is left alone, and the eInvalidArgument from
  // above stands.
  if (auto* target = settings.As<tessel::cBLBaseSettings>()) {
    result = tessel::Assign(
        settings,
        ProductSyncDataAccessor(Environment().Core(), false).GetData().GetStateData().Settings());
    QON_TRACE(Tracer(), 700) << "GetSettings, init mode: " << qon::Hex(target->InitMode);
  }
  QON_TRACE(Tracer(), 700) << "GetSettings, error: " << qon::Hex(result);
  return result;
}

// The direction decides who works on the settings. Defaults are filled in here and then shown to
// the listeners, a whole profile has a signal of its own, and for other directions the listeners
// come first. A null record is refused, while a record of the wrong type for kSettingsProfile is
// traced and still gives sOk.
result_t HostSignals::CustomizeSettings(const std::string& profile, qon::RecordRef settings,
                                        std::uint32_t value,
                                        tessel::enCustomizeSettingsDirection direction,
                                        std::uint32_t* extra) {
  if (!settings) return qon::eInvalidArgument;
  switch (direction) {
    case tessel::kSettingsDefaults:
      CustomizeTaskDefaults(profile, settings, Environment());
      Signals().OnCustomizeSettings4(profile, settings, value, direction);
      return qon::sOk;
    case tessel::kSettingsProfile: {
      auto* whole = settings.As<tessel::cProfileBase>();
      if (qon::TraceFailedCheck(Tracer(), "bl", 1261, "p_settings->isBasedOn(cProfileBase::eIID)",
                                whole != nullptr)) {
        Signals().OnCustomizeProfile(*whole);
      }
      return qon::sOk;
    }
    default:
      Signals().OnCustomizeSettings(profile, settings, value, direction, extra);
      if (direction == tessel::kSettingsStored) CustomizeTaskSettings(profile, settings);
      // Follows the signal, so that strings which listeners have put in are expanded as well.
      if (direction == tessel::kSettingsToTask) ExpandSettingsStrings(settings);
      return qon::sOk;
  }
}

// Shows listeners the settings that the task manager holds next to the new ones, so that they can
// compare them. If the new ones are not based on cCfg, or the profile cannot be read, no signal is
// raised.
void HostSignals::CustomizeTaskSettings(const std::string& profile, qon::RecordRef settings) {
  if (!settings.As<tessel::cCfg>()) return;
  tessel::cCfg current;
  if (qon::QON_SUCCEEDED(Environment().GetTM().GetProfileInfo(profile, current))) {
    Signals().OnProfileSettingsChanging(profile, current, settings);
  }
}

result_t HostSignals::GetStatistics(qon::RecordRef statistics) {
  if (!statistics) return eNotHandled;
  // eNotHandled passes the question on: first to an override, then to the module's own record,
  // then to the listeners. Any other result of the override, an error included, is final.
  result_t result = Signals().OverrideStatistics(statistics);
  if (result != eNotHandled) return result;
  if (auto* own = statistics.As<tessel::cBLBaseStatistics>()) {
    *own = {};
    Signals().CollectStatistics(statistics);
    // Written after the collection, so these fields have their values whatever the listeners have
    // filled in.
    own->value44 = own->value48 = 1;
    own->value80 = m_managedSystem;
    return qon::sOk;
  }
  result = Signals().GetStatistics(statistics);
  if (result == eNotHandled) {
    QON_TRACE(Tracer(), 300) << "GetStatistics failed, iid: " << qon::Hex(statistics.Type()->serid);
  }
  return result;
}

// The two objects known here are lent, not given: HostSignals goes on owning them, and the
// pointers are good only until End. If one is missing, the result is eUnexpected and out is not
// written.
result_t HostSignals::GetProductService(std::string_view name, tessel::Object** out) {
  const auto give = [out](tessel::Object* object) {
    if (object) *out = object;
    return object ? qon::sOk : qon::eUnexpected;
  };
  if (name == tessel::task_service::kProductServices) return give(m_productServices.get());
  if (name == tessel::task_service::kCryptoHelper) return give(m_cryptoHelper.get());
  // Refused before the signal, so listeners are not asked for this name.
  if (name == "quarantine") return qon::eUnexpected;
  return Signals().OnNamedObject(std::string(name), reinterpret_cast<void**>(out));
}

// The answer lets the message pass: the components only look at it.
result_t HostSignals::FilterTaskMessage(std::uint32_t taskId, std::uint32_t session,
                                        std::uint32_t messageClass, std::uint32_t messageId,
                                        qon::RecordRef data) {
  if (messageClass != tessel::kTaskEventsClass && messageClass != tessel::kNetworkAttackClass) {
    QON_TRACE(Tracer(), 700) << "FilterTaskMessage: entered";
    Signals().OnTaskMessage(taskId, session, messageClass, messageId, data);
  }
  return qon::eUnspecified;
}

result_t HostSignals::OnScheduledTaskStart(Profile profile, qon::RecordRef schedule) {
  if (!m_areScheduledTasksAllowed) {
    QON_TRACE(Tracer(), 700) << "Not started up yet. Cancel task " << profile.name;
    const auto core = Environment().Core();
    const auto keeper = core ? core->QueryService<IResourceSavingTaskManager>() : nullptr;
    // The run is cancelled all the same, but its profile and schedule are handed over if the
    // service can be found.
    if (keeper) keeper->KeepEarlyRun(profile, schedule);
    return qon::eCancelled;
  }
  const bool allowed = Signals().OnScheduledTaskStart(profile, schedule);
  // Raised for refused tasks too, so that listeners learn the joint decision.
  Signals().OnScheduledTaskStartDone(profile, schedule, allowed);
  if (allowed) return qon::sOk;
  QON_TRACE(Tracer(), 700) << "Task type " << profile.type << ", name " << profile.name
                           << " cancelled by BL";
  return qon::eCancelled;
}

result_t HostSignals::OnTaskStart(Profile profile, qon::RecordRef parameters) {
  return Guard([&] {
    // Components decide for the product, not for the user who happens to ask.
    const qon::ScopedRevertImpersonation revert(Tracer());
    // The revert lasts until the lambda ends and so covers both signals. The second tells
    // listeners the result of the first, also when that was a refusal.
    const result_t result = Signals().OnTaskStart(profile, parameters);
    Signals().OnTaskPreprocessed(profile, parameters, result);
    return result;
  });
}

result_t HostSignals::ExpandParameters(std::u16string& text) {
  qon::objptr_t<IParamValueProvider> parameters;
  const result_t result = qon::GetInterface(ts_qon::GetSL(), parameters);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(ModuleTracer(), 300)
        << "bl\tParamResolver is unavailable, err = " << qon::Hex(result);
    return result;
  }
  // The qualifier is needed: inside the class, the plain name finds this method and not the free
  // function.
  bl::ExpandParameters(text, u'<', u'>', *parameters);
  return qon::sOk;
}

}  // namespace bl
