#include "host_addresses.h"

#include <gmock/gmock.h>

#include "platform/testing/host.h"
#include "platform/testing/host_names.h"
#include "platform/testing/machine.h"
#include "platform/testing/tessel.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST(HostAddresses, ComeFromTheProductOrElseFromTheSystem) {
  fake::Machine machine;
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
  auto& names = host.Get<fake::NetworkNames>();
  names.addresses[u"a.example"] = {"none", "2001:db8::1", "192.0.2.1", "192.0.2.2"};
  names.addresses[u"b.example"] = {};
  machine->Part<fake::KnownHosts>().addresses.emplace()["b.example"] = {"2001:db8::2"};

  auto addresses = GetAddressesByUrl(u"http://me@a.example:80/x");
  ASSERT_TRUE(addresses);
  EXPECT_EQ(addresses->v4, 0xC0000201u);
  EXPECT_EQ(addresses->v6[15], 1);
  addresses = GetAddressesByUrl(u"b.example/x");
  ASSERT_TRUE(addresses);
  EXPECT_EQ(addresses->v4, 0u);
  EXPECT_EQ(addresses->v6[15], 2);

  for (const char16_t* url : {u"http://c.example", u"file:a", u"http://[::1", u""}) {
    EXPECT_FALSE(GetAddressesByUrl(url));
  }
  for (const qon::result_t noHost : {qon::eInvalidArgument, qon::sFalse}) {
    names.normalizeResult = noHost;
    EXPECT_FALSE(GetAddressesByUrl(u"http://a.example"));
  }
  host.Remove<qon::IHostResolver>();
  names.normalizeResult = qon::sOk;
  EXPECT_TRUE(GetAddressesByUrl(u"http://b.example"));
  const std::string traces = host.tracer->Text();
  EXPECT_THAT(traces, HasSubstr("500 bl\tGetAddressesViaDnsClient: Can't get IHostResolver"));
  EXPECT_THAT(traces, HasSubstr("ip is found = 192.0.2.1"));
  EXPECT_THAT(traces, Not(HasSubstr("ip is found = 192.0.2.2")));
}

}  // namespace
}  // namespace bl
