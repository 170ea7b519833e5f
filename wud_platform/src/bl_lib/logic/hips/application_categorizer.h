// Tells to which category the application control has assigned a program.
#pragma once

#include "platform/product/application_control.h"
#include "wud_platform/bl/interfaces/application_categorizer.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ApplicationCategorizer final : public Logic<IApplicationCategorizer> {
 public:
  explicit ApplicationCategorizer(LogicEnvironment& environment);

  result_t GetApplicationCategory(const std::u16string& path, CategoryId& category) override;

 private:
  result_t FindCategory(const std::u16string& path, CategoryId& category);
  template <class Service>
  qon::objptr_t<Service> GetKept(qon::objptr_t<Service>& kept, qon::ClassId clsid,
                                 std::uint32_t line);

  // Looked up on first use, and guarded by the component's lock.
  qon::objptr_t<product::IApplicationRegistry> m_registry;
  qon::objptr_t<product::ICategoryProvider> m_categories;
};

}  // namespace bl
