// The machine's engine for XML documents and style sheets. Neither can make it read, write or ask
// for anything else than the files that it is given.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

namespace windows {

struct XmlDocument;
struct CloseXmlDocument {
  void operator()(XmlDocument* document) const;
};
using XmlDocumentPtr = std::unique_ptr<XmlDocument, CloseXmlDocument>;

// Null for a file that is no document, and for one that would include others.
XmlDocumentPtr LoadXmlDocument(std::u16string_view path);
XmlDocumentPtr CreateXmlDocument();
bool TransformXmlDocument(const XmlDocument& input, const XmlDocument& styleSheet,
                          XmlDocument& output);
// 0 or the reason as an HRESULT.
std::int32_t SaveXmlDocument(const XmlDocument& document, std::u16string_view path);

}  // namespace windows
