#include "product_info_provider.h"

#include <cstdio>
#include <cstring>

#include "common/product_version_info.h"
#include "common/unix_time.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/registry.h"
#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/number_text.h"
#include "qon/utf.h"
#include "wud_platform/bl/expand_macros.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/text_scanner.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;

// Empty when the framework does not know the variable.
std::u16string Expand(std::u16string variable) {
  return QON_SUCCEEDED(ExpandMacros(variable)) ? variable : std::u16string();
}

// Support reads from it where the localization got lost.
std::u16string DescribeFailure(int step, qon::result_t result, std::uint32_t error) {
  char text[32];
  std::snprintf(text, sizeof text, "#%d:%X:%X", step, static_cast<std::uint32_t>(result), error);
  return qon::FromUtf8(text);
}

std::u16string ReadLocalizationFromRegistry() {
  windows::RegistryKey key;
  const std::u16string path = LoadProductVersionInfo().GetEnvironmentKeyPath();
  std::uint32_t error = key.Open(windows::HKEY_LOCAL_MACHINE, path, windows::KEY_QUERY_VALUE);
  if (error != 0) return DescribeFailure(1, qon::eUnspecified, error);
  windows::RegistryValue value;
  error = key.GetValue(u"Localization", value);
  if (error != 0) return DescribeFailure(2, qon::eUnspecified, error);
  if (value.type != windows::REG_SZ) return DescribeFailure(3, qon::eInvalidType, 0);
  return value.AsText();
}

std::uint64_t ReadInstallDate() {
  const std::u16string seconds = Expand(u"%InstallDate%");
  if (seconds.empty()) return 0;
  std::u16string_view digits = seconds;
  return UnixSecondsToDatetime(TakeInteger(digits)).value;
}

std::array<std::uint8_t, 16> ReadMachineId() {
  const auto service = qon::TryGetInterface<IMachineIdService>(ts_qon::GetSL());
  std::u16string id;
  if (service) service->GetMachineId(id);
  return qon::ParseGuid(id).value_or(std::array<std::uint8_t, 16>{});
}

}  // namespace

void ProductInfoProvider::Refresh() {
  OsInfo osInfo;
  if (!QON_SUCCEEDED(QueryOsInfo(osInfo))) {
    TraceFormatted(nullptr, 300, "stat\tFailed to query os info");
  }
  ProductInfo info;
  info.localization = Expand(u"%Localization%");
  if (info.localization.empty()) info.localization = ReadLocalizationFromRegistry();
  info.productVersion = Expand(u"%ProductVersion%");
  info.installDate = ReadInstallDate();
  info.machineId = ReadMachineId();
  info.wodkId = ParseUnsigned(Expand(u"%WodkID%"));
  if (!ReadSetting(info.isInteractive)) {
    TraceFormatted(nullptr, 300, "stat\tFailed to query bl settings");
  }

  std::scoped_lock lock(m_lock);
  m_osInfo = std::move(osInfo);
  m_productInfo = std::move(info);
}

// When the product runs for the first time, the id is still being made while the rest is gathered.
void ProductInfoProvider::FindMachineId() {
  constexpr decltype(ProductInfo::machineId) kUnknown{};
  if (GetProductInfo().machineId != kUnknown) return;
  const auto id = ReadMachineId();
  std::scoped_lock lock(m_lock);
  m_productInfo.machineId = id;
}

void ProductInfoProvider::UpdateDynamicInfo() {
  FindMachineId();
  std::uint32_t isInteractive = 0;
  if (!ReadSetting(isInteractive)) {
    TraceFormatted(nullptr, 300, "stat\tFailed to update dynamic product info");
    return;
  }
  std::scoped_lock lock(m_lock);
  m_productInfo.isInteractive = isInteractive;
}

bool ProductInfoProvider::ReadSetting(std::uint32_t& isInteractive) const {
  tessel::cProductSettings settings;
  if (!QON_SUCCEEDED(m_environment->GetTM().GetProfileInfo(tessel::profile::kProduct, settings))) {
    return false;
  }
  isInteractive = settings.m_bInteractive;
  return true;
}

}  // namespace bl
