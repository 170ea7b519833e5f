// Lets the installer run the product's services. The product's processes are not guarded meanwhile.
#pragma once

#include <memory>

#include "platform/tessel/product_services.h"
#include "wud_platform/bl/interfaces/oxr_installer_service.h"
#include "wud_platform/bl/interfaces/self_protected_processes.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class OxrInstallerService final : public Logic<IOxrInstallerService> {
 public:
  OxrInstallerService(LogicEnvironment& environment,
                      qon::objptr_t<ISelfProtectedProcesses> selfProtection);

  result_t GetProductService(const std::u16string& name, IProductService** service) override;

 private:
  result_t OnObjectInitDone();
  std::shared_ptr<tessel::IProductServices> GetProductServices();
  void ReleaseProductServices();

  const qon::objptr_t<ISelfProtectedProcesses> m_selfProtection;
  std::atomic<bool> m_isInitDone{false};
  // From the first use on; guarded by the component's lock.
  std::shared_ptr<tessel::IProductServices> m_productServices;
};

}  // namespace bl
