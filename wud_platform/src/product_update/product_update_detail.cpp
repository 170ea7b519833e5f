#include "wud_platform/src/product_update/product_update_detail.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "common/product_version_info.h"
#include "platform/qon/storage.h"
#include "platform/qon/thread_pool.h"
#include "platform/tessel/root.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/utf.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::product_update {
namespace {

constexpr const char* kSource = "product_update_detail";

bool Check(std::uint32_t line, const char* expression, qon::result_t result) {
  return qon::QON_SUCCEEDED(
      qon::TraceFailedResult(ModuleTracer().Get(), kSource, line, expression, result));
}

// The decimal number that the text begins with; 0 without one.
int ReadNumber(std::u16string_view text) { return std::atoi(qon::ToUtf8(text).c_str()); }

bool IsSwitchedOn(qon::IServiceLocator* locator, const std::u16string& variable) {
  std::u16string value;
  return ExpandVariable(locator, variable, value) >= 0 && value == u"1";
}

qon::result_t GetRegStorage(qon::IServiceLocator* locator, const std::u16string& path,
                            qon::objptr_t<qon::IStorage>& storage) {
  qon::objptr_t<qon::IRegistryStorageFactory> factory;
  const qon::result_t found =
      locator->GetService(qon::IRegistryStorageFactory::iid, 0, factory.RefVoid());
  if (!Check(121, "qon::GetInterface(m_sl, regFactory.Ref())", found)) return found;
  return factory->OpenStorage("hklm\\" + qon::ToUtf8(path), storage.Ref(), /*create=*/false);
}

// A key that an earlier setup has left goes with all its values.
qon::result_t CreateAnew(qon::IServiceLocator* locator, const RegistryLocation& location,
                         bool everyoneMayWrite) {
  location.Delete(locator);
  windows::RegistryKey key;
  std::uint32_t error = key.Create(windows::HKEY_LOCAL_MACHINE, location.KeyPath());
  if (error == windows::ERROR_SUCCESS && everyoneMayWrite) {
    error = key.SetAccessList(
        {{*windows::ConvertStringSidToSid(windows::kEveryone), windows::KEY_SET_VALUE}});
  }
  return qon::Win32ErrorToResult(error);
}

template <class I>
qon::result_t GetService(qon::objptr_t<I>& service) {
  qon::IServiceLocator* locator = ts_qon::GetSL();
  return locator ? locator->GetService(I::iid, 0, service.RefVoid()) : qon::eNotInitialized;
}

}  // namespace

void TraceAsXml(qon::RecordRef record) {
  qon::objptr_t<qon::IXmlStorageFactory> storages;
  qon::objptr_t<qon::IStorageSerializer> serializer;
  qon::objptr_t<qon::IStorage> storage;
  std::u16string xml;
  const bool isWritten =
      Check(63, "qon::GetInterface(ts_qon::GetSL(), xmlStorageFactory.Ref())",
            GetService(storages)) &&
      Check(64, "qon::GetInterface(ts_qon::GetSL(), storageSerializer.Ref())",
            GetService(serializer)) &&
      Check(65, "xmlStorageFactory->CreateXmlStorageFromString(xml, false, storage.Ref())",
            storages->CreateXmlStorageFromString(xml, false, storage.Ref())) &&
      Check(66,
            "storageSerializer->Serialize(storage, &object, "
            "qon::SerObjDescriptorImpl<T>::GetDescriptor())",
            serializer->Serialize(storage.Get(), record)) &&
      Check(67, "storage->Flush()", storage->Flush());
  if (isWritten) QON_TRACE(ModuleTracer(), 700) << "ProductUpdate" << xml;
}

qon::result_t ExpandVariable(qon::IServiceLocator* locator, const std::u16string& name,
                             std::u16string& value) {
  const auto environment = qon::GetInterface<qon::IEnvironment>(locator);
  std::u16string expanded;
  const qon::result_t result = environment->Expand(name, expanded);
  if (!qon::QON_SUCCEEDED(result)) return result;
  if (expanded == name) return qon::eNotFound;
  value = std::move(expanded);
  return qon::sOk;
}

std::u16string ExpandVariableOrThrow(qon::IServiceLocator* locator, const std::u16string& name) {
  std::u16string value;
  qon::CheckResult(ExpandVariable(locator, name, value), kSource, 21);
  return value;
}

bool IsProductUpdateTest(qon::IServiceLocator* locator) {
  static qon::OncePerMachine<bool> isTest;
  return isTest.Get([locator] { return IsSwitchedOn(locator, u"%ProductUpdateTest%"); });
}
bool ShouldShowNewAgreements(qon::IServiceLocator* locator) {
  return IsSwitchedOn(locator, u"%ShouldShowNewAgreements%");
}

std::uint32_t GetProductUpdateStartDelay(qon::IServiceLocator* locator) {
  std::u16string value;
  ExpandVariable(locator, u"%ProductUpdateStartDelay%", value);
  if (value.empty()) return IsProductUpdateTest(locator) ? 1 : 15;
  return static_cast<std::uint32_t>(std::max(1, ReadNumber(value)));
}

std::uint32_t GetPcType(qon::IServiceLocator* locator) {
  std::u16string value;
  ExpandVariable(locator, u"%PcType%", value);
  return static_cast<std::uint32_t>(ReadNumber(value));
}

std::uint32_t GetPcidHash(qon::IServiceLocator* locator) {
  const auto id = ParseGuidText(ExpandVariableOrThrow(locator, u"%PCID%"));
  std::uint32_t hash = 0;
  for (std::size_t i = 0; i < id.size(); ++i) hash ^= std::uint32_t{id[i]} << i % 4 * 8;
  return hash;
}

std::array<std::uint8_t, 16> ParseGuidText(std::u16string_view text) {
  std::array<std::uint8_t, 16> id{};
  std::size_t count = 0;
  std::string pair;
  for (const char16_t unit : text) {
    if (unit > 0x7F || !std::isxdigit(static_cast<int>(unit))) continue;
    pair += static_cast<char>(unit);
    if (pair.size() < 2) continue;
    if (count == id.size()) throw std::runtime_error("Invalid GUID. Too much hexes");
    id[count++] = static_cast<std::uint8_t>(std::stoul(pair, nullptr, 16));
    pair.clear();
  }
  if (count != id.size()) throw std::runtime_error("Invalid GUID. Not enough hexes");
  return id;
}

bool IsLanguageDeRuJa(std::u16string_view locale) {
  const std::u16string_view language = locale.substr(0, locale.find(u'-'));
  return language == u"de" || language == u"ru" || language == u"ja";
}

std::uint64_t PackVersion(const std::u16string& version) {
  int parts[4] = {};
  std::sscanf(qon::ToUtf8(version).c_str(), "%d.%d.%d.%d", &parts[0], &parts[1], &parts[2],
              &parts[3]);
  std::uint64_t packed = 0;
  for (const int part : parts) packed = packed << 16 | static_cast<std::uint16_t>(part);
  return packed;
}

bool IsVersionLower(const std::u16string& first, const std::u16string& second) {
  qon::Check(!first.empty() && !second.empty(), kSource, 92);
  return PackVersion(first) < PackVersion(second);
}

std::u16string RegistryLocation::KeyPath() const { return qon::filesystem::Join(base, sub); }

qon::result_t RegistryLocation::ReadDwordValue(qon::IServiceLocator* locator, const char* name,
                                               std::uint32_t& value) const {
  qon::objptr_t<qon::IStorage> storage;
  qon::result_t result = GetRegStorage(locator, KeyPath(), storage);
  if (!Check(132, "GetRegStorage(KeyPath(), storage, false)", result)) return result;
  qon::variant_t stored;
  result = storage->GetValue(name, stored);
  if (!Check(135, "storage->GetValue(valueName, var, 0)", result)) return result;
  const auto* number = stored.GetIf<std::uint32_t>();
  if (!number) return qon::eInvalidType;
  value = *number;
  return qon::sOk;
}

void RegistryLocation::Delete(qon::IServiceLocator* locator) const {
  qon::objptr_t<qon::IStorage> storage;
  if (GetRegStorage(locator, base, storage) >= 0) storage->RemoveNode(qon::ToUtf8(sub));
}

RegistryLocation GetUnprotectedKeyLocation(qon::IServiceLocator* locator) {
  return {LoadProductVersionInfo().record.companyRegistryKey,
          u"ProductUpdate_" + ExpandVariableOrThrow(locator, u"%ProductType%")};
}
RegistryLocation GetProtectedKeyLocation() {
  return {LoadProductVersionInfo().GetRegistryRoot(), u"ProductUpdate"};
}
RegistryLocation GetUntypedKeyLocation() {
  return {LoadProductVersionInfo().record.companyRegistryKey, u"ProductUpdate"};
}

namespace detail {

qon::result_t CreateProtectedKey(qon::IServiceLocator* locator) {
  return CreateAnew(locator, GetProtectedKeyLocation(), /*everyoneMayWrite=*/false);
}
qon::result_t CreateUnprotectedKey(qon::IServiceLocator* locator) {
  return CreateAnew(locator, GetUnprotectedKeyLocation(locator), /*everyoneMayWrite=*/true);
}

}  // namespace detail

bool IsWindowsUpdateRebootRequired() {
  windows::RegistryKey key;
  return key.Open(windows::HKEY_LOCAL_MACHINE,
                  u"SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\WindowsUpdate\\Auto "
                  u"Update\\RebootRequired",
                  windows::KEY_READ) == windows::ERROR_SUCCESS;
}

bool IsBatteryLowOrCritical(std::uint8_t batteryFlag) {
  constexpr std::uint8_t kUnknown = 255, kLow = 2, kCritical = 4;
  return batteryFlag != kUnknown && (batteryFlag & (kLow | kCritical));
}

}  // namespace bl::product_update
