#include "host_addresses.h"

#include "platform/qon/network_names.h"
#include "platform/tessel/records/detections.h"
#include "platform/windows/host_names.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/tessel_string.h"
#include "qon/url.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;

// The first address of each version counts. What stands behind them is not looked at.
std::optional<HostAddresses> TakeAddresses(
    const std::vector<std::string>& texts, void (*trace)(const std::string&) = [](auto&) {}) {
  HostAddresses addresses;
  bool hasV4 = false, hasV6 = false;
  for (const std::string& text : texts) {
    if (hasV4 && hasV6) break;
    trace(text);
    const auto address = tessel::TesselIpAddress::Parse(text);
    if (address.version == 4 && !std::exchange(hasV4, true)) addresses.v4 = address.v4;
    if (address.version == 6 && !std::exchange(hasV6, true)) addresses.v6 = address.v6;
  }
  if (!hasV4 && !hasV6) return std::nullopt;
  return addresses;
}

std::optional<HostAddresses> GetAddressesViaDnsClient(const std::u16string& host) {
  const auto resolver = qon::TryGetInterface<qon::IHostResolver>(ts_qon::GetSL());
  if (!resolver) {
    TraceFormatted(nullptr, 500, BL_TRACE_TAG "GetAddressesViaDnsClient: Can't get IHostResolver");
    return std::nullopt;
  }
  std::vector<std::string> texts;
  if (!QON_SUCCEEDED(resolver->Resolve(host, texts))) return std::nullopt;
  return TakeAddresses(texts, [](const std::string& text) {
    TraceFormatted(nullptr, 500, BL_TRACE_TAG "GetAddressesViaDnsClient: ip is found = %s",
                   text.c_str());
  });
}

std::optional<HostAddresses> GetAddressesByHostName(const std::u16string& host) {
  if (host.empty()) {
    TraceFormatted(nullptr, 300, BL_TRACE_TAG "GetAddressesByHostName: host is empty");
    return std::nullopt;
  }
  ts::CodePageBuffer name;
  if (!QON_SUCCEEDED(name.Fill(host, ts::kNarrow))) return std::nullopt;
  std::vector<std::string> texts;
  if (const std::int32_t error = windows::GetAddrInfo(name.Data(), texts)) {
    TraceFormatted(nullptr, 300, BL_TRACE_TAG "GetAddressesByHostName: GetAddrInfo error = %d",
                   error);
    return std::nullopt;
  }
  return TakeAddresses(texts);
}

}  // namespace

std::optional<std::u16string> GetHostFromUrl(const std::u16string& url) {
  constexpr std::uint32_t kFlags = 0x5D;
  const auto tracer = ModuleTracer();
  // Other successes than the plain one bring no host either.
  const auto succeeded = [&tracer](std::uint32_t line, const char* call, qon::result_t result) {
    if (result == qon::sOk) return true;
    QON_TRACE(tracer, 300) << "misc:" << line << "(" << call
                           << "),(((qon::sOk) == _result)) failed: result = " << qon::Hex(result);
    return false;
  };
  qon::IServiceLocator* const locator = ts_qon::GetSL();
  qon::objptr_t<qon::IUrlNormalizer> normalizer;
  std::string normalized;
  if (!succeeded(501, "qon::GetInterface(ts_qon::GetSL(), urlNormalizer.Ref())",
                 locator ? qon::GetInterface(locator, normalizer) : qon::eNotInitialized) ||
      !succeeded(506,
                 "urlNormalizer->NormalizeUrl(urlUtf8, normalize_mode::Technical, flags, "
                 "normalizedUrl)",
                 normalizer->NormalizeUrl(qon::ToUtf8(url), qon::IUrlNormalizer::Mode::kTechnical,
                                          kFlags, normalized))) {
    return std::nullopt;
  }
  try {
    const std::u16string text = qon::FromUtf8(normalized);
    return std::u16string(qon::network::Url(text).host);
  } catch (const std::exception& exception) {
    QON_TRACE(tracer, 300) << "GetHostFromUrl: " << exception;
    return std::nullopt;
  }
}

std::optional<HostAddresses> GetAddressesByUrl(const std::u16string& url) {
  TraceFormatted(nullptr, 500, BL_TRACE_TAG "GetAddressesByUrl: url is %S", url.c_str());
  const std::optional<std::u16string> host = GetHostFromUrl(url);
  if (!host) return std::nullopt;
  TraceFormatted(nullptr, 500, BL_TRACE_TAG "GetAddressesByUrl: host is %S", host->c_str());
  if (const auto addresses = GetAddressesViaDnsClient(*host)) return addresses;
  TraceFormatted(nullptr, 400, BL_TRACE_TAG "GetAddressesByUrl: dns client didn't resolve");
  if (const auto addresses = GetAddressesByHostName(*host)) return addresses;
  TraceFormatted(nullptr, 400,
                 BL_TRACE_TAG "GetAddressesByUrl: GetAddressesByHostName didn't resolve");
  return std::nullopt;
}

}  // namespace bl
