// The verifier of GOST R 34.10-2001 signatures and what surrounds it in a signed file: the text
// form of a signature and the marker before it.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "signature/file_format.h"
#include "signature/gost_curve.h"
#include "signature/gost_hash.h"
#include "signature/navt.h"

namespace navt {

// The verifier's answers; each has a result code (CodeOf).
enum class Answer : std::uint8_t {
  kValid = 0,
  kNoKey = 3,
  kKeyAlreadyLoaded = 4,
  kMismatch = 5,
  kZeroR = 6,
  kZeroS = 7,
  kLargeR = 8,
  kLargeS = 9,
  kMissingArgument = 15,
  kBadLength = 16,
};
navt_result CodeOf(Answer answer);

class Verifier {
 public:
  ~Verifier() { UnloadKey(); }

  // 64 bytes, x and y; they must be a point of the curve.
  Answer LoadKey(std::string_view key);
  void UnloadKey();
  // 64 bytes, r and s.
  Answer Verify(const Digest& digest, std::string_view signature) const;

 private:
  std::optional<Point> m_key;
};

// The 64 bytes r, s of a signature text; nothing for a text that is none.
std::optional<std::array<char, kSignatureSize>> DecodeSignature(std::string_view text);

struct MarkerMatch {
  std::size_t length = 0;  // 4, or less for the beginning of a marker at the very end
  std::size_t position = 0;
};
MarkerMatch FindMarker(std::string_view data);

// Checks the signature in a record (kRecordSize bytes) of a file. The key is wiped.
navt_result VerifyRecord(Verifier* verifier, std::string_view record, const Digest& digest,
                         std::span<char> key);

}  // namespace navt
