// The product among all who may call it: tasks and questions come and go, user interfaces and
// subscribers, too, settings change, and meanwhile the product starts and stops. What is wrong then
// shows as a crash, a hang, something left behind, or a report of the sanitizers.
#include <gtest/gtest.h>

#include <barrier>
#include <shared_mutex>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/settings.h"
#include "platform/testing/threats.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/bl/interfaces/ui_sessions.h"

namespace bl {
namespace {

// Threads that all call at once, each for itself, between a Begin and an End.
class Crowd {
 public:
  static constexpr int kCalls = 100;

  explicit Crowd(std::vector<std::function<void()>> calls)
      : m_meeting(static_cast<std::ptrdiff_t>(calls.size()) + 1) {
    for (std::function<void()>& call : calls) {
      m_threads.emplace_back([this, call = std::move(call)] { Work(call); });
    }
  }
  ~Crowd() {
    m_isOver = true;
    Begin();
    for (std::thread& thread : m_threads) thread.join();
  }

  void Begin() { m_meeting.arrive_and_wait(); }
  void End() { m_meeting.arrive_and_wait(); }

 private:
  void Work(const std::function<void()>& call) {
    for (;;) {
      Begin();
      if (m_isOver) return;
      for (int i = 0; i < kCalls; ++i) call();
      End();
    }
  }

  std::barrier<> m_meeting;
  std::atomic<bool> m_isOver{false};
  std::vector<std::thread> m_threads;
};

struct SessionListener final : qon::Object<IUiSessionEvents> {
  result_t OnUiSessionStarted(const UiSessionInfo&) override { return qon::sOk; }
  result_t OnUiSessionStopped(const UiSessionInfo&) override { return qon::sOk; }
};
struct UserInterfaceServices final : qon::Object<qon::IServiceLocator> {};

class ProductThreads : public ::testing::Test {
 protected:
  ProductThreads() {
    product.tracer->SetLevel(0);
    product.tessel.Remember(false);
  }

  // The host destroys the module's objects only when it is not calling them.
  void WhileLoaded(const std::function<void()>& call) {
    std::unique_lock door(m_door);
    std::shared_lock lock(m_calls);
    door.unlock();
    if (m_isLoaded) call();
  }
  void Load() {
    ASSERT_EQ(product.Load(), qon::sOk);
    std::scoped_lock lock(m_door, m_calls);
    m_isLoaded = true;
  }
  void Unload() {
    std::scoped_lock door(m_door);
    std::scoped_lock lock(m_calls);
    m_isLoaded = false;
    product.Unload();
    product.calls->Take();
  }

  void RunTask() {
    WhileLoaded([this] {
      product.tasks.StartTask("Scan_Objects", true);
      product.tasks.Finish("Scan_Objects", tessel::kTaskFailed);
    });
  }
  void SwitchGuard() {
    WhileLoaded([this] {
      product.tasks.EnableProfile("File_Monitoring", false, false);
      product.tasks.EnableProfile("File_Monitoring", true, false);
    });
  }
  void Ask() {
    WhileLoaded([this] {
      product.tasks.AskAction(0, 5, tessel::cAskObjectAction());
      product.tasks.AskModule("Scan_Objects", tessel::kPreprocessScheduledEvent);
    });
  }
  void ChangeSettings(std::uint32_t days) {
    tessel::cProductSettings settings;
    settings.BasesOldDays = days;
    WhileLoaded([&] { product.tasks.SetProfileInfo("Product", settings); });
    product.Get<fake::Settings>().Set(u"crowd", qon::anyptr_t(settings));
  }

  // Messages need no permission: the host's bus knows who can still receive them.
  void Send(std::uint32_t messageId, tessel::MessageBuffer buffer = {}) {
    product.tessel.Send(tessel::kLifeCycleClass, messageId, buffer);
  }
  void ShowUserInterface(std::uint32_t processId) {
    fake::UserInterface userInterface(processId);
    Send(tessel::kUserInterfaceConnected, &userInterface);
    if (const auto registrar = Find<IUIServiceLocatorRegistrar>()) {
      registrar->RegisterServiceLocator(processId, qon::MakeObject<UserInterfaceServices>().Get());
    }
    Send(tessel::kUserInterfaceDisconnected, &userInterface);
  }
  // Each lets go of its listener at once, and the next one unsubscribes it.
  void Subscribe(IUiSessionEvents*& former) {
    const auto source = Find<IUiSessionEventsSubscription>();
    if (!source) return;
    const auto listener = qon::MakeObject<SessionListener>();
    source->Subscribe(listener.Get());
    source->Unsubscribe(std::exchange(former, listener.Get()));
  }
  void TellOfThreats() {
    product.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                            std::vector<product::ThreatChange>());
    product.tessel.Send(0xE7491CD3, 0x1005);      // the engine has started
    product.tessel.Send(0x2937151D, 0x484F9C0F);  // time for the delayed work
  }

  template <class I>
  qon::objptr_t<I> Find() {
    return qon::TryGetInterface<I>(product.Locator());
  }

  TestProduct product;

 private:
  std::mutex m_door;  // lets him in who waits for the others to leave
  std::shared_mutex m_calls;
  bool m_isLoaded = false;
};

TEST_F(ProductThreads, StartsAndStopsAmongItsCallers) {
  const int rounds = std::getenv("SLOW_TESTS") ? 500 : 50;
  {
    Crowd crowd({
        [this] { RunTask(); },
        [this] { SwitchGuard(); },
        [this] { Ask(); },
        [this, days = 0u]() mutable { ChangeSettings(++days); },
        [this, days = 0u]() mutable { ChangeSettings(--days); },
        [this] { ShowUserInterface(88); },
        [this] { ShowUserInterface(99); },
        [this, former = static_cast<IUiSessionEvents*>(nullptr)]() mutable { Subscribe(former); },
        [this] { TellOfThreats(); },
        [this] { Send(tessel::kStartUp); },
    });
    for (int round = 0; round < rounds; ++round) {
      crowd.Begin();
      Load();
      WhileLoaded([this] { product.tasks.Start(); });
      crowd.End();
      crowd.Begin();
      // The host may announce the stop, end the module by a message, or just close it.
      if (round % 3 == 0) Send(tessel::kPrepareToStop);
      if (round % 3 == 1) Send(tessel::kDeinitialise);
      Unload();
      crowd.End();
    }
  }
  product.WaitForTasks();
  EXPECT_EQ(qonCanUnloadModule(), qon::sOk);
}

}  // namespace
}  // namespace bl
