// The way of the host's network services through the whole product: to the proxy that is set, and
// to the user who knows its password.
#include <gtest/gtest.h>

#include <latch>
#include <semaphore>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/network_requests.h"
#include "platform/testing/accounts.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

// The requests below name the same host and port, so the credentials asked for are those of the
// proxy that is set here.
const ProxySettings kProxy{.useIEProxySettings = false, .host = u"proxy", .port = 3128};

// The services of the user's interface.
struct UserInterface final : qon::Object<qon::IServiceLocator, IAskProxyCredentials> {
  // The object is its own locator: the class id is ignored, and a request for IAskProxyCredentials
  // leads back to Ask below.
  qon::result_t GetService(qon::InterfaceId id, qon::ClassId, void** out) override {
    return QueryInterface(id, out);
  }
  qon::result_t Ask(const ProxyQuestion&, qon::anyptr_t& answer) override {
    // The password is handed over encrypted. The test expects it in plain text from
    // RequestProxyCredentials, so the decryption on the way is covered too.
    answer = qon::anyptr_t(CredentialsAnswer{u"user", fake::EncryptedPassword(u"secret")});
    return qon::sOk;
  }
};

TEST(ProxyThreads, LeadsTheHostToTheSettingsAndToTheUser) {
  TestProduct product;
  ASSERT_EQ(product.Load(), qon::sOk);
  ASSERT_EQ(product.SendStartup(), qon::sOk);
  // The user's interface has to be registered before credentials are requested, or there is nobody
  // to answer the question.
  product.GetService<IUIServiceLocatorRegistrar>()->RegisterServiceLocator(
      product.machine->sessions.at(0).id, qon::MakeObject<UserInterface>().Get());

  product.GetService<IProxySettings>()->SetProxySettings(&kProxy);
  tessel::cProxyAddressRequest request{.address = u"far.example"};
  // The record goes by reference, and the answer is read from the same record afterwards.
  EXPECT_EQ(product.tessel.Send(tessel::kNetDetectClass, tessel::kNetDetectProxyAddress,
                                qon::RecordRef(request)),
            1);
  ASSERT_TRUE(request.answer);
  EXPECT_EQ(request.answer.As<tessel::cProxyAddress>()->port, 3128);

  // Goes in without credentials; the call fills them into this same object.
  qon::Proxy proxy{.address = u"proxy", .port = 3128};
  EXPECT_EQ(product.GetService<qon::IProxyCredentialsProvider>()->RequestProxyCredentials(0, proxy),
            qon::sOk);
  EXPECT_EQ(proxy.credentials.password, u"secret");
  product.Unload();
  // After the unloading the host's locator must not lead to the provider any more.
  EXPECT_FALSE(qon::TryGetInterface<qon::IProxyCredentialsProvider>(product.Locator()));
}

// Shows the question until it is taken back, or the user gives up.
struct AbsentUser final : qon::Object<qon::IServiceLocator, IAskProxyCredentials> {
  qon::result_t GetService(qon::InterfaceId id, qon::ClassId, void** out) override {
    return QueryInterface(id, out);
  }
  // Tells the test that the question has arrived, then blocks its thread until someone releases
  // isOver. The result is a cancellation, whoever does it.
  qon::result_t Ask(const ProxyQuestion&, qon::anyptr_t&) override {
    isAsked.count_down();
    isOver.acquire();
    return qon::eCancelled;
  }
  qon::result_t Cancel() override {
    // Set before the release, so that whoever is woken by it finds the flag already set.
    isTakenBack = true;
    isOver.release();
    return qon::sOk;
  }
  std::latch isAsked{1};
  // Both Cancel and the test's OnStop handler may release it. A latch of one must not be counted
  // down twice.
  std::counting_semaphore<> isOver{0};
  std::atomic<bool> isTakenBack{false};
};

// The stop would wait for the user.
TEST(ProxyThreads, TakesTheQuestionBackWhenTheProductStops) {
  TestProduct product;
  ASSERT_EQ(product.Load(), qon::sOk);
  ASSERT_EQ(product.SendStartup(), qon::sOk);
  const auto user = qon::MakeObject<AbsentUser>();
  product.GetService<IUIServiceLocatorRegistrar>()->RegisterServiceLocator(
      product.machine->sessions.at(0).id, user.Get());
  product.GetService<IProxySettings>()->SetProxySettings(&kProxy);
  // The request blocks inside Ask and needs a thread of its own. Declared last, it is joined
  // before the user and the product are destroyed.
  std::jthread network([credentials = product.GetService<qon::IProxyCredentialsProvider>()] {
    qon::Proxy proxy{.address = u"proxy", .port = 3128};
    EXPECT_EQ(credentials->RequestProxyCredentials(0, proxy), qon::eCancelled);
  });
  // Without this wait the stop could come before there is a question to take back.
  user->isAsked.wait();
  // If the question is still open by then, this ends it, and the test fails at isTakenBack, which
  // Cancel alone sets, instead of hanging.
  product.Core().Signals().OnStop.Connect([&] { user->isOver.release(); });
  product.SendPrepareToStop();
  EXPECT_TRUE(user->isTakenBack);
}

// Shows the question until long after the product has gone.
struct FrozenUser final : qon::Object<qon::IServiceLocator, IAskProxyCredentials> {
  explicit FrozenUser(fake::Host& product) : m_product(product) {}
  qon::result_t GetService(qon::InterfaceId id, qon::ClassId, void** out) override {
    return QueryInterface(id, out);
  }
  qon::result_t Ask(const ProxyQuestion&, qon::anyptr_t& answer) override {
    isAsked.count_down();
    // The call stays here until the test sets thaw. A promise gives its future once, so Ask can
    // run a single time for each object.
    m_product.Hang(thaw.get_future().share());
    answer = qon::anyptr_t(CredentialsAnswer{u"user", fake::EncryptedPassword(u"secret")});
    return qon::sOk;
  }
  std::latch isAsked{1};
  std::promise<void> thaw;

 private:
  fake::Host& m_product;
};

TEST(ProxyThreads, EndsBeforeAFrozenUserInterfaceAnswers) {
  TestProduct product;
  ASSERT_EQ(product.Load(), qon::sOk);
  ASSERT_EQ(product.SendStartup(), qon::sOk);
  const auto user = qon::MakeObject<FrozenUser>(product);
  product.GetService<IUIServiceLocatorRegistrar>()->RegisterServiceLocator(
      product.machine->sessions.at(0).id, user.Get());
  product.GetService<IProxySettings>()->SetProxySettings(&kProxy);
  std::thread network([credentials = product.GetService<qon::IProxyCredentialsProvider>()] {
    qon::Proxy proxy{.address = u"proxy", .port = 3128};
    EXPECT_EQ(credentials->RequestProxyCredentials(0, proxy), qon::eCancelled);
  });
  user->isAsked.wait();
  product.SendPrepareToStop();
  // The user is still frozen here. A request that waited for his answer would never let this join
  // return.
  network.join();
  product.Unload();
  // Only now can Ask go on. Its answer comes after the unloading, and the request has long ended
  // with a cancellation.
  user->thaw.set_value();
  product.WaitForTasks();
}

}  // namespace
}  // namespace bl
