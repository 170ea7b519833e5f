// A core that runs in a test, for components that need more of it than events and messages: the
// product's shared data, the thread pool and other components, the task manager, the state of the
// life cycle.
//
//   TestCore core;
//   core.lifeCycle->isStopping = true;
//   const auto component = MakeLogic<DelayedStart>(core.Environment(), …);
//   core.tasks.Start();  // the messages about tasks reach the signals, too
//
// Stand-ins for other components are beside this file (fake_*.h: the scheduler, balloons,
// notifications, bases): hand them to the component that is tested, or let the core find them with
// Provide. Those for services of the host, each with a header of its own, are in platform/testing/.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "platform/tessel/legacy_bl_service.h"
#include "platform/testing/host.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

// Answers for the life cycle as the test sets them.
struct TestLifeCycle final : qon::Object<IBlImpl> {
  qon::result_t ObjectInitDone() override { return qon::sOk; }
  qon::result_t MsgReceive(const tessel::Message&) override { return qon::sOk; }
  qon::result_t Deinit() override { return qon::sOk; }
  tessel::ILegacyBlService& LegacyService() override { return m_legacyService; }

  bool IsStopping() override { return isStopping; }
  bool IsSelfDefenceAvailable() override { return isSelfDefenceAvailable; }
  bool IsInstallMode() override { return isInstallMode; }
  StartKind GetStartKind() override { return startKind; }
  bool IsStartAfterReboot() override { return startKind == StartKind::kAfterReboot; }
  qon::result_t OnStartupDelayedEvent() override { return ++delayedStarts, qon::sOk; }
  // Components ask this before they start a task themselves.
  qon::result_t OnTaskStart(Profile, qon::RecordRef) override { return taskAdmission; }
  qon::result_t CancelTasksStartedBeforeStartup(Profile, qon::RecordRef) override {
    return taskAdmission;
  }

  std::atomic<bool> isStopping{false};
  std::atomic<bool> isSelfDefenceAvailable{true};
  std::atomic<bool> isInstallMode{false};
  std::atomic<StartKind> startKind{StartKind::kOrdinary};
  std::atomic<int> delayedStarts{0};
  std::atomic<qon::result_t> taskAdmission{qon::sOk};

 private:
  struct : tessel::ILegacyBlService {
  } m_legacyService;
};

// A core of a test's own components and life cycle.
class ToyCore final : public BlCore {
 public:
  using RegisterLogicsFunction = std::function<void(LogicFactory&)>;

  ToyCore(RegisterLogicsFunction registerLogics, qon::objptr_t<IBlImpl> lifeCycle)
      : m_registerLogics(std::move(registerLogics)), m_lifeCycle(std::move(lifeCycle)) {}

 private:
  std::shared_ptr<ProductSyncData> CreateProductStates() override;
  void RegisterLogics(LogicFactory& factory) override { m_registerLogics(factory); }
  qon::objptr_t<IBlImpl> CreateBlImpl(LogicEnvironment&) override { return m_lifeCycle; }

  const RegisterLogicsFunction m_registerLogics;
  const qon::objptr_t<IBlImpl> m_lifeCycle;
};

void RegisterThreadPool(LogicFactory& factory);

class TestCore : public fake::Host {
 public:
  explicit TestCore(ToyCore::RegisterLogicsFunction registerLogics = &RegisterThreadPool);
  ~TestCore();

  BlCore* Core() const { return m_core.get(); }
  LogicEnvironment& Environment() const { return *m_environment; }
  SignalHub& Signals() const { return m_core->Signals(); }

  // Whoever looks for the component with such an interface finds this object from now on.
  template <class I, class Object>
  qon::objptr_t<Object> Provide(qon::objptr_t<Object> component) {
    const auto give = [component](LogicFactory&) {
      return LogicFactory::Instance(static_cast<I*>(component.Get()));
    };
    m_core->GetLogicFactory()->RegisterLogic(I::iid, {I::iid}, {I::iid}, give, false);
    return component;
  }

  fake::Tessel tessel{Locator()};
  fake::TaskManager tasks{tessel, calls};
  const qon::objptr_t<TestLifeCycle> lifeCycle = qon::MakeObject<TestLifeCycle>();

 private:
  const std::unique_ptr<BlCore> m_core;
  qon::objptr_t<LogicEnvironment> m_environment;
};

}  // namespace bl
