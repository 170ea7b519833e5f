// Reads anything as XML, element by element with all attributes.
//
// Watches: xml_pull_parser.cpp
#include <cstdint>
#include <cstdlib>

#include "xml_pull_parser.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  // The first byte chooses how elements are read.
  LAX::XmlCursor cursor({reinterpret_cast<const char*>(data) + 1, size - 1});
  LAX::ElementTag tag;
  try {
    while (LAX::ReadElement(cursor, tag, data[0], "a") == LAX::kOk) {
      if (cursor.position > cursor.end || tag.end > cursor.end) std::abort();
      LAX::FindAttribute(LAX::ParseAttributes(tag), "a");
    }
  } catch (const LAX::XmlException&) {
  }
  return 0;
}
