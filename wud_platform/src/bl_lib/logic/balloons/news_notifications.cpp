/*
 * Answers whether news may be shown now by looking for the first objection: self-defence that is
 * off, a serious item in the product's state, then the balloons' silent mode. An objection is
 * traced and gives sFalse, and sOk is left for when there is none. Nothing is remembered between
 * calls, so each answer goes by the state at that moment.
 */
#include "news_notifications.h"

#include <algorithm>

#include "platform/product/self_defence.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\news_notifications";

using namespace state_item;

// The order doesn't change the answer, only which item the trace names: with kBasesOld and
// kBasesVeryOld both present it is kBasesOld.
constexpr std::string_view kBlockingItems[] = {
    kBasesCorrupted,          kBasesOld,           kBasesVeryOld,     kHighRiskTasksDisabled,
    kHighRiskTasksNotRunning, kProtectionDisabled, kTasksMalfunction, kThreatsMalwareUntreated,
    kThreatsNeedReboot};

}  // namespace

const LogicConstructor kConstructor = Constructs<NewsNotifications, IBalloonSilentMode>(0xAD120E81);

NewsNotifications::NewsNotifications(LogicEnvironment& environment,
                                     qon::objptr_t<IBalloonSilentMode> silentMode)
    : Logic(environment, "NewsNotifications"), m_silentMode(std::move(silentMode)) {}

result_t NewsNotifications::CheckNewsNotification() {
  // A failed check inside comes out as a failed result, which a caller must tell from sFalse, the
  // plain no.
  return Guard([&]() -> result_t {
    if (!IsSelfDefenceEnabled()) {
      QON_TRACE(Tracer(), 700) << "No news notification due to self defense disabled";
      return qon::sFalse;
    }
    if (const std::string_view item = FindBlockingItem(); !item.empty()) {
      QON_TRACE(Tracer(), 700) << "No news notification because of state " << item;
      return qon::sFalse;
    }
    if (m_silentMode->IsSilent()) {
      QON_TRACE(Tracer(), 700) << "No news notification because of balloons silent mode";
      return qon::sFalse;
    }
    QON_TRACE(Tracer(), 700) << "We should show news notification";
    return qon::sOk;
  });
}

bool NewsNotifications::IsSelfDefenceEnabled() {
  qon::objptr_t<product::ISelfDefenceControl> control;
  // Both results are checked, so that a service that can't answer is not taken for self-defence
  // that is switched off.
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), control), kSource, 67);
  bool isEnabled = false;
  qon::CheckResult(control->IsSelfDefenceEnabled(isEnabled), kSource, 68);
  return isEnabled;
}

// The view returned is the table's own, not one into the shared data, so it stays valid after the
// accessor is gone.
std::string_view NewsNotifications::FindBlockingItem() {
  const ProductSyncDataAccessor data(Environment().Core(), false);
  const auto found =
      std::find_if(std::begin(kBlockingItems), std::end(kBlockingItems),
                   [&](std::string_view item) { return data.GetData().items.Contains(item); });
  return found == std::end(kBlockingItems) ? std::string_view() : *found;
}

}  // namespace bl
