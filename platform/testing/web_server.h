// A real web server on this machine, for a test of its own. By HTTPS it shows a certificate that it
// has made for "localhost".
//
//   fake::WebServer server(fake::WebServer::kHttps);
//   server.Put("/news.zip", {.body = archive});
//   Fetch(server.Url("/news.zip"));
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace fake {

class WebServer {
 public:
  enum Kind { kHttp, kHttps };
  struct Page {
    int status = 200;
    std::string body = {};
    std::string location = {};  // for a redirect
  };

  explicit WebServer(Kind kind);
  ~WebServer();
  WebServer(const WebServer&) = delete;

  std::string Url(const std::string& path) const;
  // DER-encoded.
  const std::vector<std::uint8_t>& Certificate() const { return m_certificate; }
  void Put(const std::string& path, Page page);

 private:
  struct Tls;
  class Connection;

  void Serve();
  std::string AnswerTo(const std::string& request);

  const std::unique_ptr<Tls> m_tls;  // null for HTTP
  std::vector<std::uint8_t> m_certificate;
  int m_socket = -1;
  int m_port = 0;
  std::mutex m_lock;
  std::map<std::string, Page> m_pages;
  std::thread m_thread;
};

}  // namespace fake
