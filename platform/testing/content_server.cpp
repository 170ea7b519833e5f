/*
 * Plays the server: Exchange stores a copy of the request, waits while the server is held and then
 * gives the answer that was set last.
 */
#include "platform/testing/content_server.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<ContentServer, product::IContentServerTransport> kService;
}  // namespace

ContentServer::ContentServer() = default;
ContentServer::~ContentServer() = default;

void ContentServer::Answer(qon::anyptr_t response, qon::result_t result) {
  std::scoped_lock lock(m_lock);
  m_response = std::move(response);
  m_result = result;
}

std::vector<qon::anyptr_t> ContentServer::TakeRequests() {
  std::scoped_lock lock(m_lock);
  return std::exchange(m_requests, {});
}

void ContentServer::Hold() {
  std::scoped_lock lock(m_lock);
  m_isHeld = true;
}

void ContentServer::GoOn() {
  std::scoped_lock lock(m_lock);
  m_isHeld = false;
  m_goesOn.notify_all();
}

qon::result_t ContentServer::Exchange(qon::RecordRef request, qon::RecordRef response) {
  std::unique_lock lock(m_lock);
  // Stored before the wait, so a test can take the request while the server is still held.
  m_requests.push_back(request.Copy());
  // The wait releases the mutex, so Answer and GoOn can get in, and an answer set meanwhile
  // counts.
  m_goesOn.wait(lock, [this] { return !m_isHeld; });
  if (m_response) m_response.Type()->assign(response.Value(), m_response.Value());
  return m_result;
}

}  // namespace fake
