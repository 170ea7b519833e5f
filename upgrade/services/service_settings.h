// Settings and persistent data of the newer framework's services, as older versions kept them in
// the profile "Product": each as an XML text below a profile of its own.
#pragma once

#include <string>
#include <vector>

#include "platform/tessel/records/profile.h"
#include "upgrade/profiles/profile_tree.h"

namespace bl::upgrade {

inline constexpr std::u16string_view kServicesProfile = u"QonServicesSettings";
inline constexpr std::u16string_view kPersistentDataProfile = u"QonServicesPersistentSettings";

// What this version takes over in this way; most services bring their settings up to date
// themselves. The portal agent's data is of no use where the product is known to the portal.
void ReadProductServiceSettings(tessel::cProfileTree& product,
                                std::vector<ServiceSettings>& services,
                                std::vector<ServiceSettings>& persistentData, bool dropPortalData);

// Stores persistent data but for that of the services in `leaveOut`.
qon::result_t SetQonPersistentSettings(const std::vector<ServiceSettings>& persistentData,
                                       const std::vector<std::u16string>& leaveOut);

}  // namespace bl::upgrade
