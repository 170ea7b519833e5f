// A server on this machine's real network, for tests of the real HTTP client:
//
//   fake::HttpServer server([](const fake::HttpServer::Request& request) {
//     return fake::HttpServer::Answer(200, "content");
//   });
//   … "http://127.0.0.1:" + std::to_string(server.Port()) …
//
// It serves as a proxy as well, and is the server behind it then.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <thread>

namespace fake {

class HttpServer {
 public:
  struct Request {
    std::string method;
    std::string target;                          // a whole address when the server is a proxy
    std::map<std::string, std::string> headers;  // names in lower case
    std::string body;
  };
  // The whole answer as it is sent. After nothing the server is silent until it ends.
  using Handler = std::function<std::string(const Request&)>;

  explicit HttpServer(Handler handler);
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;

  std::uint16_t Port() const { return m_port; }

  static std::string Answer(int status, const std::string& body, const std::string& headers = {});
  // Refuses whoever does not know the password.
  static Handler Proxy(std::string user, std::string password, Handler server);

 private:
  void Accept();
  void Serve(int connection);

  const Handler m_handler;
  int m_listener;
  std::uint16_t m_port = 0;
  std::mutex m_lock;  // guards the next two
  std::list<int> m_connections;
  std::list<std::thread> m_threads;
  std::thread m_acceptor;
};

}  // namespace fake
