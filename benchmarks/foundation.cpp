// What every component does all the time, each beside what it is compared with.
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstdio>

#include "qon/string.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace {

using FrameworkString = qon::types::basic_string_t<char>;

// --- Strings: words of a path, appended to an empty text; copies of a short and a long text.

template <class String>
void AppendString(benchmark::State& state) {
  for (auto _ : state) {
    // A new string for each pass, so its growth from empty to 16 * 14 = 224 characters is counted
    // every time.
    String text;
    for (int i = 0; i < 16; ++i) text.append("Program Files\\", 14);
    benchmark::DoNotOptimize(text.data());
  }
}
BENCHMARK(AppendString<FrameworkString>);
BENCHMARK(AppendString<std::string>);

template <class String>
void CopyString(benchmark::State& state) {
  const String source(std::string(state.range(0), 'x'));
  for (auto _ : state) {
    String copy(source);
    benchmark::DoNotOptimize(copy.data());
  }
}
// 12 characters fit into the buffer inside a usual std::string, while 200 need memory from the
// heap.
BENCHMARK(CopyString<FrameworkString>)->Arg(12)->Arg(200);
BENCHMARK(CopyString<std::string>)->Arg(12)->Arg(200);

// --- UTF-16 to UTF-8 and back.

const std::u16string kAscii =
    u"C:\\Program Files\\Product\\Scanner\\the quick brown fox jumps over.log";
const std::u16string kCyrillic = u"Съешь ещё этих мягких французских булок, да выпей чаю на дорогу";

// Encodes each UTF-16 unit by itself, so it holds for texts without surrogate pairs, as both texts
// here are.
std::string ToUtf8ByLoop(std::u16string_view text) {
  std::string result;
  // Exact for ASCII. Cyrillic letters take two bytes each, so that text outgrows it and the string
  // has to grow on the way.
  result.reserve(text.size());
  for (const char16_t c : text) {
    if (c < 0x80) {
      result += static_cast<char>(c);
    } else if (c < 0x800) {
      // The shift binds tighter than the or. The first letter of the Cyrillic text, 0x421, gives
      // 0xC0 | 0x10 = 0xD0 and then 0x80 | 0x21 = 0xA1.
      result += static_cast<char>(0xC0 | c >> 6);
      result += static_cast<char>(0x80 | (c & 0x3F));
    } else {
      // Sixteen bits are split into 4, 6 and 6: 0x20AC becomes E2 82 AC.
      result += static_cast<char>(0xE0 | c >> 12);
      result += static_cast<char>(0x80 | (c >> 6 & 0x3F));
      result += static_cast<char>(0x80 | (c & 0x3F));
    }
  }
  return result;
}

// Expects well-formed UTF-8 with sequences of up to three bytes. Continuation bytes are read
// without a look at the end, so a text must not stop inside a sequence.
std::u16string FromUtf8ByLoop(std::string_view text) {
  std::u16string result;
  result.reserve(text.size());
  for (std::size_t i = 0; i < text.size();) {
    // Each call moves i on, so the outer loop has no increment of its own.
    const auto byte = [&] { return static_cast<unsigned char>(text[i++]); };
    char16_t c = byte();
    if (c >= 0xE0) {
      // The cast to 16 bits cuts off the marker of the lead byte: for E2 82 AC, 0xE2000 becomes
      // 0x2000, and the second byte makes it 0x2080. The third is read in its own statement,
      // because the operands of | have no fixed order and two reads in one expression could swap.
      c = static_cast<char16_t>(c << 12 | (byte() & 0x3F) << 6);
      c |= byte() & 0x3F;
    } else if (c >= 0x80) {
      // D0 A1 gives 0x10 << 6 = 0x400, and with 0x21 the letter 0x421 again.
      c = static_cast<char16_t>((c & 0x1F) << 6 | (byte() & 0x3F));
    }
    result += c;
  }
  return result;
}

template <class Function, class Text>
void Convert(benchmark::State& state, Function function, const Text& text) {
  for (auto _ : state) benchmark::DoNotOptimize(function(text));
}
BENCHMARK_CAPTURE(Convert, ToUtf8_Ascii, qon::ToUtf8, kAscii);
BENCHMARK_CAPTURE(Convert, ToUtf8_Ascii_ByLoop, ToUtf8ByLoop, kAscii);
BENCHMARK_CAPTURE(Convert, ToUtf8_Cyrillic, qon::ToUtf8, kCyrillic);
BENCHMARK_CAPTURE(Convert, ToUtf8_Cyrillic_ByLoop, ToUtf8ByLoop, kCyrillic);
// The argument is turned into UTF-8 before Convert enters its loop, so only the way back is timed.
BENCHMARK_CAPTURE(Convert, FromUtf8_Ascii, qon::FromUtf8, qon::ToUtf8(kAscii));
BENCHMARK_CAPTURE(Convert, FromUtf8_Ascii_ByLoop, FromUtf8ByLoop, qon::ToUtf8(kAscii));
BENCHMARK_CAPTURE(Convert, FromUtf8_Cyrillic, qon::FromUtf8, qon::ToUtf8(kCyrillic));
BENCHMARK_CAPTURE(Convert, FromUtf8_Cyrillic_ByLoop, FromUtf8ByLoop, qon::ToUtf8(kCyrillic));

// --- The checksum: a name and a block of a file.

void Crc(benchmark::State& state) {
  const std::vector<std::uint8_t> bytes(state.range(0), 0x5A);
  // Starts from 0 on every pass, as the zlib variant does, so both do the same work on the same
  // bytes.
  for (auto _ : state) benchmark::DoNotOptimize(qon::Crc32Update(bytes, 0));
}
BENCHMARK(Crc)->Arg(24)->Arg(65536);

void CrcOfZlib(benchmark::State& state) {
  const std::vector<std::uint8_t> bytes(state.range(0), 0x5A);
  for (auto _ : state) benchmark::DoNotOptimize(::crc32(0, bytes.data(), bytes.size()));
}
BENCHMARK(CrcOfZlib)->Arg(24)->Arg(65536);

// --- Trace records.

// Lends the same memory for every record.
struct BufferTracer final : qon::Object<qon::ITracer> {
  qon::result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override {
    // Level 700 still gets memory and 800 does not. The two trace benchmarks below use just these
    // levels, one for each outcome.
    if (level > 700) return qon::sFalse;
    *buffer = memory;
    return size <= sizeof memory ? qon::sOk : qon::eOutOfMemory;
  }
  // Makes the compiler assume that the record is read, so the writing of it cannot be dropped.
  void Commit(char* buffer, std::uint32_t length) override { benchmark::ClobberMemory(); }
  char memory[4096];
};

void DisabledTrace(benchmark::State& state) {
  const auto tracer = qon::MakeObject<BufferTracer>();
  qon::ITracer* hidden = tracer.Get();
  int number = 0;
  for (auto _ : state) {
    // Hides where the pointer leads, so the compiler cannot settle the tracer's virtual call in
    // advance.
    benchmark::DoNotOptimize(hidden);
    QON_TRACE(hidden, 800) << "Never written " << ++number;
  }
}
BENCHMARK(DisabledTrace);

void EmptyVirtualCall(benchmark::State& state) {
  struct Base {
    virtual void Call() = 0;
  };
  struct Derived final : Base {
    // noipa keeps GCC from inlining the empty body or drawing conclusions from it, so a real call
    // remains. It is the measure for a disabled trace, which has to ask the tracer through such a
    // call.
    [[gnu::noipa]] void Call() override {}
  } object;
  Base* hidden = &object;
  for (auto _ : state) {
    benchmark::DoNotOptimize(hidden);
    hidden->Call();
  }
}
BENCHMARK(EmptyVirtualCall);

void TraceOfThreeNumbers(benchmark::State& state) {
  const auto tracer = qon::MakeObject<BufferTracer>();
  std::uint32_t task = 1234;
  for (auto _ : state) {
    // The number counts as changed on each pass, so its formatting cannot be done once and reused.
    benchmark::DoNotOptimize(task);
    QON_TRACE(tracer, 700) << "Task " << task << " scanned " << 987654321 << " of " << -7;
  }
}
BENCHMARK(TraceOfThreeNumbers);

void PrintfOfThreeNumbers(benchmark::State& state) {
  char buffer[512];
  std::uint32_t task = 1234;
  for (auto _ : state) {
    benchmark::DoNotOptimize(task);
    std::snprintf(buffer, sizeof buffer, "Task %u scanned %d of %d", task, 987654321, -7);
    // The counterpart of the clobber in Commit, so both variants must really write their text.
    benchmark::ClobberMemory();
  }
}
BENCHMARK(PrintfOfThreeNumbers);

}  // namespace
