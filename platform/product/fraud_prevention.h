// The fraud prevention of the banks that the product protects, and what its providers know of them.
#pragma once

#include <cstdint>
#include <string>

#include "platform/product/secure_banking.h"
#include "qon/record.h"

namespace product {

// What the fraud prevention does for one bank.
struct IPylConfiguration : qon::IObject {
  // As a JSON object whose members have the names of the fields.
  virtual result_t Serialize(const qon::RecordRef& record, std::string& json) {
    return qon::eNotImplemented;
  }
  // Whether such records are of no use to the bank.
  virtual result_t IsUnwanted(const std::string& json, bool& unwanted) {
    return qon::eNotImplemented;
  }
};
struct IPylConfigurationService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE8432972;
  virtual result_t GetConfiguration(const ConfigurationInfo& bank, IPylConfiguration** out) {
    return qon::eNotImplemented;
  }
};

// What somebody outside of the product keeps about the product's use with a bank.
struct ProviderRecord {
  static constexpr std::uint32_t kNothing = 0, kWithIdentifier = 2;
  std::uint32_t kind = kNothing;
  std::u16string identifier;
  std::uint32_t value1 = 0, value2 = 0, value3 = 0;
  std::string text;
};
struct IProviderRecordEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x5C1E0B72;
  virtual result_t OnRecordChanged(const ConfigurationInfo::Id& id, std::uint32_t unused,
                                   const ProviderRecord& record) {
    return qon::eNotImplemented;
  }
  // The records can be had from now on.
  virtual result_t OnAllRecords() { return qon::eNotImplemented; }
};
struct IProviderRecordEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5C1E0B71;
  virtual result_t Subscribe(IProviderRecordEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(IProviderRecordEvents* sink) { return qon::eNotImplemented; }
};
struct IProviderRecords : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5C1E0B70;
  virtual result_t GetRecord(const ConfigurationInfo& bank, ProviderRecord& record) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
