// The file of settings: "ZTsw", the version, and the top key. A key is its values and its keys,
// each list behind its length. A value is its name, its type and its bytes; a key has its name in
// front.
#include "platform/qon/counted_bytes.h"
#include "platform/tessel/registry.h"
#include "qon/utf.h"

namespace tessel {
namespace {

using fake::WriteBytes;
using fake::WriteNumber;

constexpr char kVersion = 1;
// The top key counts as depth 1, so 100 levels are read and the 101st is refused. ReadKey calls
// itself for each level, and this bound keeps a deeply nested file from using up the stack.
constexpr int kMaximumDepth = 100;

// Goes depth first. The parent writes the child's name, so the top key has none in the file, and
// an empty key is just two zero counts.
void WriteKey(const RegistryKey& key, std::string& out) {
  WriteNumber(key.values.size(), out);
  for (const auto& value : key.values) {
    WriteBytes(qon::ToUtf8(value->name), out);
    WriteNumber(value->type, out);
    WriteBytes({reinterpret_cast<const char*>(value->data.data()), value->data.size()}, out);
  }
  WriteNumber(key.keys.size(), out);
  for (const auto& child : key.keys) {
    WriteBytes(qon::ToUtf8(child->name), out);
    WriteKey(*child, out);
  }
}

class Input : public fake::CountedInput {
 public:
  using CountedInput::CountedInput;

  result_t ReadKey(RegistryKey& key, int depth) {
    if (depth > kMaximumDepth) return qon::eInvalidSize;
    std::uint64_t count = 0;
    if (!ReadNumber(count)) return qon::eInvalidSize;
    // The count is not used to reserve memory. One that is too large ends with an error at the
    // first entry the input can't supply.
    for (; count != 0; --count) {
      const result_t result = ReadValue(key);
      if (result != qon::sOk) return result;
    }
    if (!ReadNumber(count)) return qon::eInvalidSize;
    for (; count != 0; --count) {
      std::u16string name;
      result_t result = ReadName(name);
      if (result != qon::sOk) return result;
      // Looked up before FindOrAdd, which would otherwise hand back the existing key and merge two
      // keys of one name.
      if (name.empty() || name.find_first_of(u"/\\") != name.npos || key.keys.Find(name)) {
        return qon::eInvalidArgument;
      }
      result = ReadKey(key.keys.FindOrAdd(name), depth + 1);
      if (result != qon::sOk) return result;
    }
    return qon::sOk;
  }

 private:
  result_t ReadValue(RegistryKey& key) {
    std::u16string name;
    std::uint64_t type = 0;
    std::string_view bytes;
    const result_t result = ReadName(name);
    if (result != qon::sOk) return result;
    if (!ReadNumber(type) || !ReadBytes(bytes)) return qon::eInvalidSize;
    // Type 65535 passes and 65536 does not, so the cast below loses nothing. A repeated name is
    // refused; an empty one is accepted here, unlike for keys.
    if (type > 0xFFFF || key.GetValue(name)) return qon::eInvalidArgument;
    key.SetValue(name, {static_cast<std::uint32_t>(type), {bytes.begin(), bytes.end()}});
    return qon::sOk;
  }

  // A zero would end the name for whoever reads it.
  result_t ReadName(std::u16string& name) {
    std::string_view bytes;
    if (!ReadBytes(bytes)) return qon::eInvalidSize;
    const auto text = qon::TryFromUtf8(bytes);
    if (!text || text->find(u'\0') != text->npos) return qon::eInvalidArgument;
    name = *text;
    return qon::sOk;
  }
};

}  // namespace

std::string WriteSettingsFile(const RegistryKey& top) {
  std::string out(kSettingsFileMagic);
  out += kVersion;
  WriteKey(top, out);
  return out;
}

// Reads into a tree of its own and moves it to `top` only when the whole input has been accepted,
// so after an error the caller's tree is as it was.
result_t ReadSettingsFile(std::string_view bytes, RegistryKey& top) {
  if (!bytes.starts_with(kSettingsFileMagic)) return qon::eInvalidSignature;
  bytes.remove_prefix(kSettingsFileMagic.size());
  if (bytes.empty()) return qon::eInvalidSize;
  if (bytes[0] != kVersion) return qon::eInvalidVersion;
  RegistryKey read;
  Input input(bytes.substr(1));
  const result_t result = input.ReadKey(read, 1);
  if (result != qon::sOk) return result;
  // Bytes left over after the top key make the file invalid.
  if (!input.IsEmpty()) return qon::eInvalidSize;
  top = std::move(read);
  return qon::sOk;
}

}  // namespace tessel
