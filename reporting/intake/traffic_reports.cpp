/*
 * Turns messages about network, web, mail and program activity into reports and statistics. Each
 * handler tests the exact type of the message, ignores those it does not take, copies the fields
 * into an event and adds it to the road for the message's task. Addresses share three templates:
 * MakeUrlEvent fills the event, ReportUrl reports findings for one type of task, and CountUrl
 * publishes the numbers. Nothing is kept between calls.
 */
#include "reporting/intake/traffic_reports.h"

#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/object_kinds.h"
#include "platform/tessel/task_names.h"
#include "qon/ip_address.h"
#include "reporting/model/records/antibanner.h"
#include "reporting/model/records/antispam.h"
#include "reporting/model/records/application_control.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/protection_statistics.h"
#include "reporting/model/records/web.h"

namespace bl::reporting {
namespace {

using tessel::WebUrlEvent;

// The record when it is exactly of this type: those that stand on it are other messages.
template <class Record>
const Record* AsExactly(qon::RecordRef message) {
  // Gives null for another type, so callers can pass the result straight to ReportUrl and
  // CountUrl, which accept null.
  return message.Type()->serid == Record::serid ? message.As<Record>() : nullptr;
}

std::string IpAddressToString(const tessel::TesselIpAddress& address) {
  if (address.version == 4) return qon::FormatIPv4(address.v4);
  // Any version other than 4 and 6 gives an empty string, and the report goes out without the
  // address.
  return address.version == 6 ? qon::FormatIPv6(address.v6) : std::string();
}

// All reports of an address have the same fields.
template <class Event>
Event MakeUrlEvent(const WebUrlEvent& url) {
  Event event;
  // Each event has its own enums for result and detection, so decltype names the target. The casts
  // go by number and check nothing.
  event.result = static_cast<decltype(event.result)>(url.result);
  event.detectType = static_cast<decltype(event.detectType)>(url.detectType);
  event.processId = url.processId;
  event.url = url.url;
  return event;
}

template <class Event, class Record>
void ReportUrl(const ReportRoad& road, const Record* url, std::u16string_view taskType) {
  // The same records come from web and mail scanning, and the task type tells them apart. An
  // address that was merely checked gets no report; only CountUrl takes it.
  if (!url || url->m_sTaskType != taskType || url->result == WebUrlEvent::kChecked) return;
  road.AddReport(TaskOf(*url), MakeUrlEvent<Event>(*url));
}

template <class Statistics, class Record>
void CountUrl(const ReportRoad& road, const Record* url) {
  if (!url) return;
  const bool isAllowed = url->result == WebUrlEvent::kAllowed;
  const bool isBlocked = url->result == WebUrlEvent::kBlocked;
  // Other results than these three are not counted. A blocked address gives allowed 0, blocked 1
  // and scanned 1; one that was merely checked gives 0, 0 and 1. The task type plays no part here.
  if (!isAllowed && !isBlocked && url->result != WebUrlEvent::kChecked) return;
  Statistics statistics;
  statistics.allowed = isAllowed;
  statistics.blocked = isBlocked;
  statistics.scanned = 1;
  road.PublishStatistics(TaskOf(*url), statistics);
}

// A name that nobody knows stands for no trust at all.
ApplicationControlGroupEnum MapTrustGroupName(const std::vector<std::u16string>& groups) {
  using enum ApplicationControlGroupEnum;
  // Only the first group decides, even when the list has more. No group at all means untrusted,
  // like an unknown name.
  if (groups.empty()) return Untrusted;
  if (groups[0] == u"ZTAppTrusted") return Trusted;
  if (groups[0] == u"ZTAppRestrictedLow") return RestrictedLow;
  if (groups[0] == u"ZTAppRestrictedHi") return RestrictedHigh;
  return Untrusted;
}

std::optional<std::uint64_t> ProcessOf(const tessel::cTaskObjectAskAction& event) {
  // The unique id wins if it is not 0, and the plain one stands in for it. With 0 and 512 the
  // result is 512; with 0 in both there is no process.
  const std::uint64_t id =
      event.uniqueProcessId ? event.uniqueProcessId : static_cast<std::uint64_t>(event.m_nPid);
  return id == 0 ? std::nullopt : std::optional(id);
}

void ReportGroupChange(const ReportRoad& road, const tessel::cTaskObjectAskAction& change) {
  ApplicationControlGroupChangedEvent event;
  event.action = static_cast<ApplicationControlGroupChangeActionEnum>(change.m_nAlertType);
  event.reason = static_cast<ApplicationControlGroupChangeReasonEnum>(change.changeReason);
  event.acgroup = MapTrustGroupName(change.groups);
  event.detectName = change.m_sDetectName;
  event.processId = ProcessOf(change);
  // A process that the road does not know loses its id, but the change is still reported with the
  // image path.
  if (event.processId && !road.IsProcessKnown(event.processId)) event.processId.reset();
  event.imagePath = change.m_sObjectName;
  road.AddReport(TaskOf(change), event);
}

void ReportProgramAction(const ReportRoad& road, const tessel::cTaskObjectAskAction& action) {
  ApplicationControlActionProcessedEvent event;
  // The result is settled before anything else is filled, since a status other than these three
  // drops the whole report.
  switch (action.m_nObjectStatus) {
    case tessel::object_status::kBlocked:
      event.result = ApplicationControlResultEnum::Blocked;
      break;
    case tessel::object_status::kAllowed:
      event.result = ApplicationControlResultEnum::Allowed;
      break;
    case tessel::object_status::kTerminated:
      event.result = ApplicationControlResultEnum::Terminated;
      break;
    default:
      QON_TRACE(road.Tracer(), 300) << "Unknown Hips ObjectStatus:" << action.m_nObjectStatus;
      return;
  }
  event.action = static_cast<ApplicationControlApplicationActionEnum>(action.m_nAlertType);
  event.objectName = action.m_sObjectName;
  event.processId = ProcessOf(action);
  event.imagePath = action.m_sObjectName;
  event.flag = action.flags & 4;
  road.AddReport(TaskOf(action), event);
}

}  // namespace

void OnNetworkAttack(const ReportRoad& road, qon::RecordRef message) {
  constexpr std::uint32_t kNotReported = 6;
  const auto* attack = AsExactly<tessel::cNetworkAttackInfo>(message);
  if (!attack || attack->state == kNotReported) return;
  NetworkAttackEvent event;
  event.protocol = static_cast<NetworkAttackBlockerProtocol>(attack->protocol);
  // An unknown protocol falls back to the enum's zero value, and the attack is still reported.
  // OnFirewallPacket drops its packet in the same case.
  if (!ModelOf(event.protocol).Has(attack->protocol)) event.protocol = {};
  event.localPort = attack->localPort;
  event.attackerIP = IpAddressToString(attack->address);
  // The order matters when both flags are set: an address that is blocked is reported as blocked.
  event.reaction = attack->isBlocked         ? NetworkAttackBlockerReaction::IpBlocked
                   : attack->cannotBeBlocked ? NetworkAttackBlockerReaction::IpCannotBeBlocked
                                             : NetworkAttackBlockerReaction::IpNotBlocked;
  QON_TRACE(road.Tracer(), 700) << "Publishing NetworkAttackEvent"
                                << " proto=" << event.protocol << " localPort=" << *event.localPort
                                << " attackerIP=" << event.attackerIP
                                << " reaction=" << event.reaction;
  road.AddReport(TaskOf(*attack), event);
  road.AddReport(TaskOf(*attack), NetworkAttackStatistics{.blocked = 1});
}

void OnFirewallPacket(const ReportRoad& road, qon::RecordRef message) {
  const qon::SerialId id = message.Type()->serid;
  // Both packet records are accepted, so AsExactly, which takes one type, does not fit here. The
  // longer one is read through the fields of the plain one.
  if (id != tessel::cFirewallPacketInfo::serid && id != tessel::cFirewallPacketInfoEx::serid) {
    return;
  }
  const auto* packet = message.As<tessel::cFirewallPacketInfo>();
  // The lowest bit of reportFlags must be set and the result must be one of the two: flags 3 with
  // result 0x10 pass, while flags 2 or result 0x30 drop the packet.
  if (!(packet->reportFlags & 1) || (packet->result != 0x10 && packet->result != 0x20)) return;
  FirewallNetworkPacketProcessedEvent event;
  event.protocol = static_cast<FirewallNetworkProtocolEnum>(packet->protocol);
  // The cast above accepts any number, so the enum's model is asked whether the raw value exists.
  if (!ModelOf(event.protocol).Has(packet->protocol)) {
    QON_TRACE(road.Tracer(), 500) << "Unknown Firewall proto:" << packet->protocol;
    return;
  }
  event.direction = static_cast<FirewallDirectionEnum>(packet->direction);
  event.result = static_cast<FirewallResult>(packet->result);
  event.remoteIP = IpAddressToString(packet->remoteAddress);
  event.localIP = IpAddressToString(packet->localAddress);
  event.remotePort = packet->remotePort;
  event.localPort = packet->localPort;
  event.rule = packet->rule;
  event.processId = packet->processId;
  event.flag = packet->flags & 1;
  road.AddReport(TaskOf(*packet), event);
}

void OnAntiBannerUrl(const ReportRoad& road, qon::RecordRef message) {
  const auto* banner = AsExactly<tessel::cAntiBannerUrl>(message);
  if (!banner || banner->result == WebUrlEvent::kChecked) return;
  road.AddReport(TaskOf(*banner), MakeUrlEvent<AntiBannerUrlDetectedEvent>(*banner));
  BannerStatistics statistics{.checked = 1};
  // What gets this far counts as checked, and as blocked only by its result: an allowed banner
  // adds 1 and 0, a blocked one 1 and 1.
  statistics.blocked = banner->result == WebUrlEvent::kBlocked;
  road.PublishStatistics(TaskOf(*banner), statistics);
}

void OnWebScanObject(const ReportRoad& road, qon::RecordRef message) {
  // A message has one exact type, so at most one of the three parts acts on it. The calls for the
  // other types get null and return at once.
  ReportUrl<WebMalwareUrlProcessedEvent>(road, AsExactly<tessel::cMalwareUrlEvent>(message),
                                         tessel::task_type::kHttpScan);
  ReportUrl<WebPhishingUrlProcessedEvent>(road, AsExactly<tessel::cPhishingUrlEvent>(message),
                                          tessel::task_type::kHttpScan);
  const auto* connection = AsExactly<tessel::cTrafficSelfAskAction>(message);
  if (!connection) return;
  WebSslConnectionEvent event;
  event.connectionError = static_cast<WebSslConnectionErrorEnum>(connection->m_nSslResult);
  // An SSL result that the enum does not have means no report, whatever the connection's outcome
  // was.
  if (!ModelOf(event.connectionError).Has(connection->m_nSslResult)) return;
  event.result =
      connection->m_nResult ? WevAVMonitorResultEnum::Allowed : WevAVMonitorResultEnum::Blocked;
  event.domainName = connection->domainName;
  event.processId = static_cast<std::uint32_t>(connection->m_nPid);
  road.AddReport(TaskOf(*connection), event);
}

void OnHipsObjectStatus(const ReportRoad& road, qon::RecordRef message) {
  const auto* event = AsExactly<tessel::cTaskObjectAskAction>(message);
  if (!event) return;
  // These four alert types are dropped without a trace. Two are group changes, and any other
  // number is taken as an action, which still needs a known object status to be reported.
  switch (event->m_nAlertType) {
    case 0:
    case 62:
    case 63:
    case 66:
      return;
    case 40:  // added to a group
    case 47:  // moved to another one
      return ReportGroupChange(road, *event);
    default:
      return ReportProgramAction(road, *event);
  }
}

void OnAntispamMessage(const ReportRoad& road, qon::RecordRef message) {
  // The counterpart of OnWebScanObject for the same two records: only those of the anti-spam task
  // pass here, so a link is not reported by both.
  ReportUrl<AntispamMalwareLinkDetectedEvent>(road, AsExactly<tessel::cMalwareUrlEvent>(message),
                                              tessel::task_type::kAntiSpam);
  ReportUrl<AntispamPhishingLinkDetectedEvent>(road, AsExactly<tessel::cPhishingUrlEvent>(message),
                                               tessel::task_type::kAntiSpam);
  const auto* mail = AsExactly<tessel::cAntiSpamMessage>(message);
  if (!mail) return;
  AntispamMessageProcessedEvent event;
  event.category = static_cast<AntispamMessageCategoryEnum>(mail->category);
  event.algorithm = static_cast<AntispamAlgorithmEnum>(mail->algorithm);
  event.sender = mail->sender;
  event.subject = mail->subject;
  event.messageId = mail->messageId;
  event.processId = mail->processId;
  event.flag = mail->flags != 0;
  // Plug-ins of mail programs send these, which are no tasks.
  const ReportTaskInfo task{tessel::profile::kAntiSpam, tessel::task_type::kAntiSpam, 0};
  road.AddReport(task, event);
  AntispamStatistics statistics{.checked = 1};
  // Each message counts as checked, but only the Spam category adds to the spam count; the other
  // categories add 0.
  statistics.spam = event.category == AntispamMessageCategoryEnum::Spam;
  road.PublishStatistics(task, statistics);
}

void OnWebStatistics(const ReportRoad& road, qon::RecordRef message) {
  // Counts addresses of web and mail tasks alike, including those that were merely checked and so
  // have no report of their own.
  CountUrl<MalwareUrlStatistics>(road, AsExactly<tessel::cMalwareUrlEvent>(message));
  CountUrl<PhishingUrlStatistics>(road, AsExactly<tessel::cPhishingUrlEvent>(message));
}

void OnApplicationBlockStatistics(const ReportRoad& road, qon::RecordRef message) {
  constexpr std::uint32_t kSelfStart = 27;
  const auto* event = AsExactly<tessel::cTaskObjectAskAction>(message);
  // Only a blocked action of alert type 27 is counted. OnHipsObjectStatus takes the same record
  // for the detailed report, so this one publishes nothing but the number.
  if (!event || event->m_nAlertType != kSelfStart ||
      event->m_nObjectStatus != tessel::object_status::kBlocked)
    return;
  road.PublishStatistics(TaskOf(*event), ApplicationBlockingStatistics{.blocked = 1});
}

}  // namespace bl::reporting
