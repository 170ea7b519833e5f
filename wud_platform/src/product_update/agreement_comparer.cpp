/*
 * Picks from a list of agreements those whose content is new, comparing MD5 digests of the files.
 * AddKnownAgreements must come first: it collects the digests and locales against which
 * GetChangedAgreements then checks, and several calls add up.
 */
#include "wud_platform/src/product_update/agreement_comparer.h"

#include <openssl/evp.h>

#include <memory>

#include "common/hex_digits.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"

namespace bl::product_update {
namespace {

constexpr const char* kSource = "agreement_comparer";

}  // namespace

void AgreementComparer::AddKnownAgreements(const std::vector<AgreementInfo>& agreements) {
  for (const AgreementInfo& agreement : agreements) {
    // Lower case on both sides makes "en-US" and "EN-US" the same locale.
    m_locales.insert(windows::ToLowerCopy(agreement.locale));
    m_digests.insert(ComputeFileMd5(agreement.path));
  }
}

std::vector<AgreementInfo> AgreementComparer::GetChangedAgreements(
    const std::vector<AgreementInfo>& agreements) const {
  std::vector<AgreementInfo> changed;
  // Works on a copy: two new files with the same text are reported once, yet the next call starts
  // again from the known ones.
  std::set<Digest> known = m_digests;
  for (const AgreementInfo& agreement : agreements) {
    // The locale is checked before the file is touched, so an agreement left out here may even be
    // missing on disk.
    if (!m_compareAllLocales && !m_locales.contains(windows::ToLowerCopy(agreement.locale))) {
      QON_TRACE(m_tracer, 700) << "Agreement ignored: " << agreement.path;
    } else if (known.insert(ComputeFileMd5(agreement.path)).second) {
      changed.push_back(agreement);
    }
  }
  return changed;
}

AgreementComparer::Digest AgreementComparer::ComputeFileMd5(const std::u16string& path) const {
  const qon::result_t exists = qon::filesystem::CheckExists(path);
  if (exists != qon::sOk) throw qon::CheckResultFailedException(kSource, 14, exists);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> hash(EVP_MD_CTX_new(),
                                                                     &EVP_MD_CTX_free);
  qon::Check(hash && EVP_DigestInit_ex(hash.get(), EVP_md5(), nullptr) == 1, kSource, 17);
  qon::File file;
  qon::CheckResult(
      file.Open(path, qon::File::kRead | qon::File::kShareRead, qon::File::kOpenExisting), kSource,
      20);
  std::vector<std::uint8_t> buffer(1 << 16);
  std::uint64_t size = 0;
  // The 1 only gets the loop started; Read replaces it before it is added. A file of 3 bytes gives
  // 3, then 0, which ends the loop with size 3.
  for (std::size_t read = 1; read != 0; size += read) {
    qon::CheckResult(file.Read(buffer.data(), buffer.size(), read), kSource, 29);
    qon::Check(EVP_DigestUpdate(hash.get(), buffer.data(), read) == 1, kSource, 32);
  }
  Digest digest;
  qon::Check(EVP_DigestFinal_ex(hash.get(), digest.data(), nullptr) == 1, kSource, 38);
  QON_TRACE(m_tracer, 700) << "MD5 of " << path << " is " << HexDigits(digest)
                           << ", file size: " << size;
  return digest;
}

}  // namespace bl::product_update
