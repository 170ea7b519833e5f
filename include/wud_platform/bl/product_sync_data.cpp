/*
 * Collects what nested scopes change and turns it into one announcement. An accessor calls
 * BeginAccess, which locks and, at the first scope for changes, takes the present items as the
 * "previous" ones. Its destructor calls EndAccess, which at the outermost level compares the two,
 * queues a record while still locked and delivers it after unlocking. SendRecord then informs the
 * host, the module's listeners and the user, in that order.
 */
#include "wud_platform/bl/product_sync_data.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/structure.h"
#include "qon/trace.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/notification_reporter.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

constexpr const char* kSource = "product_sync_data";

qon::result_t SendMessage(BlCore& core, std::uint32_t messageClass, std::uint32_t messageId) {
  tessel::IRoot* root = g_root;
  return root ? root->SendMessage({messageClass, messageId, {}, &core}) : qon::eUnexpected;
}

// A component can outlive the core: the host may hold it.
BlCore& Required(BlCore* core) {
  qon::Check(core && core->SyncData(), kSource, 1);
  return *core;
}

}  // namespace

ProductSyncItems::ProductSyncItems()
    : m_tracer(qon::CreatePrefixedTracer(ModuleTracer(), "bl\t[States]")) {}

void ProductSyncItems::Add(std::string_view name, ItemNotificationMode mode) {
  auto found = m_items.find(name);
  if (found == m_items.end()) found = m_items.emplace(name, Item()).first;
  Item& item = found->second;
  // "New" is measured against the state before the scope, not against the present one. An item
  // that was there, is removed and then added again with NotifyIfNew is therefore not reported to
  // the user a second time.
  if (mode == NotifyAlways || (mode == NotifyIfNew && !item.previous)) item.pending = true;
  if (std::exchange(item.current, true)) return;
  QON_TRACE(m_tracer, 700) << name << " appeared";
}

bool ProductSyncItems::Remove(std::string_view name) {
  const auto found = m_items.find(name);
  if (found == m_items.end()) return false;
  if (std::exchange(found->second.current, false)) {
    QON_TRACE(m_tracer, 700) << name << " disappeared";
  }
  // The entry stays in the map with its "previous" flag, so the disappearance can still be
  // announced. A notification that was waiting is withdrawn.
  return std::exchange(found->second.pending, false);
}

void ProductSyncItems::RemoveAll() {
  bool wasAny = false;
  for (auto& [name, item] : m_items) {
    wasAny |= std::exchange(item.current, false);
    item.pending = false;
  }
  if (wasAny) QON_TRACE(m_tracer, 700) << "all disappeared";
}

ItemChange ProductSyncItems::GetChange(std::string_view name) const {
  // A name that was never added yields an empty Item and so counts as unchanged.
  const Item item = Find(name);
  if (item.current == item.previous) return ItemUnchanged;
  return item.current ? ItemAppeared : ItemDisappeared;
}

bool ProductSyncItems::HasChanged() const {
  return std::any_of(m_items.begin(), m_items.end(), [](const auto& entry) {
    return entry.second.current != entry.second.previous;
  });
}

void ProductSyncItems::BeginModification() {
  // The order is current, previous, pending: what holds now becomes the state to compare with, and
  // old notifications are dropped.
  for (auto& [name, item] : m_items) item = {item.current, item.current, false};
}

ProductSyncItems::Item ProductSyncItems::Find(std::string_view name) const {
  const auto found = m_items.find(name);
  return found == m_items.end() ? Item() : found->second;
}

ProductStateItems ProductSyncItems::Collect(bool Item::*set) const {
  ProductStateItems items;
  for (const auto& [name, item] : m_items) {
    // The map is walked in the order of the names, so each one belongs at the end.
    if (item.*set) items.insert(items.end(), name);
  }
  return items;
}

qon::result_t ProductStateData::Assign(qon::RecordRef settings) {
  const qon::result_t result = tessel::Assign(m_settings, settings);
  // Unlike Set, this counts as a change even if the record holds the same values as before.
  if (qon::QON_SUCCEEDED(result)) m_settingsChanged = true;
  return result;
}

ProductSyncData::ProductSyncData() : m_tracer(ModuleTracer()) {}

void ProductSyncData::MarkProductStateChanged() {
  if (m_productStateChanged) return;
  QON_TRACE(m_tracer, 800) << "bl\tProductSyncData: need to send PRODUCT_STATE_CHANGED message";
  m_productStateChanged = true;
}

void ProductSyncData::BeginAccess(bool modify) {
  // Stays locked until the matching EndAccess; the mutex is recursive, so the same thread can open
  // further scopes.
  m_lock.lock();
  if (++m_depth == 1) m_modified = false;
  // Only the first scope for changes takes the snapshot. If a reading scope holds two changing
  // scopes one after the other, the second returns here and the changes of the first are kept for
  // the common announcement.
  if (!modify || m_modified) return;
  m_modified = true;
  m_productStateChanged = false;
  m_states.m_stateData.m_settingsChanged = false;
  m_states.items.BeginModification();
}

// Runs in destructors: what fails here costs an announcement, never more.
void ProductSyncData::EndAccess(BlCore& core) {
  // Takes over the lock from BeginAccess, so that the early return also releases one level of it.
  std::unique_lock lock(m_lock, std::adopt_lock);
  if (--m_depth != 0 || !m_modified) return;
  try {
    // Queued before the lock is released; otherwise another thread could change the state and
    // queue its record first.
    m_announcements.Add(MakeRecord());
  } catch (...) {
    ManageHandlerException();
  }
  // Listeners may open scopes of their own while they are told, and other threads need not wait
  // for them.
  lock.unlock();
  m_announcements.DeliverAll([&](const StateChangeRecord& record) { SendRecord(core, record); });
}

ProductSyncData::StateChangeRecord ProductSyncData::MakeRecord() const {
  const ProductSyncItems& items = m_states.items;
  StateChangeRecord record;
  record.settingsChanged = m_states.m_stateData.m_settingsChanged;
  // A scope that was only marked has the same items in both lists, as nothing appeared or
  // disappeared.
  record.productStateChanged = m_productStateChanged || items.HasChanged();
  if (record.productStateChanged) {
    record.current = items.Current();
    record.previous = items.Previous();
  }
  record.pending = items.Pending();
  return record;
}

void ProductSyncData::SendRecord(BlCore& core, const StateChangeRecord& record) {
  if (record.productStateChanged) {
    const qon::result_t sent =
        SendMessage(core, tessel::kProductClass, tessel::kProductStateChanged);
    core.Signals().OnProductStateChanged({record.current, record.previous});
    TraceSent("PRODUCT_STATE_CHANGED", sent);
  }
  if (record.settingsChanged) {
    TraceSent("SETTINGS_CHANGED",
              SendMessage(core, tessel::kSettingsChangedClass, tessel::kSettingsChanged));
  }
  if (!record.pending.empty()) {
    SendMessage(core, tessel::kStateNotificationClass, tessel::kStateNotification);
    ReportToUser(core, record.pending);
  }
}

void ProductSyncData::ReportToUser(BlCore& core, const ProductStateItems& items) const {
  try {
    const auto reporter = core.GetService<INotificationReporter>();
    // A missing reporter ends in the handler below and is only traced, since this runs within an
    // accessor's destructor.
    qon::Check(bool(reporter), kSource, 84);
    for (std::string_view item : items) reporter->ReportNotification(std::string(item));
  } catch (const std::exception& e) {
    QON_TRACE(m_tracer, 300) << "bl\tFailed to send state notifications: " << e;
  }
}

void ProductSyncData::TraceSent(const char* message, qon::result_t result) const {
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 800) << "bl\tProductSyncData: " << message << " message was sent";
  } else {
    QON_TRACE(m_tracer, 300) << "bl\tProductSyncData: failed to send " << message << " message "
                             << qon::Hex(result);
  }
}

// m_data is found through m_core, so m_core must be declared first. Without a core or its data
// this throws before anything is locked, and no EndAccess follows.
ProductSyncDataAccessor::ProductSyncDataAccessor(std::shared_ptr<BlCore> core, bool modify)
    : m_core(std::move(core)), m_data(*Required(m_core.get()).SyncData()) {
  m_data.BeginAccess(modify);
}

// A shared_ptr that shares an empty one holds the pointer without owning it: the core is neither
// counted nor deleted.
ProductSyncDataAccessor::ProductSyncDataAccessor(BlCore* core, bool modify)
    : ProductSyncDataAccessor(std::shared_ptr<BlCore>(std::shared_ptr<void>(), core), modify) {}

ProductSyncDataAccessor::~ProductSyncDataAccessor() { m_data.EndAccess(*m_core); }

}  // namespace bl
