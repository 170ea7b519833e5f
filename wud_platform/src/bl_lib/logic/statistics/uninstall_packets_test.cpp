/*
 * Takes the generated packets apart again, layer by layer, and compares what is inside with the
 * record that went in. The request test covers the packed version, the scrambled record and the
 * exceptions thrown when the host lacks a service. The signing test decodes the payload and looks
 * at how its JSON begins. Both rely on FromBase64, and the first reads records back through the
 * host's own serializer.
 */
#include "uninstall_packets.h"

#include <gmock/gmock.h>
#include <openssl/evp.h>

#include "platform/qon/storage.h"
#include "platform/testing/fraud_prevention.h"
#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "qon/exception.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

// EVP_DecodeBlock writes three bytes for every four characters and turns padding into zero bytes,
// so these are cut off afterwards: "YQ==" decodes to three bytes, of which one remains. The text's
// length has to be a multiple of four.
qon::Blob FromBase64(std::string text) {
  const std::size_t padding = text.size() - (text.find_last_not_of('=') + 1);
  qon::Blob bytes(text.size() / 4 * 3);
  EXPECT_GE(EVP_DecodeBlock(bytes.data(), reinterpret_cast<const unsigned char*>(text.data()),
                            static_cast<int>(text.size())),
            0);
  bytes.resize(bytes.size() - padding);
  return bytes;
}

class UninstallPacketsTest : public ::testing::Test {
 protected:
  // Uses the same serializer factory as the generator, so it proves that records survive the round
  // trip, not that the bytes have a certain layout.
  template <class Record>
  Record Read(const qon::Blob& bytes) {
    qon::objptr_t<qon::IBinarySerializer> serializer;
    EXPECT_EQ(qon::GetInterface<qon::IBinarySerializerFactory>(host.Locator())
                  ->CreateSerializer(serializer.Ref()),
              qon::sOk);
    Record record;
    EXPECT_EQ(serializer->Deserialize(bytes, record), qon::sOk);
    return record;
  }

  // Declared before tessel, which is built with this host's locator.
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
};

TEST_F(UninstallPacketsTest, GoToTheReputationNetworkAsARequest) {
  // The cases cover a known type, a type in the wrong case that falls back to 2 with a short
  // version, empty values, and a revision that uses all of its 16 bits.
  const struct {
    const char16_t *type, *version;
    std::uint64_t packed;
  } cases[] = {{u"wef", u"21.3.10.394", 0x0100018A000A0315},
               {u"Wef", u"21.3", 0x0200000000000315},
               {u"", u"", 0x0200000000000000},
               {u"zhb", u"1.2.3.65535", 0x4100FFFF00030201}};
  for (const auto& [type, version, packed] : cases) {
    host.environment->Set(u"ProductType", type);
    host.environment->Set(u"ProductVersion", version);
    // The version is packed in the constructor, so each case needs a new generator, made after the
    // variables are set.
    NyqUninstallPacketGenerator generator(host.Locator());
    const auto request =
        Read<NyqStatisticsRequest>(FromBase64(generator.Generate(UninstallEvent())));
    EXPECT_EQ(request.header.productVersion_, packed);
    EXPECT_EQ(request.value, 10000u);
    EXPECT_EQ(request.items.size(), 1u);
  }

  UninstallEvent event;
  event.errorCode = 1603;
  NyqUninstallPacketGenerator generator(host.Locator());
  const auto request = Read<NyqStatisticsRequest>(FromBase64(generator.Generate(event)));
  auto statistics = Read<NyqStatistics>(request.items.at(0).data);
  EXPECT_EQ(statistics.statId_, UninstallEvent::serid);
  qon::Blob& buffer = statistics.buffer_;
  // Repeats the generator's XOR, which restores the serialized event; the buffer must keep its
  // length while this runs.
  for (std::size_t i = 0; i < buffer.size(); ++i) {
    buffer[i] ^= static_cast<std::uint8_t>((buffer.size() - i) ^ (i + 1) ^ 0x5A);
  }
  EXPECT_EQ(Read<UninstallEvent>(buffer).errorCode, 1603u);

  // The generator looks the factory up on each call, so one that has already worked fails once the
  // factory is gone.
  host.Remove<qon::IBinarySerializerFactory>();
  EXPECT_THROW(generator.Generate(event), qon::ResultCodeException);
  // The type and version come from the environment, so without it construction itself fails.
  host.Remove<qon::IEnvironment>();
  EXPECT_THROW(NyqUninstallPacketGenerator(host.Locator()), qon::CheckResultFailedException);
}

TEST_F(UninstallPacketsTest, GoToTheFraudPreventionSigned) {
  const auto configuration =
      qon::objptr_t<product::IPylConfiguration>(&host.Get<fake::FraudPrevention>());
  PylUninstallPacketGenerator generator(host.Locator(), configuration);
  UninstallEvent event;
  event.machineId = "a";
  const std::string packet = generator.Generate(event);
  ASSERT_THAT(packet, StartsWith(R"({"payload":")"));
  // The opening {"payload":" is 12 characters long, and the payload ends at the next quote.
  std::string payload = packet.substr(12, packet.find('"', 12) - 12);
  // The payload is in the URL form of Base64, without padding. It is filled up to a multiple of
  // four, 10 characters becoming 12, and two characters are swapped back for the ordinary decoder.
  payload.resize((payload.size() + 3) / 4 * 4, '=');
  std::replace(payload.begin(), payload.end(), '-', '+');
  std::replace(payload.begin(), payload.end(), '_', '/');
  const qon::Blob bytes = FromBase64(payload);
  const std::string text(bytes.begin(), bytes.end());
  EXPECT_THAT(text, StartsWith(R"({"array":[{)"));
  EXPECT_THAT(text, HasSubstr("\"machineId\""));
}

}  // namespace
}  // namespace bl
