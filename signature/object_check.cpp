/*
 * Gathers the object nodes of a list as entries, tries the accepted catalogues on each and then
 * the signature keys, and writes the outcome back into the list. Run settles the entries through
 * isDone, verifiedBy and status, and WriteStatuses turns those into properties, so it belongs
 * after Run. Catalogues have to be collected before an object is checked against them, and
 * signatures come last because they pass over what a catalogue has already settled. The result is
 * NAVT_OK only when each object was verified.
 */
#include "signature/object_check.h"

#include "signature/anchor.h"
#include "signature/entry.h"
#include "signature/registry_trust.h"

namespace navt {
namespace {

constexpr std::uint32_t kCatalogue = 1, kSignature = 2;

class ObjectCheck {
 public:
  ObjectCheck(Context& context, Node& list) : m_context(context), m_list(list) {
    for (Node* child = list.FirstChild(); child; child = child->NextSibling()) {
      if (!IsObject(*child)) continue;
      m_objects.emplace_back(*child).status = NAVT_ST_NOT_VERIFIED;
    }
  }

  bool IsEmpty() const { return m_objects.empty(); }

  navt_result Run(std::uint32_t wanted) {
    CollectCatalogues();
    const Vector<std::uint32_t> needed = FindNeededRegistries(m_context, m_list, wanted);
    for (Entry& object : m_objects) {
      // A missing attribute and a value of 0 mean the same: the object names no registry and is
      // tried against each needed one.
      const std::uint32_t named = object.Attribute(NAVT_ATTRIBUTE_REGISTRY).value_or(0);
      if (named != 0) {
        CheckNamedCatalogue(object, named);
      } else {
        for (const std::uint32_t id : needed) CheckCatalogues(object, id);
      }
    }
    // Objects that failed above get their turn here too: a good signature still verifies one whose
    // named registry was not found.
    CheckSignatures();

    bool areAllDone = true;
    for (const Entry& object : m_objects) areAllDone &= object.isDone;
    return areAllDone ? NAVT_OK : NAVT_ERR_NOT_TRUSTED;
  }

  // A verified object has no status; the other entries of the list lose theirs, too.
  void WriteStatuses() {
    for (Node* child = m_list.FirstChild(); child; child = child->NextSibling()) {
      if (IsEntry(*child)) child->RemoveProperty(kStatusProperty);
    }
    for (Entry& object : m_objects) {
      Node& node = object.GetNode();
      if (object.isDone) {
        node.SetProperty(kVerifiedByProperty, object.verifiedBy);
      } else {
        // A verifier left by an earlier check must not outlive a failed one.
        node.RemoveProperty(kVerifiedByProperty);
        node.SetProperty(kStatusProperty, object.status);
      }
    }
  }

 private:
  void CheckNamedCatalogue(Entry& object, std::uint32_t id) {
    const Node* const set = m_context.node->FindChild(Context::SetOf(id));
    if (!set) {
      object.status = NAVT_ERR_NOT_FOUND;
    } else if (object.Attribute(NAVT_ATTRIBUTE_POSITION) && set->ChildCount() > 1) {
      // With several registries in the set it is open which one's catalogue the position refers
      // to. Without a position, or with a single registry, the check goes ahead.
      object.status = NAVT_ERR_AMBIGUOUS;
    } else {
      CheckCatalogues(object, id);
      // CheckCatalogues leaves the status alone when no collected catalogue has this id: the set
      // exists, but nothing in it was accepted.
      if (object.status == NAVT_ST_NOT_VERIFIED) object.status = NAVT_ERR_NOT_TRUSTED;
    }
  }

  // Those accepted for other parameters than the list's do not count.
  void CollectCatalogues() {
    for (const Node* set = m_context.node->FirstChild(); set; set = set->NextSibling()) {
      // Comparing kinds leaves out the low 16 bits, so sets that differ only in their number all
      // pass.
      if (KindOf(set->Id()) != KindOf(kObjectRegistrySets)) continue;
      for (const Node* registry = set->FirstChild(); registry; registry = registry->NextSibling()) {
        if (IsVerified(m_context, registry->FindProperty(kDigestProperty)->Value(),
                       registry->DwordProperty(kTargetProperty), &m_list)) {
          m_catalogues.push_back(registry);
        }
      }
    }
  }

  void CheckCatalogues(Entry& object, std::uint32_t id) {
    for (const Node* registry : m_catalogues) {
      // Run calls this method once for each needed id; after a success the later calls do nothing.
      if (object.isDone) return;
      if (registry->DwordProperty(kTargetProperty) != id) continue;
      object.status = object.ComputeDigest(m_context);
      if (object.status != NAVT_OK) return;
      // A refusal is overwritten by the next catalogue's answer, so the status that remains is
      // that of the last one tried.
      object.status = m_context.CatalogueOf(*registry).Check(
          object.Digest(), object.Attribute(NAVT_ATTRIBUTE_POSITION));
      if (object.status == NAVT_OK) Finish(object, kCatalogue);
    }
  }

  // Any key of an intermediate registry may sign objects, the latest registry's first; then the
  // keys above them.
  void CheckSignatures() {
    const NodePtr anchor = MakeAnchorRegistry();
    Keys keys;
    const Node* const intermediates = m_context.Intermediates();
    for (const Node* registry = intermediates ? intermediates->LastChild() : nullptr; registry;
         registry = registry->PreviousSibling()) {
      CollectKeys(*registry, 0, nullptr, &keys);
    }
    const Node* const root = m_context.RootRegistry();
    if (root) CollectKeys(*root, kIntermediateRegistry, nullptr, &keys);
    if (anchor) CollectKeys(*anchor, kRootRegistry, nullptr, &keys);

    for (Entry& object : m_objects) {
      if (object.isDone) continue;
      const navt_result result = object.CheckSignature(m_context, keys);
      // Where there is no signature, the reason why no catalogue vouches says more.
      if (object.HasSignature() || object.status == NAVT_ST_NOT_VERIFIED) object.status = result;
      if (result == NAVT_OK) Finish(object, kSignature);
    }
  }

  static void Finish(Entry& object, std::uint32_t verifiedBy) {
    object.isDone = true;
    object.verifiedBy = verifiedBy;
  }

  Context& m_context;
  Node& m_list;
  Vector<Entry> m_objects;
  // Not owned: these point into the context's tree.
  Vector<const Node*> m_catalogues;
};

}  // namespace

navt_result CheckObjects(Context& context, Node& list, std::uint32_t wanted) {
  ObjectCheck check(context, list);
  // Run would answer NAVT_OK for no objects at all, so an empty list is refused first.
  if (check.IsEmpty()) return NAVT_ERR_EMPTY_LIST;
  const navt_result result = check.Run(wanted);
  check.WriteStatuses();
  return result;
}

}  // namespace navt
