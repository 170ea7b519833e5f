#include "platform/tessel/records/detections.h"

#include <arpa/inet.h>

QON_RECORD(tessel::TesselObjectInfo)
QON_RECORD(tessel::cDetectObjectInfo)
QON_RECORD(tessel::cDetectObjectInfoEx)
QON_RECORD(tessel::cInfectedObjectInfo)
QON_RECORD(tessel::TesselIpAddress)
QON_RECORD(tessel::cNetworkAttackInfo)
QON_RECORD(tessel::cMalwareUrlEvent)
QON_RECORD(tessel::cPhishingUrlEvent)
QON_RECORD(tessel::cAPhishExPhishingDetect)
QON_RECORD(tessel::cFirewallPacketInfo)
QON_RECORD(tessel::cFirewallPacketInfoEx)
QON_RECORD(tessel::cAntiBannerUrl)
QON_RECORD(tessel::cAntiSpamMessage)
QON_RECORD(tessel::cNetworkGuardEvent)
QON_RECORD(tessel::cProtectionNotify)

namespace tessel {

std::string TesselIpAddress::ToText() const {
  char text[INET6_ADDRSTRLEN] = "";
  if (version == 4) {
    const std::uint32_t address = htonl(v4);
    inet_ntop(AF_INET, &address, text, sizeof(text));
  }
  if (version != 6) return text;
  inet_ntop(AF_INET6, v6.data(), text, sizeof(text));
  return zone.empty() ? text : std::string(text) + '%' + zone;
}

}  // namespace tessel
