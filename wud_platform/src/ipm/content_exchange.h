// What the product and the content server tell each other. The names of the fields and their order
// are the document that travels.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"

namespace bl::ipm {

struct ApplicationVersion {
  static constexpr qon::SerialId serid = 0x827757A5;
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  std::uint32_t build = 0;
  std::uint32_t compilation = 0;
  friend bool operator==(const ApplicationVersion&, const ApplicationVersion&) = default;
  QON_FIELDS(ApplicationVersion, major, minor, build, compilation)
};

struct ApplicationInfo {
  static constexpr qon::SerialId serid = 0x07F25F56;
  std::uint32_t id = 0;
  ApplicationVersion version;
  friend bool operator==(const ApplicationInfo&, const ApplicationInfo&) = default;
  QON_FIELDS(ApplicationInfo, id, version)
};

struct Request {
  static constexpr qon::SerialId serid = 0xBB301ADC;
  ApplicationInfo applicationInfo;
  std::uint32_t wodkId = 0;
  std::string machineId;
  std::string rebrandingCode;
  std::string morvathId;
  std::string localization;
  std::uint32_t qpxStatus = 0;
  std::uint32_t osPlatform = 0;
  ApplicationVersion osVersion;
  std::uint32_t osBits = 0;
  std::uint32_t morvathFan = 0;
  std::uint32_t protocolVersion = 1;
  friend bool operator==(const Request&, const Request&) = default;
  QON_FIELDS(Request, applicationInfo, wodkId, machineId, rebrandingCode, morvathId, localization,
             qpxStatus, osPlatform, osVersion, osBits, morvathFan, protocolVersion)
};

struct ContentReference {
  static constexpr qon::SerialId serid = 0x4CE61850;
  std::string id;
  std::string url;
  QON_FIELDS(ContentReference, id, url)
};

// Also the index of a folder of content.
struct Response {
  static constexpr qon::SerialId serid = 0xD12EBC44;
  std::vector<ContentReference> content;
  std::uint32_t secondsTillNextRequest = 0;
  bool askLater = false;
  QON_FIELDS(Response, content, secondsTillNextRequest, askLater)
};

}  // namespace bl::ipm
