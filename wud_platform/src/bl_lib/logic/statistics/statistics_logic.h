// Tells the product's makers, through the cloud reputation network, what the product detects, where
// it fails, and how it is used. Nothing is gathered before the user has accepted the agreement and
// while he takes no part in the network, and nothing leaves without the host's consent
// (common/statistics_sending.h).
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "detection_statistics.h"
#include "error_statistics.h"
#include "message_statistics.h"
#include "platform/tessel/records/product_settings.h"
#include "statistics_batch_queue.h"
#include "ui_statistics_store.h"
#include "wud_platform/bl/interfaces/error_reporting.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/statistics.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class StatisticsLogic final
    : public Logic<IUiStatistics, IStatisticsFeedback, IHtmlStatistics,
                   EventsSubscriptionImpl<IStatisticsSubscription, qon::eNotFound>,
                   reporting::IReportEventsSink, IErrorReportingEvents, INyqParticipationEvents> {
 public:
  StatisticsLogic(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
                  qon::objptr_t<IUpdateState> updateState);

  void PageNavigationEvent(const std::string& page) override;
  void ClickEvent(const std::string& click) override;
  void AlertEvent(const UiAlertEvent& alert) override;
  void SettingsChangeEvent(const std::string& name, const qon::variant_t& from,
                           const qon::variant_t& to) override;
  void NotificationEvent(const std::vector<std::string>& items) override;
  result_t SendUiStatisticsRecord(qon::RecordRef record) override;

  result_t SendOrvikError(std::uint32_t code, std::uint32_t detail) override;
  result_t SendUrlFeedback(const std::u16string& url, std::uint32_t urlAction,
                           std::uint32_t editAction, bool inBases) override;

  bool ContentDownloaded(const std::string& contentId) override;
  bool JavaScriptEvent(const std::string& contentId, const std::string& json) override;
  bool ButtonLinkInteractEvent(const std::string& contentId, const std::string& buttonId) override;

  result_t OnReportEvent(const reporting::ReportTaskInfo& task, qon::RecordRef event) override;

  result_t OnSendingFinished(std::uint32_t) override { return qon::sOk; }
  result_t OnSendingProgress(std::uint32_t) override { return qon::sOk; }
  result_t OnSendingStage(std::uint32_t) override { return qon::sOk; }
  result_t OnNewReport(const std::u16string& process, const std::u16string& module,
                       bool isBlueScreen, qon::datetime_t creationTime) override;

  result_t OnParticipationChanged(bool isParticipant) override;

 private:
  struct Settings {
    std::uint32_t uiStatCacheAmount = 10;
    std::uint32_t uiStatFlushingTimeout = 1800;  // seconds
    bool sendUpdaterErrorCodes = true;
    bool operator==(const Settings&) const = default;
  };

  result_t Init();
  void OnStartup(bool);
  void OnGoingToStop();
  void OnSettingsLoaded(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef settings);
  void OnScheduleEvent(std::uint32_t id);
  void OnGuiSettingsModified(const std::string& profile, qon::RecordRef old,
                             qon::RecordRef settings);
  void OnProductStateChanged(const ProductStateChange&);

  void RefreshNyqMembership();
  bool IsGatheringAllowed() const { return m_initialized && m_nyqAllowed; }
  // Whether the settings differ from those that were there.
  bool TakeSettings(qon::RecordRef settings);
  void ApplySettings();
  void SetSchedule(const char* name, std::uint32_t delay, std::uint32_t period, std::uint32_t id);
  void StartTraceProductState();
  void FlushUiStatistics();

  result_t MsgReceive(const tessel::Message& message);
  void OnMessage(const tessel::Message& message);
  void OnTaskEvent(std::uint32_t messageClass, const tessel::Message& message);
  void OnObjectDetected(std::uint32_t messageClass, const tessel::Message& message);
  void OnTaskStateChanged(const tessel::Message& message);

  // True when the event was refused.
  template <class Event>
  bool QueueMessageEvent(Event event);

  const std::shared_ptr<ProductInfoProvider> m_productInfo;
  const std::shared_ptr<const StatisticsSender> m_sender;
  UiStatisticsStore m_uiStore;
  StatisticsBatchQueue m_uiPacketQueue;
  DetectionStatistics m_detections;
  ErrorStatistics m_errors;

  std::atomic<bool> m_nyqAllowed{false};
  std::atomic<std::uint32_t> m_refusalCount{0};
  std::atomic<bool> m_initialized{false};
  std::atomic<bool> m_productStateTraceStarted{false};
  int m_updateEventsCookie = -1;
  int m_dumpEventsCookie = -1;

  // Held while it is asked whether the user agrees, so that the last answer holds. Those who answer
  // and the queues may take their own locks.
  std::mutex m_consentLock;
  // Guarded by the component's lock.
  Settings m_settings;
  std::shared_ptr<const MessageStatistics> m_uiContext;  // from the first settings to the stop
};

}  // namespace bl
