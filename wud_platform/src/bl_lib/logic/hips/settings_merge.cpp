/*
 * Merges the settings in use into a set that comes with a new database, changing that set in
 * place. The order in Run() matters: options and resources come first, then applications, then
 * rules. While it walks the current applications, KeepApplications() notes in m_newIds which ones
 * the updated tree has under another id, and in m_moved which programs must go back to their
 * place. MovePrograms() and MergeRules() depend on these notes, so neither may run earlier. The
 * current settings are only read.
 */
#include "settings_merge.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "common/hips_consistency.h"
#include "common/hips_tree.h"
#include "privileges.h"
#include "qon/exception.h"
#include "qon/trace.h"

namespace bl::hips {
namespace {

using tessel::CHipsSettings;
using tessel::HipsApplication;
using tessel::HipsResource;
using tessel::HipsRule;

constexpr std::uint32_t kResourceFlag = 0x20;   // taken from a resource of the database as well
constexpr std::uint32_t kRuleOfUser = 2;        // a flag; the database leaves such a rule alone
constexpr std::uint32_t kTypeOfLocalRules = 4;  // never come with the database
// Rules with ids up to and including this one outlast an update that lacks them; RemoveOldRules()
// takes only those above it.
constexpr std::uint32_t kLastPermanentRule = 0x3FFFFFFF;

// What traces say of an application.
struct Details {
  const HipsApplication& application;

  friend qon::TraceStream& operator<<(qon::TraceStream& stream, const Details& details) {
    const HipsApplication& a = details.application;
    // flags2 makes the upper half: flags2 = 1 with flags = 0x20 gives 0x100000020. It is widened
    // before the shift, since shifting a 32-bit value by 32 is undefined.
    return stream << a.name << ", id: " << a.id
                  << ", flags: " << (std::uint64_t{a.flags2} << 32 | a.flags);
  }
};

// Good for a single Run(): the maps are filled once and not cleared. It holds references to both
// settings and to the former places, so these must outlive it.
class Merge {
 public:
  Merge(qon::ITracer* tracer, const CHipsSettings& current, CHipsSettings& updated,
        const ProgramPlaces& formerPlaces)
      : m_tracer(tracer), m_current(current), m_updated(updated), m_formerPlaces(formerPlaces) {}

  void Run() {
    QON_TRACE(m_tracer, 600) << "MergeSettings(): OSNum = " << GetOsNumber();
    KeepOptions();
    KeepResources();
    KeepWebServices();
    RemoveUnknownPrivileges();
    KeepApplications();
    // Without current rules the updated ones stay as they came, those of kTypeOfLocalRules
    // included, which MergeRules() would leave out.
    if (!m_current.rules.empty()) MergeRules();
    // Comes last, so that it sees the applications and the rules in their merged state.
    FixHipsSettingsConsistency(m_updated);
  }

 private:
  // Options that are not listed here keep the values of the updated settings.
  void KeepOptions() {
    m_updated.numbersBlock = m_current.numbersBlock;
    m_updated.option1 = m_current.option1;
    m_updated.option2 = m_current.option2;
    m_updated.option3 = m_current.option3;
    m_updated.option8 = m_current.option8;
    m_updated.option9 = m_current.option9;
    m_updated.option10 = m_current.option10;
    m_updated.option11 = m_current.option11;
    m_updated.option12 = m_current.option12;
    m_updated.option21 = m_current.option21;
    m_updated.option22 = m_current.option22;
    // A zero in option18 means that the pair was not set, and then option19 is dropped with it: 0
    // and 5 become 2 and 0, while 1 and 5 stay 1 and 5.
    const bool isSet = m_current.option18 != 0;
    m_updated.option18 = isSet ? m_current.option18 : 2;
    m_updated.option19 = isSet ? m_current.option19 : 0;
  }

  void KeepResources() {
    GrowingTree<HipsResource> updated(m_updated.resources);
    WalkBelow(m_current.resources, [&](const HipsResource& resource) {
      // An own node is passed on with its children still attached, unlike the applications in
      // Add(), which strips them. The group named below is left behind.
      if (resource.id & kOwnNode) {
        if (resource.name != u"ZTProtected applications") updated.Append(resource);
        return false;
      }
      // The flag survives only if both sides have it. With 0x01 in the current resource and 0x21
      // in the updated one, the updated one ends as 0x01; if the current one has the flag, the
      // updated one is not touched.
      HipsResource* const same =
          resource.flags & kResourceFlag ? nullptr : updated.Find(resource.id);
      if (same) same->flags &= ~kResourceFlag;
      return true;
    });
  }

  // The user's choice among the web services outlives the database, except for the very first one.
  void KeepWebServices() {
    // A current tree without any children is taken for the first start, and the web services of
    // the update stay.
    if (m_current.resources.children.empty()) {
      QON_TRACE(m_tracer, 700) << "MergeStep_Resources(): the first start";
      return;
    }
    QON_TRACE(m_tracer, 700) << "MergeStep_Resources(): not the first start";
    HipsResource* const updated = FindResourceGroup(m_updated.resources, u"ZTWebServices");
    const HipsResource* const current = FindResourceGroup(m_current.resources, u"ZTWebServices");
    // The whole node is replaced, children included, so both sides must have the group. Otherwise
    // nothing changes, and the trace shows which pointer was null.
    if (updated && current) {
      QON_TRACE(m_tracer, 700) << "MergeStep_Resources(): owerride new web serv by old";
      *updated = *current;
    } else {
      QON_TRACE(m_tracer, 500) << "MergeStep_Resources(): pNewWebServ="
                               << static_cast<const void*>(updated)
                               << ", pOldWebServ=" << static_cast<const void*>(current);
    }
  }

  // Runs after KeepResources(), so that privileges which were just carried over into this group
  // are checked as well.
  void RemoveUnknownPrivileges() {
    HipsResource* const privileges = FindResourceGroup(m_updated.resources, u"ZTPrivileges");
    if (!privileges) return;
    const std::uint32_t osNumber = GetOsNumber();
    RemoveBelow(*privileges, [&](const HipsResource& resource) {
      // The kind is checked before the data is read as a privilege. What is of another kind, or
      // holds no privilege data, stays in the group.
      const bool isPrivilege =
          (resource.flags & HipsResource::kKindMask) == HipsResource::kPrivilege;
      const auto* privilege = isPrivilege ? resource.data.As<tessel::HipsPrivilege>() : nullptr;
      if (!privilege || IsPrivilegeValid(privilege->number, osNumber)) return false;
      QON_TRACE(m_tracer, 600) << "MergeStep_ValidateResourcesByOs() del priv: " << resource.name;
      return true;
    });
  }

  void KeepApplications() {
    GrowingTree<HipsApplication> updated(m_updated.applications);
    // The index is made before anything is added, so at first it holds only programs of the
    // update. The first of several with the same name counts. Nameless ones are left out, or they
    // would all be taken for one program.
    WalkBelow(m_updated.applications, [this](const HipsApplication& application) {
      const bool isProgram = !(application.id & HipsApplication::kGroup);
      if (isProgram && !application.name.empty()) {
        m_programs.try_emplace(application.name, application.id);
      }
      return true;
    });
    WalkBelow(m_current.applications, [&](const HipsApplication& application) {
      // This test comes first: an own group or program is added without looking for a counterpart,
      // even if the update has one of the same name.
      if (application.id & kOwnNode) {
        Add(updated, application);
      } else if (application.id & HipsApplication::kGroup) {
        KeepGroup(updated, application);
      } else {
        KeepApplication(updated, application);
      }
      return true;
    });
    // Moves are only noted during the walk and carried out here, when no pointer into the tree is
    // needed any longer.
    MovePrograms();
  }

  // Its members follow one by one: the database may have some of them elsewhere.
  void Add(GrowingTree<HipsApplication>& updated, const HipsApplication& application) const {
    HipsApplication alone = application;
    alone.children.clear();
    // If group 7 is group 9 in the update, its member is added below 9. For this KeepGroup() must
    // have seen the group before its members.
    alone.parentId = NewId(alone.parentId);
    updated.Append(alone);
  }

  void KeepGroup(GrowingTree<HipsApplication>& updated, const HipsApplication& group) {
    // Groups are matched by name, as their ids may differ. The note leads members and rules to the
    // updated group; a group without a counterpart keeps its id and needs no note.
    if (const auto* const same = FindApplicationGroup(m_updated.applications, group.name)) {
      m_newIds[group.id] = same->id;
      return;
    }
    QON_TRACE(m_tracer, 600) << "Application group added, name: " << Details{group};
    Add(updated, group);
  }

  // Command lines once got into the settings as if they were programs.
  void KeepApplication(GrowingTree<HipsApplication>& updated, const HipsApplication& application) {
    // Such an entry is dropped unless it lies directly in an own group, where it goes on like any
    // other program.
    const bool isCommandLine = application.name.find(u"cmd.exe \"") != std::u16string::npos;
    if (isCommandLine && !(application.parentId & kOwnNode)) {
      QON_TRACE(m_tracer, 600) << "Application skipped, name: " << Details{application};
    } else if (const HipsApplication* const same = FindProgram(updated, application)) {
      QON_TRACE(m_tracer, 600) << "Application exist, name: " << Details{application};
      // Rules for the current id will follow to this one, whether or not the program moves.
      m_newIds[application.id] = same->id;
      if (StaysInPlace(updated, application, *same)) {
        m_moved[same->id] = NewId(application.parentId);
      }
    } else {
      QON_TRACE(m_tracer, 600) << "Application added, name: " << Details{application};
      Add(updated, application);
      // A later entry with the same name then finds this program and is not added a second time.
      if (!application.name.empty()) m_programs.try_emplace(application.name, application.id);
    }
  }

  // Once programs came in with the ids that the database has for them.
  const HipsApplication* FindProgram(GrowingTree<HipsApplication>& updated,
                                     const HipsApplication& application) const {
    // The id goes before the name. Nameless programs can match by id alone, as m_programs does not
    // hold them.
    if (const HipsApplication* const same = updated.Find(application.id)) return same;
    const auto named = m_programs.find(application.name);
    return named == m_programs.end() ? nullptr : updated.Find(named->second);
  }

  // Though the database has it elsewhere.
  bool StaysInPlace(GrowingTree<HipsApplication>& updated, const HipsApplication& application,
                    const HipsApplication& same) const {
    // The current parent has to be translated first, or a group that merely changed its id would
    // look like a move.
    const std::uint32_t place = NewId(application.parentId);
    if (place == same.parentId) return false;
    if (place & kOwnNode) return true;
    if (m_formerPlaces.empty()) return false;
    const std::size_t known = CountPlaces(m_formerPlaces, application.name);
    // A difference is the user's doing if the update still names a former place, or if the current
    // place was never one. With 10 as the only former place, a program now in 30 stays there when
    // the update says 20.
    if (known != 0 && (m_formerPlaces.contains({application.name, same.parentId}) ||
                       !m_formerPlaces.contains({application.name, application.parentId}))) {
      return true;
    }
    // Here the current place is the only former one and the updated place is new, so the database
    // has moved the program: from 10 to 20 it follows.
    if (known == 1) return false;
    // It was there before the maker knew it: nobody can tell whether the user has put it there.
    return Strictness(updated.Find(place)) > Strictness(updated.Find(same.parentId));
  }

  // "ZTAppUntrusted" is the strictest group. Any others are stricter than these, too, and come in
  // the order of their numbers.
  static std::pair<std::ptrdiff_t, std::uint32_t> Strictness(const HipsApplication* group) {
    // The index in this list is compared first: 0 for the first name, 2 for the last, 3 for a name
    // not listed. The id decides only between equal indexes.
    constexpr std::u16string_view kLenient[] = {u"ZTAppTrusted", u"ZTAppRestrictedLow",
                                                u"ZTAppRestrictedHi"};
    // A missing group yields {0, 0}, which is greater than nothing, so a program is not kept in a
    // current group that cannot be found.
    if (!group) return {};
    return {std::ranges::find(kLenient, group->name) - kLenient, group->id};
  }

  void MovePrograms() {
    std::vector<HipsApplication> moved;
    // Programs are copied out before they are removed, and appended only after the pass, so that
    // the pass does not meet them again in their new place.
    RemoveBelow(m_updated.applications, [&](const HipsApplication& application) {
      const bool isMoved = m_moved.contains(application.id);
      if (isMoved) moved.push_back(application);
      return isMoved;
    });
    GrowingTree<HipsApplication> updated(m_updated.applications);
    for (HipsApplication& program : moved) {
      // The database's place is remembered: if the program cannot be appended where the user had
      // it, it returns there instead of getting lost.
      const std::uint32_t place = std::exchange(program.parentId, m_moved[program.id]);
      if (qon::QON_SUCCEEDED(updated.Append(program))) continue;
      program.parentId = place;
      updated.Append(program);
    }
  }

  std::uint32_t NewId(std::uint32_t id) const {
    const auto found = m_newIds.find(id);
    return found == m_newIds.end() ? id : found->second;
  }

  void MergeRules() {
    std::vector<HipsRule> rules = m_current.rules;
    // Done before any updated rule comes in, because those already use the ids of the updated
    // applications.
    for (HipsRule& rule : rules) rule.applicationId = NewId(rule.applicationId);
    std::unordered_map<std::uint32_t, std::size_t> places;  // of the first rule with an id
    for (std::size_t i = 0; i < rules.size(); ++i) places.try_emplace(rules[i].id, i);
    std::unordered_set<std::uint32_t> updatedIds;
    for (const HipsRule& updated : m_updated.rules) {
      // Noted before local rules are skipped, so a current rule with the id of such a rule does
      // not count as old.
      updatedIds.insert(updated.id);
      if (updated.type == kTypeOfLocalRules) continue;
      // The index for a new id is where push_back() will put the rule: with three rules it is 3.
      // If the update repeats that id, the later rule replaces the earlier one, unless that is
      // flagged as the user's.
      const auto [place, isNew] = places.try_emplace(updated.id, rules.size());
      if (isNew) {
        QON_TRACE(m_tracer, 700) << "MergeStep_CommonRules(): add new ZT rule with ID="
                                 << updated.id;
        rules.push_back(updated);
      } else if (HipsRule& rule = rules[place->second]; !(rule.flags & kRuleOfUser)) {
        rule = updated;
      }
    }
    RemoveOldRules(rules, updatedIds);
    m_updated.rules = std::move(rules);
  }

  void RemoveOldRules(std::vector<HipsRule>& rules,
                      const std::unordered_set<std::uint32_t>& updatedIds) const {
    std::erase_if(rules, [&](const HipsRule& rule) {
      // All three conditions must hold. An absent rule without the user's flag stays with id
      // 0x3FFFFFFF and goes with 0x40000000.
      const bool isOld = !updatedIds.contains(rule.id) && !(rule.flags & kRuleOfUser) &&
                         rule.id > kLastPermanentRule;
      if (isOld) {
        QON_TRACE(m_tracer, 700) << "MergeStep_CommonRules(): remove old rule with ID=" << rule.id
                                 << " as it is not in new rules; type=" << rule.type;
      }
      return isOld;
    });
  }

  qon::ITracer* const m_tracer;
  const CHipsSettings& m_current;
  CHipsSettings& m_updated;
  const ProgramPlaces& m_formerPlaces;
  // Of applications: what has another id in the updated settings, and where programs are to go.
  std::unordered_map<std::uint32_t, std::uint32_t> m_newIds;
  // From the id in the updated settings to the parent that the program shall get.
  std::unordered_map<std::uint32_t, std::uint32_t> m_moved;
  std::unordered_map<std::u16string, std::uint32_t> m_programs;  // the updated ones, by name
};

}  // namespace

qon::result_t MergeSettings(qon::ITracer* tracer, const CHipsSettings& current,
                            CHipsSettings& updated, const ProgramPlaces& formerPlaces) {
  // The update is changed in place and no copy is kept, so a run that breaks off leaves it half
  // merged.
  return qon::Guard(tracer, [&] { Merge(tracer, current, updated, formerPlaces).Run(); });
}

}  // namespace bl::hips
