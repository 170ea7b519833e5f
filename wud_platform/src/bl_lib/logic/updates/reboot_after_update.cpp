#include "reboot_after_update.h"

#include "platform/windows/text_case.h"
#include "qon/datetime.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

enum RebootStatus : std::uint32_t {
  RebootStatusSkins = 1,
  RebootStatusGui = 2,
  RebootStatusService = 4,
  RebootStatusOs = 8,
};

constexpr struct {
  std::u16string_view text;
  RebootStatus status;
} kKeywords[] = {{u"RESTART_SKINS", RebootStatusSkins},
                 {u"RESTART_GUI", RebootStatusGui},
                 {u"RESTART_SERVICE", RebootStatusService},
                 {u"RESTART_OS", RebootStatusOs}};

std::uint32_t ParseKeywords(std::u16string_view keywords) {
  const std::u16string text = windows::ToUpper(keywords);
  std::uint32_t status = 0;
  for (const auto& keyword : kKeywords) {
    if (text.find(keyword.text) != text.npos) status |= keyword.status;
  }
  return status;
}

void LowerTo(std::uint64_t& time, std::uint64_t other) {
  if (time == 0 || other < time) time = other;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<RebootAfterUpdate, IRebootManager>(0x6DFBA59D);

RebootAfterUpdate::RebootAfterUpdate(LogicEnvironment& environment,
                                     qon::objptr_t<IRebootManager> rebootManager)
    : Logic(environment, "RebootAfterUpdate"), m_rebootManager(std::move(rebootManager)) {}

result_t RebootAfterUpdate::FinalConstruct() {
  SubscribeEvents<product::IUpdateProcessEventsSource>(this);
  return qon::sOk;
}

result_t RebootAfterUpdate::IsRebootRequested(bool& requested) {
  requested = m_rebootRequested;
  return qon::sOk;
}

result_t RebootAfterUpdate::OnUpdateStarted() {
  std::scoped_lock lock(Lock());
  m_requests.clear();
  return qon::sOk;
}

result_t RebootAfterUpdate::OnUpdateReport(const product::UpdateReport& report) {
  return Guard([&] {
    const std::u16string& id = report.component;
    QON_TRACE(Tracer(), 700) << "Component [" << id << "] updated";
    const RebootRequest request = MakeRequest(report);
    if (request.status != 0) m_rebootRequested = true;
    if (request.status & RebootStatusOs) {
      QON_TRACE(Tracer(), 700) << "Set next reboot OS request time for '" << id
                               << "': " << qon::datetime_t{request.osTime};
    }
    if (request.status & RebootStatusService) {
      QON_TRACE(Tracer(), 700) << "Set next reboot service request time for '" << id
                               << "': " << qon::datetime_t{request.serviceTime};
    }
    if (request.status & (RebootStatusSkins | RebootStatusGui)) {
      QON_TRACE(Tracer(), 700) << "Gui will be restarted";
    }
    std::scoped_lock lock(Lock());
    m_requests.push_back(request);
  });
}

RebootAfterUpdate::RebootRequest RebootAfterUpdate::MakeRequest(
    const product::UpdateReport& report) const {
  using qon::in_file_time::kSecond;
  const std::uint64_t now = qon::GetCurrentUtcTime();
  RebootRequest request{report.component};
  for (const product::UpdateReportEntry& entry : report.entries) {
    if (entry.needsRestart == 0) continue;
    const std::uint64_t time = now + entry.delay / kSecond * kSecond;
    const bool isForAll = entry.restartKeywords.empty();
    const std::uint32_t status = ParseKeywords(entry.restartKeywords);
    if (isForAll || status & RebootStatusService) LowerTo(request.serviceTime, time);
    if (isForAll || status & RebootStatusOs) LowerTo(request.osTime, time);
    request.status |= status;
    if (isForAll && windows::EqualNoCase(report.component, u"QIV16")) {
      request.status |= RebootStatusOs;
    }
  }
  if (request.serviceTime != 0) {
    QON_TRACE(Tracer(), 700) << "New reboot service time: " << qon::datetime_t{request.serviceTime};
  }
  if (request.osTime != 0) {
    QON_TRACE(Tracer(), 700) << "New reboot os time: " << qon::datetime_t{request.osTime};
  }
  return request;
}

// What all components of the update want together.
RebootAfterUpdate::RebootRequest RebootAfterUpdate::GetWholeRequest() {
  RebootRequest whole;
  std::scoped_lock lock(Lock());
  for (const RebootRequest& request : m_requests) {
    if (request.status == 0) continue;
    whole.components.append(whole.components.empty() ? u"" : u", ").append(request.components);
    whole.status |= request.status;
    if (request.status & RebootStatusService) {
      QON_TRACE(Tracer(), 700) << "RebootStatusService, time: "
                               << qon::datetime_t{request.serviceTime};
      LowerTo(whole.serviceTime, request.serviceTime);
    }
    if (request.status & RebootStatusOs) {
      QON_TRACE(Tracer(), 700) << "RebootStatusOs, time: " << qon::datetime_t{request.osTime};
      LowerTo(whole.osTime, request.osTime);
    }
  }
  return whole;
}

result_t RebootAfterUpdate::OnUpdateFinished(std::uint32_t) {
  return Guard([&] {
    const RebootRequest request = GetWholeRequest();
    if (request.status == 0) return;
    QON_TRACE(Tracer(), 700) << "Received reboot request from components: " << request.components
                             << " RebootStatus: " << request.status;
    const bool restartsOs = request.status & RebootStatusOs;
    if (restartsOs) m_rebootManager->SetOsRebootTime(request.osTime);
    if (request.status & (RebootStatusSkins | RebootStatusGui)) m_rebootManager->RestartGui();
    // An earlier reboot restarts the service, too.
    const bool restartsWithOs = restartsOs && request.osTime < request.serviceTime;
    if (request.status & RebootStatusService && !restartsWithOs) {
      m_rebootManager->SetServiceRestartTime(request.serviceTime);
    }
  });
}

}  // namespace bl
