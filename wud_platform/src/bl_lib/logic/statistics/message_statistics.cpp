#include "message_statistics.h"

#include <algorithm>
#include <string_view>

#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/memory_stream.h"
#include "qon/number_text.h"
#include "qon/utf.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl {

using qon::QON_SUCCEEDED;
using qon::TryGetInterface;

MessageStatistics::MessageStatistics(qon::IServiceLocator* locator,
                                     std::weak_ptr<ProductInfoProvider> productInfo)
    : m_productInfo(std::move(productInfo)),
      m_environment(CreateProductEnvironment(locator)),
      m_parameters(TryGetInterface<IParamResolver>(locator)),
      m_productStates(TryGetInterface<IProductStatesReader>(locator)),
      m_qpxStatus(TryGetInterface<IQpxStatus>(locator)),
      m_jsonStorages(TryGetInterface<qon::IJsonStorageFactory>(locator)),
      m_serializer(TryGetInterface<qon::IStorageSerializer>(locator)) {}

qon::result_t MessageStatistics::MakePacket(DownloadEvent event, qon::Blob& packet) const {
  FillCommonData(event.Common);
  return SerializeStatisticsEvent(event, packet);
}

qon::result_t MessageStatistics::MakePacket(ButtonLinkInteractEvent event,
                                            qon::Blob& packet) const {
  FillCommonData(event.Common);
  return SerializeStatisticsEvent(event, packet);
}

qon::result_t MessageStatistics::MakePacket(JavaScriptEvent event, qon::Blob& packet) const {
  FillCommonData(event.Common);
  const qon::result_t result = SerializeStatisticsEvent(event, packet);
  if (!QON_SUCCEEDED(result) || !IsJsonValue(event.json)) return result;
  const auto end = std::find(packet.rbegin(), packet.rend(), '}');
  if (end == packet.rend()) return result;
  const std::string member = ",\"HtmlStatistics\":" + event.json;
  packet.insert(end.base() - 1, member.begin(), member.end());
  return result;
}

void MessageStatistics::FillCommonData(CommonData& data) const {
  constexpr std::uint32_t kVersion = 2;
  if (const auto provider = m_productInfo.lock()) {
    provider->UpdateDynamicInfo();
    const ProductInfo product = provider->GetProductInfo();
    data.WodkId = product.wodkId;
    data.ApplicationVersion = qon::ToUtf8(product.productVersion);
    data.MachineId = qon::ToUtf8(qon::GuidToString(product.machineId));
  }
  data.ApplicationId = ParseUnsigned(qon::FromUtf8(Resolve(u"ApplicationID")));
  data.MorvathId = Resolve(u"MorvathId");
  ipm::ContentLocale locale;
  if (QON_SUCCEEDED(m_environment->GetLocale(locale))) {
    data.Localization = locale.language;
    data.RebrandingCode = locale.country;
  }
  if (m_productStates) m_productStates->GetItems(data.ApplicationState);
  std::uint32_t status = 0;
  const bool isKnown = m_qpxStatus && QON_SUCCEEDED(m_qpxStatus->GetStatus(status)) && status <= 2;
  data.QpxStatus = isKnown ? status + 1 : 0;
  data.StatisticsDate = {qon::GetCurrentUtcTime()};
  data.Version = kVersion;
}

std::string MessageStatistics::Resolve(const std::u16string& name) const {
  std::u16string value;
  if (m_parameters) m_parameters->Resolve(name, value);
  return qon::ToUtf8(value);
}

qon::result_t MessageStatistics::SerializeStatisticsEvent(qon::RecordRef event,
                                                          qon::Blob& packet) const {
  if (!m_jsonStorages || !m_serializer) return qon::eUnspecified;
  qon::objptr_t<qon::IStream> stream;
  qon::result_t result = qon::CreateMemoryStream(packet, stream.Ref());
  if (!QON_SUCCEEDED(result)) return result;
  qon::objptr_t<qon::IStorage> storage;
  result = m_jsonStorages->CreateJsonStorage(stream.Get(), storage.Ref());
  if (QON_SUCCEEDED(result)) result = m_serializer->Serialize(storage.Get(), event);
  return QON_SUCCEEDED(result) ? storage->Flush() : result;
}

// A page could change the rest of the packet with half a value, or with more than one.
bool MessageStatistics::IsJsonValue(const std::string& text) const {
  std::string list = '[' + text + ']';
  const auto stream = qon::MakeObject<qon::MemoryStream<std::string>>(list);
  qon::objptr_t<qon::IStorage> storage;
  qon::StorageContent content;
  return QON_SUCCEEDED(m_jsonStorages->OpenJsonStorage(stream.Get(), storage.Ref())) &&
         QON_SUCCEEDED(storage->GetContent(content)) && content.members.size() == 1;
}

}  // namespace bl
