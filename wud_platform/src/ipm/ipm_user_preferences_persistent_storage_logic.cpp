/*
 * Answers two questions for each user: does he want news, and which news has he read. The first
 * lives in a settings record kept by the host's settings manager, the second in one string in the
 * persistent storage. Both are cached under the component's lock; a change goes into the cache,
 * then to its store, and the sinks are told once the locks are released. The objects handed out
 * per user only forward to this component with their sid, so that they share one state.
 */
#include "ipm_user_preferences_persistent_storage_logic.h"

#include <algorithm>

#include "common/serialize_to_string.h"
#include "common/split_list.h"
#include "platform/qon/settings_manager.h"
#include "qon/anyptr_helpers.h"
#include "wud_platform/bl/logic_constructor.h"

QON_RECORD(bl::ipm::IpmUserPreference)
QON_RECORD(bl::ipm::IpmUserPreferencesSettings)

namespace bl::ipm {
namespace {

constexpr const char* kSource = "ipm_user_preferences_persistent_storage";
// Loading and storing must use the same name; under another one the host finds nothing and users
// fall back to the default.
constexpr const char16_t* kSettingsName = u"bl.IpmUserPreferencesPersistentStorageLogic";
// The stored marks: "user,news,news;user,news".
constexpr char kUserSeparator = ';';
constexpr char kIdSeparator = ',';

// Holds for sids and content ids alike, since both are written unescaped into one string. With
// user "u", the id "a;b" would be read back as the mark "a" and a further user "b".
bool CanBeStored(std::string_view id) {
  return !id.empty() && id.find(kUserSeparator) == id.npos && id.find(kIdSeparator) == id.npos;
}

// Serves the settings and the read marks, as both have a userSid. Compare the result with the end
// of the same container.
auto FindUser(auto& users, const std::string& userSid) {
  return std::find_if(users.begin(), users.end(),
                      [&](const auto& user) { return user.userSid == userSid; });
}

class UserPreferences final : public qon::Object<IIpmUserPreferences> {
 public:
  UserPreferences(qon::objptr_t<IIpmPreferencesByUser> all, std::string userSid)
      : m_all(std::move(all)), m_userSid(std::move(userSid)) {}

  result_t MarkAsRead(const std::string& contentId) override {
    return m_all->MarkAsRead(m_userSid, contentId);
  }
  result_t IsRead(const std::string& contentId, bool& isRead) override {
    return m_all->IsRead(m_userSid, contentId, isRead);
  }
  result_t GetUserSettings(bool& isOn) override { return m_all->GetUserSettings(m_userSid, isOn); }
  result_t SetUserSettings(bool isOn) override { return m_all->SetUserSettings(m_userSid, isOn); }
  result_t ResetUserSettings() override { return m_all->ResetUserSettings(m_userSid); }

 private:
  const qon::objptr_t<IIpmPreferencesByUser> m_all;
  const std::string m_userSid;
};

}  // namespace

// The two services named here reach the constructor as content and storage, in this order. The
// interfaces match those the class derives from.
const LogicConstructor kConstructor =
    Constructs<IpmUserPreferencesPersistentStorageLogic, IContentService, IPersistentStorage>(
        0x26245176, Inside<IIpmUserPreferencesStorage, IServiceConstruct, IServiceSettings,
                           IIpmPreferencesByUser, IIpmPreferencesEventsSubscription>());

IpmUserPreferencesPersistentStorageLogic::IpmUserPreferencesPersistentStorageLogic(
    LogicEnvironment& environment, qon::objptr_t<IContentService> content,
    const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "IpmUserPreferencesPersistentStorageLogic"),
      m_content(std::move(content)),
      m_storedReadNews(storage, "IpmUserPreferencesPersistentStorage", "ReadIpmNews") {}

result_t IpmUserPreferencesPersistentStorageLogic::GetUserPreferences(
    const std::string& userSid, IIpmUserPreferences** preferences) {
  // Detach leaves the reference to the caller. Any sid is taken: a user not known yet gets the
  // default setting and has read nothing.
  return Guard([&] { *preferences = qon::MakeObject<UserPreferences>(this, userSid).Detach(); });
}

// The host has them, whether or not it hands them over when it makes the component.
IpmUserPreferencesSettings IpmUserPreferencesPersistentStorageLogic::LoadSettings() {
  {
    std::scoped_lock lock(Lock());
    if (m_settings) return *m_settings;
  }
  // The host is asked without the lock, so two threads may both get here.
  qon::anyptr_t stored;
  const result_t result = qon::GetInterface<qon::ISettingsManager>(GetServiceLocator())
                              ->GetServiceSettings(kSettingsName, stored);
  // Settings never stored are no error: stored stays empty and the defaults apply, no users and
  // defaultValue true. Another failure leaves here before anything is cached, so that the next
  // call asks again.
  if (result != qon::ISettingsManager::eSettingsNotFound) qon::CheckResult(result, kSource, 0);
  std::scoped_lock lock(Lock());
  // Settings that arrived while the host was asked stay; a slow read must not replace newer ones.
  if (!m_settings) m_settings = stored ? qon::GetRecord<Settings>(stored) : Settings();
  return *m_settings;
}

// Who is told that they could not be stored has the former ones.
void IpmUserPreferencesPersistentStorageLogic::StoreSettings(const Settings& settings,
                                                             std::uint32_t line) {
  {
    // The cache changes before the host is called, so that a call back from there already sees the
    // new settings.
    std::scoped_lock lock(Lock());
    m_settings = settings;
  }
  // Guard holds a failure back until the cache has been emptied. CheckResult below then passes it
  // on, and the caller's sinks are not notified.
  const result_t result = Guard([&] {
    return qon::GetInterface<qon::ISettingsManager>(GetServiceLocator())
        ->SetServiceSettings(kSettingsName, qon::MakeTypedPointer(GetServiceLocator(), settings));
  });
  if (!qon::QON_SUCCEEDED(result)) {
    std::scoped_lock lock(Lock());
    // Emptied rather than set back, so that the next LoadSettings takes what the host really has.
    m_settings.reset();
  }
  qon::CheckResult(result, kSource, line);
}

result_t IpmUserPreferencesPersistentStorageLogic::GetUserSettings(const std::string& userSid,
                                                                   bool& isOn) {
  return Guard([&] {
    const Settings settings = LoadSettings();
    const auto user = FindUser(settings.users, userSid);
    // With defaultValue true and only user A stored as off, A gets false and B gets true.
    isOn = user == settings.users.end() ? settings.defaultValue : user->isOn;
  });
}

result_t IpmUserPreferencesPersistentStorageLogic::SetUserSettings(const std::string& userSid,
                                                                   bool isOn) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "SetUserSettings for " << userSid;
    {
      // Covers loading, changing and storing as one step. Otherwise two threads that set users A
      // and B could start from the same list, and the later one would lose the other's entry.
      std::scoped_lock storing(m_storing);
      Settings settings = LoadSettings();
      const auto user = FindUser(settings.users, userSid);
      if (user == settings.users.end()) {
        settings.users.push_back({userSid, isOn});
      } else {
        user->isOn = isOn;
      }
      StoreSettings(settings, 225);
    }
    // Sent even when the user had this value before.
    NotifySinks(&IIpmPreferencesEvents::OnIpmPreferencesChanged);
  });
}

result_t IpmUserPreferencesPersistentStorageLogic::ResetUserSettings(const std::string& userSid) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "ResetUserSettings for " << userSid;
    {
      std::scoped_lock storing(m_storing);
      Settings settings = LoadSettings();
      const auto user = FindUser(settings.users, userSid);
      if (user == settings.users.end()) {
        QON_TRACE(Tracer(), 700) << "user has no preferences stored";
        // Leaves the whole lambda: nothing is stored and no sink is told.
        return;
      }
      // Without an entry the user follows defaultValue again, later changes of it included.
      settings.users.erase(user);
      StoreSettings(settings, 259);
    }
    NotifySinks(&IIpmPreferencesEvents::OnIpmPreferencesChanged);
  });
}

result_t IpmUserPreferencesPersistentStorageLogic::Construct(const qon::anyptr_t& settings) {
  // Fills the cache, so that LoadSettings need not ask the host. Unlike SetSettings it tells no
  // sinks.
  return Guard([&] { TakeSettings("Construct with settings: ", settings); });
}

result_t IpmUserPreferencesPersistentStorageLogic::SetSettings(const qon::anyptr_t& settings) {
  return Guard([&] {
    TakeSettings("SetSettings new value: ", settings);
    NotifySinks(&IIpmPreferencesEvents::OnIpmPreferencesChanged);
  });
}

void IpmUserPreferencesPersistentStorageLogic::TakeSettings(const char* what,
                                                            const qon::anyptr_t& settings) {
  const Settings& taken = qon::GetRecord<Settings>(settings);
  QON_TRACE(Tracer(), 700) << what << SerializeToJson(settings);
  std::scoped_lock lock(Lock());
  // Replaces all users and the default at once, and is not written back to the host.
  m_settings = taken;
}

result_t IpmUserPreferencesPersistentStorageLogic::GetSettings(qon::anyptr_t& settings) {
  return Guard([&] { settings = qon::anyptr_t(LoadSettings()); });
}

IpmUserPreferencesPersistentStorageLogic::ReadNews*
IpmUserPreferencesPersistentStorageLogic::FindReadNews(const std::string& userSid) {
  // Parsed once, at the first question; from then on the memory is what counts. "u1,n1,n2;u2,n3"
  // gives u1 with n1 and n2, and u2 with n3.
  if (!m_readNews) {
    const auto stored = m_storedReadNews.Get();
    QON_TRACE(Tracer(), 700) << "Load read ipm news from [" << stored << "]";
    m_readNews.emplace();
    for (const std::string& entry : SplitList(stored, kUserSeparator)) {
      std::vector<std::string> ids = SplitList(entry, kIdSeparator);
      // The first part is the user, so an entry without parts has none to take.
      if (ids.empty()) continue;
      std::string user = std::move(ids.front());
      ids.erase(ids.begin());
      m_readNews->push_back({std::move(user), std::move(ids)});
    }
  }
  const auto user = FindUser(*m_readNews, userSid);
  // The pointer goes into the vector: it is good only under the lock and until a user is added.
  return user == m_readNews->end() ? nullptr : &*user;
}

bool IpmUserPreferencesPersistentStorageLogic::HasRead(const std::string& userSid,
                                                       const std::string& contentId) {
  const ReadNews* const user = FindReadNews(userSid);
  return user && std::find(user->contentIds.begin(), user->contentIds.end(), contentId) !=
                     user->contentIds.end();
}

void IpmUserPreferencesPersistentStorageLogic::SaveReadNews() {
  // Writes the marks of all users anew. They must have been loaded by FindReadNews before, since
  // the optional is not checked here.
  std::string text;
  for (const ReadNews& user : *m_readNews) {
    if (!text.empty()) text += kUserSeparator;
    text += user.userSid;
    for (const std::string& id : user.contentIds) (text += kIdSeparator) += id;
  }
  m_storedReadNews.Set(text);
  QON_TRACE(Tracer(), 700) << "Saved read ipm news as " << text;
}

result_t IpmUserPreferencesPersistentStorageLogic::IsRead(const std::string& userSid,
                                                          const std::string& contentId,
                                                          bool& isRead) {
  return Guard([&] {
    // Needed even for a question, as the first one fills the cache.
    std::scoped_lock lock(Lock());
    isRead = HasRead(userSid, contentId);
  });
}

result_t IpmUserPreferencesPersistentStorageLogic::MarkAsRead(const std::string& userSid,
                                                              const std::string& contentId) {
  return Guard([&]() -> result_t {
    QON_TRACE(Tracer(), 700) << "Mark as read user:" << userSid << " newsId:" << contentId;
    // Such an id would take the marks of other users apart.
    if (!CanBeStored(userSid) || !CanBeStored(contentId)) return qon::eInvalidArgument;
    std::unique_lock lock(Lock());
    if (HasRead(userSid, contentId)) return qon::sOk;
    // A user without an entry has no old marks to drop, which spares asking the content service.
    const bool hasMarks = FindReadNews(userSid);
    // Released while the content service is called; what was found before must therefore be looked
    // up again below.
    lock.unlock();
    std::vector<std::string> present;
    if (hasMarks) present = GetPresentNews();
    lock.lock();
    if (HasRead(userSid, contentId)) return qon::sOk;  // marked meanwhile
    ReadNews* user = FindReadNews(userSid);
    if (!user) user = &m_readNews->emplace_back(ReadNews{userSid, {}});
    user->contentIds.push_back(contentId);
    // He has just read news: when there are none, nobody knows which there are.
    if (!present.empty()) DropOldMarks(user->contentIds, present);
    SaveReadNews();
    lock.unlock();
    NotifySinks(&IIpmPreferencesEvents::OnIpmPreferencesChanged);
    return qon::sOk;
  });
}

// In the order of the ids. None while some may be missing only until the server has been asked, as
// after a change of the language.
std::vector<std::string> IpmUserPreferencesPersistentStorageLogic::GetPresentNews() {
  // Asked before and after the list is fetched, since an update that begins in between could leave
  // it incomplete. An empty result makes MarkAsRead keep all marks.
  const bool wasUpToDate = m_content->IsContentUpToDate() == qon::sOk;
  std::vector<qon::anyptr_t> news;
  qon::CheckResult(m_content->GetContentArray(NewsItem::serid, nullptr, news), kSource, 384);
  if (!wasUpToDate || m_content->IsContentUpToDate() != qon::sOk) return {};
  std::vector<std::string> ids;
  for (const qon::anyptr_t& item : news) ids.push_back(qon::GetRecord<NewsItem>(item).contentId);
  // DropOldMarks needs this order for its intersection.
  std::sort(ids.begin(), ids.end());
  return ids;
}

void IpmUserPreferencesPersistentStorageLogic::DropOldMarks(
    std::vector<std::string>& contentIds, const std::vector<std::string>& present) {
  QON_TRACE(Tracer(), 700) << "Remove old read ipm news contentIds. There are " << contentIds.size()
                           << " stored news contents currently";
  // set_intersection needs both lists sorted. Marks n3, n1, n2 against present n2, n3, n4 leave n2
  // and n3, and one is traced as removed. The order of reading is lost, but no lookup depends on
  // it.
  std::sort(contentIds.begin(), contentIds.end());
  std::vector<std::string> kept;
  std::set_intersection(contentIds.begin(), contentIds.end(), present.begin(), present.end(),
                        std::back_inserter(kept));
  // Counted before the move below takes the contents of kept.
  QON_TRACE(Tracer(), 700) << "Removed " << contentIds.size() - kept.size() << " news contentIds";
  contentIds = std::move(kept);
}

}  // namespace bl::ipm
