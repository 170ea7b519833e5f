#include "upgrade/copy_rules.h"

#include <stdexcept>

#include "platform/tessel/path_components.h"
#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using tessel::PathComponents;
using tessel::RegistryKey;

constexpr std::u16string_view kProfiles = u"/profiles/";

PathComponents Names(std::u16string_view path) { return PathComponents(path, u"/\\"); }

std::u16string Describe(const CopyRule& rule) {
  std::u16string text = rule.path;
  std::replace(text.begin(), text.end(), u'/', u'\\');
  qon::filesystem::SetTrailingPathSeparator(text, true);
  return rule.value.empty() ? text : text + u'.' + rule.value;
}

// The rules for the profile that the rule names below the second "profiles" of its path, and so on:
// for the place beside the first one.
void GenerateRules(const RuleMap& given, const CopyRule& rule, std::vector<CopyRule>& generated) {
  std::u16string path = rule.path;
  std::replace(path.begin(), path.end(), u'\\', u'/');
  std::size_t found = path.find(kProfiles);
  if (found == path.npos) return;
  const std::u16string prefix = path.substr(0, found + kProfiles.size());
  while ((found = path.find(kProfiles, found + 1)) != path.npos) {
    const std::size_t start = found + kProfiles.size();
    const std::size_t end = std::min(path.find(u'/', start), path.size());
    std::uint32_t action = CopyRule::kCopy;
    given.LookupRule(std::u16string_view(path).substr(0, end), action);
    generated.push_back({prefix + path.substr(start, end - start), {}, action});
    generated.push_back({prefix + path.substr(start), rule.value, rule.action});
  }
}

// `path` leads to the key.
void Prune(RegistryKey& key, const RuleNode& rules, std::uint32_t action,
           const std::u16string& path) {
  const auto word = [](std::uint32_t governing) {
    return governing == CopyRule::kCopy ? "Keeping" : "Deleting";
  };
  key.values.EraseIf([&](const tessel::RegistryValue& value) {
    std::uint32_t governing = action;
    if (!rules.values.empty()) {
      const auto own = rules.values.find(windows::ToLowerCopy(value.name));
      if (own != rules.values.end()) governing = own->second;
    }
    TraceFormatted(nullptr, 500, "UPGR\t%s path %S value %S", word(governing), path.c_str(),
                   value.name.c_str());
    return governing != CopyRule::kCopy;
  });
  key.keys.EraseIf([&](RegistryKey& child) {
    const RuleNode* own = rules.FindKey(child.name);
    const std::uint32_t governing = own ? own->action.value_or(action) : action;
    const std::u16string childPath = path + u'\\' + child.name;
    if (own && own->Differs(governing)) {
      Prune(child, *own, governing, childPath);
      return false;
    }
    TraceFormatted(nullptr, 500, "UPGR\t%s whole branch %S", word(governing), childPath.c_str());
    return governing != CopyRule::kCopy;
  });
}

}  // namespace

const RuleNode* RuleNode::FindKey(std::u16string_view name) const {
  if (keys.empty()) return nullptr;
  const auto found = keys.find(windows::ToLowerCopy(name));
  return found == keys.end() ? nullptr : &found->second;
}

bool RuleNode::Differs(std::uint32_t governing) const {
  return std::any_of(values.begin(), values.end(),
                     [=](const auto& value) { return value.second != governing; }) ||
         std::any_of(keys.begin(), keys.end(), [=](const auto& key) {
           return key.second.action.value_or(governing) != governing ||
                  key.second.Differs(governing);
         });
}

RuleMap::RuleMap(const std::vector<CopyRule>& rules) {
  for (const CopyRule& rule : rules) Add(rule);
  std::vector<CopyRule> generated;
  for (const CopyRule& rule : rules) GenerateRules(*this, rule, generated);
  for (const CopyRule& rule : generated) {
    TraceFormatted(nullptr, 500, "UPGR\tGenerated rule %S -> %s", Describe(rule).c_str(),
                   rule.action == CopyRule::kCopy ? "copy" : "skip");
    Add(rule);
  }
}

void RuleMap::Add(const CopyRule& rule) {
  if (rule.path.empty()) throw std::logic_error("key path is empty");
  RuleNode* node = &m_top;
  PathComponents names = Names(rule.path);
  for (auto name = names.Next(); !name.empty(); name = names.Next()) {
    node = &node->keys[windows::ToLowerCopy(name)];
  }
  if (rule.value.empty()) {
    node->action = rule.action;
  } else {
    node->values[windows::ToLowerCopy(rule.value)] = rule.action;
  }
}

int RuleMap::LookupRule(std::u16string_view path, std::uint32_t& action) const {
  std::optional<std::uint32_t> governing;
  const RuleNode* node = &m_top;
  PathComponents names = Names(path);
  for (auto name = names.Next(); node && !name.empty(); name = names.Next()) {
    node = node->FindKey(name);
    if (node && node->action) governing = node->action;
  }
  if (!governing) return 0;
  action = *governing;
  return node && node->Differs(action) ? 2 : 1;
}

void RuleMap::ApplyDeleteRules(RegistryKey& key) const {
  const RuleNode* rules = m_top.FindKey(key.name);
  if (rules) Prune(key, *rules, rules->action.value_or(CopyRule::kCopy), key.name);
}

}  // namespace bl::upgrade
