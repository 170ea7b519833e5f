// The custom variants in which the product is built: editions, partners' builds, releases and what
// precedes them. Operations answer "not found" for what the list of variants does not hold.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/product/custom_build.h"
#include "qon/object.h"

namespace bl {

// What product::ApplicationBlock says of an application, with a time in place of the date.
struct BuildApplicationInfo {
  std::string tag;
  std::uint32_t number = 0;
  std::uint64_t dateUtc = 0;  // a file time
  std::uint32_t kind = 0;     // 1, 2 or 0 for others
  std::uint32_t appId = 0;
  std::string name;
  std::string extraText;
  bool flag = false;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> pairsA, pairsB;
  std::vector<product::ApplicationEntryA> entriesA;
  std::vector<product::ApplicationEntryB> entriesB;
  std::vector<product::RelatedApplication> relatedApplications;
};

// An application is found by its own id and by those of its related ones.
struct ICustomBuildInfo : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDC2F2BDB;
  virtual qon::result_t GetCustomBuildInfoVersion(product::CustomBuildInfoVersion& version) {
    return qon::eNotImplemented;
  }
  // 0 when the list has the version that this product knows.
  virtual qon::result_t CheckCustomBuildInfoVersion() { return qon::eNotImplemented; }
  // Of the running product.
  virtual qon::result_t GetApplicationId(std::uint32_t& id) { return qon::eNotImplemented; }
  virtual qon::result_t GetCurrentApplicationInfo(BuildApplicationInfo& info) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetProductTypeByApplicationId(std::uint32_t id, std::string& productType) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetApplicationInfoByProductType(std::string_view productType,
                                                        BuildApplicationInfo& info) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetApplicationInfoById(std::uint32_t id, BuildApplicationInfo& info,
                                               std::string& productType) {
    return qon::eNotImplemented;
  }
  // These three add to the list. The first two: what the type can migrate from or to.
  virtual qon::result_t GetMigratableApplicationInfoList(std::string_view productType,
                                                         std::vector<BuildApplicationInfo>& list) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetMigratableProductTypeList(std::string_view productType,
                                                     std::vector<std::string>& list) {
    return qon::eNotImplemented;
  }
  // Every variant of the type for the locale; none is no failure.
  virtual qon::result_t GetApplicationInfoList(std::string_view productType,
                                               std::string_view locale,
                                               std::vector<BuildApplicationInfo>& list) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
