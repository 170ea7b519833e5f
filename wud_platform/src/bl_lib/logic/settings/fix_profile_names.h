// Profiles may arrive with names whose case is not the one that the product's components look for.
// Here they get the right one.
#pragma once

#include <set>
#include <string>

#include "wud_platform/bl/interfaces/fix_profile_names.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class FixProfileNames final : public Logic<IFixProfileNames> {
 public:
  explicit FixProfileNames(LogicEnvironment& environment);

  void AddProfileNames(const std::vector<std::string>& names) override;

 private:
  void OnProfileCustomization(tessel::cProfileBase& profile);

  std::set<std::u16string> m_names;  // guarded by the component's lock
};

}  // namespace bl
