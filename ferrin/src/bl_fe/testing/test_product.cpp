#include "test_product.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"

namespace bl {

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

qon::result_t TestProduct::SendStartup() {
  return tessel.Send(tessel::kLifeCycleClass, tessel::kStartUp);
}
qon::result_t TestProduct::SendPrepareToStop() {
  return tasks.PrepareToStop();
}

void TestProduct::Unload() {
  if (!m_core) return;
  tasks.SetCore(nullptr);
  tessel.Destroy(std::move(m_core));
  tessel.Detach(module.entry);
  SetModule(nullptr);
}

}  // namespace bl
