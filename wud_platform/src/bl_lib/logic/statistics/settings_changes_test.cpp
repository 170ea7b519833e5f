#include "settings_changes.h"

#include <gtest/gtest.h>

#include <functional>

namespace bl {
namespace {

struct Inner {
  static constexpr qon::SerialId serid = 0x0E570201;
  std::uint32_t hour = 0;
  std::u16string name;
  QON_FIELDS(Inner, hour, name)
};

struct Settings {
  using Extended = Settings;
  static constexpr qon::SerialId serid = 0x0E570202;
  std::uint8_t level = 0;
  std::int32_t number = 0;
  std::uint64_t size = 0;
  bool flag = false;
  std::string narrow;
  std::optional<std::string> text;
  std::vector<Inner> list;
  Inner inner;
  qon::anyptr_t any;
  QON_FIELDS(Settings, level, number, size, flag, narrow, text, list, inner, any)
};

struct MoreSettings : Settings {
  using Base = Settings;
  static constexpr qon::SerialId serid = 0x0E570203;
  std::uint32_t more = 0;
  QON_FIELDS(MoreSettings, more)
};

}  // namespace
}  // namespace bl

QON_RECORD(bl::Inner)
QON_RECORD(bl::Settings)
QON_RECORD(bl::MoreSettings)

namespace bl {
namespace {

TEST(SettingsChanges, NameEachFieldThatDiffers) {
  const qon::variant_t none;
  const struct {
    std::function<void(Settings&)> before, after;
    const char* path;
    qon::variant_t oldValue, newValue;
  } cases[] = {
      {{}, [](auto& s) { s.level = 2; }, "s.level", std::uint8_t{0}, std::uint8_t{2}},
      {{}, [](auto& s) { s.number = -2; }, "s.number", 0, -2},
      {{}, [](auto& s) { s.flag = true; }, "s.flag", false, true},
      {{}, [](auto& s) { s.size = 2; }, "s.size", none, none},
      {{}, [](auto& s) { s.narrow = "a"; }, "s.narrow", u"", u"a"},
      {{}, [](auto& s) { s.text = ""; }, "s.text", none, none},
      {[](auto& s) { s.text = "a"; }, [](auto& s) { s.text = "b"; }, "s.text", u"a", u"b"},
      {{}, [](auto& s) { s.list.resize(1); }, "s.list", none, none},
      {[](auto& s) { s.list.resize(2); },
       [](auto& s) {
         s.list = {{}, {.hour = 1, .name = u"a"}};
       },
       "s.list", none, none},
      {{}, [](auto& s) { s.inner.name = std::u16string(1, u'a'); }, "s.inner.name", u"", u"a"},
      {{}, [](auto& s) { s.any = qon::anyptr_t(Inner()); }, "s.any", none, none},
      {[](auto& s) { s.any = qon::anyptr_t(Inner()); },
       [](auto& s) { s.any = qon::anyptr_t(Inner{.hour = 3}); }, "s.any.hour", std::uint32_t{0},
       std::uint32_t{3}},
  };
  for (const auto& c : cases) {
    Settings before;
    if (c.before) c.before(before);
    MoreSettings after;  // what it has besides is not looked at
    c.after(after);
    std::vector<SettingsChange> changes(5);
    EXPECT_EQ(CompareSettings("s", qon::RecordRef(before), after, changes), qon::sOk);
    ASSERT_EQ(changes.size(), 1u) << c.path;
    EXPECT_EQ(changes[0].path, c.path);
    EXPECT_EQ(changes[0].oldValue.GetType(), c.oldValue.GetType()) << c.path;
    EXPECT_EQ(changes[0].oldValue, c.oldValue) << c.path;
    EXPECT_EQ(changes[0].newValue, c.newValue) << c.path;

    EXPECT_EQ(CompareSettings("s", qon::RecordRef(before), before, changes), qon::sOk);
    EXPECT_TRUE(changes.empty()) << c.path;
  }
}

TEST(SettingsChanges, RefuseRecordsOfAnotherType) {
  std::vector<SettingsChange> changes(1);
  Settings settings;
  settings.any = qon::anyptr_t(Inner());
  EXPECT_EQ(CompareSettings("s", MoreSettings(), qon::RecordRef(settings), changes),
            qon::eNotMatched);
  EXPECT_EQ(CompareSettings("s", {}, qon::RecordRef(settings), changes), qon::eInvalidSignature);
  EXPECT_TRUE(changes.empty());

  Settings other;
  other.any = qon::anyptr_t(MoreSettings());
  other.level = 1;
  EXPECT_EQ(CompareSettings("s", qon::RecordRef(settings), other, changes), qon::eNotMatched);
  EXPECT_EQ(changes.size(), 2u);
}

}  // namespace
}  // namespace bl
