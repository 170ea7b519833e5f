// Installs the patches of the product that an update has put beside its programs: those that come
// after the last installed one, in their order, and only with a good signature.
#pragma once

#include <atomic>
#include <string>
#include <vector>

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
};

// By the numbers in "1.2.10".
bool IsSequenceLess(const PatchPackageRecord& a, const PatchPackageRecord& b);

class MspWatcher final : public Logic<> {
 public:
  MspWatcher(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);

 private:
  using Packages = std::vector<PatchPackageRecord>;

  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnGoingToStop() { m_isStopping = true; }
  void TriggerPatchJob();

  result_t InstallPendingPatches();
  Packages FindPatchPackages();
  PatchPackageRecord ReadPatchPackage(const std::u16string& path);
  std::u16string GetProductCode();
  void ApplyExclusions(Packages& packages) const;
  void DropUntrusted(Packages& packages) const;
  bool VerifyPackageSignature(tessel::ICryptoHelper& crypto, const std::u16string& path) const;
  void CheckStopping() const;

  const qon::objptr_t<IPersistentValue> m_excludePatches;
  std::u16string m_productCode;  // belongs to the job
  std::atomic<bool> m_isQueued{false};
  std::atomic<bool> m_isStopping{false};
};

}  // namespace bl
