// Decides which detections become statistics, and gathers what is sent of them. Most detections are
// skipped, so that this comes first and costs little.
#pragma once

#include <memory>

#include "detected_object_info.h"
#include "statistics_sender.h"
#include "threat_statistics_info.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl {

class DetectionStatistics {
 public:
  // The environment and the tracer live as long as their owner, which is the owner of this.
  DetectionStatistics(LogicEnvironment& environment, qon::ITracer* tracer,
                      std::shared_ptr<const StatisticsSender> sender);

  // Looks for the services, once.
  void FindServices();

  void OnObjectDetected(std::uint32_t messageClass, const DetectEvent& event,
                        tessel::Object* messageObject) const;
  void OnObjectActionRequested(std::uint32_t messageClass, const DetectEvent& event) const;
  void OnIdsEvent(std::uint32_t messageClass, const tessel::cNetworkAttackInfo& attack) const;

 private:
  bool HasTransport(const std::u16string& taskType) const;
  bool ShouldSendDetect(std::uint32_t messageClass, const DetectEvent& event) const;
  bool ShouldSendAction(std::uint32_t messageClass, const DetectEvent& event) const;

  ThreatStatisticsInfo MakeThreatStatisticsInfo(const DetectEvent& event,
                                                tessel::Object* messageObject) const;
  void FillObject(const ObjectInfo& object, ThreatStatisticsInfo& threat) const;
  void FillApplication(std::int64_t processId, ThreatStatisticsInfo& threat) const;
  std::uint64_t GetLastBaseUpdateTime() const;
  std::int32_t GetActionId(const tessel::cDetectObjectInfo& object) const;
  std::int32_t FindActionId(const std::u16string& taskName) const;
  void SendThreat(const std::u16string& taskType, const ThreatStatisticsInfo& threat) const;

  LogicEnvironment& m_environment;
  qon::ITracer* const m_tracer;
  const std::shared_ptr<const StatisticsSender> m_sender;
  DetectedObjectReader m_objects;
  qon::objptr_t<product::IFilePathCoder> m_filePathCoder;
};

}  // namespace bl
