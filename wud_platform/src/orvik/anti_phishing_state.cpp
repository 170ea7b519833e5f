#include "wud_platform/src/orvik/anti_phishing_state.h"

#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_manager.h"
#include "platform/tessel/task_names.h"
#include "platform/windows/text_case.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using tessel::task_type::kHttpScan;
using tessel::task_type::kSecureBanking;

// Settings that cannot be read count as off.
template <class Settings>
std::uint32_t ReadFlag(tessel::ITaskManager& tasks, const tessel::ProfileName& profile,
                       std::uint32_t (*getFlag)(const Settings&)) {
  Settings settings;
  return qon::QON_SUCCEEDED(tasks.GetProfileInfo(profile, settings)) ? getFlag(settings) : 0;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<AntiPhishingStateLogic>(0xA8E34D03);

AntiPhishingStateLogic::AntiPhishingStateLogic(LogicEnvironment& environment)
    : Logic(environment, "AntiphishingState") {
  QON_TRACE(Tracer(), 700) << "AntiPhishingStateLogic::AntiPhishingStateLogic";
  Connect(Signals().OnStartup, &AntiPhishingStateLogic::OnStartup);
  Connect(Signals().OnTaskChanged, &AntiPhishingStateLogic::OnTaskSettingsChanged);
}

void AntiPhishingStateLogic::OnStartup(bool) { Read(/*isToBeTold=*/false); }

void AntiPhishingStateLogic::OnTaskSettingsChanged(const tessel::cProfileBase& profile) {
  if (!windows::EqualNoCase(profile.name, kHttpScan) &&
      !windows::EqualNoCase(profile.name, kSecureBanking)) {
    return;
  }
  QON_TRACE(Tracer(), 700) << "Task settings changed: " << profile.name;
  Read(/*isToBeTold=*/true);
}

void AntiPhishingStateLogic::Read(bool isToBeTold) {
  m_readings.Add(isToBeTold);
  m_readings.DeliverAll([this](bool tells) {
    const bool isOn = ComputeState();
    if (std::exchange(m_isOn, isOn) == isOn || !tells) return;
    NotifySinks(&IAntiPhishingStateEvents::OnAntiPhishingStateChanged, isOn);
  });
}

bool AntiPhishingStateLogic::ComputeState() const {
  tessel::ITaskManager& tasks = Environment().GetTM();
  const std::uint32_t httpScan = ReadFlag<tessel::HttpScanTaskSettings>(
      tasks, kHttpScan,
      [](const auto& settings) { return settings.antiPhishing.isAntiPhishingOn; });
  const std::uint32_t orvik = ReadFlag<tessel::OrvikTaskSettings>(
      tasks, kSecureBanking, [](const auto& settings) { return settings.isAntiPhishingOn; });
  QON_TRACE(Tracer(), 700) << "Orvik antiphishing state: " << orvik;
  QON_TRACE(Tracer(), 700) << "HttpScan antiphishing state: " << httpScan;
  return orvik != 0 || httpScan != 0;
}

}  // namespace bl
