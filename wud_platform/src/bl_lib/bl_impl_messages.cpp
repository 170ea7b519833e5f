// What the host tells and asks, turned into signals for the components.
#include "bl_impl.h"
#include "common/parameter_expansion.h"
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
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr std::uint32_t kGiveWay = 0x20;

}  // namespace

result_t BlImpl::MsgReceive(const tessel::Message& message) {
  switch (message.messageClass) {
    case tessel::kLifeCycleClass:
      return OnLifeCycleMessage(message.messageId);
    case tessel::kTaskMessageClass:
      if (message.As<tessel::cProfileBase>()) OnTaskMessage(message.messageId, message.Record());
      return 0;
    case tessel::kNetworkGuardClass: {
      auto* event = message.As<tessel::cNetworkGuardEvent>();
      const bool isOn = message.messageId == tessel::kNetworkGuardOn;
      if (!event || (!isOn && message.messageId != tessel::kNetworkGuardOff)) return 0;
      event->kind = isOn ? 1 : 2;
      if (m_eventSink) m_eventSink->Process(0, message.Record());
      return 0;
    }
    case tessel::kNameRequestClass: {
      auto* request = message.As<tessel::cNameRequest>();
      return request ? AnswerNameRequest(*request) : 0;
    }
    default:
      return 0;
  }
}

result_t BlImpl::OnLifeCycleMessage(std::uint32_t messageId) {
  switch (messageId) {
    case tessel::kStartUp: {
      const result_t result = Startup();
      if (!qon::QON_SUCCEEDED(result)) {
        QON_TRACE(Tracer(), 300) << "startup returned error, err = " << qon::Hex(result);
      }
      return result;
    }
    case tessel::kStartUpFinished:
      QON_TRACE(Tracer(), 700) << "startup finished event";
      Signals().OnStartupFinished();
      return 0;
    case tessel::kPrepareToStop:
      PrepareToStop();
      return 0;
    default:
      return 0;
  }
}

void BlImpl::OnTaskMessage(std::uint32_t messageId, qon::RecordRef task) {
  auto& profile = *task.As<tessel::cProfileBase>();
  switch (messageId) {
    case tessel::kTaskStateChanged:
      if (IsOrdinaryProfile(profile) && (!m_stopping || profile.state != tessel::kTaskFailed)) {
        OnTaskState(task);
      }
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
      if (m_stopping || !IsOrdinaryProfile(profile)) break;
      profile.state = tessel::kTaskNeverRan;
      if (m_eventSink) m_eventSink->Process(eNtfTaskCanNotExecute, task);
      break;
  }
}

// A task that fails is reported once, when it begins to fail.
void BlImpl::OnTaskState(qon::RecordRef task) {
  const auto& profile = *task.As<tessel::cProfileBase>();
  std::uint32_t oldState;
  bool givesWay;
  {
    ProductSyncDataAccessor data(Core(), false);
    oldState = std::exchange(m_taskStates[profile.name], profile.state);
    givesWay = data.GetData().GetStateData().Settings().GiveWayToPrograms != 0;
  }
  const bool hasFailed = oldState != tessel::kTaskFailed && profile.state == tessel::kTaskFailed &&
                         profile.name != tessel::task_type::kUpdater;
  if (m_eventSink) m_eventSink->Process(hasFailed ? eNtfTaskCanNotExecute : eNtfNone, task);
  if (profile.state == tessel::kTaskStarting && givesWay) {
    Environment().GetTM().SetTaskFlags(profile.m_nRuntimeId, kGiveWay);
  }
}

// The host knows some names only by number; an object of its own gives them.
result_t BlImpl::AnswerNameRequest(tessel::cNameRequest& request) {
  const auto name = g_root.load()->CreateObject(99);
  const bool found = name && qon::QON_SUCCEEDED(tessel::SetValue(*name, 0x30402000, request.id)) &&
                     qon::QON_SUCCEEDED(name->Init()) &&
                     qon::QON_SUCCEEDED(tessel::GetText(*name, 0x20900041, request.name));
  if (name) name->Close();
  return found ? 1 : 0;
}

void BlImpl::OnProductSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  if (old.As<tessel::cProductSettings>()->AllowServiceStop !=
      now.As<tessel::cProductSettings>()->AllowServiceStop) {
    RetryUntilDone(&BlImpl::TellWhetherStopIsAllowed);
  }
  QON_TRACE(Tracer(), 700) << "Settings were set successfully";
}

// A later try tells what holds by then.
result_t BlImpl::TellWhetherStopIsAllowed() {
  std::scoped_lock telling(m_stopPermissionLock);
  const auto control = qon::GetInterface<qon::IServiceControl>(GetServiceLocator());
  return control->AllowStop(
      ReadProductSetting(Core(), &tessel::cProductSettings::AllowServiceStop) != 0);
}

result_t BlImpl::GetSettings(qon::RecordRef settings) {
  result_t result = qon::eInvalidArgument;
  if (auto* target = settings.As<tessel::cBLBaseSettings>()) {
    result = tessel::Assign(
        settings, ProductSyncDataAccessor(Core(), false).GetData().GetStateData().Settings());
    QON_TRACE(Tracer(), 700) << "GetSettings, init mode: " << qon::Hex(target->InitMode);
  }
  QON_TRACE(Tracer(), 700) << "GetSettings, error: " << qon::Hex(result);
  return result;
}

result_t BlImpl::CustomizeSettings(const std::string& profile, qon::RecordRef settings,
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
      if (direction == tessel::kSettingsToTask) ExpandSettingsStrings(settings);
      return qon::sOk;
  }
}

void BlImpl::CustomizeTaskSettings(const std::string& profile, qon::RecordRef settings) {
  if (!settings.As<tessel::cCfg>()) return;
  tessel::cCfg current;
  if (qon::QON_SUCCEEDED(Environment().GetTM().GetProfileInfo(profile, current))) {
    Signals().OnProfileSettingsChanging(profile, current, settings);
  }
}

result_t BlImpl::GetStatistics(qon::RecordRef statistics) {
  if (!statistics) return eNotHandled;
  result_t result = Signals().OverrideStatistics(statistics);
  if (result != eNotHandled) return result;
  if (auto* own = statistics.As<tessel::cBLBaseStatistics>()) {
    *own = {};
    Signals().CollectStatistics(statistics);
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

result_t BlImpl::GetProductService(std::string_view name, tessel::Object** out) {
  const auto give = [out](tessel::Object* object) {
    if (object) *out = object;
    return object ? qon::sOk : qon::eUnexpected;
  };
  if (name == tessel::task_service::kProductServices) return give(m_productServices.get());
  if (name == tessel::task_service::kCryptoHelper) return give(m_cryptoHelper.get());
  if (name == "quarantine") return qon::eUnexpected;
  return Signals().OnNamedObject(std::string(name), reinterpret_cast<void**>(out));
}

// The answer lets the message pass: the components only look at it.
result_t BlImpl::FilterTaskMessage(std::uint32_t taskId, std::uint32_t session,
                                   std::uint32_t messageClass, std::uint32_t messageId,
                                   qon::RecordRef data) {
  if (messageClass != tessel::kTaskEventsClass && messageClass != tessel::kNetworkAttackClass) {
    QON_TRACE(Tracer(), 700) << "FilterTaskMessage: entered";
    Signals().OnTaskMessage(taskId, session, messageClass, messageId, data);
  }
  return qon::eUnspecified;
}

result_t BlImpl::CancelTasksStartedBeforeStartup(Profile profile, qon::RecordRef schedule) {
  if (m_phase == Phase::kLoaded) {
    QON_TRACE(Tracer(), 700) << "Not started up yet. Cancel task " << profile.name;
    if (m_resourceSaving) m_resourceSaving->KeepEarlyRun(profile, schedule);
    return qon::eCancelled;
  }
  const bool allowed = Signals().OnScheduledTaskStart(profile, schedule);
  Signals().OnScheduledTaskStartDone(profile, schedule, allowed);
  if (allowed) return qon::sOk;
  QON_TRACE(Tracer(), 700) << "Task type " << profile.type << ", name " << profile.name
                           << " cancelled by BL";
  return qon::eCancelled;
}

result_t BlImpl::OnTaskStart(Profile profile, qon::RecordRef parameters) {
  return Guard([&] {
    // Components decide for the product, not for the user who happens to ask.
    const qon::ScopedRevertImpersonation revert(Tracer());
    const result_t result = Signals().OnTaskStart(profile, parameters);
    Signals().OnTaskPreprocessed(profile, parameters, result);
    return result;
  });
}

result_t BlImpl::ExpandParameters(std::u16string& text) {
  qon::objptr_t<IParamValueProvider> parameters;
  const result_t result = qon::GetInterface(ts_qon::GetSL(), parameters);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(ModuleTracer(), 300)
        << "bl\tParamResolver is unavailable, err = " << qon::Hex(result);
    return result;
  }
  bl::ExpandParameters(text, u'<', u'>', *parameters);
  return qon::sOk;
}

}  // namespace bl
