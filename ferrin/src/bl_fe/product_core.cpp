#include "product_core.h"

#include "registration_table.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/bl_impl.h"

namespace bl {

std::shared_ptr<ProductSyncData> ProductBlCore::CreateProductStates() {
  return std::make_shared<ProductSyncData>();
}

void ProductBlCore::RegisterLogics(LogicFactory& factory) { RegisterLogicTable(factory); }

qon::objptr_t<IBlImpl> ProductBlCore::CreateBlImpl(LogicEnvironment& environment) {
  return MakeLogic<BlImpl>(environment);
}

std::unique_ptr<BlCore> CreateProductCore() { return std::make_unique<ProductBlCore>(); }

}  // namespace bl
