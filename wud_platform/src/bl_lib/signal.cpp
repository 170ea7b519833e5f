/*
 * Wraps a Boost signal so that its type stays out of the header. HandlerList connects and fires
 * handlers, and Connection holds the link to one of them.
 */
#include "wud_platform/bl/signal.h"

#include <boost/signals2.hpp>

namespace bl {
namespace {

// Calls the handlers until one ends the firing.
struct UntilOneEnds {
  using result_type = void;

  // Dereferencing the iterator is what calls a handler. One that returns true stops the loop, and
  // those behind it are not called.
  template <class Iterator>
  void operator()(Iterator handler, Iterator end) const {
    while (handler != end && !*handler) ++handler;
  }
};

}  // namespace

struct HandlerList::Impl {
  boost::signals2::signal<bool(void*), UntilOneEnds> signal;
};

HandlerList::HandlerList() : m_impl(std::make_unique<Impl>()) {}
// Defined here because unique_ptr needs the complete Impl to delete it.
HandlerList::~HandlerList() = default;

Connection HandlerList::Connect(Handler handler, const std::weak_ptr<void>* tracked) {
  boost::signals2::slot<bool(void*)> slot(std::move(handler));
  // Once the tracked object is gone, Boost drops the handler instead of calling it.
  if (tracked) slot.track_foreign(*tracked);
  Connection connection;
  connection.m_connection =
      std::make_shared<boost::signals2::connection>(m_impl->signal.connect(slot));
  return connection;
}

void HandlerList::Fire(void* firing) const { m_impl->signal(firing); }
bool HandlerList::IsEmpty() const { return m_impl->signal.empty(); }

void Connection::disconnect() const {
  // A Connection that was never connected holds null.
  if (m_connection) m_connection->disconnect();
}
bool Connection::connected() const { return m_connection && m_connection->connected(); }

}  // namespace bl
