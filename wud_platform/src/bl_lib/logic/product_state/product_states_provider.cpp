#include "product_states_provider.h"

#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

void Copy(const ProductStateItems& from, std::vector<std::string>& to) {
  to.assign(from.begin(), from.end());
}

class ProductStateWriter final : public qon::Object<IProductStateWriter> {
 public:
  explicit ProductStateWriter(const std::shared_ptr<BlCore>& core)
      : m_core(core), m_scope(core, true) {}

  result_t GetItemChange(std::string_view name, ItemChange& change) override {
    change = Items().GetChange(name);
    return qon::sOk;
  }
  result_t WasPresent(std::string_view name, bool& present) override {
    present = Items().WasPresent(name);
    return qon::sOk;
  }
  result_t GetItems(std::vector<std::string>& current,
                    std::vector<std::string>& previous) override {
    Copy(Items().Current(), current);
    Copy(Items().Previous(), previous);
    return qon::sOk;
  }
  result_t GetPendingItems(std::vector<std::string>& items) override {
    Copy(Items().Pending(), items);
    return qon::sOk;
  }
  result_t MarkProductStateChanged() override {
    m_core->SyncData()->MarkProductStateChanged();
    return qon::sOk;
  }
  result_t AddItem(std::string_view name, ItemNotificationMode mode) override {
    Items().Add(name, mode);
    return qon::sOk;
  }
  result_t RemoveItem(std::string_view name) override {
    Items().Remove(name);
    return qon::sOk;
  }
  result_t RemoveAllItems() override {
    Items().RemoveAll();
    return qon::sOk;
  }

 private:
  ProductSyncItems& Items() const { return m_scope.GetData().items; }

  const std::shared_ptr<BlCore> m_core;
  const ProductSyncDataAccessor m_scope;
};

}  // namespace

const LogicConstructor kConstructor = Constructs<ProductStatesProvider>(
    0xE6B8592C, Inside<IProductStates>(), AlsoShownAs({IProductStatesReader::iid}));

result_t ProductStatesProvider::GetItems(std::vector<std::string>& items) {
  return Guard([&] {
    const ProductSyncDataAccessor data(Environment().Core(), false);
    Copy(data.GetData().items.Current(), items);
  });
}

result_t ProductStatesProvider::IsItemPresent(std::string_view name, bool& present) {
  return Guard([&] {
    const ProductSyncDataAccessor data(Environment().Core(), false);
    present = data.GetData().items.Contains(name);
  });
}

result_t ProductStatesProvider::CreateWriter(IProductStateWriter** writer) {
  return Guard(
      [&] { *writer = qon::MakeObject<ProductStateWriter>(Environment().Core()).Detach(); });
}

}  // namespace bl
