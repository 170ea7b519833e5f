// What watches the web, mail and messages.
#include "platform/tessel/task_names.h"
#include "qon/url.h"
#include "reporting/model/records/antibanner.h"
#include "reporting/model/records/antispam.h"
#include "reporting/model/records/instant_messenger.h"
#include "reporting/model/records/mail.h"
#include "reporting/model/records/web.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;

// Empty for an address without a host, which some adverts have.
std::u16string SiteOfUrl(const std::u16string& address) {
  // Copies scheme, host and port into a fresh Url and leaves out the rest, so that banners with
  // different paths on one server share a site.
  try {
    const qon::network::Url url(address);
    if (url.host.empty()) return {};
    qon::network::Url site;
    site.scheme = url.scheme;
    site.host = url.host;
    site.port = url.port;
    return site.ToString();
  } catch (const qon::network::UrlSyntaxError&) {
    // Text that is no URL gives an empty site instead of an error, so the banner can still be
    // reported.
    return {};
  }
}

// The start of the day, local time, that a time lies in.
qon::datetime_t LocalDateOfEvent(qon::FileTime time) {
  // Takes the local calendar date, sets its clock to zero and looks for the UTC time at which that
  // midnight fell.
  qon::SystemTime local = qon::datetime::ToLocalSystemTime(time);
  local.hour = local.minute = local.second = local.milliseconds = 0;
  // The local midnight is converted as if it were UTC. It is off by the bias of the zone, which
  // toUtc adds.
  const qon::FileTime midnight = qon::datetime::detail::SystemTimeToFileTime(local);
  const auto toUtc = [&](bool daylight) {
    // The bias is in minutes, and a minute has 600'000'000 ticks of 100 nanoseconds. One hour east
    // of UTC the bias is -60, so midnight becomes 23:00 UTC of the day before.
    return midnight + qon::GetLocalBias(midnight, local.year, false, daylight) * 600'000'000;
  };
  // Where clocks go forward at midnight, the day starts at one o'clock.
  const qon::FileTime start = toUtc(true);
  return {qon::datetime::ToLocalSystemTime(start).day == local.day ? start : toUtc(false)};
}

// Each event has its own enumeration of results, so Allowed is looked up through the type of the
// member. An event whose result has no Allowed does not compile with these functions.
constexpr auto kHighUnlessAllowed = []<class Event>(const Event& event) {
  return event.result == decltype(event.result)::Allowed ? Medium : Hi;
};
// The reverse of the one above: here the allowed object is the graver case. It serves downloads
// that were not processed.
constexpr auto kMediumUnlessAllowed = []<class Event>(const Event& event) {
  return event.result == decltype(event.result)::Allowed ? Hi : Medium;
};
// Tests for Allowed only, so every other result counts as high, whether or not it is a block.
constexpr auto kHighIfBlocked = []<class Event>(const Event& event) {
  return event.result == decltype(event.result)::Allowed ? Normal : Hi;
};

// Packs the categories into one number, in which the value of a category is the position of its
// bit. Values 1 and 3 give 2 + 8 = 10, a repeated category changes nothing, and no categories give
// 0.
std::uint64_t CategoryMask(const WebSiteDetectEvent& event) {
  std::uint64_t mask = 0;
  for (const WebSiteCategories category : event.categories) {
    const auto bit = static_cast<std::uint32_t>(category);
    // Shifting a 64-bit number by 64 or more is undefined in C++, so larger values are left out of
    // the mask. A negative value turns into a large one by the cast and is left out as well.
    if (bit < 64) mask |= std::uint64_t{1} << bit;
  }
  return mask;
}

}  // namespace

void SchemaDeclarer::DeclareInstantMessenger() {
  DeclareComponentTable("InstantMessenger");
  DeclareMonitoringTaskEvents("InstantMessenger", tessel::task_type::kImc);
  DeclareEnums<InstantMessengerMonitorResultEnum, InstantMessengerMonitorPhishingDetectTypeEnum,
               InstantMessengerMonitorMalwareDetectTypeEnum>();

  using Phishing = InstantMessagePhishingDetectedEvent;
  // The program is found by applicationId here, while the tables for banners, mail and web go by
  // processId.
  DeclareEventTable<Phishing>(Normal)
      .AddMemberColumns(&Phishing::result, &Phishing::detectType, &Phishing::url)
      .AddComputedColumn("appName", ApplicationName(&Phishing::applicationId));
  using Malware = InstantMessageMalwareDetectedEvent;
  DeclareEventTable<Malware>(Normal)
      .AddMemberColumns(&Malware::result, &Malware::detectType, &Malware::url)
      .AddComputedColumn("appName", ApplicationName(&Malware::applicationId));
}

void SchemaDeclarer::DeclareAntibanner() {
  DeclareComponentTable("Antibanner");
  DeclareMonitoringTaskEvents("Antibanner", tessel::task_type::kAdBlocker);
  DeclareEnums<AntibannerResultEnum, AntibannerDetectTypeEnum>();

  using Banner = AntiBannerUrlDetectedEvent;
  // The site and the local date are columns beside the full url, so that banners can be looked up
  // by either without taking addresses or times apart again. The date comes from the time of the
  // row, not from a field of the event.
  auto& banners =
      DeclareEventTable<Banner>(Normal)
          .AddMemberColumns(&Banner::result, &Banner::detectType)
          .AddComputedColumn("appName", ProcessName(&Banner::processId))
          .AddMemberColumns(&Banner::url)
          .AddComputedColumn("site", [](const Banner& banner) { return SiteOfUrl(banner.url); })
          .AddComputedColumn("localDate", [](const Banner&, const RowContext& row) {
            return LocalDateOfEvent(row.time);
          });
  DeclareIndex(banners, "AntiBannerUrlDetectedEventLocalDateIndex", "localDate");
  DeclareIndex(banners, "AntiBannerUrlDetectedEventSiteIndex", "site");
}

void SchemaDeclarer::DeclareAntispam() {
  DeclareComponentTable("Antispam");
  DeclareMonitoringTaskEvents("Antispam", tessel::task_type::kAntiSpam);
  DeclareEnums<AntispamMessageCategoryEnum, AntispamAlgorithmEnum,
               AntispamMessageProcessedResultEnum, AntispamPhishingDetectTypeEnum,
               AntispamMalwareDetectTypeEnum>();

  using Message = AntispamMessageProcessedEvent;
  // A processed message is Normal whatever its category. Only the tables for links found in
  // messages, below, let the result decide.
  auto& messages = DeclareEventTable<Message>(Normal)
                       .AddMemberColumns(&Message::category, &Message::algorithm, &Message::sender,
                                         &Message::subject, &Message::messageId)
                       .AddComputedColumn("appName", ProcessName(&Message::processId));
  DeclareIndex(messages, "AntispamMessageProcessedEventMessageIdIndex", "messageId");
  using Phishing = AntispamPhishingLinkDetectedEvent;
  DeclareEventTable<Phishing>(kHighIfBlocked)
      .AddMemberColumns(&Phishing::result, &Phishing::detectType, &Phishing::url)
      .AddComputedColumn("appName", ProcessName(&Phishing::processId));
  using Malware = AntispamMalwareLinkDetectedEvent;
  DeclareEventTable<Malware>(kHighIfBlocked)
      .AddMemberColumns(&Malware::result, &Malware::detectType, &Malware::url)
      .AddComputedColumn("appName", ProcessName(&Malware::processId));
}

void SchemaDeclarer::DeclareWebAV() {
  DeclareComponentTable("WebAV");
  DeclareMonitoringTaskEvents("WebAV", tessel::task_type::kWm);
  DeclareEnums<WebAVObjectTypeEnum, WevAVMonitorResultEnum, WebAVMonitorPhishingDetectTypeEnum,
               WebAVMonitorMalwareDetectTypeEnum, WebAVMalwareTypeEnum, WebCertificateStatusEnum,
               WebAVNotProcessedReasonEnum, WebSslConnectionErrorEnum>();

  using MalwareUrl = WebMalwareUrlProcessedEvent;
  // The severity is worked out for each row from its result: Medium if the address was allowed,
  // high otherwise.
  DeclareEventTable<MalwareUrl>(kHighUnlessAllowed)
      .AddMemberColumns(&MalwareUrl::result, &MalwareUrl::detectType)
      .AddComputedColumn("appName", KnownProcessName(&MalwareUrl::processId))
      .AddMemberColumns(&MalwareUrl::url);
  using PhishingUrl = WebPhishingUrlProcessedEvent;
  DeclareEventTable<PhishingUrl>(kHighUnlessAllowed)
      .AddMemberColumns(&PhishingUrl::result, &PhishingUrl::detectType)
      .AddComputedColumn("appName", KnownProcessName(&PhishingUrl::processId))
      .AddMemberColumns(&PhishingUrl::url);
  using Detected = WebInfectedDownloadDetectedEvent;
  // A detection is stored without a result, so its severity is fixed. What became of the download
  // is told by the two kinds of event that follow.
  DeclareEventTable<Detected>(Hi)
      .AddMemberColumns(&Detected::malwareType, &Detected::objectType)
      .AddComputedColumn("appName", KnownProcessName(&Detected::processId))
      .AddMemberColumns(&Detected::url, &Detected::detectName);
  using Processed = WebInfectedDownloadProcessedEvent;
  DeclareEventTable<Processed>(kHighUnlessAllowed)
      .AddMemberColumns(&Processed::result, &Processed::malwareType, &Processed::objectType)
      .AddComputedColumn("appName", KnownProcessName(&Processed::processId))
      .AddMemberColumns(&Processed::url, &Processed::detectName);
  using NotProcessed = WebInfectedDownloadNotProcessedEvent;
  // Uses the reversed rule: an infected download that was allowed without being processed is high,
  // any other result Medium.
  DeclareEventTable<NotProcessed>(kMediumUnlessAllowed)
      .AddMemberColumns(&NotProcessed::result, &NotProcessed::malwareType,
                        &NotProcessed::objectType, &NotProcessed::reason)
      .AddComputedColumn("appName", KnownProcessName(&NotProcessed::processId))
      .AddMemberColumns(&NotProcessed::url, &NotProcessed::detectName);
  using Connection = WebSslConnectionEvent;
  // Both tables for connections and certificates are Medium whatever the result, which is only
  // stored.
  DeclareEventTable<Connection>(Medium)
      .AddMemberColumns(&Connection::result, &Connection::connectionError, &Connection::domainName)
      .AddComputedColumn("appName", KnownProcessName(&Connection::processId));
  using Certificate = WebSslInvalidCertificateProcessedEvent;
  DeclareEventTable<Certificate>(Medium)
      .AddMemberColumns(&Certificate::result, &Certificate::certificateStatus,
                        &Certificate::domainName)
      .AddComputedColumn("appName", KnownProcessName(&Certificate::processId));

  DeclareEnums<WebSiteVerdictSource, WebSiteCategories>();
  using Site = WebSiteDetectEvent;
  // The event has just a flag, which is turned into the enumeration that the other web tables use,
  // so that their result columns can be read alike. The categories go into one column as the mask
  // from CategoryMask.
  DeclareEventTable<Site>(Normal)
      .AddComputedColumn("result",
                         [](const Site& site) {
                           return site.blocked ? WevAVMonitorResultEnum::Blocked
                                               : WevAVMonitorResultEnum::Allowed;
                         })
      .AddMemberColumns(&Site::verdictSource, &Site::url)
      .AddComputedColumn("categories", CategoryMask);
}

template <class Event, class... Members>
void SchemaDeclarer::DeclareMailEvent(EventSeverityEnum severity, Members... members) {
  // Every mail table begins with the type and body of the object, followed by the members given,
  // if any. The severity is a plain value here, so it cannot depend on the single event as it does
  // for web events.
  DeclareEventTable<Event>(severity).AddMemberColumns(&Event::objectType, &Event::objectBody,
                                                      members...);
}

void SchemaDeclarer::DeclareMailAV() {
  DeclareComponentTable("MailAV");
  DeclareMonitoringTaskEvents("MailAV", tessel::task_type::kMc);
  DeclareEnums<MailAVActionEnum, MailAVSkipReasonEnum, MailAVScanFailureReasonEnum,
               MailAVNotProcessedReasonEnum, MailAVObjectTypeEnum>();

  // No further members: a clean object has nothing to tell beyond its type and body.
  DeclareMailEvent<MailAVCleanObjectFoundEvent>(Normal);
  DeclareMailEvent<MailAVArchiveObjectFoundEvent>(Normal,
                                                  &MailAVArchiveObjectFoundEvent::archiverName);
  DeclareMailEvent<MailAVPackedObjectFoundEvent>(Normal, &MailAVPackedObjectFoundEvent::packerName);
  DeclareMailEvent<MailAVObjectSkippedEvent>(Normal, &MailAVObjectSkippedEvent::skipReason);
  DeclareMailEvent<MailAVObjectScanFailedEvent>(Medium,
                                                &MailAVObjectScanFailedEvent::failureReason);
  // An infected object is high when found, Medium once processed, and high again if processing did
  // not happen. These events have tables of their own, so one object can leave a row in more than
  // one.
  DeclareMailEvent<MailAVInfectedObjectFoundEvent>(Hi, &MailAVInfectedObjectFoundEvent::detectName);
  DeclareMailEvent<MailAVSuspiciousObjectFoundEvent>(Medium,
                                                     &MailAVSuspiciousObjectFoundEvent::detectName);
  using Processed = MailAVInfectedObjectProcessedEvent;
  DeclareMailEvent<Processed>(Medium, &Processed::detectName, &Processed::action);
  using NotProcessed = MailAVInfectedObjectNotProcessedEvent;
  // Stores the action beside the reason for the failure, so that a row tells both.
  DeclareMailEvent<NotProcessed>(Hi, &NotProcessed::detectName, &NotProcessed::failureReason,
                                 &NotProcessed::action);
}

}  // namespace bl::reporting
