#include "user_interaction_link_info.h"

#include "platform/product/secure_banking.h"
#include "qon/utf.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\user_interaction_link_info_impl";
}  // namespace

using product::ConfigurationInfo;
using product::IConfigurationInfoProvider;

const LogicConstructor kConstructor = Constructs<UserInteractionLinkInfo>(0x6C6AFF2D);

bool UserInteractionLinkInfo::IsDomain(const std::u16string& domain) const {
  return qon::TraceFailedCheck(Tracer(), kSource, 30, "!domain.empty()", !domain.empty());
}

result_t UserInteractionLinkInfo::GetLink(const std::u16string& domain, std::u16string& link) {
  return Guard([&]() -> result_t {
    const auto provider = qon::GetInterface<IConfigurationInfoProvider>(GetServiceLocator());
    if (!IsDomain(domain)) return qon::eInvalidArgument;
    ConfigurationInfo own;
    if (provider->GetInfoByDomain(domain, own) == qon::sOk) {
      link = own.link;
      return qon::sOk;
    }
    std::vector<ConfigurationInfo> all;
    qon::CheckResult(provider->GetInfoForAll(all), kSource, 45);
    if (all.empty()) return qon::eNotFound;
    link = all.front().link;
    return qon::sOk;
  });
}

result_t UserInteractionLinkInfo::GetPreferredLink(const std::u16string& domain,
                                                   std::string& link) {
  return Guard([&]() -> result_t {
    const auto provider = qon::GetInterface<IConfigurationInfoProvider>(GetServiceLocator());
    if (!IsDomain(domain)) return qon::eInvalidArgument;
    ConfigurationInfo own;
    const result_t found = provider->GetInfoByDomain(domain, own);
    if (found != qon::sOk) return found == qon::sFalse ? qon::eNotFound : found;
    link = qon::ToUtf8(own.alternativeLink.empty() ? own.link : own.alternativeLink);
    return qon::sOk;
  });
}

}  // namespace bl
