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
  // The copies call one handler, which may have a state of its own.
  boost::signals2::slot<bool(void*)> slot(
      [shared = std::make_shared<const Handler>(std::move(handler))](void* firing) {
        return (*shared)(firing);
      });
  if (tracked) slot.track_foreign(*tracked);
  const auto parts = std::make_shared<Connection::Parts>();
  parts->connections.reserve(m_impl->copies.size());
  std::scoped_lock lock(m_impl->connecting);
  for (Impl::Copy& copy : m_impl->copies) parts->connections.push_back(copy.connect(slot));
  Connection connection;
  connection.m_parts = parts;
  return connection;
}

void HandlerList::Fire(void* firing) const {
  try {
    m_impl->OfThisThread()(firing);
  } catch (...) {
    // What handlers throw ends with them, but the library needs memory to call them.
    ManageHandlerException();
  }
}
bool HandlerList::IsEmpty() const {
  try {
    return m_impl->OfThisThread().empty();
  } catch (const std::bad_alloc&) {
    return false;  // the library needs memory to look, and this is asked on the way out, too
  }
}

void Connection::disconnect() const {
  if (!m_parts) return;
  for (const auto& connection : m_parts->connections) connection.disconnect();
}
bool Connection::connected() const { return m_parts && m_parts->connections.front().connected(); }

}  // namespace bl
