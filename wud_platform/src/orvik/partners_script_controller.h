// Lets the script of secure banking into the pages of the banks that the product protects, and into
// no others.
#pragma once

#include "platform/product/secure_banking.h"
#include "wud_platform/bl/interfaces/orvik.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class OrvikPartnersScriptController final : public Logic<IPartnersScriptController> {
 public:
  explicit OrvikPartnersScriptController(LogicEnvironment& environment);

  result_t IsInjectionAllowed(const std::u16string& url, bool& allowed) override;

 private:
  using Matcher = qon::objptr_t<product::IUrlMatcher>;

  result_t Initialize();
  result_t LoadMatcher();
  std::vector<std::u16string> ReadPartnerMasks(product::IConfigurationInfoProvider& banks) const;
  void AddCustomPartnerMask(std::vector<std::u16string>& masks) const;

  Matcher m_matcher;  // guarded by the component's lock; empty as long as there are no masks
};

}  // namespace bl
