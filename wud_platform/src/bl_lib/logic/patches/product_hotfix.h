// Keeps track of the product's fixes. An update brings them, the next restart of the machine makes
// them work, and until then the service runs binaries that are no longer the installed ones.
#pragma once

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_hotfix.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

// Sorted, each once: "b.a..b" is "a.b".
std::u16string NormalizeHotfixList(const std::u16string& list);

class ProductHotfix final : public Logic<IProductHotfix> {
 public:
  ProductHotfix(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);

  std::u16string GetProductHotfix() override;
  bool IsServiceUsingLatestBinaries() override;
  Connection SubscribeHotfixApplied(
      std::function<void(const std::u16string& name)> handler) override;
  std::u16string GetProductHotfixNew() override;

 private:
  result_t OnServiceUsingLatestBinaries();
  void OnHotfixStartup(bool isFirstStart);
  void OnHotfixUpdateStarted();
  void OnNewHotfixArrived(const std::u16string& names);
  void OnCollectHotfixStatistics(qon::RecordRef statistics);

  const StoredValue<std::uint32_t> m_usesLatestBinaries;
  const StoredValue<std::u16string> m_active;
  const StoredValue<std::u16string> m_pending;  // all that will be active; empty for no change
  Signal<void(const std::u16string& name)> m_onHotfixApplied;
};

}  // namespace bl
