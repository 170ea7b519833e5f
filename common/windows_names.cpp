/*
 * Looks up the major and minor number in a fixed table; the product type then picks the column, so
 * 6.1 is "7" for a workstation and "2008 R2" for the rest.
 */
#include "common/windows_names.h"

namespace bl {

const char16_t* FindWindowsName(const windows::OsVersion& version) {
  static constexpr struct {
    std::uint32_t major, minor;
    const char16_t *workstation, *server;
  } kNames[] = {
      {5, 0, u"2000", u"2000"}, {5, 1, u"XP", u"XP"},  {6, 0, u"Vista", u"2008"},
      {6, 1, u"7", u"2008 R2"}, {6, 2, u"8", u"2012"}, {6, 3, u"8.1", u"2012 R2"},
      {10, 0, u"10", u"2015"},
  };
  for (const auto& name : kNames) {
    if (name.major == version.major && name.minor == version.minor) {
      return version.productType == kWorkstation ? name.workstation : name.server;
    }
  }
  return nullptr;
}

}  // namespace bl
