#include "product_state_notifications.h"

#include <stdexcept>

#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kName = "bl::ProductStateNotifications";
}  // namespace

const LogicConstructor kConstructor = Constructs<ProductStateNotifications>(0x98F143C1);

ProductStateNotifications::ProductStateNotifications(LogicEnvironment& environment)
    : Logic(environment, "ProductStateNotifications") {
  Define(eNtfProductNotAutoRun, {"ProductNotAutoRun"});
  Define(eNtfSelfDefense, {"ProductNotProtected"});
  Define(eNtfNewsUnread, {"ProductHasUnreadNews"});
  Define(eNtfRTPTaskOnOff, {"TasksDisabled"});
  Define(eNtfTaskCanNotExecute, {"TasksMalfunction"});
  Define(eNtfOtherImportantEvents, {"ProtectionSafeMode", "FirewallBlockAll"});
  Define(eNtfUpdateNotAuto, {"UpdateNotAuto"});
  Define(eNtfAVBasesVeryOld, {"BasesVeryOldGrace", "BasesVeryOld"});
  Define(eNtfAVBasesOld, {"BasesOldGrace", "BasesOld"});
  Define(eNtfUpdateNeedReboot, {"UpdateNeedReboot"});
  Define(eNtfDatabaseCorrupted, {"BasesCorrupted"});
  Define(eNtfSomeBasesNeedUpdate, {"SomeBasesNeedUpdate"});
  Define(eNtfThreatsUntreated, {"ThreatsSuspiciousUntreated", "ThreatsRiskwareUntreated"});
  Define(eNtfNone,
         {"HighRiskTasksNotRunning", "NotImportantTasksDisabled", "ProductAdminPolicy",
          "ProductIsBeta", "ProductNeedRestart", "ProtectionNotInstalled", "TasksDisabledByPolicy",
          "TasksNotRunning", "ProductNoEula", "ThreatsNeedReboot", "NewVersionAvailable",
          "AntiSpamNeedTraining", "ProductForceUpdateNeedReboot"});
  Define(eNtfNoProtection, {"ProtectionDisabled", "HighRiskTasksDisabled", "ProtectionNotRunning"});
  Define(eNtfMalwareThreatsUntreated, {"ThreatsMalwareUntreated"});
}

void ProductStateNotifications::Define(enNotification id,
                                       std::initializer_list<std::string_view> items) {
  for (const std::string_view item : items) {
    if (m_ids.emplace(item, id).second) continue;
    throw std::logic_error("Mapping already defined for value " + std::string(item) + " in " +
                           kName);
  }
}

result_t ProductStateNotifications::Map(std::string_view item, enNotification& id) {
  return Guard([&] {
    const auto found = m_ids.find(item);
    if (found == m_ids.end()) {
      throw std::logic_error("Mapping for value " + std::string(item) + " is not defined in " +
                             kName);
    }
    id = found->second;
  });
}

result_t ProductStateNotifications::GetStatesByCategory(std::uint32_t category,
                                                        std::set<std::string>& items) {
  return Guard([&] {
    items.clear();
    for (const auto& [item, id] : m_ids) {
      if (id >> 16 == category) items.emplace(item);
    }
  });
}

}  // namespace bl
