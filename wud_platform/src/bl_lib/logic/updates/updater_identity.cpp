#include "updater_identity.h"

#include <algorithm>
#include <boost/algorithm/string.hpp>
#include <charconv>

#include "qon/text.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl {
namespace {

constexpr char kSource[] = "logic\\client_identity_provider";

std::uint32_t ReadNumber(std::string_view text) {
  std::uint32_t number = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  if (error != std::errc() || stop != end) throw qon::BadCast();
  return number;
}

// Several dots in a row count as one.
std::vector<std::string> SplitAtDots(const std::string& text) {
  std::vector<std::string> items;
  boost::algorithm::split(items, text, boost::is_any_of("."), boost::token_compress_on);
  return items;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<UpdaterIdentity, ICustomBuildInfo>(0x5006D783);

UpdaterIdentity::UpdaterIdentity(LogicEnvironment& environment,
                                 qon::objptr_t<ICustomBuildInfo> customBuildInfo)
    : Logic(environment, "UpdaterIdentity"), m_customBuildInfo(std::move(customBuildInfo)) {}

result_t UpdaterIdentity::GetIdentity(qon::anyptr_t& identity) {
  return Guard([&] {
    ClientIdentity record;
    record.sequenceNumber = m_requestCounter++;
    FillApplicationId(record);
    FillInstallationId(record);
    FillBuildNumber(record);
    identity = qon::anyptr_t(record);
  });
}

void UpdaterIdentity::FillApplicationId(ClientIdentity& identity) const {
  std::uint32_t id = 0;
  const result_t result = m_customBuildInfo->GetApplicationId(id);
  qon::TraceFailedResult(Tracer(), kSource, 69,
                         "m_customBuildInfoProvider->GetApplicationId(appId)", result,
                         "Failed to get application id");
  if (!qon::QON_SUCCEEDED(result)) return;
  identity.applicationId = id;
  QON_TRACE(Tracer(), 700) << "application id = " << id;
}

void UpdaterIdentity::FillInstallationId(ClientIdentity& identity) const {
  const std::u16string id = ExpandEnvironmentString(u"%PCID%");
  qon::Check(!id.empty(), kSource, 60);
  identity.installationId = product_update::ParseGuidText(id);
  QON_TRACE(Tracer(), 700) << "installation id = " << id;
}

void UpdaterIdentity::FillBuildNumber(ClientIdentity& identity) const {
  const std::u16string version = ExpandEnvironmentString(u"%ProductVersion%");
  qon::Check(!version.empty(), kSource, 78);
  const std::vector<std::string> items = SplitAtDots(qon::ToUtf8(version));
  qon::Check(items.size() == identity.buildNumber.size(), kSource, 83);
  std::transform(items.begin(), items.end(), identity.buildNumber.begin(), ReadNumber);
  QON_TRACE(Tracer(), 700) << "build number = " << version;
}

}  // namespace bl
