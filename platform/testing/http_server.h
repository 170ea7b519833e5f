// A server on this machine's real network, for tests of the real HTTP client:
//
//   fake::HttpServer server([](const fake::HttpServer::Request& request) {
//     return fake::HttpServer::Answer(200, "content");
//   });
//   Fetch(server.Url("/page"));
//
// It serves as a proxy as well, and is the server behind it then. By HTTPS it shows a certificate
// that it has made for "localhost".
#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace fake {

class HttpServer {
 public:
  enum Kind { kHttp, kHttps };
  struct Request {
    std::string method;
    std::string target;                          // a whole address when the server is a proxy
    std::map<std::string, std::string> headers;  // names in lower case
    std::string body;
  };
  // The whole answer as it is sent. With the header "Connection: close" the connection ends there,
  // whatever was announced. After nothing the server is silent until it ends.
  using Handler = std::function<std::string(const Request&)>;

  explicit HttpServer(Handler handler, Kind kind = kHttp);
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;

  std::uint16_t Port() const { return m_port; }
  std::string Url(const std::string& path = "/") const;
  // DER-encoded.
  const std::vector<std::uint8_t>& Certificate() const { return m_certificate; }

  static std::string Answer(int status, const std::string& body, const std::string& headers = {});
  // The connection breaks off behind the first part of the body.
  static std::string AnswerInPart(int status, const std::string& part);
  // Refuses whoever does not know the password.
  static Handler Proxy(std::string user, std::string password, Handler server);

 private:
  struct Tls;
  class Connection;

  void Accept();
  void Serve(Connection& connection) const;

  const Handler m_handler;
  const std::unique_ptr<Tls> m_tls;  // null for HTTP
  std::vector<std::uint8_t> m_certificate;
  int m_listener;
  std::uint16_t m_port = 0;
  std::list<Connection> m_connections;  // of the accepting thread, as are the next ones
  std::list<std::thread> m_threads;
  std::thread m_acceptor;
};

}  // namespace fake
