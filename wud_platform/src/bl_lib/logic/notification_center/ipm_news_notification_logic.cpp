/*
 * Publishes one notification for each known user with the number of news items he has not read.
 * Users are collected as their interfaces connect, and nothing is requested before the delayed
 * startup. Startup, a newly connected interface, changed content and changed preferences all lead
 * to RequestUpdate, which posts a task that builds the whole list anew. The set of users is shared
 * under the lock, while the answers given last are touched only by that task.
 */
#include "ipm_news_notification_logic.h"

#include "publish_notifications.h"
#include "qon/anyptr_helpers.h"
#include "qon/security_token.h"
#include "qon/sync.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {
namespace {

constexpr const char* kSource = "logic\\notification_center\\ipm_news_notification_logic";

// Goes from the process to its token and from there to the textual SID in UTF-8, the key under
// which users are stored and their preferences asked for. An empty SID fails the check, so it
// never becomes a user.
std::string GetUserSid(std::uint32_t processId) {
  windows::Token token;
  qon::CheckResult(qon::OpenProcessTokenById(processId, token), "orvik/user_id", 22);
  const std::u16string sid = windows::ConvertSidToStringSid(token.user);
  qon::Check(!sid.empty(), "orvik/user_id", 26);
  return qon::ToUtf8(sid);
}

// The service holds it, and it does not hold the component.
class NewsListener final : public qon::Object<ipm::IContentUpdatesSubscriber> {
 public:
  explicit NewsListener(std::function<result_t()> onChanged) : m_onChanged(std::move(onChanged)) {}
  result_t OnContentArrayUpdated(const std::vector<qon::anyptr_t>&) override {
    return m_onChanged();
  }

 private:
  const std::function<result_t()> m_onChanged;
};

}  // namespace

const LogicConstructor kConstructor =
    Constructs<IpmNewsNotificationLogic, IBlNotificationsPublisher, ipm::IContentService,
               ipm::IIpmUserPreferencesStorage>(0x0B6C9EDE);

IpmNewsNotificationLogic::IpmNewsNotificationLogic(
    LogicEnvironment& environment, const qon::objptr_t<IBlNotificationsPublisher>& publisher,
    const qon::objptr_t<ipm::IContentService>& content,
    const qon::objptr_t<ipm::IIpmUserPreferencesStorage>& preferences)
    : PipelinedLogic(environment, "IpmNewsNotificationLogic"),
      m_publisher(publisher),
      m_content(content),
      m_preferences(preferences) {
  Connect(Signals().OnStartupDelayed, &IpmNewsNotificationLogic::OnStartupDelayed);
  Connect(Signals().OnGuiReady, &IpmNewsNotificationLogic::OnGuiReady);
}

void IpmNewsNotificationLogic::OnGuiReady(std::uint32_t processId) {
  // Looked up before the lock is taken, so the system calls do not hold it, and a failure leaves
  // m_users as it was.
  const std::string userSid = GetUserSid(processId);
  QON_TRACE(Tracer(), 700) << "Connected ui with userSid: " << userSid;
  std::scoped_lock lock(Lock());
  m_users.insert(userSid);
  // The user is inserted before the flag is read. If the flag is still false, the startup that
  // sets it later posts a task that copies m_users and finds him there, so he is not missed either
  // way.
  if (m_isStarted) RequestUpdate();
}

// Comes again whenever the host asks for it.
void IpmNewsNotificationLogic::OnStartupDelayed() {
  // The exchange lets only the first startup subscribe. Later ones just ask for a fresh update.
  if (!m_isStarted.exchange(true)) {
    SubscribeContent();
    SubscribePreferences();
  }
  RequestUpdate();
}

void IpmNewsNotificationLogic::SubscribeContent() {
  // Both lambdas below hold this same listener, so the one that unsubscribes names exactly the
  // sink that was subscribed.
  const auto listener = qon::MakeObject<NewsListener>(
      MakeTrackedHandler(&IpmNewsNotificationLogic::OnContentChanged));
  SubscribeEvents(
      [content = m_content, listener] {
        return content->SubscribeToContentArrayUpdates(ipm::NewsItem::serid, nullptr,
                                                       listener.Get());
      },
      [content = m_content, listener] {
        return content->UnsubscribeFromContentUpdates(listener.Get());
      },
      ipm::IContentUpdatesSubscriber::iid, nullptr, 0, [this] { RequestUpdate(); });
}

void IpmNewsNotificationLogic::SubscribePreferences() {
  const auto source =
      qon::query_interface_cast<ipm::IIpmPreferencesEventsSubscription>(m_preferences);
  SubscribeEvents([this, source] { return source->Subscribe(this); },
                  [this, source] { return source->Unsubscribe(this); },
                  ipm::IIpmPreferencesEventsSubscription::iid, nullptr, 0,
                  [this] { RequestUpdate(); });
}

result_t IpmNewsNotificationLogic::OnContentChanged() {
  QON_TRACE(Tracer(), 700) << "OnContentArrayUpdated";
  return Guard([this] { RequestUpdate(); });
}

result_t IpmNewsNotificationLogic::OnIpmPreferencesChanged() {
  QON_TRACE(Tracer(), 700) << "OnIpmPreferencesChanged";
  return Guard([this] { RequestUpdate(); });
}

void IpmNewsNotificationLogic::RequestUpdate() {
  // Success of the whole build cancels a waiting retry. Failure schedules one unless one is
  // already awaited, so repeated failures do not pile up. The retry comes back here through
  // RequestUpdate and stays due until a task succeeds.
  PostTask([this] {
    if (qon::QON_SUCCEEDED(Guard([this] { return BuildAndPublish(); }))) return m_retry.Cancel();
    if (!m_retry.IsAwaited()) m_retry.TakeLater();
  });
}

// Who cannot be asked after goes on to see what he has been told last. Answers the last failure.
result_t IpmNewsNotificationLogic::BuildAndPublish() {
  const News news = GetNews();
  result_t result = qon::sOk;
  std::vector<IpmNewsNotification> notifications;
  if (news.empty()) {
    QON_TRACE(Tracer(), 700) << "There are no ipm news";
    // With no news, nobody's preferences are asked for and an empty list is published. Old answers
    // are dropped, so they cannot come back for a refused user once there are news again.
    m_told.clear();
  } else {
    // The loop works on a copy, so the lock is not held during the calls to the preferences.
    for (const std::string& user : qon::CopyUnder(Lock(), m_users)) {
      // Guarded for each user, so one refusal does not stop the others. The right side of the
      // assignment is evaluated first, so a failure leaves m_told[user] untouched and does not
      // create an empty entry for it.
      const result_t asked = Guard([&] { m_told[user] = MakeNotification(user, news); });
      if (!qon::QON_SUCCEEDED(asked)) result = asked;
      // A user who was refused and has no earlier answer is left out of the list.
      if (const auto told = m_told.find(user); told != m_told.end()) {
        notifications.push_back(told->second);
      }
    }
  }
  QON_TRACE(Tracer(), 700) << "Sending " << notifications.size() << " notifications extracted from "
                           << news.size() << " ipm news";
  // A failure here leaves the method at once and reaches the Guard in RequestUpdate, so it leads
  // to a retry just as a refused user does.
  qon::CheckResult(PublishNotifications(*m_publisher, BlNotificationType::kIpmNews, notifications),
                   kSource, 207);
  return result;
}

IpmNewsNotificationLogic::News IpmNewsNotificationLogic::GetNews() {
  News news;
  qon::CheckResult(m_content->GetContentArray(ipm::NewsItem::serid, nullptr, news), kSource, 201);
  return news;
}

IpmNewsNotification IpmNewsNotificationLogic::MakeNotification(const std::string& userSid,
                                                               const News& news) {
  const std::uint32_t unread = CountUnread(userSid, news);
  QON_TRACE(Tracer(), 700) << "There are " << unread << " unread news for " << userSid;
  using Id = IpmNewsNotificationId;
  // A user with nothing unread still gets a notification, with the other id and a count of 0.
  return {.actions = {IpmNewsActionId::NavigateToNews},
          .id = unread ? Id::UnreadNews : Id::AllNewsAreRead,
          .data = qon::MakeTypedPointer(GetServiceLocator(), IpmNewsData{unread}),
          .userId = userSid};
}

std::uint32_t IpmNewsNotificationLogic::CountUnread(const std::string& userSid, const News& news) {
  qon::objptr_t<ipm::IIpmUserPreferences> preferences;
  qon::CheckResult(m_preferences->GetUserPreferences(userSid, preferences.Ref()), kSource, 138);
  bool wantsNews = true;
  qon::CheckResult(preferences->GetUserSettings(wantsNews), kSource, 141);
  std::uint32_t unread = 0;
  for (const qon::anyptr_t& content : news) {
    const auto& item = qon::GetRecord<ipm::NewsItem>(content);
    bool isRead = false;
    qon::CheckResult(preferences->IsRead(item.contentId, isRead), kSource, 146);
    // Adds 1 or 0. With items "1" and "2" unread and only "2" counting for everyone, a user who
    // wants news gets 2 and one who does not gets 1. Once "2" is read, the latter gets 0.
    unread += !isRead && (wantsNews || item.countsForEveryone);
  }
  return unread;
}

}  // namespace bl::notification_center
