// The state of the product as a set of named items: "BasesOld", "TasksDisabled",
// "ThreatsNeedReboot". An item is there as long as what it says holds. Components look at the set,
// hear of its changes (SignalHub::OnProductStateChanged) and, each for its own items, change it:
//
//   ProductStateWriterGuard writer(m_productStates.Get());
//   writer->RemoveItem("BasesOld");
//   if (isOld) writer->AddItem("BasesOld", NotifyIfNew);
//
// What changes while a guard lives is announced at once when the last guard of the thread goes.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "qon/exception.h"
#include "qon/object.h"

namespace bl {

// The names live as long as the product's shared data.
using ProductStateItems = std::set<std::string_view>;

struct ProductStateChange {
  const ProductStateItems& current;
  const ProductStateItems& previous;
};

// Whether the user is told that an item is there.
enum ItemNotificationMode : std::uint32_t {
  NotifyNone = 0,
  NotifyIfNew = 1,  // only when it was not there before
  NotifyAlways = 2,
};

enum ItemChange : std::uint32_t { ItemUnchanged = 0, ItemAppeared = 1, ItemDisappeared = 2 };

// Holds the lock of the product's shared data as long as it lives: keep it on the stack, and
// release it in the thread that obtained it.
struct IProductStateWriter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xA0C87F24;
  virtual qon::result_t GetItemChange(std::string_view name, ItemChange& change) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t WasPresent(std::string_view name, bool& present) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetItems(std::vector<std::string>& current,
                                 std::vector<std::string>& previous) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetPendingItems(std::vector<std::string>& items) {
    return qon::eNotImplemented;
  }
  // Announces a change of the state even if no item appears or disappears.
  virtual qon::result_t MarkProductStateChanged() { return qon::eNotImplemented; }
  virtual qon::result_t AddItem(std::string_view name, ItemNotificationMode mode) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t RemoveItem(std::string_view name) { return qon::eNotImplemented; }
  virtual qon::result_t RemoveAllItems() { return qon::eNotImplemented; }
};

struct IProductStatesReader : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xFA79E53E;
  virtual qon::result_t GetItems(std::vector<std::string>& items) { return qon::eNotImplemented; }
  virtual qon::result_t IsItemPresent(std::string_view name, bool& present) {
    return qon::eNotImplemented;
  }
};

struct IProductStates : IProductStatesReader {
  using Base = IProductStatesReader;
  static constexpr qon::InterfaceId iid = 0x6353DAEC;
  virtual qon::result_t CreateWriter(IProductStateWriter** writer) { return qon::eNotImplemented; }
};

class ProductStateWriterGuard {
 public:
  explicit ProductStateWriterGuard(IProductStates* states) {
    qon::CheckResult(states->CreateWriter(m_writer.Ref()), "product_state_writer_guard", 18);
  }
  ProductStateWriterGuard(const ProductStateWriterGuard&) = delete;
  ProductStateWriterGuard& operator=(const ProductStateWriterGuard&) = delete;

  IProductStateWriter* operator->() const { return m_writer.Get(); }

 private:
  qon::objptr_t<IProductStateWriter> m_writer;
};

}  // namespace bl
