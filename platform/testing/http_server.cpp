/*
 * Runs a small HTTP or HTTPS server on the loopback address, whose answers come from a handler.
 * One thread accepts clients and gives each a Connection and a thread, which reads a request,
 * calls the handler and writes the answer until either side ends it. The handler is thus called
 * from several threads at once and must allow for that. It returns the whole answer as text,
 * status line and headers included, for which Answer and AnswerInPart help.
 */
#include "platform/testing/http_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <stdexcept>

#include "platform/windows/release_with.h"

namespace fake {
namespace {

using windows::ReleaseWith;
using CertificatePtr = std::unique_ptr<X509, ReleaseWith<&X509_free>>;
using Key = std::unique_ptr<EVP_PKEY, ReleaseWith<&EVP_PKEY_free>>;

// Makes a self-signed certificate that is valid from an hour ago to an hour from now. No authority
// vouches for it, so a client has to be told to accept this very one.
CertificatePtr MakeCertificate(EVP_PKEY* key) {
  CertificatePtr certificate(X509_new());
  // The value counts from 0: 2 means version 3, which extensions need.
  X509_set_version(certificate.get(), 2);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1);
  X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -3600);
  X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
  X509_set_pubkey(certificate.get(), key);
  X509_NAME* const name = X509_get_subject_name(certificate.get());
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>("localhost"), -1, -1, 0);
  X509_set_issuer_name(certificate.get(), name);
  // X509_add_ext adds a copy, so this one is still freed here.
  const std::unique_ptr<X509_EXTENSION, ReleaseWith<&X509_EXTENSION_free>> names(
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost"));
  X509_add_ext(certificate.get(), names.get(), -1);
  // Comes last, because the signature covers all that is set above.
  X509_sign(certificate.get(), key, EVP_sha256());
  return certificate;
}

std::vector<std::uint8_t> Encode(X509* certificate) {
  std::vector<std::uint8_t> bytes(i2d_X509(certificate, nullptr));
  // i2d_X509 moves the pointer past what it has written, so it gets a separate one. The call with
  // null above only measures.
  unsigned char* end = bytes.data();
  i2d_X509(certificate, &end);
  return bytes;
}

std::string Base64(const std::string& text) {
  // Has room for whole groups of four and the zero that EVP_EncodeBlock appends: the 3 bytes of
  // "a:b" get 9 characters, which resize cuts to the 4 of "YTpi".
  std::string result(4 * (text.size() / 3 + 1) + 1, '\0');
  const int length = EVP_EncodeBlock(reinterpret_cast<unsigned char*>(result.data()),
                                     reinterpret_cast<const unsigned char*>(text.data()),
                                     static_cast<int>(text.size()));
  result.resize(length);
  return result;
}

std::string ToLower(std::string text) {
  // std::tolower is undefined for negative characters, hence the unsigned char.
  std::transform(text.begin(), text.end(), text.begin(),
                 [](unsigned char c) { return std::tolower(c); });
  return text;
}

}  // namespace

struct HttpServer::Tls {
  Tls() {
    SSL_CTX_use_certificate(context.get(), certificate.get());
    SSL_CTX_use_PrivateKey(context.get(), key.get());
  }

  // The order of these members matters: the certificate is made from the key, and the
  // constructor's body needs all three.
  const Key key{EVP_EC_gen("P-256")};
  const CertificatePtr certificate = MakeCertificate(key.get());
  const std::unique_ptr<SSL_CTX, ReleaseWith<&SSL_CTX_free>> context{
      SSL_CTX_new(TLS_server_method())};
};

// Reads what comes piece by piece.
class HttpServer::Connection {
 public:
  Connection(int socket, const Tls* tls) : m_socket(socket) {
    if (!tls) return;
    m_ssl.reset(SSL_new(tls->context.get()));
    SSL_set_fd(m_ssl.get(), socket);
    // The handshake takes place in the first read, on the connection's own thread, so a slow
    // client doesn't hold up Accept.
    SSL_set_accept_state(m_ssl.get());
  }
  // SSL_set_fd leaves the closing of the socket to its owner, with TLS too.
  ~Connection() { close(m_socket); }
  Connection(const Connection&) = delete;

  // Nothing when the client has gone.
  std::optional<Request> ReadRequest() {
    Request request;
    const auto start = ReadLine();
    if (!start) return {};
    const std::size_t end = start->find(' ');
    if (end == start->npos) return {};
    request.method = start->substr(0, end);
    // In "GET /a HTTP/1.1" the spaces are at 3 and 6, so the 2 characters from 4 on give "/a".
    request.target = start->substr(end + 1, start->rfind(' ') - end - 1);
    for (;;) {
      const auto line = ReadLine();
      if (!line) return {};
      if (line->empty()) break;
      const std::size_t colon = line->find(": ");
      if (colon != line->npos) {
        // Names are kept in lower case, as HTTP ignores their case. A repeated header keeps its
        // last value.
        request.headers[ToLower(line->substr(0, colon))] = line->substr(colon + 2);
      }
    }
    // Without this header the lookup adds an empty entry, and the size is 0.
    const std::size_t size = std::strtoul(request.headers["content-length"].c_str(), nullptr, 10);
    while (m_data.size() < size) {
      if (!Receive()) return {};
    }
    request.body = m_data.substr(0, size);
    // What follows the body belongs to the next request and stays in m_data.
    m_data.erase(0, size);
    return request;
  }
  bool Write(std::string_view text) {
    while (!text.empty()) {
      // On a plain socket MSG_NOSIGNAL makes writing to a client that has gone an error, not a
      // SIGPIPE that ends the process.
      const auto written =
          m_ssl ? SSL_write(m_ssl.get(), text.data(), static_cast<int>(text.size()))
                : static_cast<int>(send(m_socket, text.data(), text.size(), MSG_NOSIGNAL));
      if (written <= 0) return false;
      text.remove_prefix(written);
    }
    return true;
  }
  // Also from another thread.
  void End() { shutdown(m_socket, SHUT_RDWR); }

 private:
  std::optional<std::string> ReadLine() {
    std::size_t end;
    // Searches all of m_data again after each piece, so a line end split between two pieces is
    // found.
    while ((end = m_data.find("\r\n")) == m_data.npos) {
      if (!Receive()) return {};
    }
    std::string line = m_data.substr(0, end);
    m_data.erase(0, end + 2);
    return line;
  }
  bool Receive() {
    char buffer[4096];
    const auto size = m_ssl ? SSL_read(m_ssl.get(), buffer, sizeof buffer)
                            : static_cast<int>(recv(m_socket, buffer, sizeof buffer, 0));
    if (size > 0) m_data.append(buffer, size);
    return size > 0;
  }

  const int m_socket;
  std::unique_ptr<SSL, ReleaseWith<&SSL_free>> m_ssl;
  std::string m_data;
};

HttpServer::HttpServer(Handler handler, Kind kind)
    : m_handler(std::move(handler)),
      m_tls(kind == kHttps ? new Tls : nullptr),
      m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  if (m_tls) m_certificate = Encode(m_tls->certificate.get());
  // The port is left at 0, for which the system picks a free one; getsockname then tells which.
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
  // The order matters. The shutdown makes accept4 fail, and once the acceptor has been joined no
  // connection can be added during the loops. End then wakes the threads that wait for a client,
  // but a handler still running is waited for.
  shutdown(m_listener, SHUT_RDWR);
  m_acceptor.join();
  for (Connection& connection : m_connections) connection.End();
  for (std::thread& thread : m_threads) thread.join();
  close(m_listener);
}

std::string HttpServer::Url(const std::string& path) const {
  // The name has to be the one in the certificate, or a client that checks it refuses the server.
  return (m_tls ? "https://localhost:" : "http://localhost:") + std::to_string(m_port) + path;
}

void HttpServer::Accept() {
  for (int client; (client = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    // The thread keeps this reference, so the container must not move its elements when it grows.
    Connection& connection = m_connections.emplace_back(client, m_tls.get());
    m_threads.emplace_back([this, &connection] { Serve(connection); });
  }
}

void HttpServer::Serve(Connection& connection) const {
  while (const auto request = connection.ReadRequest()) {
    const std::string answer = m_handler(*request);
    if (!connection.Write(answer)) return;
    // Looks through the whole answer, so the same text in a body also ends the connection.
    if (answer.find("Connection: close\r\n") != answer.npos) return connection.End();
  }
}

std::string HttpServer::Answer(int status, const std::string& body, const std::string& headers) {
  return "HTTP/1.1 " + std::to_string(status) + " Answer\r\n" + headers +
         "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

std::string HttpServer::AnswerInPart(int status, const std::string& part) {
  // Promises one byte more than it sends: "abc" goes out with a length of 4, and the close in
  // Serve leaves the client with an incomplete body.
  return "HTTP/1.1 " + std::to_string(status) + " Answer\r\nConnection: close\r\n" +
         "Content-Length: " + std::to_string(part.size() + 1) + "\r\n\r\n" + part;
}

HttpServer::Handler HttpServer::Proxy(std::string user, std::string password, Handler server) {
  return [expected = "Basic " + Base64(user + ":" + password),
          server = std::move(server)](const Request& request) {
    // Found in lower case, as ReadRequest stores it. User "a" with password "b" has to send "Basic
    // YTpi"; all else gets the 407.
    const auto given = request.headers.find("proxy-authorization");
    if (given != request.headers.end() && given->second == expected) return server(request);
    return Answer(407, "Who are you?", "Proxy-Authenticate: Basic realm=\"proxy\"\r\n");
  };
}

}  // namespace fake
