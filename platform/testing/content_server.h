// The server of in-product content, with what a test lets it answer:
//
//   auto& server = host.Get<fake::ContentServer>();
//   server.Answer(qon::anyptr_t(response));
//   ...
//   EXPECT_EQ(server.TakeRequests().at(0).As<Request>()->machineId, "1");
//
// Until then it cannot be reached. It may also take requests and say nothing:
//
//   server.Hold();
//   ...
//   server.GoOn();
#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

#include "platform/product/content_server.h"

namespace fake {

class ContentServer final : public qon::Object<product::IContentServerTransport> {
 public:
  ContentServer();
  ~ContentServer() override;

  void Answer(qon::anyptr_t response, qon::result_t result = qon::sOk);
  // What has arrived since the last time.
  std::vector<qon::anyptr_t> TakeRequests();
  void Hold();
  void GoOn();

  qon::result_t Exchange(qon::RecordRef request, qon::RecordRef response) override;

 private:
  std::mutex m_lock;
  qon::anyptr_t m_response;
  qon::result_t m_result = qon::eNotReady;
  std::vector<qon::anyptr_t> m_requests;
  bool m_isHeld = false;
  std::condition_variable m_goesOn;
};

}  // namespace fake
