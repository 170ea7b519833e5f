// What the library "cbi.dll" tells of the custom variants of the product. Its list is in the order
// in which it is searched.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace product {

struct BuildDate {
  std::uint32_t year = 2015;
  std::uint32_t month = 3;
  std::uint32_t day = 7;
};

struct RelatedApplication {
  std::uint32_t appId = 0;
  std::string text;
};

struct ApplicationEntryA {
  std::uint32_t number = 0;
  std::string text1, text2;
  std::uint32_t number2 = 0;
};

struct ApplicationEntryB {
  std::uint32_t number = 0;
  std::string text1, text2, text3, text4, text5, text6;
};

struct ApplicationBlock {
  std::string tag;
  std::uint32_t number = 0;
  BuildDate date;  // in local time
  std::uint32_t kind = 0;
  std::uint32_t appId = 0;
  std::string name;
  std::string extraText;
  std::uint32_t flag = 0;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> pairsA, pairsB;
  std::vector<ApplicationEntryA> entriesA;
  std::vector<ApplicationEntryB> entriesB;
  std::vector<RelatedApplication> relatedApplications;
};

struct CustomBuildRecord {
  std::string productType;
  std::string locale;  // empty for all
  ApplicationBlock nonRelease;
  ApplicationBlock release;
  std::vector<std::string> migratableProductTypes;
};

struct CustomBuildInfoVersion {
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  std::uint32_t build = 0;
};

// Exported as "GetAPIs". The path is that of the product's data key, below HKEY_LOCAL_MACHINE.
using GetAPIs = bool(const std::u16string& dataKeyPath, std::vector<CustomBuildRecord>& records,
                     CustomBuildInfoVersion& version);

}  // namespace product
