/*
 * Translates sets of actions between the numbering of the anti-malware component and that of the
 * questions to the user, and writes them out for people to read. All three functions walk the same
 * table, so a new row serves both directions and the text at once.
 */
#include "threat_actions.h"

#include <charconv>

#include "platform/product/anti_malware.h"
#include "platform/tessel/records/alerts.h"

namespace bl {
namespace {

namespace ask = tessel::ask_action;
namespace threat = product::threat_action;

// The order of the rows is the order of the names in the text.
constexpr struct {
  const char* name;
  std::uint32_t threatAction;
  std::uint32_t askAction;
} kActions[] = {
    {"ReportOnly", threat::kReportOnly, ask::kReportOnly},
    {"Allow", threat::kAllow, ask::kAllow},
    {"Block", threat::kBlock, ask::kBlock},
    {"Terminate", threat::kTerminate, ask::kTerminate},
    {"Cure", threat::kCure, ask::kCure},
    {"Delete", threat::kDelete, ask::kDelete},
    {"DeleteArchive", threat::kDeleteArchive, ask::kDeleteArchive},
    {"Quarantine", threat::kQuarantine, ask::kQuarantine},
    {"Rollback", threat::kRollback, ask::kRollback},
    {"AddToExclusions", threat::kAddToExclusions, ask::kAddToExclusions},
    {"Skip", threat::kSkip, ask::kSkip},
    {"Backup", threat::kBackup, ask::kBackup},
    {"Cancel", threat::kCancel, ask::kCancel},
    {"AdvancedDisinfection", threat::kAdvancedDisinfection, ask::kAdvancedDisinfection},
};

std::string HexText(std::uint32_t number) {
  // Eight digits hold the largest 32-bit number, ffffffff. to_chars writes no closing zero, hence
  // the string is built from the range.
  char digits[8];
  const auto end = std::to_chars(digits, digits + sizeof digits, number, 16).ptr;
  return "0x" + std::string(digits, end);
}

}  // namespace

std::uint32_t ToAskActions(std::uint32_t threatActions) {
  std::uint32_t result = 0;
  // No early exit, as a set may hold several actions.
  for (const auto& action : kActions) {
    if (threatActions & action.threatAction) result |= action.askAction;
  }
  return result;
}

std::uint32_t ToThreatActions(std::uint32_t askActions) {
  std::uint32_t result = 0;
  for (const auto& action : kActions) {
    if (askActions & action.askAction) result |= action.threatAction;
  }
  return result;
}

std::string ThreatActionsText(std::uint32_t threatActions) {
  std::string names;
  const auto add = [&names](const std::string& name) {
    names += (names.empty() ? "" : " | ") + name;
  };
  // Loses the bits of each row in turn; what is left has no name and is added as one number, so
  // nothing in the set goes untold. An empty set gives "[0x0 = ]".
  std::uint32_t unknown = threatActions;
  for (const auto& action : kActions) {
    if (threatActions & action.threatAction) add(action.name);
    unknown &= ~action.threatAction;
  }
  if (unknown != 0) add(HexText(unknown));
  return "[" + HexText(threatActions) + " = " + names + "]";
}

}  // namespace bl
