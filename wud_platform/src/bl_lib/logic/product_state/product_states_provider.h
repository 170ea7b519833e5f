// Lets components see and change the items of the product's state.
#pragma once

#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ProductStatesProvider final : public Logic<IProductStates> {
 public:
  explicit ProductStatesProvider(LogicEnvironment& environment) : Logic(environment, nullptr) {}

  result_t GetItems(std::vector<std::string>& items) override;
  result_t IsItemPresent(std::string_view name, bool& present) override;
  result_t CreateWriter(IProductStateWriter** writer) override;
};

}  // namespace bl
