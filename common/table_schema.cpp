#include "common/table_schema.h"

namespace bl::sqlite_wrappers {

std::uint64_t CountRows(SqliteDb& db, const std::string& table) {
  Statement count = db.Prepare("SELECT count(*) FROM " + table);
  return count.Step().HasRow() ? count.GetInt64(0) : 0;
}

void DeleteByLimits(SqliteDb& db, const std::string& table, const std::string& timeColumn,
                    std::optional<std::uint32_t> count, std::optional<std::uint64_t> threshold) {
  const std::string quoted = QuoteIdentifier(table);
  std::uint32_t deleted = 0;
  bool vacuum = false;
  if (threshold && !timeColumn.empty()) {
    db.Exec("delete from " + quoted + " where " + QuoteIdentifier(timeColumn) + "<" +
            std::to_string(*threshold) + ";");
    deleted = db.GetChanges();
    vacuum = deleted != 0;
  }
  if (count && *count > deleted) {
    db.Exec("delete from " + quoted + " where  rowid in (select rowid from " + quoted +
            " order by rowid limit " + std::to_string(*count - deleted) + ");");
    vacuum = db.GetChanges() != 0;
  }
  if (vacuum) db.Exec("PRAGMA incremental_vacuum;");
}

}  // namespace bl::sqlite_wrappers
