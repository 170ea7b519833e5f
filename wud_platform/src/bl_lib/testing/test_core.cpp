/*
 * Brings up a working core for a test and closes it at the end. The constructor first connects the
 * fake task services, then sets the properties of the core, and runs Init after that. The
 * environment is taken from the factory once Init has succeeded. Messages about tasks are then
 * passed on to the signals of the hub, where components listen.
 */
#include "test_core.h"

#include <stdexcept>

#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/testing/task_services.h"
#include "wud_platform/bl/configuration_helpers.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/host/thread_pool_logic.h"

namespace bl {
namespace {

LogicEnvironment& EnvironmentOf(LogicFactory& factory) {
  // The cast holds as long as the environment registered under this interface is a
  // LogicEnvironment.
  return static_cast<LogicEnvironment&>(*GetLogic<ILogicEnvironment>(factory));
}

LogicFactory::Instance MakeThreadPool(LogicFactory& factory) {
  return AsObject(MakeLogic<ThreadPool>(EnvironmentOf(factory)));
}

}  // namespace

std::shared_ptr<ProductSyncData> ToyCore::CreateProductStates() {
  return std::make_shared<ProductSyncData>();
}

void RegisterThreadPool(LogicFactory& factory) {
  factory.RegisterLogic(0x792B8838, {IThreadPool::iid, IStoppable::iid}, {}, &MakeThreadPool,
                        false);
}

TestCore::TestCore(ToyCore::RegisterLogicsFunction registerLogics)
    : m_core(std::make_unique<ToyCore>(std::move(registerLogics), lifeCycle)) {
  fake::ServeTasks(*this, tasks);
  // It is static because the core gets its bare address; all test cores of the process share it.
  static tessel::Object messageSource;
  tessel::SetValue(*m_core, BlCore::kMessageSource, &messageSource);
  tessel::SetValue(*m_core, BlCore::kTaskManager, static_cast<tessel::ITaskManager*>(&tasks));
  tessel::SetValue(*m_core, BlCore::kProductStates, &messageSource);
  // A negative result ends the construction, with the trace as the text of the exception.
  if (m_core->Init() < 0) throw std::runtime_error(tracer->Text());
  m_environment = &EnvironmentOf(*m_core->GetLogicFactory());
  m_core->QueryService<IThreadPool>();  // it lends its threads from its creation on
  m_environment->Dispatcher().Subscribe(
      tessel::ReceiverKind::kOrdinary, MessageTarget::kRoot, tessel::kTaskMessageClass,
      [this](const tessel::Message& message) {
        // A message without a profile gives null here and reaches neither signal.
        const auto* task = message.As<tessel::cProfileBase>();
        if (task && message.messageId == tessel::kTaskStateChanged) {
          Signals().OnTaskStateChanged(*task);
        } else if (task && message.messageId == tessel::kProfileSettingsChanged) {
          Signals().OnTaskChanged(*task);
        }
        return 0;
      },
      std::nullopt);
  calls->Take();  // a test sees what its components do
}

TestCore::~TestCore() { m_core->Close(); }

}  // namespace bl
