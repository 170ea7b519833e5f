#include "upgrade/listed_profiles_policy.h"

#include <algorithm>
#include <string_view>

namespace bl {
namespace {

class ListedProfilesPolicy final : public qon::Object<IProfilePolicy> {
 public:
  qon::result_t Decide(std::uint32_t, const tessel::cProfileBase& profile, std::uint32_t,
                       std::uint32_t& answer) override {
    static constexpr std::u16string_view kProfiles[] = {
        u"Protection", u"HipsTask", u"Orvik", u"PluginActivator", u"PluginSupportServiceTask"};
    answer =
        std::find(std::begin(kProfiles), std::end(kProfiles), profile.name) != std::end(kProfiles);
    return qon::sOk;
  }
};

}  // namespace

qon::objptr_t<IProfilePolicy> CreateListedProfilesPolicy() {
  return qon::MakeObject<ListedProfilesPolicy>();
}

}  // namespace bl
