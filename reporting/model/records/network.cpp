/*
 * Applies QON_RECORD to the events of network attacks, the firewall and the protection of wireless
 * networks.
 */
#include "reporting/model/records/network.h"

QON_RECORD(bl::reporting::NetworkAttackEvent)
QON_RECORD(bl::reporting::FirewallNetworkPacketProcessedEvent)
QON_RECORD(bl::reporting::FirewallStartupActivityNotControlledEvent)
QON_RECORD(bl::reporting::WifiProtectionConnectToNetworkEvent)
QON_RECORD(bl::reporting::WifiProtectionUnsecurePasswordTransferEvent)
