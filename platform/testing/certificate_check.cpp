/*
 * Judges a server's certificate chain with OpenSSL against the certificates that a test has passed
 * to Trust. Check collects the connection, the chain and the hash from the source, notes the
 * server for TakeServers and turns the result of IsTrusted into a verdict, 0 for trusted and 1 for
 * not. The mutex guards both lists.
 */
#include "platform/testing/certificate_check.h"

#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <memory>

#include "platform/testing/host_service.h"
#include "platform/windows/release_with.h"

namespace fake {
namespace {

const HostService<CertificateCheck, product::ICertificateCheck> kService;

using windows::ReleaseWith;
using Certificate = std::unique_ptr<X509, ReleaseWith<&X509_free>>;

// d2i_X509 moves the pointer it is given, hence the separate variable. Bytes that cannot be
// decoded give null, which the callers test for.
Certificate Decode(const std::vector<std::uint8_t>& bytes) {
  const unsigned char* at = bytes.data();
  return Certificate(d2i_X509(nullptr, &at, static_cast<long>(bytes.size())));
}

// Frees the stack but not the certificates in it, which belong to the vector in IsTrusted.
void FreeStack(STACK_OF(X509) * stack) { sk_X509_free(stack); }

bool IsTrusted(const qon::ICertificateCallback::Chain& chain,
               const std::vector<std::vector<std::uint8_t>>& trusted, const std::string& host) {
  const std::unique_ptr<X509_STORE, ReleaseWith<&X509_STORE_free>> store(X509_STORE_new());
  const std::unique_ptr<X509_STORE_CTX, ReleaseWith<&X509_STORE_CTX_free>> context(
      X509_STORE_CTX_new());
  const std::unique_ptr<STACK_OF(X509), ReleaseWith<&FreeStack>> others(sk_X509_new_null());
  for (const auto& root : trusted) {
    // The store takes its own reference, so the decoded certificate may go at once. A root that
    // cannot be decoded is skipped, whereas one in the chain makes the check fail.
    if (const Certificate decoded = Decode(root)) X509_STORE_add_cert(store.get(), decoded.get());
  }
  std::vector<Certificate> decoded;
  for (const auto& certificate : chain) {
    decoded.push_back(Decode(certificate));
    if (!decoded.back()) return false;
    // The stack holds bare pointers: decoded has to keep the certificates alive until the
    // verification is over.
    sk_X509_push(others.get(), decoded.back().get());
  }
  if (decoded.empty()) return false;
  X509_STORE_CTX_init(context.get(), store.get(), decoded[0].get(), others.get());
  X509_VERIFY_PARAM* const rules = X509_STORE_CTX_get0_param(context.get());
  // Lets the chain end at any trusted certificate, not only at a self-signed root. A test may
  // therefore trust an intermediate one or the server's own.
  X509_VERIFY_PARAM_set_flags(rules, X509_V_FLAG_PARTIAL_CHAIN);
  // An address stands in a certificate in another place than a name.
  if (!X509_VERIFY_PARAM_set1_ip_asc(rules, host.c_str())) {
    X509_VERIFY_PARAM_set1_host(rules, host.c_str(), host.size());
  }
  // Zero and negative results both count as not trusted.
  return X509_verify_cert(context.get()) == 1;
}

}  // namespace

void CertificateCheck::Trust(std::vector<std::uint8_t> certificate) {
  std::scoped_lock lock(m_lock);
  m_trusted.push_back(std::move(certificate));
}

std::vector<std::string> CertificateCheck::TakeServers() {
  std::scoped_lock lock(m_lock);
  return std::exchange(m_servers, {});
}

qon::result_t CertificateCheck::Check(product::ICertificateInfoSource* source,
                                      product::CertificateVerdict& verdict) {
  qon::ICertificateCallback::Chain chain;
  source->GetConnectionInfo(verdict.connection);
  source->GetCertificateChain(chain);
  source->GetCertificateHash(verdict.hash);
  // Locked only now, so that the source's methods run without the mutex.
  std::scoped_lock lock(m_lock);
  const std::string& host = verdict.connection.host;
  m_servers.push_back(host + ":" + std::to_string(verdict.connection.port));
  verdict.verdict = IsTrusted(chain, m_trusted, host) ? 0 : 1;
  // The check itself has succeeded even if the server is not trusted; that stands in the verdict.
  return qon::sOk;
}

}  // namespace fake
