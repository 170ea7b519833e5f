// Puts a shortcut for each protected bank that wants one onto the desktop of each user, once: one
// that a user has deleted stays away until he asks for it.
#pragma once

#include "platform/product/secure_banking.h"
#include "platform/windows/shell_link.h"
#include "wud_platform/bl/interfaces/orvik.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class FerrinShortcutsManager final : public Logic<IFerrinShortcutsManager, product::IUiHostEvents> {
 public:
  explicit FerrinShortcutsManager(LogicEnvironment& environment);

  result_t RecreateShortcuts(std::uint32_t processId) override;
  result_t OnUiHostStarted(std::uint32_t processId) override;

 private:
  using Bank = product::ConfigurationInfo;

  void OnStartup(bool);
  result_t GetBanksConfiguration(std::vector<Bank>& banks) const;
  result_t GetGuiProcesses(std::vector<std::uint32_t>& processIds) const;
  result_t CreateShortcutsOfBanks();
  result_t CreateShortcutsForSessions(const std::vector<Bank>& banks) const;
  result_t CreateShortcutsForUser(std::uint32_t processId, bool force) const;
  void EnsureShortcut(std::uint32_t processId, const Bank& bank, bool force) const;
  windows::ShellLink DescribeShortcut(const Bank& bank) const;
  bool IsConfigurationRegistered(const Bank& bank, const std::u16string& userSid) const;
  void RegisterConfiguration(const Bank& bank, const std::u16string& linkPath,
                             const std::u16string& userSid) const;
};

}  // namespace bl
