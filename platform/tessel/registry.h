// The older framework's registry object: a tree of keys with typed values, in memory or read from a
// settings file. Keys and values keep their order, and their names are exact.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/tessel/named_list.h"
#include "platform/tessel/root.h"
#include "qon/record.h"

namespace tessel {

struct SettingsValue {
  enum Type : std::uint32_t {
    kNothing = 1,
    kByte = 2,
    kShort = 3,
    kNumber = 4,
    kNumber64 = 5,
    kSwitch = 6,  // four bytes
    kNarrowText = 9,
    kText = 10,  // UTF-16
    kBytes = 0x30,
  };
  std::uint32_t type = kNothing;
  std::vector<std::uint8_t> data;

  // A text is kept with the zero at its end, as a value without bytes counts as missing.
  static SettingsValue Text(std::u16string_view text);
  static SettingsValue Number(std::uint32_t number);

  // 0x8000005D for a value of another kind, or one that has too few bytes for a number.
  result_t GetText(std::u16string& text) const;
  result_t GetNumber(std::uint32_t& number) const;

  friend bool operator==(const SettingsValue&, const SettingsValue&) = default;
};

struct RegistryValue : SettingsValue {
  std::u16string name;
};

struct RegistryKey {
  std::u16string name;
  NamedList<RegistryValue> values;
  NamedList<RegistryKey> keys;

  // Names in a path stand between '\\' or '/'. An empty path leads to the key itself.
  RegistryKey* Open(std::u16string_view path);  // null when there is none
  RegistryKey& Create(std::u16string_view path);

  // Null when there is none.
  const SettingsValue* GetValue(std::u16string_view valueName) const;
  void SetValue(std::u16string_view valueName, SettingsValue value);
};

// The elements of a list are keys or values with names of four digits.
std::u16string ElementName(std::size_t index);

// Lays a branch over another one. What only the target has stays there, but a list is replaced
// whole, also by an empty one: what the user took out of it must not come back.
void CopyKey(const RegistryKey& source, RegistryKey& target);
void MoveKey(RegistryKey&& source, RegistryKey& target);

// Records as keys: numbers, texts and blobs are values, records and lists are keys. Reading leaves
// a field as it is when the key does not name it or has something else there.
void ReadRecord(const RegistryKey& key, const qon::RecordRef& record);
void WriteRecord(const qon::RecordRef& record, RegistryKey& key);
// False for a field that is no value. A number takes the bytes of any value.
bool ToValue(const qon::ValueType& type, const void* field, SettingsValue& value);
bool FromValue(const SettingsValue& value, const qon::ValueType& type, void* field);

// A settings file begins with these bytes.
inline constexpr std::string_view kSettingsFileMagic = "ZTsw";
std::string WriteSettingsFile(const RegistryKey& top);
// Refuses a file that is cut off, nests without end or tells wrong sizes (0x8000005C), one of
// another version (0x8000005B) and names that no key can have (0x80000046). The top is unchanged
// then.
result_t ReadSettingsFile(std::string_view bytes, RegistryKey& top);

class TesselRegistry final : public Object {
 public:
  static constexpr std::uint32_t kClassId = 13;
  static constexpr PropertyId kFileName = 0x20900040;

  // Reads the file, if there is a name. Changes stay in memory: the file remains as it was.
  result_t Init() override;
  result_t AccessProperty(PropertyId id, PropertyAccess& access) override;

  RegistryKey& Top() { return m_top; }

 private:
  std::u16string m_fileName;
  RegistryKey m_top;
};

}  // namespace tessel
