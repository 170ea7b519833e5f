// What the components of the product share under one lock: the items of the product's state, the
// product's settings, and a few facts about the running update.
//
//   ProductSyncDataAccessor data(Environment().Core(), false);
//   const auto on = data.GetData().GetStateData().Settings().EnableSelfProtection;
//
// Scopes nest. When the outermost scope of a thread ends and one of them was opened for changes,
// the changes are announced: to the other components of the product, to the components of this
// module and to the user. No lock is held then. One thread announces at a time, in the order in
// which the scopes ended, so a scope may end before its changes are announced.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/qon/tracer.h"
#include "platform/tessel/records/product_settings.h"
#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/product_states.h"

namespace bl {

class BlCore;

// The items. Sets are shared until they are changed: a scope that changes nothing copies nothing.
class ProductSyncItems {
 public:
  ProductSyncItems();

  void Add(std::string_view name, ItemNotificationMode mode);
  // Whether the user was still to be told of the item.
  bool Remove(std::string_view name);
  void RemoveAll();

  bool Contains(std::string_view name) const { return m_current->contains(name); }
  bool WasPresent(std::string_view name) const { return m_previous->contains(name); }
  ItemChange GetChange(std::string_view name) const;

  const ProductStateItems& Current() const { return *m_current; }
  const ProductStateItems& Previous() const { return *m_previous; }
  const ProductStateItems& Pending() const { return m_pending; }

  // From here on "previous" is what holds now.
  void BeginModification();

 private:
  friend class ProductSyncData;
  using SharedItems = std::shared_ptr<ProductStateItems>;

  ProductStateItems& ChangeCurrent();

  const qon::objptr_t<qon::ITracer> m_tracer;
  SharedItems m_current = std::make_shared<ProductStateItems>();
  SharedItems m_previous = m_current;
  ProductStateItems m_pending;  // the user is to be told of these
};

class ProductStateData {
 public:
  const tessel::cProductSettings& Settings() const { return m_settings; }

  // To set what is set already is no change.
  template <class Settings, class Value>
  void Set(Value Settings::*field, const std::type_identity_t<Value>& value) {
    Value& stored = m_settings.*field;
    if (stored == value) return;
    stored = value;
    m_settingsChanged = true;
  }
  // Takes over all settings that the record holds.
  qon::result_t Assign(qon::RecordRef settings);

 private:
  friend class ProductSyncData;

  tessel::cProductSettings m_settings;
  bool m_settingsChanged = false;
};

class ProductStates {
 public:
  ProductStateData& GetStateData() { return m_stateData; }

  ProductSyncItems items;
  // Kept for the components that run updates.
  bool isUpdaterRunning = false;
  std::vector<std::u16string> updateComponentIds;

 private:
  friend class ProductSyncData;
  ProductStateData m_stateData;
};

class ProductSyncData {
 public:
  ProductSyncData();

  // Inside a scope for changes: announces a change even if no item appears or disappears.
  void MarkProductStateChanged();

 private:
  friend class ProductSyncDataAccessor;

  // What one outermost scope has changed.
  struct StateChangeRecord {
    bool settingsChanged;
    bool productStateChanged;
    ProductStateItems pending;
    std::shared_ptr<const ProductStateItems> current, previous;
  };

  void BeginAccess(bool modify);
  void EndAccess(BlCore& core);

  StateChangeRecord MakeRecord();
  void SendRecord(BlCore& core, const StateChangeRecord& record);
  void ReportToUser(BlCore& core, const ProductStateItems& items) const;
  void TraceSent(const char* message, qon::result_t result) const;

  const qon::objptr_t<qon::ITracer> m_tracer;

  std::recursive_mutex m_lock;  // held from the begin to the end of a scope
  int m_depth = 0;
  bool m_modified = false;
  bool m_productStateChanged = false;
  ProductStates m_states;

  DeliveryQueue<StateChangeRecord> m_announcements;
};

// Items, settings and the rest are changed only in a scope that is opened for it.
class ProductSyncDataAccessor {
 public:
  ProductSyncDataAccessor(BlCore* core, bool modify);
  ~ProductSyncDataAccessor();
  ProductSyncDataAccessor(const ProductSyncDataAccessor&) = delete;
  ProductSyncDataAccessor& operator=(const ProductSyncDataAccessor&) = delete;

  ProductStates& GetData() const { return m_data.m_states; }

 private:
  BlCore& m_core;
  ProductSyncData& m_data;
};

}  // namespace bl
