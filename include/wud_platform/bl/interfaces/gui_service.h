// What components of the product ask of its user interface. The host finds this service of the
// module through its locator.
#pragma once

#include <cstdint>
#include <string>

#include "qon/object.h"

namespace tessel {
struct ITaskManager;
}

namespace bl {

struct IGUIService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF59ACDC2;
  virtual qon::result_t Activate() { return qon::eNotImplemented; }
  // In the user interface of the process that the task works for; -1 for any.
  virtual qon::result_t OpenTaskWindow(const std::string& taskName, std::uint32_t taskId,
                                       std::int64_t processId) {
    return qon::eNotImplemented;
  }
  // 0 for no, 1 for yes.
  virtual qon::result_t AskAboutProduct() { return qon::eNotImplemented; }
  virtual qon::result_t Notify(std::uint32_t id, const std::u16string& text = {}) {
    return qon::eNotImplemented;
  }
};

qon::objptr_t<IGUIService> CreateGuiService(tessel::ITaskManager* taskManager);

}  // namespace bl
