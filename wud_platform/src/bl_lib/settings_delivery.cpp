#include "settings_delivery.h"

#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

result_t SettingsDelivery::Set(qon::RecordRef settings) {
  if (!settings.As<tessel::cProductSettings>()) return qon::eInvalidArgument;
  {
    const ProductSyncDataAccessor data(m_environment.Core(), true);
    ProductStateData& product = data.GetData().GetStateData();
    qon::anyptr_t old(product.Settings());
    if (!qon::QON_SUCCEEDED(product.Assign(settings))) {
      QON_TRACE(ModuleTracer(), 300) << "bl\tSetSettings failed";
      return qon::eUnexpected;
    }
    if (m_state == State::kNobodyListens) {
      m_dueInitMode |= product.Settings().InitMode;
    } else {
      m_changes.Add({std::move(old), settings.Copy()});
    }
  }
  TellChanges();
  return qon::sOk;
}

// A user interface may have reset the mode before the product has begun its own steps after the
// installation: these are due all the same.
std::uint32_t SettingsDelivery::Begin() {
  qon::anyptr_t first;
  std::uint32_t initMode;
  {
    const ProductSyncDataAccessor data(m_environment.Core(), true);
    ProductStateData& product = data.GetData().GetStateData();
    first = qon::anyptr_t(product.Settings());  // may fail, and comes again then
    initMode = product.Settings().InitMode | std::exchange(m_dueInitMode, 0);
    if (m_state != State::kNobodyListens) return initMode;
    product.Assign(first);  // which tells the product's other components
    m_state = State::kTellingFirst;
  }
  m_environment.Signals().OnSettingsApplied(first);
  m_state = State::kTellingChanges;
  TellChanges();
  return initMode;
}

void SettingsDelivery::TellChanges() {
  if (m_state != State::kTellingChanges) return;
  m_changes.DeliverAll([this](const Change& change) {
    m_environment.Signals().OnSettingsChanged(change.old, change.now);
  });
}

}  // namespace bl
