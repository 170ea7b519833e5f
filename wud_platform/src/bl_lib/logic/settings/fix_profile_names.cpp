#include "fix_profile_names.h"

#include <algorithm>

#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_names.h"
#include "platform/windows/text_case.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<FixProfileNames>(0xC5C22A44, Inside<IFixProfileNames>());

FixProfileNames::FixProfileNames(LogicEnvironment& environment) : Logic(environment, nullptr) {
  Connect(Signals().OnCustomizeProfile, &FixProfileNames::OnProfileCustomization);
}

void FixProfileNames::AddProfileNames(const std::vector<std::string>& names) {
  std::scoped_lock lock(Lock());
  for (const std::string& name : names) m_names.insert(qon::FromUtf8(name));
}

void FixProfileNames::OnProfileCustomization(tessel::cProfileBase& profile) {
  if (profile.name == tessel::profile::kProduct) return;
  std::scoped_lock lock(Lock());
  const auto found = std::ranges::find_if(m_names, [&](const std::u16string& name) {
    return windows::EqualNoCase(name, profile.name);
  });
  if (found != m_names.end()) profile.name = *found;
}

}  // namespace bl
