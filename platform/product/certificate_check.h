// Decides whether the certificates of a server are to be trusted.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/qon/http_client.h"

namespace product {

struct ConnectionInfo {
  std::string host;
  std::uint32_t port = 0;
  std::string text;
};
using CertificateHash = std::array<std::uint8_t, 20>;

// Asked by the check about the server in question.
struct ICertificateInfoSource : qon::IObject {
  virtual qon::result_t GetConnectionInfo(ConnectionInfo& info) { return qon::eNotImplemented; }
  // The server's own certificate first.
  virtual qon::result_t GetCertificateChain(qon::ICertificateCallback::Chain& chain) {
    return qon::eNotImplemented;
  }
  // SHA-1 of the server's own certificate.
  virtual qon::result_t GetCertificateHash(CertificateHash& hash) { return qon::eNotImplemented; }
};

struct CertificateVerdict {
  ConnectionInfo connection;
  CertificateHash hash{};
  std::string text;
  std::uint32_t verdict = 0;  // 0 for a server to trust
  std::uint32_t value = 0;
};

struct ICertificateCheck : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x1211EBA4;
  virtual qon::result_t Check(ICertificateInfoSource* source, CertificateVerdict& verdict) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
