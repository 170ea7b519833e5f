#include "statistics_records.h"

#include <gtest/gtest.h>

#include "platform/qon/storage.h"
#include "platform/testing/host.h"
#include "qon/text.h"

namespace bl {
namespace {

// A list holds one element, so that its bytes count as well.
qon::Blob MakePacket(const qon::TypeRecord& type) {
  const std::shared_ptr<void> record = type.create();
  for (const qon::Field& field : type.fields) {
    if (field.type->resize) field.type->resize(field.locate(record.get()), 1);
  }
  fake::Host host;
  qon::objptr_t<qon::IBinarySerializer> serializer;
  qon::GetInterface<qon::IBinarySerializerFactory>(host.Locator())
      ->CreateSerializer(serializer.Ref());
  std::size_t size = 0;
  serializer->CalculateBufferSize({type, record.get()}, size);
  qon::Blob packet(size);
  EXPECT_EQ(serializer->Serialize({type, record.get()}, packet), qon::sOk);
  return packet;
}

// Receivers take the records by the names, the order, the widths and the versions that they had in
// the first packets, of which these are the checksums.
TEST(StatisticsRecords, LeaveAsTheReceiversKnowThem) {
  const struct {
    qon::SerialId record;
    std::uint32_t checksum;
  } packets[] = {{0xD02EEC5E, 0x247D4B39}, {0x3F4BC120, 0xA7A6230C}, {0x43BD1E8B, 0xF887BA46},
                 {0xA774E39A, 0xD8A609D9}, {0x3FD7948A, 0x88CF3D93}, {0xB67FFA93, 0x8A4CACFF},
                 {0x38273A6F, 0x3E8DA51E}, {0xA913D145, 0xF85D3BA6}, {0x502008A8, 0x0444701B},
                 {0x9062CE1A, 0x7E9DA8B0}, {0x90DBE9B1, 0x78EF1A0F}, {0xC2481D87, 0x150D30F2},
                 {0x6FA09683, 0x58A1C1C5}, {0x4BD546C1, 0x3884305A}, {0xA32B72CD, 0xD57CB6E8},
                 {0x162E2299, 0x05DFCEA7}, {0x5EE8D257, 0xEB7EC0F7}, {0x914BC16A, 0xEF1D3C64},
                 {0x22C4BFEF, 0xDCC4DD60}};
  for (const auto& [record, checksum] : packets) {
    const qon::TypeRecord* const type = qon::FindType(record);
    ASSERT_TRUE(type) << record;
    EXPECT_EQ(qon::Crc32Update(MakePacket(*type), 0), checksum) << type->name;
  }
}

}  // namespace
}  // namespace bl
