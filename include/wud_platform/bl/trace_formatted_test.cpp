#include "wud_platform/bl/trace_formatted.h"

#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/tessel_imports.h"

namespace bl {
namespace {

template <class... Arguments>
constexpr bool Fits(const char* format) {
  return detail::FormatTakes(format, {detail::KindOfArgument<Arguments>()...});
}

static_assert(Fits<>("stat\t100%% done"));
static_assert(Fits<qon::result_t, const char*, int>("err: %terr, file: %s, line: %i"));
static_assert(Fits<const char16_t*, char16_t*, bool>("%S %ls %d"));
static_assert(Fits<std::uint64_t, std::int64_t, std::uint32_t>("%I64x %lld %08X"));
static_assert(!Fits<std::uint64_t>("%d"), "a number that the framework would read in two halves");
static_assert(!Fits<std::uint32_t>("%lld"));
static_assert(!Fits<const char*>("%S"));
static_assert(!Fits<const char16_t*>("%s"));
static_assert(!Fits<std::uint32_t>("%s"), "a crash");
static_assert(!Fits<std::string>("%s"));
static_assert(!Fits<>("%terr"));
static_assert(!Fits<int, int>("%d"));
static_assert(!Fits<int>("%q"));
static_assert(!Fits<int>("%"));

TEST(TraceFormatted, WritesThroughTheFramework) {
  fake::Host host;
  fake::Tessel tessel(host.Locator());
  tessel.SetFunction(1, 0x5EC5256C, nullptr);
  BindTesselImports(tessel.Root());
  EXPECT_EQ(TraceFormatted(nullptr, 300, "nobody writes"), qon::eUnexpected);

  const auto trace = +[](tessel::Object* object, std::uint32_t level, const char*, va_list) {
    return object ? qon::Code(level) : qon::eAccessDenied;
  };
  tessel.SetFunction(1, 0x5EC5256C, reinterpret_cast<void*>(trace));
  tessel::Object object;
  EXPECT_EQ(TraceFormatted(&object, 350, "%S", u"text"), 350);
  EXPECT_EQ(TraceFormatted(nullptr, 350, "%d", 1), qon::eAccessDenied);
  BindTesselImports(tessel.Root());
}

}  // namespace
}  // namespace bl
