// The network attack blocker, the firewall with the safety of wireless networks, and secure
// payments.
#include "platform/tessel/task_names.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/secure_payments.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {

using enum EventSeverityEnum;

void SchemaDeclarer::DeclareNetworkAttackBlocker() {
  DeclareComponentTable("NetworkAttackBlocker");
  DeclareMonitoringTaskEvents("NetworkAttackBlocker", tessel::task_type::kNetworkAttackBlocker);
  DeclareEnums<NetworkAttackBlockerProtocol, NetworkAttackBlockerReaction>();

  using Attack = NetworkAttackEvent;
  DeclareEventTable<Attack>(Normal).AddMemberColumns(&Attack::attackerIP, &Attack::localPort,
                                                     &Attack::attackDescription, &Attack::protocol,
                                                     &Attack::reaction);
}

void SchemaDeclarer::DeclareFirewall() {
  DeclareComponentTable("Firewall");
  DeclareMonitoringTaskEvents("Firewall", tessel::task_type::kFirewall);
  DeclareEnums<FirewallNetworkProtocolEnum, FirewallDirectionEnum, FirewallResult>();

  using Packet = FirewallNetworkPacketProcessedEvent;
  DeclareEventTable<Packet>(Medium)
      .AddMemberColumns(&Packet::protocol, &Packet::direction, &Packet::result, &Packet::remoteIP,
                        &Packet::localIP, &Packet::remotePort, &Packet::localPort)
      .AddComputedColumn("appName", ProcessName(&Packet::processId));
  DeclareEventTable<FirewallStartupActivityNotControlledEvent>(Hi);

  DeclareEnums<WifiProtectionNetworkInsecureReason>();
  using Connection = WifiProtectionConnectToNetworkEvent;
  DeclareEventTable<Connection>(Medium).AddMemberColumns(&Connection::reason, &Connection::ssid);
  DeclareEventTable<WifiProtectionUnsecurePasswordTransferEvent>(Medium).AddMemberColumns(
      &WifiProtectionUnsecurePasswordTransferEvent::domain);
}

void SchemaDeclarer::DeclareFerrin() {
  DeclareComponentTable("Ferrin");
  DeclareMonitoringTaskEvents("Ferrin", tessel::task_type::kSecureBanking);
  DeclareEnums<FerrinBrowserTypeEnum, FerrinPhishingDetectSourceEnum, FerrinCertificateVerdictEnum,
               FerrinVulnerabilityReasonEnum, FerrinDnsProtectionActionTypeEnum>();

  DeclareEventTable<FerrinVulnerabilityDetectedEvent>(Hi)
      .AddMemberColumns(&FerrinVulnerabilityDetectedEvent::reason)
      .AddComputedColumn("taskId", kTaskId);
  using Phishing = FerrinPhishingUrlDetectedEvent;
  DeclareEventTable<Phishing>(Hi)
      .AddMemberColumns(&Phishing::url, &Phishing::browserType, &Phishing::detectSource,
                        &Phishing::blocked)
      .AddComputedColumn("taskId", kTaskId);
  using Certificate = FerrinUntrustedCertificateDetectedEvent;
  DeclareEventTable<Certificate>(Hi)
      .AddMemberColumns(&Certificate::url, &Certificate::browserType, &Certificate::extendedVerdict)
      .AddComputedColumn("taskId", kTaskId);
  using Hijack = FerrinDnsHijackDetectedEvent;
  DeclareEventTable<Hijack>(Hi).AddMemberColumns(&Hijack::domainName, &Hijack::ipAddress,
                                                 &Hijack::actionType);
}

}  // namespace bl::reporting
