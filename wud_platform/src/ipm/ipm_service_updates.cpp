// The updates of the content. There is one at a time; whoever asks for one meanwhile gets another
// one after it.
#include "ipm_service.h"
#include "qon/datetime.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/qpx_status.h"
#include "wud_platform/bl/interfaces/scheduler.h"

namespace bl::ipm {
namespace {

constexpr const char* kSource = "ipm";
using qon::in_file_time::kSecond;

}  // namespace

result_t IPMService::Poke(PokeReason reason) {
  return Guard([&]() -> result_t {
    QON_TRACE(Tracer(), 700) << "Ipm content updated was poked, reason: " << reason;
    m_content.FollowLocale();  // needs no network
    if (!IsUpdateEnabled()) {
      QON_TRACE(Tracer(), 600) << "Ipm content update is disabled";
      return qon::sFalse;
    }
    {
      std::scoped_lock lock(m_updateLock);
      m_isPokePending = m_isNetworkSuspended;
      if (m_isPokePending) {
        QON_TRACE(Tracer(), 700) << "Network activity has been suspended";
        return qon::sFalse;
      }
    }
    const result_t result = StartUpdate();
    // A request that has no answer when the next one is due would be the last.
    if (result == qon::eAlreadyDone && reason == PokeReason::kScheduled) {
      if (const auto update = qon::CopyUnder(m_updateLock, m_update)) update->GiveUpOnServer();
    }
    return result;
  });
}

// Requests tell of the machine. Who has not accepted the agreement yet has agreed to nothing.
bool IPMService::IsUpdateEnabled() {
  const result_t result = m_cloudSwitch->GetState();
  QON_TRACE(Tracer(), 600) << "NyqSwitch is " << qon::Hex(result);
  qon::CheckResult(result, kSource, 732);
  return result == qon::sOk &&
         IsAgreementAccepted(qon::TryGetInterface<IEula>(GetServiceLocator()));
}

void IPMService::OnNetworkSuspended(bool isSuspended) {
  QON_TRACE(Tracer(), 700) << "Network activity has been "
                           << (isSuspended ? "suspended" : "resumed");
  {
    std::scoped_lock lock(m_updateLock);
    m_isNetworkSuspended = isSuspended;
    if (!std::exchange(m_isPokePending, false) || isSuspended) return;
  }
  if (qon::QON_SUCCEEDED(CheckNotStopped())) StartUpdate();
}

result_t IPMService::StartUpdate() {
  {
    std::scoped_lock lock(m_updateLock);
    m_isUpToDate.Set(false);
    if (m_isUpdating) {
      m_isRestartRequested = true;
      return qon::eAlreadyDone;
    }
    m_isUpdating = true;
    m_isRestartRequested = false;
  }
  m_requests.OnContentUpdateStarted();
  NotifySinks(&IServerContentUpdateEvents::OnContentUpdateStarted);
  const result_t result = RunUpdate();
  if (!qon::QON_SUCCEEDED(result)) ReportSynchronized(result);
  return result;
}

result_t IPMService::RunUpdate() {
  const result_t result = Guard([this] {
    // The user may have left while another update ran.
    const result_t allowed = CheckNotStopped();
    if (!qon::QON_SUCCEEDED(allowed)) return allowed;
    TraceMissingPortal();
    m_content.FollowLocale();
    const auto [folders, known] = m_content.GetKnownItems();
    const auto update = m_makeUpdate({.known = known,
                                      .folders = folders,
                                      .locator = GetServiceLocator(),
                                      .observer = this,
                                      .parameters = m_parameters,
                                      .storage = m_storage});
    {
      std::scoped_lock lock(m_updateLock);
      m_update = update;
      m_updateLocale = folders.Locale();
    }
    return update->Start(m_pool.Get());
  });
  if (!qon::QON_SUCCEEDED(result)) {
    std::scoped_lock lock(m_updateLock);
    m_update = nullptr;
    m_isUpdating = false;
  }
  return result;
}

// Without it no request can be made.
void IPMService::TraceMissingPortal() {
  qon::objptr_t<IQpxStatus> portal;
  const result_t result = qon::GetInterface(GetServiceLocator(), portal);
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(Tracer(), 300) << "Can not get IQpxStatus, err = " << qon::Hex(result);
}

result_t IPMService::CheckNotStopped() {
  return Guard(
      [this] { return m_content.IsStopped() || !IsUpdateEnabled() ? qon::eCancelled : qon::sOk; });
}

result_t IPMService::OnServerResponse(const Response& response) {
  NotifySinks(&IServerContentUpdateEvents::OnServerResponse, response);
  return qon::sOk;
}

result_t IPMService::OnContentChanged(const std::string& contentId) {
  m_singleTracker.MarkStale(contentId);
  m_arrayTracker.MarkStale(contentId);
  return qon::sOk;
}

result_t IPMService::OnUpdateFinished(result_t result) {
  std::unique_lock lock(m_updateLock);
  const ContentLocale locale = m_updateLocale;
  const bool isComplete = !m_isRestartRequested && qon::QON_SUCCEEDED(result);
  lock.unlock();
  // What can't be loaded now is loaded after the next update, which begins only when this one ends.
  const bool isReloaded = qon::QON_SUCCEEDED(Guard(
      [&] { return m_content.ReloadCustom(isComplete ? std::optional(locale) : std::nullopt); }));
  qon::objptr_t<IContentUpdate> ended;
  lock.lock();
  std::swap(ended, m_update);
  const bool isRestarted = std::exchange(m_isRestartRequested, false);
  // Between the two runs it still counts as updating.
  m_isUpdating = isRestarted;
  const bool isUpToDate = !isRestarted && qon::QON_SUCCEEDED(result);
  if (isUpToDate) m_updatedLocale.Set(locale.Text());
  m_isUpToDate.Set(isUpToDate);
  lock.unlock();
  if (isRestarted && qon::QON_SUCCEEDED(RunUpdate())) return qon::sOk;
  if (isReloaded) CheckContentUpdates();
  ReportSynchronized(result);
  return qon::sOk;
}

void IPMService::ReportSynchronized(result_t result) {
  QON_TRACE(Tracer(), 700) << "ContentSynchronized, wasAnyContentUpdated: " << (result == qon::sOk)
                           << ", result " << qon::Hex(result);
  m_requests.OnContentSynchronized(result);
  NotifySinks(&IServerContentUpdateEvents::OnContentSynchronized, result);
}

// A check that is due finds the news whose dates are still to come, and plans the next.
result_t IPMService::ScheduleNewsCheck(std::uint32_t seconds) {
  return Guard([&]() -> result_t {
    qon::Check(seconds != 0, kSource, 747);
    const qon::FileTime now = qon::GetCurrentUtcTime(), due = now + seconds * kSecond;
    std::scoped_lock lock(m_newsCheckLock);
    if (m_nextNewsCheck > now && m_nextNewsCheck <= due) return qon::sOk;
    const result_t result = Environment().GetScheduler()->SetSimpleSchedule(
        kNewsCheckSchedule,
        {.delay = seconds, .value = 1, .name = "ipm_news_check_schedule", .flag = true});
    QON_TRACE(Tracer(), 700) << "News schedule was planned to " << seconds << " from start";
    m_nextNewsCheck = due;
    return result;
  });
}

}  // namespace bl::ipm
