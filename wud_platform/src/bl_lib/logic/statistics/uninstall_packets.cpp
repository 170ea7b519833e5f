/*
 * Builds two kinds of text packet from one uninstall record. The first signs the record's JSON
 * inside an array; the second serializes the record, scrambles those bytes, and nests them in two
 * more serialized layers before Base64. The product version in the second kind is packed once, at
 * construction, and copied into each request. The agreement check stands apart: neither generator
 * calls it, so that is up to the caller.
 */
#include "uninstall_packets.h"

#include <cstdio>

#include "common/json_web_signature.h"
#include "common/product_parameters.h"
#include "platform/qon/storage.h"
#include "qon/exception.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "qon/utf.h"

QON_RECORD(bl::InstallEventBase)
QON_RECORD(bl::InstallEvent)
QON_RECORD(bl::UninstallEvent)
QON_RECORD(bl::NyqStatistics)
QON_RECORD(bl::StatisticsHeader)
QON_RECORD(bl::NyqStatisticsAddition)
QON_RECORD(bl::NyqStatisticsItem)
QON_RECORD(bl::NyqStatisticsRequest)

namespace bl {
namespace {

constexpr const char* kPylSource = "pyl_uninstall_packet_generator";
constexpr const char* kNyqSource = "nyq_uninstall_packet_generator";

// The match is exact, case included: "wef" gives 1, while "Wef", an empty string or an unknown
// type gives 2.
std::uint8_t GetProductTypeCode(const std::u16string& productType) {
  constexpr struct {
    std::u16string_view type;
    std::uint8_t code;
  } kCodes[] = {{u"wef", 1},     {u"mire", 8},    {u"vop", 16},
                {u"hapapc", 22}, {u"hapafs", 23}, {u"zhb", 65}};
  for (const auto& [type, code] : kCodes) {
    if (type == productType) return code;
  }
  return 2;
}

// Eight bytes: three numbers of the version, 0, the revision, 0 and the product's type.
std::uint64_t PackProductVersion(qon::IServiceLocator* locator) {
  const std::uint64_t type = GetProductTypeCode(ExpandProductParameter(locator, u"%ProductType%"));
  const std::string version = qon::ToUtf8(ExpandProductParameter(locator, u"%ProductVersion%"));
  std::int16_t major = 0, minor = 0, build = 0, revision = 0;
  std::sscanf(version.c_str(), "%hd.%hd.%hd.%hd", &major, &minor, &build, &revision);
  // Keeps the lowest byte only, so a build of 300 is packed as 44. The unsigned cast also stops a
  // negative number from filling the bytes above its own.
  const auto low = [](std::int16_t number) {
    return std::uint64_t{static_cast<std::uint8_t>(number)};
  };
  return low(major) | low(minor) << 8 | low(build) << 16 |
         std::uint64_t{static_cast<std::uint16_t>(revision)} << 32 | type << 56;
}

// Keeps the content from being read at a glance, as the receiver expects it.
void ScrambleStatisticsBuffer(qon::Blob& buffer) {
  constexpr std::size_t kMark = 0x5A;
  const std::size_t size = buffer.size();
  for (std::size_t i = 0; i < size; ++i) {
    // The mask depends only on the position and the length, and XOR undoes itself, so a second
    // pass over a buffer of the same length restores it. With three bytes the masks are 0x58, 0x5A
    // and 0x58.
    buffer[i] ^= static_cast<std::uint8_t>((size - i) ^ (i + 1) ^ kMark);
  }
}

}  // namespace

std::string PylUninstallPacketGenerator::Generate(const UninstallEvent& event) {
  std::string json;
  qon::CheckResult(m_configuration->Serialize(event, json), kPylSource, 0);
  return SignWithFallback(m_locator.Get(), R"({"array":[)" + json + "]}");
}

NyqUninstallPacketGenerator::NyqUninstallPacketGenerator(qon::IServiceLocator* locator)
    : m_locator(locator), m_productVersion(PackProductVersion(locator)) {}

std::string NyqUninstallPacketGenerator::Generate(const UninstallEvent& event) {
  NyqStatistics statistics{.statId_ = UninstallEvent::serid, .flags_ = 1};
  // Only the record's own bytes are scrambled. The layers around them stay plain, including
  // statId_, which says what record the buffer holds.
  statistics.buffer_ = SerializeToBytes(event);
  ScrambleStatisticsBuffer(statistics.buffer_);

  NyqStatisticsRequest request;
  request.header.productVersion_ = m_productVersion;
  request.items.push_back({.value1 = 1, .data = SerializeToBytes(statistics)});
  request.value = 10000;
  std::string packet = qon::Base64Encode(SerializeToBytes(request));
  qon::Check(!packet.empty(), kNyqSource, 0);
  return packet;
}

qon::Blob NyqUninstallPacketGenerator::SerializeToBytes(const qon::RecordRef& record) const {
  const auto factory = qon::GetInterface<qon::IBinarySerializerFactory>(m_locator.Get());
  qon::objptr_t<qon::IBinarySerializer> serializer;
  qon::CheckResult(factory->CreateSerializer(serializer.Ref()), kNyqSource, 0);
  std::size_t size = 0;
  // The first pass only measures. It may answer eBufferTooSmall and still have given the size, so
  // that code is not taken for a failure; any other error is.
  const qon::result_t result = serializer->CalculateBufferSize(record, size);
  if (result != qon::eBufferTooSmall) qon::CheckResult(result, kNyqSource, 0);
  qon::Blob bytes(size);
  qon::CheckResult(serializer->Serialize(record, bytes), kNyqSource, 0);
  return bytes;
}

bool IsEulaAccepted(IEula& eula, qon::ITracer* tracer) {
  bool accepted = false;
  const qon::result_t result = eula.IsAccepted(accepted);
  // A failed query counts as a refusal, whatever was written to accepted.
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 300) << "Check EULA state error " << qon::Hex(result);
    return false;
  }
  if (!accepted) QON_TRACE(tracer, 700) << "EULA was not accepted";
  return accepted;
}

}  // namespace bl
