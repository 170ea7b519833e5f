/*
 * Builds a host by registering the framework's services first and then calling each maker that
 * HostService objects have left in one shared list. All of them end up in one locator, under an
 * interface id and a class id. Makers go through Offer, which refuses a place that is taken, while
 * tests use Register to replace what is there.
 */
#include "platform/testing/host.h"

#include <cstdlib>
#include <sstream>
#include <stdexcept>

#include "platform/qon/host_tasks.h"
#include "platform/qon/root_locator.h"
#include "platform/qon/storage_factories.h"

namespace fake {
namespace {

class Allocator final : public qon::Object<qon::IAllocator> {
 public:
  void* Allocate(std::size_t size) override { return std::malloc(size); }
  void* Reallocate(void* memory, std::size_t size) override { return std::realloc(memory, size); }
  void Free(void* memory) override { std::free(memory); }
};

class SettingsHook final : public qon::Object<qon::ISettingsHook> {};

}  // namespace

// The order of the members in the class matters: the tracer exists before the tasks that use it,
// and calls before the locator.
Host::Host()
    : tracer(qon::MakeObject<Tracer>()),
      environment(qon::MakeObject<Environment>()),
      m_tasks(std::make_shared<HostTasks>(tracer)),
      m_locator(qon::MakeObject<RootLocator>(calls)) {
  RegisterFramework();
  for (const auto addTo : Makers()) addTo(*this);
}

void Host::RegisterFramework() {
  Register(tracer);
  Register(environment);
  Register(qon::MakeObject<Allocator>());
  Register(qon::MakeObject<SettingsHook>());
  Register(CreateThreadPoolFactory(m_tasks));
  Register(CreateTimer(m_tasks));
  Register(CreateRegistryStorageFactory());
  Register(CreateXmlStorageFactory());
  const auto json = CreateJsonStorageFactory();
  Register(json);
  Register(qon::IJsonWriterFactory::iid, json.Get());
  const auto serializers = CreateSerializers();
  Register(serializers);
  Register(qon::ISerializerFactory::iid, serializers.Get());
  Register(qon::IBinarySerializerFactory::iid, serializers.Get());
  const auto descriptors = CreateDescriptorProvider();
  Register(descriptors);
  Register(qon::IMetaInfoProvider::iid, descriptors.Get());
}

std::vector<void (*)(Host&)>& Host::Makers() {
  // Made at the first call, so static objects of other source files can add to it before main,
  // whichever is initialized first.
  static std::vector<void (*)(Host&)> makers;
  return makers;
}

void Host::Offer(qon::InterfaceId id, qon::ClassId clsid, qon::IObject* service) {
  qon::objptr_t<qon::IObject> other;
  if (m_locator->GetService(id, clsid, other.RefVoid()) == qon::sOk) {
    std::ostringstream text;
    text << "Two stand-ins answer the interface 0x" << std::hex << id;
    throw std::logic_error(text.str());
  }
  Register(id, service, clsid);
}

// Services hold the locator that holds them.
Host::~Host() {
  m_locator->Close();
  // Waits here, while the members that a task may still use exist.
  m_tasks->WaitForAll();
}

qon::IServiceLocator* Host::Locator() const { return m_locator.Get(); }

void Host::Register(qon::InterfaceId id, qon::IObject* service, qon::ClassId clsid) {
  m_locator->SetOwnService(id, clsid, service);
}

void Host::RegisterClass(qon::ClassId clsid, Creator creator) {
  m_locator->SetClass(clsid, std::move(creator));
}

void Host::SetModule(qon::GetObjectFactory getObjectFactory) {
  m_locator->SetModule(getObjectFactory);
}

void Host::WaitForTasks() { m_tasks->WaitForAll(); }

void Host::Hang(const std::shared_future<void>& until) { m_tasks->Hang(until); }

}  // namespace fake
