#include "test_product.h"

#include "platform/tessel/property.h"

namespace bl {
namespace {
constexpr std::uint32_t kLifeCycle = 0xA4094CA0;
}  // namespace

TestProduct::~TestProduct() { Unload(); }

qon::result_t TestProduct::Load() {
  SetModule(module.getObjectFactory);
  tessel.Attach(module.entry);
  m_core = tessel.Root().CreateObject(BlCore::kClassId);
  tessel::SetValue(*m_core, BlCore::kTaskManager, static_cast<tessel::ITaskManager*>(&tasks));
  tessel::SetValue(*m_core, BlCore::kMessageSource, &m_messageSource);
  tessel::SetValue(*m_core, BlCore::kProductStates, &m_messageSource);
  const qon::result_t result = m_core->Init();
  tasks.SetCore(m_core.get());
  return result;
}

qon::result_t TestProduct::SendStartup() { return tessel.Send(kLifeCycle, 0x384E7D1C); }
qon::result_t TestProduct::SendPrepareToStop() { return tessel.Send(kLifeCycle, 0xCDF441E7); }

void TestProduct::Unload() {
  if (!m_core) return;
  tasks.SetCore(nullptr);
  tessel.Destroy(std::move(m_core));
  tessel.Detach(module.entry);
  SetModule(nullptr);
}

}  // namespace bl
