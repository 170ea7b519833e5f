// A small pull parser that reads XML where it lies in memory: it makes no document, and tags and
// names are places in the buffer. The caller asks for the next start tag, says whether to pass over
// its content, and has its attributes parsed when it needs them.
//
//   LAX::XmlCursor cursor(text);
//   LAX::ElementTag root;
//   LAX::ReadElement(cursor, root, LAX::kRequired | LAX::kNamed, "settings");
//
// It knows no DOCTYPE and no namespaces, and names are ASCII. Broken text throws XmlException; only
// an end inside of an element's content is a returned code, so that what was read before counts.
#pragma once

#include <exception>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace LAX {

enum ErrorCode : int {
  kOk = 0,
  kInvalidSyntax = -1,
  kInvalidEntity = -2,
  kElementExpected = -3,
  kInvalidTagName = -4,
  kEndTagNotFound = -5,
  kInvalidEndTag = -6,
};
const char* ErrorText(int code);

class XmlException : public std::exception {
 public:
  explicit XmlException(int code) : m_text(ErrorText(code)) {}
  const char* what() const noexcept override { return m_text; }

 private:
  const char* m_text;
};

struct XmlCursor {
  explicit XmlCursor(std::string_view text)
      : position(text.data()), end(text.data() + text.size()) {}

  std::string_view Rest() const { return {position, static_cast<std::size_t>(end - position)}; }

  const char* position;
  const char* end;
  int depth = 0;  // of the content that is passed over
};

struct ElementTag {
  const char* begin = nullptr;  // at its '<'
  const char* end = nullptr;    // behind its '>'
  std::string_view name;

  bool HasContent() const { return end > begin && end[-2] != '/'; }
};

enum class NodeKind {
  kEnd = 1,
  kText = 2,
  kElement = 3,
  kEndTag = 4,
  kComment = 5,
  kCData = 6,
  kInstruction = 7,
  kUnknown = 8,
};

enum ReadFlags : unsigned {
  kRequired = 1,     // an element has to come
  kWithContent = 2,  // pass over its content and its end tag
  kNamed = 8,        // it must have the expected name
  kReportText = 16,  // tell text and CDATA from the end
};

NodeKind NextKind(const XmlCursor& cursor);
// Blanks, comments and processing instructions.
void SkipMisc(XmlCursor& cursor);
// 0 with the next start tag; the kind of what comes in place of one; or a code.
int ReadElement(XmlCursor& cursor, ElementTag& tag, unsigned flags, std::string_view expected = {});
// Stops before the end tag.
int SkipContent(XmlCursor& cursor, const ElementTag& tag);
int ReadElementBody(XmlCursor& cursor, const ElementTag& tag);
std::string_view ReadEndTag(XmlCursor& cursor);
// What is within a comment, a CDATA section or a processing instruction.
std::string_view ReadSpecial(XmlCursor& cursor, NodeKind kind);

using Attributes = std::vector<std::pair<std::string, std::string>>;
Attributes ParseAttributes(const ElementTag& tag);
// Appends. What is no valid reference stays as it is; false when one was malformed.
bool DecodeEntities(std::string_view text, std::string& decoded);
std::string FindAttribute(const Attributes& attributes, std::string_view name,
                          std::string_view defaultValue = {});

}  // namespace LAX
