// The network attack blocker, the firewall with the safety of wireless networks, and secure
// payments.
#include "reporting/model/records/network.h"
#include "reporting/model/records/secure_payments.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {

using enum EventSeverityEnum;

void SchemaDeclarer::DeclareNetworkAttackBlocker() {
  DeclareComponentTable("NetworkAttackBlocker");
  DeclareMonitoringTask("NetworkAttackBlocker", u"ids");
  DeclareEnums<NetworkAttackBlockerProtocol, NetworkAttackBlockerReaction>();

  using Attack = NetworkAttackEvent;
  DeclareEvent<Attack>(Normal).Columns(&Attack::attackerIP, &Attack::localPort,
                                       &Attack::attackDescription, &Attack::protocol,
                                       &Attack::reaction);
}

void SchemaDeclarer::DeclareFirewall() {
  DeclareComponentTable("Firewall");
  DeclareMonitoringTask("Firewall", u"firewall");
  DeclareEnums<FirewallNetworkProtocolEnum, FirewallDirectionEnum, FirewallResult>();

  using Packet = FirewallNetworkPacketProcessedEvent;
  DeclareEvent<Packet>(Medium)
      .Columns(&Packet::protocol, &Packet::direction, &Packet::result, &Packet::remoteIP,
               &Packet::localIP, &Packet::remotePort, &Packet::localPort)
      .Column("appName", ProcessName(&Packet::processId));
  DeclareEvent<FirewallStartupActivityNotControlledEvent>(Hi);

  DeclareEnums<WifiProtectionNetworkInsecureReason>();
  using Connection = WifiProtectionConnectToNetworkEvent;
  DeclareEvent<Connection>(Medium).Columns(&Connection::reason, &Connection::ssid);
  DeclareEvent<WifiProtectionUnsecurePasswordTransferEvent>(Medium).Columns(
      &WifiProtectionUnsecurePasswordTransferEvent::domain);
}

void SchemaDeclarer::DeclareFerrin() {
  DeclareComponentTable("Ferrin");
  DeclareMonitoringTask("Ferrin", u"Orvik");
  DeclareEnums<FerrinBrowserTypeEnum, FerrinPhishingDetectSourceEnum, FerrinCertificateVerdictEnum,
               FerrinVulnerabilityReasonEnum, FerrinDnsProtectionActionTypeEnum>();

  DeclareEvent<FerrinVulnerabilityDetectedEvent>(Hi)
      .Columns(&FerrinVulnerabilityDetectedEvent::reason)
      .Column("taskId", kTaskId);
  using Phishing = FerrinPhishingUrlDetectedEvent;
  DeclareEvent<Phishing>(Hi)
      .Columns(&Phishing::url, &Phishing::browserType, &Phishing::detectSource, &Phishing::blocked)
      .Column("taskId", kTaskId);
  using Certificate = FerrinUntrustedCertificateDetectedEvent;
  DeclareEvent<Certificate>(Hi)
      .Columns(&Certificate::url, &Certificate::browserType, &Certificate::extendedVerdict)
      .Column("taskId", kTaskId);
  using Hijack = FerrinDnsHijackDetectedEvent;
  DeclareEvent<Hijack>(Hi).Columns(&Hijack::domainName, &Hijack::ipAddress, &Hijack::actionType);
}

}  // namespace bl::reporting
