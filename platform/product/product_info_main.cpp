// The library "product_info.dll".
#include "platform/product/product_info.h"

// C linkage keeps the exported name unmangled. The record's previous content is replaced by the
// header's defaults.
extern "C" [[gnu::visibility("default")]] std::uint32_t GetProductVersionInfo(
    product::ProductVersionRecord* record) {
  *record = {};
  return 0;
}
