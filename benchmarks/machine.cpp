// What the stand-ins for Windows add to the machine's own calls.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/testing/drive_root.h"
#include "platform/windows/file.h"
#include "platform/windows/path.h"
#include "platform/windows/registry.h"

namespace {

constexpr char16_t kFile[] = u"C:\\Program Files\\Maker\\Product\\settings.xml";

void NativeStat(benchmark::State& state) {
  fake::DriveRoot drives;
  drives.Write(kFile, "x");
  // Translated once, outside the loop, so that lstat is timed without the conversion;
  // GetFileAttributes is handed the Windows path each time.
  const std::string native = windows::NativePath(kFile);
  struct stat status;
  for (auto _ : state) benchmark::DoNotOptimize(lstat(native.c_str(), &status));
}
BENCHMARK(NativeStat);

void GetFileAttributes(benchmark::State& state) {
  fake::DriveRoot drives;
  drives.Write(kFile, "x");
  for (auto _ : state) benchmark::DoNotOptimize(windows::GetFileAttributes(kFile));
}
BENCHMARK(GetFileAttributes);

void AppendToFile(benchmark::State& state) {
  fake::DriveRoot drives;
  const int file = open((drives.Native() + "/log").c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600);
  const std::string record(100, 'x');
  for (auto _ : state) benchmark::DoNotOptimize(write(file, record.data(), record.size()));
  close(file);
}
BENCHMARK(AppendToFile);

windows::RegistryKey MakeKey() {
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE, u"Software\\Maker\\Product\\data");
  return key;
}

void SetRegistryValue(benchmark::State& state) {
  fake::DriveRoot drives;
  windows::RegistryKey key = MakeKey();
  std::uint32_t number = 0;
  // Counting up gives each call a number other than the one stored before.
  for (auto _ : state) key.SetValue(u"LastStart", windows::RegistryValue::Dword(++number));
}
BENCHMARK(SetRegistryValue);

void GetRegistryValue(benchmark::State& state) {
  fake::DriveRoot drives;
  windows::RegistryKey key = MakeKey();
  // The value has to be there first, or the loop would time look-ups that fail.
  key.SetValue(u"LastStart", windows::RegistryValue::Dword(1));
  windows::RegistryValue value;
  for (auto _ : state) key.GetValue(u"LastStart", value);
}
BENCHMARK(GetRegistryValue);

}  // namespace
