#include "wud_platform/src/orvik/anti_phishing_integration.h"

#include "common/address_credentials.h"
#include "platform/tessel/messages.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kDetectTypeNames[] = {"", "Database", "Heuristic", "Cloud"};

PhishingDetectType ToDetectType(std::uint32_t value) {
  return static_cast<PhishingDetectType>(value < std::size(kDetectTypeNames) ? value : 0);
}

}  // namespace

const LogicConstructor kConstructor = Constructs<AntiPhishingIntegrationLogic>(0x2D7CA11D);

AntiPhishingIntegrationLogic::AntiPhishingIntegrationLogic(LogicEnvironment& environment)
    : Logic(environment, "AntiPhishingIntegrationLogic") {
  SubscribeMessages(tessel::kPhishingClass, MessageTarget::kRoot,
                    [this](const tessel::Message& message) {
                      const auto* detection = message.As<tessel::cAPhishExPhishingDetect>();
                      if (detection) OnPhishingDetect(*detection);
                      return 0;
                    });
  SubscribeMessages(
      tessel::kLatePhishingClass, MessageTarget::kRoot,
      [this](const tessel::Message& message) -> result_t {
        const auto* detection = message.As<tessel::cAntiPhishingLateAskAction>();
        const bool isOurs = detection && message.messageId == tessel::kLatePhishingDetected;
        return isOurs ? OnLateDetection(*detection) : 0;
      },
      tessel::ReceiverKind::kDecider);
}

void AntiPhishingIntegrationLogic::OnPhishingDetect(
    const tessel::cAPhishExPhishingDetect& detection) {
  const PhishingDetectType type = ToDetectType(detection.detectType);
  QON_TRACE(Tracer(), 700) << "Phishing detected for url \"" << WithoutCredentials(detection.url)
                           << "\" attack target url \"" << WithoutCredentials(detection.targetUrl)
                           << "\" detect type " << kDetectTypeNames[static_cast<std::size_t>(type)]
                           << " process id " << static_cast<std::int32_t>(detection.processId);
  NotifySinks(&IAntiPhishingEvents::OnPhishingDetected, detection.processId, detection.url,
              detection.targetUrl, type);
}

// Nobody else is to decide about it.
result_t AntiPhishingIntegrationLogic::OnLateDetection(
    const tessel::cAntiPhishingLateAskAction& detection) {
  QON_TRACE(Tracer(), 700) << "Missed phishing detected for url \""
                           << WithoutCredentials(detection.m_sUrl) << "\"";
  NotifySinks(&IAntiPhishingEvents::OnLatePhishingDetected, detection.value796, detection.m_sUrl);
  return 1;
}

}  // namespace bl
