#include "wud_platform/bl/logic_environment.h"

#include "qon/exception.h"
#include "wud_platform/bl/message_dispatcher.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

LogicEnvironment::LogicEnvironment(qon::IServiceLocator* locator,
                                   std::shared_ptr<SignalHub> signals, BlCore* core,
                                   std::shared_ptr<IMessageDispatcher> dispatcher)
    : m_locator(locator),
      m_signals(std::move(signals)),
      m_dispatcher(std::move(dispatcher)),
      m_core(core) {}

LogicEnvironment::~LogicEnvironment() = default;

qon::objptr_t<qon::IEnvironment> LogicEnvironment::GetEnvironment() const {
  return qon::GetInterface<qon::IEnvironment>(m_locator);
}

}  // namespace bl
