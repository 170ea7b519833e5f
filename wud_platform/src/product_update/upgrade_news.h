// What a user interface tells once a new version runs: that it has come, if the user has not
// installed it himself, with which agreements, and that the version before could not be removed.
#pragma once

#include <future>
#include <mutex>
#include <vector>

#include "platform/qon/tracer.h"
#include "wud_platform/bl/interfaces/bl_loc.h"
#include "wud_platform/src/product_update/new_agreements.h"
#include "wud_platform/src/product_update/update_record.h"

namespace bl::product_update {

class UpgradeNews {
 public:
  UpgradeNews(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer,
              UpdateRecord& record, const NewAgreements& agreements,
              qon::objptr_t<IBlLoc> localization)
      : m_locator(locator),
        m_tracer(std::move(tracer)),
        m_record(record),
        m_agreements(agreements),
        m_localization(std::move(localization)) {}

  // With the first start of each version.
  void OnInstalled();
  bool IsDue() const;
  void SetShown();

  // Waits for the settings of the earlier version. "Cancelled" when the product stops before.
  qon::result_t GetAgreements(std::vector<AgreementInfo>& eula, AgreementInfo& nyq,
                              bool& showSeparately) const;
  void EndImportWait(bool isImported);

  // True once for each version before that could not be removed.
  bool TakeUninstallFailure();

 private:
  bool WasInstalledSilently() const;

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  UpdateRecord& m_record;
  const NewAgreements& m_agreements;
  const qon::objptr_t<IBlLoc> m_localization;

  std::once_flag m_importEnded;
  std::promise<bool> m_importResult;  // false when the product stops before
  const std::shared_future<bool> m_isImported = m_importResult.get_future().share();
  std::mutex m_uninstallLock;  // guards what the record says of the version before
};

}  // namespace bl::product_update
