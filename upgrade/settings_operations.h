// What a step from one version to the next works with: the settings that it reads and those that it
// writes, which may be the same.
#pragma once

#include <memory>

#include "upgrade/upgrade_context.h"

namespace bl::upgrade {

class SettingsOperations {
 public:
  SettingsOperations(IUpgradeContext& source, IUpgradeContext& destination)
      : m_source(source), m_destination(destination) {}

  IUpgradeContext& Source() const { return m_source; }
  IUpgradeContext& Destination() const { return m_destination; }
  bool IsInPlace() const { return &m_source == &m_destination; }

  result_t SelectPathOnBoth(std::u16string_view path) const;
  result_t ApplyRules(const std::vector<CopyRule>& rules) const;
  // Both answer 3 and do nothing when there is only one tree.
  result_t MoveProfiles() const;
  result_t ReplaceTarget() const;

  // Values that are no text or number answer 0x8000005D.
  static result_t GetString(IUpgradeContext& settings, std::u16string_view name,
                            std::u16string& text);
  static result_t GetDword(IUpgradeContext& settings, std::u16string_view name,
                           std::uint32_t& number);
  result_t SetString(std::u16string_view name, std::u16string_view text) const;
  result_t SetDword(std::u16string_view name, std::uint32_t number) const;

 private:
  IUpgradeContext& m_source;
  IUpgradeContext& m_destination;
};

// One step. It keeps both trees alive while it runs.
class UpgraderVerToVerBase {
 public:
  virtual ~UpgraderVerToVerBase() = default;
  // A negative result is that of the first rule that failed. What was written before it stays.
  virtual result_t Upgrade() = 0;

  void Init(std::shared_ptr<IUpgradeContext> source, std::shared_ptr<IUpgradeContext> destination);
  // Null before Init.
  SettingsOperations* GetOperations() const { return m_operations.get(); }

 private:
  std::shared_ptr<IUpgradeContext> m_source;
  std::shared_ptr<IUpgradeContext> m_destination;
  std::unique_ptr<SettingsOperations> m_operations;
};

}  // namespace bl::upgrade
