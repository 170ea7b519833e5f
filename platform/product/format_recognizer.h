// Tells by a file's content which format it has.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/qon/stream.h"

namespace product {

using qon::result_t;

struct RecognizedFormat {
  std::uint32_t id = 0;
  std::string shortName;
};

struct IIoRecognizer : qon::IObject {
  // "False" when it knows nothing of the kind.
  virtual result_t Recognize(qon::IStream* content, RecognizedFormat& format) {
    return qon::eNotImplemented;
  }
};
struct IFormatRecognizer : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x326456FA;
  static constexpr std::uint32_t kAllCategories = 0xFFFFFFFF;
  virtual result_t CreateRecognizer(const std::vector<std::uint32_t>& categories,
                                    IIoRecognizer** recognizer) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
