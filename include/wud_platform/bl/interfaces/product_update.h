// Updates the product itself to a new version, with the user.
#pragma once

#include <string>
#include <vector>

#include "qon/datetime.h"
#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/interfaces/agreements.h"

namespace bl {

// What the user interface sends on behalf of the user.
enum class ProductUpdateCommand : std::uint32_t {
  kUpdateFromProblemList = 0,
  kUpdateFromNewVersionScreen = 1,
  kRemindLater = 2,
};

struct IProductUpdate : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDA441056;
  virtual qon::result_t HandleGuiCommand(ProductUpdateCommand command) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetSetupCommand(std::u16string& path, std::u16string& parameters) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t IsNewVersionAvailable(bool& available) { return qon::eNotImplemented; }
  // A setup that the user interface has started.
  virtual qon::result_t WatchSetupProcess(std::uint32_t processId) { return qon::eNotImplemented; }
  // The user takes part in the cloud network under its new statement.
  virtual qon::result_t AcceptNyq() { return qon::eNotImplemented; }
  // What the user has not accepted yet: licence agreements, then statements on the cloud network.
  virtual qon::result_t GetEulaCollection(std::vector<AgreementInfo>& agreements) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetNyqCollection(std::vector<AgreementInfo>& agreements) {
    return qon::eNotImplemented;
  }
  // Of the last installation that failed; "false" when there was none.
  virtual qon::result_t GetLastUpdateResult(std::uint32_t& category, qon::FileTime& time) {
    return qon::eNotImplemented;
  }
  // 0 once for each previous version that could not be removed, else "false".
  virtual qon::result_t CheckPrevVersionUninstall() { return qon::eNotImplemented; }
  virtual qon::result_t CanStartMigration(bool& allowed) { return qon::eNotImplemented; }
  // From here on nothing is installed without the user.
  virtual qon::result_t DisableAutoInstall() { return qon::eNotImplemented; }
  virtual qon::result_t ShouldShowUpgradeSuccess(bool& show) { return qon::eNotImplemented; }
  virtual qon::result_t UpgradeSuccessShown() { return qon::eNotImplemented; }
  // To be shown after an upgrade. Waits until the settings of the earlier version are imported.
  virtual qon::result_t GetOnSuccessAgreements(std::vector<AgreementInfo>& eula, AgreementInfo& nyq,
                                               bool& showSeparately) {
    return qon::eNotImplemented;
  }
};

struct IProductUpdateEvents : qon::IEvents {
  // 1: a new version is offered.
  virtual qon::result_t OnNotification(std::uint32_t id) { return qon::eNotImplemented; }
};
struct IProductUpdateEventsSubscription : IEventsSubscription<IProductUpdateEvents> {
  static constexpr qon::InterfaceId iid = 0xAD0FCFF7;
};

struct IProductUpdateBlockEvents : qon::IEvents {
  // 1 while an installation needs the product for itself, 0 when it is free again.
  virtual qon::result_t OnBlockReasonChanged(std::uint32_t reason) { return qon::eNotImplemented; }
};
struct IProductUpdateBlockSubscription : IEventsSubscription<IProductUpdateBlockEvents> {
  static constexpr qon::InterfaceId iid = 0xB2D479B3;
};

// Goes with the balloon that tells how an installation ended.
struct InstallResultBalloonData {
  static constexpr qon::SerialId serid = 0x00040028;
  std::uint32_t errorCategory = 0;
  QON_FIELDS(InstallResultBalloonData, errorCategory)
};

}  // namespace bl
