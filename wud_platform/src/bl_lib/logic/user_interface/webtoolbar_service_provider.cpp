/*
 * Turns a toolbar's request into the task manager's kAskOpenFromToolbar action, with the given
 * number and a fixed source name, and returns a failure as a result.
 */
#include "webtoolbar_service_provider.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/task_manager.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<WebtoolbarServiceProvider>(0xF61DA3A5, AlsoShownAs({IWebToolbar::iid}));

result_t WebtoolbarServiceProvider::AskToolbarAction(std::int32_t parameter) {
  return Guard([&] {
    tessel::cGuiAction request;
    request.m_nPid = parameter;
    request.source = u"WebToolBar";
    const result_t result = ts_qon::TesselErrorToQonResult(
        Environment().GetTM().AskAction(0, tessel::kAskOpenFromToolbar, request));
    if (qon::QON_SUCCEEDED(result)) return;
    // Guard catches this and returns the result it carries, so an action answered with
    // eAccessDenied gives the caller eAccessDenied.
    throw qon::CheckResultFailedException("logic\\webtoolbar_service_provider", 30, result,
                                          u"AskAction failed");
  });
}

}  // namespace bl
