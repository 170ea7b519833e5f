// What a user waits for after a crash: 20,000 files of which those are chosen that explain 500
// crashes, and 2 GiB of dumps that are packed, beside what the zip library takes for them alone.
#include <benchmark/benchmark.h>
#include <minizip/zip.h>
#include <sys/resource.h>

#include <fstream>

#include "platform/testing/host.h"
#include "platform/windows/file.h"
#include "wud_platform/src/bl_lib/logic/error_report/report_collection.h"
#include "wud_platform/src/bl_lib/logic/error_report/report_packer.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

// Times the two slow steps of an error report: choosing files from a crowded trace folder, and
// packing eight large dumps. Each benchmark fills a machine of its own before the loop. The packer
// and the bare minizip loop get dumps from the same helper and report through the same function,
// so their throughput can be compared directly.
constexpr int kFiles = 20'000, kFilesPerCrash = 40;
constexpr int kDumps = 8;
// The shift is done in int, where 256 MiB fits; 2048 << 20 would not. Eight dumps make 2 GiB.
constexpr std::uint64_t kDumpSize = 256 << 20;

void CollectAfterManyCrashes(benchmark::State& state) {
  CrashedMachine machine;
  fake::Host host;
  host.tracer->SetLevel(300);
  const std::string folder = windows::NativePath(machine.folders.traceFolder) + "/";
  for (int i = 0; i < kFiles; ++i) {
    constexpr const char* kComponents[] = {"SVC", "GUI", "UPD", "ENG", "WMI"};
    // File 40 ends in "_4.SVC40.dmp" and file 41 in "_4.GUI41.log". Every fortieth is a dump,
    // which makes 500, and as 40 is a multiple of 5 all of them belong to SVC.
    const std::string name = "QIV.21.3.10.394_03.07_09.05_" + std::to_string(i / 10) + "." +
                             kComponents[i % 5] + std::to_string(i) +
                             (i % kFilesPerCrash == 0 ? ".dmp" : ".log");
    // Names that are there already are found at once.
    std::ofstream file(folder + name);
    // Each file is one unit of time later than the one before, so no two share a time.
    machine.Write(machine.Trace(qon::FromUtf8(name)), CrashedMachine::kNow + i);
  }
  ReportFileScanner scanner(host.Locator(), host.tracer.Get());
  std::size_t collected = 0;
  for (auto _ : state) {
    collected = CollectNewReportFiles(scanner, machine.folders, 0, true, host.tracer.Get()).size();
  }
  // Shows how many of the 20,000 files the last pass chose, so a change in the choice is not
  // mistaken for a change in speed.
  state.counters["collected"] = static_cast<double>(collected);
}
BENCHMARK(CollectAfterManyCrashes)->Unit(benchmark::kMillisecond);

// They take no room on the disk. As nothing packs faster, whatever is added to packing shows.
std::vector<std::u16string> WriteDumps(CrashedMachine& machine) {
  std::vector<std::u16string> paths;
  for (int i = 0; i < kDumps; ++i) {
    paths.push_back(machine.Trace(qon::FromUtf8(std::to_string(i)) + u".dmp"));
    machine.Write(paths.back(), CrashedMachine::kNow, kDumpSize);
  }
  return paths;
}

void ShowCosts(benchmark::State& state) {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  // Linux gives ru_maxrss in KiB. It is the peak of the whole process and never falls, so a
  // benchmark that runs later shows at least the peak of those before it; for a fair comparison
  // run each alone.
  state.counters["peak_MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
  state.SetBytesProcessed(state.iterations() * kDumps * kDumpSize);
}

void PackDumps(benchmark::State& state) {
  CrashedMachine machine;
  fake::Host host;
  SendSettings settings;
  for (const std::u16string& path : WriteDumps(machine)) {
    settings.files.push_back({.path = path, .size = kDumpSize});
  }
  // Both callbacks return at once, so they add next to nothing to the packing.
  ReportPacker packer(
      host.Locator(), settings, [] { return false; }, [](SendingStage, std::uint64_t) {});
  for (auto _ : state) benchmark::DoNotOptimize(packer.Pack());
  ShowCosts(state);
}
// A single pass reads 2 GiB, so the library is kept from repeating it to fill its usual minimum
// time.
BENCHMARK(PackDumps)->Unit(benchmark::kSecond)->Iterations(1);

void PackDumpsWithMinizip(benchmark::State& state) {
  CrashedMachine machine;
  const std::vector<std::u16string> paths = WriteDumps(machine);
  std::vector<char> buffer(256 << 10);
  for (auto _ : state) {
    const zipFile archive =
        zipOpen64((machine.drives.Native() + "/bare.zip").c_str(), APPEND_STATUS_CREATE);
    for (const std::u16string& path : paths) {
      const int file = open(windows::NativePath(path).c_str(), O_RDONLY);
      // The final 0 leaves out the Zip64 extension for the entry, which is enough as a dump of 256
      // MiB is far below the 4 GiB limit.
      zipOpenNewFileInZip64(archive, "dump", nullptr, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED,
                            Z_DEFAULT_COMPRESSION, 0);
      // Ends at 0, the end of the file, and at -1, an error. A read gives at most 262,144 bytes,
      // so the cast below loses nothing.
      for (ssize_t size; (size = read(file, buffer.data(), buffer.size())) > 0;) {
        zipWriteInFileInZip(archive, buffer.data(), static_cast<unsigned>(size));
      }
      // Flushes the compressor and settles the entry's checksum and sizes, so it has to come
      // before the next entry is opened.
      zipCloseFileInZip(archive);
      close(file);
    }
    // Writes the central directory, which is part of making an archive and so is timed.
    zipClose(archive, nullptr);
  }
  ShowCosts(state);
}
BENCHMARK(PackDumpsWithMinizip)->Unit(benchmark::kSecond)->Iterations(1);

}  // namespace
}  // namespace bl
