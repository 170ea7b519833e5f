/*
 * Checks how ids of processes or applications, and paths, are turned into a name and a path. Each
 * test fills the fakes first and then compares one string per lookup, so that results and thrown
 * messages are tested alike.
 */
#include "reporting/writer/application_finder.h"

#include <gtest/gtest.h>

#include "platform/testing/applications.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"

namespace bl::reporting {
namespace {

class ApplicationFinderTest : public testing::Test {
 protected:
  // "name|path", or the message of what is thrown.
  template <class Lookup>
  static std::string Text(Lookup lookup) {
    try {
      const ApplicationInfo info = lookup();
      return qon::ToUtf8(info.name + u"|" + info.path);
    } catch (const qon::Exception& error) {
      return qon::ToUtf8(error.Message());
    }
  }
  std::string OfProcess(std::uint64_t id) {
    return Text([&] { return finder.OfProcess(id); });
  }
  std::string OfPath(const char16_t* path) {
    return Text([&] { return finder.OfPath(path); });
  }

  fake::Machine machine;
  fake::Host host;
  ApplicationFinder finder{host.Locator(), host.tracer.Get()};
};

TEST_F(ApplicationFinderTest, FindsProcessesByEitherOfTheirIds) {
  // The lower 32 bits are 88, the other id of the same process. One more gives 89 there: a lookup
  // that cut ids down would find b.exe instead of failing.
  constexpr std::uint64_t kUniqueId = 0x100000058;
  machine->processes.push_back({.id = 88,
                                .uniqueId = kUniqueId,
                                .imagePath = u"C:\\a.exe",
                                .description = u"A tool",
                                .productName = u"A"});
  // Without a product name the description serves as the name, and without both the path does.
  machine->processes.push_back({.id = 89, .imagePath = u"C:\\b.exe", .description = u"B tool"});
  machine->processes.push_back({.id = 90, .imagePath = u"C:\\c.exe"});
  const std::pair<std::uint64_t, const char*> cases[] = {
      {88, "A|C:\\a.exe"},
      {kUniqueId, "A|C:\\a.exe"},
      {89, "B tool|C:\\b.exe"},
      {90, "C:\\c.exe|C:\\c.exe"},
      {8, "System|System"},  // the idle process has no image
      {~std::uint64_t{0}, "Unknown|Unknown"},
      {0, "Invalid PID"},
      {91, "GetProcessByPID failed"},
      {kUniqueId + 1, "GetProcess failed"},
  };
  for (const auto& [id, text] : cases) EXPECT_EQ(OfProcess(id), text) << id;

  host.Remove<product::IProcessMonitor>();
  EXPECT_EQ(OfProcess(89), "B tool|C:\\b.exe");  // is kept
  // The lookup has to throw, not the constructor, which runs outside of Text.
  ApplicationFinder another(host.Locator(), host.tracer.Get());
  EXPECT_EQ(Text([&] { return another.OfProcess(89); }), "Cannot find ProcessMonitor");
}

TEST_F(ApplicationFinderTest, FindsApplicationsByIdAndPath) {
  host.Get<fake::Applications>().Add(
      {.id = 7, .path = u"C:\\a.exe", .texts = {.productName = u"A"}});
  EXPECT_EQ(Text([&] { return finder.OfApplication(7); }), "A|C:\\a.exe");
  EXPECT_EQ(Text([&] { return finder.OfApplication(8); }), "GetInfo failed");
  // Case doesn't matter, and the result spells the path as it was added.
  EXPECT_EQ(OfPath(u"c:\\A.exe"), "A|C:\\a.exe");
  // Unlike an unknown id, an unknown path is no error: it becomes the name, too.
  EXPECT_EQ(OfPath(u"C:\\unknown.exe"), "C:\\unknown.exe|C:\\unknown.exe");
}

}  // namespace
}  // namespace bl::reporting
