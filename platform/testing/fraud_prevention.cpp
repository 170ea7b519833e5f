#include "platform/testing/fraud_prevention.h"

#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<FraudPrevention, product::IPylConfigurationService> kFraudPrevention;
const HostService<ProviderRecords, product::IProviderRecords> kRecords;
const HostService<ProviderRecordEvents, product::IProviderRecordEventsSource> kEvents;
}  // namespace

FraudPrevention::FraudPrevention() = default;
FraudPrevention::~FraudPrevention() = default;

qon::result_t FraudPrevention::GetConfiguration(const product::ConfigurationInfo&,
                                                product::IPylConfiguration** out) {
  // The caller gets a reference of its own through out and releases it later, so the count has to
  // go up first.
  AddRef();
  *out = this;
  return qon::sOk;
}

qon::result_t FraudPrevention::Serialize(const qon::RecordRef& record, std::string& json) {
  qon::StorageContent content;
  const qon::result_t result = ToContent(record, content);
  // A record that can't be turned into content leaves json as it was.
  if (result >= 0) json = ToJson(content);
  return result;
}

qon::result_t FraudPrevention::IsUnwanted(const std::string&, bool& unwanted) {
  unwanted = !wantsRecords;
  return qon::sOk;
}

ProviderRecords::ProviderRecords() = default;
ProviderRecords::~ProviderRecords() = default;

qon::result_t ProviderRecords::GetRecord(const product::ConfigurationInfo&,
                                         product::ProviderRecord& out) {
  // With a failing result the caller's record stays untouched.
  if (result >= 0) out = record;
  return result;
}

}  // namespace fake
