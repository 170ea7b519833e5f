#include "wud_platform/src/orvik/partners_script_controller.h"

#include "common/address_credentials.h"
#include "qon/number_text.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\orvik_partners_script_controller";

void Require(result_t result, std::u16string failure) {
  if (qon::QON_SUCCEEDED(result)) return;
  throw qon::CheckResultFailedException(kSource, 0, result, std::move(failure));
}

}  // namespace

const LogicConstructor kConstructor = Constructs<OrvikPartnersScriptController>(0xAA5A7C19);

OrvikPartnersScriptController::OrvikPartnersScriptController(LogicEnvironment& environment)
    : Logic(environment, "kelmo\tScriptController") {
  Connect(Signals().OnObjectInitDone, &OrvikPartnersScriptController::Initialize);
}

// Until the masks are there no page gets the script: no reason to keep the product from starting.
result_t OrvikPartnersScriptController::Initialize() {
  RetryUntilDone(&OrvikPartnersScriptController::LoadMatcher);
  return qon::sOk;
}

result_t OrvikPartnersScriptController::LoadMatcher() {
  qon::objptr_t<product::IUrlMatcherFactory> factory;
  Require(qon::GetInterface(GetServiceLocator(), factory), u"IUrlMatcherFactory creation error");
  qon::objptr_t<product::IConfigurationInfoProvider> banks;
  Require(qon::GetInterface(GetServiceLocator(), banks),
          u"IConfigurationInfoProvider create error");
  const std::vector<std::u16string> masks = ReadPartnerMasks(*banks);
  if (masks.empty()) return qon::sOk;
  Matcher matcher;
  Require(factory->CreateUrlMatcher(masks, true, matcher.Ref()), u"IUrlMatcher creation error");
  std::scoped_lock lock(Lock());
  std::swap(m_matcher, matcher);
  return qon::sOk;
}

std::vector<std::u16string> OrvikPartnersScriptController::ReadPartnerMasks(
    product::IConfigurationInfoProvider& banks) const {
  std::vector<product::ConfigurationInfo> infos;
  const result_t result = banks.GetInfoForAll(infos);
  Require(result, u"IConfigurationInfoProvider::GetInfoForAll failed, err = " +
                      qon::HexText16(static_cast<std::uint32_t>(result)));
  std::vector<std::u16string> masks;
  for (const product::ConfigurationInfo& info : infos) {
    masks.push_back(info.url);
    masks.insert(masks.end(), info.urls.begin(), info.urls.end());
  }
  std::erase(masks, u"");
  AddCustomPartnerMask(masks);
  QON_TRACE(Tracer(), 700) << "Partners urls: " << [&masks] {
    std::u16string list;
    for (const std::u16string& mask : masks) list += mask + u"; ";
    return list;
  }();
  return masks;
}

void OrvikPartnersScriptController::AddCustomPartnerMask(std::vector<std::u16string>& masks) const {
  const std::u16string mask = ExpandEnvironmentString(u"%CustomPartnerMask%");
  if (mask.empty()) return;
  masks.push_back(mask);
  QON_TRACE(Tracer(), 700) << "Custom partner mask \"" << mask << "\" is added";
}

result_t OrvikPartnersScriptController::IsInjectionAllowed(const std::u16string& url,
                                                           bool& allowed) {
  allowed = false;
  const Matcher matcher = qon::CopyUnder(Lock(), m_matcher);
  if (!matcher) return qon::sOk;
  bool matches = false;
  const result_t result = matcher->MatchUrl(url, matches);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Url processing match is failed for " << WithoutCredentials(url)
                             << ", " << qon::Hex(result);
    return result;
  }
  allowed = matches;
  QON_TRACE(Tracer(), 700) << "Injection for [" << WithoutCredentials(url) << "] "
                           << (matches ? "allowed" : "rejected");
  return qon::sOk;
}

}  // namespace bl
