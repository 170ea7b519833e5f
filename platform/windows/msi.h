// The Windows Installer, as far as patches go. Every call answers a Win32 error. A patch package is
// a SQLite file here, with the tables that a real one has and one for its summary:
//
//   CREATE TABLE SummaryInformation (Id INTEGER, Value TEXT);
//   CREATE TABLE MsiPatchSequence (ProductCode TEXT, Sequence TEXT);
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct sqlite3;

namespace windows {

inline constexpr std::uint32_t ERROR_UNKNOWN_PRODUCT = 1605;
inline constexpr std::uint32_t ERROR_INSTALL_ALREADY_RUNNING = 1618;
inline constexpr std::uint32_t ERROR_INSTALL_PACKAGE_OPEN_FAILED = 1619;
inline constexpr std::uint32_t ERROR_SUCCESS_REBOOT_INITIATED = 1641;
inline constexpr std::uint32_t ERROR_SUCCESS_REBOOT_REQUIRED = 3010;
inline constexpr std::uint32_t ERROR_BAD_QUERY_SYNTAX = 1615;

inline constexpr std::uint32_t PID_REVNUMBER = 9;

// A package that is opened for reading only.
class MsiDatabase {
 public:
  std::uint32_t Open(std::u16string_view path);
  std::uint32_t GetSummaryProperty(std::uint32_t id, std::u16string& value) const;
  // The first column of the first row; "no more items" when there is none. The parameter stands for
  // the question mark.
  std::uint32_t FetchFirst(std::string_view query, std::u16string_view parameter,
                           std::u16string& value) const;

 private:
  struct Close {
    void operator()(sqlite3* database) const;
  };
  std::unique_ptr<sqlite3, Close> m_database;
};

// Of an installed patch.
std::uint32_t MsiGetPatchInfo(std::u16string_view patchCode, std::u16string_view attribute,
                              std::u16string& value);

inline constexpr std::uint32_t INSTALLUILEVEL_NONE = 2;
// Gives the former level; 0 when it could not be changed.
std::uint32_t MsiSetInternalUI(std::uint32_t level);
std::uint32_t MsiApplyPatch(std::u16string_view package, std::u16string_view commandLine);

}  // namespace windows
