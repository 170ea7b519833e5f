// Tells the reports, and those who listen to the older framework, what becomes of threats.
#pragma once

#include "platform/product/anti_malware.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/logic_base.h"

namespace tessel {
struct cInfectedObjectInfo;
struct TesselStruct161600;
}  // namespace tessel

namespace bl {

// Listens to three event interfaces and turns their calls into detection records. A treated threat
// may give several records, one for each object that can be read, while a rollback step gives one
// of its own.
class ThreatDisinfectEvents final
    : public Logic<product::IDisinfectionEvents, product::IRollbackEvents,
                   product::IObjectProcessingEvents> {
 public:
  ThreatDisinfectEvents(LogicEnvironment& environment,
                        const qon::objptr_t<ILegacyEventSink>& eventSink);
  result_t FinalConstruct() override;

  result_t OnDetected(product::IThreatContext* context) override;
  result_t OnTreatAction(std::uint32_t action, product::IThreatContext* context,
                         result_t result) override;
  // Gives no record, since the outcome is told by OnTreatAction, which has the result at hand.
  result_t OnTreated(std::uint32_t action, product::IThreatContext* context) override;
  // Gives a record only if a task is behind the threat; without one the call leaves nothing.
  result_t OnUntreated(std::uint32_t action, product::IThreatContext* context,
                       result_t result) override;

  result_t OnStarted(std::uint64_t threatId) override;
  result_t OnAction(product::IThreatContext* context, const product::RollbackActionInfo& action,
                    result_t result) override;
  result_t OnFinished(product::IThreatContext* context, std::uint32_t rollbackId,
                      result_t result) override;

  result_t OnProcessObjectDone(std::uint32_t value, const product::ObjectInfo& object,
                               bool flag) override;

 private:
  template <class Body>
  result_t Handle(const char* text, Body body) const;
  void FillTask(product::IThreatContext& context, tessel::TesselStruct161600& header) const;
  // What all objects of a treated threat have in common.
  void FillTreatment(product::IThreatContext& context, tessel::cInfectedObjectInfo& record) const;
  // Goes from the last object to the first and skips those that cannot be read: of three objects
  // whose second fails, the third is reported and then the first.
  void ReportObjects(product::IObjectsCollection& objects,
                     tessel::cInfectedObjectInfo& record) const;
  void Report(qon::RecordRef record) const;

  const qon::objptr_t<ILegacyEventSink> m_eventSink;
};

}  // namespace bl
