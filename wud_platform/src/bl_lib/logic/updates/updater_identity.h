// Tells the updater which installation it works for, so that the update servers know their client.
#pragma once

#include <atomic>

#include "wud_platform/bl/interfaces/client_identity.h"
#include "wud_platform/bl/interfaces/custom_build_info.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class UpdaterIdentity final : public Logic<IClientIdentityProvider> {
 public:
  UpdaterIdentity(LogicEnvironment& environment, qon::objptr_t<ICustomBuildInfo> customBuildInfo);

  result_t GetIdentity(qon::anyptr_t& identity) override;

 private:
  void FillApplicationId(ClientIdentity& identity) const;
  void FillInstallationId(ClientIdentity& identity) const;
  void FillBuildNumber(ClientIdentity& identity) const;

  const qon::objptr_t<ICustomBuildInfo> m_customBuildInfo;
  std::atomic<std::uint8_t> m_requestCounter{0};
};

}  // namespace bl
