/*
 * Holds the table from state items to notifications. The constructor fills it once and the two
 * queries only read it: Map goes from an item to its notification, and GetStatesByCategory goes
 * back from a group of notifications to the items. An item has exactly one notification, while a
 * notification may have several items.
 */
#include "product_state_notifications.h"

#include <stdexcept>

#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using namespace state_item;

constexpr const char* kName = "bl::ProductStateNotifications";

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ProductStateNotifications>(0x98F143C1, Inside<IProductStateNotificationMap>());

ProductStateNotifications::ProductStateNotifications(LogicEnvironment& environment)
    : Logic(environment, "ProductStateNotifications") {
  Define(eNtfProductNotAutoRun, {kProductNotAutoRun});
  Define(eNtfSelfDefense, {kProductNotProtected});
  Define(eNtfNewsUnread, {kProductHasUnreadNews});
  Define(eNtfRTPTaskOnOff, {kTasksDisabled});
  Define(eNtfTaskCanNotExecute, {kTasksMalfunction});
  Define(eNtfOtherImportantEvents, {kProtectionSafeMode, kFirewallBlockAll});
  Define(eNtfUpdateNotAuto, {kUpdateNotAuto});
  Define(eNtfAVBasesVeryOld, {kBasesVeryOldGrace, kBasesVeryOld});
  // An item and its grace form share a notification, so the user is told the same for both.
  Define(eNtfAVBasesOld, {kBasesOldGrace, kBasesOld});
  Define(eNtfUpdateNeedReboot, {kUpdateNeedReboot});
  Define(eNtfDatabaseCorrupted, {kBasesCorrupted});
  Define(eNtfSomeBasesNeedUpdate, {kSomeBasesNeedUpdate});
  Define(eNtfThreatsUntreated, {kThreatsSuspiciousUntreated, kThreatsRiskwareUntreated});
  // These items are known but get no balloon. They must be listed all the same, since Map fails
  // for an item that is missing here.
  Define(eNtfNone, {kHighRiskTasksNotRunning, kNotImportantTasksDisabled, kProductAdminPolicy,
                    kProductIsBeta, kProductNeedRestart, kProtectionNotInstalled,
                    kTasksDisabledByPolicy, kTasksNotRunning, kProductNoEula, kThreatsNeedReboot,
                    kNewVersionAvailable, kAntiSpamNeedTraining, kProductForceUpdateNeedReboot});
  Define(eNtfNoProtection, {kProtectionDisabled, kHighRiskTasksDisabled, kProtectionNotRunning});
  Define(eNtfMalwareThreatsUntreated, {kThreatsMalwareUntreated});
}

// A second entry for an item would not replace the first, so it throws, and as no Guard is around
// it the construction fails. The keys are views, so only strings that outlive the map may be
// passed.
void ProductStateNotifications::Define(enNotification id,
                                       std::initializer_list<std::string_view> items) {
  for (const std::string_view item : items) {
    if (m_ids.emplace(item, id).second) continue;
    throw std::logic_error("Mapping already defined for value " + std::string(item) + " in " +
                           kName);
  }
}

// The match is exact, including case: BasesOld is found, basesold is an error. The id is written
// only on success.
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
      // The upper 16 bits of an id are its category: an id of 0x00010005 would belong to category
      // 1. A category that no id has gives an empty set and still succeeds.
      if (id >> 16 == category) items.emplace(item);
    }
  });
}

}  // namespace bl
