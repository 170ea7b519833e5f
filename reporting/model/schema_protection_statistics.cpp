// What the product has protected the user from: counts in all, by quarter of an hour and by day;
// and the requests to services that track users, which are counted here too.
#include "reporting/model/records/do_not_track.h"
#include "reporting/model/records/protection_statistics.h"
#include "reporting/model/schema_declarer.h"
#include "reporting/model/statistics.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::Statement;

// Turns the figures of each statistics event into sums that are kept in three tables: one for all
// time, one by day and one by quarter of an hour. A Count overload copies the figures of one event
// into a zeroed ProtectionStatistics, which goes to a shared CountsByKey under the current
// quarter. The writer given to that object adds the counts of a quarter to each of the three
// tables, by an update first and by an insert where no row was there to update. The field list of
// ProtectionStatistics drives the sums, the columns, the SQL text and the bound values alike.
struct ProtectionStatistics {
  using Extended = ProtectionStatistics;
  static constexpr qon::SerialId serid = 0xF389795D;
  std::uint32_t threats = 0;
  std::uint32_t vulnerabilities = 0;
  std::uint32_t neutralized = 0;
  std::uint32_t totalScanned = 0;
  std::uint32_t malwareUrlsAllowed = 0;
  std::uint32_t malwareUrlsBlocked = 0;
  std::uint32_t phishingUrlsAllowed = 0;
  std::uint32_t phishingUrlsBlocked = 0;
  std::uint32_t urlsScanned = 0;
  std::uint32_t spamDetected = 0;
  std::uint32_t spamChecked = 0;
  std::uint32_t bannerBlocked = 0;
  std::uint32_t bannerChecked = 0;
  std::uint32_t networkAttackBlocked = 0;
  std::uint32_t applicationBlocked = 0;
  std::uint32_t dntSocialNetworksRequests = 0;
  std::uint32_t dntWebAnalyticsRequests = 0;
  std::uint32_t dntAdAgencyRequests = 0;
  std::uint32_t dntWebBugsRequests = 0;
  // A counter that is missing from this list is neither summed nor stored, as the loops below know
  // the fields only from here. Each name is also the name of a column, so a change here alters the
  // tables and with them the schema text that is kept for a version.
  QON_FIELDS(ProtectionStatistics, threats, vulnerabilities, neutralized, totalScanned,
             malwareUrlsAllowed, malwareUrlsBlocked, phishingUrlsAllowed, phishingUrlsBlocked,
             urlsScanned, spamDetected, spamChecked, bannerBlocked, bannerChecked,
             networkAttackBlocked, applicationBlocked, dntSocialNetworksRequests,
             dntWebAnalyticsRequests, dntAdAgencyRequests, dntWebBugsRequests)

  ProtectionStatistics& operator+=(const ProtectionStatistics& other) {
    // Reads every listed field as a 32-bit number, so that only std::uint32_t members may stand in
    // QON_FIELDS of this struct. A sum beyond 32 bits wraps round.
    for (const qon::Field& field : Type().fields) {
      field.In<std::uint32_t>(this) += field.In<std::uint32_t>(&other);
    }
    return *this;
  }
};
QON_RECORD(ProtectionStatistics)

struct IntervalStatistics : ProtectionStatistics {
  using Base = ProtectionStatistics;
  static constexpr qon::SerialId serid = 0x3EF26CBE;
  qon::datetime_t interval;
  // Kept apart from the counters of the base, so that the loops over ProtectionStatistics::Type()
  // never add up the interval: it is the key of the row.
  QON_FIELDS(IntervalStatistics, interval)
};
QON_RECORD(IntervalStatistics)

// " set threats=threats+?,vulnerabilities=vulnerabilities+?" and so on.
std::string AddAllText() {
  std::string text = " set ";
  for (const qon::Field& field : ProtectionStatistics::Type().fields) {
    // Only before the first field does the text end in a space, so the first gets no comma and
    // each later one does.
    if (text.back() != ' ') text += ',';
    text += std::string(field.name) + "=" + field.name + "+?";
  }
  return text;
}

// Binds one value for each question mark of AddAllText, in the same order, since both walk the
// same list. Parameters that stand later in the statement are to be bound after this call.
void BindAll(Statement& statement, const ProtectionStatistics& counts) {
  for (const qon::Field& field : ProtectionStatistics::Type().fields) {
    statement.Bind(field.In<std::uint32_t>(&counts));
  }
}

// Adds to the row of the interval, which the first counts of an interval make.
void AddToInterval(SqliteDb& db, const Table<IntervalStatistics>& table, qon::FileTime interval,
                   const ProtectionStatistics& counts) {
  Statement update = db.Prepare("update " + table.Name() + AddAllText() + " where interval=?");
  BindAll(update, counts);
  // The interval is the last question mark, hence it is bound after the counts.
  update.Bind(interval).StepDone();
  // No changed row means that the interval has none yet, so the counts become its first values.
  // GetChanges speaks of the latest write, so no other may come between the update and this line.
  if (db.GetChanges() == 0) table.MakeEventInsert({}, {counts, {interval}})(db);
}

void AddToTotals(SqliteDb& db, const Table<ProtectionStatistics>& table,
                 const ProtectionStatistics& counts) {
  // There is no where clause: the table has a single row, because an insert follows only when the
  // update found none. With 3 threats first and 2 later, the first call inserts 3 and the second
  // makes it 5.
  Statement update = db.Prepare("update " + table.Name() + AddAllText());
  BindAll(update, counts);
  update.StepDone();
  if (db.GetChanges() == 0) table.MakeEventInsert({}, counts)(db);
}

template <class Record>
Table<Record>& AddCounterColumns(Table<Record>& table) {
  for (const qon::Field& field : ProtectionStatistics::Type().fields) {
    // The function keeps a reference to the field, so the list behind Type() has to live as long
    // as the table. It takes the base record and thus serves the totals and the intervals alike.
    table.AddComputedColumn(field.name, [&field](const ProtectionStatistics& counts) {
      return field.In<std::uint32_t>(&counts);
    });
  }
  return table;
}

// What each kind of event adds.
void Count(const OnAccessScanStatistics& event, ProtectionStatistics& counts) {
  // Each overload sets only what its event knows. The rest stays at the zero it came with and adds
  // nothing to the sums.
  counts.threats = event.threats;
  counts.vulnerabilities = event.vulnerabilities;
  counts.neutralized = event.neutralized;
  counts.totalScanned = event.scanned;
}
void Count(const OnDemandScanStatistics& event, ProtectionStatistics& counts) {
  counts.threats = event.threats;
  counts.vulnerabilities = event.vulnerabilities;
  // This event has no single figure for it: 2 cured, 1 deleted and 3 quarantined objects make 6
  // neutralized.
  counts.neutralized = event.cured + event.deleted + event.quarantined;
  counts.totalScanned = event.scanned;
}
void Count(const ApplicationControlStatistics& event, ProtectionStatistics& counts) {
  counts.threats = event.threats;
  counts.neutralized = event.neutralized;
  counts.totalScanned = event.scanned;
}
void Count(const SystemWatcherStatistics& event, ProtectionStatistics& counts) {
  counts.threats = event.threats;
  counts.neutralized = event.neutralized;
  counts.totalScanned = event.scanned;
}
void Count(const MalwareUrlStatistics& event, ProtectionStatistics& counts) {
  counts.malwareUrlsAllowed = event.allowed;
  counts.malwareUrlsBlocked = event.blocked;
  // Phishing events fill the same counter, so urlsScanned is the sum of both kinds of check.
  counts.urlsScanned = event.scanned;
}
void Count(const PhishingUrlStatistics& event, ProtectionStatistics& counts) {
  counts.phishingUrlsAllowed = event.allowed;
  counts.phishingUrlsBlocked = event.blocked;
  counts.urlsScanned = event.scanned;
}
void Count(const AntispamStatistics& event, ProtectionStatistics& counts) {
  counts.spamDetected = event.spam;
  counts.spamChecked = event.checked;
}
void Count(const BannerStatistics& event, ProtectionStatistics& counts) {
  counts.bannerBlocked = event.blocked;
  counts.bannerChecked = event.checked;
}
void Count(const NetworkAttackStatistics& event, ProtectionStatistics& counts) {
  counts.networkAttackBlocked = event.blocked;
}
void Count(const ApplicationBlockingStatistics& event, ProtectionStatistics& counts) {
  counts.applicationBlocked = event.blocked;
}
void Count(const DoNotTrackTrackingBlockEvent& event, ProtectionStatistics& counts) {
  using enum DoNotTrackTrackingServiceCategoryEnum;
  // One event is one request, so exactly one of the four counters becomes 1.
  switch (event.trackingServiceCategory) {
    case SocialNetworks:
      counts.dntSocialNetworksRequests = 1;
      return;
    case WebAnalytics:
      counts.dntWebAnalyticsRequests = 1;
      return;
    case AdAgency:
      counts.dntAdAgencyRequests = 1;
      return;
    case WebBugs:
      counts.dntWebBugsRequests = 1;
      return;
  }
  // Reached for a value outside the four categories. The exception leaves before anything is added
  // to the shared counts.
  throw std::logic_error("Unsupported tracking service category");
}

}  // namespace

void SchemaDeclarer::DeclareDoNotTrack() {
  DeclareComponentTable("DoNotTrack");
  DeclareEnums<DoNotTrackTrackingServiceCategoryEnum, DoNotTrackResultEnum>();

  using Request = DoNotTrackTrackingBlockEvent;
  auto& requests = DeclareEventTable<Request>(Normal).AddMemberColumns(
      &Request::navigatedUrl, &Request::trackingServiceName, &Request::trackingServiceCategory,
      &Request::trackingServiceRequestUrl, &Request::result);
  DeclareIndex(requests, "DoNotTrackTrackingBlockEventNavigatedUrlIndex", "navigatedUrl");
  DeclareIndex(requests, "DoNotTrackTrackingBlockEventServiceCategoryIndex",
               "trackingServiceCategory");
  DeclareIndex(requests, "DoNotTrackTrackingBlockEventServiceNameIndex", "trackingServiceName");
}

void SchemaDeclarer::DeclareProtectionStatistics() {
  auto& totals = AddCounterColumns(DeclareTable<ProtectionStatistics>("ProtectionStatistics"));
  auto& days =
      AddCounterColumns(DeclareTable<IntervalStatistics>("AggregatedDailyProtectionStatistics"))
          .SetTimeColumn(&IntervalStatistics::interval);
  // Made here and not by DeclareTable, since the model gets it as a member of its own at the end.
  auto quarters = std::make_unique<Table<IntervalStatistics>>("DailyProtectionStatistics");
  AddCounterColumns(*quarters).SetTimeColumn(&IntervalStatistics::interval);
  DeclareIndex(days, "AggregatedDailyProtectionStatisticsIntervalIndex", "interval", true);
  DeclareIndex(*quarters, "DailyProtectionStatisticsIntervalIndex", "interval", true);

  using Counts = CountsByKey<qon::FileTime, ProtectionStatistics>;
  // The reference is to the table and not to the pointer, so it stays good when the pointer is
  // moved into the model below.
  const auto counts = AddStatisticsWriter(std::make_shared<Counts>(
      [&totals, &days, &quarters = *quarters](SqliteDb& db, qon::FileTime interval,
                                              const ProtectionStatistics& counted) {
        AddToInterval(db, quarters, interval, counted);
        // The day is derived from the quarter, so the counts of all quarters of a day meet in one
        // row.
        AddToInterval(db, days, DayOf(interval), counted);
        AddToTotals(db, totals, counted);
      }));
  // Only now may the pointer be given away, as the lines above still use it.
  m_model.m_dailyStatisticsTable = std::move(quarters);

  // The type of the event picks the Count overload, so a new kind of event needs an overload and a
  // line below. The copies of this function share one CountsByKey.
  const auto count = [counts](const ReportTaskInfo&, const auto& event) {
    ProtectionStatistics added;
    Count(event, added);
    // The interval is that of the moment of counting, in UTC, and not a time taken from the event.
    counts->Add(QuarterOfHour(qon::GetCurrentUtcTime()), added);
  };
  AddStatisticsAccumulator<OnAccessScanStatistics>(count);
  AddStatisticsAccumulator<OnDemandScanStatistics>(count);
  AddStatisticsAccumulator<ApplicationControlStatistics>(count);
  AddStatisticsAccumulator<SystemWatcherStatistics>(count);
  AddStatisticsAccumulator<MalwareUrlStatistics>(count);
  AddStatisticsAccumulator<PhishingUrlStatistics>(count);
  AddStatisticsAccumulator<AntispamStatistics>(count);
  AddStatisticsAccumulator<BannerStatistics>(count);
  AddStatisticsAccumulator<NetworkAttackStatistics>(count);
  AddStatisticsAccumulator<ApplicationBlockingStatistics>(count);
  AddStatisticsAccumulator<DoNotTrackTrackingBlockEvent>(count);
}

}  // namespace bl::reporting
