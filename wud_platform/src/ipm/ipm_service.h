// The in-product content: gives it to whoever asks, tells who watches it of changes, and lets it be
// updated when the server-request controller says so.
#pragma once

#include "content_async_requests_handler.h"
#include "content_store.h"
#include "content_tracker.h"
#include "content_update.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/interfaces/cost_aware_networking.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::ipm {

// Only other editions of the product have this component; the service does not need it.
struct IContentServiceExtension : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBE8B5457;
};

// Plays several parts at once: it gives content to readers, starts updates when poked, observes
// the update it has started and checks for changes. The update holds the service as its observer
// while m_update holds the update, so the two keep each other until the update ends.
class IPMService final
    : public Logic<IContentService, EventsSubscriptionImpl<IServerContentUpdateEventsSubscription>,
                   IServerRequestInitiator, IContentUpdatesChecker, INewsCheckScheduler,
                   IUpdateContentTaskObserver> {
 public:
  using MakeUpdate = qon::objptr_t<IContentUpdate> (*)(ContentUpdateSettings);

  // makeUpdate lets a caller put another kind of update in place of the usual one, as the tests
  // do.
  IPMService(LogicEnvironment& environment, qon::objptr_t<IIpmParametersConfigurator> parameters,
             qon::objptr_t<IThreadPool> pool, qon::objptr_t<ICostAwareNetworking> network,
             qon::objptr_t<IPersistentStorage> storage, qon::objptr_t<INyqSwitch> cloudSwitch,
             const qon::objptr_t<IContentServiceExtension>&,
             MakeUpdate makeUpdate = &CreateContentUpdate);
  result_t FinalConstruct() override;

  // Writes content and isDefault only when it returns sOk; isDefault may be null.
  result_t GetContent(qon::SerialId type, const ContentLocale* locale, qon::anyptr_t& content,
                      bool* isDefault) override;
  result_t GetContentArray(qon::SerialId type, const ContentLocale* locale,
                           std::vector<qon::anyptr_t>& items) override;
  result_t GetContentArrayWithOrigin(qon::SerialId type, const ContentLocale* locale,
                                     std::vector<ContentWithOrigin>& items) override;
  result_t GetContentAsync(qon::SerialId type, const ContentLocale* locale,
                           IContentRequestCallback* callback) override;
  result_t GetUpdatedContentAsync(qon::SerialId type, const ContentLocale* locale,
                                  IContentRequestCallback* callback) override;
  result_t CancelContentAsyncRequest(qon::SerialId type,
                                     IContentRequestCallback* callback) override;
  // The same subscriber gets eAlreadyDone when it asks for the same type and locale again.
  result_t SubscribeToContentUpdates(qon::SerialId type, const ContentLocale* locale,
                                     IContentUpdatesSubscriber* subscriber) override;
  result_t SubscribeToContentArrayUpdates(qon::SerialId type, const ContentLocale* locale,
                                          IContentUpdatesSubscriber* subscriber) override;
  // Takes no type: the subscriber leaves both trackers and the list for type 0 in one call.
  result_t UnsubscribeFromContentUpdates(IContentUpdatesSubscriber* subscriber) override;
  result_t IsContentUpToDate() override;
  result_t CleanCustomContent() override;

  // Gives sOk when an update has started, eAlreadyDone when one is running and another will follow
  // it, and sFalse when none may run now. A request refused because of a paid network is kept
  // until the network is free again.
  result_t Poke(PokeReason reason) override;
  result_t CheckContentUpdates() override;
  // Zero seconds are refused with an error.
  result_t ScheduleNewsCheck(std::uint32_t seconds) override;

  // A running update asks this to learn whether to go on: eCancelled means that the product is
  // stopping or that the cloud switch has been turned off meanwhile.
  result_t CheckNotStopped() override;
  result_t OnServerResponse(const Response& response) override;
  result_t OnUpdateFinished(result_t result) override;
  // Names an item that has changed under the same id, so that its watchers are told once the
  // update has finished.
  result_t OnContentChanged(const std::string& contentId) override;

 private:
  void OnStop();
  bool IsProductStopping() const;
  ContentKey MakeKey(qon::SerialId type, const ContentLocale* locale);
  static ContentKey MakeWatchedKey(qon::SerialId type, const ContentLocale* locale);
  std::vector<qon::anyptr_t> GetItems(const qon::objptr_t<IContentProvider>& content,
                                      const ContentKey& key, const char* origin);
  result_t AddRequest(const char* name, const ContentKey& key, IContentRequestCallback* callback,
                      bool onlyUpdated);
  result_t Track(ContentTracker& tracker, const ContentKey& key,
                 IContentUpdatesSubscriber* subscriber);

  // Neither text is used, since the store finds the locale for itself. Watchers are told nothing
  // here; they hear of the change at the next check.
  void OnLocalizationChanged(const std::string&, const std::string&) { m_content.FollowLocale(); }
  bool IsUpdateEnabled();
  void OnNetworkSuspended(bool isSuspended);
  result_t StartUpdate();
  result_t RunUpdate();
  void TraceMissingPortal();
  void ReportSynchronized(result_t result);

  // These stand before m_content and the stored values on purpose of order: the constructor moves
  // its arguments into them and then builds the later members from them.
  const qon::objptr_t<IIpmParametersConfigurator> m_parameters;
  const qon::objptr_t<IThreadPool> m_pool;
  const qon::objptr_t<ICostAwareNetworking> m_network;
  const qon::objptr_t<IPersistentStorage> m_storage;
  const qon::objptr_t<INyqSwitch> m_cloudSwitch;
  const qon::objptr_t<IProductEnvironment> m_environment;
  const MakeUpdate m_makeUpdate;

  ContentStore m_content;
  // The last function holds back news of a withdrawal: an item that is gone is told of only when
  // the last update has succeeded for the present locale. Until then its absence may just mean
  // that nothing was fetched yet.
  ContentTracker m_singleTracker{ContentTracker::Kind::kSingle,
                                 [this] { return !m_content.IsStopped(); },
                                 [this] { return IsContentUpToDate() == qon::sOk; }};
  // Has no such restraint: when a change from en to fr leaves no items, the empty array is told at
  // the next check.
  ContentTracker m_arrayTracker{ContentTracker::Kind::kArray,
                                [this] { return !m_content.IsStopped(); }};
  // Those subscribed under type 0, who are told at each check whether or not anything has changed.
  ContentSubscribers m_everyCheck;
  ContentAsyncRequestsHandler m_requests;

  std::mutex m_newsCheckLock;  // held while a check is planned: the earliest must be the last
  qon::FileTime m_nextNewsCheck = 0;

  std::mutex m_updateLock;  // guards these; nobody is called under it but the persistent value
  const StoredValue<bool> m_isUpToDate;
  const StoredValue<std::string> m_updatedLocale;  // for which the last update has succeeded
  bool m_isUpdating = false;
  // A flag and not a count: however many ask during one update, one more run serves them.
  bool m_isRestartRequested = false;
  qon::objptr_t<IContentUpdate> m_update;  // may come a little later than the flag
  ContentLocale m_updateLocale;
  bool m_isNetworkSuspended = false;
  bool m_isPokePending = false;  // until the network may be used again
};

}  // namespace bl::ipm
