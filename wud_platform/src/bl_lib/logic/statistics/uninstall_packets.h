// What the setup program sends when the product is uninstalled: one record, as a packet for the
// reputation network and as one for a bank's fraud prevention. Nothing is sent or stored here.
#pragma once

#include <cstdint>
#include <string>

#include "platform/product/fraud_prevention.h"
#include "qon/record.h"
#include "wud_platform/bl/interfaces/eula.h"

namespace bl {

struct InstallEventBase {
  using Extended = InstallEventBase;
  static constexpr qon::SerialId serid = 0x3FCA3403;
  std::uint32_t errorCategory = 0;
  std::uint32_t errorCode = 0;
  std::string machineId;
  std::uint32_t applicationId = 0;
  std::uint32_t wodkId = 0;
  std::string localization;
  std::string localizationCustomization;
  // As the provider's record of the bank has them.
  std::string recordId;
  std::uint32_t recordValue1 = 0, recordValue2 = 0, recordValue3 = 0;
  std::u16string partnerName;
  std::uint32_t osType = 0;
  std::uint32_t osMajorVer = 0, osMinorVer = 0, osBuildNumber = 0, osServicePackNumber = 0;
  std::uint32_t osEdition = 0;
  std::uint32_t osProductType = 0;
  std::uint32_t osBits = 0;
  std::u16string osAdditionalInfo;
  std::uint32_t pcType = 0;
  std::string bringAFriendId;
  std::uint32_t installType = 0;
  std::uint32_t thirdPartyProductsOffered = 0;
  std::uint32_t thirdPartyProductsSelectedToInstall = 0;
  std::uint32_t thirdPartyProductsInstalled = 0;
  std::uint32_t osEditionEx = 0;
  QON_FIELDS(InstallEventBase, errorCategory, errorCode, machineId, applicationId, wodkId,
             localization, localizationCustomization, recordId, recordValue1, recordValue2,
             recordValue3, partnerName, osType, osMajorVer, osMinorVer, osBuildNumber,
             osServicePackNumber, osEdition, osProductType, osBits, osAdditionalInfo, pcType,
             bringAFriendId, installType, thirdPartyProductsOffered,
             thirdPartyProductsSelectedToInstall, thirdPartyProductsInstalled, osEditionEx)
};
struct InstallEvent : InstallEventBase {
  using Base = InstallEventBase;
  static constexpr qon::SerialId serid = 0x52B0556A;
  QON_FIELDS(InstallEvent)
};
struct UninstallEvent : InstallEventBase {
  using Base = InstallEventBase;
  static constexpr qon::SerialId serid = 0x914BC16A;
  QON_FIELDS(UninstallEvent)
};

// As the reputation network takes statistics.
struct NyqStatistics {
  static constexpr qon::SerialId serid = 0xAD8E88F2;
  std::uint32_t statId_ = 0;
  std::uint32_t flags_ = 0;
  qon::Blob buffer_;
  std::uint32_t rsaKeyId_ = 0;
  qon::Blob aesKeyEncryptedWithRsa_;
  QON_FIELDS(NyqStatistics, statId_, flags_, buffer_, rsaKeyId_, aesKeyEncryptedWithRsa_)
};
struct StatisticsHeader {
  static constexpr qon::SerialId serid = 0x6C34E18D;
  std::uint64_t productVersion_ = 0;
  std::uint8_t productType_ = 0;
  std::uint16_t version_ = 0;
  std::uint32_t sourceIPv4Addr_ = 0;
  QON_FIELDS(StatisticsHeader, productVersion_, productType_, version_, sourceIPv4Addr_)
};
struct NyqStatisticsAddition {
  static constexpr qon::SerialId serid = 0x5C1E0B73;
  std::uint32_t id = 0;
  qon::Blob data;
  QON_FIELDS(NyqStatisticsAddition, id, data)
};
struct NyqStatisticsItem {
  static constexpr qon::SerialId serid = 0x5C1E0B74;
  std::uint32_t value1 = 0;
  qon::Blob data;
  std::int32_t value3 = -1;
  std::uint32_t value4 = 0;
  std::vector<NyqStatisticsAddition> additions;
  QON_FIELDS(NyqStatisticsItem, value1, data, value3, value4, additions)
};
struct NyqStatisticsRequest {
  static constexpr qon::SerialId serid = 0x22C4BFEF;
  StatisticsHeader header;
  std::vector<NyqStatisticsItem> items;
  std::uint32_t value = 0;
  QON_FIELDS(NyqStatisticsRequest, header, items, value)
};

struct IUninstallPacketGenerator {
  virtual ~IUninstallPacketGenerator() = default;
  // Never empty. Throws when a packet cannot be made.
  virtual std::string Generate(const UninstallEvent& event) = 0;
};

// Signed, in JSON.
class PylUninstallPacketGenerator final : public IUninstallPacketGenerator {
 public:
  PylUninstallPacketGenerator(qon::IServiceLocator* locator,
                              qon::objptr_t<product::IPylConfiguration> configuration)
      : m_locator(locator), m_configuration(std::move(configuration)) {}
  std::string Generate(const UninstallEvent& event) override;

 private:
  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const qon::objptr_t<product::IPylConfiguration> m_configuration;
};

// A request to the reputation network, in Base64. The constructor throws when the host does not
// tell the product's type and version.
class NyqUninstallPacketGenerator final : public IUninstallPacketGenerator {
 public:
  explicit NyqUninstallPacketGenerator(qon::IServiceLocator* locator);
  std::string Generate(const UninstallEvent& event) override;

 private:
  qon::Blob SerializeToBytes(const qon::RecordRef& record) const;

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const std::uint64_t m_productVersion;
};

// Whoever makes packets asks first. "No" when nobody can tell.
bool IsEulaAccepted(IEula& eula, qon::ITracer* tracer);

}  // namespace bl
