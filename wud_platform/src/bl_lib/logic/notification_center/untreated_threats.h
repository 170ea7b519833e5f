// Decides which threats are there and untreated: those that the anti-malware component lists, and
// what it has told of them since.
#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "platform/product/threats.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "threat_list.h"
#include "wud_platform/bl/delivery_queue.h"

namespace bl::notification_center {

// Malware is critical, anything else a warning.
std::uint32_t SeverityOf(const product::ThreatInfo& threat);

class UntreatedThreats final : public ThreatList {
 public:
  using result_t = qon::result_t;
  using Ids = std::vector<std::uint64_t>;
  using Infos = std::vector<product::ThreatInfo>;
  using Changes = std::vector<product::ThreatChange>;
  using Tell = std::function<void(std::uint64_t threatId, ThreatState state)>;

  // The lock guards the list. `tell` only queues, `showPart` follows each part of a long list but
  // the last.
  UntreatedThreats(qon::IServiceLocator* locator, qon::ITracer* tracer, std::recursive_mutex& lock,
                   Tell tell, std::function<void()> showPart);

  // Takes over what has changed, or reads the whole list anew, which a failure makes necessary.
  // "False" when nothing is different then.
  result_t Update(std::optional<Changes> changes = std::nullopt);
  // All or none, as a part must not pass for the whole.
  result_t Fetch(const Ids& ids, Infos& threats) const;

  // Whether the list has been read: else nobody can say that there are no threats.
  bool IsKnown() const { return m_isKnown; }
  std::uint32_t CurrentGroup() const { return m_currentGroupId; }
  // New threats join the next group from now on.
  void CloseGroup() { ++m_currentGroupId; }

 private:
  result_t ReadAll();
  result_t ReadPart(const Ids& ids);
  ThreatRecord Known(std::uint64_t id) const;
  result_t Apply(const Changes& changes);
  result_t Apply(const product::ThreatChange& change, bool& isUnknown);
  result_t ChangeProcessing(const product::ThreatChange& change);
  result_t Reload(const product::ThreatChange& change, bool& isUnknown);
  result_t List(Ids& ids) const;
  void DropAllBut(Ids ids);

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const Tell m_tell;
  const std::function<void()> m_showPart;
  // One after another, so that each finds what the one before has left.
  DeliveryQueue<std::optional<Changes>> m_updates;

  std::recursive_mutex& m_lock;  // guards the list and the members below
  bool m_isKnown = false;
  std::uint32_t m_currentGroupId = 0;
};

}  // namespace bl::notification_center
