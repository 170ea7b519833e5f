// The core object of this product: the platform's core with this product's components.
#pragma once

#include "wud_platform/bl/bl_core.h"

namespace bl {

class ProductBlCore final : public BlCore {
 protected:
  std::shared_ptr<ProductSyncData> CreateProductStates() override;
  void RegisterLogics(LogicFactory& factory) override;
  qon::objptr_t<IBlImpl> CreateBlImpl(LogicEnvironment& environment) override;
};

}  // namespace bl
