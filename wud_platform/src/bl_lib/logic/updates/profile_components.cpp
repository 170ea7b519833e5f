#include "profile_components.h"

#include <algorithm>
#include <map>

#include "common/split_list.h"
#include "platform/tessel/task_names.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using tessel::cProfileTree;

class Collector {
 public:
  Collector(const cProfileTree& product, WhichProfiles which) : m_which(which) { Add(product); }

  std::vector<ProfileComponents> Collect() {
    std::vector<ProfileComponents> result;
    for (auto& [name, profile] : m_profiles) {
      if (!TakesPart(*profile.data)) continue;
      std::vector<std::u16string> ids;
      Visit(profile, ids);
      if (ids.empty()) continue;
      std::sort(ids.begin(), ids.end());
      ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
      result.push_back({name, std::move(ids)});
    }
    return result;
  }

 private:
  struct Profile {
    const cProfileTree* data;
    bool isVisited = false;
  };

  // The last one of several with the same name counts.
  void Add(const cProfileTree& profile) {
    if (!profile.name.empty()) {
      m_profiles.insert_or_assign(ToUpperAscii(profile.name), Profile{&profile});
    }
    for (const cProfileTree& child : profile.children) Add(child);
  }

  bool TakesPart(const cProfileTree& profile) const {
    return (profile.m_cfg.enabled && IsOrdinaryProfile(profile)) || m_which != kEnabledProfiles ||
           profile.name == tessel::profile::kProtection ||
           profile.name == tessel::profile::kProduct;
  }

  // Profiles may depend on each other.
  void Visit(Profile& profile, std::vector<std::u16string>& ids) {
    if (std::exchange(profile.isVisited, true)) return;
    for (const std::u16string& id : SplitList(profile.data->components, u';')) {
      ids.push_back(ToUpperAscii(id));
    }
    for (const std::u16string& name : SplitList(profile.data->dependencies, u';')) {
      const auto found = m_profiles.find(ToUpperAscii(name));
      if (found != m_profiles.end()) Visit(found->second, ids);
    }
  }

  const WhichProfiles m_which;
  std::map<std::u16string, Profile> m_profiles;
};

}  // namespace

std::u16string ToUpperAscii(std::u16string_view text) {
  std::u16string upper(text);
  for (char16_t& unit : upper) {
    if (unit >= u'a' && unit <= u'z') unit -= u'a' - u'A';
  }
  return upper;
}

std::vector<ProfileComponents> ListProfileComponents(const cProfileTree& product,
                                                     WhichProfiles which) {
  return Collector(product, which).Collect();
}

}  // namespace bl
