// What the application control and the cloud reputation network are asked about files. A file is
// signed when a test says so; without patterns nothing is warmed up.
#pragma once

#include <mutex>
#include <set>

#include "platform/product/module_info.h"
#include "platform/product/nyq_requester.h"

namespace fake {

class ModuleInfo final : public qon::Object<product::IModuleInfoProvider,
                                            product::IWarmupFilePatterns, product::INyqRequester> {
 public:
  void SetPatterns(std::vector<std::u16string> patterns);
  void Sign(const std::u16string& path);
  // The files that somebody asked about, since the last time.
  std::vector<std::u16string> TakeFiles();
  int CountRequests() const;

  qon::result_t GetModuleInfoByPath(const std::u16string& path,
                                    product::IModuleInfo** info) override;
  qon::result_t GetPatterns(std::vector<std::u16string>& patterns) override;
  qon::result_t MakeAsyncRequest(const product::FileInfoRequest& request,
                                 product::IRequesterCallback* callback) override;

 private:
  mutable std::mutex m_lock;
  std::vector<std::u16string> m_patterns;
  std::set<std::u16string> m_signed;
  std::vector<std::u16string> m_files;
  int m_requests = 0;
};

// What is known of a file that nobody has signed.
qon::objptr_t<product::IModuleInfo> DescribeFile(const std::u16string& path);

}  // namespace fake
