// Trusts the servers whose certificates lead to one that a test trusts, are valid, and name the
// host. At first there is none.
#pragma once

#include <mutex>
#include <vector>

#include "platform/product/certificate_check.h"

namespace fake {

class CertificateCheck final : public qon::Object<product::ICertificateCheck> {
 public:
  // DER-encoded.
  void Trust(std::vector<std::uint8_t> certificate);
  // The hosts and ports that somebody asked about, since the last time: "host:443".
  std::vector<std::string> TakeServers();

  qon::result_t Check(product::ICertificateInfoSource* source,
                      product::CertificateVerdict& verdict) override;

 private:
  std::mutex m_lock;
  std::vector<std::vector<std::uint8_t>> m_trusted;
  std::vector<std::string> m_servers;
};

}  // namespace fake
