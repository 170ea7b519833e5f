/*
 * Sends the same set of events twice, first with the user's participation on and then off, and
 * compares how many records reach the fake transport. The first pass does not switch participation
 * on itself, so it relies on finding it on. Each pass empties the transport before it begins and
 * waits for the host's tasks before it counts.
 */
#include "host/statistics.h"

#include <cstdio>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/object_kinds.h"
#include "platform/testing/object_services.h"
#include "platform/testing/statistics_transport.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/report_events.h"
#include "wud_platform/bl/interfaces/statistics.h"

namespace {

using bl::reporting::UpdaterReportEvent;
using bl::reporting::UpdaterReportKind;

void TellOfDetections(fake::Tessel& tessel) {
  constexpr std::uint32_t kBlocked = 4;
  fake::DetectedObject attachment(u"C:\\Users\\User\\invoice.exe", "MZ");
  tessel::cDetectObjectInfo detection;
  detection.m_sTaskType = u"mc";
  detection.m_sObjectName = u"C:\\Users\\User\\invoice.exe";
  detection.m_sDetectName = u"Test.File.Infected";
  detection.m_nObjectStatus = tessel::object_status::kInfected;
  // Sent through the root object because the message also carries the detected object as its
  // context. Record and object live on this stack, so they last only until the function returns.
  tessel.Root().SendMessage({.messageClass = tessel::kImportantEventsClass,
                             .buffer = qon::RecordRef(detection),
                             .context = static_cast<tessel::Object*>(&attachment)});

  tessel::cNetworkAttackInfo attack;
  attack.m_sTaskType = u"ids";
  attack.state = kBlocked;
  attack.protocol = 6;
  attack.localPort = 445;
  attack.description = u"Test.Attack";
  attack.address = {.version = 4, .v4 = 0xC0000201};
  tessel.Send(tessel::kImportantEventsClass, 0, attack);
}

// How many records leave then.
std::size_t TellOfEvents(fake::Host& host, fake::Tessel& tessel) {
  auto& transport = host.Get<fake::StatisticsTransport>();
  // Throws away what earlier steps have left, so that only the records of this pass are counted.
  transport.Take();
  TellOfDetections(tessel);
  const auto reports = qon::TryGetInterface<bl::reporting::IReportEventPublisher>(host.Locator());
  UpdaterReportEvent error{UpdaterReportKind::kResult, 0x0C};
  error.text = u"base001.dat";
  // A service that is absent is passed over; its records are then simply not in the count.
  if (reports) reports->PublishReportEvent({u"Updater", u"updater", 8}, error);
  const auto feedback = qon::TryGetInterface<bl::IStatisticsFeedback>(host.Locator());
  if (feedback) feedback->SendUrlFeedback(u"http://shop.example/", 1, 2, true);
  const auto messages = qon::TryGetInterface<bl::IHtmlStatistics>(host.Locator());
  if (messages) messages->ContentDownloaded("news-1");
  // Records may still be on their way in queued tasks; counting earlier could miss them.
  host.WaitForTasks();

  return transport.Take().size();
}

}  // namespace

qon::result_t ShowStatistics(fake::Host& host, fake::Tessel& tessel) {
  const auto participation = qon::TryGetInterface<bl::INyqParticipation>(host.Locator());
  if (!participation) return qon::eNotFound;
  const std::size_t withConsent = TellOfEvents(host, tessel);
  participation->SetParticipant(false);
  const std::size_t withoutConsent = TellOfEvents(host, tessel);
  // Restored before the counts are judged, so that consent is back even when the check fails.
  participation->SetParticipant(true);
  std::printf("  %zu records leave the machine with consent, %zu without.\n", withConsent,
              withoutConsent);
  // Both halves are needed: 5 and 0 succeed, but 0 and 0 fail, since a module that never sends
  // anything shows nothing about consent.
  return withConsent != 0 && withoutConsent == 0 ? qon::sOk : qon::eUnexpected;
}
