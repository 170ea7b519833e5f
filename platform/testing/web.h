// The internet, as the host's HTTP client finds it: the pages that a test puts there.
//
//   auto& web = host.Get<fake::Web>();
//   web.Put(u"https://bank.example/list", {.body = "<list/>"});
//   web.Put(u"https://bank.example/slow", {.body = "...", .isHeld = true});  // until GoOn
//
// Every other address cannot be reached.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/qon/http_client.h"

namespace fake {

struct WebPage {
  std::uint16_t status = 200;
  std::string body = {};
  std::vector<qon::HttpHeader> headers = {};
  // Of the server, for addresses with "https".
  qon::ICertificateCallback::Chain certificates = {{0x30, 0}};
  // The answer stops halfway through the body.
  bool isHeld = false;
  // Who cancels the request gets an exception.
  bool throwsAtCancel = false;
};

struct WebRequest {
  std::u16string url;
  qon::HttpMethod method;
  std::vector<qon::HttpHeader> headers;
  std::string body;
};

class Web final : public qon::Object<qon::IHttpClientFactory, qon::IDefaultHttpClientFactory> {
 public:
  Web();
  // Ends all requests.
  ~Web() override;

  void Put(std::u16string url, WebPage page);
  // Lets the held answers go on.
  void GoOn();
  // What has arrived since the last time.
  std::vector<WebRequest> TakeRequests();

  qon::result_t CreateClient(qon::InterfaceId kind, qon::IHttpClient** client) override;
  qon::result_t CreateClient(qon::IHttpClient** client) override;

 private:
  class Network;
  class Request;
  class Client;

  const std::shared_ptr<Network> m_network;
};

}  // namespace fake
