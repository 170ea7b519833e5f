// Resets what the system's interceptors remember of objects when the service was replaced by fixes
// that change it.
#pragma once

#include "wud_platform/bl/interfaces/product_hotfix.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PatchResetSIObjectDB final : public Logic<> {
 public:
  // All is done here: later the fixes count as known.
  PatchResetSIObjectDB(LogicEnvironment& environment, const qon::objptr_t<IProductHotfix>& hotfix);

 private:
  result_t Reset() const;
};

}  // namespace bl
