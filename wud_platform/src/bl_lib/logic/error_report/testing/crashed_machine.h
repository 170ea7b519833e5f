// What the tests and benchmarks of error reports have in common: a machine on which dumps and
// traces lie about, and the product's library that can tell whose a dump is.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <string>

#include "platform/product/product_info.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/file.h"
#include "platform/windows/path.h"
#include "platform/windows/registry.h"
#include "qon/datetime.h"
#include "wud_platform/src/bl_lib/logic/error_report/report_files.h"

namespace bl {

struct CrashedMachine {
  // 2015-03-07 09:05:02 UTC
  static constexpr qon::FileTime kNow = 130701927020000000;
  static constexpr qon::FileTime kMinute = qon::in_file_time::kMinute;

  CrashedMachine() {
    drives.MakeFolder(folders.traceFolder);
    drives.MakeFolder(folders.minidumpFolder);
    // Windows' dumps with this in their names have nothing of the product in them.
    const auto isOfProduct = [](const char16_t* path) {
      return std::u16string_view(path).find(u"foreign") == std::u16string_view::npos;
    };
    machine->libraries[u"DumpWriter.dll"]["IsMorvathDump"] = reinterpret_cast<void*>(+isOfProduct);
    SetProduct(u"TraceRoot", folders.traceFolder);
    SetProduct(u"ProductVersion", u"21.3.10.394");
  }

  void SetProduct(const std::u16string& name, const std::u16string& value) const {
    windows::RegistryKey key;
    key.Create(windows::HKEY_LOCAL_MACHINE,
               product::ProductVersionRecord().registryRoot + u"\\environment");
    key.SetValue(name, windows::RegistryValue::Text(value));
  }

  // Created and written at a time. The file takes no room on the disk beyond its content.
  void Write(const std::u16string& path, qon::FileTime time, std::uint64_t size = 4096,
             std::string_view content = {}) {
    drives.Write(path, content);
    std::filesystem::resize_file(windows::NativePath(path), size);
    SetTime(path, time);
  }
  void WriteText(const std::u16string& path, qon::FileTime time, std::string_view content) {
    Write(path, time, content.size(), content);
  }
  void SetTime(const std::u16string& path, qon::FileTime time) const {
    const std::uint64_t sinceUnixEpoch = time - 116444736000000000;
    const timespec stamp{static_cast<time_t>(sinceUnixEpoch / 10'000'000),
                         static_cast<long>(sinceUnixEpoch % 10'000'000 * 100)};
    const timespec both[] = {stamp, stamp};
    utimensat(AT_FDCWD, windows::NativePath(path).c_str(), both, AT_SYMLINK_NOFOLLOW);
  }
  std::u16string Trace(std::u16string_view name) const {
    return folders.traceFolder + u"\\" + std::u16string(name);
  }

  static bool IsThere(const std::u16string& path) {
    return windows::GetFileAttributes(path) != windows::INVALID_FILE_ATTRIBUTES;
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  const ReportFolders folders{u"C:\\Traces", u"C:\\Windows\\Minidump", u"C:\\Windows\\MEMORY.DMP"};
};

// Describes the machine in two words.
struct InfoSaver final : qon::Object<ISystemInfoSaver> {
  result_t SaveSystemInfo(const std::u16string& path, std::uint32_t kind,
                          const std::function<bool()>& needToStop) override {
    if (needToStop()) return qon::eCancelled;
    if (result == qon::sOk) {
      windows::WriteFileAtomically(path, "machine " + std::to_string(kind));
    }
    return result;
  }
  result_t result = qon::sOk;
};

// The names of files without their folders.
inline std::vector<std::string> NamesOf(const ReportFiles& files) {
  std::vector<std::string> names;
  for (const ReportFileRecord& file : files) {
    names.push_back(qon::ToUtf8(file.path.substr(file.path.rfind(u'\\') + 1)));
  }
  return names;
}

// What `unzip` writes of some files in an archive, or of all; it must have nothing to complain of.
inline std::string Unzip(const std::string& options, const std::u16string& archive,
                         const std::string& files = {}) {
  const std::string command =
      "unzip " + options + " '" + windows::NativePath(archive) + "' " + files + " 2>&1";
  FILE* const output = popen(command.c_str(), "r");
  std::string text;
  for (int c; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
  if (pclose(output) != 0) throw std::runtime_error(text);
  return text;
}

}  // namespace bl
