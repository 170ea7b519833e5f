// Storages over registry keys.
//
// The common types of values have their usual registry types; the others are kept exactly, under
// types of their own. Nodes are keys. The default value of a key says what it holds, when that is a
// list or the record of a known type; the members of a list are named by their places.
#include <charconv>
#include <set>

#include "platform/qon/document.h"
#include "platform/qon/storage_factories.h"
#include "platform/qon/value_bytes.h"
#include "platform/qon/win32_result.h"
#include "platform/windows/registry.h"
#include "platform/windows/text_case.h"
#include "qon/utf.h"

namespace fake {
namespace {

using qon::IStorage;
using qon::result_t;
using qon::StorageContent;
using qon::variant_t;
using windows::RegistryKey;
using windows::RegistryValue;

constexpr std::uint32_t kOwnTypes = 0x10000;
constexpr std::u16string_view kList = u"list";

struct TypePair {
  variant_t::Type type;
  std::uint32_t registryType;
};
constexpr TypePair kCommonTypes[] = {{variant_t::kWideText, windows::REG_SZ},
                                     {variant_t::kUInt32, windows::REG_DWORD},
                                     {variant_t::kUInt64, windows::REG_QWORD},
                                     {variant_t::kBlob, windows::REG_BINARY}};

RegistryValue ToRegistry(const variant_t& value) {
  if (const auto* text = value.GetIf<std::u16string>()) return RegistryValue::Text(*text);
  const std::string bytes = ToBytes(value);
  RegistryValue result{kOwnTypes | value.GetType(), {bytes.begin(), bytes.end()}};
  for (const TypePair& pair : kCommonTypes) {
    if (pair.type == value.GetType()) result.type = pair.registryType;
  }
  return result;
}

bool FromRegistry(const RegistryValue& source, variant_t& value) {
  std::uint32_t type = source.type == windows::REG_EXPAND_SZ ? windows::REG_SZ : source.type;
  std::string_view bytes(reinterpret_cast<const char*>(source.data.data()), source.data.size());
  if (type == windows::REG_SZ && bytes.ends_with(std::string_view("\0", 2))) {
    bytes.remove_suffix(2);
  }
  for (const TypePair& pair : kCommonTypes) {
    if (pair.registryType == type) return FromBytes(pair.type, bytes, value);
  }
  return type > kOwnTypes &&
         FromBytes(static_cast<variant_t::Type>(type - kOwnTypes), bytes, value);
}

std::u16string Wide(std::string_view text) {
  return qon::TryFromUtf8(text).value_or(std::u16string());
}

// Names of list members, which are numbers, in their order.
bool IsBefore(const StorageContent::Member& a, const StorageContent::Member& b) {
  return std::pair(a.name.size(), a.name) < std::pair(b.name.size(), b.name);
}

result_t ReadKey(const RegistryKey& key, StorageContent& content, int depth) {
  if (depth > kMaximumDepth) return qon::eInvalidSize;
  std::vector<std::u16string> names;
  std::uint32_t error = key.GetValueNames(names);
  for (std::size_t i = 0; i < names.size() && error == 0; ++i) {
    RegistryValue value;
    error = key.GetValue(names[i], value);
    variant_t read;
    if (error != 0 || !FromRegistry(value, read)) continue;  // other programs' types are no members
    if (!names[i].empty()) {
      content.members.push_back({qon::ToUtf8(names[i]), std::move(read), nullptr});
    } else if (const auto* kind = read.GetIf<std::u16string>()) {
      const std::string type = qon::ToUtf8(*kind);
      content.isList = *kind == kList;
      std::from_chars(type.data(), type.data() + type.size(), content.type, 16);
    }
  }
  if (error == 0) error = key.GetKeyNames(names);
  for (std::size_t i = 0; i < names.size() && error == 0; ++i) {
    RegistryKey child;
    error = child.Open(key, names[i], windows::KEY_READ);
    if (error != 0) break;
    auto node = std::make_shared<StorageContent>();
    const result_t result = ReadKey(child, *node, depth + 1);
    if (result != qon::sOk) return result;
    content.members.push_back({qon::ToUtf8(names[i]), {}, std::move(node)});
  }
  if (content.isList) {
    std::sort(content.members.begin(), content.members.end(), IsBefore);
    for (auto& member : content.members) member.name.clear();
  }
  return Win32Result(error);
}

using Names = std::set<std::u16string, windows::LessNoCase>;

std::uint32_t RemoveOthers(RegistryKey& key, const Names& values, const Names& nodes) {
  std::vector<std::u16string> oldValues, oldNodes;
  std::uint32_t error = key.GetValueNames(oldValues);
  if (error == 0) error = key.GetKeyNames(oldNodes);
  for (std::size_t i = 0; i < oldValues.size() && error == 0; ++i) {
    if (!values.contains(oldValues[i])) error = key.DeleteValue(oldValues[i]);
  }
  for (std::size_t i = 0; i < oldNodes.size() && error == 0; ++i) {
    if (!nodes.contains(oldNodes[i])) error = key.DeleteTree(oldNodes[i]);
  }
  return error;
}

// What the key held is taken away last: whoever stops on the way leaves old values, never none.
std::uint32_t WriteKey(RegistryKey& key, const StorageContent& content) {
  Names values, nodes;
  std::uint32_t error = 0;
  const auto setValue = [&](const std::u16string& name, const RegistryValue& value) {
    values.insert(name);
    error = key.SetValue(name, value);
  };
  if (content.type != 0) {
    char type[8];
    const auto end = std::to_chars(type, std::end(type), content.type, 16).ptr;
    setValue(u"", RegistryValue::Text(Wide({type, end})));
  } else if (content.isList) {
    setValue(u"", RegistryValue::Text(kList));
  }
  for (std::size_t i = 0; i < content.members.size() && error == 0; ++i) {
    const auto& member = content.members[i];
    const std::u16string name = Wide(content.isList ? std::to_string(i) : member.name);
    if (!member.node) {
      setValue(name, ToRegistry(member.value));
      continue;
    }
    RegistryKey child;
    nodes.insert(name);
    error = child.Create(key, name);
    if (error == 0) error = WriteKey(child, *member.node);
  }
  return error ? error : RemoveOthers(key, values, nodes);
}

class RegistryStorage final : public qon::Object<IStorage> {
 public:
  explicit RegistryStorage(RegistryKey key) : m_key(std::move(key)) {}

  static result_t Open(const RegistryKey& parent, std::u16string_view path, bool create,
                       IStorage** out) {
    RegistryKey key;
    const std::uint32_t error =
        create ? key.Create(parent, path) : key.Open(parent, path, windows::KEY_ALL_ACCESS);
    if (error == 0) *out = qon::MakeObject<RegistryStorage>(std::move(key)).Detach();
    return Win32Result(error);
  }

  result_t GetNode(const std::string& name, IStorage** out) override {
    return Open(m_key, Wide(name), false, out);
  }

  result_t GetNode(std::size_t index, IStorage** out) override {
    std::vector<std::u16string> names;
    const std::uint32_t error = m_key.GetKeyNames(names);
    if (error != 0 || index >= names.size()) return error ? Win32Result(error) : qon::ePathNotFound;
    return GetNode(qon::ToUtf8(names[index]), out);
  }

  result_t GetNodesCount(std::size_t& count) override {
    std::vector<std::u16string> names;
    const std::uint32_t error = m_key.GetKeyNames(names);
    count = names.size();
    return Win32Result(error);
  }

  result_t CreateNode(const std::string& name, IStorage** out) override {
    return Open(m_key, Wide(name), true, out);
  }

  result_t RemoveNode(const std::string& name) override {
    return Win32Result(m_key.DeleteTree(Wide(name)));
  }

  result_t GetValue(const std::string& name, variant_t& value) override {
    RegistryValue stored;
    const std::uint32_t error = m_key.GetValue(Wide(name), stored);
    if (error != 0) return Win32Result(error);
    return FromRegistry(stored, value) ? qon::sOk : qon::eInvalidType;
  }

  result_t SetValue(const std::string& name, const variant_t& value) override {
    if (!IsPlain(value)) return qon::eNotSupported;
    return Win32Result(m_key.SetValue(Wide(name), ToRegistry(value)));
  }

  result_t GetContent(StorageContent& content) override {
    content = {};
    return ReadKey(m_key, content, 1);
  }

  result_t SetContent(const StorageContent& content) override {
    return Win32Result(WriteKey(m_key, content));
  }

  // The registry keeps every change at once.
  result_t Flush() override { return qon::sOk; }

 private:
  RegistryKey m_key;
};

class RegistryStorageFactory final : public qon::Object<qon::IRegistryStorageFactory> {
 public:
  result_t OpenStorage(const std::string& path, IStorage** out, bool create) override {
    const std::u16string wide = Wide(path);
    const std::size_t rootEnd = std::min(wide.find(u'\\'), wide.size());
    const std::u16string_view root = std::u16string_view(wide).substr(0, rootEnd);
    if (!windows::EqualNoCase(root, u"hklm") &&
        !windows::EqualNoCase(root, u"HKEY_LOCAL_MACHINE")) {
      return qon::eInvalidPathName;
    }
    return RegistryStorage::Open(windows::HKEY_LOCAL_MACHINE,
                                 std::u16string_view(wide).substr(rootEnd), create, out);
  }
};

}  // namespace

qon::objptr_t<qon::IRegistryStorageFactory> CreateRegistryStorageFactory() {
  return qon::MakeObject<RegistryStorageFactory>();
}

}  // namespace fake
