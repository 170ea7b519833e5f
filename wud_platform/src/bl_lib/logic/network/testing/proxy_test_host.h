// What the tests of the proxy have in common: a core with the provider, and a user who is asked.
#pragma once

#include <atomic>
#include <functional>
#include <semaphore>

#include "platform/testing/machine.h"
#include "platform/testing/settings.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/src/bl_lib/logic/network/proxy_settings_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/logic/user_interface/ask_action_service.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {

// The user at the only session, or nobody.
class ProxyUser final : public qon::Object<IAskProxyCredentials, IUIServiceLocator> {
 public:
  using Answer = std::function<result_t(qon::anyptr_t& answer)>;

  // Asked for the credentials, in the thread that waits for them.
  Answer answer = [](qon::anyptr_t&) { return qon::eCancelled; };
  std::atomic<int> questions{0};
  std::atomic<bool> isThere{true};
  std::counting_semaphore<> withdrawn{0};

  void Give(std::u16string userName, std::u16string encryptedPassword) {
    answer = [=](qon::anyptr_t& given) {
      given = qon::anyptr_t(CredentialsAnswer{userName, encryptedPassword});
      return qon::sOk;
    };
  }

  result_t Ask(const ProxyQuestion&, qon::anyptr_t& given) override {
    ++questions;
    return answer(given);
  }
  result_t Cancel() override { return withdrawn.release(), qon::sOk; }
  result_t GetActiveSessionsInterfaces(qon::InterfaceId, qon::ClassId, Interfaces& out) override {
    if (!isThere) return qon::eNotFound;
    out.emplace_back(static_cast<IAskProxyCredentials*>(this));
    return qon::sOk;
  }
};

struct ProxyTestHost {
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<ProxyUser> user = qon::MakeObject<ProxyUser>();
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const qon::objptr_t<ProxySettingsProvider> provider = MakeLogic<ProxySettingsProvider>(
      core.Environment(), MakeLogic<AskActionService>(core.Environment(), user), storage);
};

}  // namespace bl
