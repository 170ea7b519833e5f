#include "patch_reset_si_object_db.h"

#include "platform/product/system_interceptors.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<PatchResetSIObjectDB, IProductHotfix>(0x2F52FEB1);

PatchResetSIObjectDB::PatchResetSIObjectDB(LogicEnvironment& environment,
                                           const qon::objptr_t<IProductHotfix>& hotfix)
    : Logic(environment, "PatchResetSIObjectDB") {
  if (hotfix->IsServiceUsingLatestBinaries()) return;
  // Fixes with other names leave the format of the database alone.
  constexpr std::u16string_view kChangesFormat = u"aAbBcCdDeEfF";
  if (hotfix->GetProductHotfix().find_first_not_of(kChangesFormat) != std::u16string::npos) return;
  RetryUntilDone(&PatchResetSIObjectDB::Reset);
}

result_t PatchResetSIObjectDB::Reset() const {
  QON_TRACE(Tracer(), 700) << "Resetting system_interceptos::ObjectDb";
  try {
    const auto database = qon::GetInterface<product::IInterceptorsObjectDb>(GetServiceLocator());
    qon::CheckResult(database->Reset(), "logic\\patches\\reset_si_object_db", 29);
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(Tracer(), 300, "Failed to reset system_interceptors::ObjectDb: ");
  }
}

}  // namespace bl
