// Gathers what the content server has to know of the product and the machine, and remembers what it
// was told last: a request that would say the same can wait for its time.
#pragma once

#include <mutex>
#include <optional>

#include "content_updates.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/interfaces/product_environment.h"
#include "wud_platform/bl/interfaces/qpx_status.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::ipm {

// Only other editions of the product have this component; requests say nothing of it.
struct IRequestParametersExtension : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE40350D9;
};

class IPMRequestParametersCollector final : public Logic<IRequestParameters> {
 public:
  IPMRequestParametersCollector(LogicEnvironment& environment,
                                qon::objptr_t<IMachineIdService> machineId,
                                const qon::objptr_t<IRequestParametersExtension>&);

  // Repeats the last request. Only a check that stores what has changed makes it another one.
  result_t FillRequestParameters(Request& request) override;
  // False before the first request.
  result_t CheckRequestParametersChanged(bool& changed, bool store) override;

 private:
  Request Gather();
  ApplicationVersion GetProductVersion();
  std::string GetMachineId();
  std::uint32_t GetQpxStatus();
  std::uint32_t GetFanStatus();
  bool Succeeds(const char* name, result_t result);

  const qon::objptr_t<IMachineIdService> m_machineId;
  const qon::objptr_t<IProductEnvironment> m_environment;

  std::mutex m_lastLock;  // guards the next
  std::optional<Request> m_last;
};

}  // namespace bl::ipm
