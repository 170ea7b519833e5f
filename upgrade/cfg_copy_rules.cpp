// What each version of the settings has that a later one can use. Of the profiles only those listed
// here go on, and of most of them no more than whether they are enabled and what their settings
// are.
#include "upgrade/upgrade_exception.h"
#include "upgrade/version_chain.h"

namespace bl::upgrade {
namespace {

// Which versions a row holds for.
enum Versions : unsigned { k13 = 1, k14 = 2, k15And16 = 4, kUpTo14 = k13 | k14, kAll = 7 };

struct Row {
  const char16_t* path;
  const char16_t* value;
  CopyRule::Action action;
  unsigned versions;
};

constexpr Row kRows[] = {
    {u"Product", u"", CopyRule::kCopy, kAll},
    {u"Product/profiles", u"", CopyRule::kSkip, kAll},
    {u"Product/profiles/Protection", u"enabled", CopyRule::kCopy, kAll},
    {u"Product/profiles/Protection", u"level", CopyRule::kCopy, kAll},
    {u"Product/profiles/Protection/profiles/HipsTask", u"enabled", CopyRule::kCopy, kAll},
    {u"Product/profiles/Protection/profiles/HipsTask", u"level", CopyRule::kCopy, kAll},
    {u"Product/profiles/Protection/profiles/HipsTask/settings", u"", CopyRule::kCopy, kAll},
    {u"Product/profiles/OnlineBanking/settings", u"", CopyRule::kCopy, k13},
    {u"Product/profiles/OnlineBanking", u"level", CopyRule::kCopy, k13},
    {u"Product/profiles/Hips/settings", u"", CopyRule::kCopy, kAll},
    {u"Product/profiles/Hips", u"level", CopyRule::kCopy, kAll},
    {u"Product/profiles/ProcMon/settings", u"", CopyRule::kCopy, k13},
    {u"Product/profiles/ProcMon", u"level", CopyRule::kCopy, k13},
    {u"Product/profiles/Updater", u"", CopyRule::kCopy, kUpTo14},
    {u"Product/profiles/Protection/profiles/Orvik/settings", u"", CopyRule::kCopy, kAll},
    {u"Product/profiles/Protection/profiles/Orvik", u"enabled", CopyRule::kCopy, kAll},
    {u"Product/profiles/QonServicesSettings/settings", u"", CopyRule::kCopy, kAll},
    {u"Product/profiles/QonServicesPersistentSettings/settings", u"", CopyRule::kCopy, kAll},
    {u"Product/profiles/ExportedSettingsMetainfo/settings", u"", CopyRule::kCopy, kAll},
    {u"Product/profiles/AVService", u"", CopyRule::kCopy, k15And16},
};

}  // namespace

void GetCopyRules(std::vector<CopyRule>& rules, std::uint32_t version) {
  rules.clear();
  if (version < 13 || version > 16) {
    throw UpgradeException("upgrade\\cfg_copy_rules", 128, qon::eNotFound);
  }
  const unsigned wanted = version == 13 ? k13 : version == 14 ? k14 : k15And16;
  for (const Row& row : kRows) {
    if (row.versions & wanted) rules.push_back({row.path, row.value, row.action});
  }
}

}  // namespace bl::upgrade
