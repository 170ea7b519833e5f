/*
 * Builds a complete host for the module: it makes the services, enters them in one locator under
 * their interfaces, and lets a test add services, classes or the module's own factory later. Some
 * services stay within reach as members, so that a test can set them up and read them, while the
 * others live only in the locator. Several share one call log, and the pools and the timer share
 * one HostTasks.
 */
#include "platform/testing/host.h"

#include <cstdlib>

#include "platform/product/process_monitor.h"
#include "platform/qon/host_tasks.h"
#include "platform/qon/root_locator.h"
#include "platform/qon/storage_factories.h"

namespace fake {
namespace {

// Memory from here belongs to the C heap of this binary, so it has to come back through Free or
// Reallocate of this object. When Reallocate answers null for want of memory, the old block is
// still valid.
class Allocator final : public qon::Object<qon::IAllocator> {
 public:
  void* Allocate(std::size_t size) override { return std::malloc(size); }
  void* Reallocate(void* memory, std::size_t size) override { return std::realloc(memory, size); }
  void Free(void* memory) override { std::free(memory); }
};

// This class and the next override nothing, so their calls get the default answers of the
// interfaces.
class SettingsHook final : public qon::Object<qon::ISettingsHook> {};
class Assembler final : public qon::Object<product::IApplicationControlAssembler> {};

}  // namespace

// Members are initialised in the order of their declaration, not of this list. `calls` and
// `tracer` must therefore be declared ahead of the members that are made from them. Registration
// comes last, when all of them exist.
Host::Host()
    : tracer(qon::MakeObject<Tracer>()),
      environment(qon::MakeObject<Environment>()),
      settings(qon::MakeObject<Settings>(calls)),
      systemInfo(qon::MakeObject<SystemInfo>()),
      secureStorage(qon::MakeObject<SecureStorage>(calls)),
      diagnostics(qon::MakeObject<DiagnosticsSwitches>()),
      statisticsPolicy(qon::MakeObject<StatisticsSendPolicy>()),
      selfDefence(qon::MakeObject<SelfDefence>(calls)),
      applications(qon::MakeObject<Applications>()),
      threats(qon::MakeObject<Threats>()),
      threatsEvents(qon::MakeObject<ThreatsEvents>()),
      scanLevelEvents(qon::MakeObject<ScanLevelEvents>()),
      updateEvents(qon::MakeObject<UpdateEvents>()),
      m_tasks(std::make_shared<HostTasks>(tracer)),
      m_locator(qon::MakeObject<RootLocator>(calls)) {
  RegisterServices();
  RegisterStorages();
  RegisterProduct();
}

void Host::RegisterServices() {
  Register(tracer);
  Register(environment);
  Register(qon::MakeObject<Allocator>());
  Register(qon::MakeObject<SettingsHook>());
  // The factory and the timer get the same HostTasks, which lets WaitForTasks cover the work of
  // both.
  Register(CreateThreadPoolFactory(m_tasks));
  Register(CreateTimer(m_tasks));
  Register<qon::ISystemInfo>(systemInfo);
  Register<qon::ISecureStorage>(secureStorage);
  Register<qon::IDiagnosticsSwitches>(diagnostics);
  Register<qon::IStatisticsSendPolicy>(statisticsPolicy);
  // One object stands behind all three interfaces, so they share its state.
  RegisterAs<qon::ISettingsManager, qon::IServiceSettingsHook, qon::ISettingsEvents>(settings);
  RegisterAs<qon::IServiceControl, qon::IStopObserver, qon::ICatalogRegistrar>(
      qon::MakeObject<HostListener>(calls));
}

void Host::RegisterStorages() {
  Register(CreateRegistryStorageFactory());
  Register(CreateXmlStorageFactory());
  const auto json = CreateJsonStorageFactory();
  Register(json);
  // The same object once more, under the id of a second interface. The serializers and descriptors
  // below are entered in the same way.
  Register(qon::IJsonWriterFactory::iid, json.Get());
  const auto serializers = CreateSerializers();
  Register(serializers);
  Register(qon::ISerializerFactory::iid, serializers.Get());
  Register(qon::IBinarySerializerFactory::iid, serializers.Get());
  const auto descriptors = CreateDescriptorProvider();
  Register(descriptors);
  Register(qon::IMetaInfoProvider::iid, descriptors.Get());
}

void Host::RegisterProduct() {
  RegisterAs<product::ISelfDefenceControl, product::IBsodAssert>(selfDefence);
  RegisterAs<product::IApplicationInfoProvider, product::IApplicationId>(applications);
  RegisterAs<product::IThreatStatistics, product::IThreatsOperations>(threats);
  Register<product::IThreatsEventsSource>(threatsEvents);
  Register<product::IScanLevelEventsSource>(scanLevelEvents);
  Register<product::IUpdateProcessEventsSource>(updateEvents);
  // The temporary pointer ends with this statement; after it the engine lives by the reference
  // that the locator holds.
  Register(product::IScanLevelControl::iid, qon::MakeObject<ScanEngine>(calls).Get(),
           product::IScanLevelControl::clsid);
  Register(product::MakeProcessMonitor());
  Register(qon::MakeObject<Assembler>());
}

// Services hold the locator that holds them.
Host::~Host() { m_locator->Close(); }

// The pointer is borrowed: a caller that keeps it beyond the host needs a reference of its own.
qon::IServiceLocator* Host::Locator() const { return m_locator.Get(); }

// The locator takes the class before the service, the reverse of the order here.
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

}  // namespace fake
