/*
 * Builds and edits trees whose nodes keep their children twice: in a linked list that gives the
 * order, and in a map by identifier that finds them and refuses duplicates. Linking, unlinking and
 * renaming have to change both together. A NodePtr owns a node only while it has no parent:
 * InsertBefore takes the ownership over and Unlink hands it back. Properties are a plain list
 * searched from the front, and the node's own identifier and value form a cell beside it.
 */
#include "signature/property_tree.h"

#include <algorithm>
#include <atomic>

namespace navt {
namespace {

// Numbers only have to differ: these run through all values before one comes again, on any thread.
std::uint16_t NextNumber() {
  static std::atomic<std::uint32_t> sequence{0};
  // The step is odd, so the sum meets each 32-bit value once in a cycle. The upper half is
  // returned because it changes widely from call to call: 0, 0x9E37, 0x3C6E.
  return sequence.fetch_add(0x9E3779B9, std::memory_order_relaxed) >> 16;
}

// Probes upwards from a number of the shared sequence and wraps around, so 0 comes back only after
// 0 to 65534 were all taken. After 65534 it tries 0; the number 65535 is not drawn.
template <class IsTaken>
Identifier DrawId(std::uint16_t kind, IsTaken isTaken) {
  constexpr std::uint32_t kNumbers = 65535;
  const std::uint32_t first = NextNumber() % kNumbers;
  for (std::uint32_t i = 0; i < kNumbers; ++i) {
    const Identifier id = MakeId(kind, (first + i) % kNumbers);
    if (!isTaken(id)) return id;
  }
  return 0;
}

Identifier WithClass(Identifier id, std::uint8_t newClass) {
  // With class 0x20, 0x091E0002 becomes 0x09200002.
  return (id & 0xFF00FFFF) | Identifier{newClass} << 16;
}

}  // namespace

void Cell::Set(std::string_view value) {
  // The data pointer decides, not the length. The old content is destroyed before the new is
  // built, so the value must not be a view into this same cell.
  if (value.data()) {
    m_content.emplace<Bytes>(value);
  } else {
    m_content.emplace<std::monostate>();
  }
}

Cell::Array& Cell::MakeArray() {
  if (auto* array = std::get_if<Array>(&m_content)) return *array;
  // A cell that held bytes loses them here.
  return m_content.emplace<Array>();
}

std::size_t Cell::Count() const {
  const auto* array = std::get_if<Array>(&m_content);
  return array ? array->elements.size() : 0;
}

std::string_view Cell::Element(std::size_t position) const {
  // Count is 0 for all but arrays, so the access below cannot meet another kind of content.
  if (position >= Count()) return {};
  return std::get<Array>(m_content).elements[position];
}

void Cell::Insert(std::string_view value, std::size_t position) {
  Array& array = MakeArray();
  auto& elements = array.elements;
  if (elements.size() == elements.capacity()) {
    const std::size_t growth = std::max<std::size_t>(array.growthStep, elements.size() / 2);
    // Ten elements in a full block with growthStep 1 ask for room for 15. The 1 matters for a
    // growthStep of 0 with fewer than two elements, where the growth would be 0.
    elements.reserve(elements.size() + std::max<std::size_t>(growth, 1));
  }
  elements.emplace(elements.begin() + std::min(position, elements.size()), value);
}

NodePtr Node::Create(Identifier id, std::string_view value) {
  return NodePtr(HasTrees() ? new Node(id, value) : nullptr);
}

// Siblings are freed in a loop, so only the depth of the tree costs stack. The node does not
// detach itself from a parent, which is why a linked one has to go through Destroy.
Node::~Node() {
  while (m_first) {
    Node* const next = m_first->m_next;
    delete m_first;
    m_first = next;
  }
}

Node* Node::Find(std::initializer_list<Identifier> path) {
  Node* node = this;
  for (const Identifier id : path) {
    if (!node) return nullptr;
    if (Plain(id) != kChildByIndex) {
      node = node->FindChild(id);
      continue;
    }
    const std::string_view value = node->Value();
    // Only an index node with a value supplies a position, its first byte; any other leads to its
    // first child. A position behind the last child ends in null.
    std::uint8_t index = TypeOf(node->Id()) == kIndex && !value.empty() ? value[0] : 0;
    for (node = node->m_first; node && index > 0; --index) node = node->m_next;
  }
  return node;
}

Node* Node::FindChild(Identifier id) {
  const auto child = m_childById.find(Plain(id));
  return child == m_childById.end() ? nullptr : child->second;
}

Node* Node::CreateChild(Identifier id, std::string_view value) {
  NodePtr child = Create(id, value);
  // When Link refuses, the pointer still owns the new node and frees it.
  return child && Link(child) ? m_last : nullptr;
}

bool Node::InsertBefore(NodePtr& child, Node* sibling) {
  // The map comes first because it alone can refuse or throw; the caller then still owns the node
  // and the list is untouched. The sibling must be null or a child of this node.
  if (!m_childById.try_emplace(child->Id(), child.get()).second) return false;
  Node* const node = child.release();
  node->m_parent = this;
  node->m_next = sibling;
  node->m_previous = sibling ? sibling->m_previous : m_last;
  (node->m_previous ? node->m_previous->m_next : m_first) = node;
  (sibling ? sibling->m_previous : m_last) = node;
  return true;
}

NodePtr Node::Unlink() {
  if (!m_parent) return nullptr;
  (m_previous ? m_previous->m_next : m_parent->m_first) = m_next;
  (m_next ? m_next->m_previous : m_parent->m_last) = m_previous;
  m_parent->m_childById.erase(Id());
  m_parent = m_previous = m_next = nullptr;
  return NodePtr(this);
}

void Node::Destroy(Node* node) {
  // For a linked node the temporary pointer from Unlink does the deleting; for a root it is null.
  if (!node->Unlink()) delete node;
}

Node* Node::CloneInto(Node& destination, unsigned options) const {
  if (options & kOnlyChildren) {
    // The other options have no effect here: the children are copied with their whole subtrees.
    if (m_first) m_first->CloneInto(destination, kWithFollowingSiblings);
    return &destination;
  }
  Node* copy = destination.FindChild(Id());
  if (!copy) copy = destination.CreateChild(Id());
  if (!copy) return nullptr;
  copy->m_own.m_content = m_own.m_content;
  copy->m_properties = m_properties;
  // Children that a reused node already has stay, and are merged by identifier in the same way.
  if (!(options & kWithoutChildren) && m_first) {
    m_first->CloneInto(*copy, kWithFollowingSiblings);
  }
  if (options & kWithFollowingSiblings) {
    for (const Node* next = m_next; next; next = next->m_next) {
      // The option is cleared, or each sibling would copy all those behind it again.
      next->CloneInto(destination, options & ~kWithFollowingSiblings);
    }
  }
  return copy;
}

Cell* Node::FindProperty(Identifier id) {
  id = Plain(id);
  // The second name is 0x01000000. As both find the own cell, AddProperty refuses them as taken.
  if (id == 0 || id == MakeId(kNothing << 8, 0)) return &m_own;
  const auto property = std::find_if(m_properties.begin(), m_properties.end(),
                                     [id](const Cell& cell) { return cell.Id() == id; });
  return property == m_properties.end() ? nullptr : &*property;
}

Cell* Node::AddProperty(Identifier id, std::string_view value) {
  if (Plain(id) == kEndOfProperties || FindProperty(id)) return nullptr;
  return &m_properties.emplace_back(id, value);
}

bool Node::RemoveProperty(Identifier id) {
  return m_properties.remove_if([id](const Cell& cell) { return cell.Id() == Plain(id); }) > 0;
}

void Node::SetProperty(Identifier id, std::string_view value) {
  // Identifier 0 changes the node's own value; kEndOfProperties stores nothing, as AddProperty
  // refuses it.
  if (Cell* const property = FindProperty(id)) {
    property->Set(value);
  } else {
    AddProperty(id, value);
  }
}

std::uint32_t Node::DwordProperty(Identifier id) const {
  const Cell* const property = FindProperty(id);
  return property ? property->Dword() : 0;
}

bool Node::SetId(Identifier id) {
  if (m_parent) {
    // The new entry is made before the old one goes, so after a refusal the node is still found. A
    // linked node's present identifier counts as taken, too.
    if (!m_parent->m_childById.try_emplace(id, this).second) return false;
    m_parent->m_childById.erase(Id());
  }
  m_own.m_id = id;
  return true;
}

void Node::SetClass(std::uint8_t newClass, bool deep) {
  for (Node* node = this; node; node = node->m_next) {
    node->SetId(WithClass(node->Id(), newClass));
    if (deep && node->m_first) node->m_first->SetClass(newClass, true);
  }
}

bool Node::SetNumber(std::uint16_t number) { return SetId(MakeId(KindOf(Id()), number)); }

Identifier Node::DrawChildId(std::uint16_t kind) const {
  return DrawId(kind, [this](Identifier id) { return FindChild(id) != nullptr; });
}

Identifier Node::DrawPropertyId(std::uint16_t kind) const {
  return DrawId(kind, [this](Identifier id) { return FindProperty(id) != nullptr; });
}

}  // namespace navt
