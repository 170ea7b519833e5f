/*
 * Keeps the product's profiles as a tree and finds them by name. Parents own their children, while
 * m_byName holds plain pointers to the same entries, so Add and Remove must change both together.
 * A new tree is filled from a fixed table; Save and Load turn a tree into a flat list and back
 * through the same Add. Each entry's settings and statistics are taken out of its `data` and live
 * in a KeptRecord, which holds either a record or its stored content, and the Describe methods put
 * them together again.
 */
#include "platform/tessel/profile_tree.h"

#include <algorithm>

#include "platform/qon/record_content.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/task_settings.h"
#include "platform/tessel/records/updater_settings.h"
#include "platform/tessel/records/web_toolbar.h"
#include "platform/tessel/task_names.h"
#include "qon/utf.h"

namespace tessel {
namespace {

using qon::RecordRef;
using qon::result_t;
using qon::StorageContent;

// The profiles of the installed product. Those that guard run as long as they are enabled; the
// others run when they are asked to.
struct Installed {
  std::u16string_view name;
  std::u16string_view type;
  std::string_view parent;
  enum Kind { kOnDemand, kGuard } kind;
  // Refers to a record that several profiles may share, so whoever wants to change it takes a copy
  // first. Empty for a profile without settings.
  RecordRef settings = {};
};

// An installed product shows and sounds every notification that it knows.
cProductSettings InstalledSettings() {
  static constexpr struct {
    std::uint32_t eventId;
    std::initializer_list<std::uint32_t> subIds;
  } kNotifications[] = {
      {1, {0x01, 0x02, 0x03, 0x09, 0x12, 0x15, 0x23, 0x24, 0x25, 0x2D, 0x68}},
      {2, {0x07, 0x08, 0x09}},
      {3, {0x01, 0x07, 0x09, 0x0F, 0x10, 0x12, 0x14, 0x15, 0x1A, 0x1C, 0x25, 0x2B, 0x2C, 0x67}},
      {4, {0x01, 0x04, 0x05, 0x07, 0x08, 0x0A, 0x0B, 0x0C, 0x0E, 0x16, 0x17,
           0x1B, 0x1D, 0x20, 0x22, 0x25, 0x28, 0x29, 0x2A, 0x2C, 0x2E, 0x66}},
  };
  cProductSettings settings;
  for (const auto& [eventId, subIds] : kNotifications) {
    // Each pair becomes an entry of its own: event 2 gives (2, 0x07), (2, 0x08) and (2, 0x09).
    // Fields not named here keep their defaults.
    for (const std::uint32_t subId : subIds) {
      settings.m_NotificationSettings.children.push_back({.eventId = eventId, .subId = subId});
    }
  }
  return settings;
}

// Built at the first call and kept. A parent must stand above its children, because the tree is
// filled in this order and Add refuses an unknown parent once there is a root.
const std::vector<Installed>& InstalledProfiles() {
  static cProductSettings product = InstalledSettings();
  static cScanSettings monitor;
  static cMailMonitoringSettings mail;
  static cAntiSpamSettings antiSpam;
  static HttpScanTaskSettings httpScan;
  static OrvikTaskSettings banking;
  static cODSSettings scan;
  static cVulnerabilitiesScanSettings vulnerabilities;
  static cUpdaterTaskSettings updater;
  static CHipsSettings hips;
  static cParCtlSettings parentalControl;
  static cWebToolBarSettings webToolBar;
  constexpr auto kGuard = Installed::kGuard;
  constexpr auto kOnDemand = Installed::kOnDemand;
  static const std::vector<Installed> profiles = {
      {profile::kProduct, task_type::kProduct, "", kGuard, product},
      {profile::kProtection, task_type::kProtection, profile::kProduct, kGuard},
      {profile::kFileMonitoring, task_type::kOas, profile::kProtection, kGuard, monitor},
      {profile::kWebMonitoring, task_type::kWm, profile::kProtection, kGuard, monitor},
      {profile::kMailMonitoring, task_type::kMc, profile::kProtection, kGuard, mail},
      {profile::kImMonitoring, task_type::kImc, profile::kProtection, kGuard, monitor},
      {profile::kAntiSpam, task_type::kAntiSpam, profile::kProtection, kGuard, antiSpam},
      {task_type::kHttpScan, task_type::kHttpScan, profile::kProtection, kGuard, httpScan},
      {task_type::kSecureBanking, task_type::kSecureBanking, profile::kProtection, kGuard, banking},
      {profile::kFirewallGroup, task_type::kGroup, profile::kProtection, kGuard},
      {profile::kFirewall, task_type::kFirewall, profile::kFirewallGroup, kGuard},
      {profile::kHipsTask, task_type::kHipsTask, profile::kProtection, kGuard},
      {profile::kHips, task_type::kHips, profile::kProduct, kGuard, hips},
      {profile::kSystemWatcher, task_type::kSystemWatcher, profile::kProtection, kGuard},
      {profile::kParentalControl, task_type::kParentalControl, profile::kProduct, kOnDemand,
       parentalControl},
      {profile::kWebToolBar, task_type::kWebToolBar, profile::kProduct, kOnDemand, webToolBar},
      {profile::kBackup, task_type::kBackup, profile::kProduct, kOnDemand},
      {profile::kPluginActivator, task_type::kPlugins, profile::kProduct, kOnDemand},
      {profile::kUpdater, task_type::kUpdater, profile::kProduct, kOnDemand, updater},
      {profile::kRollbackUpdate, task_type::kRollbackUpdate, profile::kProduct, kOnDemand, updater},
      {profile::kFullScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kCriticalAreasScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kStartupScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kObjectsScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kQuickScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kRootkitScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kIdleScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kSystemMemoryScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kVulnerabilityScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kInventoryScan, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kActiveDisinfection, task_type::kOds, profile::kProduct, kOnDemand, scan},
      {profile::kSystemCheck, task_type::kOhv, profile::kProduct, kOnDemand, vulnerabilities},
  };
  return profiles;
}

// Makes names that differ in the case of A to Z the same key: "Scan" and "SCAN" both give "scan".
// Other bytes stay, so UTF-8 letters outside ASCII remain case-sensitive.
std::string Key(std::string_view name) {
  std::string key(name);
  std::transform(key.begin(), key.end(), key.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
  return key;
}

// The first member of that name, or null. The pointer holds as long as the content's members don't
// change.
const StorageContent::Member* FindMember(const StorageContent& content, std::string_view name) {
  const auto found = std::find_if(content.members.begin(), content.members.end(),
                                  [name](const auto& member) { return member.name == name; });
  return found == content.members.end() ? nullptr : &*found;
}

}  // namespace

// Old content has to go, since Get and Save prefer content to the record. At most one of the two
// is set at a time.
void KeptRecord::Set(RecordRef record) {
  m_record = record.Copy();
  m_content.reset();
}

// With content, a record is made from it anew at each call and not kept; Thaw is what keeps it.
qon::anyptr_t KeptRecord::Get() const {
  qon::anyptr_t record = m_record;
  if (m_content) fake::FromContent(*m_content, record);
  return record;
}

// Save must come first, as it reads the record that the next line drops. Freezing twice does no
// harm: Save then returns the content that is there.
void KeptRecord::Freeze() {
  m_content = Save();
  m_record = {};
}

void KeptRecord::Thaw() {
  m_record = Get();
  // Content that gives no record stays, so it isn't lost and can still be saved or tried again.
  if (m_record) m_content.reset();
}

std::shared_ptr<StorageContent> KeptRecord::Save() const {
  // Content is handed out as it is and shared, not copied. Null when there is neither content nor
  // record.
  if (m_content || !m_record) return m_content;
  auto content = std::make_shared<StorageContent>();
  // Get starts from an empty pointer, so the content itself has to say what type of record it
  // holds.
  content->type = m_record.Type()->serid;
  fake::ToContent(m_record, *content);
  return content;
}

// Reads nothing yet: content that makes no record is noticed at Get or Thaw, not here.
void KeptRecord::Restore(std::shared_ptr<StorageContent> content) {
  m_record = {};
  m_content = std::move(content);
}

// One disabled or on-demand ancestor is enough to say no. The firewall, for instance, needs its
// group, the protection and the product to be enabled guards as well.
bool ProfileEntry::RunsWithProduct() const {
  return data.isMonitoring && data.m_cfg.enabled && (!parent || parent->RunsWithProduct());
}

// The pointers lead into this entry and last no longer than it and its levels do.
std::vector<KeptRecord*> ProfileEntry::Records() {
  std::vector<KeptRecord*> records{&settings, &taskSettings, &statistics};
  for (auto& [level, record] : levels) records.push_back(&record);
  return records;
}

ProfileTree::ProfileTree() {
  for (const Installed& installed : InstalledProfiles()) {
    cProfileTree data;
    data.name = installed.name;
    data.type = installed.type;
    data.isMonitoring = installed.kind == Installed::kGuard;
    data.m_cfg.enabled = 1;
    // A copy, because profiles such as the scans share one installed record.
    data.m_cfg.m_settings = installed.settings.Copy();
    Add(installed.parent, data);
  }
}

// Goes by the exact name, case included, unlike Find. The result is the shared record itself and
// is empty for a profile that isn't in the table or has no settings there.
RecordRef ProfileTree::GetInstalledSettings(const ProfileEntry& profile) {
  for (const Installed& installed : InstalledProfiles()) {
    if (installed.name == profile.data.name) return installed.settings;
  }
  return {};
}

ProfileEntry* ProfileTree::Find(std::string_view name) const {
  const auto found = m_byName.find(Key(name));
  return found == m_byName.end() ? nullptr : found->second;
}

ProfileEntry* ProfileTree::FindTask(std::uint32_t taskId) const {
  // Otherwise an entry that holds this value because it has no task would be found.
  if (taskId == kNoTask) return nullptr;
  const auto found = std::find_if(m_byName.begin(), m_byName.end(), [=](const auto& entry) {
    return entry.second->taskId == taskId;
  });
  return found == m_byName.end() ? nullptr : found->second;
}

// Adds a profile with all its children and returns it, or null when it is refused. A child that is
// refused, say for an empty name, is left out without a failure.
ProfileEntry* ProfileTree::Add(std::string_view parentName, const cProfileTree& data) {
  const std::string name = qon::ToUtf8(data.name);
  ProfileEntry* parent = Find(parentName);
  // A parent that isn't found is accepted just while the tree is empty: the profile then becomes
  // the root. A second root is refused.
  if (name.empty() || (!parent && m_root)) return nullptr;
  // Names are unique in the whole tree, so a profile of this name goes first, wherever it stands,
  // together with its children.
  Remove(name);
  auto added = std::make_unique<ProfileEntry>();
  ProfileEntry* profile = added.get();
  profile->data = data;
  // Children, settings and statistics are kept in the entry. Left in `data` too, they would turn
  // up twice in DescribeTree or go out stale in Describe.
  profile->data.children.clear();
  profile->data.m_cfg.m_settings = {};
  profile->data.m_statistics = {};
  profile->settings.Set(data.m_cfg.m_settings);
  profile->statistics.Set(data.m_statistics);
  profile->enabledAtStart = data.m_cfg.enabled;
  // Must be set before RunsWithProduct, which asks the parents.
  profile->parent = parent;
  if (profile->RunsWithProduct() && data.state == kTaskNeverRan) {
    profile->data.state = kTaskAwaitsStart;
  }
  (parent ? parent->children.emplace_back() : m_root) = std::move(added);
  // The children come after this line because each of them finds its parent by name.
  m_byName[Key(name)] = profile;
  for (const cProfileTree& child : data.children) Add(name, child);
  return profile;
}

void ProfileTree::Remove(std::string_view name) {
  ProfileEntry* profile = Find(name);
  if (!profile) return;
  // Each call takes the last child out of the list, so the loop ends, and a whole branch goes from
  // its leaves up.
  while (!profile->children.empty()) {
    Remove(qon::ToUtf8(profile->children.back()->data.name));
  }
  // The name goes before the entry is freed, so the map never points to a destroyed profile.
  m_byName.erase(Key(name));
  if (!profile->parent) {
    m_root.reset();
    return;
  }
  std::erase_if(profile->parent->children,
                [=](const auto& child) { return child.get() == profile; });
}

cProfileBase ProfileTree::Describe(const ProfileEntry& profile, bool withSettings) {
  // Copies the base part alone, without children. Settings in it are empty unless asked for below.
  cProfileBase base = profile.data;
  // An entry may still hold the number of a task that is no longer alive; it isn't told.
  base.m_nRuntimeId = profile.IsAlive() ? profile.taskId : kNoTask;
  base.m_statistics = profile.statistics.Get();
  if (withSettings) base.m_cfg.m_settings = profile.settings.Get();
  return base;
}

cProfileTree ProfileTree::DescribeTree(const ProfileEntry& profile, bool withSettings) {
  cProfileTree tree = profile.data;
  // Replaces the base part and leaves the list of children, still empty here, to the loop.
  static_cast<cProfileBase&>(tree) = Describe(profile, withSettings);
  tree.children.reserve(profile.children.size());
  for (const auto& child : profile.children) {
    tree.children.push_back(DescribeTree(*child, withSettings));
  }
  return tree;
}

// Goes in the map's order, not parents first. The action must not add or remove profiles, as that
// changes the map under the loop.
void ProfileTree::ForEach(const std::function<void(ProfileEntry&)>& action) {
  for (const auto& [name, profile] : m_byName) action(*profile);
}

// A list of profiles, parents first, each as its record, its parent's name and its settings.
StorageContent ProfileTree::Save() const {
  StorageContent list;
  list.isList = true;
  const std::function<void(const ProfileEntry&)> save = [&](const ProfileEntry& profile) {
    auto content = std::make_shared<StorageContent>();
    auto record = std::make_shared<StorageContent>();
    cProfileTree data = profile.data;
    // Written to a copy. A change of m_cfg.enabled alone is therefore not saved.
    data.m_cfg.enabled = profile.enabledAtStart;
    fake::ToContent(data, *record);
    const auto parent = profile.parent ? profile.parent->data.name : std::u16string();
    content->members.push_back({"parent", parent, nullptr});
    content->members.push_back({"profile", {}, record});
    // Frozen settings are written without being turned into a record. Statistics, task settings
    // and levels are not put in the list.
    if (profile.settings) content->members.push_back({"settings", {}, profile.settings.Save()});
    list.members.push_back({"", {}, content});
    for (const auto& child : profile.children) save(*child);
  };
  if (m_root) save(*m_root);
  return list;
}

// Fills a separate tree, so a list that is refused at any member leaves this one as it was.
result_t ProfileTree::Load(const StorageContent& saved) {
  ProfileTree loaded{Empty()};
  for (const auto& member : saved.members) {
    const auto* profile = member.node ? FindMember(*member.node, "profile") : nullptr;
    const auto* parent = member.node ? FindMember(*member.node, "parent") : nullptr;
    const auto* parentName = parent ? parent->value.GetIf<std::u16string>() : nullptr;
    cProfileTree data;
    if (!profile || !profile->node || !parentName || fake::FromContent(*profile->node, data) < 0) {
      return qon::eInvalidArgument;
    }
    // A saved state belongs to an earlier run. Reset before Add, which lets enabled guards await
    // their start when they never ran.
    data.state = kTaskNeverRan;
    data.lastError = 0;
    ProfileEntry* added = loaded.Add(qon::ToUtf8(*parentName), data);
    // Happens when a child stands before its parent or when a second profile has no parent.
    if (!added) return qon::eInvalidArgument;
    if (const auto* settings = FindMember(*member.node, "settings")) {
      added->settings.Restore(settings->node);
    }
  }
  // An empty list has no root and is refused. Otherwise the new tree takes the place of the old,
  // whose entries are destroyed; pointers to them must not be used afterwards.
  if (!loaded.m_root) return qon::eInvalidArgument;
  *this = std::move(loaded);
  return qon::sOk;
}

}  // namespace tessel
