// Takes anything for a URL, and what is made of that once more.
//
// Watches: url.cpp
#include "qon/url.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  const std::u16string text(data, data + size);
  try {
    const std::u16string written = qon::network::Url(text).ToString();
    qon::network::Url(written).ToString();
  } catch (const qon::network::UrlSyntaxError&) {
  }
  return 0;
}
