#include "platform/testing/http_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <openssl/evp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <stdexcept>

namespace fake {
namespace {

std::string Base64(const std::string& text) {
  std::string result(4 * (text.size() / 3 + 1) + 1, '\0');
  const int length = EVP_EncodeBlock(reinterpret_cast<unsigned char*>(result.data()),
                                     reinterpret_cast<const unsigned char*>(text.data()),
                                     static_cast<int>(text.size()));
  result.resize(length);
  return result;
}

std::string ToLower(std::string text) {
  std::transform(text.begin(), text.end(), text.begin(),
                 [](unsigned char c) { return std::tolower(c); });
  return text;
}

// Reads what comes over one connection, piece by piece.
class Reader {
 public:
  explicit Reader(int connection) : m_connection(connection) {}

  std::optional<HttpServer::Request> Next() {
    HttpServer::Request request;
    const auto start = Line();
    if (!start) return {};
    const std::size_t end = start->find(' ');
    if (end == start->npos) return {};
    request.method = start->substr(0, end);
    request.target = start->substr(end + 1, start->rfind(' ') - end - 1);
    for (;;) {
      const auto line = Line();
      if (!line) return {};
      if (line->empty()) break;
      const std::size_t colon = line->find(": ");
      if (colon != line->npos)
        request.headers[ToLower(line->substr(0, colon))] = line->substr(colon + 2);
    }
    const std::size_t size = std::strtoul(request.headers["content-length"].c_str(), nullptr, 10);
    while (m_data.size() < size) {
      if (!Receive()) return {};
    }
    request.body = m_data.substr(0, size);
    m_data.erase(0, size);
    return request;
  }

 private:
  std::optional<std::string> Line() {
    std::size_t end;
    while ((end = m_data.find("\r\n")) == m_data.npos) {
      if (!Receive()) return {};
    }
    std::string line = m_data.substr(0, end);
    m_data.erase(0, end + 2);
    return line;
  }
  bool Receive() {
    char buffer[4096];
    const ssize_t size = recv(m_connection, buffer, sizeof buffer, 0);
    if (size > 0) m_data.append(buffer, size);
    return size > 0;
  }

  const int m_connection;
  std::string m_data;
};

}  // namespace

HttpServer::HttpServer(Handler handler)
    : m_handler(std::move(handler)), m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* const plain = reinterpret_cast<sockaddr*>(&address);
  if (bind(m_listener, plain, size) != 0 || listen(m_listener, 256) != 0 ||
      getsockname(m_listener, plain, &size) != 0) {
    throw std::runtime_error("no port for the server");
  }
  m_port = ntohs(address.sin_port);
  m_acceptor = std::thread([this] { Accept(); });
}

HttpServer::~HttpServer() {
  shutdown(m_listener, SHUT_RDWR);
  m_acceptor.join();
  {
    std::scoped_lock lock(m_lock);
    for (const int connection : m_connections) shutdown(connection, SHUT_RDWR);
  }
  for (std::thread& thread : m_threads) thread.join();
  for (const int connection : m_connections) close(connection);
  close(m_listener);
}

void HttpServer::Accept() {
  for (int connection; (connection = accept(m_listener, nullptr, nullptr)) >= 0;) {
    std::scoped_lock lock(m_lock);
    m_connections.push_back(connection);
    m_threads.emplace_back([this, connection] { Serve(connection); });
  }
}

void HttpServer::Serve(int connection) {
  Reader reader(connection);
  while (const auto request = reader.Next()) {
    const std::string answer = m_handler(*request);
    for (std::size_t sent = 0; sent < answer.size();) {
      const ssize_t size =
          send(connection, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
      if (size <= 0) return;
      sent += size;
    }
  }
}

std::string HttpServer::Answer(int status, const std::string& body, const std::string& headers) {
  return "HTTP/1.1 " + std::to_string(status) + " Answer\r\n" + headers +
         "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

HttpServer::Handler HttpServer::Proxy(std::string user, std::string password, Handler server) {
  return [expected = "Basic " + Base64(user + ":" + password),
          server = std::move(server)](const Request& request) {
    const auto given = request.headers.find("proxy-authorization");
    if (given != request.headers.end() && given->second == expected) return server(request);
    return Answer(407, "Who are you?", "Proxy-Authenticate: Basic realm=\"proxy\"\r\n");
  };
}

}  // namespace fake
