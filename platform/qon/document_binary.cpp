// The version, then the root node. A node is the id of its record's type, whether it is a list, the
// number of its members and the members; a member is its name, its kind, and its node or the bytes
// of its value. Names and values begin with their length.
#include "platform/qon/counted_bytes.h"
#include "platform/qon/document.h"
#include "platform/qon/value_bytes.h"

namespace fake {
namespace {

using qon::result_t;
using qon::StorageContent;

constexpr char kVersion = 1;
constexpr std::uint64_t kNode = 0xFFFF;  // a member's kind is this or the type of its value

void WriteNode(const StorageContent& content, std::string& out) {
  WriteNumber(content.type, out);
  WriteNumber(content.isList, out);
  WriteNumber(content.members.size(), out);
  for (const auto& member : content.members) {
    WriteBytes(member.name, out);
    if (member.node) {
      WriteNumber(kNode, out);
      WriteNode(*member.node, out);
    } else {
      WriteNumber(member.value.GetType(), out);
      WriteBytes(ToBytes(member.value), out);
    }
  }
}

class Input : public CountedInput {
 public:
  using CountedInput::CountedInput;

  result_t ReadNode(StorageContent& content, int depth) {
    if (depth > kMaximumDepth) return qon::eInvalidSize;
    std::uint64_t type, isList, count;
    if (!ReadNumber(type) || !ReadNumber(isList) || !ReadNumber(count)) return qon::eInvalidSize;
    content.type = static_cast<qon::SerialId>(type);
    content.isList = isList != 0;
    for (; count != 0; --count) {
      const result_t result = ReadMember(content.members.emplace_back(), depth);
      if (result != qon::sOk) return result;
    }
    return qon::sOk;
  }

 private:
  result_t ReadMember(StorageContent::Member& member, int depth) {
    std::string_view name, value;
    std::uint64_t kind;
    if (!ReadBytes(name) || !ReadNumber(kind)) return qon::eInvalidSize;
    member.name = name;
    if (kind == kNode) {
      member.node = std::make_shared<StorageContent>();
      return ReadNode(*member.node, depth + 1);
    }
    if (!ReadBytes(value)) return qon::eInvalidSize;
    const auto type = static_cast<qon::variant_t::Type>(kind);
    return type == kind && FromBytes(type, value, member.value) ? qon::sOk : qon::eInvalidArgument;
  }
};

}  // namespace

std::string ToBinary(const StorageContent& content) {
  std::string out(1, kVersion);
  WriteNode(content, out);
  return out;
}

result_t FromBinary(std::string_view bytes, StorageContent& content) {
  content = {};
  if (bytes.empty()) return qon::eInvalidSize;
  if (bytes[0] != kVersion) return qon::eInvalidVersion;
  Input input(bytes.substr(1));
  const result_t result = input.ReadNode(content, 1);
  return result == qon::sOk && !input.IsEmpty() ? qon::eInvalidSize : result;
}

}  // namespace fake
