/*
 * Collects recommendations by source and hands the notification centre one merged set. A source
 * has to be added before it may report; each report replaces that source's former one and leads to
 * a new merged set, provided that all the sources have reported. The sources' records are shared
 * state, changed and merged under the component's lock. The remaining methods carry out what
 * recommendations offer, by changing the updater's profile or calling the services passed in.
 */
#include "recommendations_notification_logic.h"

#include "platform/tessel/task_manager.h"
#include "publish_notifications.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {

const LogicConstructor kConstructor = Constructs<RecommendationsNotificationLogic, IPluginsSupport,
                                                 INyqParticipation, IBlNotificationsPublisher>(
    0x2680CC98, Inside<IRecommendationSources, IRecommendationActions>());

RecommendationsNotificationLogic::RecommendationsNotificationLogic(
    LogicEnvironment& environment, const qon::objptr_t<IPluginsSupport>& plugins,
    const qon::objptr_t<INyqParticipation>& nyq,
    const qon::objptr_t<IBlNotificationsPublisher>& publisher)
    : Logic(environment, "RecommendationsNotification"),
      m_plugins(plugins),
      m_nyq(nyq),
      m_publisher(publisher) {}

result_t RecommendationsNotificationLogic::AddNotificationsSource(const std::string& source) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Add notifications sourceType: " << source;
    std::scoped_lock lock(Lock());
    // The new entry holds no set yet, which holds back publishing until this source reports.
    // Adding a name again leaves its records untouched.
    return m_sources.try_emplace(source).second ? qon::sOk : qon::eAlreadyExists;
  });
}

result_t RecommendationsNotificationLogic::OnNotificationsChanged(
    const std::string& source, const std::vector<RecommendationsNotification>& records) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Notifications changed for sourceType: " << source;
    std::scoped_lock lock(Lock());
    const auto found = m_sources.find(source);
    if (found == m_sources.end()) return qon::eInvalidArgument;
    // Replaces the whole set. An empty one counts as a report too: the source has spoken and
    // recommends nothing.
    found->second = records;
    Publish();
    return qon::sOk;
  });
}

// Called under the lock, so that the sets arrive in their order. The centre calls nobody back.
void RecommendationsNotificationLogic::Publish() {
  std::vector<RecommendationsNotification> all;
  for (const auto& [name, records] : m_sources) {
    // With sources "a" and "b", a report from "b" alone publishes nothing. A source added later
    // holds back further sets in the same way until its first report.
    if (!records) return;
    all.insert(all.end(), records->begin(), records->end());
  }
  const result_t result =
      PublishNotifications(*m_publisher, BlNotificationType::kRecommendations, all);
  // A failure is only traced: the reporting source still gets success, and its records are kept,
  // so the next change sends them again with the full set.
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to publish notifications, res: " << qon::ResultText{result};
  }
}

result_t RecommendationsNotificationLogic::EnableAutoUpdate() {
  QON_TRACE(Tracer(), 700) << "Action: enable auto update";
  return Guard([this] {
    tessel::ITaskManager& tasks = Environment().GetTM();
    tessel::cProfileBase updater;
    // The present profile is read first because it is written back as a whole; only the schedule's
    // mode differs.
    qon::CheckResult(tasks.GetProfileInfo(tessel::profile::kUpdater, updater),
                     "wud_platform/common/task_manager_helper", 21);
    updater.m_cfg.schedule.mode = tessel::ScheduleMode::kAutomatic;
    return tasks.SetProfileInfo(tessel::profile::kUpdater, qon::RecordRef(updater));
  });
}

result_t RecommendationsNotificationLogic::EnableNyq() {
  QON_TRACE(Tracer(), 700) << "Action: enable nyq";
  return Guard([this] { return m_nyq->SetParticipant(true); });
}

result_t RecommendationsNotificationLogic::InstallBrowserPlugin(std::uint32_t pluginId) {
  QON_TRACE(Tracer(), 700) << "Action: install browser plugin: " << pluginId;
  return m_plugins->InstallPlugin(pluginId);
}

}  // namespace bl::notification_center
