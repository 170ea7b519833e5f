#include "platform/testing/secure_banking.h"

#include <algorithm>

#include "platform/testing/host_service.h"

namespace fake {
namespace {

const HostService<BankConfigurations, product::IConfigurationInfoProvider> kConfigurations;
const HostService<UiHosts, product::IUiHostSessionManager> kUiHosts;
const HostService<UiHostEvents, product::IUiHostEventsSource> kUiHostEvents;
const HostService<SafeBrowsersEvents, product::ISafeBrowsersEventsSource> kBrowserEvents;

std::u16string_view HostOf(std::u16string_view url) {
  const std::size_t scheme = url.find(u"://");
  if (scheme != url.npos) url.remove_prefix(scheme + 3);
  return url.substr(0, url.find_first_of(u":/"));
}

// A mask stands for itself; "*" in it stands for any text. An empty one matches everything.
bool Matches(std::u16string_view text, std::u16string_view mask) {
  if (mask.empty()) return true;
  const std::size_t star = mask.find(u'*');
  if (star == mask.npos) return text == mask;
  if (!text.starts_with(mask.substr(0, star))) return false;
  const std::u16string_view rest = mask.substr(star + 1);
  for (std::size_t at = star; at <= text.size(); ++at) {
    if (Matches(text.substr(at), rest)) return true;
  }
  return false;
}

class UrlMatcher final : public qon::Object<product::IUrlMatcher> {
 public:
  explicit UrlMatcher(std::vector<std::u16string> masks) : m_masks(std::move(masks)) {}
  qon::result_t MatchUrl(const std::u16string& url, bool& matches) override {
    matches = std::any_of(m_masks.begin(), m_masks.end(),
                          [&](const std::u16string& mask) { return Matches(url, mask); });
    return qon::sOk;
  }

 private:
  const std::vector<std::u16string> m_masks;
};

class UrlMatcherFactory final : public qon::Object<product::IUrlMatcherFactory> {
 public:
  qon::result_t CreateUrlMatcher(const std::vector<std::u16string>& masks, bool,
                                 product::IUrlMatcher** matcher) override {
    *matcher = qon::MakeObject<UrlMatcher>(masks).Detach();
    return qon::sOk;
  }
};
const HostService<UrlMatcherFactory, product::IUrlMatcherFactory> kMatchers;

}  // namespace

BankConfigurations::BankConfigurations() = default;
BankConfigurations::~BankConfigurations() = default;

void BankConfigurations::Set(std::vector<product::ConfigurationInfo> infos) {
  std::scoped_lock lock(m_lock);
  m_infos = std::move(infos);
}

qon::result_t BankConfigurations::GetInfo(const product::ConfigurationInfo::Id& id,
                                          product::ConfigurationInfo& info) {
  std::scoped_lock lock(m_lock);
  for (const auto& known : m_infos) {
    if (known.id == id) return info = known, qon::sOk;
  }
  return qon::eNotFound;
}

qon::result_t BankConfigurations::GetInfoByDomain(const std::u16string& domain,
                                                  product::ConfigurationInfo& info) {
  std::scoped_lock lock(m_lock);
  for (const auto& known : m_infos) {
    if (HostOf(known.url) == domain) return info = known, qon::sOk;
  }
  return qon::sFalse;
}

qon::result_t BankConfigurations::GetInfoForAll(std::vector<product::ConfigurationInfo>& infos) {
  std::scoped_lock lock(m_lock);
  infos = m_infos;
  return qon::sOk;
}

UiHosts::UiHosts() = default;
UiHosts::~UiHosts() = default;

void UiHosts::Set(std::vector<std::uint32_t> processIds) {
  std::scoped_lock lock(m_lock);
  m_processIds = std::move(processIds);
}

qon::result_t UiHosts::GetUiHostProcessIds(std::vector<std::uint32_t>& processIds) {
  std::scoped_lock lock(m_lock);
  processIds = m_processIds;
  return qon::sOk;
}

}  // namespace fake
