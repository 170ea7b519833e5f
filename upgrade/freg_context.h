// The settings that an older version left in a file. Changes are made in memory only: the file
// stays as it is, so that a failed upgrade can be tried again.
#pragma once

#include <memory>
#include <optional>

#include "upgrade/tree_context.h"

namespace bl::upgrade {

// An object of the older framework's registry kind: over a file that exists, or empty and in
// memory.
result_t CreateTesselRegistry(std::unique_ptr<tessel::TesselRegistry>& registry,
                              const std::u16string& fileName = {}, bool openMode = false,
                              std::uint32_t word1 = 0, bool word2 = false);

class KeyNode {
 public:
  KeyNode(tessel::RegistryKey* key = nullptr) : m_key(key) {}
  explicit operator bool() const { return m_key != nullptr; }
  tessel::RegistryKey* operator->() const { return m_key; }
  tessel::RegistryKey& operator*() const { return *m_key; }

  std::u16string_view Name() const { return m_key->name; }
  KeyNode Child(std::u16string_view name) const { return m_key->keys.Find(name); }
  template <class Predicate>
  KeyNode FindChild(Predicate&& predicate) const {
    for (const auto& key : m_key->keys) {
      if (predicate(KeyNode(key.get()))) return key.get();
    }
    return {};
  }

 private:
  tessel::RegistryKey* m_key;
};

class FregContext final : public TreeContext<KeyNode> {
 public:
  // Takes a settings file of either framework. Throws when the file cannot be read, or when the
  // settings cannot be taken out of a file of the newer framework.
  result_t LoadFromFile(const std::u16string& path);

  result_t GetSettingsVersion(std::uint8_t& version) override;
  result_t SelectPath(std::u16string_view path) override;
  result_t OpenRelative(std::u16string_view path) override;
  result_t GetValue(std::u16string_view name, SettingsValue& value) override;
  result_t SetValue(std::u16string_view name, const SettingsValue& value) override;
  result_t DeleteValue(std::u16string_view name) override;
  result_t CopyValue(std::u16string_view name, std::u16string_view targetPath,
                     std::u16string_view targetName) override;
  result_t CopyCurrentTo(tessel::TesselRegistry& target) override;
  result_t ReplaceFrom(IUpgradeContext& source) override;
  result_t AddChildFrom(IUpgradeContext& source, std::u16string_view name) override;
  result_t CreateChild(std::u16string_view name) override;
  result_t DeleteChild(std::u16string_view name) override;
  result_t ApplyRules(const std::vector<CopyRule>& rules) override;
  result_t MoveProfiles(IUpgradeContext& layout) override;
  result_t LoadStruct(qon::SerialId id, qon::anyptr_t& structure) override;
  result_t StoreStruct(std::u16string_view name, const qon::RecordRef& structure) override;
  result_t LoadArray(qon::SerialId id, std::vector<qon::anyptr_t>& elements) override;
  result_t StoreArray(qon::SerialId id, const std::vector<qon::anyptr_t>& elements) override;
  result_t BeginElements(std::uint32_t& count) override;
  result_t SelectElement(std::uint32_t index) override;
  result_t ListChildren(std::vector<std::u16string>& names) override;
  result_t ListValueNames(std::vector<std::u16string>& names) override;
  result_t CollectProfileNames(std::set<std::u16string>& names) override;

 private:
  KeyNode Root() const override;

  result_t ReadVersion();
  // The key whose values are read and written: the current one or its selected element.
  result_t FindValueKey(KeyNode& listed, KeyNode& key) const;
  result_t MoveProfile(const std::u16string& name, IUpgradeContext& layout,
                       const std::u16string& ownRoot, const std::u16string& layoutRoot);
  result_t MoveBranch(const std::u16string& source, const std::u16string& target);

  std::unique_ptr<tessel::TesselRegistry> m_registry;
  std::u16string m_rootName;
  std::uint32_t m_settingsVersion = 0;
  bool m_isInElements = false;
  std::optional<std::uint32_t> m_element;
};

// Both trace and answer the code of a file that cannot be loaded.
result_t LoadConfiguration(const std::u16string& path, std::shared_ptr<FregContext>& settings);
// The settings that a version of the product began with: "14.0.1.610" lies in the data folder, as
// "14.0.1.610.cfg".
result_t LoadDefaults(const std::u16string& name, std::shared_ptr<FregContext>& settings);

}  // namespace bl::upgrade
