// A hosts file of 200,000 lines against 60 protected names: checked, beside reading it line by
// line, and cured, beside copying it. And a tree of 200,000 files with links that lead round,
// walked for the warm-up beside a walk of the standard library that follows none.
#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>

#include "platform/product/module_info.h"
#include "platform/testing/drive_root.h"
#include "platform/windows/file.h"
#include "platform/windows/path.h"
#include "wud_platform/src/bl_lib/logic/hosts_file/host_file_controller.h"
#include "wud_platform/src/bl_lib/logic/warm_up/folder_warmup.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace {

using namespace bl;

constexpr const char16_t* kHosts = u"C:\\Windows\\system32\\drivers\\etc\\hosts";

struct Machine {
  Machine() {
    core.tracer->SetLevel(300);
    core.environment->Set(u"SystemRoot", u"C:\\Windows");
    core.environment->Set(u"DataFolder", u"C:\\data");
    std::string sites = "<UpdaterSettingsSection><sites_list>";
    for (int i = 0; i < 60; ++i) {
      sites += "<site url='http://dnl-" + std::to_string(i) + ".geo.example.test/'/>";
    }
    drives.Write(u"C:\\data\\updcfg.xml", sites + "</sites_list></UpdaterSettingsSection>");
    std::string hosts;
    for (int i = 0; i < 200'000; ++i) {
      hosts += "0.0.0.0 ads" + std::to_string(i) + ".tracker-" + std::to_string(i % 977) + ".com\n";
    }
    drives.Write(kHosts, hosts);
  }

  // Declared before the core, so the drive is still there while the core is destroyed.
  fake::DriveRoot drives;
  TestCore core;
};

void ReadHosts(benchmark::State& state) {
  const Machine machine;
  for (auto _ : state) {
    std::ifstream file(windows::NativePath(kHosts));
    std::size_t lines = 0;
    // The same string takes each line in turn, so its memory is reused and the reading itself
    // dominates.
    for (std::string line; std::getline(file, line);) ++lines;
    benchmark::DoNotOptimize(lines);
  }
}

void CheckHosts(benchmark::State& state) {
  const Machine machine;
  const auto controller = MakeLogic<HostFileController>(machine.core.Environment());
  std::vector<std::u16string> lines;
  for (auto _ : state) controller->CheckHostsFile(lines);
}

// What any cure costs that survives a crash.
void CopyHosts(benchmark::State& state) {
  const Machine machine;
  // The star needs a read that succeeded, which holds as Machine has written the file.
  for (auto _ : state) windows::WriteFileAtomically(u"C:\\copy", *windows::ReadWholeFile(kHosts));
}

void CureHosts(benchmark::State& state) {
  const Machine machine;
  const auto controller = MakeLogic<HostFileController>(machine.core.Environment());
  // The machine is made once, so each pass after the first finds the file as the last cure left
  // it.
  for (auto _ : state) controller->CureHostsFile();
}

struct Tree {
  Tree() {
    core.tracer->SetLevel(300);
    std::u16string folder = u"C:\\tree";
    for (int depth = 0; depth < 12; ++depth) {
      folder += u"\\deeper";
      drives.MakeFolder(folder);
      // Every level links back to the top, so a walk that follows links without noting where it
      // has been would go round.
      drives.Link(folder + u"\\round", u"C:\\tree");
      const std::filesystem::path native = windows::NativePath(folder);
      // 12 folders with 16,667 files each make 200,004.
      for (int i = 0; i < 16'667; ++i) std::ofstream(native / std::to_string(i));
    }
  }

  fake::DriveRoot drives;
  TestCore core;
};

void WalkTree(benchmark::State& state) {
  const Tree tree;
  for (auto _ : state) {
    // By default this iterator counts a link to a folder but does not enter it. Its copies share
    // one position, so a walk uses it up and each pass needs a new one.
    const std::filesystem::recursive_directory_iterator walk(windows::NativePath(u"C:\\tree"));
    benchmark::DoNotOptimize(std::distance(begin(walk), end(walk)));
  }
}

// Whoever is asked about a file knows nothing.
struct NoInfo final : qon::Object<product::IModuleInfoProvider> {};

void WarmUpTree(benchmark::State& state) {
  Tree tree;
  // Registered before the processor is made, so the provider is there as soon as the processor
  // looks for it.
  tree.core.Register<product::IModuleInfoProvider>(qon::MakeObject<NoInfo>());
  app_ctrl::integrity_control::FolderWarmupProcessor processor(tree.core.Locator());
  for (auto _ : state) processor.ProcessFolder(u"C:\\tree");
}

// Benchmarks run in the order of registration, so each plain variant is reported just above the
// one it is the measure for.
BENCHMARK(ReadHosts)->Unit(benchmark::kMillisecond);
BENCHMARK(CheckHosts)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyHosts)->Unit(benchmark::kMillisecond);
BENCHMARK(CureHosts)->Unit(benchmark::kMillisecond);
BENCHMARK(WalkTree)->Unit(benchmark::kMillisecond);
BENCHMARK(WarmUpTree)->Unit(benchmark::kMillisecond);

}  // namespace
