// Finds the texts with which a partner changes the user interface for the visitors of its sites.
#pragma once

#include "platform/product/secure_banking.h"
#include "wud_platform/bl/interfaces/customized_resources.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ResourcesProvider final : public Logic<ICustomizedResources> {
 public:
  explicit ResourcesProvider(LogicEnvironment& environment)
      : Logic(environment, "ResourcesProvider") {}

  result_t GetCustomizedResources(const std::string& domain,
                                  CustomizedResources& resources) override;

 private:
  bool IsFor(const product::ConfigurationInfo& configuration, const std::u16string& domain,
             product::IUrlMatcherFactory& matchers);
};

}  // namespace bl
