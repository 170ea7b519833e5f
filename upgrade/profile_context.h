// The product's profiles as a tree of keys, through which the upgrade writes into the record that
// it was given:
//
//   Product                    enabled, level and the rest of the profile's configuration
//     settings                 the fields of its settings; records and lists in them are keys
//     profiles
//       Protection             and so on
//
// Settings that a profile of the record shares with others are copied first.
#pragma once

#include "platform/tessel/records/profile.h"
#include "upgrade/tree_context.h"

namespace bl::upgrade {

// A profile, the key "profiles", or a part of a profile's settings.
class ProfileNode {
 public:
  ProfileNode() = default;
  explicit ProfileNode(tessel::cProfileTree& profile);

  explicit operator bool() const { return m_kind != Kind::kNone; }
  std::u16string_view Name() const { return m_name; }
  ProfileNode Child(std::u16string_view name) const;
  template <class Predicate>
  ProfileNode FindChild(Predicate&& predicate) const {
    for (ProfileNode& child : Children()) {
      if (predicate(child)) return std::move(child);
    }
    return {};
  }
  std::vector<ProfileNode> Children() const;

  // Null for a name that stands for no value.
  const qon::Field* FindValue(std::u16string_view name) const;
  // Empty for a list, and for settings that aren't there.
  qon::RecordRef Record() const;
  // Null for everything but a list of records.
  const qon::ValueType* ListType() const;
  void* List() const { return m_value; }

  // Lays a branch over what is here. `path` leads here, for the traces.
  void Read(const tessel::RegistryKey& key, const std::u16string& path) const;

 private:
  enum class Kind { kNone, kProfile, kProfiles, kField };
  ProfileNode(Kind kind, std::u16string_view name, void* value,
              const qon::ValueType* type = nullptr);

  Kind m_kind = Kind::kNone;
  std::u16string m_name;
  const qon::ValueType* m_type = nullptr;  // of a field
  void* m_value = nullptr;
};

class ProfileContext final : public TreeContext<ProfileNode> {
 public:
  // The record must live as long as the context.
  result_t LoadFromProfile(tessel::cProfileTree* profile);

  result_t GetValue(std::u16string_view name, SettingsValue& value) override;
  result_t SetValue(std::u16string_view name, const SettingsValue& value) override;
  result_t ReplaceFrom(IUpgradeContext& source) override;
  // What is written here was pruned before.
  result_t ApplyRules(const std::vector<CopyRule>&) override { return qon::sOk; }
  result_t LoadStruct(qon::SerialId id, qon::anyptr_t& structure) override;
  result_t LoadArray(qon::SerialId id, std::vector<qon::anyptr_t>& elements) override;
  result_t StoreArray(qon::SerialId id, const std::vector<qon::anyptr_t>& elements) override;
  result_t LoadArrayFrom(IUpgradeContext& source) override;
  result_t ListChildren(std::vector<std::u16string>& names) override;

 private:
  ProfileNode Root() const override;
  result_t FindList(qon::SerialId id, ProfileNode& node) const;

  tessel::cProfileTree* m_profile = nullptr;
};

}  // namespace bl::upgrade
