/*
 * Reads XML by moving a cursor over text that the caller keeps in memory. ReadElement finds the
 * next start tag and, if asked, passes over the content through ReadElementBody and SkipContent,
 * which calls ReadElement again for nested elements; the cursor's depth limits this recursion.
 * Tags and names point into the text, so it must outlive them. Attributes are parsed later from
 * the tag's own bytes, and only there are references decoded into strings of their own.
 */
#include "xml_pull_parser.h"

#include <algorithm>
#include <cstdint>

namespace LAX {
namespace {

// Deeper content would exhaust the stack.
constexpr int kDeepest = 256;

constexpr std::string_view kCommentOpening = "<!--";
constexpr std::string_view kCDataOpening = "<![CDATA[";
constexpr std::string_view kInstructionOpening = "<?";

bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
// With ':' allowed, a prefix is simply a part of the name. Bytes above 0x7F are refused.
bool IsNameStart(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':';
}
bool IsNameCharacter(char c) { return IsNameStart(c) || IsDigit(c) || c == '-' || c == '.'; }

void SkipBlanks(XmlCursor& cursor) {
  cursor.position = std::find_if_not(cursor.position, cursor.end, IsBlank);
}

// Moves only when the whole text is there, so a failed try costs nothing.
bool Skip(XmlCursor& cursor, std::string_view text) {
  if (!cursor.Rest().starts_with(text)) return false;
  cursor.position += text.size();
  return true;
}

void Require(XmlCursor& cursor, std::string_view text, int error) {
  if (!Skip(cursor, text)) throw XmlException(error);
}

std::string_view ReadName(XmlCursor& cursor) {
  const char* const begin = cursor.position;
  if (begin == cursor.end || !IsNameStart(*begin)) throw XmlException(kInvalidSyntax);
  cursor.position = std::find_if_not(begin, cursor.end, IsNameCharacter);
  return {begin, static_cast<std::size_t>(cursor.position - begin)};
}

// Gives what lies before the text, and goes behind it.
std::string_view ReadUpTo(XmlCursor& cursor, std::string_view text, int error) {
  const std::string_view rest = cursor.Rest();
  const std::size_t length = rest.find(text);
  if (length == rest.npos) throw XmlException(error);
  cursor.position += length + text.size();
  return rest.substr(0, length);
}

// The highest that AppendUtf8 can write with its three bytes.
constexpr std::uint32_t kHighestCodePoint = 0xFFFF;

// Numbers that are too high are cut to one that is too high.
bool ParseCodePoint(std::string_view digits, std::uint32_t base, std::uint32_t& number) {
  number = 0;
  for (const char c : digits) {
    // Starts as a value that no digit of this base has, so any other character fails the test
    // below, as does 'b' in base 10.
    std::uint32_t digit = base;
    if (IsDigit(c)) digit = c - '0';
    if (c >= 'a' && c <= 'f') digit = c - 'a' + 10;
    if (c >= 'A' && c <= 'F') digit = c - 'A' + 10;
    if (digit >= base) return false;
    // The cut at 0x10000 keeps the next product within 32 bits, however many digits follow.
    number = std::min(number * base + digit, kHighestCodePoint + 1);
  }
  return true;
}

// 0xE9 gives C3 A9, and 0x20AC gives E2 82 AC. The last byte is formed alike for both lengths.
void AppendUtf8(std::uint32_t codePoint, std::string& text) {
  if (codePoint <= 0x7F) {
    text += static_cast<char>(codePoint);
    return;
  }
  if (codePoint <= 0x7FF) {
    text += static_cast<char>(0xC0 | codePoint >> 6);
  } else {
    text += static_cast<char>(0xE0 | codePoint >> 12);
    text += static_cast<char>(0x80 | (codePoint >> 6 & 0x3F));
  }
  text += static_cast<char>(0x80 | (codePoint & 0x3F));
}

char FindNamedEntity(std::string_view name) {
  if (name == "lt") return '<';
  if (name == "gt") return '>';
  if (name == "amp") return '&';
  if (name == "apos") return '\'';
  if (name == "quot") return '"';
  return 0;
}

// `reference` stands between '&' and ';'.
bool DecodeReference(std::string_view reference, std::string& decoded) {
  // Puts the reference back as it stood, with the '&' and ';' that the caller has cut off.
  const auto keep = [&] { ((decoded += '&') += reference) += ';'; };
  // Also makes sure that reference[1] exists below.
  if (reference.size() < 2) return keep(), true;
  if (reference[0] == '#') {
    // Only a small x marks hexadecimal; "&#X41;" is kept and counts as malformed.
    const bool isHex = reference[1] == 'x';
    std::uint32_t codePoint = 0;
    const bool isNumber =
        ParseCodePoint(reference.substr(isHex ? 2 : 1), isHex ? 16 : 10, codePoint);
    // "&#0;" is kept but well formed, so no NUL gets into the text by a reference.
    if (!isNumber || codePoint == 0) return keep(), isNumber;
    // A number that is too high vanishes from the text and still counts as well formed.
    if (codePoint <= kHighestCodePoint) AppendUtf8(codePoint, decoded);
    return true;
  }
  if (const char character = FindNamedEntity(reference)) return decoded += character, true;
  // An unknown name is malformed only when it is longer than the longest known ones: "&foo;"
  // passes, "&hellip;" does not.
  return keep(), reference.size() <= 4;
}

}  // namespace

// Gives literals only, so XmlException can keep the bare pointer.
const char* ErrorText(int code) {
  switch (code) {
    case kOk:
      return "XML:OK";
    case kInvalidSyntax:
      return "XML:invalid syntax";
    case kInvalidEntity:
      return "XML:invalid entity";
    case kElementExpected:
      return "XML:element expected";
    case kInvalidTagName:
      return "XML:invalid tag name";
    case kEndTagNotFound:
      return "XML:ending tag not found";
    case kInvalidEndTag:
      return "XML:invalid ending tag";
    default:
      return "XML:unknown error";
  }
}

// Only looks, and skips no blanks: a blank before a tag is text. A DOCTYPE and a lone '<' at the
// end are kUnknown.
NodeKind NextKind(const XmlCursor& cursor) {
  const std::string_view rest = cursor.Rest();
  if (rest.empty()) return NodeKind::kEnd;
  if (rest[0] != '<') return NodeKind::kText;
  if (rest.size() < 2) return NodeKind::kUnknown;
  if (rest[1] == '/') return NodeKind::kEndTag;
  if (IsNameStart(rest[1])) return NodeKind::kElement;
  if (rest.starts_with(kCommentOpening)) return NodeKind::kComment;
  if (rest.starts_with(kCDataOpening)) return NodeKind::kCData;
  if (rest.starts_with(kInstructionOpening)) return NodeKind::kInstruction;
  return NodeKind::kUnknown;
}

void SkipMisc(XmlCursor& cursor) {
  for (;;) {
    SkipBlanks(cursor);
    const NodeKind kind = NextKind(cursor);
    if (kind != NodeKind::kComment && kind != NodeKind::kInstruction) return;
    // Moves on or throws, so the loop comes to an end.
    ReadSpecial(cursor, kind);
  }
}

int ReadElement(XmlCursor& cursor, ElementTag& tag, unsigned flags, std::string_view expected) {
  // Emptied first and filled only from a complete tag, so after a failure the caller holds no
  // half-read one.
  tag = {};
  SkipMisc(cursor);
  const NodeKind kind = NextKind(cursor);
  if (kind != NodeKind::kElement) {
    if (flags & kRequired) throw XmlException(kElementExpected);
    const bool isText = kind == NodeKind::kText || kind == NodeKind::kCData;
    // Kinds are positive and error codes negative, so the caller can tell them from kOk. An end
    // tag is reported as kEnd too.
    return static_cast<int>((flags & kReportText) && isText ? kind : NodeKind::kEnd);
  }
  ElementTag found;
  found.begin = cursor.position++;
  found.name = ReadName(cursor);
  if ((flags & kNamed) && found.name != expected) throw XmlException(kInvalidTagName);
  // Takes the first '>', even one within quotes: in "<a href='x>y'/>" the tag ends behind the x.
  ReadUpTo(cursor, ">", kEndTagNotFound);
  found.end = cursor.position;
  tag = found;
  return flags & kWithContent ? ReadElementBody(cursor, tag) : kOk;
}

int SkipContent(XmlCursor& cursor, const ElementTag& tag) {
  if (!tag.HasContent()) return kOk;
  ElementTag nested;
  for (;;) {
    switch (const NodeKind kind = NextKind(cursor)) {
      case NodeKind::kElement:
        // The result can be ignored: if the text ended inside the nested element, the cursor is at
        // the end and the next round returns the code.
        ReadElement(cursor, nested, kRequired | kWithContent);
        break;
      case NodeKind::kEndTag:
        return kOk;
      case NodeKind::kEnd:
        return kElementExpected;
      case NodeKind::kUnknown:
        throw XmlException(kEndTagNotFound);
      case NodeKind::kText:
        // The text does not start with '<', so this moves by at least one character.
        cursor.position = std::find(cursor.position, cursor.end, '<');
        break;
      default:
        ReadSpecial(cursor, kind);
    }
  }
}

int ReadElementBody(XmlCursor& cursor, const ElementTag& tag) {
  if (!tag.HasContent()) return kOk;
  // Each level of content takes several stack frames. Level 257 throws before the stack can run
  // out.
  if (++cursor.depth > kDeepest) throw XmlException(kEndTagNotFound);
  const int skipped = SkipContent(cursor, tag);
  --cursor.depth;
  if (skipped != kOk) return skipped;
  // In "<a><b></a>" the content of b ends at "</a>", and the names differ.
  if (ReadEndTag(cursor) != tag.name) throw XmlException(kEndTagNotFound);
  return kOk;
}

std::string_view ReadEndTag(XmlCursor& cursor) {
  SkipBlanks(cursor);
  Require(cursor, "</", kEndTagNotFound);
  const std::string_view name = ReadName(cursor);
  SkipBlanks(cursor);
  Require(cursor, ">", kInvalidSyntax);
  return name;
}

// `kind` has to be what NextKind found at the cursor; for another one the opening does not match
// and it throws.
std::string_view ReadSpecial(XmlCursor& cursor, NodeKind kind) {
  SkipBlanks(cursor);
  switch (kind) {
    case NodeKind::kComment: {
      Require(cursor, kCommentOpening, kInvalidEntity);
      // The comment's text ends at the first "--". What stands between that and the next '>' is
      // passed over, so "<!-- a -- >" is accepted.
      const std::string_view comment = ReadUpTo(cursor, "--", kInvalidSyntax);
      ReadUpTo(cursor, ">", kInvalidSyntax);
      return comment;
    }
    case NodeKind::kCData:
      Require(cursor, kCDataOpening, kInvalidEntity);
      return ReadUpTo(cursor, "]]>", kInvalidSyntax);
    case NodeKind::kInstruction:
      Require(cursor, kInstructionOpening, kInvalidEntity);
      return ReadUpTo(cursor, "?>", kInvalidSyntax);
    default:
      throw XmlException(kInvalidEntity);
  }
}

Attributes ParseAttributes(const ElementTag& tag) {
  Attributes attributes;
  if (!tag.begin) return attributes;
  // From behind the name to before the '>', so no search can run out of the tag.
  XmlCursor cursor({tag.name.end(), tag.end - 1});
  for (;;) {
    const char* const before = cursor.position;
    SkipBlanks(cursor);
    if (cursor.position == cursor.end || *cursor.position == '/' || *cursor.position == '?') {
      return attributes;
    }
    // No blank was skipped although more follows, as in "b='1'c='2'". The check stands behind the
    // one for the end, since "<a/>" needs no blank.
    if (cursor.position == before) throw XmlException(kInvalidSyntax);
    const std::string_view name = ReadName(cursor);
    SkipBlanks(cursor);
    Require(cursor, "=", kInvalidSyntax);
    SkipBlanks(cursor);
    // Taken through a view, which is empty at the end of the tag where reading a character would
    // go too far.
    const std::string_view quote = cursor.Rest().substr(0, 1);
    if (quote != "\"" && quote != "'") throw XmlException(kInvalidSyntax);
    ++cursor.position;
    // Searches for the same quote that opened the value, so the other one may stand inside it.
    const std::string_view value = ReadUpTo(cursor, quote, kInvalidSyntax);
    // Repeated names are all kept, in their order.
    auto& [decodedName, decodedValue] = attributes.emplace_back();
    DecodeEntities(name, decodedName);
    DecodeEntities(value, decodedValue);
  }
}

bool DecodeEntities(std::string_view text, std::string& decoded) {
  bool isWellFormed = true;
  for (;;) {
    const std::size_t begin = text.find('&');
    // Without a '&' or a ';' behind it the rest is copied as it is, so "a & b" is well formed.
    const std::size_t end = begin == text.npos ? begin : text.find(';', begin);
    if (end == text.npos) {
      decoded += text;
      return isWellFormed;
    }
    decoded += text.substr(0, begin);
    // &= evaluates its right side always, so decoding goes on after a malformed reference.
    isWellFormed &= DecodeReference(text.substr(begin + 1, end - begin - 1), decoded);
    text.remove_prefix(end + 1);
  }
}

std::string FindAttribute(const Attributes& attributes, std::string_view name,
                          std::string_view defaultValue) {
  // Names are compared exactly, and the first of repeated ones counts.
  const auto found = std::find_if(attributes.begin(), attributes.end(),
                                  [name](const auto& pair) { return pair.first == name; });
  return found == attributes.end() ? std::string(defaultValue) : found->second;
}

}  // namespace LAX
