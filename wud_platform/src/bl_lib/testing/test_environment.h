// What a component needs to live in a test: a healthy host of both frameworks, the events and the
// messages, without the rest of the module.
//
//   TestEnvironment host;
//   const auto component = MakeLogic<StationLocked>(host.Environment());
//   host.signals->OnStartup(true);
//   host.tessel.Send(0xA4094CA0, 0x384E7D1C);
#pragma once

#include <memory>

#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/message_dispatcher.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

class TestEnvironment : public fake::Host {
 public:
  explicit TestEnvironment(BlCore* core = nullptr);
  ~TestEnvironment();

  LogicEnvironment& Environment() const { return *m_environment; }

  fake::Tessel tessel;
  const std::shared_ptr<SignalHub> signals;
  const std::shared_ptr<IMessageDispatcher> dispatcher;

 private:
  const qon::objptr_t<LogicEnvironment> m_environment;
};

}  // namespace bl
