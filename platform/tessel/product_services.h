// The services of the product that its installer runs: to close programs, to prepare an upgrade.
#pragma once

#include <memory>

#include "platform/tessel/records/requests.h"
#include "platform/tessel/root.h"

namespace tessel {

struct IProductService : Object {
  virtual result_t Run() { return qon::eNotImplemented; }
  virtual result_t GetItems(std::uint32_t list, cTextList& items) { return qon::eNotImplemented; }
};

// What the task manager hands out as task_service::kProductServices.
struct IProductServices : Object {
  // Empty when no service has that name.
  virtual result_t FindService(const std::u16string& name,
                               std::unique_ptr<IProductService>& service) {
    return qon::sOk;
  }
};

}  // namespace tessel
