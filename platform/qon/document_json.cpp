// A record of a type that its field does not tell has a member "$type".
#include <nlohmann/json.hpp>

#include "platform/qon/document.h"
#include "platform/qon/value_bytes.h"
#include "qon/utf.h"

namespace fake {
namespace {

using Json = nlohmann::ordered_json;
using qon::StorageContent;

// Read as a type only where its value is a whole number without a minus sign; another value under
// this name becomes a member.
constexpr const char* kTypeMember = "$type";

// Some kinds are not told apart afterwards: a date comes back as a number, a blob as wide text of
// hex digits, and an empty value as null.
Json MakeValue(const qon::variant_t& value) {
  return value.Visit([]<class T>(const T& v) -> Json {
    if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, std::string>) {
      return v;
    } else if constexpr (std::is_same_v<T, std::u16string>) {
      return qon::ToUtf8(v);
    } else if constexpr (std::is_same_v<T, qon::DateValue>) {
      return v.value;
    } else if constexpr (std::is_same_v<T, qon::Blob>) {
      return ToHex(ToBytes(v));
    } else {
      return nullptr;
    }
  });
}

Json MakeNode(const StorageContent& content, bool isRoot) {
  Json json = content.isList ? Json::array() : Json::object();
  if (content.type != 0 && !isRoot) json[kTypeMember] = content.type;
  for (const auto& member : content.members) {
    Json value = member.node ? MakeNode(*member.node, false) : MakeValue(member.value);
    if (content.isList) {
      json.push_back(std::move(value));
    } else {
      json[member.name] = std::move(value);
    }
  }
  return json;
}

// Builds the content while the text is read, so that nothing is made of a document that goes on
// nesting.
class Builder {
 public:
  explicit Builder(StorageContent& root) : m_root(root) {}

  bool null() { return Add(qon::Null()); }
  bool boolean(bool value) { return Add(value); }
  bool number_integer(std::int64_t value) { return Add(value); }
  // The parser sends whole numbers here and negative ones to number_integer. A "$type" of 7 gives
  // the open node the type 7 and adds no member; the key is cleared because Add, which would empty
  // it, is not called.
  bool number_unsigned(std::uint64_t value) {
    if (m_key == kTypeMember && !m_open.empty()) {
      m_open.back()->type = static_cast<qon::SerialId>(value);
      m_key.clear();
      return true;
    }
    return Add(value);
  }
  bool number_float(double value, const std::string&) { return Add(value); }
  bool string(std::string& value) { return Add(qon::FromUtf8(value)); }
  bool binary(Json::binary_t&) { return false; }
  bool key(std::string& key) {
    m_key = std::move(key);
    return true;
  }
  bool start_object(std::size_t) { return Open(false); }
  bool start_array(std::size_t) { return Open(true); }
  bool end_object() { return Close(); }
  bool end_array() { return Close(); }
  bool parse_error(std::size_t, const std::string&, const Json::exception&) { return false; }

  bool IsTooDeep() const { return m_open.size() == kMaximumDepth; }

 private:
  bool Add(qon::variant_t value) {
    if (m_open.empty()) return false;  // only a node may be a document
    // Taking the key empties it, so the items of a list have no name.
    m_open.back()->members.push_back({std::exchange(m_key, {}), std::move(value), nullptr});
    return true;
  }
  // The first node fills m_root. A deeper one is first added to its parent as an empty member,
  // which uses up the key, and then gets its content. With 100 nodes open, the next is refused.
  bool Open(bool isList) {
    if (IsTooDeep()) return false;
    StorageContent* node = &m_root;
    if (!m_open.empty()) {
      Add({});
      node = (m_open.back()->members.back().node = std::make_shared<StorageContent>()).get();
    }
    node->isList = isList;
    m_open.push_back(node);
    return true;
  }
  bool Close() {
    m_open.pop_back();
    return true;
  }

  StorageContent& m_root;
  // The path from the root to the node being read. The pointers stay good while member lists grow,
  // as a nested node lives behind a shared pointer.
  std::vector<StorageContent*> m_open;
  std::string m_key;
};

}  // namespace

// JSON is Unicode text: what is no text in a narrow string is replaced.
std::string ToJson(const StorageContent& content) {
  // The default handler would throw at broken UTF-8. The -1 keeps the document on one line.
  return MakeNode(content, true).dump(-1, ' ', false, Json::error_handler_t::replace);
}

qon::result_t FromJson(std::string_view json, StorageContent& content) {
  content = {};
  Builder builder(content);
  if (Json::sax_parse(json, &builder)) return qon::sOk;
  // A refused Open leaves the path as it was, so the builder can still tell that nesting stopped
  // the parser.
  return builder.IsTooDeep() ? qon::eInvalidSize : qon::eInvalidArgument;
}

}  // namespace fake
