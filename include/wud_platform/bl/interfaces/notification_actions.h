// What the user can do about a notification. A published notification names its actions; the
// component that knows what one means registers it here under that name.
#pragma once

#include <memory>
#include <string>

#include "qon/object.h"
#include "qon/record.h"

namespace bl::notification_center {

// The user interface in which the action was chosen. Takes one of the commands below.
struct IUiExecuter : qon::IObject {
  virtual qon::result_t Execute(qon::RecordRef command) { return qon::eNotImplemented; }
};

// Runs in the caller's thread, several times at once if need be.
class IAction {
 public:
  virtual ~IAction() = default;
  // `flag` is for the user interface.
  virtual qon::result_t Invoke(qon::RecordRef notification, IUiExecuter* ui, bool* flag) = 0;
};

struct IActionRegistry : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x16A16837;
  // "Already exists" when the name is taken; the first action stays.
  virtual qon::result_t RegisterAction(const std::string& id, std::shared_ptr<IAction> action) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t UnregisterAction(const std::string& id) { return qon::eNotImplemented; }
};

struct IActionExecuter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x598A49AD;
  virtual qon::result_t ExecuteAction(const std::string& id, qon::RecordRef notification,
                                      IUiExecuter* ui, bool* flag) {
    return qon::eNotImplemented;
  }
};

// Commands to the user interface: which page it is to open, and with what.
struct KnowledgeBaseCommand {
  static constexpr qon::SerialId serid = 0x71FF4F13;
  std::string page = "KnowledgeBase";
  std::string argument;
  QON_FIELDS(KnowledgeBaseCommand, page, argument)
};
struct ReportCommand {
  static constexpr qon::SerialId serid = 0x7C1A6C02;
  std::string page = "Report";
  std::string argument;  // the report's name
  std::int32_t mode = 2;
  QON_FIELDS(ReportCommand, page, argument, mode)
};
struct OpenFolderCommand {
  static constexpr qon::SerialId serid = 0xB66A65A6;
  std::u16string path;
  QON_FIELDS(OpenFolderCommand, path)
};
struct LaunchVersionUpdateCommand {
  static constexpr qon::SerialId serid = 0xD31AB227;
  QON_FIELDS(LaunchVersionUpdateCommand)
};
struct NewsCommand {
  static constexpr qon::SerialId serid = 0x4F6838E8;
  std::string page = "News";
  QON_FIELDS(NewsCommand, page)
};

}  // namespace bl::notification_center
