/*
 * Decides which registries of a caller's list are accepted and links their trees into the context.
 * PrepareRegistries runs three stages in a fixed order: a root signed by the anchor's keys,
 * intermediates signed by the root's, object registries signed by the intermediates'. Each stage
 * draws its keys from what the one before left in the context. In every stage Find picks the next
 * fitting entry, checks its signature and reads its tree. The context keeps accepted trees,
 * verified digests and the index of keys for later calls, while results per entry go back into the
 * list.
 */
#include "signature/registry_trust.h"

#include <algorithm>

#include "signature/anchor.h"

namespace navt {
namespace {

constexpr std::uint8_t kRootClass = 0x17, kIntermediateClass = 0x18, kObjectRegistryClass = 0x19,
                       kIndexClass = 0x1A;
// The low byte is kIndexClass, as in the trees that ReadIndexes links: both are sets below
// kRegistryIndex whose children are the entries.
constexpr std::uint16_t kIndexSetKind = 0x011A;

bool IsConstraint(Identifier id) { return ClassOf(id) >= 1 && ClassOf(id) <= 3; }

// Constraints meet by class and number, whatever their types.
const Cell* FindConstraint(const Node& node, Identifier like) {
  const auto& properties = node.Properties();
  const auto found = std::find_if(properties.begin(), properties.end(), [like](const Cell& cell) {
    return ClassOf(cell.Id()) == ClassOf(like) && NumberOf(cell.Id()) == NumberOf(like);
  });
  return found == properties.end() ? nullptr : &*found;
}

// What the node does not constrain is admitted.
bool IsAdmitted(const Node& node, const Node& parameters) {
  // The parameters are children of the list, the constraints properties of the node. With a
  // constraint of value A, a parameter A is admitted and B is not; a constraint for which the list
  // has no parameter refuses nothing.
  for (const Node* p = parameters.FirstChild(); p; p = p->NextSibling()) {
    if (IsEntry(*p) || !IsConstraint(p->Id())) continue;
    const Cell* const constraint = FindConstraint(node, p->Id());
    if (constraint && constraint->Value() != p->Value()) return false;
  }
  return true;
}

// Stricter than IsAdmitted: a constraint that the entry lacks counts as a difference. The entry
// may have more constraints than the key.
bool HasAllConstraintsOf(const Node& indexEntry, const Node& key) {
  return std::all_of(key.Properties().begin(), key.Properties().end(), [&](const Cell& constraint) {
    if (!IsConstraint(constraint.Id())) return true;
    const Cell* const counterpart = FindConstraint(indexEntry, constraint.Id());
    return counterpart && counterpart->Value() == constraint.Value();
  });
}

bool IsIndexed(const Node& index, const Node& key, std::uint32_t target) {
  for (const Node* set = index.FirstChild(); set; set = set->NextSibling()) {
    for (const Node* entry = set->FirstChild(); entry; entry = entry->NextSibling()) {
      if (entry->Dword() == target && HasAllConstraintsOf(*entry, key)) return true;
    }
  }
  return false;
}

void CopyConstraints(const Node& key, Node& entry) {
  for (const Cell& constraint : key.Properties()) {
    if (!IsConstraint(constraint.Id())) continue;
    const bool isByteArray = ClassOf(constraint.Id()) == 3;
    // Byte arrays are stored under one type, whatever the key used; FindConstraint still matches
    // them, as it ignores types.
    entry.AddProperty(isByteArray ? MakeId(0x2A03, NumberOf(constraint.Id())) : constraint.Id(),
                      constraint.Value());
  }
}

// Keys without a constraint are not indexed: what they may sign is never looked for.
void AddToIndex(Node& index, const Node& key) {
  const std::uint32_t target = key.DwordProperty(kTargetProperty);
  if (target == 0 || IsIndexed(index, key, target)) return;
  // Needs a set below the index, which IndexKeysOf makes beforehand.
  NodePtr entry = Node::Create(index.FirstChild()->DrawChildId(kIndexEntryKind), BytesOf(target));
  CopyConstraints(key, *entry);
  if (!entry->Properties().empty()) index.FirstChild()->Link(entry);
}

// These are never object registries, whatever an intermediate key claims: once verified as such,
// they would pass for a part of the chain in the context's next call.
bool HasFixedRole(std::uint32_t id) {
  return id == kAnchorRegistry || id == kRootRegistry || id == kIntermediateRegistry ||
         id == kIndexRegistry;
}

Node& ChildOf(Node& node, Identifier id) {
  Node* const child = node.FindChild(id);
  return child ? *child : *node.CreateChild(id);
}

void IndexKeysOf(Context& context, const Node& registry) {
  // From here on the index exists, even if no key adds an entry, and FindNeededRegistries will not
  // read indexes for this context any more.
  Node& index = ChildOf(*context.node, kRegistryIndex);
  if (!index.FirstChild()) index.CreateChild(index.DrawChildId(kIndexSetKind));
  for (const Node* key = registry.FirstChild(); key; key = key->NextSibling()) {
    if (KindOf(key->Id()) == kKeyKind) AddToIndex(index, *key);
  }
}

bool HasIndexes(const Node& list) {
  for (const Node* entry = list.FirstChild(); entry; entry = entry->NextSibling()) {
    if (IsIndex(*entry)) return true;
  }
  return false;
}

// An index is not signed: it only says what to look for.
void ReadIndexes(Context& context, const Node& list) {
  std::uint16_t number = 0;
  for (const Node* entry = list.FirstChild(); entry; entry = entry->NextSibling()) {
    if (!IsIndex(*entry)) continue;
    SourcePtr source;
    NodePtr tree;
    // An index that cannot be opened or read is passed over and the others still count. The index
    // node is made only after a success, so if all fail, a later call tries again.
    if (OpenEntry(context, *entry, NAVT_ERR_OPEN_REGISTRY, &source) != NAVT_OK) continue;
    if (ReadRegistry(*source, kIndexRegistry, &tree) != NAVT_OK) continue;
    tree->SetClass(kIndexClass);
    tree->SetNumber(++number);
    ChildOf(*context.node, kRegistryIndex).Link(tree);
  }
}

// Both digest and identifier must agree. Without a set of accepted registries nothing is known.
bool IsKnown(const Node* accepted, std::uint32_t id, std::string_view digest) {
  for (const Node* registry = accepted ? accepted->FirstChild() : nullptr; registry;
       registry = registry->NextSibling()) {
    const Cell* const known = registry->FindProperty(kDigestProperty);
    if (known && known->Value() == digest && registry->DwordProperty(kTargetProperty) == id) {
      return true;
    }
  }
  return false;
}

bool AdmitsOthers(const Node& registry) {
  return registry.FindProperty(kMultiRegistryProperty) != nullptr;
}

// A set holds one registry, at most, that admits no others with its identifier.
bool HasSingle(const Node* set) {
  for (const Node* registry = set ? set->FirstChild() : nullptr; registry;
       registry = registry->NextSibling()) {
    if (!AdmitsOthers(*registry)) return true;
  }
  return false;
}

// A buffer with a refill function may give other data on a second reading, so it does not count.
bool IsWhollyInMemory(const Node& entry) {
  return KindOf(entry.Id()) == kRegistryBuffer && !entry.AddressProperty<void>(kRefillProperty);
}

// Hashes what it hands out.
class HashedSource final : public Source {
 public:
  explicit HashedSource(Source& source) : m_source(source) {}

  std::string_view Next() override {
    const std::string_view data = m_source.Next();
    m_hash.Update(data);
    return data;
  }
  // With what has not been read yet.
  Digest Finish() {
    // The registry reader may stop before the end of the data. Without this loop the digest would
    // cover only what it had drawn.
    while (!Next().empty()) {
    }
    return m_hash.Finish();
  }

 private:
  Source& m_source;
  GostHash m_hash;
};

class Preparation {
 public:
  Preparation(Context& context, Node& list) : m_context(context), m_list(list) {
    for (Node* child = list.FirstChild(); child; child = child->NextSibling()) {
      // Parameters and objects get no entry; they are looked up in the list itself.
      if (IsRegistry(*child) || IsIndex(*child)) m_entries.emplace_back(*child);
    }
  }

  navt_result Run(std::uint32_t wanted) {
    navt_result result = AcceptRoot();
    if (result == NAVT_OK) result = AcceptIntermediates();
    if (result == NAVT_OK) result = AcceptObjectRegistries(wanted);
    return result;
  }

  void WriteStatuses() {
    for (Node* child = m_list.FirstChild(); child; child = child->NextSibling()) {
      if (IsObject(*child)) child->RemoveProperty(kStatusProperty);
    }
    for (Entry& entry : m_entries) {
      // An entry that no search took must not look accepted or pending, so both states become a
      // rejection. A more specific error stays as it is.
      const bool isLeftOver =
          !entry.isDone && (entry.status == NAVT_OK || entry.status == NAVT_ST_NOT_PROCESSED);
      Node& node = entry.GetNode();
      node.SetProperty(kStatusProperty, isLeftOver ? NAVT_ERR_REGISTRY_REJECTED : entry.status);
      constexpr Identifier kAcceptedAs = kAttributeProperties + NAVT_ATTRIBUTE_IDENTIFIER;
      node.RemoveProperty(kAcceptedAs);  // an earlier call may have accepted it
      if (entry.acceptedAs != 0) node.SetProperty(kAcceptedAs, entry.acceptedAs);
    }
  }

 private:
  // What is looked for, and the registries whose keys may sign it.
  struct Search {
    std::uint32_t id;
    Keys trusted;
    // Null for roots and intermediates: the constraints of the keys are then not looked at.
    const Node* parameters = nullptr;
    const Node* accepted = nullptr;
    bool isObjectRegistry = false;
    bool hasSingle = false;
  };

  navt_result AcceptRoot() {
    const NodePtr anchor = MakeAnchorRegistry();
    if (!anchor) return NAVT_ERR_NO_MEMORY;
    // The search keeps a bare pointer to the anchor, which must live until Find returns. No
    // accepted set is given, so each call needs a root in its list, even if the context has one;
    // the later tree is dropped.
    Search search{kRootRegistry, {anchor.get()}};
    NodePtr tree;
    const navt_result result = Find(search, &tree);
    // The first root stays for the life of the context.
    if (result == NAVT_OK && !m_context.RootRegistry()) {
      tree->SetClass(kRootClass);
      tree->SetNumber(0);
      m_context.node->Link(tree);
    }
    return result;
  }

  navt_result AcceptIntermediates() {
    Node& set = ChildOf(*m_context.node, kIntermediateSet);
    Search search{kIntermediateRegistry, {m_context.RootRegistry()}, nullptr, &set};
    const bool hasIndexes = HasIndexes(m_list);
    NodePtr tree;
    // This ends because Find marks an entry as done whenever it returns NAVT_OK or
    // NAVT_ERR_ALREADY_KNOWN, and done entries are skipped.
    for (;;) {
      const navt_result result = Find(search, &tree);
      if (result == NAVT_ERR_ALREADY_KNOWN) continue;
      if (result != NAVT_OK) break;
      if (!hasIndexes) IndexKeysOf(m_context, *tree);
      AddTo(set, tree, kIntermediateClass);
    }
    // Intermediates from an earlier call suffice. A set that stayed empty is removed again.
    if (set.FirstChild()) return NAVT_OK;
    Node::Destroy(&set);
    return NAVT_ERR_NOT_FOUND;
  }

  navt_result AcceptObjectRegistries(std::uint32_t wanted) {
    const Vector<std::uint32_t> needed = FindNeededRegistries(m_context, m_list, wanted);
    if (needed.empty()) return NAVT_ERR_REGISTRY_REJECTED;
    // A needed registry that is not found does not fail the call; the statuses of the entries tell
    // what happened.
    for (const std::uint32_t id : needed) {
      if (!HasFixedRole(id)) AcceptObjectRegistriesOf(id);
    }
    return NAVT_OK;
  }

  void AcceptObjectRegistriesOf(std::uint32_t id) {
    const Identifier setId = Context::SetOf(id);
    Search search{id, {}, &m_list, m_context.node->FindChild(setId), true};
    search.hasSingle = HasSingle(search.accepted);
    // Run gets here only after AcceptIntermediates has succeeded, so the set of intermediates
    // exists and is not empty.
    for (const Node* r = m_context.Intermediates()->FirstChild(); r; r = r->NextSibling()) {
      search.trusted.push_back(r);
    }
    NodePtr tree;
    for (;;) {
      const navt_result result = Find(search, &tree);
      if (result == NAVT_ERR_NOT_FOUND) return;
      if (result == NAVT_ERR_ALREADY_KNOWN) continue;
      Node& set = ChildOf(*m_context.node, setId);
      AddTo(set, tree, kObjectRegistryClass);
      // The set may have been made just now; without this a second copy of the same registry would
      // not be recognized.
      search.accepted = &set;
    }
  }

  static void AddTo(Node& set, NodePtr& tree, std::uint8_t newClass) {
    // The class comes first, as it is part of the kind for which a free number is drawn. A number
    // drawn for the old kind could clash with a sibling.
    tree->SetClass(newClass);
    tree->SetNumber(NumberOf(set.DrawChildId(KindOf(tree->Id()))));
    set.Link(tree);
  }

  // The next registry with the identifier of the search. An entry whose signature was verified, but
  // that turns out to be another registry, keeps its tree until that one is looked for.
  navt_result Find(Search& search, NodePtr* tree) {
    // Each call starts at the first entry again, so one that failed in an earlier role is tried in
    // the next.
    for (Entry& entry : m_entries) {
      if (entry.isDone || !IsRegistry(entry.GetNode())) continue;
      if (entry.tree && entry.tree->DwordProperty(kTargetProperty) != search.id) continue;
      entry.status = Verify(entry, search);
      // Checked before the tree is read, so a copy of an accepted registry costs no second
      // parsing.
      if (entry.status == NAVT_OK && IsKnown(search.accepted, search.id, entry.Digest())) {
        Finish(entry, search.id);
        return NAVT_ERR_ALREADY_KNOWN;
      }
      if (entry.status == NAVT_OK && !entry.tree) entry.status = ReadTree(entry);
      if (entry.status != NAVT_OK) continue;
      if (entry.tree->DwordProperty(kTargetProperty) != search.id) {
        entry.status = NAVT_ERR_REGISTRY_REJECTED;
        continue;
      }
      const bool isSingle = search.isObjectRegistry && !AdmitsOthers(*entry.tree);
      // Once a registry that admits no others is accepted, a second such one is a conflict and is
      // not tried again. One that admits others may still join.
      if (isSingle && search.hasSingle) {
        entry.status = NAVT_ERR_REGISTRY_CONFLICT;
        entry.isDone = true;
        continue;
      }
      search.hasSingle |= isSingle;
      Finish(entry, search.id);
      *tree = std::move(entry.tree);
      return NAVT_OK;
    }
    return NAVT_ERR_NOT_FOUND;
  }

  static void Finish(Entry& entry, std::uint32_t id) {
    entry.status = NAVT_OK;
    entry.isDone = true;
    entry.acceptedAs = id;
  }

  // The data is read once more. Unless it lies in memory, it may be other data by now.
  navt_result ReadTree(Entry& entry) try {
    SourcePtr source;
    const navt_result result =
        OpenEntry(m_context, entry.GetNode(), NAVT_ERR_OPEN_REGISTRY, &source);
    if (result != NAVT_OK) return result;
    NodePtr tree;
    HashedSource hashed(*source);
    const bool mayDiffer = !IsWhollyInMemory(entry.GetNode());
    // Any identifier is admitted here, because Find compares it and keeps the tree for a later
    // search if it differs.
    const navt_result readResult = ReadRegistry(mayDiffer ? hashed : *source, 0, &tree);
    if (readResult != NAVT_OK) return readResult;
    // Ties the tree to the bytes whose signature was verified; a tree from changed data is dropped
    // here.
    if (mayDiffer && View(hashed.Finish()) != entry.Digest()) return NAVT_ERR_SIGNATURE_INVALID;
    if (KindOf(tree->Id()) != KindOf(kRegistryNode)) return NAVT_ERR_READ;
    tree->SetProperty(kDigestProperty, entry.Digest());
    entry.tree = std::move(tree);
    return NAVT_OK;
  } catch (const BadData&) {
    // Finish draws from the source outside ReadRegistry, so BadData thrown there would end here.
    return NAVT_ERR_READ;
  }

  // Signatures are verified once for each role and its parameters: a key's right to sign one says
  // nothing of others.
  navt_result Verify(Entry& entry, const Search& search) {
    const navt_result digestResult = entry.ComputeDigest(m_context);
    if (digestResult != NAVT_OK) return digestResult;
    if (IsVerified(m_context, entry.Digest(), search.id, search.parameters)) return NAVT_OK;
    Keys keys;
    for (const Node* registry : search.trusted) {
      CollectKeys(*registry, search.id, search.parameters, &keys);
    }
    const navt_result result = entry.CheckSignature(m_context, keys);
    // Tells a missing key from a signature that fails under the keys there are.
    if (result != NAVT_OK) return keys.empty() ? NAVT_ERR_NO_KEYS : result;
    Node& root = *m_context.node;
    Node* const verified = root.CreateChild(root.DrawChildId(kVerifiedDigestKind), entry.Digest());
    if (!verified) return NAVT_ERR_NO_MEMORY;
    // The entry takes over the limits of the key that signed. If that key was bound to value A, a
    // later call with parameter B does not find the entry in IsVerified and checks the signature
    // again with keys admitted for B.
    CopyConstraints(*entry.signer, *verified);
    verified->SetProperty(kTargetProperty, search.id);  // last: without it the entry says nothing
    return NAVT_OK;
  }

  Context& m_context;
  Node& m_list;
  Vector<Entry> m_entries;
};

}  // namespace

// A target of 0 takes keys for any target. Keys are added to those already there, as pointers into
// the registry, which must outlive them.
void CollectKeys(const Node& registry, std::uint32_t target, const Node* parameters, Keys* keys) {
  for (const Node* key = registry.FirstChild(); key; key = key->NextSibling()) {
    if (KindOf(key->Id()) != kKeyKind) continue;
    if (target != 0 && key->DwordProperty(kTargetProperty) != target) continue;
    if (!parameters || IsAdmitted(*key, *parameters)) keys->push_back(key);
  }
}

bool IsVerified(const Context& context, std::string_view digest, std::uint32_t id,
                const Node* parameters) {
  for (const Node* child = context.node->FirstChild(); child; child = child->NextSibling()) {
    if (KindOf(child->Id()) == kVerifiedDigestKind && child->Value() == digest &&
        child->DwordProperty(kTargetProperty) == id &&
        (!parameters || IsAdmitted(*child, *parameters))) {
      return true;
    }
  }
  return false;
}

Vector<std::uint32_t> FindNeededRegistries(Context& context, const Node& list,
                                           std::uint32_t wanted) {
  // Indexes are read once for a context, and even when `wanted` makes them unnecessary for this
  // call.
  if (!context.node->FindChild(kRegistryIndex)) ReadIndexes(context, list);
  Vector<std::uint32_t> needed;
  if (wanted != 0) return {wanted};
  const Node* const index = context.node->FindChild(kRegistryIndex);
  for (const Node* set = index ? index->FirstChild() : nullptr; set; set = set->NextSibling()) {
    for (const Node* entry = set->FirstChild(); entry; entry = entry->NextSibling()) {
      const std::uint32_t id = KindOf(entry->Id()) == kIndexEntryKind ? entry->Dword() : 0;
      // The list serves as the parameters here, so entries bound to other values do not make their
      // registry needed.
      if (id == 0 || !IsAdmitted(*entry, list)) continue;
      if (std::find(needed.begin(), needed.end(), id) == needed.end()) needed.push_back(id);
    }
  }
  return needed;
}

navt_result PrepareRegistries(Context& context, Node& list, std::uint32_t wanted) {
  if (!list.FirstChild()) return NAVT_ERR_EMPTY_LIST;
  Preparation preparation(context, list);
  const navt_result result = preparation.Run(wanted);
  // Statuses are written after a failure, too, so the caller can see which entry was refused and
  // why.
  preparation.WriteStatuses();
  return result;
}

}  // namespace navt
