// Clears the signature fields of anything that may pass for a program image.
//
// Watches: image.cpp
#include <cstdlib>

#include "signature/module_check.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  signature::Buffer image(data, data + size);
  if (signature::ClearImageSignatureFields(image) != signature::kModuleVerified) return 0;
  // Once is enough: what is cleared says nothing about where it stands.
  const signature::Buffer cleared = image;
  signature::ClearImageSignatureFields(image);
  if (image != cleared) std::abort();
  return 0;
}
