#include "show_missed_balloons.h"

#include "platform/tessel/messages.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kItems[] = {"ProductNotProtected",
                                  "ProductNotAutoRun",
                                  "ProtectionSafeMode",
                                  "TasksMalfunction",
                                  "TasksDisabled",
                                  "HighRiskTasksDisabled",
                                  "ThreatsRiskwareUntreated",
                                  "ThreatsSuspiciousUntreated",
                                  "ThreatsMalwareUntreated",
                                  "UpdateNeedReboot",
                                  "UpdateNotAuto",
                                  "ProductNoEula",
                                  "SomeBasesNeedUpdate"};

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ShowMissedBalloons, INotificationReporter, IProductStatesReader, IBasesInfo>(
        0xAEA10D3D);

ShowMissedBalloons::ShowMissedBalloons(LogicEnvironment& environment,
                                       qon::objptr_t<INotificationReporter> reporter,
                                       qon::objptr_t<IProductStatesReader> productStates,
                                       qon::objptr_t<IBasesInfo> bases)
    : Logic(environment, "ShowMissedBalloons"),
      m_reporter(std::move(reporter)),
      m_productStates(std::move(productStates)),
      m_bases(std::move(bases)) {}

// Without the end of the init mode there is still the next user interface.
result_t ShowMissedBalloons::FinalConstruct() {
  Connect(Signals().OnGuiReady, &ShowMissedBalloons::OnGuiReady);
  SubscribeMessage(tessel::kBalloonClass, tessel::kShowMissedBalloons,
                   &ShowMissedBalloons::ShowAll);
  qon::TraceFailedResult(Tracer(), "logic\\show_missed_balloons", 36,
                         "SubscribeEvents<IInitModeEventsSubscription>(this)",
                         SubscribeEvents<IInitModeEventsSubscription>(this));
  return qon::sOk;
}

result_t ShowMissedBalloons::OnInitModeReset() {
  return Guard([&] { ShowMissedOnce(); });
}

void ShowMissedBalloons::ShowMissedOnce() {
  if (!m_isShown && IsInitMode()) return;
  if (m_isShown.exchange(true)) {
    QON_TRACE(Tracer(), 600) << "Balloons are already shown";
    return;
  }
  ShowAll();
}

void ShowMissedBalloons::ShowAll() {
  QON_TRACE(Tracer(), 700) << "Show all balloons";
  for (const char* item : kItems) ReportIfPresent(item);
  const bool isUpdating =
      ProductSyncDataAccessor(Environment().Core(), false).GetData().isUpdaterRunning;
  if (!isUpdating) ReportIfPresent("BasesCorrupted");
  // The reduced bases are always old.
  product::BasesType type{};
  if (!qon::QON_SUCCEEDED(m_bases->GetBasesType(type)) || type == product::BasesType::kReduced) {
    return;
  }
  ReportIfPresent("BasesVeryOld");
  ReportIfPresent("BasesOld");
}

void ShowMissedBalloons::ReportIfPresent(const char* item) {
  bool isPresent = false;
  m_productStates->IsItemPresent(item, isPresent);
  if (!isPresent) return;
  QON_TRACE(Tracer(), 700) << "Reporting missed balloon for state " << item;
  m_reporter->ReportMissedNotification(item);
}

}  // namespace bl
