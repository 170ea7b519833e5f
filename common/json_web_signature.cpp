#include "common/json_web_signature.h"

#include <algorithm>
#include <vector>

#include "platform/qon/integrity_signer.h"
#include "qon/exception.h"
#include "qon/text.h"
#include "qon/trace.h"

namespace bl {
namespace {

constexpr const char* kSource = "json_web_signature_integrity_signer";
constexpr std::uint32_t kTimeout = 10000;

std::span<const std::uint8_t> BytesOf(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

struct Signature {
  std::string header;  // the members that are not protected, as JSON; may be empty
  std::vector<std::uint8_t> bytes;
};

std::string WriteJson(std::string_view payload, std::string_view protectedHeader,
                      const std::vector<Signature>& signatures) {
  const std::string header = Base64UrlEncode(BytesOf(protectedHeader));
  std::string text = R"({"payload":")" + Base64UrlEncode(BytesOf(payload)) + R"(","signatures":[)";
  for (const Signature& signature : signatures) {
    if (&signature != &signatures.front()) text += ',';
    text += R"({"protected":")" + header + '"';
    if (!signature.header.empty()) text += R"(,"header":)" + signature.header;
    text += R"(,"signature":")" + Base64UrlEncode(signature.bytes) + R"("})";
  }
  return text + "]}";
}

std::vector<Signature> Sign(qon::IServiceLocator* locator, std::string_view payload) {
  const auto tracer = qon::TryGetInterface<qon::ITracer>(locator);
  const auto signer = qon::GetInterface<qon::INyqIntegritySigner>(locator);
  qon::NyqSignResult result;
  const qon::result_t signedResult = signer->Sign(BytesOf(payload), kTimeout, result);
  if (signedResult == qon::eTimeout) {
    QON_TRACE(tracer, 500)
        << "JwsIntegritySigner\tSignature timed out. Nyq signature might be unavailable";
  } else {
    qon::CheckResult(signedResult, kSource, 0);
  }
  std::vector<Signature> signatures{{{}, std::move(result.signature)}};
  if (result.network) {
    const auto& [signature, networkPayload] = *result.network;
    QON_TRACE(tracer, 800) << "JwsIntegritySigner\t Signed by nyq. NyqPayload size: "
                           << networkPayload.size() << " NyqSignature size: " << signature.size();
    signatures.push_back(
        {R"({"nyqPayload":")" + Base64UrlEncode(networkPayload) + R"("})", signature});
  }
  return signatures;
}

}  // namespace

std::string Base64UrlEncode(std::span<const std::uint8_t> bytes) {
  std::string text = qon::Base64Encode(bytes);
  std::replace(text.begin(), text.end(), '+', '-');
  std::replace(text.begin(), text.end(), '/', '_');
  text.resize(text.find_last_not_of('=') + 1);
  return text;
}

std::string SignWithFallback(qon::IServiceLocator* locator, std::string_view payload) {
  try {
    // Receivers expect this header, although signatures follow.
    return WriteJson(payload, R"({"alg":"none", "challenge":""})", Sign(locator, payload));
  } catch (const std::exception&) {
    qon::ManageException(locator, "");
    QON_TRACE(qon::TryGetInterface<qon::ITracer>(locator), 500)
        << "Integrity signature has failed. Using no signature instead";
    return WriteJson(payload, R"({"alg":"none"})", std::vector<Signature>(1));
  }
}

}  // namespace bl
