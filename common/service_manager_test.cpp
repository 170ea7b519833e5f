/*
 * Checks the texts that result codes are turned into, then runs ServiceManager against fake
 * settings taken from a fake host. Refuse makes those settings answer with a chosen code, and the
 * tests look at what the manager makes of it. The host is declared before the manager, which holds
 * a pointer to the host's settings.
 */
#include "common/service_manager.h"

#include <gtest/gtest.h>

#include "common/manager_results.h"
#include "platform/testing/host.h"
#include "platform/testing/settings.h"

namespace bl {
namespace {

using app_core::helpers::NamedObjectError;

struct Options {
  static constexpr qon::SerialId serid = 0x7E570001;
  std::uint32_t delay = 7;
  QON_FIELDS(Options, delay)
};
QON_RECORD(Options)
struct OtherOptions {
  // The field has the same name and type as in Options, so what tells the two records apart is the
  // id.
  static constexpr qon::SerialId serid = 0x7E570002;
  std::uint32_t delay = 8;
  QON_FIELDS(OtherOptions, delay)
};
QON_RECORD(OtherOptions)

TEST(ManagerResults, HaveTexts) {
  struct Case {
    std::uint32_t code;
    const char16_t* text;
  };
  const char16_t* const notAlive =
      u"Service is not alive (but may be under construction or destruction)";
  // The top bit counts: 0x06410001 is an accepted request, but 0x86410001 a pending removal.
  // Neighbours of known codes, such as 0x8641000B after 0x8641000A, have to get the unknown text
  // of their own manager.
  for (const Case& c : {
           Case{0x06410001, u"Request accepted"},
           Case{0x06410002, u"Unknown TaskManager result code"},
           Case{0x86410001, u"Pending removal"},
           Case{0x8641000A, u"Task configuration error"},
           Case{0x8641000B, u"Unknown TaskManager result code"},
           Case{0x86420002, u"Unknown schedule time"},
           Case{0x86420003, u"Unknown TaskScheduler result code"},
           Case{0x86430003, u"Settings deserialization failed"},
           Case{0x06430001, u"Unknown SettingsManager result code"},
           Case{0x06440001, notAlive},
           Case{0x86440017, notAlive},
           Case{0x86440003, u"Can't find service specified"},
           Case{0x8644001F, u"Can't find category specified"},
           Case{0x86440020, u"Unknown Service Manager's result code"},
           Case{0x86440050, u"Update files were rejected by service"},
           Case{0x86440052, u"Unknown Service Manager's result code"},
           Case{0x86440053, u"Module does not export 'qonGetObjectFactory' symbol"},
           Case{0x86440054, u"Unknown Service Manager's result code"},
           Case{0x80000046, u"Invalid argument"},
       }) {
    // The view makes this a comparison of characters; two plain pointers would be compared by
    // address.
    EXPECT_EQ(std::u16string_view(ManagerResultToText(qon::Code(c.code))), c.text) << c.code;
  }
  EXPECT_EQ(DescribeManagerResult(0x06410001), u"succeeded, Request accepted (0x06410001)");
  EXPECT_EQ(DescribeManagerResult(qon::Code(0x8641000A)),
            u"failed, Task configuration error (0x8641000a)");
}

TEST(ServiceManager, KeepsTheSettingsOfServices) {
  fake::Host host;
  const ServiceManager manager(&host.Get<fake::Settings>());
  // 15 differs from the default of 7, so reading it back proves that the value came from the
  // settings.
  manager.SetServiceSettings(u"Updater", Options{15});
  Options options;
  manager.GetServiceSettings(u"Updater", options);
  EXPECT_EQ(options.delay, 15u);

  OtherOptions other;
  EXPECT_THROW(manager.GetServiceSettings(u"Updater", other), qon::InvalidArgumentException);
  // A refused read must leave the target as it was, here at its default.
  EXPECT_EQ(other.delay, 8u);
}

TEST(ServiceManager, NamesTheServiceThatFailed) {
  fake::Host host;
  const ServiceManager manager(&host.Get<fake::Settings>());
  host.Get<fake::Settings>().Refuse(u"Updater", qon::Code(0x86440003));
  try {
    manager.SetServiceSettings(u"Updater", Options());
    // Ends the test as failed if nothing was thrown; otherwise the checks in the handler would be
    // skipped unnoticed.
    FAIL();
  } catch (const NamedObjectError& error) {
    EXPECT_EQ(error.Description(),
              u"\"Can't set service settings\" 'Updater': failed, Can't find service specified "
              u"(0x86440003)");
    EXPECT_EQ(error.Result(), qon::Code(0x86440003));
  }
  Options options;
  EXPECT_THROW(manager.GetServiceSettings(u"Unknown", options), NamedObjectError);
  host.Get<fake::Settings>().Refuse(u"Updater", 0x06440001);  // "not alive" as a success
  try {
    manager.GetServiceSettings(u"Updater", options);
    FAIL();
  } catch (const NamedObjectError& error) {
    // An exception must not carry a success code, so 0x06440001 has to arrive as the failure
    // 0x86440017, which has the same text.
    EXPECT_EQ(error.Result(), qon::Code(0x86440017));
  }
  // Zero is no failure either and has to be replaced.
  EXPECT_EQ(NamedObjectError("", 0, u"", u"").Result(), qon::eUnspecified);
}

}  // namespace
}  // namespace bl
