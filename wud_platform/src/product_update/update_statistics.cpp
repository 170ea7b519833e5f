#include "wud_platform/src/product_update/update_statistics.h"

#include <cstdlib>

#include "common/locale_tag.h"
#include "common/os_fields.h"
#include "common/statistics_sending.h"
#include "qon/utf.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/product_update/product_update_detail.h"

QON_RECORD(bl::product_update::ProductUpdateEvent)

namespace bl::product_update {

void UpdateStatistics::SendMinStat(UpdateEventType type, std::uint32_t errorCategory) {
  SendOrDefer("min", [=, this] { Send("min", MakeEvent(type, errorCategory)); });
}

void UpdateStatistics::SendFullStat(UpdateEventType type, std::uint32_t errorCategory,
                                    std::uint32_t value) {
  SendOrDefer("full", [=, this] {
    ProductUpdateEvent event = MakeEvent(type, errorCategory);
    AddSystem(event);
    event.applicationIdTo = value;
    event.newProductFullVersion = qon::ToUtf8(m_record.newVersion.Get());
    AddLocalization(event);
    AddProduct(event);
    Send("full", event);
  });
}

void UpdateStatistics::SendOrDefer(const char* kind, std::function<void()> send) {
  {
    std::scoped_lock lock(m_lock);
    if (!m_isReady) {
      QON_TRACE(m_tracer, 700) << "Send " << kind << " stat deferred";
      m_deferred.push_back(std::move(send));
      return;
    }
  }
  send();
}

void UpdateStatistics::OnStatisticsReady() {
  std::vector<std::function<void()>> deferred;
  {
    std::scoped_lock lock(m_lock);
    m_isReady = true;
    deferred.swap(m_deferred);
  }
  for (const auto& send : deferred) qon::Guard(m_tracer.Get(), send);
}

void UpdateStatistics::DropDeferred() {
  std::scoped_lock lock(m_lock);
  m_deferred.clear();
}

void UpdateStatistics::Send(const char* kind, const ProductUpdateEvent& event) const {
  QON_TRACE(m_tracer, 700) << "Sending " << kind << " stat";
  TraceAsXml(event);
  qon::IServiceLocator* locator = m_environment.GetServiceLocator();
  const std::u16string name = GetStatisticsName(ProductUpdateEvent::serid);
  if (!IsStatisticsSendNeeded(locator, name)) {
    QON_TRACE(m_tracer, 700) << "No need to send " << kind << " update stat";
  } else if (!SendStatistics(locator, event, name)) {
    QON_TRACE(m_tracer, 700) << "Failed to send " << kind << " update stat";
  }
}

ProductUpdateEvent UpdateStatistics::MakeEvent(UpdateEventType type,
                                               std::uint32_t errorCategory) const {
  ProductUpdateEvent event;
  event.eventType = static_cast<std::uint32_t>(type);
  event.errorCategory = errorCategory;
  std::u16string machineId;
  if (m_sources.machineId && m_sources.machineId->GetMachineId(machineId) >= 0) {
    event.machineId = qon::ToUtf8(machineId);
  }
  return event;
}

void UpdateStatistics::AddSystem(ProductUpdateEvent& event) const {
  event.osServicePackNumber = ~0u;
  FillOsFields(m_environment.GetServiceLocator(), event);
  QON_TRACE(m_tracer, 700) << "Edition: " << event.osEdition
                           << ", edition ex: " << event.osEditionEx;
}

void UpdateStatistics::AddLocalization(ProductUpdateEvent& event) const {
  std::string locale;
  if (!m_sources.localization || m_sources.localization->GetLocalization(locale) < 0) return;
  if (SplitLocaleTag(locale, event.localization, event.localizationCustomization)) {
    QON_TRACE(m_tracer, 700) << "Loc: " << locale << ", lang: " << event.localization
                             << ", cust: " << event.localizationCustomization;
  } else {
    QON_TRACE(m_tracer, 700) << "Cannot split loc " << locale;
  }
}

void UpdateStatistics::AddProduct(ProductUpdateEvent& event) const {
  qon::IServiceLocator* locator = m_environment.GetServiceLocator();
  std::u16string wodkId;
  if (ExpandVariable(locator, u"%WodkID%", wodkId) >= 0) {
    event.wodkId =
        static_cast<std::uint32_t>(std::strtoul(qon::ToUtf8(wodkId).c_str(), nullptr, 10));
  }
  event.pcType = GetPcType(locator);
  {
    ProductSyncDataAccessor data(m_environment.Core(), false);
    event.bringAFriendId = data.GetData().bringAFriendId;
  }
  if (!m_sources.build) return;
  const qon::result_t result = m_sources.build->GetApplicationId(event.applicationId);
  QON_TRACE(m_tracer, 700) << "App id: " << event.applicationId << ", result: " << std::hex
                           << result;
  BuildApplicationInfo application;
  if (m_sources.build->GetCurrentApplicationInfo(application) >= 0) {
    event.applicationTag = application.tag;
    event.applicationNumber = application.number;
  }
}

}  // namespace bl::product_update
