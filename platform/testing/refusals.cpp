#include "platform/testing/refusals.h"

#include <cstddef>
#include <cstring>
#include <stdexcept>
#include <typeinfo>

#include "platform/qon/root_locator.h"
#include "platform/qon/thread_pool.h"
#include "platform/tessel/task_names.h"
#include "platform/testing/product_host.h"

// A call of slot n comes to the n-th of these small functions. All of them ask where it is to go,
// and jump there with the arguments as they came. They have no frame of their own by then: what is
// thrown there reaches the caller as if he had called it himself.
asm(R"(
  .pushsection .text
  .p2align 4
refusals_thunks:
  .set slot, 0
  .rept 128
  .p2align 4
  movl $slot, %r11d
  jmp refusals_pass_on
  .set slot, slot + 1
  .endr

refusals_pass_on:
  .cfi_startproc
  pushq %rdi
  pushq %rsi
  pushq %rdx
  pushq %rcx
  pushq %r8
  pushq %r9
  subq $136, %rsp
  .cfi_adjust_cfa_offset 184
  movups %xmm0, (%rsp)
  movups %xmm1, 16(%rsp)
  movups %xmm2, 32(%rsp)
  movups %xmm3, 48(%rsp)
  movups %xmm4, 64(%rsp)
  movups %xmm5, 80(%rsp)
  movups %xmm6, 96(%rsp)
  movups %xmm7, 112(%rsp)
  movl %r11d, %esi
  call refusals_choose
  movq %rax, %r11
  movq %rdx, 176(%rsp)
  movups (%rsp), %xmm0
  movups 16(%rsp), %xmm1
  movups 32(%rsp), %xmm2
  movups 48(%rsp), %xmm3
  movups 64(%rsp), %xmm4
  movups 80(%rsp), %xmm5
  movups 96(%rsp), %xmm6
  movups 112(%rsp), %xmm7
  addq $136, %rsp
  popq %r9
  popq %r8
  popq %rcx
  popq %rdx
  popq %rsi
  popq %rdi
  .cfi_adjust_cfa_offset -184
  jmp *%r11
  .cfi_endproc
  .popsection
)");

namespace fake {
namespace {

constexpr std::size_t kSlots = 128;
constexpr std::size_t kThunkSize = 16;
extern "C" [[gnu::visibility("hidden")]] const char refusals_thunks[];

// What stands before the functions in a table, and is needed to ask for an object's type.
struct Table {
  std::ptrdiff_t offsetToWhole;
  const std::type_info* type;
  const void* functions[kSlots];

  static const Table& Of(const void* object) {
    const char* functions = *static_cast<const char* const*>(object);
    return *reinterpret_cast<const Table*>(functions - offsetof(Table, functions));
  }
};

// The place of an operation, as a pointer to a virtual member function holds it.
template <class Member>
std::uint32_t SlotOf(Member member) {
  std::ptrdiff_t parts[2];
  static_assert(sizeof parts == sizeof member);
  std::memcpy(parts, &member, sizeof parts);
  return static_cast<std::uint32_t>((parts[0] - 1) / sizeof(void*));
}

qon::result_t Refuse() { return qon::eNotReady; }
qon::result_t Throw() { throw std::runtime_error("The host's service fails"); }

bool IsOfOlderFramework(qon::InterfaceId id) {
  return id == Refusals::kTaskManager || id == Refusals::kScheduler;
}

// References, and what answers no result.
bool AlwaysSucceeds(Refusals::Operation operation) {
  if (operation.service == qon::IAllocator::iid || operation.service == qon::ITracer::iid) {
    return true;
  }
  static const std::uint32_t kService = SlotOf(&tessel::Object::GetBlService);
  static const std::uint32_t kInit = SlotOf(&tessel::Object::Init);
  static const std::uint32_t kCount = SlotOf(&qon::IFrameworkThreadPool::GetPending);
  if (operation.service == qon::IFrameworkThreadPool::iid && operation.slot == kCount) return true;
  if (!IsOfOlderFramework(operation.service)) return operation.slot <= 2;
  return operation.slot < kInit || operation.slot == kService;
}

}  // namespace

// What the module gets in place of an object.
struct Refusals::StandIn {
  struct Destination {
    const void* function;
    void* object;
  };
  // Called by the thunks.
  [[gnu::visibility("hidden")]] static Destination Choose(StandIn* called,
                                                          std::uint32_t slot) noexcept
      asm("refusals_choose");

  qon::IServiceLocator& Locator() { return *static_cast<qon::IServiceLocator*>(object); }

  // In place of operations whose answer is replaced, too.
  static qon::result_t QueryInterface(StandIn* self, qon::InterfaceId id, void** out) {
    const qon::result_t result = static_cast<qon::IObject*>(self->object)->QueryInterface(id, out);
    if (qon::QON_SUCCEEDED(result)) *out = self->owner->Replace(*out, id);
    return result;
  }
  static qon::result_t GetService(StandIn* self, qon::InterfaceId id, qon::ClassId clsid,
                                  void** out) {
    auto& root = static_cast<RootLocator&>(self->Locator());
    // The module's own services are none of the host's.
    if (!root.HasOwnService(id, clsid)) return root.GetService(id, clsid, out);
    const bool isAlwaysThere = id == qon::IAllocator::iid || id == qon::ITracer::iid;
    if (!isAlwaysThere && self->owner->Count({id, kFind})) return qon::eNoInterface;
    const qon::result_t result = root.GetService(id, clsid, out);
    if (qon::QON_SUCCEEDED(result)) *out = self->owner->Replace(*out, id);
    return result;
  }

  static qon::result_t CreatePool(StandIn* self, const qon::ThreadPoolOptions& options,
                                  const char* name, qon::IFrameworkThreadPool** out) {
    const qon::result_t result =
        static_cast<qon::IThreadPoolFactory*>(self->object)->Create(options, name, out);
    if (qon::QON_SUCCEEDED(result)) {
      *out = reinterpret_cast<qon::IFrameworkThreadPool*>(
          self->owner->Replace(*out, qon::IFrameworkThreadPool::iid));
    }
    return result;
  }

  const void* functions;  // every object begins with the address of its table
  void* object;
  Refusals* owner;
  qon::InterfaceId id;
  Table table;
};

Refusals::StandIn::Destination Refusals::StandIn::Choose(StandIn* called,
                                                         std::uint32_t slot) noexcept {
  if (const void* own = called->owner->ChooseOwnFunction(*called, slot)) return {own, called};
  return {Table::Of(called->object).functions[slot], called->object};
}

Refusals::Refusals() = default;
Refusals::~Refusals() = default;

void Refusals::StandBefore(ProductHost& host) {
  host.tessel.SetLocator(
      reinterpret_cast<qon::IServiceLocator*>(Replace(host.Locator(), qon::IServiceLocator::iid)));
  tessel::Object* scheduler = nullptr;
  host.tasks.GetService(nullptr, tessel::task_service::kScheduler, &scheduler);
  host.tasks.AddService(tessel::task_service::kScheduler,
                        reinterpret_cast<tessel::Object*>(Replace(scheduler, kScheduler)));
  host.taskManager = reinterpret_cast<tessel::ITaskManager*>(
      Replace(static_cast<tessel::ITaskManager*>(&host.tasks), kTaskManager));
}

Refusals::StandIn* Refusals::Replace(void* object, qon::InterfaceId id) {
  std::scoped_lock lock(m_lock);
  auto& standIn = m_standIns[{object, id}];
  if (!standIn) {
    standIn.reset(new StandIn{.object = object, .owner = this, .id = id});
    standIn->functions = standIn->table.functions;
    for (std::size_t slot = 0; slot < kSlots; ++slot) {
      standIn->table.functions[slot] = refusals_thunks + slot * kThunkSize;
    }
  }
  // Another object may have come to the same place.
  standIn->table.offsetToWhole = Table::Of(object).offsetToWhole;
  standIn->table.type = Table::Of(object).type;
  return standIn.get();
}

const void* Refusals::ChooseOwnFunction(const StandIn& called, std::uint32_t slot) {
  static const std::uint32_t kQueryInterface = SlotOf(&qon::IObject::QueryInterface);
  static const std::uint32_t kGetService = SlotOf(&qon::IServiceLocator::GetService);
  static const std::uint32_t kCreatePool = SlotOf(&qon::IThreadPoolFactory::Create);
  if (!IsOfOlderFramework(called.id) && slot == kQueryInterface) {
    return reinterpret_cast<const void*>(&StandIn::QueryInterface);
  }
  if (called.id == qon::IServiceLocator::iid && slot == kGetService) {
    return reinterpret_cast<const void*>(&StandIn::GetService);
  }
  const Operation operation{called.id, slot};
  if (AlwaysSucceeds(operation)) return nullptr;
  const void* const failure = Count(operation);
  const bool makesPool = called.id == qon::IThreadPoolFactory::iid && slot == kCreatePool;
  return makesPool && !failure ? reinterpret_cast<const void*>(&StandIn::CreatePool) : failure;
}

// Answers what is to be called when the operation fails.
const void* Refusals::Count(Operation operation) {
  std::scoped_lock lock(m_lock);
  ++m_calls[operation];
  const bool isBroken = operation.slot != kFind && m_broken.contains(operation.service);
  const bool isTurn = m_callsToFailure != 0 && operation == m_failing && --m_callsToFailure == 0;
  if (!isBroken && !isTurn) return nullptr;
  return reinterpret_cast<const void*>(m_failure == Failure::kException ? &Throw : &Refuse);
}

void Refusals::FailOnce(Operation operation, int call, Failure failure) {
  std::scoped_lock lock(m_lock);
  m_failing = operation;
  m_callsToFailure = call;
  m_failure = failure;
}

void Refusals::FailAlways(std::set<qon::InterfaceId> services, Failure failure) {
  std::scoped_lock lock(m_lock);
  m_failure = failure;
  m_broken = std::move(services);
}

std::map<Refusals::Operation, int> Refusals::TakeCalls() {
  std::scoped_lock lock(m_lock);
  return std::exchange(m_calls, {});
}

}  // namespace fake
