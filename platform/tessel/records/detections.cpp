/*
 * Converts IP addresses between text and TesselIpAddress, and applies QON_RECORD to the detection
 * records. Parse tries version 4 first and version 6 only if that fails; ToText chooses the
 * formatter by the stored version. Version 4 is kept as a number in host order, version 6 as bytes
 * in network order.
 */
#include "platform/tessel/records/detections.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <optional>
#include <utility>

QON_RECORD(tessel::TesselObjectInfo)
QON_RECORD(tessel::cDetectObjectInfo)
QON_RECORD(tessel::cDetectObjectInfoEx)
QON_RECORD(tessel::cInfectedObjectInfo)
QON_RECORD(tessel::TesselIpAddress)
QON_RECORD(tessel::cNetworkAttackInfo)
QON_RECORD(tessel::cMalwareUrlEvent)
QON_RECORD(tessel::cPhishingUrlEvent)
QON_RECORD(tessel::cAPhishExPhishingDetect)
QON_RECORD(tessel::cFirewallPacketInfo)
QON_RECORD(tessel::cFirewallPacketInfoEx)
QON_RECORD(tessel::cAntiBannerUrl)
QON_RECORD(tessel::cAntiSpamMessage)
QON_RECORD(tessel::cNetworkGuardEvent)
QON_RECORD(tessel::cProtectionNotify)

namespace tessel {
namespace {

// The whole text must be digits of the base: from_chars skips no spaces and takes no "0x", so
// callers cut the prefix off. Empty text, a leftover character or an overflow gives nothing.
std::optional<std::uint32_t> ParseNumber(std::string_view text, int base, std::uint32_t maximum) {
  std::uint32_t number = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number, base);
  if (error != std::errc() || stop != end || number > maximum) return std::nullopt;
  return number;
}

std::optional<std::uint32_t> ParseDecimalPart(std::string_view text) {
  return text.size() <= 3 ? ParseNumber(text, 10, 0xFF) : std::nullopt;
}
// "0300", "0xC0" and "192" all give 192. A leading 0 means octal, so "08" is refused, while a lone
// "0" is still zero.
std::optional<std::uint32_t> ParseAnyPart(std::string_view text) {
  if (text.starts_with("0x") || text.starts_with("0X")) {
    return ParseNumber(text.substr(2), 16, 0xFF);
  }
  return ParseNumber(text, text.starts_with('0') ? 8 : 10, 0xFF);
}

// The first of the four parts is the most significant byte.
template <class ParsePart>
std::optional<std::uint32_t> ParseParts(std::string_view text, ParsePart parsePart) {
  std::uint32_t address = 0;
  for (int i = 0; i < 4; ++i) {
    const std::size_t dot = text.find('.');
    // A dot must follow each of the first three parts and must not follow the fourth, so both
    // "1.2.3" and "1.2.3.4.5" fail.
    if ((dot == text.npos) != (i == 3)) return std::nullopt;
    const std::optional<std::uint32_t> part = parsePart(text.substr(0, dot));
    if (!part) return std::nullopt;
    address = address << 8 | *part;
    text.remove_prefix(dot == text.npos ? text.size() : dot + 1);
  }
  return address;
}

std::optional<std::uint32_t> ParseVersion4(std::string_view text) {
  constexpr std::uint32_t kAny = 0xFFFFFFFF;
  if (text.find('.') != text.npos) return ParseParts(text, &ParseAnyPart);
  if (text.starts_with("0x") || text.starts_with("0X")) {
    return ParseNumber(text.substr(2), 16, kAny);
  }
  return ParseNumber(text, text.starts_with('0') ? 8 : 10, kAny);
}

bool ParseVersion6(std::string_view text, TesselIpAddress& address) {
  constexpr std::size_t kLongestZone = 15;
  if (const std::size_t percent = text.find('%'); percent != text.npos) {
    address.zone = text.substr(percent + 1);
    if (address.zone.empty() || address.zone.size() > kLongestZone) return false;
    text = text.substr(0, percent);
  }
  std::string groups(text);
  // The system's function is strict about zeros in front of the decimal numbers.
  const std::size_t tail = groups.rfind(':') + 1;
  if (groups.find('.', tail) != groups.npos) {
    const auto last = ParseParts(std::string_view(groups).substr(tail), &ParseDecimalPart);
    if (!last) return false;
    // Room for the longest result, "ffff:ffff", and its terminator.
    char hex[10];
    std::snprintf(hex, sizeof hex, "%x:%x", *last >> 16, *last & 0xFFFF);
    groups.replace(tail, groups.npos, hex);
  }
  return inet_pton(AF_INET6, groups.c_str(), address.v6.data()) == 1;
}

std::string FormatVersion4(std::uint32_t address) {
  char text[INET_ADDRSTRLEN] = "";
  address = htonl(address);
  inet_ntop(AF_INET, &address, text, sizeof text);
  return text;
}

std::string FormatVersion6(std::array<std::uint8_t, 16> address) {
  // Of the addresses that end with one of version 4, the system does not know those of ISATAP.
  constexpr std::array<std::uint8_t, 4> kIsatap{0, 0, 0x5E, 0xFE};
  // Bytes 8 to 11 mark the form. The last four are then set to 0xFF in this by-value copy, so that
  // inet_ntop surely ends with the nine characters "ffff:ffff"; zeros could be shortened to an
  // unknown length. For example, fe80::5efe:c0a8:1 is first printed as fe80::5efe:ffff:ffff and
  // ends up as fe80::5efe:192.168.0.1.
  const bool isIsatap = std::equal(kIsatap.begin(), kIsatap.end(), address.begin() + 8);
  std::uint32_t last = 0;
  if (isIsatap) {
    for (std::size_t i = 12; i < 16; ++i) {
      last = last << 8 | std::exchange(address[i], std::uint8_t{0xFF});
    }
  }
  char buffer[INET6_ADDRSTRLEN] = "";
  inet_ntop(AF_INET6, address.data(), buffer, sizeof buffer);
  std::string text = buffer;
  if (isIsatap) {
    text.replace(text.size() - std::strlen("ffff:ffff"), text.npos, FormatVersion4(last));
  }
  return text;
}

}  // namespace

std::string TesselIpAddress::ToText() const {
  if (version == 4) return FormatVersion4(v4);
  if (version != 6) return {};
  const std::string text = FormatVersion6(v6);
  return zone.empty() ? text : text + '%' + zone;
}

TesselIpAddress TesselIpAddress::Parse(std::string_view text) {
  TesselIpAddress address;
  if (const auto v4 = ParseVersion4(text)) {
    address.version = 4;
    address.v4 = *v4;
  } else if (ParseVersion6(text, address)) {
    address.version = 6;
  } else {
    // A fresh object, because ParseVersion6 may already have filled in the zone before it failed.
    return {};
  }
  return address;
}

}  // namespace tessel
