// Feeds any bytes to the reader of settings files.
//
// Watches: settings_file.cpp registry_key.cpp
// Longest: 20000
#include <cstdlib>

#include "platform/tessel/registry.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  const std::string file = std::string("ZTsw\1", 5).append(data, size);
  tessel::RegistryKey top;
  if (tessel::ReadSettingsFile(file, top) < 0) {
    if (!top.keys.empty() || !top.values.empty()) std::abort();
    return 0;
  }
  // What was read can be written, and is the same then.
  const std::string written = tessel::WriteSettingsFile(top);
  tessel::RegistryKey again;
  if (tessel::ReadSettingsFile(written, again) < 0) std::abort();
  if (tessel::WriteSettingsFile(again) != written) std::abort();
  return 0;
}
