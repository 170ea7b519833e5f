// What the product sends to the cloud reputation network. The receivers know the records by their
// ids and the fields by their names and order.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "qon/record.h"

namespace bl::nyq {

using Md5 = std::array<std::uint8_t, 16>;
using Sha256 = std::array<std::uint8_t, 32>;

// What the user says of an address that was judged.
struct UserUrlChange {
  static constexpr qon::SerialId serid = 0xD02EEC5E;
  std::u16string url;
  std::uint32_t editAction = 0;
  std::uint32_t urlAction = 0;
  bool inBases = false;
  QON_FIELDS(UserUrlChange, url, editAction, urlAction, inBases)
};

struct CommonInfo {
  static constexpr qon::SerialId serid = 0xE3FEC83F;
  std::string os_version;
  std::string os_sp;
  qon::Blob machine_id;
  std::string product_localization;
  qon::DateValue date_time;
  QON_FIELDS(CommonInfo, os_version, os_sp, machine_id, product_localization, date_time)
};

struct ErrorInfo {
  static constexpr qon::SerialId serid = 0xF3C1EBE0;
  std::uint32_t error_type = 0;
  std::uint32_t error_system = 0;
  std::uint32_t error_detail = 0;
  std::u16string error_info;
  std::u16string root_index_file_name;
  std::u16string update_date_local;
  std::u16string update_date_server;
  qon::DateValue last_update_time;
  QON_FIELDS(ErrorInfo, error_type, error_system, error_detail, error_info, root_index_file_name,
             update_date_local, update_date_server, last_update_time)
};
struct ProductErrorInfo {
  static constexpr qon::SerialId serid = 0x3F4BC120;
  std::uint16_t version = 4;
  CommonInfo common_info;
  ErrorInfo error_info;
  QON_FIELDS(ProductErrorInfo, version, common_info, error_info)
};

struct DumpInfo {
  static constexpr qon::SerialId serid = 0xC5E04B3F;
  std::uint32_t dump_type = 0;
  std::u16string root_index_file_name;
  std::u16string update_date_local;
  std::u16string fault_process_name;
  std::u16string fault_module_name;
  qon::DateValue last_update_time;
  qon::DateValue dump_create_time;
  QON_FIELDS(DumpInfo, dump_type, root_index_file_name, update_date_local, fault_process_name,
             fault_module_name, last_update_time, dump_create_time)
};
struct ProductDumpInfo {
  static constexpr qon::SerialId serid = 0x43BD1E8B;
  std::uint16_t version = 1;
  CommonInfo common_info;
  DumpInfo dump_info;
  QON_FIELDS(ProductDumpInfo, version, common_info, dump_info)
};

// Detections.

struct verdict_info_t {
  static constexpr qon::SerialId serid = 0x7359C185;
  std::uint64_t base_rec_id = 0;
  std::uint32_t base_rec_revision = 0;
  std::uint32_t base_rec_type = 0;
  qon::DateValue last_base_update_time;
  QON_FIELDS(verdict_info_t, base_rec_id, base_rec_revision, base_rec_type, last_base_update_time)
};

struct CommonHeader {
  static constexpr qon::SerialId serid = 0x26B69AC2;
  std::string os_version;
  std::string os_sp;
  QON_FIELDS(CommonHeader, os_version, os_sp)
};

// What several of the records have in common. Each lists the fields itself, in the order in which
// they are sent.
template <std::uint8_t contentVersion>
struct Detection {
  CommonHeader hdr;
  std::uint8_t version = contentVersion;
  std::uint8_t flags = 0;
  std::string verdict;
  verdict_info_t verdict_info;
};
struct DetectedObject {
  Md5 object_md5{};
  std::uint64_t object_size = 0;
  Sha256 object_sha2{};
};
struct ObjectType {
  std::uint8_t object_type = 0;
  bool object_is_pe = false;
};
struct ObjectPlace {
  std::u16string object_name;
  std::u16string object_base_path;
  std::uint8_t object_path_template = 0;
};
struct WebAddress {
  std::u16string url;
  std::u16string referer;
  std::uint32_t host_ip = 0;
  std::array<std::uint8_t, 16> host_ipv6{};
};
struct ApplicationFile {
  Md5 app_file_md5{};
  std::uint64_t app_file_size = 0;
  std::u16string app_file_name;
};

struct NyqOasDetectInfo : Detection<8>, DetectedObject, ObjectType, ObjectPlace {
  using Extended = NyqOasDetectInfo;
  static constexpr qon::SerialId serid = 0xA774E39A;
  std::uint32_t file_type_ex = 0;
  QON_FIELDS(NyqOasDetectInfo, hdr, version, flags, verdict, verdict_info, object_md5, object_size,
             object_name, object_base_path, object_path_template, object_type, object_is_pe,
             file_type_ex, object_sha2)
};

struct NyqOdsDetectInfo : Detection<7>, DetectedObject, ObjectType, ObjectPlace {
  using Extended = NyqOdsDetectInfo;
  static constexpr qon::SerialId serid = 0x3FD7948A;
  std::uint32_t vulnerability_code = 0;
  std::uint8_t vulnerability_severity = 0;
  std::uint32_t file_type_ex = 0;
  std::uint32_t action_id = 0;
  QON_FIELDS(NyqOdsDetectInfo, hdr, version, flags, verdict, verdict_info, vulnerability_code,
             vulnerability_severity, object_md5, object_size, object_name, object_base_path,
             object_path_template, object_type, object_is_pe, file_type_ex, action_id, object_sha2)
};

struct NyqMavDetectInfo : Detection<7>, DetectedObject, ObjectType, ApplicationFile {
  using Extended = NyqMavDetectInfo;
  static constexpr qon::SerialId serid = 0xB67FFA93;
  std::uint32_t file_type_ex = 0;
  QON_FIELDS(NyqMavDetectInfo, hdr, version, flags, verdict, verdict_info, object_md5, object_size,
             object_type, object_is_pe, app_file_md5, app_file_size, app_file_name, file_type_ex,
             object_sha2)
};

struct NyqWavDetectInfo : Detection<7>, DetectedObject, ObjectType, WebAddress, ApplicationFile {
  using Extended = NyqWavDetectInfo;
  static constexpr qon::SerialId serid = 0x38273A6F;
  std::array<std::uint8_t, 8> safestream_hash{};
  std::u16string mime_file_name;
  std::uint32_t file_type_ex = 0;
  QON_FIELDS(NyqWavDetectInfo, hdr, version, flags, verdict, verdict_info, object_md5, object_size,
             object_type, object_is_pe, url, referer, app_file_md5, app_file_size, app_file_name,
             safestream_hash, mime_file_name, host_ip, host_ipv6, file_type_ex, object_sha2)
};

struct NyqScDetectInfo : Detection<9>, DetectedObject, WebAddress, ApplicationFile {
  static constexpr qon::SerialId serid = 0xA913D145;
  std::uint16_t object_index = 0;
  std::uint32_t file_type_ex = 0;
  std::u16string detected_url;
  QON_FIELDS(NyqScDetectInfo, hdr, version, flags, verdict, verdict_info, object_md5, object_size,
             url, object_index, referer, app_file_md5, app_file_size, app_file_name, file_type_ex,
             host_ip, host_ipv6, object_sha2, detected_url)
};

struct NyqPdmDetectInfo : Detection<6>, DetectedObject, ObjectType {
  using Extended = NyqPdmDetectInfo;
  static constexpr qon::SerialId serid = 0x502008A8;
  QON_FIELDS(NyqPdmDetectInfo, hdr, version, flags, verdict, verdict_info, object_md5, object_size,
             object_type, object_is_pe, object_sha2)
};

struct NyqIdsEventInfo : Detection<6> {
  static constexpr qon::SerialId serid = 0x9062CE1A;
  std::uint8_t proto = 0;
  std::uint16_t local_port = 0;
  std::uint32_t remote_ip = 0;
  QON_FIELDS(NyqIdsEventInfo, hdr, version, verdict, verdict_info, proto, local_port, remote_ip,
             flags)
};

// The others are here for the host, which builds and reads them.

struct NyqRevokedDetectInfo : DetectedObject, ObjectPlace {
  static constexpr qon::SerialId serid = 0x90DBE9B1;
  CommonHeader hdr;
  std::uint8_t version = 1;
  std::string verdict;
  verdict_info_t verdict_info;
  std::uint8_t object_type = 0;
  std::uint32_t file_type_ex = 0;
  std::uint8_t detection_method = 0;
  std::uint8_t fa_type = 0;
  QON_FIELDS(NyqRevokedDetectInfo, hdr, version, verdict, verdict_info, object_md5, object_size,
             object_name, object_base_path, object_path_template, object_type, file_type_ex,
             detection_method, fa_type, object_sha2)
};

struct NyqOasDetectInfoFA : NyqOasDetectInfo {
  using Base = NyqOasDetectInfo;
  static constexpr qon::SerialId serid = 0x548CFD5C;
  QON_FIELDS(NyqOasDetectInfoFA)
};
struct NyqOdsDetectInfoFA : NyqOdsDetectInfo {
  using Base = NyqOdsDetectInfo;
  static constexpr qon::SerialId serid = 0xD02F9331;
  QON_FIELDS(NyqOdsDetectInfoFA)
};
struct NyqMavDetectInfoFA : NyqMavDetectInfo {
  using Base = NyqMavDetectInfo;
  static constexpr qon::SerialId serid = 0xE125FFDE;
  QON_FIELDS(NyqMavDetectInfoFA)
};
struct NyqWavDetectInfoFA : NyqWavDetectInfo {
  using Base = NyqWavDetectInfo;
  static constexpr qon::SerialId serid = 0xC2481D87;
  QON_FIELDS(NyqWavDetectInfoFA)
};
struct NyqPdmDetectInfoFA : NyqPdmDetectInfo {
  using Base = NyqPdmDetectInfo;
  static constexpr qon::SerialId serid = 0x8E246589;
  QON_FIELDS(NyqPdmDetectInfoFA)
};

struct FileInfo {
  static constexpr qon::SerialId serid = 0x224BC44F;
  std::u16string filename;
  std::u16string path;
  std::uint32_t status = 0;
  std::u16string apply_reaction;
  qon::DateValue apply_period;
  std::uint32_t file_type = 0;
  std::u16string fix_name;
  QON_FIELDS(FileInfo, filename, path, status, apply_reaction, apply_period, file_type, fix_name)
};
struct UpdateInfo {
  static constexpr qon::SerialId serid = 0x996CD465;
  std::vector<FileInfo> files;
  std::u16string component;
  qon::DateValue release_date;
  QON_FIELDS(UpdateInfo, files, component, release_date)
};

}  // namespace bl::nyq
