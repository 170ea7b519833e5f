#include "threat_notification_set.h"

#include "common/tag_param_resolver.h"
#include "qon/anyptr_helpers.h"
#include "qon/trace.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace bl::notification_center {
namespace {

using Action = ThreatActionId;
using Id = ThreatNotificationId;

constexpr const char* kSource = "logic\\notification_center\\threats_notification_logic";

// Numbers of the anti-malware component.
constexpr std::uint32_t kMalwareCategory = 1, kSuspiciousCategory = 2;
constexpr std::uint32_t kSuspiciousKind = 3, kPackedKind = 7;

bool IsMalware(const product::ThreatInfo& threat) {
  return threat.category == kMalwareCategory && (threat.kind < 4 || threat.kind > 6);
}

Id Classify(const product::ThreatInfo& threat) {
  if (threat.category == kSuspiciousCategory && threat.kind == kSuspiciousKind) {
    return Id::ThreatsSuspiciousUntreated;
  }
  if (threat.kind == kPackedKind) return Id::ThreatsPackedUntreated;
  return IsMalware(threat) ? Id::ThreatsMalwareUntreated : Id::ThreatsRiskwareUntreated;
}

ThreatNotification MakeReboot(bool isAdvancedDisinfectionStarted) {
  ThreatNotification notification{.id = Id::ThreatsNeedReboot, .severity = kCritical};
  // Advanced disinfection restarts the machine itself.
  if (!isAdvancedDisinfectionStarted) notification.actions.push_back(Action::RebootOS);
  notification.actions.push_back(Action::OpenThreatReport);
  return notification;
}

}  // namespace

std::uint32_t SeverityOf(const product::ThreatInfo& threat) {
  return IsMalware(threat) ? kCritical : kWarning;
}

ThreatNotificationSet::ThreatNotificationSet(qon::objptr_t<qon::IServiceLocator> locator,
                                             qon::objptr_t<qon::ITracer> tracer)
    : m_locator(std::move(locator)), m_tracer(std::move(tracer)) {}

std::vector<ThreatNotification> ThreatNotificationSet::Make(const ThreatsSnapshot& snapshot) {
  std::vector<ThreatNotification> notifications;
  if (snapshot.needReboot.value_or(false)) {
    Add(notifications, MakeReboot(snapshot.isAdvancedDisinfectionStarted));
  } else if (snapshot.needReboot && snapshot.groups.empty()) {
    Add(notifications, {.id = Id::NoThreats});
  }
  for (const auto& [id, threats, ids] : snapshot.groups) {
    if (threats.Count() <= ThreatsSnapshot::kMaxShownThreats) {
      AddThreats(notifications, ids);
      continue;
    }
    const ThreatGroupData data{id, static_cast<std::uint32_t>(threats.Count()),
                               threats.IsProcessing()};
    Add(notifications,
        {.actions = {Action::ProcessAllThreats, Action::ShowAllThreats, Action::DiscardAllThreats},
         .id = Id::ThreatGroup,
         .severity = threats.Severity(),
         .data = qon::MakeTypedPointer(m_locator.Get(), data)});
  }
  QON_TRACE(m_tracer, 700) << "Preparing threat notifications, group size - "
                           << snapshot.groups.size();
  return notifications;
}

void ThreatNotificationSet::Add(std::vector<ThreatNotification>& notifications,
                                ThreatNotification notification) {
  QON_TRACE(m_tracer, 700) << "Threat notification id: " << ToString(notification.id)
                           << ", severity - " << notification.severity;
  notifications.push_back(std::move(notification));
}

void ThreatNotificationSet::AddThreats(std::vector<ThreatNotification>& notifications,
                                       const std::vector<std::uint64_t>& ids) {
  std::vector<product::ThreatInfo> threats;
  const auto provider = qon::GetInterface<product::IThreatsInfoProvider>(m_locator.Get());
  qon::RequireResult(
      m_tracer.Get(), kSource, 0, "m_threatsInfoProvider->GetThreatsByIDs(threatIDs, threats)",
      provider->GetThreatsByIDs(ids, threats), "Can't get threats from ThreatsInfoProvider");
  for (const product::ThreatInfo& threat : threats) Add(notifications, MakeThreat(threat));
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
  if (const auto known = m_virusLinks.find(detectName); known != m_virusLinks.end()) {
    return known->second;
  }
  try {
    return m_virusLinks[detectName] = MakeVirusLink(detectName, hash);
  } catch (...) {
    qon::ManageException(m_tracer.Get(), "Can't make the link of a threat: ");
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
  require("m_paramResolver->ResolveUrl(notParametrizedUrl, result)",
          resolver->ResolveUrl(link, result));
  return result;
}

}  // namespace bl::notification_center
