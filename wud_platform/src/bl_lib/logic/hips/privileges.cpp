/*
 * Works out a number from 0 to 11 for the running Windows and tells from a table whether a
 * privilege exists under such a number. GetOsNumber builds it from the version and from whether
 * Windows is 64-bit; IsPrivilegeValid takes it as a bit position in the masks of kPrivileges. The
 * numbering and the masks therefore have to change together.
 */
#include "privileges.h"

#include <algorithm>
#include <iterator>

#include "platform/windows/machine.h"
#include "qon/exception.h"
#include "qon/system.h"

namespace bl::hips {
namespace {

constexpr const char* kSource = "hips/structs/helpers/settings_helpers";

// One bit for each number of a system.
constexpr std::uint16_t kEverywhere = 0xFFF;
// Bits 1 and 3 are clear here, bits 9 and 11 in the next mask.
constexpr std::uint16_t kNotOnOld64Bit = 0xFF5;
constexpr std::uint16_t kNotOnNew64Bit = 0x5FF;
constexpr std::uint16_t kOn32Bit = 0x555;
constexpr std::uint16_t kUpToWindows7 = 0x0FF;
constexpr std::uint16_t kNowhere = 0;

// Numbers without an entry, such as 31 and 44, count as valid nowhere, just like those with
// kNowhere.
constexpr struct {
  std::uint8_t number;
  std::uint16_t systems;
} kPrivileges[] = {
    {1, kEverywhere},     {2, kNotOnOld64Bit},  {3, kNotOnNew64Bit},  {4, kNotOnOld64Bit},
    {5, kEverywhere},     {6, kEverywhere},     {7, kOn32Bit},        {8, kEverywhere},
    {9, kNotOnOld64Bit},  {10, kEverywhere},    {11, kNotOnNew64Bit}, {12, kOn32Bit},
    {13, kOn32Bit},       {14, kNotOnNew64Bit}, {15, kEverywhere},    {16, kEverywhere},
    {17, kEverywhere},    {18, kEverywhere},    {19, kOn32Bit},       {20, kNowhere},
    {21, kOn32Bit},       {22, kNotOnOld64Bit}, {23, kOn32Bit},       {24, kEverywhere},
    {25, kEverywhere},    {26, kUpToWindows7},  {27, kOn32Bit},       {28, kEverywhere},
    {29, kOn32Bit},       {30, kEverywhere},    {32, kOn32Bit},       {33, kOn32Bit},
    {34, kNotOnNew64Bit}, {35, kOn32Bit},       {36, kOn32Bit},       {37, kOn32Bit},
    {38, kOn32Bit},       {39, kOn32Bit},       {40, kOn32Bit},       {41, kOn32Bit},
    {42, kOn32Bit},       {43, kNotOnNew64Bit}, {45, kEverywhere},    {50, kEverywhere},
    {52, kEverywhere},
};
static_assert(std::size(kPrivileges) == 45);

// Expects major version 5, 6 or 10 and gives the even number of a pair. 6.2 and 6.3 share 8.
std::uint32_t GetNumberOf32BitSystem(const qon::OsVersion& version) {
  if (version.major == 5) return 0;
  if (version.major == 10) return 10;
  if (version.minor == 0) return version.servicePack == 0 ? 2 : 4;
  return version.minor == 1 ? 6 : 8;
}

bool Is64BitSystem() {
  bool isWow64 = false;
  // Windows sets this flag for a 32-bit process on 64-bit Windows, so the answer relies on this
  // process being a 32-bit one.
  if (windows::IsWow64Process(windows::GetCurrentProcessId(), isWow64)) return isWow64;
  throw qon::SystemException(kSource, 738, std::u16string());
}

}  // namespace

std::uint32_t GetOsNumber() {
  qon::OsVersion version;
  qon::CheckResult(qon::GetOsVersion(version), kSource, 735);
  const bool is64Bit = Is64BitSystem();
  const bool isKnown = version.major == 5 || version.major == 6 || version.major == 10;
  // The bool adds 0 or 1: 6.1 on 64-bit gives 6 + 1 = 7. Other major versions get 1 whatever the
  // bitness.
  return isKnown ? GetNumberOf32BitSystem(version) + is64Bit : 1;
}

bool IsPrivilegeValid(std::uint32_t privilege, std::uint32_t osNumber) {
  const auto found = std::find_if(std::begin(kPrivileges), std::end(kPrivileges),
                                  [=](const auto& p) { return p.number == privilege; });
  // Privilege 2 on system 3: 0xFF5 >> 3 is 0x1FE, whose lowest bit is 0, so it is not valid.
  return found != std::end(kPrivileges) && (found->systems >> osNumber & 1);
}

}  // namespace bl::hips
