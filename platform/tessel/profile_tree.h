// The task manager's memory: profiles in their tree, each with its settings and what is known of
// its task. Whoever uses it keeps a lock around it.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/qon/storage.h"
#include "platform/tessel/records/profile.h"
#include "qon/record.h"

namespace tessel {

// A record that outlives the library which declared its type. It never changes in place, so whoever
// got it may go on reading it; to change it, make a copy.
class KeptRecord {
 public:
  void Set(qon::RecordRef record);
  // Empty while nobody knows the type.
  qon::anyptr_t Get() const;
  explicit operator bool() const { return m_record || m_content; }

  // Lets the record itself go and keeps what it held, until it is thawed.
  void Freeze();
  void Thaw();
  std::shared_ptr<qon::StorageContent> Save() const;
  void Restore(std::shared_ptr<qon::StorageContent> content);

 private:
  qon::anyptr_t m_record;
  std::shared_ptr<qon::StorageContent> m_content;  // in place of the record
};

struct ProfileEntry {
  cProfileTree data;  // without its settings, statistics and children
  ProfileEntry* parent = nullptr;
  std::vector<std::unique_ptr<ProfileEntry>> children;
  KeptRecord settings;
  std::map<std::int32_t, KeptRecord> levels;

  std::uint32_t taskId = kNoTask;  // of the present or the last task
  bool isTaskNew = false;          // it was created and waits to be started
  KeptRecord taskSettings;
  KeptRecord statistics;
  std::uint32_t enabledAtStart = 0;  // what the next start of the product finds

  std::vector<KeptRecord*> Records();

  qon::result_t failure = 0;  // what every start of the task ends with

  bool IsAlive() const { return data.state & kTaskStateAlive; }
  // A profile that runs as long as it and those above it are enabled.
  bool RunsWithProduct() const;
};

class ProfileTree {
 public:
  // The profiles of the product as it is installed.
  ProfileTree();
  // What such a profile begins with; nothing for one that is no part of the installed product.
  static qon::RecordRef GetInstalledSettings(const ProfileEntry& profile);

  ProfileEntry* Find(std::string_view name) const;
  ProfileEntry* FindTask(std::uint32_t taskId) const;
  // Replaces a profile of the same name. Without such a parent it is not added.
  ProfileEntry* Add(std::string_view parent, const cProfileTree& data);
  void Remove(std::string_view name);

  // The records share the settings with the tree.
  static cProfileBase Describe(const ProfileEntry& profile, bool withSettings = true);
  static cProfileTree DescribeTree(const ProfileEntry& profile, bool withSettings);

  void ForEach(const std::function<void(ProfileEntry&)>& action);

  // Broken content is refused and changes nothing.
  qon::StorageContent Save() const;
  qon::result_t Load(const qon::StorageContent& saved);

 private:
  struct Empty {};
  explicit ProfileTree(Empty) {}

  std::unique_ptr<ProfileEntry> m_root;
  std::map<std::string, ProfileEntry*, std::less<>> m_byName;  // in lower case
};

}  // namespace tessel
