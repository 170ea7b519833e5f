// Settings as the upgrade sees them, whether they lie in the file of an older version or in the
// product's profiles: a tree of keys with a cursor.
//
//   context.SelectPath(u"Product");
//   context.OpenRelative(u"settings");
//   context.GetValue(u"SettingsVersion", value);
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/tessel/registry.h"
#include "qon/record.h"
#include "qon/result.h"

namespace bl::upgrade {

using qon::result_t;
using tessel::SettingsValue;

// A success without a change.
inline constexpr result_t kNothingToDo = 3;

struct CopyRule {
  enum Action : std::uint32_t { kCopy = 0, kSkip = 1 };
  std::u16string path;   // begins with the name of the key that the rules are applied to
  std::u16string value;  // empty: the rule is about the whole key
  std::uint32_t action = kCopy;
};

// Names in a path stand between '\\', '/' or ','. Without a current key operations answer "not
// found".
class IUpgradeContext {
 public:
  virtual ~IUpgradeContext() = default;

  // The names from the top down to the current key; empty while there is none.
  virtual const std::u16string& CurrentPath() const = 0;

  virtual result_t GetSettingsVersion(std::uint8_t& version) { return qon::eNoImplementation; }

  // Looks for the path anywhere in the tree, from the top down and whatever the case. What it leads
  // to is selected and current.
  virtual result_t SelectPath(std::u16string_view path) = 0;
  // Goes from the selected key down the path, whose names are exact.
  virtual result_t OpenRelative(std::u16string_view path) = 0;
  virtual result_t ResetToSelected() = 0;

  // "Unexpected" for a value without bytes.
  virtual result_t GetValue(std::u16string_view name, SettingsValue& value) = 0;
  virtual result_t SetValue(std::u16string_view name, const SettingsValue& value) = 0;
  virtual result_t DeleteValue(std::u16string_view name) { return qon::eNoImplementation; }
  // Copies a value of the current key to a path that begins at the top. Missing keys are made.
  virtual result_t CopyValue(std::u16string_view name, std::u16string_view targetPath,
                             std::u16string_view targetName) {
    return qon::eNoImplementation;
  }

  // The current branch becomes what is below the registry's top.
  virtual result_t CopyCurrentTo(tessel::TesselRegistry& target) { return qon::eNoImplementation; }
  // Lays the source's current branch over the own one: what only the own one has stays.
  virtual result_t ReplaceFrom(IUpgradeContext& source) = 0;
  virtual result_t AddChildFrom(IUpgradeContext& source, std::u16string_view name) {
    return qon::eNoImplementation;
  }
  virtual result_t CreateChild(std::u16string_view name) { return qon::eNoImplementation; }
  virtual result_t DeleteChild(std::u16string_view name) { return qon::eNoImplementation; }

  // Deletes in the current branch what the rules skip. The first rule is about the branch itself.
  virtual result_t ApplyRules(const std::vector<CopyRule>& rules) = 0;
  // Moves the profiles below the current key to where `layout` has those of the same names.
  virtual result_t MoveProfiles(IUpgradeContext& layout) { return qon::eNoImplementation; }

  // Structures of the older framework, by their serial ids.
  virtual result_t LoadStruct(qon::SerialId id, qon::anyptr_t& structure) = 0;
  virtual result_t StoreStruct(std::u16string_view name, const qon::RecordRef& structure) {
    return qon::eNoImplementation;
  }
  virtual result_t LoadArray(qon::SerialId id, std::vector<qon::anyptr_t>& elements) = 0;
  virtual result_t StoreArray(qon::SerialId id, const std::vector<qon::anyptr_t>& elements) = 0;
  // The current key is a list and takes the elements of the source's current key.
  virtual result_t LoadArrayFrom(IUpgradeContext& source) { return qon::eNoImplementation; }

  // From here on until another key is opened, values are those of the selected element of the
  // current key.
  virtual result_t BeginElements(std::uint32_t& count) { return qon::eNoImplementation; }
  virtual result_t SelectElement(std::uint32_t index) { return qon::eNoImplementation; }

  // These answer "not implemented" without a current key.
  virtual result_t ListChildren(std::vector<std::u16string>& names) = 0;
  virtual result_t ListValueNames(std::vector<std::u16string>& names) {
    return qon::eNoImplementation;
  }
  // Adds the names of all profiles of the tree.
  virtual result_t CollectProfileNames(std::set<std::u16string>& names) {
    return qon::eNoImplementation;
  }
};

}  // namespace bl::upgrade
