/*
 * Answers questions about in-product content from two sources, the downloaded (custom) one and the
 * default one, and informs those who watch or await it. Lookups settle a locale into a ContentKey
 * and go straight to m_content, while waiting callers go to m_requests and watchers to one of two
 * trackers or to m_everyCheck. CheckContentUpdates follows the locale first, so that the trackers
 * compare in the language the product has now. A stop is final: OnStop ends the content store
 * before the rest, and from then on valid requests and subscriptions get sFalse.
 */
#include "ipm_service.h"

#include "common/product_environment.h"
#include "qon/filesystem.h"
#include "qon/sync.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::ipm {

// The extension is marked Optional, so the service is built with or without it; the constructor
// keeps nothing of that argument.
const LogicConstructor kConstructor =
    Constructs<IPMService, IIpmParametersConfigurator, IThreadPool, ICostAwareNetworking,
               IPersistentStorage, INyqSwitch, Optional<IContentServiceExtension>>(
        0x89406ADF, AlsoInsideAs({IUpdateContentTaskObserver::iid}));

IPMService::IPMService(LogicEnvironment& environment,
                       qon::objptr_t<IIpmParametersConfigurator> parameters,
                       qon::objptr_t<IThreadPool> pool, qon::objptr_t<ICostAwareNetworking> network,
                       qon::objptr_t<IPersistentStorage> storage,
                       qon::objptr_t<INyqSwitch> cloudSwitch,
                       const qon::objptr_t<IContentServiceExtension>&, MakeUpdate makeUpdate)
    : Logic(environment, "IPMService"),
      m_parameters(std::move(parameters)),
      m_pool(std::move(pool)),
      m_network(std::move(network)),
      m_storage(std::move(storage)),
      m_cloudSwitch(std::move(cloudSwitch)),
      m_environment(CreateProductEnvironment(GetServiceLocator())),
      m_makeUpdate(makeUpdate),
      m_content(GetServiceLocator(), Tracer(), m_environment, m_parameters),
      m_requests(GetServiceLocator(), *this),
      m_isUpToDate(m_storage, "", "IPMContentIsUpToDate"),
      m_updatedLocale(m_storage, "", "IPMContentLocale") {}

result_t IPMService::FinalConstruct() {
  Connect(Signals().OnStop, &IPMService::OnStop);
  Connect(Signals().OnLocalizationChanged, &IPMService::OnLocalizationChanged);
  AddConnection(
      m_network->SubscribePaidConnection(MakeTrackedHandler(&IPMService::OnNetworkSuspended)));
  return qon::sOk;
}

// The content store stops first, since IsProductStopping and the trackers' own conditions look at
// it. A check that comes in during the remaining steps, even from within the update's Stop, then
// finds the trackers silent.
void IPMService::OnStop() {
  m_content.Stop();
  m_requests.Shutdown();
  // The pointer is copied under the lock and Stop is called outside it, so an update that calls
  // back into the service cannot meet a lock its own thread holds.
  if (const auto update = qon::CopyUnder(m_updateLock, m_update)) update->Stop();
  m_singleTracker.ClearSubscribers();
  m_arrayTracker.ClearSubscribers();
  m_everyCheck.Clear();
}

// Components may ask before the product has come to life.
bool IPMService::IsProductStopping() const {
  // The state provider may be absent, which counts as not stopping; a stopped content store is
  // enough by itself.
  const auto product = GetStateProvider();
  return m_content.IsStopped() || (product && product->IsStopping());
}

// Settles the locale at the time of the call. Null and an empty ContentLocale both mean the one
// m_content has now, so an empty locale kept from MakeWatchedKey can still be settled here later.
ContentKey IPMService::MakeKey(qon::SerialId type, const ContentLocale* locale) {
  return {type, locale && *locale != ContentLocale() ? *locale : m_content.Locale()};
}

// Who names no locale watches or awaits the content of the product's own, though that may change.
ContentKey IPMService::MakeWatchedKey(qon::SerialId type, const ContentLocale* locale) {
  // Leaves the locale empty instead of asking m_content: a watcher who joins under en and names no
  // locale would otherwise stay with en after the product turns to de.
  return {type, locale ? *locale : ContentLocale()};
}

result_t IPMService::GetContent(qon::SerialId type, const ContentLocale* locale,
                                qon::anyptr_t& content, bool* isDefault) {
  return Guard([&]() -> result_t {
    QON_TRACE(Tracer(), 700) << "Get content starts for serid: " << qon::Hex(type);
    const ContentKey key = MakeKey(type, locale);
    result_t result = qon::sFalse;
    // Custom content is asked first, so a default item is given only when the downloaded content
    // has none for this type and locale.
    for (const bool fromDefault : {false, true}) {
      const auto source = fromDefault ? m_content.Default() : m_content.Custom();
      qon::anyptr_t found;
      // An absent source counts as one without the item. Any result but sOk, errors included,
      // leads on to the next source.
      result = source ? source->GetContent(type, key.locale, found) : qon::sFalse;
      if (result != qon::sOk) continue;
      QON_TRACE(Tracer(), 700) << "Content " << qon::Hex(type) << " found in "
                               << (fromDefault ? "default" : "custom");
      content = std::move(found);
      if (isDefault) *isDefault = fromDefault;
      return qon::sOk;
    }
    QON_TRACE(Tracer(), 700) << "Content " << qon::Hex(type) << " not found result "
                             << qon::Hex(result);
    // This is the answer of the default source, which was asked last: if the custom one fails and
    // the default one gives sFalse, the caller gets sFalse.
    return result;
  });
}

// An absent source, a failure and a source with nothing for the key all give an empty list, so
// trouble with one source does not keep the callers from the items of the other.
std::vector<qon::anyptr_t> IPMService::GetItems(const qon::objptr_t<IContentProvider>& content,
                                                const ContentKey& key, const char* origin) {
  std::vector<qon::anyptr_t> items;
  if (!content || content->GetContentArray(key.type, key.locale, items) != qon::sOk) return {};
  QON_TRACE(Tracer(), 700) << "Content " << qon::Hex(key.type) << " found in " << origin;
  return items;
}

// Items are appended and the vector is not cleared: one entry passed in, one custom and one
// default item make three. Custom items come first, and finding none is no error.
result_t IPMService::GetContentArray(qon::SerialId type, const ContentLocale* locale,
                                     std::vector<qon::anyptr_t>& items) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Get content array starts for serid: " << qon::Hex(type);
    const ContentKey key = MakeKey(type, locale);
    for (const auto& item : GetItems(m_content.Custom(), key, "custom")) items.push_back(item);
    for (const auto& item : GetItems(m_content.Default(), key, "default")) items.push_back(item);
    QON_TRACE(Tracer(), 700) << "Get content array finished for serid: " << qon::Hex(type);
  });
}

result_t IPMService::GetContentArrayWithOrigin(qon::SerialId type, const ContentLocale* locale,
                                               std::vector<ContentWithOrigin>& items) {
  return Guard([&] {
    const ContentKey key = MakeKey(type, locale);
    for (const auto& item : GetItems(m_content.Custom(), key, "custom")) {
      items.push_back({item, false});
    }
    for (const auto& item : GetItems(m_content.Default(), key, "default")) {
      items.push_back({item, true});
    }
  });
}

result_t IPMService::GetContentAsync(qon::SerialId type, const ContentLocale* locale,
                                     IContentRequestCallback* callback) {
  return Guard([&] {
    return AddRequest("Content async request", MakeWatchedKey(type, locale), callback,
                      /*onlyUpdated=*/false);
  });
}

result_t IPMService::GetUpdatedContentAsync(qon::SerialId type, const ContentLocale* locale,
                                            IContentRequestCallback* callback) {
  return Guard([&] {
    return AddRequest("Updated content async request", MakeWatchedKey(type, locale), callback,
                      /*onlyUpdated=*/true);
  });
}

// The callback is checked before the stop, so a null one gives eInvalidArgument even while the
// product is ending. A proper request made then gets sFalse and is not queued.
result_t IPMService::AddRequest(const char* name, const ContentKey& key,
                                IContentRequestCallback* callback, bool onlyUpdated) {
  QON_TRACE(Tracer(), 700) << name << ", serid " << qon::Hex(key.type) << ", locale "
                           << key.locale.Text() << ", callback " << callback;
  if (!callback) return qon::eInvalidArgument;
  if (IsProductStopping()) return qon::sFalse;
  const result_t result = m_requests.Add(key, callback, onlyUpdated);
  QON_TRACE(Tracer(), 700) << name << " has been served, err = " << qon::Hex(result);
  return result;
}

// A request is withdrawn by type and callback alone, whatever locale it was made for.
result_t IPMService::CancelContentAsyncRequest(qon::SerialId type,
                                               IContentRequestCallback* callback) {
  QON_TRACE(Tracer(), 700) << "Content async request cancellation, serid " << qon::Hex(type)
                           << ", callback " << callback;
  if (!callback) return qon::eInvalidArgument;
  const result_t result = m_requests.Remove(type, callback);
  QON_TRACE(Tracer(), 700) << "Content async request has been canceled, err = " << qon::Hex(result);
  return result;
}

// Type 0 means no content in particular: such a subscriber goes to m_everyCheck and its locale is
// ignored.
result_t IPMService::SubscribeToContentUpdates(qon::SerialId type, const ContentLocale* locale,
                                               IContentUpdatesSubscriber* subscriber) {
  return Guard([&] {
    if (type != 0) return Track(m_singleTracker, MakeWatchedKey(type, locale), subscriber);
    if (IsProductStopping()) return qon::sFalse;
    if (!subscriber) return qon::eInvalidArgument;
    return m_everyCheck.Add(ContentSubscriber(*subscriber), {});
  });
}

result_t IPMService::SubscribeToContentArrayUpdates(qon::SerialId type, const ContentLocale* locale,
                                                    IContentUpdatesSubscriber* subscriber) {
  return Guard([&] { return Track(m_arrayTracker, MakeWatchedKey(type, locale), subscriber); });
}

// OnStop clears the trackers once, so a subscription taken later would stay in them; it is turned
// away with sFalse instead.
result_t IPMService::Track(ContentTracker& tracker, const ContentKey& key,
                           IContentUpdatesSubscriber* subscriber) {
  return IsProductStopping() ? qon::sFalse : tracker.Subscribe(key, subscriber, *this);
}

// One subscriber may be in both trackers and in m_everyCheck, so all three are tried before any
// result is looked at. Success in either tracker gives sOk; otherwise m_everyCheck decides, with
// eNotFound for somebody who was in none.
result_t IPMService::UnsubscribeFromContentUpdates(IContentUpdatesSubscriber* subscriber) {
  const result_t single = m_singleTracker.Unsubscribe(subscriber);
  const result_t array = m_arrayTracker.Unsubscribe(subscriber);
  const result_t everyCheck = m_everyCheck.Remove(subscriber);
  if (single == qon::sOk || array == qon::sOk) return qon::sOk;
  // The stop has ended all subscriptions before those who hold them.
  return IsProductStopping() && everyCheck == qon::eNotFound ? qon::sFalse : everyCheck;
}

result_t IPMService::CheckContentUpdates() {
  return Guard([this] {
    // The store must follow the locale before it is asked whether the locale is new. That answer
    // is taken once and handed to both trackers, so single items and arrays are judged alike.
    m_content.FollowLocale();
    // Under the same ids it is in another language now.
    const bool isOther = m_content.TakeNewLocale();
    m_singleTracker.CheckForUpdates(*this, isOther);
    m_arrayTracker.CheckForUpdates(*this, isOther);
    OutsideCallsInProgress calls;
    for (const ContentSubscriber& subscriber : m_everyCheck.All()) {
      // These subscribers get no content, only word that a check took place, and they get it after
      // the trackers are done.
      subscriber.Tell(calls, &IContentUpdatesSubscriber::OnContentUpdated, qon::anyptr_t(), false);
    }
  });
}

// The product may have got another language while nobody could be told, or asked for its content.
result_t IPMService::IsContentUpToDate() {
  // After a success for en and a change to fr the answer is sFalse; back in en it is sOk again
  // with no new request. A locale that cannot be read counts as not up to date.
  return Guard([this] {
    ContentLocale locale;
    const bool isUpToDate = m_isUpToDate.Get() &&
                            qon::QON_SUCCEEDED(m_environment->GetLocale(locale)) &&
                            m_updatedLocale.Get() == locale.Text();
    return isUpToDate ? qon::sOk : qon::sFalse;
  });
}

// Removes the folder of the present locale, and only on disk: what m_content has already loaded is
// still given out.
result_t IPMService::CleanCustomContent() {
  return Guard([this] {
    const result_t result = qon::filesystem::RemoveAll(m_content.Folders().Custom());
    QON_TRACE(Tracer(), 600) << "Result of cleaning local custom content dir: " << qon::Hex(result);
    return result;
  });
}

}  // namespace bl::ipm
