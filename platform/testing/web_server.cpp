/*
 * Serves a test's pages over a real loopback socket, plain or with TLS and a self-signed
 * certificate. The constructor opens the port and starts one thread, which takes clients one after
 * another: it reads a request, answers it and closes the connection. Tests and that thread share
 * the pages under a lock. The destructor stops accepting, waits for the thread and only then
 * closes the socket.
 */
#include "platform/testing/web_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

#include "platform/windows/release_with.h"

namespace fake {
namespace {

using windows::ReleaseWith;
using CertificatePtr = std::unique_ptr<X509, ReleaseWith<&X509_free>>;
using Key = std::unique_ptr<EVP_PKEY, ReleaseWith<&EVP_PKEY_free>>;

CertificatePtr MakeCertificate(EVP_PKEY* key) {
  CertificatePtr certificate(X509_new());
  // The field counts from zero: 2 means version 3, which extensions need.
  X509_set_version(certificate.get(), 2);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1);
  // In seconds from now: valid from an hour ago until an hour ahead.
  X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -3600);
  X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
  X509_set_pubkey(certificate.get(), key);
  X509_NAME* const name = X509_get_subject_name(certificate.get());
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>("localhost"), -1, -1, 0);
  X509_set_issuer_name(certificate.get(), name);
  // Clients check the host name against this extension rather than the common name.
  const std::unique_ptr<X509_EXTENSION, ReleaseWith<&X509_EXTENSION_free>> names(
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost"));
  X509_add_ext(certificate.get(), names.get(), -1);
  // Signing comes last, as the signature covers everything set above.
  X509_sign(certificate.get(), key, EVP_sha256());
  return certificate;
}

std::vector<std::uint8_t> Encode(X509* certificate) {
  // The first call only measures. The second one writes and moves its pointer to the end, hence
  // the separate variable.
  std::vector<std::uint8_t> bytes(i2d_X509(certificate, nullptr));
  unsigned char* end = bytes.data();
  i2d_X509(certificate, &end);
  return bytes;
}

}  // namespace

struct WebServer::Tls {
  Tls() {
    SSL_CTX_use_certificate(context.get(), certificate.get());
    SSL_CTX_use_PrivateKey(context.get(), key.get());
  }

  // The order of the members matters: the certificate is made from the key, and the constructor's
  // body needs all three.
  const Key key{EVP_EC_gen("P-256")};
  const CertificatePtr certificate = MakeCertificate(key.get());
  const std::unique_ptr<SSL_CTX, ReleaseWith<&SSL_CTX_free>> context{
      SSL_CTX_new(TLS_server_method())};
};

class WebServer::Connection {
 public:
  Connection(int socket, const Tls* tls) : m_socket(socket) {
    const timeval patience{10, 0};
    // A silent client would otherwise block the only serving thread, and with it the destructor.
    // The limit of ten seconds applies to each receive.
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    if (!tls) return;
    m_ssl.reset(SSL_new(tls->context.get()));
    SSL_set_fd(m_ssl.get(), socket);
    // After a failed handshake, for instance when the client rejects the certificate, ReadRequest
    // returns nothing and no TLS shutdown is sent.
    m_isOpen = SSL_accept(m_ssl.get()) == 1;
  }
  ~Connection() {
    if (m_ssl && m_isOpen) SSL_shutdown(m_ssl.get());
    close(m_socket);
  }
  Connection(const Connection&) = delete;

  // Empty when the client has gone.
  std::string ReadRequest() {
    std::string request;
    char buffer[4096];
    // Stops at the blank line behind the headers and does not wait for a body. The whole text is
    // searched, because the blank line may be split between two reads.
    while (m_isOpen && request.find("\r\n\r\n") == request.npos) {
      const auto read = m_ssl ? SSL_read(m_ssl.get(), buffer, sizeof buffer)
                              : static_cast<int>(recv(m_socket, buffer, sizeof buffer, 0));
      if (read <= 0) return {};
      request.append(buffer, read);
    }
    return request;
  }
  void Write(std::string_view text) {
    while (!text.empty()) {
      const auto written =
          m_ssl ? SSL_write(m_ssl.get(), text.data(), static_cast<int>(text.size()))
                : static_cast<int>(send(m_socket, text.data(), text.size(), MSG_NOSIGNAL));
      if (written <= 0) return;
      text.remove_prefix(written);
    }
  }

 private:
  const int m_socket;
  std::unique_ptr<SSL, ReleaseWith<&SSL_free>> m_ssl;
  bool m_isOpen = true;
};

WebServer::WebServer(Kind kind) : m_tls(kind == kHttps ? new Tls : nullptr) {
  if (m_tls) m_certificate = Encode(m_tls->certificate.get());
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // The port is still 0 at bind, so the system picks a free one, and getsockname reads it back.
  if (bind(m_socket, any, size) != 0 || listen(m_socket, 8) != 0 ||
      getsockname(m_socket, any, &size) != 0) {
    throw std::runtime_error("no port for the web server");
  }
  m_port = ntohs(address.sin_port);
  // Listening has begun, so clients that connect before the thread accepts wait in the queue.
  m_thread = std::thread([this] { Serve(); });
}

WebServer::~WebServer() {
  // Makes the blocked accept fail, which ends Serve. Closing waits for the join, so the
  // descriptor's number cannot be reused while the thread has it.
  shutdown(m_socket, SHUT_RDWR);
  m_thread.join();
  close(m_socket);
}

std::string WebServer::Url(const std::string& path) const {
  // The host name has to match the one in the certificate.
  return (m_tls ? "https://localhost:" : "http://localhost:") + std::to_string(m_port) + path;
}

void WebServer::Put(const std::string& path, Page page) {
  std::scoped_lock lock(m_lock);
  m_pages[path] = std::move(page);
}

void WebServer::Serve() {
  for (int client; (client = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    Connection connection(client, m_tls.get());
    const std::string request = connection.ReadRequest();
    if (!request.empty()) connection.Write(AnswerTo(request));
  }
}

std::string WebServer::AnswerTo(const std::string& request) {
  const std::size_t start = request.find(' ') + 1;
  std::scoped_lock lock(m_lock);
  // In "GET /list HTTP/1.1" the path starts at 4 and the next blank is at 9, which gives "/list".
  // The method is ignored, and a query counts as part of the path.
  const auto found = m_pages.find(request.substr(start, request.find(' ', start) - start));
  const Page page = found == m_pages.end() ? Page{404} : found->second;
  // Each connection serves one request, and the header tells the client so.
  std::string answer = "HTTP/1.1 " + std::to_string(page.status) + " \r\nConnection: close\r\n";
  if (!page.location.empty()) answer += "Location: " + page.location + "\r\n";
  return answer + "Content-Length: " + std::to_string(page.body.size()) + "\r\n\r\n" + page.body;
}

}  // namespace fake
