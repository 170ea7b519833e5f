// What is known of a detection or a network attack, from which the record for its kind of task is
// made.
#pragma once

#include <optional>

#include "statistics_records.h"

namespace bl {

struct ThreatStatisticsInfo {
  static constexpr qon::SerialId serid = 0x94890F00;

  // Times are those of the older framework: the value of a qon::DateTime.
  std::uint64_t detectTime = 0;
  std::u16string verdictName;
  std::uint32_t objectKind = 0;    // MalwareTypeEnum of the reports
  std::uint32_t detectStatus = 0;  // of a network attack: its id
  std::uint32_t statusCode = 0;
  std::uint32_t verdictStatus = 0;
  std::uint64_t baseRecordId = 0;
  std::uint32_t baseRecordRevision = 0;
  std::uint32_t baseRecordType = 0;
  std::uint64_t lastBaseUpdateTime = 0;

  std::u16string objectName;  // of a network attack: the attacker's address
  std::u16string codedPath;
  std::uint32_t pathKind = 0;
  std::u16string mimeFileName;
  std::u16string referer;
  std::string hostAddress;
  std::uint32_t objectIndex = 0;
  std::uint32_t fileType = 0;  // 1 for a program
  std::uint64_t objectSize = 0;
  nyq::Md5 objectMd5{};
  nyq::Sha256 objectSha256{};
  std::uint32_t ioFormatId = 0;
  std::int32_t actionId = -1;
  std::uint8_t protocol = 0;
  std::uint16_t localPort = 0;
  std::optional<std::array<std::uint8_t, 8>> safeStreamHash;

  std::u16string applicationFileName;
  std::uint64_t applicationSize = 0;
  nyq::Md5 applicationMd5{};

  QON_FIELDS(ThreatStatisticsInfo, detectTime, verdictName, objectKind, detectStatus, statusCode,
             verdictStatus, baseRecordId, baseRecordRevision, baseRecordType, lastBaseUpdateTime,
             objectName, codedPath, pathKind, mimeFileName, referer, hostAddress, objectIndex,
             fileType, objectSize, objectMd5, objectSha256, ioFormatId, actionId, protocol,
             localPort, safeStreamHash, applicationFileName, applicationSize, applicationMd5)
};

// These fill the fields of a new record that are its own, all but the header. "Not supported"
// leaves a record with nothing but its version.
qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqMavDetectInfo& record);
qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqWavDetectInfo& record);
qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqScDetectInfo& record);
qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqPdmDetectInfo& record);
qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqIdsEventInfo& record);

}  // namespace bl
