#include "qon/ip_address.h"

#include <algorithm>
#include <cstdio>

namespace qon {
namespace {

using Groups = std::array<std::uint16_t, 8>;

// Compatible, mapped, translated and ISATAP addresses end with a version-4 address.
bool EndsWithIPv4(const Groups& groups) {
  if (groups[5] == 0x5EFE) return true;
  if (std::any_of(groups.begin(), groups.begin() + 4, [](auto group) { return group != 0; })) {
    return false;
  }
  const bool isCompatible = groups[4] == 0 && groups[5] == 0 && groups[6] != 0;
  const bool isMapped = groups[4] == 0 && groups[5] == 0xFFFF;
  const bool isTranslated = groups[4] == 0xFFFF && groups[5] == 0;
  return isCompatible || isMapped || isTranslated;
}

std::string ToHex(std::uint16_t group) {
  char text[5];
  std::snprintf(text, sizeof text, "%x", group);
  return text;
}

std::string FormatGroups(const Groups& groups) {
  const bool hasIPv4 = EndsWithIPv4(groups);
  std::string text;
  int zeros = 0;  // of the present run; negative once a run was shortened
  const auto closeRun = [&] {
    if (zeros < 2) return;
    text += ':';
    zeros = -1;
  };
  for (std::size_t i = 0; i < groups.size(); ++i) {
    const bool isAtStart = text.empty();
    if ((!isAtStart || zeros >= 2) && (isAtStart || text.back() != ':')) text += ':';
    if (i == 6 && hasIPv4) {
      closeRun();
      text += FormatIPv4(std::uint32_t{groups[6]} << 16 | groups[7]);
      return text;
    }
    if (groups[i] != 0) {
      if (zeros == 1) {
        text += "0:";
        zeros = 0;
      }
      closeRun();
      text += ToHex(groups[i]);
    } else if (zeros < 0) {
      text += '0';
    } else {
      ++zeros;
    }
  }
  if (zeros > 0) text += zeros >= 2 ? ':' : '0';
  return text;
}

}  // namespace

std::string FormatIPv4(std::uint32_t address, std::uint16_t port) {
  std::string text;
  for (int shift = 24; shift >= 0; shift -= 8) {
    text += std::to_string(address >> shift & 0xFF);
    if (shift > 0) text += '.';
  }
  return port == 0 ? text : text + ':' + std::to_string(port);
}

std::string FormatIPv6(const std::array<std::uint8_t, 16>& address, std::uint32_t zoneId,
                       std::uint16_t port) {
  Groups groups;
  for (std::size_t i = 0; i < groups.size(); ++i) {
    groups[i] = static_cast<std::uint16_t>(address[2 * i] << 8 | address[2 * i + 1]);
  }
  const bool isZero = std::all_of(groups.begin(), groups.end(), [](auto g) { return g == 0; });
  std::string text = isZero ? "::" : FormatGroups(groups);
  if (zoneId != 0) text += '%' + std::to_string(zoneId);
  return port == 0 ? text : '[' + text + "]:" + std::to_string(port);
}

}  // namespace qon
