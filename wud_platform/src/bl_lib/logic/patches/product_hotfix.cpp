#include "product_hotfix.h"

#include <set>

#include "common/split_list.h"
#include "platform/tessel/records/statistics.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

std::set<std::u16string> SplitHotfixList(const std::u16string& list) {
  const std::vector<std::u16string> names = SplitList(list, u'.');
  return {names.begin(), names.end()};
}

}  // namespace

std::u16string NormalizeHotfixList(const std::u16string& list) {
  return JoinList(SplitHotfixList(list), u".");
}

const LogicConstructor kConstructor =
    Constructs<ProductHotfix, IPersistentStorage>(0xCF4DD8DE, Inside<IProductHotfix>());

ProductHotfix::ProductHotfix(LogicEnvironment& environment,
                             const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ProductHotfix"),
      m_usesLatestBinaries(storage, "", "IsServiceUsingLatestBinaries"),
      m_active(storage, "", "ProductHotfix"),
      m_pending(storage, "", "ProductHotfixNew") {
  Connect(Signals().OnObjectInitDone, &ProductHotfix::OnServiceUsingLatestBinaries);
  Connect(Signals().OnStartup, &ProductHotfix::OnHotfixStartup);
  Connect(Signals().OnComponentsPendingInstall, &ProductHotfix::OnHotfixUpdateStarted);
  Connect(Signals().OnComponentsInstalled, &ProductHotfix::OnNewHotfixArrived);
  Connect(Signals().CollectStatistics, &ProductHotfix::OnCollectHotfixStatistics);
}

std::u16string ProductHotfix::GetProductHotfix() { return m_active.Get(); }
std::u16string ProductHotfix::GetProductHotfixNew() { return m_pending.Get(); }
bool ProductHotfix::IsServiceUsingLatestBinaries() { return m_usesLatestBinaries.Get() != 0; }
Connection ProductHotfix::SubscribeHotfixApplied(
    std::function<void(const std::u16string& name)> handler) {
  return m_onHotfixApplied.Connect(std::move(handler));
}

// The service has just been started from what is installed.
result_t ProductHotfix::OnServiceUsingLatestBinaries() {
  QON_TRACE(Tracer(), 700) << "Service using latest binaries";
  m_usesLatestBinaries.Set(1);
  return qon::sOk;
}

void ProductHotfix::OnHotfixUpdateStarted() {
  QON_TRACE(Tracer(), 700) << "Hotfix update started: service binaries may be modified";
  m_usesLatestBinaries.Set(0);
}

void ProductHotfix::OnNewHotfixArrived(const std::u16string& names) {
  QON_TRACE(Tracer(), 700) << "New hotfix arrived: " << names;
  PersistentLockGuard lock(m_pending);
  const std::u16string active = GetProductHotfix(), pending = GetProductHotfixNew();
  const std::u16string list =
      NormalizeHotfixList((pending.empty() ? active : pending) + u'.' + names);
  if (list != active) m_pending.Set(list);
}

void ProductHotfix::OnHotfixStartup(bool isFirstStart) {
  if (!isFirstStart) return;
  const std::u16string list = GetProductHotfixNew(), old = GetProductHotfix();
  if (list.empty()) return;
  m_active.Set(list);
  m_pending.Set({});
  QON_TRACE(Tracer(), 700) << "New hotfix applied and active: " << list;

  const auto oldNames = SplitHotfixList(old);
  for (const std::u16string& name : SplitHotfixList(list)) {
    if (!oldNames.contains(name)) m_onHotfixApplied(name);
  }
}

void ProductHotfix::OnCollectHotfixStatistics(qon::RecordRef statistics) {
  if (auto* base = statistics.As<tessel::cBLBaseStatistics>()) base->hotfix = GetProductHotfix();
}

}  // namespace bl
