// Asks the user what to do about a threat.
#pragma once

#include "platform/product/anti_malware.h"
#include "wud_platform/bl/interfaces/alert_decider.h"

namespace bl {

// Actions are masks of product::threat_action.
struct IAskThreatDisinfectAction : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x54A18CEF;
  // Waits for the user. `action` is the default and becomes the answer. "Invalid state" when there
  // is no user interface: the caller takes its default. "Cancelled" when advanced disinfection was
  // offered, or chosen, though it has been chosen before.
  virtual qon::result_t AskAction(std::uint32_t availableActions, std::uint32_t allActions,
                                  std::uint32_t systemCriticalTimeout,
                                  product::IThreatContext* context, std::uint32_t& action,
                                  bool& applyToAll) {
    return qon::eNotImplemented;
  }
  // The one that was chosen could not be started: it may be offered again.
  virtual void ForgetAdvancedDisinfection() {}
};

// Hides the question about a threat that the user wants processed in silence.
struct IThreatContextAlertDecider : IAlertDecider {
  static constexpr qon::InterfaceId iid = 0xB682A698;
};

struct IThreatsDisinfectionSettings : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6F92C0A8;
  virtual qon::result_t SetThreatsDisinfectionFlags(bool value) { return qon::eNotImplemented; }
};

}  // namespace bl
