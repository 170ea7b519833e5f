// What the components of the product share under one lock: the items of the product's state, the
// product's settings, and a few facts about the running update.
//
//   ProductSyncDataAccessor data(Environment().Core(), true);
//   data.GetData().GetStateData().Set(&tessel::cBLBaseSettings::InitMode, 0);
//   ...
//   const auto mode = ReadProductSetting(Environment().Core(), &tessel::cBLBaseSettings::InitMode);
//
// Scopes nest. When the outermost scope of a thread ends and one of them was opened for changes,
// the changes are announced: to the other components of the product, to the components of this
// module and to the user. No lock is held then. One thread announces at a time, in the order in
// which the scopes ended, so a scope may end before its changes are announced.
#pragma once

#include <map>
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

// The items. Every name that was ever there keeps its place, so that components may take out and
// add theirs again and again at little cost.
class ProductSyncItems {
 public:
  ProductSyncItems();

  void Add(std::string_view name, ItemNotificationMode mode);
  // Whether the user was still to be told of the item.
  bool Remove(std::string_view name);
  void RemoveAll();

  bool Contains(std::string_view name) const { return Find(name).current; }
  bool WasPresent(std::string_view name) const { return Find(name).previous; }
  ItemChange GetChange(std::string_view name) const;

  ProductStateItems Current() const { return Collect(&Item::current); }
  ProductStateItems Previous() const { return Collect(&Item::previous); }
  // The user is to be told of these.
  ProductStateItems Pending() const { return Collect(&Item::pending); }
  bool HasChanged() const;

  // From here on "previous" is what holds now.
  void BeginModification();

 private:
  struct Item {
    bool current = false;
    bool previous = false;
    bool pending = false;
  };

  Item Find(std::string_view name) const;
  ProductStateItems Collect(bool Item::*set) const;

  const qon::objptr_t<qon::ITracer> m_tracer;
  std::map<std::string, Item, std::less<>> m_items;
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
  // Of whoever has recommended the product, for the statistics; empty for nobody.
  std::string bringAFriendId;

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
    bool settingsChanged = false;
    bool productStateChanged = false;
    ProductStateItems current, previous;  // only filled for a change of the state
    ProductStateItems pending;
  };

  void BeginAccess(bool modify);
  void EndAccess(BlCore& core);

  StateChangeRecord MakeRecord() const;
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
  ProductSyncDataAccessor(std::shared_ptr<BlCore> core, bool modify);
  // For those who know that the core outlives the scope.
  ProductSyncDataAccessor(BlCore* core, bool modify);
  ~ProductSyncDataAccessor();
  ProductSyncDataAccessor(const ProductSyncDataAccessor&) = delete;
  ProductSyncDataAccessor& operator=(const ProductSyncDataAccessor&) = delete;

  ProductStates& GetData() const { return m_data.m_states; }

 private:
  const std::shared_ptr<BlCore> m_core;
  ProductSyncData& m_data;
};

template <class Settings, class Value>
Value ReadProductSetting(std::shared_ptr<BlCore> core, Value Settings::*field) {
  const ProductSyncDataAccessor data(std::move(core), false);
  return data.GetData().GetStateData().Settings().*field;
}

}  // namespace bl
