// A member is an element of its name. What isn't plain wide text says what it is:
//
//   <record serid="0xa74ac37f">
//     <useNyq type="bool">1</useNyq>
//     <versionOfAcceptedEula>16.0.1</versionOfAcceptedEula>
//   </record>
#include <tinyxml2.h>

#include <charconv>

#include "platform/qon/document.h"
#include "platform/qon/value_bytes.h"
#include "qon/utf.h"

namespace fake {
namespace {

using qon::result_t;
using qon::StorageContent;
using qon::variant_t;
using tinyxml2::XMLElement;

// Written for the root; the reader takes a root of another name as well.
constexpr const char* kRootName = "record";
// Used for members whose own name is empty or does not pass IsElementName.
constexpr const char* kElementName = "item";
constexpr const char* kNodeType = "node";
constexpr const char* kListType = "list";
// Text that an XML parser would not give back as it was: its bytes stand in its place.
constexpr const char* kHexWideText = "hexwide";
constexpr const char* kHexText = "hextext";

// The whole text must be one number within the range of its type: 12x, an empty text and 300 for
// int8 are refused. The value is overwritten even then, so callers must heed the result.
template <class Number>
bool ReadNumber(std::string_view text, variant_t& value) {
  Number number{};
  const auto end = std::from_chars(text.data(), text.data() + text.size(), number);
  value = number;
  return end.ec == std::errc() && end.ptr == text.data() + text.size();
}

bool ReadBool(std::string_view text, variant_t& value) {
  value = text == "1";
  return text == "0" || text == "1";
}

// Goes through an unsigned 64-bit number, so a date with a minus sign is refused.
bool ReadDate(std::string_view text, variant_t& value) {
  std::uint64_t date = 0;
  if (!ReadNumber<std::uint64_t>(text, value) || !value.ToNumber(date)) return false;
  value = qon::DateValue{date};
  return true;
}

bool ReadText(std::string_view text, variant_t& value) {
  value = std::string(text);
  return true;
}

bool ReadWideText(std::string_view text, variant_t& value) {
  auto wide = qon::TryFromUtf8(text);
  if (wide) value = *std::move(wide);
  return wide.has_value();
}

template <variant_t::Type type>
bool ReadHex(std::string_view text, variant_t& value) {
  const auto bytes = FromHex(text);
  return bytes && FromBytes(type, *bytes, value);
}

struct Kind {
  const char* name;
  variant_t::Type type;
  bool (*read)(std::string_view text, variant_t& value);
};

// WriteValue searches by type, ReadValue by name. Plain wide text has no row, since it is written
// without a type. Narrow text has two, which does not disturb WriteValue, as it deals with texts
// before it searches.
constexpr Kind kKinds[] = {
    {"empty", variant_t::kEmpty, ReadHex<variant_t::kEmpty>},
    {"null", variant_t::kNull, ReadHex<variant_t::kNull>},
    {"bool", variant_t::kBool, ReadBool},
    {"int8", variant_t::kInt8, ReadNumber<std::int8_t>},
    {"int16", variant_t::kInt16, ReadNumber<std::int16_t>},
    {"int32", variant_t::kInt32, ReadNumber<std::int32_t>},
    {"int64", variant_t::kInt64, ReadNumber<std::int64_t>},
    {"uint8", variant_t::kUInt8, ReadNumber<std::uint8_t>},
    {"uint16", variant_t::kUInt16, ReadNumber<std::uint16_t>},
    {"uint32", variant_t::kUInt32, ReadNumber<std::uint32_t>},
    {"uint64", variant_t::kUInt64, ReadNumber<std::uint64_t>},
    {"real", variant_t::kDouble, ReadNumber<double>},
    {"date", variant_t::kDate, ReadDate},
    {"blob", variant_t::kBlob, ReadHex<variant_t::kBlob>},
    {"text", variant_t::kText, ReadText},
    {kHexText, variant_t::kText, ReadHex<variant_t::kText>},
    {kHexWideText, variant_t::kWideText, ReadHex<variant_t::kWideText>},
};

// Stricter than XML itself: a name such as "1st" or "a b" goes into an attribute instead. Taking
// unsigned char keeps bytes above 127 within what isalpha accepts.
bool IsElementName(std::string_view name) {
  const auto begins = [](unsigned char c) { return std::isalpha(c) || c == '_'; };
  const auto goesOn = [&](unsigned char c) {
    return begins(c) || std::isdigit(c) || c == '-' || c == '.';
  };
  return !name.empty() && begins(name[0]) && std::all_of(name.begin(), name.end(), goesOn);
}

// The parser drops text made of blanks alone and turns a carriage return into a line feed; other
// control characters and broken UTF-8 have no place in XML. Empty text passes, because ReadValue
// takes a missing text as empty.
bool SurvivesAsText(std::string_view text) {
  const auto isInk = [](unsigned char c) { return c > 0x20; };
  const auto isSafe = [](unsigned char c) { return c >= 0x20 || c == '\n' || c == '\t'; };
  return (text.empty() || std::any_of(text.begin(), text.end(), isInk)) &&
         std::all_of(text.begin(), text.end(), isSafe) && qon::TryFromUtf8(text).has_value();
}

// A null type writes no attribute, which the reader takes for wide text. The hex is made of the
// value's own bytes, not of the UTF-8 text.
void WriteText(XMLElement& element, const std::string& text, const variant_t& value,
               const char* type, const char* hexType) {
  const bool survives = SurvivesAsText(text);
  if (const char* usedType = survives ? type : hexType) element.SetAttribute("type", usedType);
  // The temporary hex string lives until the call has ended, and SetText copies it.
  element.SetText(survives ? text.c_str() : ToHex(ToBytes(value)).c_str());
}

std::string PlainText(const variant_t& value) {
  return value.Visit([]<class T>(const T& v) -> std::string {
    // Comes before the other numbers because bool is arithmetic too, and to_chars does not take
    // it.
    if constexpr (std::is_same_v<T, bool>) {
      return v ? "1" : "0";
    } else if constexpr (std::is_arithmetic_v<T>) {
      // A double gets the shortest form that reads back as the same number, at most 24 characters.
      // No end mark is written, so the returned pointer tells where the text ends.
      char text[32];
      return {text, std::to_chars(text, std::end(text), v).ptr};
    } else if constexpr (std::is_same_v<T, qon::DateValue>) {
      return std::to_string(v.value);
    } else if constexpr (std::is_same_v<T, qon::Blob>) {
      return ToHex(ToBytes(v));
    } else {
      return {};
    }
  });
}

void WriteValue(XMLElement& element, const variant_t& value) {
  if (const auto* wide = value.GetIf<std::u16string>()) {
    return WriteText(element, qon::ToUtf8(*wide), value, nullptr, kHexWideText);
  }
  if (const auto* text = value.GetIf<std::string>()) {
    return WriteText(element, *text, value, "text", kHexText);
  }
  for (const Kind& kind : kKinds) {
    if (kind.type == value.GetType()) element.SetAttribute("type", kind.name);
  }
  element.SetText(PlainText(value).c_str());
}

void WriteNode(XMLElement& element, const StorageContent& content) {
  if (content.type != 0) {
    // Room for the prefix, eight hex digits and the end mark: 0xa74ac37f fills it wholly.
    char serid[11] = "0x";
    *std::to_chars(serid + 2, std::end(serid), content.type, 16).ptr = '\0';
    element.SetAttribute("serid", serid);
  }
  for (const auto& member : content.members) {
    const bool named = IsElementName(member.name);
    XMLElement& child = *element.InsertNewChildElement(named ? member.name.c_str() : kElementName);
    if (!named && !content.isList) child.SetAttribute("name", member.name.c_str());
    if (member.node) {
      // The parent says what kind of node the child is, since WriteNode does not do so for its own
      // element; for the root, ToXml does it.
      child.SetAttribute("type", member.node->isList ? kListType : kNodeType);
      WriteNode(child, *member.node);
    } else {
      WriteValue(child, member.value);
    }
  }
}

result_t ReadValue(const XMLElement& element, const char* type, variant_t& value) {
  // GetText gives null for an element without text, which is how an empty string comes back.
  const std::string_view text = element.GetText() ? element.GetText() : "";
  if (!type) return ReadWideText(text, value) ? qon::sOk : qon::eInvalidArgument;
  for (const Kind& kind : kKinds) {
    if (std::string_view(type) == kind.name) {
      return kind.read(text, value) ? qon::sOk : qon::eInvalidArgument;
    }
  }
  return qon::eInvalidArgument;
}

// The caller must have set isList, which decides whether names are kept. On failure the content
// holds what was read until then.
result_t ReadNode(const XMLElement& element, StorageContent& content, int depth) {
  // The root counts as 1, so 100 levels are read and the next is refused.
  if (depth > kMaximumDepth) return qon::eInvalidSize;
  const char* serid = element.Attribute("serid");
  // Base 16 takes the number with or without 0x; text that is no number gives 0.
  if (serid) content.type = static_cast<qon::SerialId>(std::strtoul(serid, nullptr, 16));
  const XMLElement* child = element.FirstChildElement();
  for (; child; child = child->NextSiblingElement()) {
    auto& member = content.members.emplace_back();
    const char* name = child->Attribute("name");
    // The attribute wins, because the element's name may be just the general one for names that
    // XML does not take.
    if (!content.isList) member.name = name ? name : child->Name();
    const char* type = child->Attribute("type");
    const bool isList = type && std::string_view(type) == kListType;
    // Documents that people write need not say that a node is one.
    const bool isNode =
        type ? std::string_view(type) == kNodeType : child->FirstChildElement() != nullptr;
    result_t result;
    if (isList || isNode) {
      member.node = std::make_shared<StorageContent>();
      member.node->isList = isList;
      result = ReadNode(*child, *member.node, depth + 1);
    } else {
      result = ReadValue(*child, type, member.value);
    }
    if (result != qon::sOk) return result;
  }
  return qon::sOk;
}

}  // namespace

std::string ToXml(const StorageContent& content) {
  tinyxml2::XMLDocument document;
  document.InsertEndChild(document.NewDeclaration());
  XMLElement* root = document.NewElement(kRootName);
  document.InsertEndChild(root);
  if (content.isList) root->SetAttribute("type", kListType);
  WriteNode(*root, content);
  tinyxml2::XMLPrinter printer;
  document.Print(&printer);
  return printer.CStr();
}

result_t FromXml(std::string_view xml, StorageContent& content) {
  content = {};
  tinyxml2::XMLDocument document;
  const tinyxml2::XMLError error = document.Parse(xml.data(), xml.size());
  // The parser has a nesting limit of its own and meets it before ReadNode starts; both limits
  // give the same result.
  if (error == tinyxml2::XML_ELEMENT_DEPTH_EXCEEDED) return qon::eInvalidSize;
  const XMLElement* root = document.RootElement();
  if (error != tinyxml2::XML_SUCCESS || !root) return qon::eInvalidArgument;
  const char* type = root->Attribute("type");
  content.isList = type && std::string_view(type) == kListType;
  return ReadNode(*root, content, 1);
}

}  // namespace fake
