#include "wud_platform/bl/logic_factory.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <stdexcept>

#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "qon/number_text.h"
#include "qon/sync.h"
#include "qon/trace.h"
#include "wud_platform/bl/configuration_helpers.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

std::string ShortHex(std::uint32_t id) {
  char text[12];
  std::snprintf(text, sizeof text, "0x%x", id);
  return text;
}

// A slot that is read without a lock and owns one reference.
class InstanceSlot {
 public:
  ~InstanceSlot() { Take(); }
  LogicFactory::Instance Get() const { return m_object.load(); }
  bool IsSet() const { return m_object != nullptr; }
  LogicFactory::Instance Exchange(LogicFactory::Instance instance) {
    return LogicFactory::Instance::Adopt(m_object.exchange(instance.Detach()));
  }
  LogicFactory::Instance Take() { return Exchange(nullptr); }

 private:
  std::atomic<qon::IObject*> m_object{nullptr};
};

// Much of what a component needs from the host it asks for at its creation, and what the host
// refuses once must not cost the product a component. Those that it creates on the way are tried
// again with it, not each for itself.
LogicFactory::Instance TryToCreate(const std::function<LogicFactory::Instance()>& create) {
  thread_local bool isCreating = false;
  if (isCreating) return create();
  const std::unique_ptr<bool, void (*)(bool*)> entered(&(isCreating = true),
                                                       [](bool* entered) { *entered = false; });
  for (int triesLeft = 2;; --triesLeft) {
    try {
      return create();
    } catch (...) {
      if (triesLeft == 0) throw;
    }
  }
}

}  // namespace

void detail::ThrowLogicNotAvailable(std::uint32_t id) {
  std::u16string message = u"Logic not available: ";
  qon::AppendNumber(message, id);
  throw qon::CheckResultFailedException("include\\wud_platform/bl/configuration_helpers", 17,
                                        qon::eUnexpected, message);
}

struct LogicFactory::Registration {
  ClassId clsid = 0;
  Creator creator;
  bool createAtStart = false;
  const char* name = "";
  bool isService = false;
  bool isPublished = false;  // shown to others, or a service
  InstanceSlot created;
  InstanceSlot published;
};

// Finds registrations by an id. The table is at most a quarter full, so that nearly every search
// ends at the first place it looks at.
class LogicFactory::IdMap {
 public:
  explicit IdMap(std::size_t count) : m_shift(32 - std::bit_width(4 * count + 1)) {
    m_slots.resize(std::size_t{1} << (32 - m_shift));
  }

  // An id that is there already keeps its registration.
  void Add(std::uint32_t id, Registration& registration) {
    InterfaceEntry& slot = m_slots[FindSlot(id)];
    if (!slot.registration) slot = {id, &registration};
  }
  Registration* Find(std::uint32_t id) const { return m_slots[FindSlot(id)].registration; }

 private:
  std::size_t FindSlot(std::uint32_t id) const {
    std::size_t slot = (id * 0x9E3779B9u) >> m_shift;
    while (m_slots[slot].registration && m_slots[slot].id != id) {
      slot = (slot + 1) & (m_slots.size() - 1);
    }
    return slot;
  }

  int m_shift;
  std::vector<InterfaceEntry> m_slots;
};

struct LogicFactory::Index {
  IdMap inside, outside, classes;
};

LogicFactory::LogicFactory() = default;

LogicFactory::~LogicFactory() {
  ReleaseAllLogics();
  for (auto& [clsid, registration] : m_registrations) registration.published.Take();
}

LogicFactory::Registration& LogicFactory::AddRegistration(ClassId clsid, Creator creator,
                                                          bool createAtStart, const char* name) {
  if (clsid == 0) throw std::runtime_error("empty clsid");
  const auto [entry, isNew] = m_registrations.try_emplace(clsid);
  if (!isNew) {
    throw std::runtime_error("Service clsid=" + ShortHex(clsid) + " already registered");
  }
  Registration& registration = entry->second;
  registration.clsid = clsid;
  registration.creator = std::move(creator);
  registration.createAtStart = createAtStart;
  registration.name = name ? name : "";
  m_index = nullptr;
  return registration;
}

void LogicFactory::RegisterLogic(ClassId clsid, const std::vector<InterfaceId>& ids,
                                 const std::vector<InterfaceId>& locatorIds, Creator creator,
                                 bool createAtStart, const char* name) {
  std::scoped_lock lock(m_registryLock);
  Registration& registration = AddRegistration(clsid, std::move(creator), createAtStart, name);
  registration.isPublished = !locatorIds.empty();
  for (InterfaceId id : ids) m_logicInterfaces.push_back({id, &registration});
  for (InterfaceId id : locatorIds) m_locatorInterfaces.push_back({id, &registration});
}

void LogicFactory::RegisterService(ClassId clsid, const std::vector<InterfaceId>& ids,
                                   Creator creator, bool createAtStart, const char* name) {
  std::scoped_lock lock(m_registryLock);
  Registration& registration = AddRegistration(clsid, std::move(creator), createAtStart, name);
  registration.isPublished = registration.isService = true;
  for (InterfaceId id : ids) m_serviceInterfaces.push_back({id, &registration});
  if (ids.empty()) m_serviceInterfaces.push_back({0, &registration});
}

const LogicFactory::Index& LogicFactory::GetIndex() {
  if (const Index* index = m_index) return *index;
  std::scoped_lock lock(m_registryLock);
  if (const Index* index = m_index) return *index;
  auto index = std::make_unique<Index>(Index{
      .inside = IdMap(m_logicInterfaces.size() + m_serviceInterfaces.size()),
      .outside = IdMap(m_locatorInterfaces.size()),
      .classes = IdMap(m_registrations.size()),
  });
  // Newest first, and logics before services.
  const auto add = [](IdMap& map, const std::vector<InterfaceEntry>& entries) {
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
      map.Add(entry->id, *entry->registration);
    }
  };
  add(index->inside, m_logicInterfaces);
  add(index->inside, m_serviceInterfaces);
  add(index->outside, m_locatorInterfaces);
  for (auto& [clsid, registration] : m_registrations) index->classes.Add(clsid, registration);
  m_index = index.get();
  m_indexes.push_back(std::move(index));
  return *m_indexes.back();
}

LogicFactory::Registration* LogicFactory::FindRegistration(ClassId clsid) {
  return GetIndex().classes.Find(clsid);
}

LogicFactory::Instance LogicFactory::GetInterface(InterfaceId id, ClassId clsid) {
  if (clsid != 0) return GetOrCreateInstance(clsid);
  Registration* registration = GetIndex().inside.Find(id);
  if (!registration) throw std::runtime_error("unknown iid: " + ShortHex(id));
  return GetOrCreate(*registration);
}

LogicFactory::Instance LogicFactory::GetLocatorInterface(InterfaceId id, ClassId clsid) {
  if (clsid != 0) return GetOrCreateInstance(clsid);
  Registration* registration = GetIndex().outside.Find(id);
  return registration ? GetOrCreate(*registration) : nullptr;
}

bool LogicFactory::IsServiceClass(ClassId clsid) {
  const Registration* registration = FindRegistration(clsid);
  return registration && registration->isService;
}

LogicFactory::Instance LogicFactory::FindInstance(ClassId clsid) {
  Registration* registration = FindRegistration(clsid);
  return registration ? FindExisting(*registration) : nullptr;
}

LogicFactory::Instance LogicFactory::FindExisting(Registration& registration) {
  if (Instance published = registration.published.Get()) return published;
  if (m_shutDown) return nullptr;
  InFlightGate::Pass pass(m_gate);
  return pass ? registration.created.Get() : nullptr;
}

LogicFactory::Instance LogicFactory::GetOrCreateInstance(ClassId clsid) {
  if (Registration* registration = FindRegistration(clsid)) return GetOrCreate(*registration);
  if (m_shutDown || m_gate.IsStopping()) return nullptr;
  throw std::runtime_error("unknown factory for clsid=" + ShortHex(clsid));
}

LogicFactory::Instance LogicFactory::GetOrCreate(Registration& registration) {
  if (Instance existing = FindExisting(registration)) return existing;
  if (m_shutDown) return nullptr;
  InFlightGate::Pass pass(m_gate);
  if (!pass) return nullptr;
  if (!registration.isService) return TryToCreate([&] { return Create(registration); });
  Instance service;
  const qon::result_t result =
      ts_qon::GetSL() ? ts_qon::GetSL()->GetService(0, registration.clsid, service.RefVoid())
                      : qon::eUnexpected;
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::GetInterfaceException(0, "include\\qon\\rtl\\error_handling\\../objclient", 110,
                                     result);
  }
  return service;
}

LogicFactory::Instance LogicFactory::CreateLogic(ClassId clsid) {
  Registration* registration = FindRegistration(clsid);
  if (!registration) throw std::runtime_error("unknown factory for clsid=" + ShortHex(clsid));
  return TryToCreate([&] { return Create(*registration); });
}

LogicFactory::Instance LogicFactory::Create(Registration& registration) {
  {
    std::unique_lock lock(m_creationLock);
    if (!EnterCreation(registration, lock)) return registration.created.Get();
  }
  QON_TRACE(ModuleTracer(), 700) << "bl\tCreating logic " << registration.name << " (clsid "
                                 << qon::Hex(registration.clsid) << ")";
  Instance instance;
  try {
    instance = registration.creator(*this);
  } catch (...) {
    const std::string failure = "bl\tFailed to create logic " + std::string(registration.name) +
                                " (clsid " + ShortHex(registration.clsid) + "): ";
    qon::ManageException(ModuleTracer().Get(), failure.c_str());
    LeaveCreation(registration, nullptr);
    throw;
  }
  LeaveCreation(registration, instance);
  QON_TRACE(ModuleTracer(), 700) << "bl\tCreated logic " << registration.name;
  return instance;
}

// A class that this thread is creating already is a loop. One that another thread creates is waited
// for, unless that thread waits, directly or through others, for a class of this one.
bool LogicFactory::EnterCreation(Registration& registration, std::unique_lock<std::mutex>& lock) {
  const std::thread::id self = std::this_thread::get_id();
  for (;;) {
    if (registration.created.IsSet()) return false;
    const auto creation = std::find_if(m_chain.begin(), m_chain.end(), [&](const Creation& c) {
      return c.clsid == registration.clsid;
    });
    if (creation == m_chain.end()) break;
    if (creation->thread == self || WaitsForThisThread(creation->thread)) {
      throw std::runtime_error(DescribeLoop(self, registration.clsid));
    }
    m_waiting[self] = registration.clsid;
    m_creationEnded.wait(lock);
    m_waiting.erase(self);
  }
  m_chain.push_back({registration.clsid, self});
  return true;
}

bool LogicFactory::WaitsForThisThread(std::thread::id thread) const {
  for (auto waiting = m_waiting.find(thread); waiting != m_waiting.end();
       waiting = m_waiting.find(thread)) {
    const auto creation = std::find_if(m_chain.begin(), m_chain.end(), [&](const Creation& c) {
      return c.clsid == waiting->second;
    });
    // It has been created meanwhile; the thread has not woken up yet.
    if (creation == m_chain.end()) return false;
    thread = creation->thread;
    if (thread == std::this_thread::get_id()) return true;
  }
  return false;
}

std::string LogicFactory::DescribeLoop(std::thread::id thread, ClassId clsid) const {
  std::string text = "Loop detected: ";
  for (const Creation& creation : m_chain) {
    // Classes that unrelated threads create are not part of the loop.
    if (creation.thread == thread || WaitsForThisThread(creation.thread)) {
      text += ShortHex(creation.clsid) + " -> ";
    }
  }
  return text + ShortHex(clsid);
}

void LogicFactory::LeaveCreation(Registration& registration, Instance instance) {
  {
    std::scoped_lock lock(m_creationLock);
    std::erase_if(m_chain, [&](const Creation& c) { return c.clsid == registration.clsid; });
    if (instance) {
      registration.created.Exchange(instance);
      m_creationOrder.push_back(&registration);
    }
  }
  // A component that failed may have published itself before.
  if (!instance || registration.isPublished) PublishInstance(registration.clsid, instance);
  m_creationEnded.notify_all();
}

void LogicFactory::PublishInstance(ClassId clsid, Instance instance) {
  Registration* registration = FindRegistration(clsid);
  if (!registration) throw std::runtime_error("unknown factory for clsid=" + ShortHex(clsid));
  Instance former = registration->published.Exchange(std::move(instance));
  if (!former) return;
  // Somebody may be reading the former instance without a reference of his own yet.
  std::scoped_lock lock(m_creationLock);
  m_replaced.push_back(std::move(former));
}

void LogicFactory::CreateStartupLogics() {
  std::vector<Registration*> toCreate;
  {
    std::scoped_lock lock(m_registryLock);
    for (auto& [clsid, registration] : m_registrations) {
      if (registration.createAtStart) toCreate.push_back(&registration);
    }
  }
  for (Registration* registration : toCreate) GetOrCreate(*registration);
}

void LogicFactory::ReleaseAllLogics() {
  m_shutDown = true;
  m_gate.StopAndDrain();
  auto order = qon::TakeUnder(m_creationLock, m_creationOrder);
  for (auto last = order.rbegin(); last != order.rend(); ++last) {
    QON_TRACE(ModuleTracer(), 700)
        << "bl\tReleasing logic " << (*last)->name << " (clsid " << qon::Hex((*last)->clsid) << ")";
    Instance instance;
    {
      std::scoped_lock lock(m_creationLock);
      instance = (*last)->created.Take();
    }
    // Released here, outside the lock: the component may look for others while it ends.
  }
}

}  // namespace bl
