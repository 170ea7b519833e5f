#include "client_filter.h"

#include "platform/qon/system_info.h"
#include "platform/qon/tracer.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine.h"
#include "qon/exception.h"
#include "qon/number_text.h"
#include "qon/trace.h"

namespace bl {
namespace {

std::u16string GetLanguages(const LogicAccessories& product) {
  std::u16string languages = product.ExpandEnvironmentString(u"%LocalizationList%");
  const std::u16string more = product.GetEnvironmentString(u"AdditionalLocalizationsList");
  if (!more.empty()) languages.append(u";").append(more);
  return languages;
}

// Empty for versions that the servers know by their number.
std::u16string_view GetOsName(std::uint32_t version, bool is64Bit) {
  switch (version) {
    case 1:
      return u"Win-2000-Pro";
    case 2:
      return u"Win-2000-Srv";
    case 3:
    case 4:
    case 5:
      return is64Bit ? u"Win-XPx64" : u"Win-XP";
    case 6:
    case 7:
      return u"Win-2003";
    case 9:
    case 10:
      return u"Win-Vista";
    case 11:
      return u"Win-2008";
    case 12:
      return u"Win-2008-R2";
    case 13:
    case 14:
      return u"Win-7";
    case 15:
      return u"Win-8";
    case 16:
      return u"Win-2012";
    case 17:
      return u"Win-81";
    case 18:
      return u"Win-2012-R2";
    default:
      return {};
  }
}

std::u16string DescribeOsByNumber(qon::ITracer* tracer) {
  windows::OsVersion version;
  if (!windows::GetVersionEx(version)) {
    QON_TRACE(tracer, 400) << "UpdateOsForUpdater: fail call ::GetVersionExW, GetLastError="
                           << windows::GetLastError();
    return u"Win-unknown";
  }
  std::u16string text = u"Win-";
  qon::AppendNumber(text, version.major * 100 + version.minor);
  text += version.productType == 1 ? u"-W-" : u"-S-";
  qon::AppendNumber(text, version.servicePackMajor);
  return text;
}

}  // namespace

std::u16string MakeClientFilter(const LogicAccessories& product, qon::ITracer* tracer) {
  std::uint32_t osVersion = 0;
  bool is64Bit = false;
  if (const auto system = qon::TryGetInterface<qon::ISystemInfo>(product.GetServiceLocator())) {
    system->GetOsVersion(osVersion, is64Bit);
  }
  const std::u16string_view osName = GetOsName(osVersion, is64Bit);

  std::u16string text = u"App=";
  text += product.ExpandEnvironmentString(u"%ProductType%");
  text += u' ';
  text += product.ExpandEnvironmentString(u"%ProductVersion%");
  text += u":Lang=";
  text += GetLanguages(product);
  text += u":OS=";
  text += osName.empty() ? DescribeOsByNumber(tracer) : std::u16string(osName);
  text += u":Arch=i386:SysArch=";  // the module itself is always a 32-bit one
  text += is64Bit ? u"x64" : u"i386";
  return text;
}

}  // namespace bl
