// What the application control says of programs. What the module makes it do stands in the log.
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "platform/product/application_control.h"
#include "platform/testing/call_log.h"
#include "platform/windows/text_case.h"

namespace fake {

class ApplicationControl final
    : public qon::Object<product::IApplicationRegistry, product::ICategoryProvider,
                         product::IHipsServiceStateController, product::IApplicationManager,
                         product::IProcessMonitorStorage> {
 public:
  explicit ApplicationControl(std::shared_ptr<CallLog> calls);
  ~ApplicationControl() override;

  // Programs have no category unless a test gives them one.
  void SetCategory(const std::u16string& path, const product::ICategory::Id& id,
                   std::u16string name);
  // Other programs get numbers from 1000 on.
  void SetId(const std::u16string& name, std::uint32_t id);
  // How often an id was asked for: the maker's rules have thousands of programs.
  int CountIdsAsked() const { return m_idsAsked; }

  qon::result_t GetApplication(const std::u16string& path, qon::IObject** application) override;
  qon::result_t GetCategory(qon::IObject* application, product::ICategory** category) override;
  qon::result_t SetInteractiveMode(bool on) override;
  qon::result_t SetOfflineControl(bool on) override;
  qon::result_t GetApplicationId(const std::u16string& name, std::uint32_t& id) override;
  qon::result_t RemoveApplications() override;
  qon::result_t IsInitialized() override { return m_isInitialized ? qon::sOk : qon::sFalse; }
  qon::result_t SetInitialized() override;

 private:
  struct Category {
    product::ICategory::Id id;
    std::u16string name;
  };
  class CategoryObject;

  const std::shared_ptr<CallLog> m_calls;
  std::atomic<bool> m_isInitialized{false};
  std::atomic<int> m_idsAsked{0};
  std::mutex m_lock;
  std::map<std::u16string, Category, windows::LessNoCase> m_categories;  // by path
  std::map<std::u16string, std::uint32_t, windows::LessNoCase> m_ids;    // by name
  std::uint32_t m_nextId = 1000;
};

}  // namespace fake
