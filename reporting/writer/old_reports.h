// Removes the reports that are beyond the limits, a piece at a time: new ones are written between
// the pieces, and the stop of the product ends the work.
#pragma once

#include <functional>
#include <optional>

#include "common/sqlite_file.h"
#include "reporting/model/reports_db_model.h"

namespace bl::reporting {

struct ReportsLimits {
  std::optional<std::uint32_t> megabytes;
  std::optional<std::uint32_t> days;

  bool operator==(const ReportsLimits&) const = default;
};

// Asked after each piece.
using MayGoOn = std::function<bool()>;

// `fileSize` is that of the file with those beside it. Stands outside of transactions.
void RemoveOldReports(const ReportsDbModel& model, sqlite_wrappers::SqliteDb& db,
                      const ReportsLimits& limits, std::uint64_t fileSize,
                      sqlite_wrappers::DatabaseAges& ages, const MayGoOn& mayGoOn);

}  // namespace bl::reporting
