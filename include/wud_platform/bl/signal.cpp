#include "wud_platform/bl/signal.h"

#include <atomic>
#include <boost/signals2.hpp>
#include <mutex>
#include <vector>

namespace bl {
namespace {

// Calls the handlers until one ends the firing.
struct UntilOneEnds {
  using result_type = void;

  template <class Iterator>
  void operator()(Iterator handler, Iterator end) const {
    while (handler != end && !*handler) ++handler;
  }
};

std::size_t ThisThread() {
  static std::atomic<std::size_t> threads{0};
  thread_local const std::size_t number = threads++;
  return number;
}

}  // namespace

// Firing a signal of the library locks the signal, and each of its connections as well.
struct HandlerList::Impl {
  explicit Impl(std::size_t threads) : copies(threads) {}

  using Copy = boost::signals2::signal<bool(void*), UntilOneEnds>;
  const Copy& OfThisThread() const { return copies[ThisThread() % copies.size()]; }

  std::vector<Copy> copies;
  std::mutex connecting;  // keeps the handlers in the same order everywhere
};

struct Connection::Parts {
  std::vector<boost::signals2::connection> connections;
};

HandlerList::HandlerList(std::size_t threads) : m_impl(std::make_unique<Impl>(threads)) {}
HandlerList::~HandlerList() = default;

Connection HandlerList::Connect(Handler handler, const std::weak_ptr<void>* tracked) {
  // The copies call one handler, which may have a state of its own. The library could hold the
  // tracked object, too, but needs memory for that: who hears nothing of an event at the one moment
  // without any may wait for ever.
  const auto shared = std::make_shared<const Handler>(std::move(handler));
  const Impl::Copy::extended_slot_type slot(
      [shared, isTracked = tracked != nullptr, object = tracked ? *tracked : std::weak_ptr<void>()](
          const boost::signals2::connection& connection, void* firing) {
        const auto held = object.lock();
        if (held || !isTracked) return (*shared)(firing);
        connection.disconnect();
        return false;
      });
  const auto parts = std::make_shared<Connection::Parts>();
  parts->connections.reserve(m_impl->copies.size());
  std::scoped_lock lock(m_impl->connecting);
  for (Impl::Copy& copy : m_impl->copies) parts->connections.push_back(copy.connect_extended(slot));
  Connection connection;
  connection.m_parts = parts;
  return connection;
}

void HandlerList::Fire(void* firing) const { m_impl->OfThisThread()(firing); }
bool HandlerList::IsEmpty() const { return m_impl->OfThisThread().empty(); }

void Connection::disconnect() const {
  if (!m_parts) return;
  for (const auto& connection : m_parts->connections) connection.disconnect();
}
bool Connection::connected() const { return m_parts && m_parts->connections.front().connected(); }

}  // namespace bl
