// Installs the patches of the product that an update has put beside its programs: those that come
// after the last installed one, in their order, and only with a good signature. One that fails
// holds up those behind it; it is tried again, after some failures once a day.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "wud_platform/bl/interfaces/patch_installer.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace tessel {
struct cProfileBase;
struct ICryptoHelper;
}  // namespace tessel

namespace bl {

struct PatchPackageRecord {
  std::u16string PatchCode;
  std::u16string Sequence;
  std::u16string PackagePath;
  std::u16string LocalPackage;  // the installer's copy of an installed patch
  std::shared_ptr<void> Hold;   // nobody changes the package from its check to its installation
};

// By the numbers in "1.2.10".
bool IsSequenceLess(const PatchPackageRecord& a, const PatchPackageRecord& b);

class MspWatcher final : public Logic<IPatchInstaller> {
 public:
  MspWatcher(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);

  result_t HoldPatches(bool hold) override;
  bool IsInstalling() override;

 private:
  using Packages = std::vector<PatchPackageRecord>;

  void OnStartup(bool isFirstStart);
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void TriggerPatchJob();

  Packages FindPendingPatches();
  Packages FindPatchPackages();
  // Nothing for a patch of another product, such as the version that this one has replaced.
  std::optional<PatchPackageRecord> ReadPatchPackage(const std::u16string& path);
  void ApplyExclusions(Packages& packages) const;
  void DropUntrusted(Packages& packages) const;
  bool VerifyPackageSignature(tessel::ICryptoHelper& crypto, const std::u16string& path) const;
  void CheckStopping() const;

  // The installer stops the service for some patches, and the stop waits for the module's workers:
  // the patches have a thread of their own, which may outlive this component.
  void Install(Packages packages);
  std::uint64_t GetTimeSinceAttempt() const;
  bool BeginInstallation(const PatchPackageRecord& package);
  bool EndInstallation(result_t result);
  void EndJob();
  result_t AskForOsRestart() const;
  result_t FinishFormerInstallation() const;

  const StoredValue<std::u16string> m_excludePatches;
  // The patch that was tried last; attempts in a row that have not succeeded.
  const StoredValue<std::u16string> m_triedPatch;
  const StoredValue<std::uint32_t> m_attempts;
  const StoredValue<std::uint64_t> m_lastAttempt;
  // An installer has answered that the machine must restart, and nobody has been asked yet.
  const StoredValue<bool> m_needsRestart;
  std::atomic<bool> m_isQueued{false};
  std::atomic<bool> m_isHeld{false};
  std::atomic<std::uint64_t> m_installationEnd{0};  // at the latest, in ticks
};

}  // namespace bl
