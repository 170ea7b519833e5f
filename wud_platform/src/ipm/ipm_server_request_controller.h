// Decides when the content server is asked for new content: on schedule, whose next time the server
// names itself, and when something has changed that its answer depends on. The content service does
// the asking.
#pragma once

#include <atomic>

#include "content_updates.h"
#include "platform/product/morvath_fan.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl::ipm {

class IPMServerRequestController final
    : public PipelinedLogic<
          IExternalServerRequest, EventsSubscriptionImpl<IServerRequestStatusEventsSubscription>,
          IServerRequestStatus, IServerContentUpdateEvents, product::IMorvathFanSettingsEvents> {
 public:
  IPMServerRequestController(LogicEnvironment& environment,
                             qon::objptr_t<IIpmParametersConfigurator> parameters,
                             qon::objptr_t<IContentService> content);
  result_t FinalConstruct() override;

  result_t PokeServerRequest(PokeReason reason) override;
  result_t GetServerRequestStatus(std::uint32_t& status) override;

  result_t OnContentUpdateStarted() override { return qon::sOk; }
  result_t OnServerResponse(const Response& response) override;
  result_t OnContentSynchronized(result_t result) override;
  result_t OnMorvathFanStatusChanged(bool isFan) override;

 private:
  enum Status : std::uint32_t { kIdle = 0, kRequested = 1 };

  void OnFirstStart(PostInstallReason);
  void OnStartup(bool);
  // Until then the service has refused to ask.
  void OnEulaAccepted() { RequestUpdate(PokeReason::kFirstStart); }
  void OnScheduledEvent(std::uint32_t id);
  void OnLocalizationChanged(const std::string& before, const std::string& now);

  result_t RequestUpdate(PokeReason reason);
  result_t Poke(IServerRequestInitiator& service, PokeReason reason);
  bool AreParametersChanged();
  void SetStatus(Status status);
  // In a way that earlier versions may not have cared for.
  bool IsScheduled();
  void Schedule(std::uint32_t delay);
  std::uint32_t FirstRunDelay();

  const qon::objptr_t<IIpmParametersConfigurator> m_parameters;
  const qon::objptr_t<IContentService> m_content;
  // Seconds.
  std::uint32_t m_startupDelay = 1800;
  std::atomic<std::uint32_t> m_period{10800};
  std::atomic<PokeReason> m_firstStartReason{PokeReason::kScheduled};

  // Held while the service is poked, so that the end of an update is heard after its start. The
  // service tells of neither under a lock of its own.
  std::recursive_mutex m_requestLock;
  Status m_status = kIdle;
  bool m_isRequested = false;  // once since the start
};

}  // namespace bl::ipm
