// The older framework as the module meets it: a root object that carries messages, makes objects of
// the plug-ins' classes and leads to the host's services.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "platform/qon/service_locator.h"
#include "platform/tessel/message.h"

namespace tessel {

using PropertyId = std::uint32_t;

// How the framework reads and writes an object's property through the caller's buffer.
struct PropertyAccess {
  enum Mode : std::uint32_t { kGet = 0, kTextType = 2, kNothing = 3, kSet = 4 };
  char* cursor = nullptr;  // null asks for the size alone
  std::uint32_t size = 0;
  std::uint32_t reserved = 0;
  std::uint32_t total = 0;
  std::int32_t codePage = 0;
  std::uint32_t mode = kGet;
};

struct ILegacyBlService;

// An object of a plug-in's class, as the framework drives it: created, given its properties,
// initialised, sent messages, closed, destroyed.
struct Object {
  virtual ~Object() = default;
  virtual result_t Init() { return 0; }
  virtual result_t Close() { return 0; }
  virtual result_t MsgReceive(const Message& message) { return 0; }
  virtual result_t AccessProperty(PropertyId id, PropertyAccess& access) {
    return kUnknownProperty;
  }
  // What the module's core object offers to the task manager and others; null for all other
  // objects.
  virtual ILegacyBlService* GetBlService() { return nullptr; }

  static constexpr result_t kUnknownProperty = qon::Code(0x80000188);
};

// Receives the messages of one class that reach an object. Ordinary receivers always get them.
// Deciders are asked in turn until one answers negative or 1, which is the sender's result.
struct IMessageReceiver {
  virtual result_t OnMessage(const Message& message) = 0;

 protected:
  ~IMessageReceiver() = default;
};
enum class ReceiverKind { kOrdinary, kDecider };

// Functions of the host for work across processes. What the module does not call has no name here.
struct RemoteApi {
  void* entry0;
  result_t (*Release)();
  void* entries2[13];
  result_t (*GetProcessId)(Object* userInterface, std::uint32_t* processId);
  void* entries16[6];
  result_t (*SetName)(std::uint32_t id, std::uint32_t kind, std::int32_t scope, const char* name);
  void* entries23[20];
};
static_assert(sizeof(RemoteApi) == 43 * sizeof(void*));

struct IRoot {
  // The host's root service locator.
  virtual qon::IServiceLocator* GetServiceLocator() = 0;

  // Delivers in the calling thread, to the receivers on the root and on the message source alike.
  // The answer is the deciders' or, without one, that of the object that receives for the module.
  virtual result_t SendMessage(const Message& message) = 0;
  // Receivers stand on the root (null target) or on another object.
  virtual result_t RegisterReceiver(Object* target, std::uint32_t messageClass, ReceiverKind kind,
                                    IMessageReceiver* receiver) = 0;
  virtual result_t UnregisterReceiver(Object* target, std::uint32_t messageClass, ReceiverKind kind,
                                      IMessageReceiver* receiver) = 0;

  // An object may itself receive classes of messages: its MsgReceive gets each of them once, and
  // the answer is the sender's when no decider gave one.
  virtual result_t RegisterObject(Object* target, std::span<const std::uint32_t> messageClasses,
                                  Object* receiver) = 0;
  virtual result_t UnregisterObject(Object* target, std::span<const std::uint32_t> messageClasses,
                                    Object* receiver) = 0;

  using Creator = std::function<std::unique_ptr<Object>(std::uint32_t classId)>;
  virtual result_t RegisterClass(std::uint32_t classId, Creator creator) = 0;
  // The object is not initialised yet: the caller sets its properties first.
  virtual std::unique_ptr<Object> CreateObject(std::uint32_t classId) = 0;

  // Functions that other plug-ins export; null when there is none.
  virtual void* FindFunction(std::uint32_t pluginId, std::uint32_t functionId) = 0;
  // The table that is exported as "cpnTESSEL_REMOTE_API".
  virtual const RemoteApi* GetRemoteApi() = 0;

 protected:
  ~IRoot() = default;
};

// The entry by which the framework drives a plug-in's module. Every reason is answered with 1.
enum class PluginReason : std::uint32_t {
  kLoaded = 1,    // first = module handle
  kAttach = 100,  // first = root object; 0 is stored through the third argument
  kDetach = 101,
};
using PluginEntry = int (*)(void* first, std::uint32_t reason, void* third);

// The trace function that the framework exports as (1, 0x5EC5256C).
using TraceFunction = result_t (*)(Object* object, std::uint32_t level, const char* format,
                                   va_list arguments);

}  // namespace tessel

// The framework's root object: each binary that the framework attaches keeps its own pointer, from
// the plug-in entry's "attach" to its "detach".
inline std::atomic<tessel::IRoot*> g_root{nullptr};

namespace ts_qon {

// The host's root service locator; null while the module is not attached.
inline qon::IServiceLocator* GetSL() {
  tessel::IRoot* root = g_root;
  return root ? root->GetServiceLocator() : nullptr;
}

}  // namespace ts_qon
