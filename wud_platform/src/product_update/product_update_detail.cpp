#include "wud_platform/src/product_update/product_update_detail.h"

#include "platform/qon/storage.h"
#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::product_update {
namespace {

bool Check(std::uint32_t line, const char* expression, qon::result_t result) {
  return qon::QON_SUCCEEDED(qon::TraceFailedResult(ModuleTracer().Get(), "product_update_detail",
                                                   line, expression, result));
}

template <class I>
qon::result_t GetService(qon::objptr_t<I>& service) {
  qon::IServiceLocator* locator = ts_qon::GetSL();
  return locator ? locator->GetService(I::iid, 0, service.RefVoid()) : qon::eNotInitialized;
}

}  // namespace

void TraceAsXml(qon::RecordRef record) {
  qon::objptr_t<qon::IXmlStorageFactory> storages;
  qon::objptr_t<qon::IStorageSerializer> serializer;
  qon::objptr_t<qon::IStorage> storage;
  std::u16string xml;
  const bool isWritten =
      Check(63, "qon::GetInterface(ts_qon::GetSL(), xmlStorageFactory.Ref())",
            GetService(storages)) &&
      Check(64, "qon::GetInterface(ts_qon::GetSL(), storageSerializer.Ref())",
            GetService(serializer)) &&
      Check(65, "xmlStorageFactory->CreateXmlStorageFromString(xml, false, storage.Ref())",
            storages->CreateXmlStorageFromString(xml, false, storage.Ref())) &&
      Check(66,
            "storageSerializer->Serialize(storage, &object, "
            "qon::SerObjDescriptorImpl<T>::GetDescriptor())",
            serializer->Serialize(storage.Get(), record)) &&
      Check(67, "storage->Flush()", storage->Flush());
  if (isWritten) QON_TRACE(ModuleTracer(), 700) << "ProductUpdate" << xml;
}

}  // namespace bl::product_update
