// Looks for the version in anything that may pass for a program.
//
// Watches: version_info.cpp
// Longest: 20000
#include "platform/windows/version_info.h"

#include "platform/testing/drive_root.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  static fake::DriveRoot drives;
  drives.Write(u"C:\\program.exe", {data, size});
  windows::FixedFileInfo info;
  windows::GetFileVersionInfo(u"C:\\program.exe", info);
  return 0;
}
