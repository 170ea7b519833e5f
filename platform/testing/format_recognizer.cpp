/*
 * Tells zip archives and exe programs apart by the first bytes of a stream; a factory in every
 * host hands out the recognizer.
 */
#include "platform/product/format_recognizer.h"

#include <string_view>

#include "platform/testing/host_service.h"

namespace fake {
namespace {

using qon::QON_SUCCEEDED;

struct Format {
  std::string_view signature;
  std::uint32_t id;
  const char* shortName;
};
constexpr Format kFormats[] = {{"PK\x03\x04", 0x00529C9A, "zip"}, {"MZ", 0x0000009C, "exe"}};

// Knows archives and programs by their first bytes.
class IoRecognizer final : public qon::Object<product::IIoRecognizer> {
 public:
  qon::result_t Recognize(qon::IStream* content, product::RecognizedFormat& format) override {
    char start[4];
    std::uint32_t read = 0;
    // Goes back to the beginning, wherever the caller left the stream.
    qon::result_t result = content->Seek(qon::IStream::kStart, 0, nullptr);
    if (QON_SUCCEEDED(result)) result = content->Read(start, sizeof(start), &read);
    if (!QON_SUCCEEDED(result)) return result;
    for (const Format& known : kFormats) {
      // Compares no more than the bytes read, so a stream that holds just "M" matches nothing and
      // ends in sFalse, while "MZ" alone is an exe.
      if (!std::string_view(start, read).starts_with(known.signature)) continue;
      format = {known.id, known.shortName};
      return qon::sOk;
    }
    return qon::sFalse;
  }
};

class FormatRecognizer final : public qon::Object<product::IFormatRecognizer> {
 public:
  // Detach passes the reference on to the caller, who has to release it.
  qon::result_t CreateRecognizer(const std::vector<std::uint32_t>&,
                                 product::IIoRecognizer** recognizer) override {
    *recognizer = qon::MakeObject<IoRecognizer>().Detach();
    return qon::sOk;
  }
};

const HostService<FormatRecognizer, product::IFormatRecognizer> kService;

}  // namespace
}  // namespace fake
