/*
 * Tests the choice of a server from small texts, and the download against a fake host. The helpers
 * turn addresses, "none" and errors into plain strings, so that tables of cases can hold them side
 * by side. In the test of the download the steps build on one another: what one has set on the
 * host stays for the next.
 */
#include "dump_server_config.h"

#include <gmock/gmock.h>

#include "platform/testing/host.h"
#include "platform/testing/web.h"
#include "platform/windows/folders.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using enum ReportFileKind;

// The server that is chosen for the version 21.3.10.394.2, "none", or why there is no answer.
std::string Choose(const std::string& products, ReportFileKind archive = kDump, int draw = 0) {
  // A CheckFailedException is not caught here, and the test of the kinds of report relies on that.
  try {
    const auto url =
        ChooseDumpServer("<Config>" + products + "</Config>", {21, 3, 10, 394, 2}, archive, draw);
    return url ? qon::ToUtf8(*url) : "none";
  } catch (const qon::ResultCodeException& e) {
    return e.Result() == qon::eNotFound ? "not found" : e.what();
  }
}

// One server has the whole chance, so the draw plays no part and the address shows which product
// was taken.
std::string Product(const std::string& attributes, const std::string& url) {
  return "<Product name='QIV' " + attributes + "><Report type='product'><Server chance='1' url='" +
         url + "'/></Report></Product>";
}
std::string Versions(const std::string& versions, const std::string& url) {
  return Product("version='" + versions + "'", url);
}

TEST(DumpServerConfig, IsThatOfTheProductAndItsVersion) {
  const struct {
    std::string products, expected;
  } cases[] = {
      {Versions("21.3.10.394", "a"), "a"},
      {Versions("21.3.10.394-21.3.10.394", "a"), "a"},
      {Versions("21.3.10.394.2-21.3.10.394.4", "a"), "a"},
      {Versions("21.3.10.394.3-21.3.10.394.4", "a"), "not found"},
      {Versions("21.4", "a"), "not found"},
      {Versions("21.3-21.4-1", "a"), "a"},
      {Product("", "a"), "not found"},
      {Product("version='21' customization=''", "a"), "a"},
      {Product("version='21' customization='partner'", "a"), "not found"},
      {"<Product name='qiv' version='21'/>", "not found"},
      {"<Product name='QIV' version='21'/>", "not found"},
      // The closest range: first by its lower end, then by its upper one.
      {Versions("21.0-21.9", "a") + Versions("21.3-21.4", "b"), "b"},
      {Versions("21.0-21.3", "a") + Versions("21.1-21.9", "b") + Versions("20-22", "c"), "b"},
      {Versions("21.3-21.9", "a") + Versions("21.3-21.5", "b") + Versions("21.3-21.5", "c"), "b"},
      {Versions("21.3-21.9", "a") + Versions("21.3-21.3", "b") + Versions("21.3-21.3.11", "c"),
       "c"},
      {"", "not found"},
      {"<", "not found"},
  };
  for (const auto& c : cases) EXPECT_EQ(Choose(c.products), c.expected) << c.products;
}

TEST(DumpServerConfig, HasServersForEachKindOfReport) {
  // The reports that must not match stand before those that must, so taking the first one, or
  // ignoring case or a missing type, would show.
  const std::string products =
      "<Product name='QIV' version='21'>"
      "<Report type='setup'><S chance='1' url='setup'/></Report>"
      "<Report type='Product'><S chance='1' url='other'/></Report>"
      "<Report><S chance='1' url='untyped'/></Report>"
      "<Report type='product'><S chance='1' url='product'/></Report>"
      "<Report type='bsod'><S chance='1' url='bsod'/></Report></Product>";
  EXPECT_EQ(Choose(products, kDump), "product");
  EXPECT_EQ(Choose(products, kArchive), "product");
  EXPECT_EQ(Choose(products, kBlueScreen), "bsod");
  EXPECT_THROW(Choose(products, kTrace), qon::CheckFailedException);
}

TEST(DumpServerConfig, DrawsTheServerByItsChance) {
  // The draw counts modulo the sum of the chances: 1 and 1 make 2, and a draw of 1 falls to the
  // second server, which has no address. 2147483647 twice and 2 wrap round to 0, so nothing is
  // drawn; 2147483647 and 1 wrap to -2147483648, the remainder of 32767 stays 32767, and the first
  // server's sum exceeds it.
  const struct {
    std::string servers;
    int draw;
    std::string expected;
  } cases[] = {
      {"<a chance='1' url='a'/><b chance='0' url='b'/><c chance='3' url='c'/>", 32764, "a"},
      {"<a chance='1' url='a'/><b chance='0' url='b'/><c chance='3' url='c'/>", 32765, "c"},
      {"<a chance='1' url='a'/><b chance='0' url='b'/><c chance='3' url='c'/>", 32767, "c"},
      {"<a chance='1' url='a'/><b chance='1'/>", 1, "none"},
      {"<a chance='0' url='a'/><b url='b'/>", 0, "none"},
      {"", 0, "none"},
      {"<a chance='2147483647' url='a'/><b chance='2147483647' url='b'/><c chance='2' url='c'/>", 5,
       "none"},
      {"<a chance='2147483647' url='a'/><b chance='1' url='b'/>", 32767, "a"},
      {"<a chance='-1' url='a'/>", 7, "none"},
      {"<a chance='99999999999999999999' url='a'/>", 0, "a"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Choose("<Product name='QIV' version='21'><Report type='product'>" + c.servers +
                         "</Report></Product>",
                     kDump, c.draw),
              c.expected)
        << c.servers << c.draw;
  }
}

// CrashedMachine is the first base, so it is set up before the host is made.
class DumpServerConfigFile : public CrashedMachine, public ::testing::Test {
 protected:
  std::string Download() {
    try {
      return DumpServerConfigDownload(host.Locator(), host.tracer.Get()).Run();
    } catch (const qon::Exception& e) {
      return e.what();
    }
  }
  fake::Host host;
};

TEST_F(DumpServerConfigFile, ComesFromTheServerThatTheProductNames) {
  EXPECT_THAT(Download(), HasSubstr("Failed to get dumpserver config url"));
  host.environment->Set(u"DumpServerConfigUrl", u"http://dumps.example/config");
  // The address is known now, but nothing is served there yet.
  EXPECT_THAT(Download(), HasSubstr("CheckResultFailedException"));
  host.Get<fake::Web>().Put(u"http://dumps.example/config", {.body = "<Config/>"});
  EXPECT_EQ(Download(), "<Config/>");
  // The temporary file must be gone once Run has returned.
  EXPECT_TRUE(std::filesystem::is_empty(windows::NativePath(windows::GetTempPath())));
  // The address and the page stay as they were, so the folder alone causes this error.
  machine->tempFolder = u"C:\\Missing\\";
  EXPECT_THAT(Download(), HasSubstr("CheckResultFailedException"));
}

TEST_F(DumpServerConfigFile, IsAskedForTheVersionInTheRegistry) {
  const SupportEnvironment product(product::ProductVersionRecord().registryRoot, false);
  // Letters count from a = 0 without regard to case, so "C" is 2, and the empty hotfix, "a" and
  // "!" share 0.
  const struct {
    std::u16string hotfix;
    std::uint16_t number;
  } cases[] = {{u"", 0}, {u"a", 0}, {u"C", 2}, {u"7", 7}, {u"!", 0}};
  for (const auto& c : cases) {
    windows::RegistryKey key;
    key.Create(windows::HKEY_LOCAL_MACHINE, product.Root() + u"\\Data");
    key.SetValue(u"ProductHotfix", windows::RegistryValue::Text(c.hotfix));
    EXPECT_EQ(GetDumpServerVersion(product), (DumpServerVersion{21, 3, 10, 394, c.number}));
  }
  // The test has written nothing under this root, so no version is found and the check throws.
  EXPECT_THROW(GetDumpServerVersion(SupportEnvironment(u"Software\\None", false)),
               qon::CheckFailedException);
}

}  // namespace
}  // namespace bl
