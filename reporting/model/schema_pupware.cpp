// Potentially unwanted programs (pupware). What one program does over and over within a quarter of
// an hour is one row with a count.
#include <tuple>

#include "qon/trace.h"
#include "reporting/model/records/pupware.h"
#include "reporting/model/schema_declarer.h"
#include "reporting/model/statistics.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::Statement;

// Keeps what unwanted programs do, and folds repeated actions into one row with a count. For three
// kinds of event CountPupwareRows gives the table its counting columns and returns a function that
// completes the rows, checks them and hands them to a CountsByKey under their KeyOf. Its writer
// runs the update text of the caller, and inserts the row if the update changed none. The parts of
// KeyOf and the question marks of that text therefore have to agree in number and order.
// Installations and changed program parameters are plain event tables, while blocked adverts get
// one row for each process.
constexpr auto kSeverityOfChange = [](const auto& change) {
  return change.result == PupwareSettingsChangeResultEnum::RollbackFailed ? Medium : Normal;
};

// What tells one row from another.
auto KeyOf(const PupwareBrowserSettingsChangedEvent& row) {
  // The order is that of the where clause for this table in DeclarePupware. extensionPath is no
  // part of the key, so changes that differ only in it share a row.
  return std::tuple(row.result, row.interval.value, row.pupwarePid, row.browser, row.settingsType,
                    row.pupwarePath, row.oldValue, row.newValue);
}
auto KeyOf(const PupwareSystemSettingsChangedEvent& row) {
  return std::tuple(row.result, row.interval.value, row.pupwarePid, row.changeType, row.pupwarePath,
                    row.settingName, row.oldValue, row.newValue);
}
auto KeyOf(const PupwareActionTrackedByOtherProgramEvent& row) {
  return std::tuple(row.interval.value, row.pupwarePid, row.pupwarePath);
}

// std::tuple made from plain arguments holds values, so a key has its own copies of the texts and
// may outlive the row.
template <class Row>
using Key = decltype(KeyOf(std::declval<Row>()));

// A row that grows with each event of its key.
template <class Row>
struct Changes : Row {
  Changes& operator+=(const Changes& later) {
    // Count and last time move on while firstEventTimestamp stays. A row with count 2, last seen
    // at 10:03, and one event of 10:09 give count 3, last seen at 10:09. The later operand has to
    // be the later in time.
    this->eventsCount += later.eventsCount;
    this->lastEventTimestamp = later.lastEventTimestamp;
    return *this;
  }
};

void BindPart(Statement& statement, const std::u16string& text) { statement.Bind(text); }
void BindPart(Statement& statement, std::uint64_t number) {
  // SQLite has signed 64-bit integers only. The pupwarePid column makes the same cast, so that a
  // number with its highest bit set still finds its row.
  statement.Bind(static_cast<std::int64_t>(number));
}
template <class Enum>
requires std::is_enum_v<Enum>
void BindPart(Statement& statement, Enum value) {
  statement.Bind(static_cast<std::int32_t>(value));
}

// Without "C:" or "\\server".
std::u16string PathWithoutRootName(const std::u16string& path) {
  // "\\server\share\a.exe" becomes "\share\a.exe", as the search for the next backslash starts
  // after the first two. If none follows, find gives npos, and std::min turns that into an empty
  // result where substr would throw.
  if (path.starts_with(u"\\\\")) return path.substr(std::min(path.find(u'\\', 2), path.size()));
  // "C:\a.exe" becomes "\a.exe", and a path without a drive is returned as it is.
  return path.size() >= 2 && path[1] == u':' ? path.substr(2) : path;
}

template <class Event>
Table<Event>& AddPupwareColumns(Table<Event>& table) {
  return table.AddMemberColumns(&Event::pupwarePath)
      .AddComputedColumn("pupwarePid", [](const Event& event) {
        return static_cast<std::int64_t>(event.pupwarePid);
      });
}

}  // namespace

// `update` adds to the row of a key: the count, the time, and the parts of the key are its
// parameters.
template <class Row>
auto SchemaDeclarer::CountPupwareRows(Table<Row>& table, const char* update) {
  // The time of a row is that of its latest event, so it moves with each repetition.
  table.AddMemberColumns(&Row::eventsCount, &Row::interval, &Row::firstEventTimestamp)
      .SetTimeColumn(&Row::lastEventTimestamp);
  // The writer keeps a reference to the table and the bare pointer `update`, so callers have to
  // pass a text that lives on, such as a literal.
  const auto rows = AddStatisticsWriter(std::make_shared<CountsByKey<Key<Row>, Changes<Row>>>(
      [&table, update](SqliteDb& db, const Key<Row>& key, const Changes<Row>& row) {
        Statement statement = db.Prepare("update " + table.Name() + update);
        statement.Bind(row.eventsCount).Bind(row.lastEventTimestamp);
        // The comma fold binds the parts from left to right, that is, in the order of KeyOf, after
        // the count and the time.
        std::apply([&](const auto&... parts) { (BindPart(statement, parts), ...); }, key);
        statement.StepDone();
        // The first write for a key inserts the whole row, with the count it has gathered by then.
        if (db.GetChanges() == 0) table.MakeEventInsert({}, row)(db);
      }));
  return [&table, &programs = m_programs, rows](std::vector<Row> changes) {
    // Read once, so that all rows of one event get the same time and fall into the same interval.
    const qon::FileTime now = qon::GetCurrentUtcTime();
    for (Row& row : changes) {
      QON_TRACE(ModuleTracer(), 700) << "Updating pupware stats for pupware pid " << row.pupwarePid;
      row.eventsCount = 1;
      // The interval is part of the key and has to be set before KeyOf is called below.
      row.interval = {QuarterOfHour(now)};
      row.firstEventTimestamp = row.lastEventTimestamp = {now};
      row.pupwareName = PathWithoutRootName(programs.OfPath(row.pupwarePath).name);
      // Refuses a bad value now, which would else spoil one batch after the other.
      table.MakeEventInsert({}, row);
    }
    // A loop of its own: if a lookup or a check above throws for one row, no row of the event has
    // been counted.
    for (const Row& row : changes) rows->Add(KeyOf(row), {row});
  };
}

void SchemaDeclarer::DeclarePupware() {
  DeclareComponentTable("Pupware");
  DeclareEnums<PupwareBrowserTypeEnum, PupwareBrowserSettingsTypeEnum,
               PupwareSystemSettingsTypeEnum, PupwareSettingsChangeResultEnum>();

  using Tracked = PupwareActionTrackedByOtherProgramEvent;
  auto& tracked = AddPupwareColumns(RegisterEventTable<Tracked>(Tracked::Type().name))
                      .AddMemberColumns(&Tracked::pupwareName);

  using Browser = PupwareBrowserSettingsChangedEvent;
  // A new part of the key needs a place both in this where clause and in KeyOf, at the same
  // position.
  const auto countBrowser = CountPupwareRows(
      AddPupwareColumns(RegisterEventTable<Browser>(Browser::Type().name))
          .AddMemberColumns(&Browser::pupwareName, &Browser::result, &Browser::browser,
                            &Browser::settingsType, &Browser::oldValue, &Browser::newValue,
                            &Browser::extensionPath)
          .SetSeverity(kSeverityOfChange),
      " set\teventsCount=eventsCount + ?,\tlastEventTimestamp=? "
      "where result=?\tand interval=?\tand pupwarePid=?\tand browser=?\tand settingsType=?"
      "\tand pupwarePath=?\tand oldValue=?\tand newValue=?;");
  AddStatisticsAccumulator<BrowserSettingsChangedEvent>(
      [countBrowser](const ReportTaskInfo&, const BrowserSettingsChangedEvent& event) {
        // One event can carry several settings, and each becomes a row with a count of its own. An
        // event without settings counts nothing.
        std::vector<Browser> rows;
        for (const BrowserSettingChange& change : event.settings) {
          Browser& row = rows.emplace_back();
          // The two casts assign only the base parts: who acted comes from the event, what changed
          // from the single setting. Result and browser hold for all settings of the event.
          static_cast<PupwareAction&>(row) = event;
          static_cast<BrowserSettingChange&>(row) = change;
          row.result = event.result;
          row.browser = event.browser;
        }
        countBrowser(std::move(rows));
      });

  using System = PupwareSystemSettingsChangedEvent;
  const auto countSystem = CountPupwareRows(
      AddPupwareColumns(RegisterEventTable<System>(System::Type().name))
          .AddMemberColumns(&System::pupwareName, &System::result, &System::changeType,
                            &System::settingName, &System::oldValue, &System::newValue)
          .SetSeverity(kSeverityOfChange),
      " set\teventsCount=eventsCount+?,\tlastEventTimestamp=? "
      "where result=?\tand interval=?\tand pupwarePid=?\tand changeType=?\tand pupwarePath=?"
      "\tand settingName=?\tand oldValue=?\tand newValue=?;");
  // Here the event has the type of the row already, so it goes on as a list of one.
  AddStatisticsAccumulator<System>(
      [countSystem](const ReportTaskInfo&, const System& event) { countSystem({event}); });

  const auto countTracked =
      CountPupwareRows(tracked,
                       " set\teventsCount=eventsCount+?,\tlastEventTimestamp=? "
                       "where interval=?\tand pupwarePid=?\tand pupwarePath=?;");
  AddStatisticsAccumulator<Tracked>(
      [countTracked](const ReportTaskInfo&, const Tracked& event) { countTracked({event}); });

  using Installation = PupwareInstallationStartedEvent;
  AddPupwareColumns(DeclareEventTable<Installation>(Normal))
      .AddComputedColumn("pupwareName", [&programs = m_programs](const Installation& event) {
        return PathWithoutRootName(programs.OfPath(event.pupwarePath).name);
      });
  DeclareInstallationAssistant();
}

void SchemaDeclarer::DeclareInstallationAssistant() {
  using Parameters = InstallationAssistantProgramParametersChangedEvent;
  DeclareEventTable<Parameters>(Normal)
      .AddComputedColumn("appName", ProcessName(&Parameters::processId))
      .AddComputedColumn("appPath", ProcessPath(&Parameters::processId))
      .AddMemberColumns(&Parameters::numberOfChangedParameters);

  using Advertising = InstallationAssistantAdvertisingBlockedEvent;
  auto& advertising = DeclareEventTable<Advertising>(Normal).AddMemberColumns(
      &Advertising::uniquePid, &Advertising::appName, &Advertising::appPath, &Advertising::domain);
  DeclareIndex(advertising, "InstallationAssistantAdvertisingBlockedEventIndex", "uniquePid", true);
  AddEventHandler<AdvertisingBlockedEvent>(
      [&advertising, &programs = m_programs](const ReportTaskInfo& task,
                                             const AdvertisingBlockedEvent& event) {
        // A row stands for a process.
        if (event.uniquePid == 0) throw std::logic_error("Invalid PID");
        // Name and path are looked up while the event is handled, not later when the operation
        // runs.
        const ApplicationInfo program = programs.OfProcess(event.uniquePid);
        // The number is stored as text, so the query below has to bind the same text to find it.
        const std::string id = std::to_string(event.uniquePid);
        const auto insert = advertising.MakeEventInsert(
            task, {qon::FromUtf8(id), program.name, program.path, event.domain});
        // Captures copies, as the operation may run after this handler has returned.
        return DbOperation([id, insert](SqliteDb& db) {
          const bool isKnown = db.Prepare(
                                     "select 1 from InstallationAssistantAdvertisingBlockedEvent "
                                     "where uniquePid=?;")
                                   .Bind(id)
                                   .Step()
                                   .HasRow();
          // Later adverts of the same process are dropped, so the row keeps the domain of the
          // first one.
          if (!isKnown) insert(db);
        });
      });
}

}  // namespace bl::reporting
