// Lets programs of the product use its services from outside, and keeps others out. The extension
// of the shell runs in a foreign program: it gets no more than it needs, whatever that program is.
#pragma once

#include "signature/module_check.h"
#include "wud_platform/bl/interfaces/remote_connection_checker.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class RemoteConnectionChecker final : public Logic<IRemoteConnectionChecker> {
 public:
  explicit RemoteConnectionChecker(LogicEnvironment& environment);

  result_t OnRemoteConnection(std::uint32_t processId, const std::string& clientId,
                              bool& fullAccess, IServiceLocatorReceiver* receiver) override;

 private:
  enum class Verdict { kUnchecked, kOurs, kForeign };
  struct Module {
    std::u16string path;  // empty when nobody knows
    bool isSigned = false;
  };

  result_t OnObjectInitDone();
  Verdict CheckRemoteConnection(std::uint32_t processId);
  bool IsDefenceMissing() const;
  bool IsSelfProtectionOn() const;
  std::u16string GetProductRoot() const;
  Module FindModule(std::uint32_t processId) const;
  Module AskApplicationControl(std::uint32_t processId) const;
  bool IsSkippedByMask(const std::u16string& modulePath) const;
  bool IsVerifiedByDriver(std::uint32_t processId) const;
  bool VerifyModuleSignature(const std::u16string& modulePath);
  signature::Registries ReadKeys();

  const std::u16string m_userInterfaceName;  // of its program file
  const bool m_wasOsChanged;                 // when this run began
  signature::Registries m_keys;              // as they were read last
};

}  // namespace bl
