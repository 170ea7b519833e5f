// What the update of the product asks of the machine and of the product's variables, and the places
// in the registry where a setup program tells how it went.
#pragma once

#include <array>
#include <string>

#include "platform/qon/service_locator.h"
#include "qon/record.h"

namespace bl::product_update {

// Of the setup program of a new version. As much must be free before it is downloaded.
inline constexpr std::uint64_t kMaximumSetupSize = 480ull << 20;

// Never fails: what goes wrong is traced in place of the record.
void TraceAsXml(qon::RecordRef record);

// The value of a variable, as "%PCID%". "Not found" for an unknown one.
qon::result_t ExpandVariable(qon::IServiceLocator* locator, const std::u16string& name,
                             std::u16string& value);
std::u16string ExpandVariableOrThrow(qon::IServiceLocator* locator, const std::u16string& name);

// In a test everything is due within a minute. It is one for as long as the process runs.
bool IsProductUpdateTest(qon::IServiceLocator* locator);
bool ShouldShowNewAgreements(qon::IServiceLocator* locator);
// Minutes after the start of the system.
std::uint32_t GetProductUpdateStartDelay(qon::IServiceLocator* locator);
std::uint32_t GetPcType(qon::IServiceLocator* locator);
// Spreads machines evenly. Throws when the machine's id is missing or malformed.
std::uint32_t GetPcidHash(qon::IServiceLocator* locator);

// Takes hexadecimal digits in pairs, in the order of the text, whatever stands between them.
std::array<std::uint8_t, 16> ParseGuidText(std::u16string_view text);
// Of a locale as "de-AT".
bool IsLanguageDeRuJa(std::u16string_view locale);
// Versions as "16.0.1.596"; what is missing or unreadable is 0.
bool IsVersionLower(const std::u16string& first, const std::u16string& second);
// The four numbers with 16 bits each, the first one highest.
std::uint64_t PackVersion(const std::u16string& version);

// A key of the local machine, below `base`.
struct RegistryLocation {
  std::u16string base;
  std::u16string sub;

  std::u16string KeyPath() const;
  // Gives a number that is stored there.
  qon::result_t ReadDwordValue(qon::IServiceLocator* locator, const char* name,
                               std::uint32_t& value) const;
  void Delete(qon::IServiceLocator* locator) const;
  // By which a setup program learns of the place.
  std::u16string MakeResultKeySwitch() const { return u" /r" + KeyPath(); }
};
// A setup that the user starts may write to the first one only.
RegistryLocation GetUnprotectedKeyLocation(qon::IServiceLocator* locator);
RegistryLocation GetProtectedKeyLocation();
RegistryLocation GetUntypedKeyLocation();

namespace detail {
// Both make the key anew.
qon::result_t CreateProtectedKey(qon::IServiceLocator* locator);
qon::result_t CreateUnprotectedKey(qon::IServiceLocator* locator);
}  // namespace detail

bool IsWindowsUpdateRebootRequired();
// False while nobody knows.
bool IsBatteryLowOrCritical(std::uint8_t batteryFlag);

}  // namespace bl::product_update
