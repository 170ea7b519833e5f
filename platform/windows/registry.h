// The registry. Below a drive root it lies in the file "registry" and survives a crash at any
// moment; without one it lives as long as the process. Names ignore case, and values are raw bytes
// with a type.
//
// On a 64-bit machine "Software" of the local machine has two views. As the module is a 32-bit
// library, it sees the 32-bit one unless it asks for the other.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/windows/security.h"

namespace windows {

inline constexpr std::uint32_t KEY_QUERY_VALUE = 0x1;
inline constexpr std::uint32_t KEY_SET_VALUE = 0x2;
inline constexpr std::uint32_t KEY_CREATE_SUB_KEY = 0x4;
inline constexpr std::uint32_t KEY_ENUMERATE_SUB_KEYS = 0x8;
inline constexpr std::uint32_t KEY_WOW64_64KEY = 0x100;
inline constexpr std::uint32_t KEY_WOW64_32KEY = 0x200;
inline constexpr std::uint32_t KEY_WRITE = 0x20006;
inline constexpr std::uint32_t KEY_READ = 0x20019;
inline constexpr std::uint32_t KEY_ALL_ACCESS = 0xF003F;

enum RegistryType : std::uint32_t {
  REG_NONE = 0,
  REG_SZ = 1,
  REG_EXPAND_SZ = 2,
  REG_BINARY = 3,
  REG_DWORD = 4,
  REG_MULTI_SZ = 7,
  REG_QWORD = 11,
};

struct RegistryValue {
  std::uint32_t type = REG_NONE;
  std::vector<std::uint8_t> data;

  // With the zero at its end, as every well-behaved program stores it.
  static RegistryValue Text(std::u16string_view text, RegistryType type = REG_SZ);
  static RegistryValue Dword(std::uint32_t number);

  // The characters before the first zero, if there is one, whatever the type.
  std::u16string AsText() const;

  friend bool operator==(const RegistryValue&, const RegistryValue&) = default;
};

enum RootKey : std::uint32_t {
  HKEY_CLASSES_ROOT = 0x80000000,
  HKEY_CURRENT_USER = 0x80000001,  // the process's, whomever the thread acts for
  HKEY_LOCAL_MACHINE = 0x80000002,
  HKEY_USERS = 0x80000003,
};

// An open key. Every operation answers a Win32 error, as the registry's calls do.
class RegistryKey {
 public:
  RegistryKey() = default;
  RegistryKey(RootKey root);

  std::uint32_t Open(const RegistryKey& parent, std::u16string_view subKey, std::uint32_t access);
  // Makes the missing keys on the way; an existing key is opened.
  std::uint32_t Create(const RegistryKey& parent, std::u16string_view subKey,
                       std::uint32_t access = KEY_ALL_ACCESS);
  void Close() { *this = {}; }
  bool IsOpen() const { return !m_path.empty(); }

  // The empty name is that of the default value.
  std::uint32_t GetValue(std::u16string_view name, RegistryValue& value) const;
  std::uint32_t SetValue(std::u16string_view name, const RegistryValue& value);
  std::uint32_t DeleteValue(std::u16string_view name);
  // With all that is below it.
  std::uint32_t DeleteTree(std::u16string_view subKey);
  std::uint32_t GetKeyNames(std::vector<std::u16string>& names) const;
  std::uint32_t GetValueNames(std::vector<std::u16string>& names) const;

  std::uint32_t GetAccessList(AccessList& list) const;
  std::uint32_t SetAccessList(const AccessList& list);

 private:
  friend RegistryKey RegOpenCurrentUser();

  std::u16string m_path;
  std::uint32_t m_access = 0;
};

// The root of the user whom the calling thread acts for.
RegistryKey RegOpenCurrentUser();

}  // namespace windows
