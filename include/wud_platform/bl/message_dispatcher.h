// Brings the older framework's messages to the components.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "platform/tessel/message.h"
#include "platform/tessel/root.h"

namespace bl {

using qon::result_t;

// On whom a handler listens. The host tells both of every message, so that a handler that listens
// on both hears each of them twice.
enum class MessageTarget { kRoot = 0, kMessageSource = 1, kBoth = 2 };

struct ISubscriptionHolder {
  virtual ~ISubscriptionHolder() = default;
  virtual void UnsubscribeAll() = 0;
};

struct IMessageDispatcher {
  using Message = tessel::Message;
  // For deciders a negative answer or exactly 1 ends the delivery and is the sender's result. What
  // ordinary handlers answer is not looked at.
  using Handler = std::function<result_t(const Message&)>;
  using ReceiverKind = tessel::ReceiverKind;

  virtual ~IMessageDispatcher() = default;
  // The handler is skipped once `tracked` is gone; an unset pointer tracks nothing.
  virtual std::shared_ptr<ISubscriptionHolder> Subscribe(
      ReceiverKind kind, MessageTarget target, std::uint32_t messageClass, Handler handler,
      std::optional<std::weak_ptr<void>> tracked) = 0;
  // Returns when no delivery is in flight; afterwards only the host's "de-initialise" is delivered.
  virtual result_t Stop() = 0;
  // Takes everything back from the host, before the module is gone from there: components that
  // others keep hold the dispatcher and their handlers for longer.
  virtual void Withdraw() = 0;
};

std::shared_ptr<IMessageDispatcher> CreateMessageDispatcher(tessel::Object* messageSource);

}  // namespace bl
