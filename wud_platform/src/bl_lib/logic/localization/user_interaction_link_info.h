// Gives the links that the user interface shows to the visitors of a partner's site.
#pragma once

#include "wud_platform/bl/interfaces/user_interaction_link_info.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class UserInteractionLinkInfo final : public Logic<IUserInteractionLinkInfo> {
 public:
  explicit UserInteractionLinkInfo(LogicEnvironment& environment)
      : Logic(environment, "UserInteractionLinkInfo") {}

  result_t GetLink(const std::u16string& domain, std::u16string& link) override;
  result_t GetPreferredLink(const std::u16string& domain, std::string& link) override;

 private:
  bool IsDomain(const std::u16string& domain) const;
};

}  // namespace bl
