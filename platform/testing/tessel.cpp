/*
 * Plays the host that a plug-in is loaded into. Attach hands the plug-in the root object, through
 * which it registers classes and receivers, finds functions by number and sends messages. Messages
 * are copied into a log before the bus delivers them, so tests can look at them later. The tables
 * and the log have a lock each, and neither is held while creators or receivers run. Functions
 * without a host argument reach the current host through one process-wide locator.
 */
#include "platform/testing/tessel.h"

#include <unistd.h>

#include <map>
#include <mutex>
#include <shared_mutex>

#include "platform/qon/thread_pool.h"
#include "platform/qon/tracer.h"
#include "platform/tessel/detected_object.h"
#include "platform/tessel/impersonation.h"
#include "platform/tessel/io.h"
#include "platform/tessel/message_bus.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/registry.h"
#include "platform/tessel/trace.h"
#include "platform/testing/report_database.h"
#include "platform/windows/machine_state.h"

namespace fake {
namespace {

using tessel::result_t;

// The functions that plug-ins export have no argument for the host that they belong to.
std::atomic<qon::IServiceLocator*> g_locator{nullptr};

// Without a host or a tracer, or when the tracer refuses the first request for memory, the line is
// dropped and the call still succeeds. The text is formatted only once the tracer has agreed to
// take it.
result_t WriteTrace(tessel::Object*, std::uint32_t level, const char* format, va_list arguments) {
  qon::IServiceLocator* locator = g_locator;
  qon::objptr_t<qon::ITracer> tracer;
  if (!locator || locator->GetService(qon::ITracer::iid, 0, tracer.RefVoid()) < 0) return 0;
  char* buffer = nullptr;
  constexpr std::uint32_t kSize = 512;
  if (tracer->GetRecordMemory(level, &buffer, kSize) != 0) return 0;
  const std::string line = tessel::FormatTrace(format, arguments);
  const auto length = static_cast<std::uint32_t>(line.size());
  // A line of 512 bytes still fits the first buffer; one of 600 asks for a buffer of 600. No
  // terminating zero is copied, as the length goes along with the commit.
  if (length > kSize && tracer->GetRecordMemory(qon::ITracer::kGrowLevel, &buffer, length) != 0) {
    return qon::eOutOfMemory;
  }
  std::memcpy(buffer, line.data(), length);
  tracer->Commit(buffer, length);
  return 0;
}

// Names that nobody has used before are known at once.
result_t RegisterProperty(const char* name, std::uint32_t type, tessel::PropertyId* id) {
  *id = type | (std::hash<std::string_view>()(name) & 0xFFFF);
  // The id comes from the name and type alone, so no table is needed and a repeated registration
  // gives the same id. Type 0x20900000 and a hash ending in 0x1234 give 0x20901234.
  return 0;
}

// The cast turns away null and objects of other types. These, and a user interface without a
// process, give eNotFound and leave the output alone.
result_t GetUserInterfaceProcess(tessel::Object* object, std::uint32_t* processId) {
  const auto* userInterface = dynamic_cast<UserInterface*>(object);
  if (!userInterface || userInterface->processId == 0) return qon::eNotFound;
  *processId = userInterface->processId;
  return 0;
}

// A message points into its sender's memory, which may be gone when the log is read, so the data
// behind the pointer is copied. Null pointers, object pointers and kinds not handled here are kept
// as an empty value.
qon::variant_t CopyData(const tessel::MessageBuffer& buffer) {
  return std::visit(
      []<class T>(const T& data) -> qon::variant_t {
        if constexpr (std::is_same_v<T, qon::RecordRef>) {
          return data.Copy();
        } else if constexpr (std::is_same_v<T, std::span<std::uint8_t>>) {
          return qon::Blob(data.begin(), data.end());
        } else if constexpr (std::is_pointer_v<T> && !std::is_same_v<T, tessel::Object*>) {
          return data ? qon::variant_t(*data) : qon::variant_t();
        } else {
          return {};
        }
      },
      buffer);
}

// Expands the texts that the module sends for it.
class TextExpander final : public tessel::IMessageReceiver {
 public:
  result_t OnMessage(const tessel::Message& message) override {
    std::u16string* const* text = std::get_if<std::u16string*>(&message.buffer);
    qon::IServiceLocator* const locator = g_locator;
    if (!text || message.messageId != tessel::kExpandText || !locator) return 0;
    qon::objptr_t<qon::IEnvironment> environment;
    if (locator->GetService(qon::IEnvironment::iid, 0, environment.RefVoid()) < 0) return 0;
    std::u16string expanded;
    // The sender's own string is changed in place. If the expansion fails, it keeps the text as
    // sent.
    if (environment->Expand(**text, expanded) >= 0) **text = std::move(expanded);
    return 0;
  }
};

// Remembers properties by their ids: all that the host's own objects need.
template <class Interface>
class PropertyObjectAs : public Interface {
 public:
  result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override {
    using tessel::PropertyAccess;
    // An id not seen before gets an empty value here, so reading a property that was never set
    // writes zero bytes instead of failing.
    std::vector<char>& value = m_values[id];
    if (access.mode == PropertyAccess::kNothing) return 0;
    // Modes other than kNothing and kGet store. A null cursor is refused before the old value is
    // touched.
    if (access.mode != PropertyAccess::kGet) {
      if (!access.cursor) return qon::eInvalidArgument;
      value.assign(access.cursor, access.cursor + access.size);
      return 0;
    }
    return tessel::WriteProperty(access, value.data(), value.size());
  }

 protected:
  // Raw bytes without a type: whoever reads a value must know its layout.
  std::map<tessel::PropertyId, std::vector<char>> m_values;
};
using PropertyObject = PropertyObjectAs<tessel::Object>;

// Answers the name that stands for a number, and lets threads act for users.
class NameObject final : public PropertyObjectAs<tessel::IImpersonation> {
 public:
  using Names = std::map<std::uint32_t, std::u16string>;
  explicit NameObject(const Names& names) : m_names(names) {}

  // The properties must be set before this call. A console user flag other than zero makes the
  // thread act for that user, and no name is looked up then. A number without a name is no error;
  // the name property simply stays unset.
  result_t Init() override {
    if (Number(kConsoleUser) != 0) return ImpersonateConsoleUser();
    const auto found = m_names.find(Number(0x30402000));
    if (found == m_names.end()) return 0;
    const auto* name = reinterpret_cast<const char*>(found->second.c_str());
    // Stored as UTF-16 with its terminating zero: a name of 5 characters takes 12 bytes.
    m_values[0x20900041].assign(name, name + 2 * found->second.size() + 2);
    return 0;
  }

  // Takes every password for the right one.
  result_t Impersonate(const std::u16string& user, const std::u16string&) override {
    const windows::LockedMachine machine;
    for (const auto& [sid, account] : machine->accounts) {
      if (account.name == user) return ImpersonateUser(sid);
    }
    return qon::eNotFound;
  }

 private:
  // Copies at most four bytes over a zero, so a property that was never set reads as 0 and a
  // longer value is cut.
  std::uint32_t Number(tessel::PropertyId id) {
    const std::vector<char>& value = m_values[id];
    std::uint32_t number = 0;
    std::copy_n(value.begin(), std::min(value.size(), sizeof number),
                reinterpret_cast<char*>(&number));
    return number;
  }
  static result_t ImpersonateConsoleUser() {
    const auto session = windows::FindSession(windows::WTSGetActiveConsoleSessionId());
    return session ? ImpersonateUser(session->user) : qon::eNotFound;
  }
  static result_t ImpersonateUser(const windows::Sid& user) {
    return windows::ImpersonateLoggedOnUser({user}) ? qon::sOk : qon::eAccessDenied;
  }

  const Names m_names;
};

}  // namespace

struct Tessel::Impl final : tessel::IRoot {
  using Function = std::pair<std::uint32_t, std::uint32_t>;

  explicit Impl(qon::IServiceLocator* serviceLocator) : locator(serviceLocator) {
    classes[0xFDE9] = [](std::uint32_t) { return std::make_unique<PropertyObject>(); };
    classes[tessel::IReportDatabase::kClassId] = [](std::uint32_t) {
      return std::make_unique<ReportDatabase>(ReportDatabase::Condition());
    };
    classes[tessel::TesselRegistry::kClassId] = [](std::uint32_t) {
      return std::make_unique<tessel::TesselRegistry>();
    };
    // Each object gets its own copy of the names, so a later SetName does not reach it. Taking the
    // lock here works because CreateObject has let go of it before it calls a creator.
    classes[99] = [this](std::uint32_t) {
      std::shared_lock lock(tablesLock);
      return std::make_unique<NameObject>(names);
    };
    tessel::RegisterIoClasses(*this);
    RegisterReceiver(nullptr, tessel::kTextClass, tessel::ReceiverKind::kOrdinary, &textExpander);
    remoteApi.Release = [] { return result_t{0}; };
    remoteApi.GetProcessId = &GetUserInterfaceProcess;
    remoteApi.SetName = [](std::uint32_t, std::uint32_t, std::int32_t, const char*) {
      return result_t{0};
    };
    using Word = std::uint32_t;
    // Functions are kept as untyped pointers, so whoever finds one must cast it back to its exact
    // signature.
    functions[{1, 0x5EC5256C}] = reinterpret_cast<void*>(&WriteTrace);
    functions[{1, tessel::kRegisterProperty}] = reinterpret_cast<void*>(&RegisterProperty);
    // Whether the machine forbids self-defence.
    functions[{5, 0xF4EDDDC3}] = reinterpret_cast<void*>(+[]() -> Word { return 0; });
    functions[{5, 0xBC2D1A96}] = reinterpret_cast<void*>(+[](Word id) -> Word { return id; });
    functions[{5, 0xCCF0DC5A}] = reinterpret_cast<void*>(+[]() -> Word { return getpid(); });
  }

  qon::IServiceLocator* GetServiceLocator() override { return locator; }

  // The entry is made before delivery. It thus shows the data as sent, even if a receiver changes
  // it, and messages that receivers send in turn come after it. Until the delivery returns, its
  // result reads 0.
  result_t SendMessage(const tessel::Message& message) override {
    if (!remember) return bus.Deliver(message);
    const auto sent = std::make_shared<SentMessage>(
        SentMessage{message.messageClass, message.messageId, CopyData(message.buffer), 0});
    {
      std::scoped_lock lock(messagesLock);
      messages.push_back(sent);
    }
    // Delivered without the lock, since a receiver may send messages itself. The shared pointer
    // keeps the entry alive if Forget empties the log meanwhile.
    const result_t result = bus.Deliver(message);
    std::scoped_lock lock(messagesLock);
    sent->result = result;
    return result;
  }

  result_t RegisterReceiver(tessel::Object* target, std::uint32_t messageClass,
                            tessel::ReceiverKind kind,
                            tessel::IMessageReceiver* receiver) override {
    if (!receiver) return qon::eInvalidArgument;
    bus.Add(messageClass, {target, kind, receiver, nullptr});
    return 0;
  }
  result_t UnregisterReceiver(tessel::Object* target, std::uint32_t messageClass,
                              tessel::ReceiverKind kind,
                              tessel::IMessageReceiver* receiver) override {
    return bus.Remove(messageClass, {target, kind, receiver, nullptr});
  }
  result_t RegisterObject(tessel::Object* target, std::span<const std::uint32_t> messageClasses,
                          tessel::Object* receiver) override {
    if (!receiver) return qon::eInvalidArgument;
    for (const std::uint32_t messageClass : messageClasses) {
      bus.Add(messageClass, {target, tessel::ReceiverKind::kOrdinary, nullptr, receiver});
    }
    return 0;
  }
  result_t UnregisterObject(tessel::Object* target, std::span<const std::uint32_t> messageClasses,
                            tessel::Object* receiver) override {
    // One failure does not stop the rest from being removed; the last failure is what the caller
    // gets. If only the first of three fails, the other two are still removed and its error is
    // returned.
    result_t result = 0;
    for (const std::uint32_t messageClass : messageClasses) {
      const result_t removed =
          bus.Remove(messageClass, {target, tessel::ReceiverKind::kOrdinary, nullptr, receiver});
      if (removed < 0) result = removed;
    }
    return result;
  }

  result_t RegisterClass(std::uint32_t classId, Creator creator) override {
    std::unique_lock lock(tablesLock);
    classes[classId] = std::move(creator);
    return 0;
  }
  std::unique_ptr<tessel::Object> CreateObject(std::uint32_t classId) override {
    // The creator is copied under the lock and called outside of it, because creators may use the
    // tables themselves. An unknown class gives null.
    Creator creator;
    {
      std::shared_lock lock(tablesLock);
      const auto found = classes.find(classId);
      if (found != classes.end()) creator = found->second;
    }
    return creator ? creator(classId) : nullptr;
  }

  void* FindFunction(std::uint32_t pluginId, std::uint32_t functionId) override {
    std::shared_lock lock(tablesLock);
    const auto found = functions.find({pluginId, functionId});
    return found == functions.end() ? nullptr : found->second;
  }
  const tessel::RemoteApi* GetRemoteApi() override { return &remoteApi; }

  qon::IServiceLocator* locator;
  tessel::MessageBus bus;
  TextExpander textExpander;
  tessel::RemoteApi remoteApi{};
  std::atomic<bool> remember{true};

  // Shared for lookups, exclusive for RegisterClass, SetFunction and SetName.
  std::shared_mutex tablesLock;
  std::map<std::uint32_t, Creator> classes;
  std::map<std::uint32_t, Creator> ownClasses;  // those before a plug-in came
  std::map<Function, void*> functions;
  NameObject::Names names;

  std::mutex messagesLock;
  std::vector<std::shared_ptr<SentMessage>> messages;
};

Tessel::Tessel(qon::IServiceLocator* locator, std::atomic<tessel::IRoot*>& root)
    : m_impl(std::make_unique<Impl>(locator)), m_attachedRoot(root) {
  // There is one such locator for the process, so the exported functions follow the Tessel
  // constructed last.
  g_locator = locator;
  m_attachedRoot = m_impl.get();
}

Tessel::~Tessel() {
  // Both pointers are cleared while the root still exists; it is destroyed only after this body.
  m_attachedRoot = nullptr;
  g_locator = nullptr;
}

tessel::IRoot& Tessel::Root() { return *m_impl; }
void Tessel::SetLocator(qon::IServiceLocator* locator) { m_impl->locator = locator; }

void Tessel::Attach(tessel::PluginEntry entry, void* moduleHandle) {
  const auto reason = [](tessel::PluginReason r) { return static_cast<std::uint32_t>(r); };
  std::uint32_t result = 1;
  // Saved before the entry point runs, since the plug-in may register classes from then on, and
  // Detach goes back to this copy.
  m_impl->ownClasses = m_impl->classes;
  entry(moduleHandle, reason(tessel::PluginReason::kLoaded), nullptr);
  entry(static_cast<tessel::IRoot*>(m_impl.get()), reason(tessel::PluginReason::kAttach), &result);
}

// Must be called while the plug-in's code is still loaded: its entry point runs here, and its
// creators are destroyed here.
void Tessel::Detach(tessel::PluginEntry entry) {
  entry(nullptr, static_cast<std::uint32_t>(tessel::PluginReason::kDetach), nullptr);
  // The plug-in's classes and the copies of its records need its code.
  m_impl->classes = m_impl->ownClasses;
  Forget();
}

void Tessel::Destroy(std::unique_ptr<tessel::Object> object) {
  if (!object) return;
  object->Close();
  // Close runs while the bus still works; the destructor runs within the pause. Setting the
  // pointer to null matters: a parameter outlives the locals, so the object would otherwise be
  // destroyed after the pause has ended.
  const tessel::MessageBus::Pause pause(m_impl->bus);
  object = nullptr;
}

result_t Tessel::Send(std::uint32_t messageClass, std::uint32_t messageId,
                      tessel::MessageBuffer buffer) {
  // Takes the same path as the plug-in's own messages, so these are logged too.
  return m_impl->SendMessage({messageClass, messageId, buffer});
}

// Returns copies in the order of sending, so the caller can walk through them without the lock
// while more messages arrive.
std::vector<SentMessage> Tessel::Messages() const {
  std::scoped_lock lock(m_impl->messagesLock);
  std::vector<SentMessage> messages;
  for (const auto& message : m_impl->messages) messages.push_back(*message);
  return messages;
}

std::vector<SentMessage> Tessel::Messages(std::uint32_t messageClass) const {
  std::vector<SentMessage> messages = Messages();
  std::erase_if(messages, [=](const auto& sent) { return sent.messageClass != messageClass; });
  return messages;
}

void Tessel::Forget() {
  std::scoped_lock lock(m_impl->messagesLock);
  m_impl->messages.clear();
}

// Switching this off keeps what is already logged; later messages are delivered without being
// copied.
void Tessel::Remember(bool on) { m_impl->remember = on; }

std::size_t Tessel::CountReceivers(std::uint32_t messageClass) const {
  return m_impl->bus.Count(messageClass);
}

void Tessel::SetFunction(std::uint32_t pluginId, std::uint32_t functionId, void* function) {
  std::unique_lock lock(m_impl->tablesLock);
  // Replaces a function of the same numbers, including those set up at construction. A null
  // pointer looks to FindFunction's callers like a missing function.
  m_impl->functions[{pluginId, functionId}] = function;
}

void Tessel::SetName(std::uint32_t id, std::u16string name) {
  std::unique_lock lock(m_impl->tablesLock);
  m_impl->names[id] = std::move(name);
}

}  // namespace fake
