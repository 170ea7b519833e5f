// Tells the maker of the product what became of a new version on this machine. Until the product
// has started, events wait.
#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "platform/qon/tracer.h"
#include "qon/record.h"
#include "wud_platform/bl/interfaces/bl_loc.h"
#include "wud_platform/bl/interfaces/custom_build_info.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/src/product_update/update_record.h"

namespace bl::product_update {

enum class UpdateEventType : std::uint32_t {
  kOffered = 1,
  kInstallationStarted = 2,
  kPostponed = 3,
  kInstalled = 4,
  kFailed = 5,
};

struct ProductUpdateEvent {
  static constexpr qon::SerialId serid = 0x701E6B9A;
  std::uint32_t eventType = 0;
  std::uint32_t errorCategory = 0;
  std::string machineId;
  std::uint8_t newProductId = 0;
  std::string newProductFullVersion;
  std::uint32_t wodkId = 0;
  std::string localization;
  std::string localizationCustomization;
  std::string applicationTag;
  std::uint32_t applicationNumber = 0;
  std::u16string partnerName;
  std::uint32_t osType = 0;
  std::uint32_t osMajorVer = 0;
  std::uint32_t osMinorVer = 0;
  std::uint32_t osBuildNumber = 0;
  std::uint32_t osServicePackNumber = 0;
  std::uint32_t osEdition = 0;
  std::uint32_t osProductType = 0;
  std::uint32_t osBits = 0;
  std::u16string osAdditionalInfo;
  std::uint32_t applicationId = 0;
  std::uint32_t pcType = 0;
  std::string bringAFriendId;
  std::uint32_t applicationIdTo = 0;
  std::uint32_t osEditionEx = 0;
  QON_FIELDS(ProductUpdateEvent, eventType, errorCategory, machineId, newProductId,
             newProductFullVersion, wodkId, localization, localizationCustomization, applicationTag,
             applicationNumber, partnerName, osType, osMajorVer, osMinorVer, osBuildNumber,
             osServicePackNumber, osEdition, osProductType, osBits, osAdditionalInfo, applicationId,
             pcType, bringAFriendId, applicationIdTo, osEditionEx)
};

class UpdateStatistics {
 public:
  // Each of the sources may be missing, and its fields then stay empty.
  struct Sources {
    qon::objptr_t<ICustomBuildInfo> build;
    qon::objptr_t<IMachineIdService> machineId;
    qon::objptr_t<IBlLoc> localization;
  };

  UpdateStatistics(LogicEnvironment& environment, qon::objptr_t<qon::ITracer> tracer,
                   const UpdateRecord& record, Sources sources)
      : m_environment(environment),
        m_tracer(std::move(tracer)),
        m_record(record),
        m_sources(std::move(sources)) {}

  void SendMinStat(UpdateEventType type, std::uint32_t errorCategory);
  // The value comes with the content that offers the version.
  void SendFullStat(UpdateEventType type, std::uint32_t errorCategory, std::uint32_t value);

  // Sends what has waited, in its order.
  void OnStatisticsReady();
  // What waits when the user leaves the network would be sent if he returned.
  void DropDeferred();

 private:
  void SendOrDefer(const char* kind, std::function<void()> send);
  void Send(const char* kind, const ProductUpdateEvent& event) const;
  ProductUpdateEvent MakeEvent(UpdateEventType type, std::uint32_t errorCategory) const;
  void AddSystem(ProductUpdateEvent& event) const;
  void AddLocalization(ProductUpdateEvent& event) const;
  void AddProduct(ProductUpdateEvent& event) const;

  LogicEnvironment& m_environment;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const UpdateRecord& m_record;
  const Sources m_sources;

  std::mutex m_lock;  // guards the members below
  bool m_isReady = false;
  std::vector<std::function<void()>> m_deferred;
};

}  // namespace bl::product_update
