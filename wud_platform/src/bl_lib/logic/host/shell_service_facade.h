// Carries out what the product's command line asks of the running product.
#pragma once

#include "wud_platform/bl/interfaces/caller_service.h"
#include "wud_platform/bl/interfaces/password_handler.h"
#include "wud_platform/bl/interfaces/product_exit_locker.h"
#include "wud_platform/bl/interfaces/shell_service.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

// Offers the commands twice in one object, without a password and with one, and can produce a
// variant of itself for a calling process. The two Import overloads differ only in the password
// argument, so leaving it out selects the one that checks nothing. The object keeps no state
// between commands beyond its two collaborators.
class ShellServiceFacade final : public Logic<IShellService, ISecureShellService, ICallerService> {
 public:
  ShellServiceFacade(LogicEnvironment& environment, qon::objptr_t<IPasswordHandler> passwordHandler,
                     qon::objptr_t<IProductExitLocker> exitLocker);

  result_t StopTask(const std::string& taskName) override;
  result_t Import(const std::u16string& path) override;
  result_t Exit() override;

  result_t CheckPassword(const std::u16string& password, const std::string& area) override;
  result_t Stop(const std::string& taskName, const std::u16string& password) override;
  result_t Import(const std::u16string& path, const std::u16string& password) override;
  result_t SecureExit(const std::u16string& password) override;

  result_t GetForCaller(std::uint32_t processId, qon::InterfaceId id, void** out) override;

 private:
  // Fixed at construction: another caller's handler needs another facade, which GetForCaller
  // creates.
  const qon::objptr_t<IPasswordHandler> m_passwordHandler;
  const qon::objptr_t<IProductExitLocker> m_exitLocker;
};

}  // namespace bl
