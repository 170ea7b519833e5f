/*
 * Tests the fake host itself, so that a failure in a module's test can be blamed on the module.
 * The tests ask for services through the locator, as the module does, and use the fakes behind
 * them to set states, fire events and read the call log. One loads the product's real libraries
 * from the fake drives, and another checks how the environment and the registry work together.
 */
#include <gmock/gmock.h>

#include "platform/product/custom_build.h"
#include "platform/product/product_info.h"
#include "platform/product/scan_engine.h"
#include "platform/product/self_defence.h"
#include "platform/testing/applications.h"
#include "platform/testing/product_host.h"
#include "platform/testing/threats.h"
#include "platform/windows/library.h"
#include "platform/windows/registry.h"
#include "qon/exception.h"

namespace fake {
namespace {

using qon::GetInterface;
using qon::objptr_t;
using testing::ElementsAre;

TEST(Host, OffersWhatTheModuleNeedsToStart) {
  Host host;
  constexpr qon::InterfaceId kServices[] = {
      0x84B5BC07, 0xD7AFC705, 0x8E3F07A2, 0x98ED8327, 0x5078C43F, 0x6A3DBFEC, 0x0FF1D94D,
      0x039B13C3, 0x9CCA5603, 0x6EF3329B, 0xFE5341D4, 0xCCD50778, 0x6DD4BCBB, 0xE2F30FB9,
      0xFA2D0570, 0x2D52630A, 0x16FB48D6, 0xED899BA4, 0xFE7DA4E6, 0xA53230CB, 0x65507D11,
      0x570372FA, 0x36D8AA31, 0x2ED24D40, 0x7869F3FD, 0xC32CAB85, 0xC4A51CDE, 0x25AD8470,
      0x1AB5768A, 0x0C85BE30, 0xA791CE78, 0x27419457, 0x72E05CCB, 0x5553FB2B, 0x79DDA126,
      0xE543E1C4, 0xD704F216, 0x7AA0425C, 0x20A7E97E, 0x88867602, 0x462D1BED, 0xFE0CEF56,
      0x932D78D5, 0x1DAA4E9A};
  for (const qon::InterfaceId id : kServices) {
    objptr_t<qon::IObject> service;
    // An expectation and not an assertion, so one run names each missing service, by its id in
    // hex.
    EXPECT_EQ(host.Locator()->GetService(id, 0, service.RefVoid()), qon::sOk) << std::hex << id;
  }
  // Only there while an older product is carried over, or in other editions.
  for (const qon::InterfaceId id : {0x46D8F469u, 0xA903B71Au}) {
    objptr_t<qon::IObject> service;
    // The exact code matters: the service has to be absent, not merely fail.
    EXPECT_EQ(host.Locator()->GetService(id, 0, service.RefVoid()), qon::eNoInterface);
  }
}

// Goes through the links that InstallProduct made, and through the environment to find their
// folder.
TEST(ProductHost, HasTheLibrariesOfTheProduct) {
  ProductHost host;
  std::u16string root;
  host.environment->Expand(u"%ProductRoot%", root);

  windows::ModuleHandle library = windows::LoadLibrary(root + u"\\product_info.dll");
  product::ProductVersionRecord record;
  // Emptied first, so the value checked below can only come from the library.
  record.registryRoot.clear();
  windows::GetProcAddress<product::GetProductVersionInfo>(library,
                                                          "GetProductVersionInfo")(&record);
  EXPECT_EQ(record.registryRoot, u"Software\\MorvathLab\\OXR16.0.1");
  EXPECT_TRUE(windows::FreeLibrary(library));

  // Uses a forward slash where the first load has a backslash, so both kinds of separator are
  // covered.
  library = windows::LoadLibrary(root + u"/cbi.dll");
  std::vector<product::CustomBuildRecord> records;
  product::CustomBuildInfoVersion version;
  // The first library's registry root is the input of the second, so the order of the two halves
  // matters.
  ASSERT_TRUE(windows::GetProcAddress<product::GetAPIs>(library, "GetAPIs")(
      record.registryRoot + u"\\data", records, version));
  // The records are read after this, so they mustn't point into the library's memory.
  EXPECT_TRUE(windows::FreeLibrary(library));
  EXPECT_EQ(version.major, 16u);
  ASSERT_FALSE(records.empty());
  EXPECT_EQ(records[0].productType, "qiv");  // the product type of the environment
}

TEST(Environment, FollowsTheProductsKeyInTheRegistry) {
  Machine machine;
  Host host;
  const auto expand = [&](const std::u16string& text) {
    std::u16string out;
    host.environment->Expand(text, out);
    return out;
  };
  // The value before the key exists. The name is in lower case here and capitalized below, so
  // names have to match whatever their case.
  EXPECT_EQ(expand(u"%localization%"), u"en-US");
  windows::RegistryKey key;
  // The key is made after the host, so the new value is seen only if the environment looks into
  // the registry at the time of expanding.
  key.Create(windows::HKEY_LOCAL_MACHINE, u"Software\\MorvathLab\\OXR16.0.1\\environment");
  key.SetValue(u"Localization", windows::RegistryValue::Text(u"de-DE"));
  EXPECT_EQ(expand(u"%Localization%"), u"de-DE");
  // From here a value that was set directly wins over the registry's de-DE.
  host.environment->Set(u"Localization", u"fr-FR");
  EXPECT_EQ(expand(u"%Localization%"), u"fr-FR");
  host.environment->Remove(u"Localization");
  // A removed name doesn't fall back to en-US or de-DE, and an unknown variable stays in the text
  // as it was written.
  EXPECT_EQ(expand(u"%Localization%"), u"%Localization%");
}

TEST(ProductComponents, KnowProgramsByIdAndPath) {
  Host host;
  host.Get<Applications>().Add(
      {.id = 7, .path = u"C:\\Program.exe", .texts = {.productName = u"P"}});
  const auto provider = GetInterface<product::IApplicationInfoProvider>(host.Locator());
  std::uint64_t id = 0;
  product::ApplicationRecord record;
  // Asserted, because the next query needs the id. The path differs from the added one in case
  // alone.
  ASSERT_EQ(provider->GetIdByPath(u"c:\\program.EXE", id), qon::sOk);
  ASSERT_EQ(provider->GetInfo(id, record), qon::sOk);
  EXPECT_EQ(record.texts.productName, u"P");
  EXPECT_EQ(provider->GetIdByPath(u"C:\\Other.exe", id),
            product::IApplicationInfoProvider::eUnknown);
}

class ThreatsListener final : public qon::Object<product::IThreatsEvents> {
 public:
  qon::result_t OnThreatsChanged(const std::vector<product::ThreatChange>& changes) override {
    // Adds up the changes and not the calls, so a lost or shortened list shows as well.
    count += changes.size();
    return qon::sOk;
  }
  std::size_t count = 0;
};

TEST(ProductComponents, TellThoseWhoListenAndRememberWhatTheyWereTold) {
  Host host;
  const auto listener = qon::MakeObject<ThreatsListener>();
  const auto source = GetInterface<product::IThreatsEventsSource>(host.Locator());
  source->Subscribe(listener.Get());
  host.Get<ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                 std::vector<product::ThreatChange>(2));
  source->Unsubscribe(listener.Get());
  // Fired after Unsubscribe, so it must not arrive: the count stays at 2, where a listener still
  // subscribed would reach 3.
  host.Get<ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                 std::vector<product::ThreatChange>(1));
  EXPECT_EQ(listener->count, 2u);
  // Makes the source turn down later subscribers with this code, so a test can see how the module
  // copes.
  host.Get<ThreatsEvents>().Refuse(qon::eAccessDenied);
  EXPECT_EQ(source->Subscribe(listener.Get()), qon::eAccessDenied);

  const auto defence = GetInterface<product::ISelfDefenceControl>(host.Locator());
  defence->SetProcessesProtection({4, 88}, true);
  GetInterface<product::IScanLevelControl>(host.Locator(), product::IScanLevelControl::clsid)
      ->SetScanLevel(2, nullptr);
  // ElementsAre wants exactly these entries in this order, so it also shows that subscribing and
  // firing events leave nothing in the log.
  EXPECT_THAT(host.calls->Take(), ElementsAre("SetProcessesProtection 4,88 1", "SetScanLevel 2"));
}

}  // namespace
}  // namespace fake
