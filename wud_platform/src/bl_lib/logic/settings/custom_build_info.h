// Answers for the custom variants in which the product is built. The list of them is the library
// "cbi.dll" in the product's folder, which is loaded on first use and asked anew each time.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "platform/windows/library.h"
#include "wud_platform/bl/interfaces/custom_build_info.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class CustomBuildInfo final : public Logic<ICustomBuildInfo> {
 public:
  explicit CustomBuildInfo(LogicEnvironment& environment);
  ~CustomBuildInfo() override;

  result_t GetCustomBuildInfoVersion(product::CustomBuildInfoVersion& version) override;
  result_t CheckCustomBuildInfoVersion() override;
  result_t GetApplicationId(std::uint32_t& id) override;
  result_t GetCurrentApplicationInfo(BuildApplicationInfo& info) override;
  result_t GetProductTypeByApplicationId(std::uint32_t id, std::string& productType) override;
  result_t GetApplicationInfoByProductType(std::string_view productType,
                                           BuildApplicationInfo& info) override;
  result_t GetApplicationInfoById(std::uint32_t id, BuildApplicationInfo& info,
                                  std::string& productType) override;
  result_t GetMigratableApplicationInfoList(std::string_view productType,
                                            std::vector<BuildApplicationInfo>& list) override;
  result_t GetMigratableProductTypeList(std::string_view productType,
                                        std::vector<std::string>& list) override;
  result_t GetApplicationInfoList(std::string_view productType, std::string_view locale,
                                  std::vector<BuildApplicationInfo>& list) override;

 private:
  using Record = product::CustomBuildRecord;
  using Records = std::vector<Record>;

  product::GetAPIs& RequireLibrary();
  Records LoadRecords();
  std::optional<Record> Find(const std::function<bool(const Record&)>& matches);
  std::optional<Record> FindByProductType(std::string_view productType);
  std::optional<Record> FindByApplicationId(std::uint32_t id);
  std::optional<Record> FindCurrent();
  // From or to the type; nothing when the type itself is not listed.
  std::optional<Records> FindMigratable(std::string_view productType);
  bool IsReleaseBuild() const;
  const product::ApplicationBlock& BlockOf(const Record& record) const;

  // As Guard, and names what could not be found out.
  template <class Subject, class Body>
  result_t GuardRequest(const char* request, const Subject& subject, Body&& body) const;

  std::mutex m_libraryLock;  // guards the next two; held while the library is loaded
  windows::ModuleHandle m_library = nullptr;
  product::GetAPIs* m_getApis = nullptr;
};

}  // namespace bl
