// What watches the web, mail and messages.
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

std::u16string SiteOfUrl(const std::u16string& address) {
  const qon::network::Url url(address);
  qon::network::Url site;
  site.scheme = url.scheme;
  site.host = url.host;
  site.port = url.port;
  return site.ToString();
}

// The start of the day, local time, that a time lies in.
qon::datetime_t LocalDateOf(qon::FileTime time) {
  qon::SystemTime local = qon::datetime::ToLocalSystemTime(time);
  local.hour = local.minute = local.second = local.milliseconds = 0;
  const qon::FileTime midnight = qon::datetime::detail::SystemTimeToFileTime(local);
  bool daylight = true;
  return {midnight + qon::GetLocalBias(midnight, local.year, false, daylight) * 600'000'000};
}

constexpr auto kHighUnlessAllowed = []<class Event>(const Event& event) {
  return event.result == decltype(event.result)::Allowed ? Medium : Hi;
};
constexpr auto kMediumUnlessAllowed = []<class Event>(const Event& event) {
  return event.result == decltype(event.result)::Allowed ? Hi : Medium;
};
constexpr auto kHighIfBlocked = []<class Event>(const Event& event) {
  return event.result == decltype(event.result)::Allowed ? Normal : Hi;
};

std::uint64_t CategoryMask(const WebSiteDetectEvent& event) {
  std::uint64_t mask = 0;
  for (const WebSiteCategories category : event.categories) {
    const auto bit = static_cast<std::uint32_t>(category);
    if (bit < 64) mask |= std::uint64_t{1} << bit;
  }
  return mask;
}

}  // namespace

void SchemaDeclarer::DeclareInstantMessenger() {
  DeclareComponentTable("InstantMessenger");
  DeclareMonitoringTask("InstantMessenger", u"imc");
  DeclareEnums<InstantMessengerMonitorResultEnum, InstantMessengerMonitorPhishingDetectTypeEnum,
               InstantMessengerMonitorMalwareDetectTypeEnum>();

  using Phishing = InstantMessagePhishingDetectedEvent;
  DeclareEvent<Phishing>(Normal)
      .Columns(&Phishing::result, &Phishing::detectType, &Phishing::url)
      .Column("appName", ApplicationName(&Phishing::applicationId));
  using Malware = InstantMessageMalwareDetectedEvent;
  DeclareEvent<Malware>(Normal)
      .Columns(&Malware::result, &Malware::detectType, &Malware::url)
      .Column("appName", ApplicationName(&Malware::applicationId));
}

void SchemaDeclarer::DeclareAntibanner() {
  DeclareComponentTable("Antibanner");
  DeclareMonitoringTask("Antibanner", u"adblocker");
  DeclareEnums<AntibannerResultEnum, AntibannerDetectTypeEnum>();

  using Banner = AntiBannerUrlDetectedEvent;
  auto& banners = DeclareEvent<Banner>(Normal)
                      .Columns(&Banner::result, &Banner::detectType)
                      .Column("appName", ProcessName(&Banner::processId))
                      .Columns(&Banner::url)
                      .Column("site", [](const Banner& banner) { return SiteOfUrl(banner.url); })
                      .Column("localDate", [](const Banner&, const RowContext& row) {
                        return LocalDateOf(row.time);
                      });
  DeclareIndex(banners, "AntiBannerUrlDetectedEventLocalDateIndex", "localDate");
  DeclareIndex(banners, "AntiBannerUrlDetectedEventSiteIndex", "site");
}

void SchemaDeclarer::DeclareAntispam() {
  DeclareComponentTable("Antispam");
  DeclareMonitoringTask("Antispam", u"antispam");
  DeclareEnums<AntispamMessageCategoryEnum, AntispamAlgorithmEnum,
               AntispamMessageProcessedResultEnum, AntispamPhishingDetectTypeEnum,
               AntispamMalwareDetectTypeEnum>();

  using Message = AntispamMessageProcessedEvent;
  auto& messages = DeclareEvent<Message>(Normal)
                       .Columns(&Message::category, &Message::algorithm, &Message::sender,
                                &Message::subject, &Message::messageId)
                       .Column("appName", ProcessName(&Message::processId));
  DeclareIndex(messages, "AntispamMessageProcessedEventMessageIdIndex", "messageId");
  using Phishing = AntispamPhishingLinkDetectedEvent;
  DeclareEvent<Phishing>(kHighIfBlocked)
      .Columns(&Phishing::result, &Phishing::detectType, &Phishing::url)
      .Column("appName", ProcessName(&Phishing::processId));
  using Malware = AntispamMalwareLinkDetectedEvent;
  DeclareEvent<Malware>(kHighIfBlocked)
      .Columns(&Malware::result, &Malware::detectType, &Malware::url)
      .Column("appName", ProcessName(&Malware::processId));
}

void SchemaDeclarer::DeclareWebAV() {
  DeclareComponentTable("WebAV");
  DeclareMonitoringTask("WebAV", u"wm");
  DeclareEnums<WebAVObjectTypeEnum, WevAVMonitorResultEnum, WebAVMonitorPhishingDetectTypeEnum,
               WebAVMonitorMalwareDetectTypeEnum, WebAVMalwareTypeEnum, WebCertificateStatusEnum,
               WebAVNotProcessedReasonEnum, WebSslConnectionErrorEnum>();

  using MalwareUrl = WebMalwareUrlProcessedEvent;
  DeclareEvent<MalwareUrl>(kHighUnlessAllowed)
      .Columns(&MalwareUrl::result, &MalwareUrl::detectType)
      .Column("appName", KnownProcessName(&MalwareUrl::processId))
      .Columns(&MalwareUrl::url);
  using PhishingUrl = WebPhishingUrlProcessedEvent;
  DeclareEvent<PhishingUrl>(kHighUnlessAllowed)
      .Columns(&PhishingUrl::result, &PhishingUrl::detectType)
      .Column("appName", KnownProcessName(&PhishingUrl::processId))
      .Columns(&PhishingUrl::url);
  using Detected = WebInfectedDownloadDetectedEvent;
  DeclareEvent<Detected>(Hi)
      .Columns(&Detected::malwareType, &Detected::objectType)
      .Column("appName", KnownProcessName(&Detected::processId))
      .Columns(&Detected::url, &Detected::detectName);
  using Processed = WebInfectedDownloadProcessedEvent;
  DeclareEvent<Processed>(kHighUnlessAllowed)
      .Columns(&Processed::result, &Processed::malwareType, &Processed::objectType)
      .Column("appName", KnownProcessName(&Processed::processId))
      .Columns(&Processed::url, &Processed::detectName);
  using NotProcessed = WebInfectedDownloadNotProcessedEvent;
  DeclareEvent<NotProcessed>(kMediumUnlessAllowed)
      .Columns(&NotProcessed::result, &NotProcessed::malwareType, &NotProcessed::objectType,
               &NotProcessed::reason)
      .Column("appName", KnownProcessName(&NotProcessed::processId))
      .Columns(&NotProcessed::url, &NotProcessed::detectName);
  using Connection = WebSslConnectionEvent;
  DeclareEvent<Connection>(Medium)
      .Columns(&Connection::result, &Connection::connectionError, &Connection::domainName)
      .Column("appName", KnownProcessName(&Connection::processId));
  using Certificate = WebSslInvalidCertificateProcessedEvent;
  DeclareEvent<Certificate>(Medium)
      .Columns(&Certificate::result, &Certificate::certificateStatus, &Certificate::domainName)
      .Column("appName", KnownProcessName(&Certificate::processId));

  DeclareEnums<WebSiteVerdictSource, WebSiteCategories>();
  using Site = WebSiteDetectEvent;
  DeclareEvent<Site>(Normal)
      .Column("result",
              [](const Site& site) {
                return site.blocked ? WevAVMonitorResultEnum::Blocked
                                    : WevAVMonitorResultEnum::Allowed;
              })
      .Columns(&Site::verdictSource, &Site::url)
      .Column("categories", CategoryMask);
}

template <class Event, class... Members>
void SchemaDeclarer::DeclareMailEvent(EventSeverityEnum severity, Members... members) {
  DeclareEvent<Event>(severity).Columns(&Event::objectType, &Event::objectBody, members...);
}

void SchemaDeclarer::DeclareMailAV() {
  DeclareComponentTable("MailAV");
  DeclareMonitoringTask("MailAV", u"mc");
  DeclareEnums<MailAVActionEnum, MailAVSkipReasonEnum, MailAVScanFailureReasonEnum,
               MailAVNotProcessedReasonEnum, MailAVObjectTypeEnum>();

  DeclareMailEvent<MailAVCleanObjectFoundEvent>(Normal);
  DeclareMailEvent<MailAVArchiveObjectFoundEvent>(Normal,
                                                  &MailAVArchiveObjectFoundEvent::archiverName);
  DeclareMailEvent<MailAVPackedObjectFoundEvent>(Normal, &MailAVPackedObjectFoundEvent::packerName);
  DeclareMailEvent<MailAVObjectSkippedEvent>(Normal, &MailAVObjectSkippedEvent::skipReason);
  DeclareMailEvent<MailAVObjectScanFailedEvent>(Medium,
                                                &MailAVObjectScanFailedEvent::failureReason);
  DeclareMailEvent<MailAVInfectedObjectFoundEvent>(Hi, &MailAVInfectedObjectFoundEvent::detectName);
  DeclareMailEvent<MailAVSuspiciousObjectFoundEvent>(Medium,
                                                     &MailAVSuspiciousObjectFoundEvent::detectName);
  using Processed = MailAVInfectedObjectProcessedEvent;
  DeclareMailEvent<Processed>(Medium, &Processed::detectName, &Processed::action);
  using NotProcessed = MailAVInfectedObjectNotProcessedEvent;
  DeclareMailEvent<NotProcessed>(Hi, &NotProcessed::detectName, &NotProcessed::failureReason,
                                 &NotProcessed::action);
}

}  // namespace bl::reporting
