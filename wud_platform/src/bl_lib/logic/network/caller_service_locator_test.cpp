#include "caller_service_locator.h"

#include <gtest/gtest.h>

#include "platform/qon/thread_pool.h"
#include "platform/testing/host.h"
#include "wud_platform/bl/interfaces/caller_service.h"
#include "wud_platform/bl/interfaces/machine_id.h"

namespace bl {
namespace {

struct IdOf final : qon::Object<IMachineIdService> {
  explicit IdOf(std::uint32_t process) : process(process) {}
  qon::result_t GetMachineId(std::u16string& id, bool) override {
    return id.assign(process, u'x'), qon::sOk;
  }
  const std::uint32_t process;
};
struct Ids final : qon::Object<IMachineIdService, ICallerService> {
  qon::result_t GetForCaller(std::uint32_t process, qon::InterfaceId id, void** out) override {
    return qon::MakeObject<IdOf>(process)->QueryInterface(id, out);
  }
};

TEST(CallerServiceLocator, GivesServicesThatKnowTheCaller) {
  fake::Host host;
  host.Register<IMachineIdService>(qon::MakeObject<Ids>());
  const auto locator = qon::MakeObject<CallerServiceLocator>(host.Locator(), 3);
  std::u16string id;
  qon::GetInterface<IMachineIdService>(locator.Get())->GetMachineId(id);
  EXPECT_EQ(id, u"xxx");
  EXPECT_EQ(qon::GetInterface<qon::IEnvironment>(locator.Get()).Get(),
            qon::GetInterface<qon::IEnvironment>(host.Locator()).Get());
  EXPECT_FALSE(qon::TryGetInterface<ICallerService>(locator.Get()));
  EXPECT_EQ(qon::GetInterface<qon::IServiceLocator>(locator.Get()).Get(), locator.Get());
  qon::objptr_t<qon::IServiceRegistration> registration;
  EXPECT_EQ(locator->QueryInterface(qon::IServiceRegistration::iid, registration.RefVoid()),
            qon::sOk);
}

}  // namespace
}  // namespace bl
