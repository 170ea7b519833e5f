/*
 * Passes the start of an advanced disinfection on in two steps: the component's event becomes a
 * product message, and the receipt of that message becomes a notification of the user interface.
 * Only the message joins the two, so one sent from elsewhere reaches the user interface as well.
 */
#include "advanced_disinfection_notification_handler.h"

#include "platform/tessel/messages.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/gui_service.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<AdvancedDisinfectionNotificationHandler>(0x0F58BEDE);

AdvancedDisinfectionNotificationHandler::AdvancedDisinfectionNotificationHandler(
    LogicEnvironment& environment)
    : Logic(environment, "AdvancedDisinfectionNotificationHandler") {
  SubscribeMessages(tessel::kProductClass, MessageTarget::kRoot,
                    [this](const tessel::Message& message) {
                      return message.messageId == tessel::kAdvancedDisinfectionStarted
                                 ? OnAdvancedDisinfectionStartedMessage()
                                 : qon::sOk;
                    });
}

result_t AdvancedDisinfectionNotificationHandler::FinalConstruct() {
  const result_t result = SubscribeEvents<product::IAdvancedDisinfectionEventsSource>(this);
  // Without the event the handler still serves messages sent by others, so a failed subscription
  // is traced and does not stop the construction.
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Cannot subscribe, err = " << qon::ResultText{result};
  }
  return qon::sOk;
}

result_t AdvancedDisinfectionNotificationHandler::OnAdvancedDisinfectionStarted() {
  return Guard([this] {
    const result_t result =
        Environment().SendMessage(tessel::kProductClass, tessel::kAdvancedDisinfectionStarted);
    if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "OnAdvancedDisinfectionStarted: error while sending "
                                  "pm_PRODUCT_ADVANCED_DISINFECTION_STARTED: "
                               << qon::ResultText{result};
    }
    return ts_qon::TesselErrorToQonResult(result);
  });
}

result_t AdvancedDisinfectionNotificationHandler::OnAdvancedDisinfectionStartedMessage() {
  // Looked up for each message, since the service may be registered only later.
  const auto userInterface = qon::TryGetInterface<IGUIService>(GetServiceLocator());
  if (!userInterface) return qon::eUnspecified;
  // The captured pointer keeps the service alive until the call is made.
  m_windows.Add([userInterface] { userInterface->Notify(0); });
  return qon::sOk;
}

}  // namespace bl
