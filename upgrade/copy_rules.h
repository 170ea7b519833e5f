// Which keys and values of old settings an upgrade keeps. The nearest rule above a key or value
// governs it. Letters have no case here.
#pragma once

#include <map>
#include <optional>

#include "upgrade/upgrade_context.h"

namespace bl::upgrade {

// What the rules say of one key.
struct RuleNode {
  std::optional<std::uint32_t> action;             // for the whole key
  std::map<std::u16string, std::uint32_t> values;  // by name, in lower case
  std::map<std::u16string, RuleNode> keys;

  const RuleNode* FindKey(std::u16string_view name) const;
  // Whether something in the key is governed by another action.
  bool Differs(std::uint32_t governing) const;
};

class RuleMap {
 public:
  // A rule for a profile that lies in another profile holds as well when it lies beside that one:
  // versions have moved them.
  explicit RuleMap(const std::vector<CopyRule>& rules);

  // 0 when no rule governs the key, 1 when `action` does, with all that is in it, and 2 when
  // something in it is governed differently.
  int LookupRule(std::u16string_view path, std::uint32_t& action) const;

  // Deletes in a key that the rules begin with.
  void ApplyDeleteRules(tessel::RegistryKey& key) const;

 private:
  void Add(const CopyRule& rule);

  RuleNode m_top;
};

}  // namespace bl::upgrade
