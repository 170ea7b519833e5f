// What the update of the product remembers from one start to the next: the offered version, how far
// it has come, and what became of the last installation.
#pragma once

#include <string>
#include <vector>

#include "wud_platform/bl/interfaces/agreements.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/persistent_qon_struct.h"

namespace bl::product_update {

inline constexpr qon::datetime_t kNoTime{~std::uint64_t{0}};

enum class UpgradeScreen : std::uint32_t { kUndecided = 0, kShow = 1, kDoNotShow = 2 };

struct UpdateRecord {
  UpdateRecord(qon::IServiceLocator* locator, const qon::objptr_t<IPersistentStorage>& storage);

  // Forgets the offered version, not what the product has been through.
  void ResetOffer();

  StoredValue<std::uint32_t> state;
  StoredValue<std::u16string> newVersion;
  StoredValue<std::uint32_t> loadBalance;  // days over which the machines are spread
  StoredValue<std::uint32_t> remindInDays;
  StoredValue<std::u16string> distributiveUrl;
  StoredValue<bool> isDistributiveDownloaded;
  StoredValue<bool> isNewVersionAvailable;
  StoredValue<std::u16string> setupPath;
  StoredValue<std::uint64_t, std::uint64_t> setupSize;  // stored as no time
  StoredValue<std::u16string> contentId;                // empty while no version is offered
  StoredValue<std::int32_t> firstStartupTime;           // seconds since 1970
  StoredValue<bool> isNyqAccepted;
  PersistentStruct<std::vector<AgreementInfo>> notAcceptedEula;
  PersistentStruct<std::vector<AgreementInfo>> notAcceptedNyq;
  StoredValue<qon::datetime_t> lastErrorTimeUtc;
  StoredValue<std::uint32_t> lastUpdateErrorCategory;
  StoredValue<std::u16string> isForceUpdateInProgress;
  StoredValue<bool> isPrevVersionUninstallFailed;  // the setup program says so
  StoredValue<bool> isNotifiedAlready;
  StoredValue<bool> isSetupDownloaded;
  StoredValue<std::uint32_t> shouldShowUpgradeSuccess;  // an UpgradeScreen
  StoredValue<bool> skipEulaAcceptance;
  StoredValue<std::u16string> continueInstall;  // the event that a silent installation waits for
};

}  // namespace bl::product_update
