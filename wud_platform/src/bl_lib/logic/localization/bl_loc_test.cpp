/*
 * Drives BlLoc through messages and signals against a fake machine and environment. The fixture
 * sets the environment first and then signals the end of initialisation, because that is when
 * BlLoc reads its localization. The tests check which requests are taken over, that listeners hear
 * of concurrent changes one at a time, and where texts come from.
 */
#include "bl_loc.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "platform/tessel/messages.h"
#include "platform/testing/localization.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

class BlLocTest : public ::testing::Test {
 protected:
  BlLocTest() {
    // The empty entry in the middle must match no request; otherwise "en-GB" below would be
    // accepted.
    core.environment->Set(u"LocalizationList", u"en-US;;de");
    core.environment->Set(u"Localization", u"de");
    core.environment->Set(u"ProductType", u"qiv");
    // The member loc is built before this body runs, so it is connected already and takes "de"
    // from the values just set.
    core.Signals().OnObjectInitDone();
    core.Signals().OnLocalizationChanged.Connect(
        [this](const std::string& from, const std::string& to) { change = from + ">" + to; });
  }

  result_t Request(std::u16string name) {
    return core.Environment().SendMessage(tessel::kLocalizationClass, 7, &name);
  }
  std::u16string Text(const std::string& id) {
    std::u16string text;
    EXPECT_EQ(loc->GetString(id, text), qon::sOk);
    return text;
  }

  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<BlLoc> loc = MakeLogic<BlLoc>(core.Environment());
  std::string change;
};

// The rows share one object and depend on their order: "en" moves it to "en-US", which is why the
// last row reports a change from there.
TEST_F(BlLocTest, TakesOverOnlyWhatTheProductHas) {
  const struct {
    const char16_t* request;
    result_t result;
    const char* change;
  } cases[] = {
      {u"de", qon::sOk, ""},
      {u"en", qon::sFalse, "de>en-US"},
      {u"en-GB", qon::eUnexpected, ""},
      {u"", qon::eUnexpected, ""},
      {u"de/../../x", qon::sFalse, "en-US>de"},
  };
  for (const auto& [request, result, expected] : cases) {
    change.clear();
    EXPECT_EQ(Request(request), result) << qon::ToUtf8(request);
    EXPECT_EQ(change, expected) << qon::ToUtf8(request);
  }
  // A message without a buffer carries no text.
  EXPECT_EQ(core.Environment().SendMessage(tessel::kLocalizationClass, 7), qon::eInvalidArgument);
  // The store now fails, so the request must report an error and the name must stay "de".
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  EXPECT_LT(Request(u"en-US"), 0);
  std::string name;
  EXPECT_EQ(loc->GetLocalization(name), qon::sOk);
  EXPECT_EQ(name, "de");
}

struct BlLocThreads : BlLocTest {};

// Two threads switch back and forth. A listener that still sees its own number after many yields
// was not overtaken by a second call.
TEST_F(BlLocThreads, TellOfOneChangeAfterTheOther) {
  std::atomic<int> told{0}, overtaken{0};
  core.Signals().OnLocalizationChanged.Connect([&](const std::string&, const std::string&) {
    const int number = ++told;
    for (int i = 0; i < 100; ++i) std::this_thread::yield();
    if (told != number) ++overtaken;
  });
  std::vector<std::jthread> users;
  for (int user = 0; user < 2; ++user) {
    users.emplace_back([this] {
      // Either success code is fine here, since the other thread may have set the same
      // localization just before.
      for (int i = 0; i < 100; ++i) EXPECT_GE(Request(i % 2 ? u"de" : u"en-US"), 0);
    });
  }
  // Destroying the threads joins them, so the counter is final when it is read.
  users.clear();
  EXPECT_EQ(overtaken, 0);
}

TEST_F(BlLocTest, GivesTextsOfItsOwnSections) {
  // No text has been added yet, so this is the built-in name.
  EXPECT_EQ(Text("$ProductName"), u"Morvath Anti-Virus");
  auto& texts = core.Get<fake::Localization>();
  texts.Add(u"common", u"ProductName_qiv_Full", u"Anti-Virus 2016");
  texts.Add(u"ohvscrpt", u"OHV1", u"Repair");
  EXPECT_EQ(Request(u"en-US"), qon::sFalse);  // reads them anew
  EXPECT_EQ(Text("ProductNameDetailed"), u"Anti-Virus 2016");
  EXPECT_EQ(Text("OHV1"), u"Repair");
  // The same missing text gives an empty answer for an "OHV" id and the id itself for another one.
  EXPECT_EQ(Text("OHV2"), u"");
  EXPECT_EQ(Text("Other"), u"Other");
}

}  // namespace
}  // namespace bl
