// Scans any bytes for a signature block, in one portion and in several, which must find the same.
// The first byte sets the size of the portions.
//
// Watches: file_scan.cpp gost_hash.cpp gost_signature.cpp gost_curve.cpp
#include <cstdlib>

#include "signature/file_scan.h"
#include "signature/gost_signature.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  if (size == 0) return 0;
  const std::size_t portion = static_cast<unsigned char>(data[0]) + 1;
  const std::string_view input(data + 1, size - 1);

  navt::FileScanner whole, parts;
  whole.Update(input);
  for (std::size_t at = 0; at < input.size(); at += portion)
    parts.Update(input.substr(at, portion));
  const navt::FileScan a = whole.Finish(), b = parts.Finish();
  if (a.digest != b.digest || a.hasRecord != b.hasRecord) std::abort();
  if (a.hasRecord && (a.signedDigest != b.signedDigest || a.record != b.record)) std::abort();
  if (a.hasRecord) {
    navt::Verifier verifier;
    char key[navt::kKeySize] = {1};
    if (navt::VerifyRecord(&verifier, {a.record.data(), a.record.size()}, a.signedDigest, key) ==
        NAVT_OK) {
      std::abort();
    }
  }

  const navt::MarkerMatch match = navt::FindMarker(input);
  if (input.substr(match.position, match.length) !=
      navt::kSignatureMarker.substr(0, match.length)) {
    std::abort();
  }
  return 0;
}
