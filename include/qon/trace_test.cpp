#include "qon/trace.h"

#include <gtest/gtest.h>

#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "qon/string.h"
#include "qon/variant_trace.h"

namespace qon {
namespace {

template <class... Values>
std::string Written(const Values&... values) {
  const auto tracer = MakeObject<fake::Tracer>();
  QON_TRACE(tracer, 700).Write(values...);
  return tracer->Lines().at(0).text;
}

TEST(Trace, FormatsNumbers) {
  EXPECT_EQ(Written(-5, " ", std::hex, -5, " ", std::showbase, -5, " ", 0),
            "-5 fffffffb 0xfffffffb 0x0");
  EXPECT_EQ(Written(std::int8_t{-1}, " ", std::uint8_t{200}, " ", true), "-1 200 true");
  EXPECT_EQ(Written('A', char16_t{0x416}, std::uint16_t{65}),
            "A\xD0\x96"
            "65");
  EXPECT_EQ(Written(std::hex, std::int8_t{-1}, " ", std::oct, std::showbase, 8), "ff 010");
  EXPECT_EQ(Written(INT64_MIN, " ", UINT64_MAX), "-9223372036854775808 18446744073709551615");
  EXPECT_EQ(
      Written(1.5, " ", std::setprecision(2), std::scientific, 12345.0, " ", std::fixed, 0.125),
      "1.500000 1.23e+04 0.12");
  EXPECT_EQ(Written(std::setw(8), std::setprecision(1), 2.5, 2.5), "     2.52.5");
  EXPECT_EQ(Written(Hex{0xABC}, " ", ResultText{eInvalidArgument}, " ", 16),
            "0x00000abc 0x80000046 (Invalid argument) 16");
  EXPECT_EQ(Written(reinterpret_cast<const void*>(0x1F)), "0x1f");
}

TEST(Trace, PadsOneValueToTheWidth) {
  EXPECT_EQ(Written(std::left, std::setw(6), "ab", "cd"), "ab    cd");
  EXPECT_EQ(Written(std::setw(5), -42, std::setfill('.'), std::setw(4), 7), "  -42...7");
  EXPECT_EQ(Written(std::internal, std::showbase, std::hex, std::setfill('0'), std::setw(8), 0x1F),
            "0x00001f");
  EXPECT_EQ(Written(std::setw(3), u"\u0416"), "  \xD0\x96");
}

TEST(Trace, TakesEveryKindOfText) {
  EXPECT_EQ(Written(std::string("a"), types::basic_string_t<char>("b"), u"\u00E9",
                    std::u16string(u"d"), types::basic_string_t<char16_t>(u"e")),
            "ab\xC3\xA9"
            "de");
  EXPECT_EQ(Written(static_cast<const char*>(nullptr), static_cast<const char16_t*>(nullptr)),
            "(null)(null)");
}

TEST(Trace, ShowsVariants) {
  EXPECT_EQ(
      Written(variant_t(), variant_t(Null()), variant_t(true), " ", variant_t(std::int8_t{-1}), " ",
              variant_t(std::uint16_t{0x41}), variant_t("b"), variant_t(u"\u00E9")),
      "{empty}{null}1 -1 Ab\xC3\xA9");
  EXPECT_EQ(Written(variant_t(Blob()), variant_t(anyptr_t()), variant_t(DateValue{7})),
            "{blob_t(TBD)}{serializable structure}7");
}

TEST(Trace, EvaluatesNothingForADisabledLevel) {
  const auto tracer = MakeObject<fake::Tracer>();
  tracer->SetLevel(700);
  int evaluated = 0;
  QON_TRACE(tracer, 800) << ++evaluated;
  QON_TRACE(objptr_t<ITracer>(), 300) << ++evaluated;
  EXPECT_EQ(evaluated, 0);
  EXPECT_EQ(tracer->Text(), "");
}

// Gives records of exactly the size that was asked for, and no more than `limit` bytes.
struct StrictTracer final : Object<ITracer> {
  result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override {
    levels.push_back(level);
    sizes.push_back(size);
    if (size > limit) return eOutOfMemory;
    *buffer = static_cast<char*>(std::realloc(*buffer, size));
    return sOk;
  }
  void Commit(char* buffer, std::uint32_t length) override {
    text.assign(buffer, length);
    std::free(buffer);
  }
  std::uint32_t limit = 0xFFFFFFFF;
  std::vector<std::uint32_t> levels, sizes;
  std::string text;
};

TEST(Trace, RecordsDoubleWhenTheyAreFull) {
  const auto tracer = MakeObject<StrictTracer>();
  const std::string half(256, 'x');
  QON_TRACE(tracer, 700) << half << half << 1 << std::u16string(2000, u'y');
  EXPECT_EQ(tracer->text, half + half + "1" + std::string(2000, 'y'));
  EXPECT_EQ(tracer->sizes, (std::vector<std::uint32_t>{512, 1024, 2513}));
  EXPECT_EQ(tracer->levels, (std::vector<std::uint32_t>{700, 1000, 1000}));
}

TEST(Trace, ARefusedGrowthLosesWhatWasWritten) {
  const auto tracer = MakeObject<StrictTracer>();
  tracer->limit = 600;
  QON_TRACE(tracer, 700) << "lost" << std::string(600, 'x') << "kept";
  EXPECT_EQ(tracer->text, "kept");
}

TEST(PrefixedTracer, PutsItsTagsInFront) {
  const auto inner = MakeObject<StrictTracer>();
  const auto tracer = CreatePrefixedTracer(CreatePrefixedTracer(inner, "bl"), "SqliteCache");
  QON_TRACE(tracer, 700) << "open";
  EXPECT_EQ(inner->text, "bl\tSqliteCache\topen");
  const std::string longText(1000, 'x');
  QON_TRACE(tracer, 700) << longText;
  EXPECT_EQ(inner->text, "bl\tSqliteCache\t" + longText);
}

// The record must stay where it is, or the prefix is written in front of the inner tracer's memory.
TEST(PrefixedTracer, SurvivesARefusedGrowth) {
  const auto inner = MakeObject<StrictTracer>();
  inner->limit = 600;
  const auto tracer = CreatePrefixedTracer(inner, "SqliteCache");
  QON_TRACE(tracer, 700) << "lost" << std::string(600, 'x');
  EXPECT_EQ(inner->text, "SqliteCache\t");
}

TEST(TracerHolder, FollowsTheHostOfTheModule) {
  QON_TRACE(TracerHolder("Early"), 700) << "goes nowhere";

  const fake::Host host;
  const fake::Tessel tessel(host.Locator());
  QON_TRACE(TracerHolder("Tag"), 700) << "text";
  QON_TRACE(TracerHolder(), 600) << "plain";
  EXPECT_EQ(host.tracer->Text(), "700 Tag\ttext\n600 plain\n");
}

TEST(TracedComponentBase, TracesUnderItsOwnTagWhenItHasOne) {
  struct Component : TracedComponentBase {
    using TracedComponentBase::TracedComponentBase;
    void Say() { QON_TRACE(Tracer(), 700) << "said"; }
  };
  const fake::Host host;
  const auto other = MakeObject<fake::Tracer>();
  Component(host.Locator(), other, "bl\tComponent").Say();
  Component(host.Locator(), other, nullptr).Say();
  EXPECT_EQ(host.tracer->Text(), "700 bl\tComponent\tsaid\n");
  EXPECT_EQ(other->Text(), "700 said\n");
}

}  // namespace
}  // namespace qon
