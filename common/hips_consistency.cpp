#include "common/hips_consistency.h"

#include <unordered_set>

#include "common/hips_tree.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

using hips::RemoveBelow;
using hips::WalkBelow;
using tessel::CHipsSettings;
using tessel::HipsApplication;
using tessel::HipsResource;
using tessel::HipsRule;
using Ids = std::unordered_set<std::uint32_t>;

constexpr std::uint32_t kKeptWhenEmpty = 1;     // of the flags of an application
constexpr std::uint32_t kKeptResource = 0x400;  // of the flags of a resource

class Repair {
 public:
  explicit Repair(CHipsSettings& settings) : m_settings(settings) {}

  bool Run() {
    RemoveStrayApplications(m_settings.applications);
    RemoveDoubtfulApplications();
    RemoveEmptyResources(m_settings.resources);
    SeparateResources();
    RemoveInvalidRules();
    return m_hasChanged;
  }

 private:
  // Whose parent is another one than they say.
  void RemoveStrayApplications(HipsApplication& parent) {
    Erase(parent.children, [&](const HipsApplication& child) {
      if (child.parentId == parent.id) return false;
      TraceFormatted(nullptr, 400,
                     BL_TRACE_TAG
                     "MakeChildAppConsistent: wrong parent refrence (%S), delete all brunch of app "
                     "(%08X)",
                     child.name.c_str(), child.id);
      TraceFormatted(nullptr, 400, BL_TRACE_TAG "MakeAppConsistent: delete app (%08X)", child.id);
      return true;
    });
    for (HipsApplication& child : parent.children) RemoveStrayApplications(child);
  }

  // Empty groups of the user, and applications that share an id: nobody knows which of them the
  // rules mean.
  void RemoveDoubtfulApplications() {
    Ids seen, doubtful;
    WalkBelow(m_settings.applications, [&](const HipsApplication& application) {
      if (IsEmptyGroup(application)) {
        TraceFormatted(nullptr, 400,
                       BL_TRACE_TAG
                       "MakeConsistent: empty app group(%S)(id = %08X, flags = %08X), need delete "
                       "group",
                       application.name.c_str(), application.id, application.flags);
        doubtful.insert(application.id);
      } else if (!seen.insert(application.id).second) {
        TraceFormatted(nullptr, 400,
                       BL_TRACE_TAG
                       "MakeConsistent: duplicate application (%S)(id = %08X, flags = %08X), need "
                       "delete",
                       application.name.c_str(), application.id, application.flags);
        doubtful.insert(application.id);
      }
      return true;
    });
    if (doubtful.empty()) return;
    m_hasChanged = true;
    RemoveBelow(m_settings.applications,
                [&](const HipsApplication& a) { return doubtful.contains(a.id); });
  }

  static bool IsEmptyGroup(const HipsApplication& application) {
    return !(application.flags & kKeptWhenEmpty) && (application.id & hips::kOwnNode) &&
           application.children.empty();
  }

  // Groups that become empty by it go, too.
  void RemoveEmptyResources(HipsResource& parent) {
    for (HipsResource& child : parent.children) RemoveEmptyResources(child);
    Erase(parent.children, [](const HipsResource& child) {
      const bool isEmpty = child.children.empty() && !child.data &&
                           !(child.flags & kKeptResource) && child.name != u"ZTIPRanges";
      if (isEmpty) {
        TraceFormatted(nullptr, 400, BL_TRACE_TAG "MakeChildResourceConsistent: remove '%S'",
                       child.name.c_str());
      }
      return isEmpty;
    });
  }

  // Of resources that share an id, the later ones get new ids, unless a rule may mean any of them.
  void SeparateResources() {
    const Ids inUse = GetResourcesOfValidRules();
    std::uint32_t largestId = hips::GetLargestId(m_settings.resources);
    Ids seen, doubtful;
    WalkBelow(m_settings.resources, [&](HipsResource& resource) {
      const bool isDuplicate = !seen.insert(resource.id).second;
      const bool matters = (resource.flags & kKeptResource) || (resource.id & hips::kOwnNode);
      if (!isDuplicate || !matters) return true;
      m_hasChanged = true;
      if (inUse.contains(resource.id) || largestId == ~std::uint32_t{0}) {
        doubtful.insert(resource.id);
      } else {
        Renumber(resource, ++largestId);
      }
      return true;
    });
    if (!doubtful.empty()) RemoveResources(doubtful);
  }

  static void Renumber(HipsResource& resource, std::uint32_t id) {
    resource.id = id;
    for (HipsResource& child : resource.children) child.parentId = id;
  }

  void RemoveResources(const Ids& ids) {
    std::erase_if(m_settings.rules, [&](const HipsRule& r) { return ids.contains(r.resourceId); });
    RemoveBelow(m_settings.resources, [&](const HipsResource& resource) {
      if (!ids.contains(resource.id)) return false;
      TraceFormatted(nullptr, 400, BL_TRACE_TAG "MakeResConsistent: delete resource: (%d)",
                     resource.id);
      return true;
    });
  }

  // Tells which rules speak of what is in the trees.
  auto MakeValidityCheck() const {
    return [applications = hips::GetIds(m_settings.applications),
            resources = hips::GetIds(m_settings.resources)](const HipsRule& rule) {
      return (rule.applicationId == 0 || applications.contains(rule.applicationId)) &&
             rule.resourceId != 0 && resources.contains(rule.resourceId) &&
             (rule.secondResourceId == 0 || resources.contains(rule.secondResourceId));
    };
  }

  Ids GetResourcesOfValidRules() const {
    const auto isValid = MakeValidityCheck();
    Ids ids;
    for (const HipsRule& rule : m_settings.rules) {
      if (isValid(rule)) ids.insert(rule.resourceId);
    }
    return ids;
  }

  void RemoveInvalidRules() {
    Erase(m_settings.rules,
          [isValid = MakeValidityCheck()](const HipsRule& rule) { return !isValid(rule); });
  }

  template <class Item, class Matches>
  void Erase(std::vector<Item>& items, const Matches& matches) {
    if (std::erase_if(items, matches) > 0) m_hasChanged = true;
  }

  CHipsSettings& m_settings;
  bool m_hasChanged = false;
};

}  // namespace

bool FixHipsSettingsConsistency(CHipsSettings& settings) { return Repair(settings).Run(); }

}  // namespace bl
