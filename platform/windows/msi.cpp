#include "platform/windows/msi.h"

#include <sqlite3.h>

#include "platform/testing/msi.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/path.h"

namespace windows {
namespace {

struct Finalize {
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};

}  // namespace

void MsiDatabase::Close::operator()(sqlite3* database) const { sqlite3_close(database); }

std::uint32_t MsiDatabase::Open(std::u16string_view path) {
  sqlite3* database = nullptr;
  const int result =
      sqlite3_open_v2(NativePath(path).c_str(), &database, SQLITE_OPEN_READONLY, nullptr);
  m_database.reset(database);
  const bool isPackage =
      result == SQLITE_OK && sqlite3_exec(database, "SELECT * FROM SummaryInformation LIMIT 0",
                                          nullptr, nullptr, nullptr) == SQLITE_OK;
  return isPackage ? ERROR_SUCCESS : ERROR_INSTALL_PACKAGE_OPEN_FAILED;
}

std::uint32_t MsiDatabase::GetSummaryProperty(std::uint32_t id, std::u16string& value) const {
  return FetchFirst("SELECT Value FROM SummaryInformation WHERE Id=" + std::to_string(id), {},
                    value);
}

std::uint32_t MsiDatabase::FetchFirst(std::string_view query, std::u16string_view parameter,
                                      std::u16string& value) const {
  sqlite3_stmt* prepared = nullptr;
  if (sqlite3_prepare_v2(m_database.get(), query.data(), static_cast<int>(query.size()), &prepared,
                         nullptr) != SQLITE_OK) {
    return ERROR_BAD_QUERY_SYNTAX;
  }
  const std::unique_ptr<sqlite3_stmt, Finalize> statement(prepared);
  if (sqlite3_bind_parameter_count(prepared) == 1) {
    sqlite3_bind_text16(prepared, 1, parameter.data(), static_cast<int>(parameter.size() * 2),
                        SQLITE_TRANSIENT);
  }
  const int result = sqlite3_step(prepared);
  if (result == SQLITE_DONE) return ERROR_NO_MORE_ITEMS;
  if (result != SQLITE_ROW) return ERROR_INVALID_DATA;
  const auto* text = static_cast<const char16_t*>(sqlite3_column_text16(prepared, 0));
  value.assign(text ? text : u"", sqlite3_column_bytes16(prepared, 0) / 2);
  return ERROR_SUCCESS;
}

std::uint32_t MsiGetPatchInfo(std::u16string_view patchCode, std::u16string_view attribute,
                              std::u16string& value) {
  LockedMachine machine;
  const auto& installed = machine->Part<fake::Msi>().installed;
  const auto found = installed.find(std::u16string(patchCode));
  if (found == installed.end()) return ERROR_UNKNOWN_PRODUCT;
  if (attribute != u"LocalPackage") return ERROR_INVALID_PARAMETER;
  value = found->second;
  return ERROR_SUCCESS;
}

std::uint32_t MsiSetInternalUI(std::uint32_t level) {
  LockedMachine machine;
  auto& msi = machine->Part<fake::Msi>();
  return msi.uiError == 0 ? std::exchange(msi.uiLevel, level) : 0;
}

std::uint32_t MsiApplyPatch(std::u16string_view package, std::u16string_view commandLine) {
  RecordCall("MsiApplyPatch", std::u16string(package) + u' ' + std::u16string(commandLine));
  const auto whileApplying = LockedMachine()->Part<fake::Msi>().whileApplying;
  if (whileApplying) whileApplying();
  return LockedMachine()->Part<fake::Msi>().applyError;
}

}  // namespace windows
