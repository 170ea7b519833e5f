// The older framework's side of the host: a root object with its message bus, classes and exported
// functions. It remembers every message that went over the bus.
//
//   fake::Tessel tessel(&locator);
//   tessel.Attach(pluginEntry);
//   auto core = tessel.Root().CreateObject(43);
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/root.h"
#include "qon/variant.h"

namespace fake {

// A message as it was sent: `data` is a copy of its record, text or number. `result` is the answer
// that the sender got.
struct SentMessage {
  std::uint32_t messageClass;
  std::uint32_t messageId;
  qon::variant_t data;
  qon::result_t result;

  template <class Record>
  const Record* As() const {
    const auto* record = data.GetIf<qon::anyptr_t>();
    return record ? record->As<Record>() : nullptr;
  }
};

class Tessel {
 public:
  // While it lives, the binary that made it counts as attached: its `g_root` leads here. There is
  // one at a time.
  explicit Tessel(qon::IServiceLocator* locator = nullptr) : Tessel(locator, g_root) {}
  ~Tessel();
  Tessel(const Tessel&) = delete;

  tessel::IRoot& Root();
  // What plug-ins find services by that are attached from now on.
  void SetLocator(qon::IServiceLocator* locator);

  // Calls the entry of a plug-in as the framework does when it loads and when it unloads it.
  void Attach(tessel::PluginEntry entry, void* moduleHandle = nullptr);
  void Detach(tessel::PluginEntry entry);
  // Closes an object and destroys it when no message is on its way to it any more.
  void Destroy(std::unique_ptr<tessel::Object> object);

  qon::result_t Send(std::uint32_t messageClass, std::uint32_t messageId,
                     tessel::MessageBuffer buffer = {});
  // What was sent since the last Forget.
  std::vector<SentMessage> Messages() const;
  std::vector<SentMessage> Messages(std::uint32_t messageClass) const;
  void Forget();
  // Nothing is remembered while this is off: for long runs.
  void Remember(bool on);

  // How many registrations there are for a class of messages.
  std::size_t CountReceivers(std::uint32_t messageClass) const;

  // Replaces a function that plug-ins export, or takes it away (null).
  void SetFunction(std::uint32_t pluginId, std::uint32_t functionId, void* function);
  // What the framework's name objects (class 99) answer for a number.
  void SetName(std::uint32_t id, std::u16string name);

 private:
  struct Impl;
  Tessel(qon::IServiceLocator* locator, std::atomic<tessel::IRoot*>& root);

  std::unique_ptr<Impl> m_impl;
  std::atomic<tessel::IRoot*>& m_attachedRoot;
};

// A user interface as it announces itself to the module (messages.h).
struct UserInterface : tessel::Object {
  explicit UserInterface(std::uint32_t id) : processId(id) {}
  std::uint32_t processId;  // 0: its process cannot be asked any more
};

}  // namespace fake
