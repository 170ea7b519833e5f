// Lets the content service look again at what it shows when the facts change that decide on it: the
// product's state and language, and the dates of news. Before the product has started, that waits.
#pragma once

#include "wud_platform/bl/pipelined_logic.h"

namespace bl::ipm {

class IPMCheckContentUpdatesController final : public PipelinedLogic<> {
 public:
  explicit IPMCheckContentUpdatesController(LogicEnvironment& environment);

 private:
  void OnStartup(bool);
  void OnProductStateChanged(const ProductStateChange&) { CheckContentUpdates(); }
  void OnLocalizationChanged(const std::string&, const std::string&) { CheckContentUpdates(); }
  void OnScheduledEvent(std::uint32_t id);
  void CheckContentUpdates();

  // Guarded by the component's lock.
  bool m_isRequested = false;
  bool m_isReady = false;
};

}  // namespace bl::ipm
