#include "resources_provider.h"

#include <algorithm>

#include "qon/url.h"
#include "qon/utf.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\customized_resources_provider";

using product::ConfigurationInfo;

// Empty for a text that is no address: one partner's mistake is not to cost the others anything.
std::u16string HostOf(const std::u16string& address) {
  try {
    return std::u16string(qon::network::Url(address).host);
  } catch (const qon::network::UrlSyntaxError&) {
    return {};
  }
}

// Without empty ones: as masks they might match everything.
std::vector<std::u16string> HostsOf(const ConfigurationInfo& configuration) {
  std::vector<std::u16string> hosts{HostOf(configuration.url)};
  for (const std::u16string& url : configuration.urls) hosts.push_back(HostOf(url));
  std::erase(hosts, u"");
  return hosts;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<ResourcesProvider>(0x0CDEFBA5);

result_t ResourcesProvider::GetCustomizedResources(const std::string& domain,
                                                   CustomizedResources& resources) {
  if (!qon::TraceFailedCheck(Tracer(), kSource, 60, "!domain.empty()", !domain.empty())) {
    return qon::eInvalidArgument;
  }
  return Guard([&]() -> result_t {
    std::vector<ConfigurationInfo> configurations;
    qon::RequireResult(Tracer(), kSource, 66, "provider->GetInfoForAll(configurations)",
                       qon::GetInterface<product::IConfigurationInfoProvider>(GetServiceLocator())
                           ->GetInfoForAll(configurations));
    const auto matchers = qon::GetInterface<product::IUrlMatcherFactory>(GetServiceLocator());
    const std::u16string wideDomain = qon::FromUtf8(domain);
    for (const ConfigurationInfo& configuration : configurations) {
      if (!IsFor(configuration, wideDomain, *matchers)) continue;
      resources = {configuration.localizationId, configuration.resource1, configuration.resource2,
                   configuration.resource3, configuration.resource4};
      return qon::sOk;
    }
    return qon::eNotFound;
  });
}

bool ResourcesProvider::IsFor(const ConfigurationInfo& configuration, const std::u16string& domain,
                              product::IUrlMatcherFactory& matchers) {
  const std::vector<std::u16string> hosts = HostsOf(configuration);
  if (hosts.empty()) return false;
  if (std::find(hosts.begin(), hosts.end(), domain) != hosts.end()) return true;
  qon::objptr_t<product::IUrlMatcher> matcher;
  qon::RequireResult(Tracer(), kSource, 95, "factory->CreateUrlMatcher(masks, true, matcher)",
                     matchers.CreateUrlMatcher(hosts, true, matcher.Ref()));
  bool isMatching = false;
  qon::RequireResult(Tracer(), kSource, 98, "matcher->MatchUrl(domain, isMatching)",
                     matcher->MatchUrl(domain, isMatching));
  return isMatching;
}

}  // namespace bl
