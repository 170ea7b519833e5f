#include "wud_platform/src/product_update/upgrade_news.h"

#include "qon/trace.h"
#include "wud_platform/bl/interfaces/postponed_configurations_import.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {

void UpgradeNews::OnInstalled() {
  const auto decided = static_cast<UpgradeScreen>(m_record.shouldShowUpgradeSuccess.Get());
  if (decided == UpgradeScreen::kUndecided) {
    const bool isNews = WasInstalledSilently() && ShouldShowNewAgreements(m_locator);
    const auto screen = isNews ? UpgradeScreen::kShow : UpgradeScreen::kDoNotShow;
    m_record.shouldShowUpgradeSuccess.Set(static_cast<std::uint32_t>(screen));
  }
  if (!IsDue()) return;
  const auto import = qon::TryGetInterface<IPostponedConfigurationsImport>(m_locator);
  if (import) import->StartImport();
}

bool UpgradeNews::WasInstalledSilently() const {
  const RegistryLocation key = GetUnprotectedKeyLocation(m_locator);
  std::uint32_t category = 0, wasSilent = 0;
  return key.ReadDwordValue(m_locator, "ErrorCategory", category) >= 0 &&
         key.ReadDwordValue(m_locator, "WasSilent", wasSilent) >= 0 && category == 0 &&
         wasSilent != 0;
}

bool UpgradeNews::IsDue() const {
  const auto screen = static_cast<UpgradeScreen>(m_record.shouldShowUpgradeSuccess.Get());
  return screen == UpgradeScreen::kShow;
}

void UpgradeNews::SetShown() {
  m_record.shouldShowUpgradeSuccess.Set(static_cast<std::uint32_t>(UpgradeScreen::kDoNotShow));
}

qon::result_t UpgradeNews::GetAgreements(std::vector<AgreementInfo>& eula, AgreementInfo& nyq,
                                         bool& showSeparately) const {
  QON_TRACE(m_tracer, 700) << "Wait import cfg";
  if (!m_isImported.get()) return qon::eCancelled;
  QON_TRACE(m_tracer, 700) << "Import cfg done";
  std::string locale;
  m_localization->GetLocalization(locale);
  m_agreements.GetOnSuccess(locale, eula, nyq, showSeparately);
  return qon::sOk;
}

void UpgradeNews::EndImportWait(bool isImported) {
  std::call_once(m_importEnded, [&] { m_importResult.set_value(isImported); });
}

bool UpgradeNews::TakeUninstallFailure() {
  std::scoped_lock lock(m_uninstallLock);
  if (m_record.isNotifiedAlready.Get()) return false;
  if (!m_record.isPrevVersionUninstallFailed.Get()) return false;
  m_record.isNotifiedAlready.Set(true);
  return true;
}

}  // namespace bl::product_update
