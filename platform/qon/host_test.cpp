/*
 * Tests the host mostly as the module sees it, through interfaces asked of its locator. The first
 * group checks which source answers a lookup and how the locator lets objects go; the rest covers
 * tracing, expansion of names, pools and the timer. Timer tests either move a stopped clock by
 * hand or run by the real one. Those with real threads wait through WaitForTasks, Stop or promises
 * instead of sleeping, so their results don't hang on speed.
 */
#include "platform/testing/host.h"

#include <gmock/gmock.h>

#include <future>

#include "platform/qon/thread_pool.h"
#include "platform/testing/clock.h"
#include "qon/exception.h"
#include "qon/trace.h"

namespace fake {
namespace {

using qon::GetInterface;
using qon::objptr_t;
using qon::result_t;
using testing::ElementsAre;
using testing::HasSubstr;

// An interface that the host doesn't offer by itself, so any answer comes from a source that the
// test added. The name tells which one.
struct IShop : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x70000001;
  virtual std::string Name() { return {}; }
};

class Shop final : public qon::Object<IShop> {
 public:
  explicit Shop(std::string name) : m_name(std::move(name)) {}
  std::string Name() override { return m_name; }

 private:
  const std::string m_name;
};

// Gives "none" when no source answers, so that a missing service can be compared like any name.
std::string NameOfShop(const Host& host, qon::ClassId clsid = 0) {
  const auto shop = qon::TryGetInterface<IShop>(host.Locator(), clsid);
  return shop ? shop->Name() : "none";
}

// Ignores the class, so it answers a lookup of IShop with any class that gets as far as the
// locators. QueryInterface gives the caller a reference before the temporary one ends.
class ShopLocator final : public qon::Object<qon::IServiceLocator> {
 public:
  result_t GetService(qon::InterfaceId id, qon::ClassId, void** out) override {
    return qon::MakeObject<Shop>("located")->QueryInterface(id, out);
  }
};

class BrokenLocator final : public qon::Object<qon::IServiceLocator> {
 public:
  result_t GetService(qon::InterfaceId, qon::ClassId, void**) override {
    throw std::runtime_error("broken");
  }
};

class ShopFactory final : public qon::Object<qon::IObjectFactory> {
 public:
  result_t CreateInstance(qon::IServiceLocator*, qon::InterfaceId id, void** out) override {
    return qon::MakeObject<Shop>("module's")->QueryInterface(id, out);
  }
};

constexpr qon::ClassId kModuleClass = 0x71;

// Detach passes the reference on to the caller, who has to release it. Classes other than
// kModuleClass are refused, which makes the lookup go on to the locators.
result_t GetModuleFactory(void*, qon::ClassId clsid, qon::IObjectFactory** out) {
  if (clsid != kModuleClass) return qon::eNotSupported;
  *out = qon::MakeObject<ShopFactory>().Detach();
  return qon::sOk;
}

TEST(RootLocator, AsksItsOwnThenOthersThenTheModuleThenLocators) {
  Host host;
  EXPECT_EQ(NameOfShop(host), "none");

  const auto locator = qon::MakeObject<ShopLocator>();
  const auto locators = GetInterface<qon::IServiceLocatorRegistrar>(host.Locator());
  locators->Register(locator.Get());
  EXPECT_EQ(NameOfShop(host), "located");
  host.SetModule(GetModuleFactory);
  EXPECT_EQ(NameOfShop(host, kModuleClass), "module's");
  // The module refuses 0x72, so the registered locator gets its turn.
  EXPECT_EQ(NameOfShop(host, 0x72), "located");

  const auto services = GetInterface<qon::IServiceRegistry>(host.Locator());
  // This entry also claims IServiceRegistry. The check below shows that it can't take the place of
  // the host's own registry.
  services->Register(0x73, {IShop::iid, qon::IServiceRegistry::iid},
                     qon::MakeObject<Shop>("registered").Get());
  EXPECT_EQ(NameOfShop(host), "registered");
  EXPECT_EQ(GetInterface<qon::IServiceRegistry>(host.Locator()), services);
  host.Register(qon::MakeObject<Shop>("host's"));
  EXPECT_EQ(NameOfShop(host), "host's");

  host.Remove<IShop>();
  services->Withdraw(0x73);
  // The module is still set, but it refuses class 0, so no source is left.
  locators->Unregister(locator.Get());
  EXPECT_EQ(NameOfShop(host), "none");
}

// Calls the locator from its destructor. An entry must therefore be out of the table before its
// object is released, and the release must not happen under a lock that the lookup needs. The host
// is held by reference and has to outlive the shop.
class ClosingShop final : public qon::Object<IShop> {
 public:
  explicit ClosingShop(const Host& host) : m_host(host) {}
  ~ClosingShop() override { EXPECT_EQ(NameOfShop(m_host), "none"); }

 private:
  const Host& m_host;
};

TEST(RootLocator, AnswersObjectsThatItLetsGo) {
  Host host;
  const auto services = GetInterface<qon::IServiceRegistry>(host.Locator());
  // The temporary pointer ends here, so the locator holds the last reference and Withdraw runs the
  // destructor within its call.
  services->Register(0x73, {IShop::iid}, qon::MakeObject<ClosingShop>(host).Get());
  EXPECT_EQ(services->Withdraw(0x73), qon::sOk);
  const auto registration = GetInterface<qon::IServiceRegistration>(host.Locator());
  registration->RegisterService(IShop::iid, qon::MakeObject<ClosingShop>(host).Get());
  // A null service clears the entry and so lets the shop above go.
  EXPECT_EQ(registration->RegisterService(IShop::iid, nullptr), qon::sOk);
}

TEST(RootLocator, AnswersCodesForWhatOthersThrow) {
  Host host;
  GetInterface<qon::IServiceLocatorRegistrar>(host.Locator())
      ->Register(qon::MakeObject<BrokenLocator>().Get());
  // Starts as a pointer that isn't null, to show that a failed lookup clears it.
  void* out = &host;
  EXPECT_EQ(host.Locator()->GetService(IShop::iid, 0, &out), qon::eUnknownException);
  EXPECT_EQ(out, nullptr);
}

TEST(RootLocator, RefersToServicesWithoutKeepingThem) {
  Host host;
  const auto provider = GetInterface<qon::IWeakServiceProvider>(host.Locator());
  objptr_t<qon::IWeakService> reference;
  EXPECT_EQ(provider->CreateWeakReference(IShop::iid, 0, reference.Ref(), 0), qon::eNoInterface);
  host.Register(qon::MakeObject<ClosingShop>(host));
  ASSERT_EQ(provider->CreateWeakReference(IShop::iid, 0, reference.Ref(), 0), qon::sOk);
  objptr_t<IShop> shop;
  EXPECT_EQ(reference->Lock(shop.RefVoid()), qon::sOk);
  EXPECT_TRUE(shop);
  host.Remove<IShop>();
  // Remove drops only the host's reference. The shop ends here, with the last one.
  shop = nullptr;
  // Once the service is gone, Lock still answers sOk but gives null, so callers must check the
  // pointer and not only the code.
  EXPECT_EQ(reference->Lock(shop.RefVoid()), qon::sOk);
  EXPECT_FALSE(shop);
}

TEST(RootLocator, MakesObjectsOfRegisteredClasses) {
  Host host;
  host.RegisterClass(0x74, [] { return qon::MakeObject<Shop>("made"); });
  const auto registry = GetInterface<qon::IObjectFactoryRegistry>(host.Locator());
  objptr_t<qon::IObjectFactory> factory;
  // A class that wasn't registered has no factory; 0x75 differs from the registered 0x74 for that
  // reason.
  EXPECT_EQ(registry->GetFactory(0x75, factory.Ref()), qon::eNotFound);
  ASSERT_EQ(registry->GetFactory(0x74, factory.Ref()), qon::sOk);
  objptr_t<IShop> shop;
  ASSERT_EQ(factory->CreateInstance(host.Locator(), IShop::iid, shop.RefVoid()), qon::sOk);
  EXPECT_EQ(shop->Name(), "made");
}

TEST(Tracer, KeepsRecordsUpToItsLevel) {
  Host host;
  // Higher numbers are more detailed: with level 500 the records of 300 and 500 are kept and that
  // of 700 is dropped.
  host.tracer->SetLevel(500);
  const auto tracer = qon::CreatePrefixedTracer(host.Locator(), "Shop");
  QON_TRACE(tracer, 300) << std::string(600, 'x') << " refused";
  QON_TRACE(tracer, 700) << "open";
  // A value that traces while it is written has a record of its own.
  const auto traced = [&] {
    QON_TRACE(tracer, 500) << "inner";
    return "value";
  };
  // The outer record is finished only after traced() returns, so the inner one comes first in the
  // text.
  QON_TRACE(tracer, 500) << "outer " << traced();
  EXPECT_EQ(host.tracer->Text(), "300 Shop\t" + std::string(600, 'x') +
                                     " refused\n500 Shop\tinner\n500 Shop\touter value\n");
}

TEST(Environment, ExpandsKnownNamesOfAnyCase) {
  Host host;
  host.environment->Set(u"Data", u"C:\\Data");
  // In "100% of %Data%" the first pair of signs encloses " of ", which is unknown. Its closing
  // sign then opens %Data%, which is replaced.
  const struct {
    const char16_t* text;
    const char16_t* expanded;
  } cases[] = {
      {u"", u""},
      {u"%data%\\x", u"C:\\Data\\x"},
      {u"%Unknown%DATA%", u"%UnknownC:\\Data"},
      {u"100% of %Data%", u"100% of C:\\Data"},
      {u"%Data", u"%Data"},
  };
  const auto environment = GetInterface<qon::IEnvironment>(host.Locator());
  for (const auto& c : cases) {
    std::u16string out;
    EXPECT_EQ(environment->Expand(c.text, out), qon::sOk);
    EXPECT_EQ(out, c.expanded);
  }
}

// Serves pools and the timer alike. What the action throws passes through Run to its caller, which
// one of the tests below relies on.
class Task final : public qon::Object<qon::ITimerCallback> {
 public:
  explicit Task(std::function<void()> action) : m_action(std::move(action)) {}
  result_t Run() override {
    m_action();
    return qon::sOk;
  }

 private:
  const std::function<void()> m_action;
};

objptr_t<qon::ITask> MakeTask(std::function<void()> action) {
  return qon::MakeObject<Task>(std::move(action));
}

objptr_t<qon::IFrameworkThreadPool> CreatePool(const Host& host, std::uint32_t workers) {
  objptr_t<qon::IFrameworkThreadPool> pool;
  GetInterface<qon::IThreadPoolFactory>(host.Locator())->Create({0, workers}, nullptr, pool.Ref());
  return pool;
}

TEST(ThreadPoolThreads, OneWorkerKeepsTheOrderAndStopRunsTheRest) {
  Host host;
  const auto pool = CreatePool(host, 1);
  std::vector<int> order;
  for (int i = 0; i < 100; ++i) {
    // `i` is copied because the loop moves on before the task runs. `order` needs no lock: a
    // single worker writes it, and the test reads it only after Stop.
    pool->Submit(MakeTask([&order, i] { order.push_back(i); }).Get(), 0);
  }
  pool->Stop();
  ASSERT_EQ(order.size(), 100u);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
  // A stopped pool refuses new tasks instead of dropping them silently.
  EXPECT_EQ(pool->Submit(MakeTask([] {}).Get(), 0), qon::eInvalidState);
}

TEST(ThreadPoolThreads, WorkersRunSideBySide) {
  Host host;
  const auto pool = CreatePool(host, 4);
  std::mutex lock;
  std::condition_variable changed;
  int arrived = 0;
  // Each waits for the others, so it takes four threads to finish.
  const auto meet = MakeTask([&] {
    std::unique_lock guard(lock);
    ++arrived;
    changed.notify_all();
    changed.wait(guard, [&] { return arrived == 4; });
  });
  // The same task object is submitted four times and each submission counts, unlike RunOnce of the
  // timer, where a second call replaces the first.
  for (int i = 0; i < 4; ++i) pool->Submit(meet.Get(), 0);
  host.WaitForTasks();
  EXPECT_EQ(arrived, 4);
  EXPECT_EQ(pool->GetPending(), 0);
}

TEST(ThreadPoolThreads, TaskMayStopAndReleaseItsOwnPool) {
  Host host;
  auto pool = CreatePool(host, 2);
  qon::IFrameworkThreadPool* raw = pool.Get();
  // From here until WaitForTasks returns, `pool` belongs to the task, so this thread must not
  // touch it. The task runs on a worker of the very pool that it stops, so Stop must not wait for
  // that thread: it would wait for itself.
  raw->Submit(MakeTask([&] {
                pool->Stop();
                pool = nullptr;
              }).Get(),
              0);
  host.WaitForTasks();
  EXPECT_FALSE(pool);
}

// The worker has to survive the exception and still count the task as done, or WaitForTasks would
// not return.
TEST(ThreadPoolThreads, TracesWhatATaskThrows) {
  Host host;
  const auto pool = CreatePool(host, 1);
  pool->Submit(MakeTask([] { throw std::runtime_error("no disk"); }).Get(), 0);
  host.WaitForTasks();
  EXPECT_THAT(host.tracer->Text(), HasSubstr("300 A task failed: no disk"));
}

TEST(Timer, RunsTasksWhileTheClockIsMoved) {
  // Declared before the host, so that it is in place when the timer is made and is destroyed after
  // it.
  StoppedClock clock;
  Host host;
  const auto timer = GetInterface<qon::ITimer>(host.Locator());
  std::vector<std::string> runs;
  const auto once = MakeTask([&] { runs.push_back("once"); });
  const auto periodic = MakeTask([&] { runs.push_back("periodic"); });
  timer->RunOnce(once.Get(), 10);
  timer->RunOnce(once.Get(), 25);  // replaces the first
  timer->RunPeriodic(periodic.Get(), 10);
  clock.Advance(9);
  EXPECT_TRUE(runs.empty());
  // Moves the clock from 9 to 30. The periodic task falls due at 10, 20 and 30 and the single one
  // at 25, and they must run in that order although the clock moves in one step.
  clock.Advance(21);
  EXPECT_THAT(runs, ElementsAre("periodic", "periodic", "once", "periodic"));
  runs.clear();

  // The single task has already run, so there is nothing to cancel. The periodic one is still
  // waiting for its next turn.
  EXPECT_EQ(timer->Cancel(once.Get()), qon::sFalse);
  EXPECT_EQ(timer->Cancel(periodic.Get()), qon::sOk);
  clock.Advance(100);
  EXPECT_TRUE(runs.empty());
}

TEST(Timer, TaskMayStopItself) {
  StoppedClock clock;
  Host host;
  const auto timer = GetInterface<qon::ITimer>(host.Locator());
  int runs = 0;
  // Declared ahead of the lambda, which captures it by reference and so sees the pointer assigned
  // below. A copy would still be null.
  objptr_t<qon::ITask> task;
  task = MakeTask([&] {
    ++runs;
    // Called from within the task's own run, so Stop must not wait for that run to end. Without
    // it, ten steps of the clock with a period of 1 would give ten runs.
    timer->Stop(task.Get());
  });
  timer->RunPeriodic(task.Get(), 1);
  clock.Advance(10);
  EXPECT_EQ(runs, 1);
}

TEST(TimerThreads, StopWaitsForARunningCall) {
  Host host;
  const auto timer = GetInterface<qon::ITimer>(host.Locator());
  std::mutex lock;
  std::condition_variable started;
  bool running = false;
  std::atomic<bool> finished{false};
  const auto task = MakeTask([&] {
    {
      std::scoped_lock guard(lock);
      running = true;
    }
    started.notify_all();
    std::this_thread::yield();
    finished = true;
  });
  timer->RunOnce(task.Get(), 0);  // by the real clock
  {
    std::unique_lock guard(lock);
    // Makes sure that the call has begun. Otherwise Stop could cancel it before its start, and
    // `finished` would rightly stay false.
    started.wait(guard, [&] { return running; });
  }
  timer->Stop(task.Get());
  EXPECT_TRUE(finished);
}

// The task keeps the timer alive and waits until the host is gone, so the end of the host must not
// wait for the task, or both would hang.
TEST(TimerThreads, TaskMayHoldTheLastReferenceOfItsTimer) {
  std::promise<void> hostEnded;
  std::future<void> taskEnded;
  {
    Host host;
    const auto timer = GetInterface<qon::ITimer>(host.Locator());
    // No one sets this promise. When its last owner, the task's lambda, is destroyed, the future
    // becomes ready with a broken promise, and wait() returns without throwing.
    const auto end = std::make_shared<std::promise<void>>();
    taskEnded = end->get_future();
    timer->RunOnce(MakeTask([&, end, timer] { hostEnded.get_future().wait(); }).Get(), 0);
  }
  hostEnded.set_value();
  // Keeps `hostEnded`, which the task uses by reference, alive until the task is gone.
  taskEnded.wait();
}

}  // namespace
}  // namespace fake
