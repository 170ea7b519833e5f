// The agreements that the product comes with, by its partners' configurations.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/record.h"

namespace bl {

struct AgreementInfo {
  static constexpr qon::SerialId serid = 0x753C24D7;
  std::u16string locale;
  std::u16string path;
  std::u16string configurationId;
  QON_FIELDS(AgreementInfo, locale, path, configurationId)

  // It stays the same agreement when another configuration brings it.
  friend bool operator==(const AgreementInfo& a, const AgreementInfo& b) {
    return a.locale == b.locale && a.path == b.path;
  }
};

// Both operations add to the list and answer "not found" when it is empty afterwards.
struct IAgreementFiles : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x17AC95E8;
  // Licence agreements.
  virtual qon::result_t GetAgreementFiles(std::vector<AgreementInfo>& agreements) {
    return qon::eNotImplemented;
  }
  // Statements about the cloud network.
  virtual qon::result_t GetSecondAgreementFiles(std::vector<AgreementInfo>& agreements) {
    return qon::eNotImplemented;
  }
  // 0 for yes, "false" for no.
  virtual qon::result_t HasLicenceInformation() { return qon::sFalse; }
};

}  // namespace bl
