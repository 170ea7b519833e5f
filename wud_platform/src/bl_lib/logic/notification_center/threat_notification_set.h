// All that the user is told of the untreated threats at one moment.
#pragma once

#include <unordered_map>

#include "platform/qon/localization.h"
#include "untreated_threats.h"
#include "wud_platform/bl/interfaces/bl_notifications.h"

namespace bl::notification_center {

struct ThreatsSnapshot {
  struct Group {
    std::uint32_t id = 0;
    ThreatGroup threats;
    std::vector<std::uint64_t> ids;  // only of a group whose threats are shown one by one
  };

  // A larger group is shown as one notification.
  static constexpr std::size_t kMaxShownThreats = 9;

  std::vector<Group> groups;
  bool isComplete = false;  // there are no others
  bool needReboot = false;
  bool isRebootSeenTo = false;  // by the advanced disinfection
};

// For one thread at a time.
class ThreatNotificationSet {
 public:
  ThreatNotificationSet(qon::objptr_t<qon::IServiceLocator> locator,
                        qon::objptr_t<qon::ITracer> tracer, const UntreatedThreats& threats);

  // A group of which no details can be had is shown by its number, and the result tells why.
  qon::result_t Make(const ThreatsSnapshot& snapshot,
                     std::vector<ThreatNotification>& notifications);

 private:
  void Add(std::vector<ThreatNotification>& notifications, ThreatNotification notification);
  ThreatNotification MakeThreat(const product::ThreatInfo& threat);
  ThreatNotification MakeGroup(const ThreatsSnapshot::Group& group);

  // The page about a threat, empty when there is none. It is made once for each name.
  std::u16string GetVirusLink(const std::u16string& detectName, const std::u16string& hash);
  std::u16string MakeVirusLink(const std::u16string& detectName, const std::u16string& hash);

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const UntreatedThreats& m_threats;
  const qon::Culture m_culture;
  std::unordered_map<std::u16string, std::u16string> m_virusLinks;  // by detect name
};

}  // namespace bl::notification_center
