// The banks' fraud prevention, and the provider that keeps records about them:
//
//   host.Get<fake::ProviderRecords>().record = {.kind = 2, .identifier = u"{a}"};
//   host.Get<fake::ProviderRecordEvents>().Fire(&product::IProviderRecordEvents::OnAllRecords);
#pragma once

#include <atomic>

#include "platform/product/fraud_prevention.h"
#include "platform/testing/event_source.h"

namespace fake {

class FraudPrevention final
    : public qon::Object<product::IPylConfigurationService, product::IPylConfiguration> {
 public:
  FraudPrevention();
  ~FraudPrevention() override;

  std::atomic<bool> wantsRecords{true};

  qon::result_t GetConfiguration(const product::ConfigurationInfo& bank,
                                 product::IPylConfiguration** out) override;
  qon::result_t Serialize(const qon::RecordRef& record, std::string& json) override;
  qon::result_t IsUnwanted(const std::string& json, bool& unwanted) override;
};

// Has the same record for every bank.
class ProviderRecords final : public qon::Object<product::IProviderRecords> {
 public:
  ProviderRecords();
  ~ProviderRecords() override;

  product::ProviderRecord record;  // to be set before it is asked for
  std::atomic<qon::result_t> result{qon::sOk};

  qon::result_t GetRecord(const product::ConfigurationInfo& bank,
                          product::ProviderRecord& out) override;
};

using ProviderRecordEvents =
    EventSource<product::IProviderRecordEventsSource, product::IProviderRecordEvents>;

}  // namespace fake
