// What the product's other components know of banks, browsers and user interfaces:
//
//   host.Get<fake::BankConfigurations>().Set({{.name = u"Bank", .url = u"https://bank.example"}});
//   host.Get<fake::UiHostEvents>().Fire(&product::IUiHostEvents::OnUiHostStarted, 7u);
#pragma once

#include <mutex>

#include "platform/product/safe_browsers.h"
#include "platform/product/secure_banking.h"
#include "platform/testing/event_source.h"

namespace fake {

// None, until a test sets some.
class BankConfigurations final : public qon::Object<product::IConfigurationInfoProvider> {
 public:
  BankConfigurations();
  ~BankConfigurations() override;

  void Set(std::vector<product::ConfigurationInfo> infos);

  qon::result_t GetInfo(const product::ConfigurationInfo::Id& id,
                        product::ConfigurationInfo& info) override;
  // A configuration is for the host of its address.
  qon::result_t GetInfoByDomain(const std::u16string& domain,
                                product::ConfigurationInfo& info) override;
  qon::result_t GetInfoForAll(std::vector<product::ConfigurationInfo>& infos) override;

 private:
  std::mutex m_lock;
  std::vector<product::ConfigurationInfo> m_infos;
};

class UiHosts final : public qon::Object<product::IUiHostSessionManager> {
 public:
  UiHosts();
  ~UiHosts() override;

  void Set(std::vector<std::uint32_t> processIds);
  qon::result_t GetUiHostProcessIds(std::vector<std::uint32_t>& processIds) override;

 private:
  std::mutex m_lock;
  std::vector<std::uint32_t> m_processIds;
};

using UiHostEvents = EventSource<product::IUiHostEventsSource, product::IUiHostEvents>;
using SafeBrowsersEvents =
    EventSource<product::ISafeBrowsersEventsSource, product::ISafeBrowsersEvents>;

}  // namespace fake
