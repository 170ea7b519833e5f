// What statistics do often: the digests of a large object beside both of them over the same bytes
// in memory, and the questions that stand before every report, from eight threads.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <openssl/evp.h>
#include <sys/mman.h>
#include <unistd.h>

#include "common/parameter_expansion.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/logic/cloud/nyq_info_provider.h"
#include "wud_platform/src/bl_lib/logic/cloud/reporting_permission_checker.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/logic/statistics/object_content.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace {

constexpr std::size_t kObjectSize = 1 << 30;

// A file whose pages are in memory before anybody reads it.
struct LargeObject {
  LargeObject() {
    drive.Write(u"C:\\a.bin", "");
    path = drive.Native() + "/C/a.bin";
    const int file = open(path.c_str(), O_RDWR);
    // Gives the file its full size; the loop then fills it in 1,024 parts of 1 MiB, so that it
    // holds real data and no holes.
    if (file < 0 || ftruncate(file, kObjectSize) != 0) std::abort();
    const std::vector<std::uint8_t> part(1 << 20, 0xA5);
    for (std::size_t i = 0; i < kObjectSize; i += part.size()) {
      if (pwrite(file, part.data(), part.size(), i) < 0) std::abort();
    }
    // MAP_POPULATE brings the pages in here, so that the first timed pass does not pay for page
    // faults.
    void* const mapped = mmap(nullptr, kObjectSize, PROT_READ, MAP_SHARED | MAP_POPULATE, file, 0);
    if (mapped == MAP_FAILED) std::abort();
    bytes = static_cast<const std::uint8_t*>(mapped);
    // The mapping stays valid without the descriptor.
    close(file);
  }
  ~LargeObject() { munmap(const_cast<std::uint8_t*>(bytes), kObjectSize); }

  fake::DriveRoot drive;
  std::string path;
  const std::uint8_t* bytes = nullptr;
};

void DigestsOfAFile(benchmark::State& state) {
  const LargeObject object;
  fake::Tessel tessel;
  for (auto _ : state) {
    bl::OpenedObject io;
    bl::ContentDigests digests;
    // The digests are computed only if the object could be opened. The size is compared as well,
    // so a read that ends early does not pass as a fast one.
    if (bl::OpenFileObject(u"C:\\a.bin", io) != 0 || bl::ComputeDigests(io.get(), digests) != 0 ||
        digests.readSize != kObjectSize) {
      state.SkipWithError("the object was not read");
    }
  }
  state.SetBytesProcessed(state.iterations() * kObjectSize);
}
BENCHMARK(DigestsOfAFile)->Unit(benchmark::kMillisecond);

void DigestsOfMemory(benchmark::State& state) {
  const LargeObject object;
  // Both digests go into the same buffer, the second over the first, as nobody compares them. It
  // has room for the longest digest of OpenSSL.
  std::uint8_t digest[EVP_MAX_MD_SIZE];
  for (auto _ : state) {
    EVP_Digest(object.bytes, kObjectSize, digest, nullptr, EVP_md5(), nullptr);
    EVP_Digest(object.bytes, kObjectSize, digest, nullptr, EVP_sha256(), nullptr);
    benchmark::DoNotOptimize(digest);
  }
  // Counts the bytes once although two digests pass over them, just as DigestsOfAFile does, so the
  // two rates can be compared.
  state.SetBytesProcessed(state.iterations() * kObjectSize);
}
BENCHMARK(DigestsOfMemory)->Unit(benchmark::kMillisecond);

// --- Ten million questions after participation and after permission.

struct Agreement final : qon::Object<bl::IEula> {
  // The comma sets the answer first and then returns the success code.
  qon::result_t IsAccepted(bool& accepted) override { return accepted = true, qon::sOk; }
};
struct Hotfix final : qon::Object<bl::IProductHotfix> {
  std::u16string GetProductHotfix() override { return {}; }
  bl::Connection SubscribeHotfixApplied(std::function<void(const std::u16string&)>) override {
    return {};
  }
};
struct Reports final : qon::Object<bl::reporting::IReportsWriter> {
  bl::Connection ConnectShouldWriteReport(ShouldWriteReport predicate) override {
    // Keeps the predicate that the permission checker connects, so that the benchmark can ask it
    // directly without writing a report.
    isPermitted = std::move(predicate);
    return {};
  }
  ShouldWriteReport isPermitted;
};

struct Questions {
  fake::Machine machine;
  bl::TestCore core;
  const qon::objptr_t<bl::NyqInfoProvider> participation = bl::MakeLogic<bl::NyqInfoProvider>(
      core.Environment(), bl::MakeLogic<bl::PersistentStorage>(core.Environment()),
      qon::MakeObject<Agreement>(), qon::MakeObject<Hotfix>());
  // Must stand before the checker, which is built with it and connects its predicate there.
  const qon::objptr_t<Reports> reports = qon::MakeObject<Reports>();
  const qon::objptr_t<bl::fe::ReportingPermissionChecker> permission =
      bl::MakeLogic<bl::fe::ReportingPermissionChecker>(core.Environment(), reports);
};
std::unique_ptr<Questions> g_questions;

void MakeQuestions(const benchmark::State&) { g_questions = std::make_unique<Questions>(); }
void ForgetQuestions(const benchmark::State&) { g_questions = nullptr; }

void AskForParticipation(benchmark::State& state) {
  bl::INyqMembershipCheck& participation = *g_questions->participation;
  for (auto _ : state) benchmark::DoNotOptimize(participation.CheckMembership());
}
// Eight threads with 1,250,000 questions each make the ten million.
BENCHMARK(AskForParticipation)
    ->Setup(MakeQuestions)
    ->Teardown(ForgetQuestions)
    ->Threads(8)
    ->Iterations(1'250'000)
    ->UseRealTime();

void AskForPermission(benchmark::State& state) {
  // A reference, so the threads call the one stored predicate at the same time and not copies of
  // it.
  const auto& isPermitted = g_questions->reports->isPermitted;
  const bl::reporting::ReportTaskInfo task;
  for (auto _ : state) benchmark::DoNotOptimize(isPermitted(task, {}));
}
BENCHMARK(AskForPermission)
    ->Setup(MakeQuestions)
    ->Teardown(ForgetQuestions)
    ->Threads(8)
    ->Iterations(1'250'000)
    ->UseRealTime();

// --- A text of a megabyte with 10,000 placeholders.

struct Parameters final : qon::Object<bl::IParamValueProvider> {
  qon::result_t GetValue(const std::u16string&, std::u16string& value) override {
    return value = u"A b", qon::sOk;
  }
};

void ExpandPlaceholders(benchmark::State& state) {
  // 94 letters and the six characters of the placeholder make a link of 100, and 10,000 links a
  // text of a million characters.
  std::u16string link(94, u'x');
  link += u"<Name>";
  std::u16string text;
  for (int i = 0; i < 10'000; ++i) text += link;
  const auto parameters = qon::MakeObject<Parameters>();
  for (auto _ : state) {
    // The expansion changes the text it is given, so each pass needs a new copy; a second pass
    // over the same text would find the placeholders replaced. The copying is part of the time.
    std::u16string expanded = text;
    benchmark::DoNotOptimize(bl::ExpandParameters(expanded, u'<', u'>', *parameters));
  }
}
BENCHMARK(ExpandPlaceholders)->Unit(benchmark::kMillisecond);

}  // namespace
