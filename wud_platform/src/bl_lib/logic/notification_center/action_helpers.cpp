/*
 * Wraps plain functions as actions and ties their registration to the life of an object. Both
 * factories build the same FunctionAction; the one difference is whether it holds a notification
 * type to insist on. ActionsRegistrator passes actions on to the registry, remembers the names
 * that were accepted and takes them back in its destructor.
 */
#include "action_helpers.h"

#include <optional>

#include "qon/exception.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::notification_center {
namespace {

constexpr const char* kSource = "ferrin\\src\\bl_fe\\logic\\notification_center\\action_helpers";

// With notifications of one type, or with any and without one.
class FunctionAction final : public IAction {
 public:
  using Act = std::function<qon::result_t(qon::RecordRef, IUiExecuter*)>;

  FunctionAction(std::optional<qon::SerialId> type, bool flag, Act act)
      : m_type(type), m_flag(flag), m_act(std::move(act)) {}

  qon::result_t Invoke(qon::RecordRef notification, IUiExecuter* ui, bool* flag) override {
    // Without a type the notification is not looked at, so an empty one passes. After a refusal
    // the flag is left as the caller set it and the function is not called.
    if (m_type && !Accepts(notification)) return qon::eInvalidArgument;
    // Written before the function runs, so the caller has the flag even when the action fails.
    if (flag) *flag = m_flag;
    return m_act(notification, ui);
  }

 private:
  bool Accepts(qon::RecordRef notification) const {
    const auto tracer = ModuleTracer();
    // The order matters: the type is read through the notification, so && must stop at an empty
    // one first.
    return qon::TraceFailedCheck(tracer.Get(), kSource, 33, "notificationRaw.IsValid()",
                                 bool(notification)) &&
           qon::TraceFailedCheck(tracer.Get(), kSource, 34,
                                 "notificationRaw.GetSerId() == ((qon::types::serid_t)"
                                 "(qon::SerObjId_Unqualified<NotificationType>::eIID))",
                                 notification.Type()->serid == m_type);
  }

  const std::optional<qon::SerialId> m_type;
  const bool m_flag;
  const Act m_act;
};

}  // namespace

std::shared_ptr<IAction> MakeAction(bool flag, std::function<qon::result_t(IUiExecuter*)> act) {
  return std::make_shared<FunctionAction>(
      std::nullopt, flag,
      [act = std::move(act)](qon::RecordRef, IUiExecuter* ui) { return act(ui); });
}

std::shared_ptr<IAction> MakeTypedAction(
    qon::SerialId notificationType, bool flag,
    std::function<qon::result_t(qon::RecordRef, IUiExecuter*)> act) {
  return std::make_shared<FunctionAction>(notificationType, flag, std::move(act));
}

ActionsRegistrator::ActionsRegistrator(qon::objptr_t<IActionRegistry> registry)
    : m_registry(std::move(registry)) {}

ActionsRegistrator::~ActionsRegistrator() {
  // Removes the names in the reverse order of their registration.
  for (auto id = m_registered.rbegin(); id != m_registered.rend(); ++id) {
    m_registry->UnregisterAction(*id);
  }
}

qon::result_t ActionsRegistrator::Register(const std::string& id, std::shared_ptr<IAction> action) {
  const qon::result_t result = m_registry->RegisterAction(id, std::move(action));
  // A refused name belongs to somebody else's action. Remembering it would make the destructor
  // remove that action.
  if (qon::QON_SUCCEEDED(result)) m_registered.push_back(id);
  return result;
}

}  // namespace bl::notification_center
