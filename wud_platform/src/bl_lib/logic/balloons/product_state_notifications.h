// Knows by which notification the user is told of each item of the product's state.
#pragma once

#include <map>

#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ProductStateNotifications final : public Logic<IProductStateNotificationMap> {
 public:
  explicit ProductStateNotifications(LogicEnvironment& environment);

  result_t Map(std::string_view item, enNotification& id) override;
  result_t GetStatesByCategory(std::uint32_t category, std::set<std::string>& items) override;

 private:
  void Define(enNotification id, std::initializer_list<std::string_view> items);

  std::map<std::string_view, enNotification> m_ids;
};

}  // namespace bl
