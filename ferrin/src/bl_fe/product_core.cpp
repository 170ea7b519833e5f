/*
 * Supplies the platform's core with what belongs to this product: a new object for its shared
 * data, the components of the registration table, and a BlImpl made in the given environment.
 * CreateProductCore hands it out as a BlCore, so that callers depend on the platform's type alone.
 */
#include "product_core.h"

#include "registration_table.h"
#include "signature/anchor.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/bl_impl.h"

namespace bl {

// The first step of the core.
std::shared_ptr<ProductSyncData> ProductBlCore::CreateProductStates() {
  if (navt::IsTestAnchor()) {
    QON_TRACE(ModuleTracer(), 500)
        << "Built without a SIGNATURE_ANCHOR_KEY: whatever the tests' key signs is trusted";
  }
  return std::make_shared<ProductSyncData>();
}

void ProductBlCore::RegisterLogics(LogicFactory& factory) { RegisterLogicTable(factory); }

qon::objptr_t<IBlImpl> ProductBlCore::CreateBlImpl(LogicEnvironment& environment) {
  return MakeLogic<BlImpl>(environment);
}

std::unique_ptr<BlCore> CreateProductCore() { return std::make_unique<ProductBlCore>(); }

}  // namespace bl
