/*
 * Turns a snapshot of the untreated threats into the notifications shown to the user. Make goes
 * through the groups: where a group has ids, the details are fetched and each threat found gets
 * its own notification, otherwise one notification stands for the whole group with its number of
 * threats. Category and kind decide a threat's notification id and its severity. The link to a
 * threat's page is resolved through the localization and kept by detect name for later calls, so
 * calls on one object must not overlap.
 */
#include "threat_notification_set.h"

#include "common/tag_param_resolver.h"
#include "qon/anyptr_helpers.h"
#include "qon/trace.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace bl::notification_center {
namespace {

using Action = ThreatActionId;
using Id = ThreatNotificationId;

// Passed to RequireResult as the source. It is the same text as in threats_notification_logic.cpp,
// not the path of the present file.
constexpr const char* kSource = "logic\\notification_center\\threats_notification_logic";

// Numbers of the anti-malware component.
constexpr std::uint32_t kMalwareCategory = 1, kSuspiciousCategory = 2;
constexpr std::uint32_t kSuspiciousKind = 3, kPackedKind = 7;

bool IsMalware(const product::ThreatInfo& threat) {
  // The category alone is not enough: kinds 4 to 6 are taken out. Category 1 with kind 3 is
  // malware, while category 1 with kind 5 ends as riskware with kWarning.
  return threat.category == kMalwareCategory && (threat.kind < 4 || threat.kind > 6);
}

Id Classify(const product::ThreatInfo& threat) {
  if (threat.category == kSuspiciousCategory && threat.kind == kSuspiciousKind) {
    return Id::ThreatsSuspiciousUntreated;
  }
  // Must stand before the test for malware, which would also accept kind 7 in category 1.
  if (threat.kind == kPackedKind) return Id::ThreatsPackedUntreated;
  return IsMalware(threat) ? Id::ThreatsMalwareUntreated : Id::ThreatsRiskwareUntreated;
}

ThreatNotification MakeReboot(bool isSeenTo) {
  ThreatNotification notification{.id = Id::ThreatsNeedReboot, .severity = kCritical};
  if (!isSeenTo) notification.actions.push_back(Action::RebootOS);
  notification.actions.push_back(Action::OpenThreatReport);
  return notification;
}

}  // namespace

std::uint32_t SeverityOf(const product::ThreatInfo& threat) {
  // Does not follow Classify: a threat of kind 7 is critical in category 1 and a warning in any
  // other, though its notification id is the same.
  return IsMalware(threat) ? kCritical : kWarning;
}

ThreatNotificationSet::ThreatNotificationSet(qon::objptr_t<qon::IServiceLocator> locator,
                                             qon::objptr_t<qon::ITracer> tracer,
                                             const UntreatedThreats& threats)
    : m_locator(std::move(locator)), m_tracer(std::move(tracer)), m_threats(threats) {}

qon::result_t ThreatNotificationSet::Make(const ThreatsSnapshot& snapshot,
                                          std::vector<ThreatNotification>& notifications) {
  // A needed reboot takes the place of NoThreats even if there are no groups. With neither a
  // reboot nor a complete list nothing is added here, since an empty list that is not complete
  // does not prove that there are no threats.
  if (snapshot.needReboot) {
    Add(notifications, MakeReboot(snapshot.isRebootSeenTo));
  } else if (snapshot.isComplete && snapshot.groups.empty()) {
    Add(notifications, {.id = Id::NoThreats});
  }
  qon::result_t result = qon::sOk;
  for (const ThreatsSnapshot::Group& group : snapshot.groups) {
    std::vector<product::ThreatInfo> threats;
    if (!group.ids.empty()) {
      const qon::result_t fetched = m_threats.Fetch(group.ids, threats);
      // A failure does not end the loop: the other groups are still shown, and the last failed
      // result is the one returned.
      if (!qon::QON_SUCCEEDED(fetched)) result = fetched;
    }
    for (const product::ThreatInfo& threat : threats) Add(notifications, MakeThreat(threat));
    // Goes by what has arrived, not by the result. It covers both a group that came without ids,
    // such as one of 12 threats, and one whose fetch brought nothing.
    if (threats.empty()) Add(notifications, MakeGroup(group));
  }
  QON_TRACE(m_tracer, 700) << "Preparing threat notifications, group size - "
                           << snapshot.groups.size();
  return result;
}

void ThreatNotificationSet::Add(std::vector<ThreatNotification>& notifications,
                                ThreatNotification notification) {
  QON_TRACE(m_tracer, 700) << "Threat notification id: " << ToString(notification.id)
                           << ", severity - " << notification.severity;
  notifications.push_back(std::move(notification));
}

ThreatNotification ThreatNotificationSet::MakeGroup(const ThreatsSnapshot::Group& group) {
  // The group counts as being processed as soon as one of its threats is.
  const ThreatGroupData data{group.id, static_cast<std::uint32_t>(group.threats.Count()),
                             group.threats.IsProcessing()};
  return {.actions = {Action::ProcessAllThreats, Action::ShowAllThreats, Action::DiscardAllThreats},
          .id = Id::ThreatGroup,
          .severity = group.threats.Severity(),
          .data = qon::MakeTypedPointer(m_locator.Get(), data)};
}

ThreatNotification ThreatNotificationSet::MakeThreat(const product::ThreatInfo& threat) {
  const ThreatData data{.threatId = threat.id,
                        .detectName = threat.detectName,
                        .hash = threat.hash,
                        .objectPath = threat.objectPath,
                        .virusLink = GetVirusLink(threat.detectName, threat.hash),
                        .isProcessing = threat.isProcessing};
  return {
      .actions = {Action::ProcessThreat, Action::AddThreatToExclusionList, Action::DiscardThreat,
                  Action::OpenThreatFolder, Action::OpenThreatReport, Action::OpenThreatInfo},
      .id = Classify(threat),
      .severity = SeverityOf(threat),
      .data = qon::MakeTypedPointer(m_locator.Get(), data)};
}

std::u16string ThreatNotificationSet::GetVirusLink(const std::u16string& detectName,
                                                   const std::u16string& hash) {
  // The name alone is the key, so the hash of the first threat with that name goes into the link
  // used for all later ones.
  if (const auto known = m_virusLinks.find(detectName); known != m_virusLinks.end()) {
    return known->second;
  }
  try {
    // The right side of an assignment is evaluated first, so when MakeVirusLink throws, no empty
    // entry stays in the map and the next threat of that name tries again.
    return m_virusLinks[detectName] = MakeVirusLink(detectName, hash);
  } catch (...) {
    qon::ManageException(m_tracer.Get(), "Can't make the link of a threat: ");
    // A failure costs only the link: the threat's notification is still made, without one.
    return {};
  }
}

std::u16string ThreatNotificationSet::MakeVirusLink(const std::u16string& detectName,
                                                    const std::u16string& hash) {
  const auto require = [this](const char* expression, qon::result_t result) {
    qon::RequireResult(m_tracer.Get(), kSource, 0, expression, result);
  };
  const auto manager = qon::GetInterface<qon::ILocalizationManager>(m_locator.Get());
  // A resolver keeps its first values, so each threat needs one of its own.
  const auto resolver = CreateTagParamResolver(m_locator.Get());
  // Both callbacks own copies of their values and do not depend on the references passed in.
  require("m_paramResolver->SetParameter(DetectName)",
          resolver->AddParameter(u"DetectName", [detectName](const auto&) { return detectName; }));
  require("m_paramResolver->SetParameter(Hash)",
          resolver->AddParameter(u"Hash", [hash](const auto&) { return hash; }));

  qon::objptr_t<qon::ILocalizer> localizer;
  require(
      "m_localizationManager->GetLocalizer(VirusLinkScope, m_culture, m_paramResolver, "
      "localizer.Ref())",
      manager->GetLocalizer(u"TemplateUrl", m_culture, resolver.Get(), localizer.Ref()));
  std::u16string link, result;
  require("localizer->GetString(VirusLinkKey, notParametrizedUrl)",
          localizer->GetString(u"VirusListThreatLink", link));
  // The same resolver that holds DetectName and Hash makes the final address from the localized
  // text.
  require("m_paramResolver->ResolveUrl(notParametrizedUrl, result)",
          resolver->ResolveUrl(link, result));
  return result;
}

}  // namespace bl::notification_center
