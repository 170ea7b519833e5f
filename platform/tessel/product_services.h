// What the task manager hands out as task_service::kProductServices: the way of the product's other
// plug-ins to its installer, its user interface and some components. The module provides it itself.
#pragma once

#include <memory>

#include "platform/tessel/records/requests.h"
#include "platform/tessel/root.h"

namespace tessel {

// A session with the installer.
struct IProductService : Object {
  // The product waits for its first steps with the user from here on, as after an installation.
  virtual result_t SetInitMode() { return qon::eNotImplemented; }
  // The list may be null.
  virtual result_t GetTextList(std::uint32_t mode, cTextList* texts) {
    return qon::eNotImplemented;
  }
  virtual result_t GetTextList2(std::uint32_t mode, cTextList* texts) {
    return qon::eNotImplemented;
  }
};

struct IProductServices : Object {
  // `out` is empty after a failure.
  virtual result_t CreateSession(const char16_t* name, std::unique_ptr<IProductService>* out) {
    return qon::eNotImplemented;
  }

  // To the user interface of a process. Whoever wants an answer waits three seconds for it; the
  // pointers for answers may be null.
  virtual result_t SendGuiText(const std::u16string& text, std::uint32_t param1,
                               std::uint32_t* answered, std::uint32_t param2,
                               std::uint32_t processId, const qon::anyptr_t& extra) {
    return qon::eNotImplemented;
  }
  virtual result_t SendGuiCommand(std::uint32_t command, std::uint32_t processId,
                                  std::uint32_t* value) {
    return qon::eNotImplemented;
  }
  virtual result_t SendGuiCommandForText(std::uint32_t command, std::uint32_t processId,
                                         std::u16string* text) {
    return qon::eNotImplemented;
  }
  virtual result_t PostGuiCommand(std::uint32_t processId, std::uint32_t command) {
    return qon::eNotImplemented;
  }

  // Replaces the "<…>" in a text by what they stand for.
  virtual result_t ExpandText(std::u16string* text) { return qon::eNotImplemented; }
  // How far the user interface has come with its start.
  virtual result_t NotifyUiLoaded(std::uint32_t value) { return qon::eNotImplemented; }
  virtual result_t RefreshUiLoadState() { return qon::eNotImplemented; }
  virtual result_t ShouldShowNewsNotifications(std::uint32_t* show) { return qon::eNotImplemented; }

  // The lines of the hosts file that send the product's own requests elsewhere, and their removal.
  virtual result_t CheckHostsFile(cTextList* badLines) { return qon::eNotImplemented; }
  virtual result_t CureHostsFile() { return qon::eNotImplemented; }
  // The user has cleaned up after an advanced disinfection.
  virtual result_t ResetOhvCleanupNeed() { return qon::eNotImplemented; }
};

}  // namespace tessel
