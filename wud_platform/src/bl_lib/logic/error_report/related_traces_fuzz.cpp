// Reads any name of a file for whose it is, as the pattern does that all components follow.
//
// Watches: related_traces.cpp
// Longest: 100
#include "related_traces.h"

#include <cstdlib>
#include <regex>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::regex kPattern(
      "^[^.]+\\.[0-9]+\\.[0-9]+\\.[0-9]+\\.[0-9]+[^_]*_[0-9]+\\.[0-9]+_[0-9]+\\.[0-9]+_"
      "([0-9]+)\\.(.{3})");
  // So few characters that names which fit are found soon.
  std::string path;
  for (std::size_t i = 0; i < size; ++i) path += "...__0149aG\\"[data[i] % 12];
  std::smatch match;
  const bool fits = std::regex_search(path, match, kPattern) &&
                    std::strtoull(match[1].str().c_str(), nullptr, 10) <= 0xFFFFFFFF;
  const auto origin = bl::GetReportFileOrigin(std::u16string(path.begin(), path.end()));
  if (origin.has_value() != fits) std::abort();
  if (fits && origin->processId != std::strtoull(match[1].str().c_str(), nullptr, 10)) std::abort();
  return 0;
}
