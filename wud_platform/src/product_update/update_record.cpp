#include "wud_platform/src/product_update/update_record.h"

namespace bl::product_update {
namespace {

constexpr const char* kSection = "ProductUpdate";

}  // namespace

UpdateRecord::UpdateRecord(qon::IServiceLocator* locator,
                           const qon::objptr_t<IPersistentStorage>& storage)
    : state(storage, kSection, "State"),
      newVersion(storage, kSection, "NewVersion"),
      loadBalance(storage, kSection, "LoadBalance"),
      remindInDays(storage, kSection, "RemindInDays"),
      distributiveUrl(storage, kSection, "DistributiveUrl"),
      isDistributiveDownloaded(storage, kSection, "IsDistributiveDownloaded"),
      isNewVersionAvailable(storage, kSection, "IsNewVersionAvailable"),
      setupPath(storage, kSection, "SetupPath"),
      setupSize(storage, kSection, "SetupSize"),
      contentId(storage, kSection, "ContentId"),
      firstStartupTime(storage, kSection, "FirstStartupTime"),
      isNyqAccepted(storage, kSection, "IsNyqAccepted"),
      notAcceptedEula(locator, storage, kSection, "NotAcceptedEula"),
      notAcceptedNyq(locator, storage, kSection, "NotAcceptedNyq"),
      lastErrorTimeUtc(storage, kSection, "LastErrorTimeUtc", kNoTime),
      lastUpdateErrorCategory(storage, kSection, "LastUpdateErrorCat"),
      isForceUpdateInProgress(storage, "", "IsForceUpdateInProgress"),
      isPrevVersionUninstallFailed(storage, "PreviousVersionUninstallFailedNotifier",
                                   "IsPrevVerUninstFailed"),
      isNotifiedAlready(storage, kSection, "IsNotifiedAlready"),
      isSetupDownloaded(storage, kSection, "IsSetupDownloaded"),
      shouldShowUpgradeSuccess(storage, kSection, "ShouldShowUpgradeSuccess"),
      skipEulaAcceptance(storage, kSection, "SkipEulaAcceptance"),
      continueInstall(storage, kSection, "ContinueInstall") {}

// The id goes first: without it, nobody takes what is left for an offer.
void UpdateRecord::ResetOffer() {
  contentId.Reset();
  newVersion.Reset();
  loadBalance.Reset();
  remindInDays.Reset();
  distributiveUrl.Reset();
  isDistributiveDownloaded.Reset();
  isNewVersionAvailable.Reset();
  setupPath.Reset();
  setupSize.Reset();
  isNyqAccepted.Reset();
  skipEulaAcceptance.Reset();
  notAcceptedEula.Set({});
  notAcceptedNyq.Set({});
  lastErrorTimeUtc.Reset();
  lastUpdateErrorCategory.Reset();
  isSetupDownloaded.Reset();
}

}  // namespace bl::product_update
