// Parental control. One row follows each session, one row a quarter of an hour counts the visits to
// a site.
#include <map>
#include <set>
#include <tuple>

#include "qon/sync.h"
#include "qon/trace.h"
#include "reporting/model/records/parental_control.h"
#include "reporting/model/schema_declarer.h"
#include "reporting/model/statistics.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;
using sqlite_wrappers::InsertConflict;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::Statement;

// The row of a computer's or the internet's session. Their actions are enumerations of their own.
struct SessionUsage {
  using Extended = SessionUsage;
  static constexpr qon::SerialId serid = 0x956E8691;
  std::u16string userName;
  std::u16string uuid;
  qon::datetime_t startTime;
  qon::datetime_t lastWorkTime;
  std::optional<qon::datetime_t> stopTime;
  std::int32_t startAction = 0;
  std::optional<std::int32_t> endAction;
  QON_FIELDS(SessionUsage, userName, uuid, startTime, lastWorkTime, stopTime, startAction,
             endAction)
};
QON_RECORD(SessionUsage)

struct ApplicationUsage : SessionUsage {
  using Base = SessionUsage;
  static constexpr qon::SerialId serid = 0x5459989A;
  std::uint64_t appId = 0;
  QON_FIELDS(ApplicationUsage, appId)
};
QON_RECORD(ApplicationUsage)

struct WebSiteStatistics {
  static constexpr qon::SerialId serid = 0x8AF9E196;
  qon::datetime_t interval;
  std::u16string userName;
  std::u16string domain;
  std::int64_t categories = 0;  // a bit for each, so that any value can be stored
  std::uint64_t allowedRequests = 0;
  std::uint64_t blockedRequests = 0;
  QON_FIELDS(WebSiteStatistics, interval, userName, domain, categories, allowedRequests,
             blockedRequests)
};
QON_RECORD(WebSiteStatistics)

constexpr auto kSeverityOfEvent = [](const auto& event) {
  return event.severity == Normal || event.severity == Medium ? event.severity : Hi;
};

template <class Event>
Table<Event>& AddMessage(Table<Event>& table) {
  return table.AddMemberColumns(&Event::action, &Event::userName, &Event::contactId,
                                &Event::direction, &Event::protocol, &Event::messageText,
                                &Event::keywords, &Event::personalInfo);
}

// A session that never ran, because it was blocked, ends as it starts.
template <class Event>
bool IsRunning(const Event& event) {
  if constexpr (std::is_same_v<Event, ParentalControlApplicationControlAppStartEvent>) {
    return event.action <= ParentalControlAppControlStartActionEnum::AllowedUnknownApp;
  } else if constexpr (std::is_same_v<Event, ParentalControlInternetSessionStartedEvent>) {
    using enum ParentalControlInternetControlStartActionEnum;
    return event.action == Allowed || event.action == NotControlled;
  } else {
    return true;
  }
}

template <class Usage, class Event>
Usage MakeUsage(const Event& event) {
  constexpr bool isEnd = requires { event.stopTime; };
  Usage usage;
  usage.userName = event.userName;
  usage.uuid = event.uuid;
  usage.startTime = event.startTime;
  if constexpr (isEnd) {
    usage.lastWorkTime = event.stopTime;
    usage.stopTime = event.stopTime;
    usage.endAction = static_cast<std::int32_t>(event.action);
  } else {
    usage.lastWorkTime = event.startTime;
    if (!IsRunning(event)) usage.stopTime = event.startTime;
    usage.startAction = static_cast<std::int32_t>(event.action);
  }
  if constexpr (requires { usage.appId; }) {
    usage.appId = event.appId;
    if (usage.appId == 0) {
      throw qon::CheckFailedException(
          "include\\wud_platform/bl/logic/reporting/parental_control_statistics",
          isEnd ? 159 : 151);
    }
  }
  return usage;
}

// The sessions of one table that have started and not yet ended. Their rows show how long they have
// lasted, in case that their end is never heard of.
class OpenSessionSet final : public StatisticsWriter {
 public:
  explicit OpenSessionSet(std::string table) : m_table(std::move(table)) {}

  void Open(const std::u16string& uuid) {
    std::scoped_lock lock(m_lock);
    m_uuids.insert(uuid);
  }
  void Close(const std::u16string& uuid) {
    std::scoped_lock lock(m_lock);
    m_uuids.erase(uuid);
  }

  void Write(SqliteDb& db) override {
    const auto uuids = qon::CopyUnder(m_lock, m_uuids);
    for (const std::u16string& uuid : uuids) {
      db.Prepare("update " + m_table + " set\tlastWorkTime=? where uuid = ?;")
          .Bind(qon::GetCurrentUtcTime())
          .Bind(uuid)
          .StepDone();
    }
  }
  void Forget() override {}
  void Clear() override {}  // the sessions go on

 private:
  const std::string m_table;
  std::mutex m_lock;
  std::set<std::u16string> m_uuids;
};

// Not checked again: MakeEventInsert has refused an end action that doesn't exist.
DbOperation UpdateSession(const TableModel& table, const SessionUsage& session) {
  return [&table, session](SqliteDb& db) {
    db.Prepare("update " + table.Name() +
               " set\tendAction=?,\tstartTime=?,\tlastWorkTime=?,\tstopTime=? where uuid=?;")
        .Bind(session.endAction)
        .Bind(session.startTime)
        .Bind(session.lastWorkTime)
        .Bind(session.stopTime)
        .Bind(session.uuid)
        .StepDone();
  };
}

bool IsKnownAction(ParentalControlWebsiteActionEnum action) {
  const auto number = static_cast<std::uint32_t>(action);
  if (number <= 7) return true;
  QON_TRACE(ModuleTracer(), 300) << "Unknown website_action " << number;
  return false;
}
bool IsBlocked(ParentalControlWebsiteActionEnum action) {
  return action >= ParentalControlWebsiteActionEnum::BlockedUndefined;
}

using WebSiteKey = std::tuple<qon::FileTime, std::u16string, std::u16string, std::int64_t>;
struct WebSiteRequests {
  std::uint64_t allowed = 0;
  std::uint64_t blocked = 0;

  WebSiteRequests& operator+=(const WebSiteRequests& other) {
    allowed += other.allowed;
    blocked += other.blocked;
    return *this;
  }
};

// Adds requests to the rows of the present quarter of an hour. It remembers where these stand: a
// search would go through all rows of the user, for each site and each batch.
class WebSiteRows {
 public:
  explicit WebSiteRows(const Table<WebSiteStatistics>& table) : m_table(table) {}

  void Add(SqliteDb& db, const WebSiteKey& key, const WebSiteRequests& requests) {
    const auto& [interval, userName, domain, categories] = key;
    if (interval != m_interval) Read(db, interval);
    const auto row = m_rows.find(key);
    if (row != m_rows.end() && AddTo(db, row->second, key, requests)) return;
    m_table.MakeEventInsert(
        {}, {{interval}, userName, domain, categories, requests.allowed, requests.blocked})(db);
    // Beyond the limit each batch makes a new row for a site.
    constexpr std::size_t kMostRows = 10'000;
    if (row != m_rows.end() || m_rows.size() < kMostRows) m_rows[key] = db.GetLastInsertRowId();
  }

 private:
  // The product may have been started again in the middle of the interval.
  void Read(SqliteDb& db, qon::FileTime interval) {
    std::map<WebSiteKey, std::int64_t> rows;
    Statement found = db.Prepare("select rowid,userName,domain,categories from " + m_table.Name() +
                                 " where interval=?;");
    found.Bind(interval);
    while (found.Step().HasRow()) {
      rows[{interval, found.GetColumnText16(1), found.GetColumnText16(2), found.GetInt64(3)}] =
          found.GetInt64(0);
    }
    m_rows = std::move(rows);
    m_interval = interval;
  }

  // False when the row is gone. Its number may be that of another one then.
  bool AddTo(SqliteDb& db, std::int64_t row, const WebSiteKey& key,
             const WebSiteRequests& requests) const {
    const auto& [interval, userName, domain, categories] = key;
    db.Prepare("update " + m_table.Name() +
               " set\tallowedRequests=allowedRequests + ?,\tblockedRequests=blockedRequests + ? "
               "where rowid=? and interval=? and userName=? and domain=? and categories=?;")
        .Bind(requests.allowed)
        .Bind(requests.blocked)
        .Bind(row)
        .Bind(interval)
        .Bind(userName)
        .Bind(domain)
        .Bind(categories)
        .StepDone();
    return db.GetChanges() != 0;
  }

  const Table<WebSiteStatistics>& m_table;
  qon::FileTime m_interval = 0;
  std::map<WebSiteKey, std::int64_t> m_rows;
};

}  // namespace

template <class StartAction, class EndAction, class Usage>
Table<Usage>& SchemaDeclarer::DeclareUsageTable(const std::string& name) {
  return DeclareTable<Usage>(name)
      .AddMemberColumns(&Usage::userName, &Usage::uuid, &Usage::lastWorkTime, &Usage::stopTime)
      .AddComputedColumn(
          "startAction",
          [](const Usage& usage) { return static_cast<StartAction>(usage.startAction); })
      .AddComputedColumn("endAction", [](const Usage& usage) {
        std::optional<EndAction> action;
        if (usage.endAction) action = static_cast<EndAction>(*usage.endAction);
        return action;
      });
}

template <class Start, class End, class Usage>
void SchemaDeclarer::AddSessions(Table<Usage>& table) {
  table.SetTimeColumn(&Usage::startTime);
  DeclareIndex(table, table.Name() + "UuidIndex", "uuid", true);
  DeclareIndex(table, table.Name() + "UserIndex", "userName");

  const auto sessions = AddStatisticsWriter(std::make_shared<OpenSessionSet>(table.Name()));
  AddEventHandler<Start>([&table, sessions](const ReportTaskInfo& task, const Start& event) {
    // A session that is open has its row already, also from before the product's restart.
    DbOperation insert =
        table.MakeEventInsert(task, MakeUsage<Usage>(event), InsertConflict::Ignore);
    if (IsRunning(event)) sessions->Open(event.uuid);
    return insert;
  });
  // A session has ended, too, when the event is not written.
  AddStatisticsAccumulator<End>(
      [sessions](const ReportTaskInfo&, const End& event) { sessions->Close(event.uuid); });
  AddEventHandler<End>([&table](const ReportTaskInfo& task, const End& event) {
    const auto usage = MakeUsage<Usage>(event);
    return UpdateElseInsert(UpdateSession(table, usage), table.MakeEventInsert(task, usage));
  });
}

void SchemaDeclarer::DeclareParentalControl() {
  DeclareComponentTable("ParentalControl");
  DeclareEnums<ParentalControlWebsiteActionEnum, ParentalControlWebsiteCategoryEnum,
               ParentalControlMessageProtocolEnum, ParentalControlMessageDirectionEnum,
               ParentalControlMessageActionEnum, ParentalControlFileContentCategoryEnum,
               ParentalControlDownloadActionEnum, ParentalControlComputerControlStartActionEnum,
               ParentalControlComputerControlEndActionEnum,
               ParentalControlAppControlStartActionEnum, ParentalControlAppControlEndActionEnum,
               ParentalControlInternetControlStartActionEnum,
               ParentalControlInternetControlEndActionEnum>();
  DeclareParentalControlEvents();
  DeclareParentalControlSessions();
  DeclareWebSiteStatistics();
}

void SchemaDeclarer::DeclareParentalControlEvents() {
  using Site = ParentalControlWebSiteEvent;
  auto& sites = RegisterEventTable<Site>("ParentalControlWebSiteEvent")
                    .AddMemberColumns(&Site::action, &Site::userName, &Site::url, &Site::domain,
                                      &Site::categories)
                    .SetSeverity(kSeverityOfEvent);
  AddEventHandler<Site>([&sites](const ReportTaskInfo& task, const Site& event) {
    const bool isBlocked = IsKnownAction(event.action) && IsBlocked(event.action);
    return isBlocked ? sites.MakeEventInsert(task, event) : DbOperation();
  });

  using Message = ParentalControlInstantMessageEvent;
  auto& messages = AddMessage(DeclareEventTable<Message>(kSeverityOfEvent))
                       .AddMemberColumns(&Message::appId)
                       .AddComputedColumn("appName", ApplicationName(&Message::appId));
  DeclareIndex(messages, "ParentalControlInstantMessageEventContactIndex", "contactId");
  DeclareIndex(messages, "ParentalControlInstantMessageEventUserIndex", "userName");
  using SocialMessage = ParentalControlSocialNetworkMessageEvent;
  auto& socialMessages =
      AddMessage(DeclareEventTable<SocialMessage>(kSeverityOfEvent))
          .AddMemberColumns(&SocialMessage::contactAlias, &SocialMessage::subjectText);
  DeclareIndex(socialMessages, "ParentalControlSocialNetworkMessageEventContactIndex", "contactId");
  DeclareIndex(socialMessages, "ParentalControlSocialNetworkMessageEventUserIndex", "userName");

  using Download = ParentalControlFileDownloadEvent;
  auto& downloads = DeclareEventTable<Download>(kSeverityOfEvent)
                        .AddMemberColumns(&Download::action, &Download::userName,
                                          &Download::filename, &Download::extension, &Download::url,
                                          &Download::domain, &Download::contentCategory);
  DeclareIndex(downloads, "ParentalControlFileDownloadEventUserIndex", "userName");
  using PersonalInfo = ParentalControlPersonalInfoControlEvent;
  auto& personalInfo = DeclareEventTable<PersonalInfo>(Hi).AddMemberColumns(
      &PersonalInfo::userName, &PersonalInfo::recipient, &PersonalInfo::personalInfo,
      &PersonalInfo::keyword, &PersonalInfo::protocol);
  DeclareIndex(personalInfo, "ParentalControlPersonalInfoEventUserIndex", "userName");
  using Keyword = ParentalControlKeywordsControlEvent;
  auto& keywords = DeclareEventTable<Keyword>(Medium).AddMemberColumns(
      &Keyword::userName, &Keyword::recipient, &Keyword::keyword, &Keyword::protocol,
      &Keyword::direction);
  DeclareIndex(keywords, "ParentalControlKeywordEventUserIndex", "userName");
}

void SchemaDeclarer::DeclareParentalControlSessions() {
  using ComputerStart = ParentalControlComputerControlSessionStartEvent;
  DeclareEventTable<ComputerStart>(kSeverityOfEvent)
      .AddMemberColumns(&ComputerStart::action, &ComputerStart::userName, &ComputerStart::uuid,
                        &ComputerStart::startTime);
  using ComputerEnd = ParentalControlComputerControlSessionEndEvent;
  DeclareEventTable<ComputerEnd>(kSeverityOfEvent)
      .AddMemberColumns(&ComputerEnd::action, &ComputerEnd::userName, &ComputerEnd::uuid,
                        &ComputerEnd::startTime, &ComputerEnd::stopTime);
  using AppStart = ParentalControlApplicationControlAppStartEvent;
  DeclareEventTable<AppStart>(kSeverityOfEvent)
      .AddMemberColumns(&AppStart::action, &AppStart::userName, &AppStart::uuid,
                        &AppStart::startTime, &AppStart::appId)
      .AddComputedColumn("appName", ApplicationName(&AppStart::appId))
      .AddComputedColumn("appPath", ApplicationPath(&AppStart::appId));
  using AppEnd = ParentalControlApplicationControlAppFinishEvent;
  DeclareEventTable<AppEnd>(kSeverityOfEvent)
      .AddMemberColumns(&AppEnd::action, &AppEnd::userName, &AppEnd::uuid, &AppEnd::appId)
      .AddComputedColumn("appName", ApplicationName(&AppEnd::appId))
      .AddComputedColumn("appPath", ApplicationPath(&AppEnd::appId))
      .AddMemberColumns(&AppEnd::startTime, &AppEnd::stopTime);
  using InternetStart = ParentalControlInternetSessionStartedEvent;
  DeclareEventTable<InternetStart>(kSeverityOfEvent)
      .AddMemberColumns(&InternetStart::userName, &InternetStart::uuid, &InternetStart::startTime);
  using InternetEnd = ParentalControlInternetSessionEndEvent;
  DeclareEventTable<InternetEnd>(kSeverityOfEvent)
      .AddMemberColumns(&InternetEnd::action, &InternetEnd::userName, &InternetEnd::uuid,
                        &InternetEnd::httpRequests, &InternetEnd::startTime,
                        &InternetEnd::stopTime);

  AddSessions<AppStart, AppEnd>(
      DeclareUsageTable<ParentalControlAppControlStartActionEnum,
                        ParentalControlAppControlEndActionEnum, ApplicationUsage>(
          "ParentalControlApplicationUsageStatistics")
          .AddMemberColumns(&ApplicationUsage::appId)
          .AddComputedColumn("appName", ApplicationName(&ApplicationUsage::appId))
          .AddComputedColumn("appPath", ApplicationPath(&ApplicationUsage::appId)));
  AddSessions<ComputerStart, ComputerEnd>(
      DeclareUsageTable<ParentalControlComputerControlStartActionEnum,
                        ParentalControlComputerControlEndActionEnum, SessionUsage>(
          "ParentalControlComputerUsageStatistics"));
  AddSessions<InternetStart, InternetEnd>(
      DeclareUsageTable<ParentalControlInternetControlStartActionEnum,
                        ParentalControlInternetControlEndActionEnum, SessionUsage>(
          "ParentalControlInternetUsageStatistics"));
}

void SchemaDeclarer::DeclareWebSiteStatistics() {
  using Site = WebSiteStatistics;
  auto& table = DeclareTable<Site>("ParentalControlWebSiteStatistics")
                    .AddMemberColumns(&Site::userName, &Site::domain, &Site::categories,
                                      &Site::allowedRequests, &Site::blockedRequests)
                    .SetTimeColumn(&Site::interval);
  DeclareIndex(table, "ParentalControlWebSiteStatisticsUserIndex", "userName");
  DeclareIndex(table, "ParentalControlWebSiteStatisticsCategoriesIndex", "categories");

  const auto requests =
      AddStatisticsWriter(std::make_shared<CountsByKey<WebSiteKey, WebSiteRequests>>(
          [rows = WebSiteRows(table)](SqliteDb& db, const WebSiteKey& key,
                                      const WebSiteRequests& counts) mutable {
            rows.Add(db, key, counts);
          }));
  AddStatisticsAccumulator<ParentalControlWebSiteEvent>(
      [requests](const ReportTaskInfo&, const ParentalControlWebSiteEvent& event) {
        if (!IsKnownAction(event.action)) return;
        const std::uint64_t blocked = IsBlocked(event.action);
        requests->Add({QuarterOfHour(qon::GetCurrentUtcTime()), event.userName, event.domain,
                       static_cast<std::int64_t>(event.categories)},
                      {1 - blocked, blocked});
      });
}

void SchemaDeclarer::DeclareDorq() {
  DeclareComponentTable("DORQ");
  DeclareEnums<DorqWebBrowserTypeEnum, DorqOSTypeEnum, DorqDeviceTypeEnum>();

  using Login = DorqLoginEvent;
  DeclareEventTable<Login>(Normal).AddMemberColumns(&Login::browser, &Login::os, &Login::device,
                                                    &Login::cityName, &Login::countryName,
                                                    &Login::loginTime);
}

}  // namespace bl::reporting
