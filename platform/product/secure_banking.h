// Banks and payment sites that the product protects.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace product {

using qon::result_t;

struct ConfigurationInfo {
  using Id = std::array<std::uint8_t, 16>;
  // The braces zero the bytes; a std::array without them would start with indeterminate values.
  Id id{};
  std::u16string name;
  std::u16string url;                // the first mask
  // Does not repeat the first mask: with url "a" and urls "b" and "c" the bank has three masks.
  // Who builds a matcher for the whole bank has to join both fields.
  std::vector<std::u16string> urls;  // further ones
  bool wantsShortcut = false;
  std::u16string path;
  std::u16string localizationId;
  std::u16string icon;
  std::u16string link;
  std::u16string alternativeLink;
  std::u16string agreementFile;
  std::u16string secondAgreementFile;
  // Texts in place of the product's own.
  std::u16string title;
  std::u16string resource1, resource2, resource3, resource4;
  // What is done for such a bank comes from IPylConfigurationService in fraud_prevention.h, which
  // takes this whole record and not just the id.
  bool hasFraudPrevention = false;
};

struct IConfigurationInfoProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD96FF3B2;
  // The id is the key that provider events carry too (IProviderRecordEvents::OnRecordChanged), so
  // a listener can get from an event to the bank's record here.
  virtual result_t GetInfo(const ConfigurationInfo::Id& id, ConfigurationInfo& info) {
    return qon::eNotImplemented;
  }
  // "False" when no configuration is for the domain.
  virtual result_t GetInfoByDomain(const std::u16string& domain, ConfigurationInfo& info) {
    return qon::eNotImplemented;
  }
  virtual result_t GetInfoForAll(std::vector<ConfigurationInfo>& infos) {
    return qon::eNotImplemented;
  }
};

struct IUrlMatcher : qon::IObject {
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  // The answer is in "matches"; the result just says whether the question could be answered. This
  // differs from the process interfaces, where the result is the answer. The interface has no iid
  // and is obtained from IUrlMatcherFactory.
  virtual result_t MatchUrl(const std::u16string& url, bool& matches) {
    return qon::eNotImplemented;
  }
};
struct IUrlMatcherFactory : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x89F66F57;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  // The masks are fixed when the matcher is made, as IUrlMatcher has no method to change them.
  // Changed masks need a new matcher.
  virtual result_t CreateUrlMatcher(const std::vector<std::u16string>& masks, bool flag,
                                    IUrlMatcher** matcher) {
    return qon::eNotImplemented;
  }
};

// The processes that show the product's user interface.
struct IUiHostSessionManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7C35760E;
  // Five reserved methods, 3 to 7, put GetUiHostProcessIds at 8.
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  virtual result_t Reserved6() { return qon::eNotImplemented; }
  virtual result_t Reserved7() { return qon::eNotImplemented; }
  // Gives the processes at the time of the call. Later ones are announced by OnUiHostStarted.
  virtual result_t GetUiHostProcessIds(std::vector<std::uint32_t>& processIds) {
    return qon::eNotImplemented;
  }
};
struct IUiHostEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0xC1B63F2F;
  // Just the start is announced, and the interface has no event for the end. A listener that keeps
  // process ids has to find out in another way when they are no longer valid.
  virtual result_t OnUiHostStarted(std::uint32_t processId) { return qon::eNotImplemented; }
};
struct IUiHostEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x4694A80D;
  virtual result_t Subscribe(IUiHostEvents* sink) { return qon::eNotImplemented; }
  // Takes the same sink pointer as Subscribe, since that gives out no token; the subscriber has to
  // keep it.
  virtual result_t Unsubscribe(IUiHostEvents* sink) { return qon::eNotImplemented; }
};

}  // namespace product
