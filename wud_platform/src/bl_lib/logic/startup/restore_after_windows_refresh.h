// A refresh of Windows moves the old system aside, and the product is installed again. What the
// user has agreed to is kept in a small file, which is found again in the old system's folder. It
// speaks for all users: one that a user may have put there counts for nothing.
#pragma once

#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/restore_after_windows_refresh.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

struct RestorableSettings {
  static constexpr qon::SerialId serid = 0xA74AC37F;
  bool useNyq = false;
  std::u16string versionOfAcceptedEula;  // of the product; empty when it was not accepted
  std::uint32_t osMajorVersion = 0;
  std::uint32_t osMinorVersion = 0;
  QON_FIELDS(RestorableSettings, useNyq, versionOfAcceptedEula, osMajorVersion, osMinorVersion)
};

class RestoreAfterWindowsRefresh final
    : public Logic<IRestoreAfterWindowsRefresh, INyqParticipationEvents> {
 public:
  RestoreAfterWindowsRefresh(LogicEnvironment& environment, qon::objptr_t<IEula> eula,
                             qon::objptr_t<INyqParticipation> nyqInfo);

  result_t Restore() override;
  result_t OnParticipationChanged(bool isParticipant) override;

 private:
  void OnPostInstall(PostInstallReason) { SaveRestorableSettings(); }
  void SaveRestorableSettings();
  void WriteRestorableSettings();
  RestorableSettings GetRestorableSettings() const;
  bool IsEulaAccepted() const;
  bool RestoreFrom(const std::u16string& oldWindows);
  void RestoreEula(const RestorableSettings& settings);
  std::u16string GetStoragePath() const;
  std::u16string GetProductVersion() const;

  const qon::objptr_t<IEula> m_eula;
  const qon::objptr_t<INyqParticipation> m_nyqInfo;
  std::mutex m_saveLock;  // keeps two saves apart, so that the file has what was read last
};

}  // namespace bl
