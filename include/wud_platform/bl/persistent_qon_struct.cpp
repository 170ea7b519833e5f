/*
 * Turns records into XML text and back through the host's services, and keeps the text in a stored
 * value. Read throws what goes wrong, while TryRead and Write answer with false instead.
 */
#include "wud_platform/bl/persistent_qon_struct.h"

#include "platform/qon/storage.h"
#include "qon/exception.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

constexpr const char* kSource = "persistent_qon_struct";

// The host's services that turn a record into XML and back.
struct XmlServices {
  explicit XmlServices(qon::IServiceLocator* locator) {
    Get(locator, storages, 51);
    Get(locator, serializer, 52);
  }

  qon::objptr_t<qon::IXmlStorageFactory> storages;
  qon::objptr_t<qon::IStorageSerializer> serializer;

 private:
  template <class I>
  static void Get(qon::IServiceLocator* locator, qon::objptr_t<I>& service, std::uint32_t line) {
    qon::CheckResult(locator->GetService(I::iid, 0, service.RefVoid()), kSource, line);
  }
};

}  // namespace

void PersistentXml::Read(qon::RecordRef record) const {
  // Fetched before the text is looked at, so that a missing service throws even when nothing is
  // stored.
  const XmlServices services(m_locator.Get());
  auto xml = m_text.Get();
  if (xml.empty()) return;
  qon::objptr_t<qon::IStorage> storage;
  qon::CheckResult(services.storages->CreateXmlStorageFromString(xml, true, storage.Ref()), kSource,
                   59);
  qon::CheckResult(services.serializer->Deserialize(storage.Get(), record), kSource, 61);
}

bool PersistentXml::TryRead(qon::RecordRef record) const {
  try {
    Read(record);
    return true;
  } catch (...) {
    qon::ManageException(ModuleTracer().Get(), 300, "");
    return false;
  }
}

bool PersistentXml::Write(qon::RecordRef record) const {
  const qon::result_t result = TryThreeTimes([&] {
    // Each try starts with fresh services, an empty text and a new storage, so that nothing half
    // written carries over from a failed one.
    const XmlServices services(m_locator.Get());
    std::u16string xml;
    qon::objptr_t<qon::IStorage> storage;
    qon::CheckResult(services.storages->CreateXmlStorageFromString(xml, false, storage.Ref()),
                     kSource, 33);
    qon::CheckResult(services.serializer->Serialize(storage.Get(), record), kSource, 35);
    qon::CheckResult(storage->Flush(), kSource, 36);
    // Comes last, after the flush: a try that fails earlier leaves the old text in place.
    m_text.Set(xml);
    return qon::sOk;
  });
  return qon::QON_SUCCEEDED(result);
}

}  // namespace bl
