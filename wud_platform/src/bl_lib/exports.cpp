/*
 * Gives the host its way into the module: a factory for service classes, a count of live objects
 * turned into an unload answer, and a tracer. SetClassRegistry stores the component registry as a
 * weak reference; a factory request turns it into a strong one, which the ObjectFactory then holds
 * for its own life. Until a registry is set, and after the last owner lets go of it, such a
 * request ends in eInvalidState.
 */
#include "exports.h"

#include <mutex>

#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

struct ClassRegistry {
  std::mutex lock;
  // Weak, so that this global does not keep the components alive; locking it gives null once they
  // are gone.
  std::weak_ptr<LogicFactory> factory;
};
ClassRegistry g_classRegistry;

std::shared_ptr<LogicFactory> GetClassRegistry() {
  std::scoped_lock lock(g_classRegistry.lock);
  return g_classRegistry.factory.lock();
}

// Hands out the one instance of a service class. It keeps the registry: the host may still create
// services while the core ends.
class ObjectFactory final : public qon::Object<qon::IObjectFactory> {
 public:
  ObjectFactory(std::shared_ptr<LogicFactory> registry, qon::ClassId clsid)
      : m_registry(std::move(registry)), m_clsid(clsid) {}

  // The host catches what a creator throws.
  qon::result_t CreateInstance(qon::IServiceLocator*, qon::InterfaceId id, void** out) override {
    // A component that exists already is reused; one is created only when none is found.
    LogicFactory::Instance instance = m_registry->FindInstance(m_clsid);
    if (!instance) instance = m_registry->CreateLogic(m_clsid);
    return instance ? instance->QueryInterface(id, out) : qon::eNoInterface;
  }

 private:
  const std::shared_ptr<LogicFactory> m_registry;
  const qon::ClassId m_clsid;
};

}  // namespace

void SetClassRegistry(const std::shared_ptr<LogicFactory>& factory) {
  std::scoped_lock lock(g_classRegistry.lock);
  g_classRegistry.factory = factory;
}

}  // namespace bl

#define MODULE_EXPORT [[gnu::visibility("default")]]

MODULE_EXPORT qon::result_t qonGetObjectFactory(void*, qon::ClassId clsid,
                                                qon::IObjectFactory** out) {
  auto registry = bl::GetClassRegistry();
  if (!registry) return qon::eInvalidState;
  if (!registry->IsServiceClass(clsid)) return qon::eNotSupported;
  *out = qon::MakeObject<bl::ObjectFactory>(std::move(registry), clsid).Detach();
  return qon::sOk;
}

MODULE_EXPORT qon::result_t qonCanUnloadModule() {
  return qon::g_objectCount != 0 ? qon::sFalse : qon::sOk;
}

MODULE_EXPORT qon::ITracer* GetTracer() { return bl::ModuleTracer().Get(); }
