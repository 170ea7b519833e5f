/*
 * Hashes a stream with a lag: the newest bytes stay in a held block until more arrive, so that the
 * end can be examined before it is hashed. If the end holds a signer value and a record, a copy of
 * the hash state gives the digest that leaves the record out. Update may be called repeatedly,
 * Finish once, as it uses up the hash.
 */
#include "signature/file_scan.h"

#include <algorithm>
#include <cstring>

#include "signature/gost_signature.h"

namespace navt {
namespace {

bool IsRecord(std::string_view bytes) {
  const MarkerMatch marker = FindMarker(bytes);
  return marker.length == kSignatureMarker.size() && marker.position == 0 &&
         bytes.ends_with(kSignatureEnd);
}

}  // namespace

Digest FoldIn(const Digest& digest, std::string_view parameter) {
  GostHash hash(digest);
  hash.Update(parameter);
  return hash.Finish();
}

void FileScanner::Update(std::string_view data) {
  const std::size_t total = m_heldSize + data.size();
  // With room for H bytes, 10 held and H - 4 arriving, the 6 oldest are released and H stay.
  const std::size_t release = total - std::min(total, m_held.size());
  const std::size_t fromHeld = std::min(release, m_heldSize);
  m_hash.Update({m_held.data(), fromHeld});
  m_hash.Update(data.substr(0, release - fromHeld));
  data.remove_prefix(release - fromHeld);
  std::copy(m_held.begin() + fromHeld, m_held.begin() + m_heldSize, m_held.begin());
  std::copy(data.begin(), data.end(), m_held.begin() + m_heldSize - fromHeld);
  m_heldSize = total - release;
}

FileScan FileScanner::Finish() {
  FileScan scan;
  const std::string_view held(m_held.data(), m_heldSize);
  if (held.size() == m_held.size() && IsRecord(held.substr(sizeof scan.signerValue))) {
    const std::string_view record = held.substr(sizeof scan.signerValue);
    std::copy(record.begin(), record.end(), scan.record.begin());
    std::memcpy(&scan.signerValue, held.data(), sizeof scan.signerValue);
    GostHash covered = m_hash;
    covered.Update(held.substr(0, sizeof scan.signerValue));
    scan.signedDigest = covered.Finish();
    scan.hasRecord = true;
  }
  m_hash.Update(held);
  scan.digest = m_hash.Finish();
  return scan;
}

}  // namespace navt
