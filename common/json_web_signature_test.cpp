#include "common/json_web_signature.h"

#include <gmock/gmock.h>

#include "platform/qon/integrity_signer.h"
#include "platform/testing/host.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

struct Signer final : qon::Object<qon::INyqIntegritySigner> {
  qon::result_t Sign(std::span<const std::uint8_t> payload, std::uint32_t milliseconds,
                     qon::NyqSignResult& out) override {
    signedText.assign(payload.begin(), payload.end());
    EXPECT_EQ(milliseconds, 10000u);
    out = answer;
    return result;
  }
  qon::result_t result = qon::sOk;
  qon::NyqSignResult answer;
  std::string signedText;
};

TEST(JsonWebSignature, WritesBytesAsUrlsMayHoldThem) {
  EXPECT_EQ(Base64UrlEncode({}), "");
  EXPECT_EQ(Base64UrlEncode(std::vector<std::uint8_t>{0xFB, 0xFF}), "-_8");
  EXPECT_EQ(Base64UrlEncode(std::vector<std::uint8_t>{0xFB, 0xFF, 0xFE}), "-__-");
}

TEST(JsonWebSignature, HasWhatTheHostGivesOrNone) {
  constexpr const char* kUnsigned =
      R"({"payload":"YQ","signatures":[{"protected":"eyJhbGciOiJub25lIn0","signature":""}]})";
  const std::string kProtected = R"({"protected":"eyJhbGciOiJub25lIiwgImNoYWxsZW5nZSI6IiJ9")";
  fake::Host host;
  EXPECT_EQ(SignWithFallback(host.Locator(), "a"), kUnsigned);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("500 Integrity signature has failed."));

  const auto signer = qon::MakeObject<Signer>();
  host.Register<qon::INyqIntegritySigner>(signer);
  signer->answer = {{1}, qon::NyqSignResult::Network{{2}, {3}}};
  EXPECT_EQ(SignWithFallback(host.Locator(), "a"),
            R"({"payload":"YQ","signatures":[)" + kProtected + R"(,"signature":"AQ"},)" +
                kProtected + R"(,"header":{"nyqPayload":"Aw"},"signature":"Ag"}]})");
  EXPECT_EQ(signer->signedText, "a");

  signer->answer = {};
  signer->result = qon::eTimeout;
  EXPECT_EQ(SignWithFallback(host.Locator(), ""),
            R"({"payload":"","signatures":[)" + kProtected + R"(,"signature":""}]})");
  signer->result = qon::eAccessDenied;
  EXPECT_EQ(SignWithFallback(host.Locator(), "a"), kUnsigned);
}

}  // namespace
}  // namespace bl
