// Network attacks, the firewall and the safety of wireless networks. Addresses are texts.
#pragma once

#include <optional>
#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

// The protocol numbers above 0 are those of the IP header, such as 6 for TCP and 17 for UDP.
// NetworkAttackBlockerProtocol also takes 0, 2 and 47, which FirewallNetworkProtocolEnum refuses.
// FirewallDirectionEnum is no set of bits, though 3 looks like 1 and 2 together: OutboundStream,
// 5, contains the bit of Inbound, 1, so compare whole values.
REPORT_ENUM(NetworkAttackBlockerProtocol, Undefined = 0, TCP = 6, UDP = 17, ICMP = 1, ICMPv6 = 58,
            IGMP = 2, GRE = 47)
REPORT_ENUM(NetworkAttackBlockerReaction, IpBlocked = 0, IpNotBlocked = 1, IpCannotBeBlocked = 2)
REPORT_ENUM(FirewallNetworkProtocolEnum, ICMP = 1, TCP = 6, UDP = 17, ICMPv6 = 58)
REPORT_ENUM(FirewallDirectionEnum, Inbound = 1, Outbound = 2, InboundOutbound = 3,
            InboundStream = 4, OutboundStream = 5)
REPORT_ENUM(FirewallResult, Allow = 16, Block = 32)
REPORT_ENUM(WifiProtectionNetworkInsecureReason, HomeNetworkWithoutSecurityProtocol = 0,
            HomeNetworkWithVulnerableSecurityProtocol = 1, HomeNetworkWithPopularSsid = 2,
            PublicNetworkWithoutSecurityProtocol = 3,
            PublicNetworkWithVulnerableSecurityProtocol = 4,
            PublicNetworkWithStrongSecurityProtocol = 5)

struct NetworkAttackEvent {
  static constexpr qon::SerialId serid = 0x29C824FD;
  NetworkAttackBlockerProtocol protocol{};
  std::string attackerIP;
  // Empty differs from port 0, and a protocol such as ICMP has no port to give.
  std::optional<std::uint32_t> localPort;
  // Unset, this reads IpBlocked, so an attack without a block has to set it.
  NetworkAttackBlockerReaction reaction{};
  std::u16string attackDescription;
  QON_FIELDS(NetworkAttackEvent, protocol, attackerIP, localPort, reaction, attackDescription)
};

struct FirewallNetworkPacketProcessedEvent {
  static constexpr qon::SerialId serid = 0xA6CC4976;
  // Protocol, direction and result all start at 0, which none of their lists declares.
  FirewallNetworkProtocolEnum protocol{};
  FirewallDirectionEnum direction{};
  FirewallResult result{};
  std::string remoteIP;
  std::string localIP;
  // 16 bits hold every port up to 65535; the attack event above has 32 bits for its port, so
  // copying from there narrows.
  std::uint16_t remotePort = 0;
  std::uint16_t localPort = 0;
  std::uint32_t rule = 0;
  std::uint64_t processId = 0;
  bool flag = false;
  QON_FIELDS(FirewallNetworkPacketProcessedEvent, protocol, direction, result, remoteIP, localIP,
             remotePort, localPort, rule, processId, flag)
};

// Carries no data: that the record exists is the whole message.
struct FirewallStartupActivityNotControlledEvent {
  static constexpr qon::SerialId serid = 0x6D55B380;
  QON_FIELDS(FirewallStartupActivityNotControlledEvent)
};

struct WifiProtectionConnectToNetworkEvent {
  static constexpr qon::SerialId serid = 0x973FED8A;
  // Unset, this reads HomeNetworkWithoutSecurityProtocol, which EnumModel::Check accepts.
  WifiProtectionNetworkInsecureReason reason{};
  std::u16string ssid;
  QON_FIELDS(WifiProtectionConnectToNetworkEvent, reason, ssid)
};

struct WifiProtectionUnsecurePasswordTransferEvent {
  static constexpr qon::SerialId serid = 0xCA06D5E3;
  std::u16string domain;
  QON_FIELDS(WifiProtectionUnsecurePasswordTransferEvent, domain)
};

}  // namespace bl::reporting
