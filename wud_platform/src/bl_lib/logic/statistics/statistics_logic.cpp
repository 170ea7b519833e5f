#include "statistics_logic.h"

#include "common/address_credentials.h"
#include "platform/tessel/messages.h"
#include "profile_changes.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/variant_trace.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;

constexpr const char* kSource = "statistics_logic";
constexpr const char* kStateTraceName = "ProductStateTraceStart";
constexpr std::uint32_t kStateTraceSchedule = 0xA30BC22A;
constexpr std::uint32_t kFlushSchedule = 0x14F4F655;
// Until then the state of the product changes all the time.
constexpr std::uint32_t kStateTraceDelay = 300;
constexpr std::uint32_t kStateTraceDelayOnceProtected = 5;

qon::DateValue Now() { return {qon::GetCurrentUtcTime()}; }

template <class Item>
Item Clean(Item item) {
  RemoveCredentials(item);
  return item;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<StatisticsLogic, IPersistentStorage, IUpdateState>(0x18C79D60);

StatisticsLogic::StatisticsLogic(LogicEnvironment& environment,
                                 const qon::objptr_t<IPersistentStorage>& storage,
                                 qon::objptr_t<IUpdateState> updateState)
    : Logic(environment, "stat"),
      m_productInfo(std::make_shared<ProductInfoProvider>(environment)),
      m_sender(std::make_shared<StatisticsSender>(m_productInfo)),
      m_uiStore(m_sender, Tracer()),
      m_detections(environment, Tracer(), m_sender),
      m_errors(environment, Tracer(), m_sender, storage, std::move(updateState)) {
  Connect(Signals().OnObjectInitDone, &StatisticsLogic::Init);
  Connect(Signals().OnStartup, &StatisticsLogic::OnStartup);
  Connect(Signals().OnEulaAccepted, &StatisticsLogic::RefreshNyqMembership);
  Connect(Signals().OnStop, &StatisticsLogic::OnGoingToStop);
  Connect(Signals().OnSettingsApplied, &StatisticsLogic::OnSettingsLoaded);
  Connect(Signals().OnSettingsChanged, &StatisticsLogic::OnSettingsChanged);
  Connect(Signals().OnScheduledEvent, &StatisticsLogic::OnScheduleEvent);
  Connect(Signals().OnProfileSettingsChanging, &StatisticsLogic::OnGuiSettingsModified);
  Connect(Signals().OnProductStateChanged, &StatisticsLogic::OnProductStateChanged);

  constexpr std::pair<std::uint32_t, MessageTarget> kMessages[] = {
      {tessel::kImportantEventsClass, MessageTarget::kRoot},
      {tessel::kTaskEventsClass, MessageTarget::kRoot},
      {tessel::kCriticalEventsClass, MessageTarget::kRoot},
      {tessel::kObjectEventsClass, MessageTarget::kRoot},
      {tessel::kLatePhishingClass, MessageTarget::kRoot},
      {tessel::kUpdaterEventsClass, MessageTarget::kMessageSource},
      {tessel::kProductClass, MessageTarget::kMessageSource},
      {tessel::kReservedStatisticsClass, MessageTarget::kRoot},
      {tessel::kTaskMessageClass, MessageTarget::kMessageSource}};
  for (const auto& [messageClass, target] : kMessages) {
    SubscribeMessages(messageClass, target,
                      [this](const tessel::Message& message) { return MsgReceive(message); });
  }
}

// The product starts without statistics rather than not at all.
result_t StatisticsLogic::Init() {
  Guard([this] {
    m_detections.FindServices();
    auto context = std::make_shared<MessageStatistics>(GetServiceLocator(), m_productInfo);
    {
      std::scoped_lock lock(Lock());
      m_uiContext = std::move(context);
    }
    RefreshNyqMembership();
    m_productInfo->Refresh();
    SetSchedule(kStateTraceName, kStateTraceDelay, 0, kStateTraceSchedule);
    ApplySettings();
    m_initialized = true;
    QON_TRACE(Tracer(), 700) << "statistics initialization finished";
  });
  return qon::sOk;
}

void StatisticsLogic::OnStartup(bool) {
  SubscribeEvents<reporting::IReportEventsSubscription>(this, &m_updateEventsCookie);
  SubscribeEvents<IErrorReportingEventsSubscription>(this, &m_dumpEventsCookie);
  SubscribeEvents<INyqParticipationEventsSubscription>(this);
  // Nobody has heard the user until now.
  RefreshNyqMembership();
}

void StatisticsLogic::OnGoingToStop() {
  qon::TakeUnder(Lock(), m_uiContext);
  Guard([this] {
    const auto scheduler = Environment().GetScheduler();
    scheduler->DeleteSchedule(kStateTraceSchedule);
    scheduler->DeleteSchedule(kFlushSchedule);
  });
  UnsubscribeEvents(m_updateEventsCookie);
  UnsubscribeEvents(m_dumpEventsCookie);
  FlushUiStatistics();
}

// What waits for its batch when the user leaves would be sent when he takes part again.
void StatisticsLogic::RefreshNyqMembership() {
  qon::objptr_t<INyqMembershipCheck> membership;
  const result_t result = qon::GetInterface(GetServiceLocator(), membership);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "NYQ settings are unavailable, error " << qon::Hex(result);
    return;
  }
  std::scoped_lock asking(m_consentLock);
  const bool isAllowed = membership->CheckMembership() == qon::sOk &&
                         IsAgreementAccepted(qon::TryGetInterface<IEula>(GetServiceLocator()));
  if (!isAllowed) {
    m_nyqAllowed = false;
    ++m_refusalCount;
  }
  if (!m_nyqAllowed) {
    m_uiStore.Discard();
    m_uiPacketQueue.Discard();
  }
  m_nyqAllowed = isAllowed;
  QON_TRACE(Tracer(), 500) << "Using NYQ is " << (isAllowed ? "on" : "off");
}

// The settings of the product need not change with it.
result_t StatisticsLogic::OnParticipationChanged(bool) {
  return Guard([this] { RefreshNyqMembership(); });
}

// Settings.

// The statistics begin before the product has its settings.
void StatisticsLogic::OnSettingsLoaded(qon::RecordRef settings) {
  if (TakeSettings(settings)) ApplySettings();
}

void StatisticsLogic::OnSettingsChanged(qon::RecordRef, qon::RecordRef settings) {
  OnSettingsLoaded(settings);
}

bool StatisticsLogic::TakeSettings(qon::RecordRef settings) {
  const auto* product = settings.As<tessel::cBLBaseSettings>();
  if (!product) return false;
  const Settings taken{.uiStatCacheAmount = product->UIStatCacheAmount,
                       .uiStatFlushingTimeout = product->UIStatFlushingTimeout,
                       .sendUpdaterErrorCodes = product->SendUpdaterErrorCodes != 0};
  std::scoped_lock lock(Lock());
  return std::exchange(m_settings, taken) != taken;
}

void StatisticsLogic::ApplySettings() {
  const Settings settings = qon::CopyUnder(Lock(), m_settings);
  QON_TRACE(Tracer(), 700) << "Apply settings: UIStatFlushing with timeout = "
                           << settings.uiStatFlushingTimeout
                           << " seconds, CacheAmount = " << settings.uiStatCacheAmount;
  SetSchedule("UIStatFlushing", settings.uiStatFlushingTimeout, settings.uiStatFlushingTimeout,
              kFlushSchedule);
  m_uiStore.SetCacheAmount(settings.uiStatCacheAmount);
  m_uiPacketQueue.SetImmediateDelivery();
  m_uiPacketQueue.SetHandler(std::make_shared<IpmStatisticsSender>(GetServiceLocator()));
}

// Schedules.

void StatisticsLogic::SetSchedule(const char* name, std::uint32_t delay, std::uint32_t period,
                                  std::uint32_t id) {
  Environment().GetScheduler()->SetSimpleSchedule(id,
                                                  {.period = period, .delay = delay, .name = name});
}

void StatisticsLogic::OnScheduleEvent(std::uint32_t id) {
  if (id == kFlushSchedule) FlushUiStatistics();
  if (id == kStateTraceSchedule) StartTraceProductState();
}

void StatisticsLogic::StartTraceProductState() {
  if (m_productStateTraceStarted.exchange(true)) return;
  QON_TRACE(Tracer(), 700) << "StartTraceProductState: Process current product state";
  m_errors.ProcessProductStates();
  QON_TRACE(Tracer(), 700) << "StartTraceProductState: Finish processing current product state";
}

void StatisticsLogic::OnProductStateChanged(const ProductStateChange&) {
  QON_TRACE(Tracer(), 700) << "OnProductStateChanged: status is changed";
  if (m_productStateTraceStarted) return m_errors.ProcessProductStates();
  QON_TRACE(Tracer(), 700) << "OnProductStateChanged: It's no time to send statistics yet";
}

// Messages. They come by the thousands while an infected folder is scanned.

result_t StatisticsLogic::MsgReceive(const tessel::Message& message) {
  if (!m_initialized) {
    QON_TRACE(Tracer(), 500) << "Statistics logic isn't initialized yet";
    return qon::sOk;
  }
  const std::uint32_t messageClass = message.messageClass;
  if (messageClass == tessel::kTaskMessageClass &&
      message.messageId == tessel::kProfileSettingsChanged) {
    const auto* profile = message.As<tessel::cProfileBase>();
    if (profile && profile->name == tessel::profile::kProduct) RefreshNyqMembership();
    return qon::sOk;
  }
  if (!IsGatheringAllowed()) {
    QON_TRACE(Tracer(), 500) << "Statistics gathering is disallowed";
    return qon::sOk;
  }
  const RecordWithoutCredentials record(message.Record());
  tessel::Message clean = message;
  if (message.Record()) clean.buffer = record.Get();
  OnMessage(clean);
  return qon::sOk;
}

void StatisticsLogic::OnMessage(const tessel::Message& message) {
  switch (message.messageClass) {
    case tessel::kTaskEventsClass:
      OnTaskEvent(tessel::kImportantEventsClass, message);
      break;
    case tessel::kImportantEventsClass:
    case tessel::kCriticalEventsClass:
      OnTaskEvent(message.messageClass, message);
      break;
    case tessel::kObjectEventsClass:
      if (message.messageId == tessel::kObjectProcessed) {
        OnObjectDetected(message.messageClass, message);
      }
      break;
    case tessel::kTaskMessageClass:
      if (message.messageId == tessel::kTaskStateChanged) OnTaskStateChanged(message);
      break;
    default:
      break;
  }
}

void StatisticsLogic::OnTaskEvent(std::uint32_t messageClass, const tessel::Message& message) {
  const qon::RecordRef record = message.Record();
  if (!record) return;
  QON_TRACE(Tracer(), 500) << "MsgReceive: pmc_EVENTS_IMPORTANT(pmc_EVENTS_CRITICAL), id = "
                           << qon::Hex(record.Type()->serid);
  if (const auto* question = record.As<tessel::cAskObjectAction>()) {
    m_detections.OnObjectActionRequested(messageClass,
                                         {*question, record.As<tessel::cWebObjectAskAction>()});
  } else if (const auto* attack = record.As<tessel::cNetworkAttackInfo>()) {
    m_detections.OnIdsEvent(messageClass, *attack);
  } else {
    OnObjectDetected(messageClass, message);
  }
}

void StatisticsLogic::OnObjectDetected(std::uint32_t messageClass, const tessel::Message& message) {
  const auto* object = message.As<tessel::cDetectObjectInfo>();
  if (!object) return;
  m_detections.OnObjectDetected(messageClass, {*object, message.As<tessel::cWebObjectAskAction>()},
                                static_cast<tessel::Object*>(message.context));
}

void StatisticsLogic::OnTaskStateChanged(const tessel::Message& message) {
  const auto* task = message.As<tessel::cProfileBase>();
  if (!task || IsStopping()) return;
  if (task->name == tessel::profile::kProtection && task->state == tessel::kTaskRunning) {
    SetSchedule(kStateTraceName, kStateTraceDelayOnceProtected, 0, kStateTraceSchedule);
  }
  m_errors.OnProfileStateChanged(*task);
}

// Events of other components.

result_t StatisticsLogic::OnReportEvent(const reporting::ReportTaskInfo&, qon::RecordRef event) {
  if (!event.As<reporting::UpdaterReportEvent>()) return qon::sOk;
  Guard([&] {
    const RecordWithoutCredentials update(event);
    m_errors.OnUpdaterEvent(*update.Get().As<reporting::UpdaterReportEvent>(),
                            qon::CopyUnder(Lock(), m_settings).sendUpdaterErrorCodes);
  });
  return qon::sOk;
}

result_t StatisticsLogic::OnNewReport(const std::u16string& process, const std::u16string& module,
                                      bool isBlueScreen, qon::datetime_t creationTime) {
  return Guard([&] { return m_errors.OnNewDump(process, module, isBlueScreen, creationTime); });
}

result_t StatisticsLogic::SendOrvikError(std::uint32_t code, std::uint32_t detail) {
  return Guard([&] { return m_errors.SendOrvikError(code, detail); });
}

result_t StatisticsLogic::SendUrlFeedback(const std::u16string& url, std::uint32_t urlAction,
                                          std::uint32_t editAction, bool inBases) {
  return Guard([&] {
    const result_t result = m_sender->SendUserUrlChange({.url = WithoutCredentials(url),
                                                         .editAction = editAction,
                                                         .urlAction = urlAction,
                                                         .inBases = inBases});
    QON_TRACE(Tracer(), 500) << "Send URL feedback result: " << qon::Hex(result);
    return ts_qon::TesselErrorToQonResult(result);
  });
}

// The use of the user interface.

void StatisticsLogic::PageNavigationEvent(const std::string& page) {
  QON_TRACE(Tracer(), 700) << "PageNavigationEvent";
  if (!IsGatheringAllowed()) return;
  Guard([&] { m_uiStore.AddPageNavigation(Clean(PageNavigationItem{page, Now()})); });
}

void StatisticsLogic::ClickEvent(const std::string& click) {
  const ClickItem item = Clean(ClickItem{click, Now()});
  QON_TRACE(Tracer(), 700) << "ClickEvent : " << item.click;
  NotifySinks(&IUiClickEvents::OnClick, item.click);
  if (IsGatheringAllowed()) Guard([&] { m_uiStore.AddClick(item); });
}

void StatisticsLogic::AlertEvent(const UiAlertEvent& alert) {
  QON_TRACE(Tracer(), 700) << "AlertEvent";
  if (!IsGatheringAllowed()) return;
  Guard([&] {
    m_uiStore.AddAlert(Clean(AlertItem{alert.text1, alert.text2, alert.items, Now()}));
  });
}

void StatisticsLogic::SettingsChangeEvent(const std::string& name, const qon::variant_t& from,
                                          const qon::variant_t& to) {
  const SettingsChangeItem item = Clean(SettingsChangeItem{name, from, to, Now()});
  QON_TRACE(Tracer(), 700) << "SettingsChangeEvent [" << name << "] from: " << item.from
                           << " to: " << item.to;
  if (IsGatheringAllowed()) Guard([&] { m_uiStore.AddSettingsChange(item); });
}

void StatisticsLogic::NotificationEvent(const std::vector<std::string>& items) {
  QON_TRACE(Tracer(), 700) << "NotificationEvent";
  if (!IsGatheringAllowed()) return;
  Guard([&] { m_uiStore.AddNotification(Clean(NotificationItem{items, Now()})); });
}

result_t StatisticsLogic::SendUiStatisticsRecord(qon::RecordRef record) {
  const result_t result = Guard(
      [&] { return m_sender->SendUiStatisticsRecord(RecordWithoutCredentials(record).Get()); });
  return QON_SUCCEEDED(result) ? qon::sOk : qon::eUnspecified;
}

void StatisticsLogic::OnGuiSettingsModified(const std::string& profile, qon::RecordRef old,
                                            qon::RecordRef settings) {
  QON_TRACE(Tracer(), 700) << "Received event: product settings modified with GUI";
  const auto* before = old.As<tessel::cCfg>();
  const auto* now = settings.As<tessel::cCfg>();
  if (!before || !now) return;
  for (const SettingsChange& change : GetProfileChanges(*before, *now)) {
    SettingsChangeEvent(profile + ": " + change.path, change.oldValue, change.newValue);
  }
}

void StatisticsLogic::FlushUiStatistics() {
  QON_TRACE(Tracer(), 700) << "UI statistics flushed by timeout";
  m_uiStore.Flush();
  m_uiPacketQueue.Flush();
}

// In-product messages.

bool StatisticsLogic::ContentDownloaded(const std::string& contentId) {
  DownloadEvent event;
  event.Common.ContentId = contentId;
  return QueueMessageEvent(std::move(event));
}

bool StatisticsLogic::JavaScriptEvent(const std::string& contentId, const std::string& json) {
  bl::JavaScriptEvent event;
  event.Common.ContentId = contentId;
  event.json = json;
  return QueueMessageEvent(std::move(event));
}

bool StatisticsLogic::ButtonLinkInteractEvent(const std::string& contentId,
                                              const std::string& buttonId) {
  bl::ButtonLinkInteractEvent event;
  event.Common.ContentId = contentId;
  event.ActionButtonId = buttonId;
  return QueueMessageEvent(std::move(event));
}

template <class Event>
bool StatisticsLogic::QueueMessageEvent(Event event) {
  const std::uint32_t refusalCount = m_refusalCount;
  const auto context = qon::CopyUnder(Lock(), m_uiContext);
  if (!IsGatheringAllowed() || !context) return true;
  Guard([&] {
    qon::Blob packet;
    qon::CheckResult(context->MakePacket(std::move(event), packet), kSource, 0);
    // Whoever has refused meanwhile may take part again already.
    if (refusalCount == m_refusalCount) m_uiPacketQueue.Push(std::move(packet));
  });
  return false;
}

}  // namespace bl
