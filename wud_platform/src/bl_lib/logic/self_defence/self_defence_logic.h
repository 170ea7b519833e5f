// Lets the self-defence deal with what it blocks, for as long as the user wants to be protected by
// it and takes part in the cloud network; reports what it has blocked; and passes on to it what
// other components ask for their processes.
#pragma once

#include "platform/product/self_defence.h"
#include "platform/tessel/message.h"
#include "platform/tessel/records/detections.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class SelfDefenceLogic final : public Logic<INyqParticipationEvents> {
 public:
  SelfDefenceLogic(LogicEnvironment& environment, qon::objptr_t<ILegacyEventSink> eventSink,
                   qon::objptr_t<INyqParticipation> nyqInfo);

  result_t OnParticipationChanged(bool isParticipant) override;

 private:
  result_t InitSelfDefenceControl();
  void OnStartup(bool);
  void OnStop();
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  void OnProtectionNotify(const tessel::cProtectionNotify& notification);
  result_t OnFsSyncRequest(const tessel::Message& message);

  void StartEventProcessor();
  result_t TryToStartEventProcessor();
  bool IsSelfProtectionEnabled() const;
  bool IsNyqDisabled() const;
  void Enable() { m_enabling.Take(); }
  result_t CreateEventProcessor();
  void Stop();

  const qon::objptr_t<ILegacyEventSink> m_eventSink;
  const qon::objptr_t<INyqParticipation> m_nyqInfo;
  // Guarded by the component's lock.
  qon::objptr_t<product::ISelfDefenceEventProcessor> m_eventProcessor;
  qon::objptr_t<product::ISelfDefenceControl> m_selfDefenceControl;

  RetriedStep m_enabling =
      MakeRetriedStep([this] { return CreateEventProcessor(); });  // ends first
};

}  // namespace bl
