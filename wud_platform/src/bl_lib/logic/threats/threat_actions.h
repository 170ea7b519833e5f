// The actions on threats, as the anti-malware component and as the questions to the user number
// them.
#pragma once

#include <cstdint>
#include <string>

namespace bl {

// From product::threat_action to tessel::ask_action and back. Actions that the other side does not
// know are left out. The questions do not tell "report only" from "skip": both come back.
std::uint32_t ToAskActions(std::uint32_t threatActions);
std::uint32_t ToThreatActions(std::uint32_t askActions);

// "[0x30 = Cure | Delete]"
std::string ThreatActionsText(std::uint32_t threatActions);

}  // namespace bl
