/*
 * Turns one ThreatStatisticsInfo into the record for a kind of detection. The helpers build on
 * each other: FillObjectOfApplication calls FillObject, which calls FillVerdict. Each FillRecord
 * enters this chain at the depth its record has fields for, then adds what is its own.
 */
#include "threat_statistics_info.h"

#include "host_addresses.h"
#include "platform/tessel/records/detections.h"
#include "qon/datetime.h"
#include "qon/utf.h"

QON_RECORD(bl::ThreatStatisticsInfo)

namespace bl {
namespace {

constexpr std::uint32_t kFlaggedStatus = 6;

template <class Record>
void FillVerdict(const ThreatStatisticsInfo& threat, Record& record) {
  record.flags = threat.statusCode == kFlaggedStatus;
  record.verdict = qon::ToUtf8(threat.verdictName);
  record.verdict_info = {
      .base_rec_id = threat.baseRecordId,
      .base_rec_revision = threat.baseRecordRevision,
      .base_rec_type = threat.baseRecordType,
      .last_base_update_time = {qon::datetime::RebaseTime({threat.lastBaseUpdateTime})}};
}

template <class Record>
void FillObject(const ThreatStatisticsInfo& threat, Record& record) {
  constexpr std::uint32_t kProgram = 1;
  FillVerdict(threat, record);
  record.object_md5 = threat.objectMd5;
  record.object_sha2 = threat.objectSha256;
  record.object_size = threat.objectSize;
  // Only records that have an object_type get these two fields. The type is cut to 8 bits but
  // compared in full: 0x101 gives object_type 1 and object_is_pe false.
  if constexpr (requires { record.object_type; }) {
    record.object_type = static_cast<std::uint8_t>(threat.fileType);
    record.object_is_pe = threat.fileType == kProgram;
  }
}

template <class Record>
void FillObjectOfApplication(const ThreatStatisticsInfo& threat, Record& record) {
  FillObject(threat, record);
  record.app_file_md5 = threat.applicationMd5;
  record.app_file_size = threat.applicationSize;
  record.app_file_name = threat.applicationFileName;
  record.file_type_ex = threat.ioFormatId;
}

// Some addresses have others behind them: "http://host//path" or "http://proxy//http://host".
std::u16string CutUrl(const std::u16string& url) {
  constexpr std::u16string_view kAfterScheme = u"://";
  const std::size_t scheme = url.find(kAfterScheme);
  const bool hasScheme =
      scheme != url.npos && scheme != 0 && scheme + kAfterScheme.size() < url.size();
  return url.substr(0, url.find(u"//", hasScheme ? scheme + kAfterScheme.size() : 0));
}

}  // namespace

qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqMavDetectInfo& record) {
  FillObjectOfApplication(threat, record);
  return qon::sOk;
}

qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqWavDetectInfo& record) {
  FillObjectOfApplication(threat, record);
  record.url = CutUrl(threat.objectName);
  record.referer = threat.referer;
  record.mime_file_name = threat.mimeFileName;
  // The v4 and v6 parts are both copied without a look at the version; text that is no address
  // leaves host_ip at 0.
  const auto host = tessel::TesselIpAddress::Parse(threat.hostAddress);
  record.host_ip = host.v4;
  record.host_ipv6 = host.v6;
  if (threat.safeStreamHash) record.safestream_hash = *threat.safeStreamHash;
  return qon::sOk;
}

qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqScDetectInfo& record) {
  FillObjectOfApplication(threat, record);
  // Unlike in the record above, the address is kept whole. The host is derived from it and not
  // from hostAddress, and the host fields stay untouched if that yields nothing.
  record.url = threat.objectName;
  record.referer = threat.referer;
  // Only the low 16 bits are kept, so 0x10001 becomes 1.
  record.object_index = static_cast<std::uint16_t>(threat.objectIndex);
  if (const auto host = GetAddressesByUrl(threat.objectName)) {
    record.host_ip = host->v4;
    record.host_ipv6 = host->v6;
  }
  return qon::sOk;
}

qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqPdmDetectInfo& record) {
  FillObject(threat, record);
  return qon::sOk;
}

// The receivers take no attackers with addresses of version 6.
qon::result_t FillRecord(const ThreatStatisticsInfo& threat, nyq::NyqIdsEventInfo& record) {
  const auto attacker = tessel::TesselIpAddress::Parse(qon::ToUtf8(threat.objectName));
  // Checked before the first write, so that a refused record stays as it came in.
  if (attacker.version == 6) return qon::eNotSupported;
  FillVerdict(threat, record);
  record.remote_ip = attacker.v4;
  record.proto = threat.protocol;
  record.local_port = threat.localPort;
  return qon::sOk;
}

}  // namespace bl
