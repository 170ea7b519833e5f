// Reads a file once for both of its digests (file_format.h): the one by which catalogues list it,
// over all of it, and the one that its signature covers. The last bytes are held back until it is
// known that they are the last, so that a signature counts only where nothing follows it.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "signature/file_format.h"
#include "signature/gost_hash.h"

namespace navt {

// Hashes a parameter of an object into its digests.
Digest FoldIn(const Digest& digest, std::string_view parameter);

struct FileScan {
  Digest digest;
  Digest signedDigest;
  std::array<char, kRecordSize> record;
  std::uint64_t signerValue = 0;
  bool hasRecord = false;

  void FoldInParameter(std::string_view parameter) {
    digest = FoldIn(digest, parameter);
    signedDigest = FoldIn(signedDigest, parameter);
  }
};

class FileScanner {
 public:
  void Update(std::string_view data);
  FileScan Finish();

 private:
  GostHash m_hash;
  std::array<char, kSignatureBlockSize> m_held;
  std::size_t m_heldSize = 0;
};

}  // namespace navt
