// Makes packets of the events of in-product messages, each with the facts of the product in front.
#pragma once

#include <memory>

#include "common/product_environment.h"
#include "message_statistics_records.h"
#include "platform/qon/storage.h"
#include "product_info_provider.h"
#include "wud_platform/bl/interfaces/param_resolver.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/qpx_status.h"

namespace bl {

class MessageStatistics {
 public:
  // Looks for the services once. What a missing one would tell stays empty.
  MessageStatistics(qon::IServiceLocator* locator, std::weak_ptr<ProductInfoProvider> productInfo);

  // The event as JSON. Its common part is filled here, but for the id of the message.
  qon::result_t MakePacket(DownloadEvent event, qon::Blob& packet) const;
  qon::result_t MakePacket(ButtonLinkInteractEvent event, qon::Blob& packet) const;
  // With what the page says, if that is JSON.
  qon::result_t MakePacket(JavaScriptEvent event, qon::Blob& packet) const;

 private:
  void FillCommonData(CommonData& data) const;
  std::string Resolve(const std::u16string& name) const;
  qon::result_t SerializeStatisticsEvent(qon::RecordRef event, qon::Blob& packet) const;
  bool IsJsonValue(const std::string& text) const;

  const std::weak_ptr<ProductInfoProvider> m_productInfo;
  const qon::objptr_t<IProductEnvironment> m_environment;
  const qon::objptr_t<IParamResolver> m_parameters;
  const qon::objptr_t<IProductStatesReader> m_productStates;
  const qon::objptr_t<IQpxStatus> m_qpxStatus;
  const qon::objptr_t<qon::IJsonStorageFactory> m_jsonStorages;
  const qon::objptr_t<qon::IStorageSerializer> m_serializer;
};

}  // namespace bl
