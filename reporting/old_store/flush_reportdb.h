// Has the older store of reports written out when much has changed in it, and before the end.
#pragma once

#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

class FlushReportdb final : public Logic<> {
 public:
  explicit FlushReportdb(LogicEnvironment& environment);

 private:
  void Flush();
  void FlushAsync();
  void OnPostInstall(PostInstallReason) { FlushAsync(); }
  void OnProfileStateChanged(const tessel::cProfileBase& profile);
  void OnGoingToStop();
  bool ShouldSkipFlush() const;
};

}  // namespace bl
