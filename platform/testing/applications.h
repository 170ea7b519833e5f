// The application control's memory of programs.
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "platform/product/application_info.h"

namespace fake {

using qon::result_t;

// Knows the system and the programs that a test adds.
class Applications final
    : public qon::Object<product::IApplicationInfoProvider, product::IApplicationId> {
 public:
  Applications();
  ~Applications() override;

  void Add(product::ApplicationRecord application);
  std::atomic<std::uint32_t> productId{1101};

  result_t GetInfo(std::uint64_t id, product::ApplicationRecord& record) override;
  result_t GetIdByPath(const std::u16string& path, std::uint64_t& id) override;
  result_t GetApplicationId(std::uint32_t& id) override { return id = productId, qon::sOk; }

 private:
  std::mutex m_lock;
  std::map<std::uint64_t, product::ApplicationRecord> m_applications;
};

}  // namespace fake
