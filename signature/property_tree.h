// Contexts, parameter lists, registries and keys are all trees of typed nodes. A node has an
// identifier and a value, a list of properties (identifier and value, too), and children.
//
// An identifier says what a value is: bit 30 = an array, bits 24-29 = its type, bits 16-23 = its
// class (what it stands for), bits 0-15 = a number that tells apart values of one class. Bit 31 is
// ignored. No two children of a node, and no two properties, have equal identifiers.
//
// Operations answer null or false when they refuse; only memory that runs out is an exception.
#pragma once

#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <list>
#include <map>
#include <memory>
#include <string_view>
#include <variant>

#include "signature/memory.h"

namespace navt {

using Identifier = std::uint32_t;

enum Type : std::uint8_t {
  kNothing = 1,  // groups: lists, sets, contexts
  kIndex = 7,
  kDword = 9,
  kBoolean = 10,
  kAddress = 18,
  kString = 40,
  kWideString = 41,
  kByteArray = 42,
};

inline constexpr Identifier kArrayFlag = 0x40000000;
// Ends the properties of a node in a file; no property may be called so.
inline constexpr Identifier kEndOfProperties = 0x12000001;
// In a path: the child whose position is the value of the node reached so far.
inline constexpr Identifier kChildByIndex = 0x07000001;

constexpr Identifier Plain(Identifier id) { return id & 0x7FFFFFFF; }
constexpr std::uint8_t TypeOf(Identifier id) { return id >> 24 & 0x3F; }
constexpr std::uint8_t ClassOf(Identifier id) { return id >> 16 & 0xFF; }
constexpr std::uint16_t NumberOf(Identifier id) { return id & 0xFFFF; }
// Array flag, type and class.
constexpr std::uint16_t KindOf(Identifier id) { return id >> 16 & 0x7FFF; }
constexpr Identifier MakeId(std::uint16_t kind, std::uint16_t number) {
  return Identifier{kind} << 16 | number;
}

// A number or an address as it lies in memory.
template <class T>
std::string_view BytesOf(const T& value) {
  static_assert(std::is_trivially_copyable_v<T>);
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// An identifier with its value.
class Cell {
 public:
  explicit Cell(Identifier id, std::string_view value = {}) : m_id(Plain(id)) { Set(value); }

  Identifier Id() const { return m_id; }

  // The bytes of the value. Having no value (a view without data) differs from an empty one.
  std::string_view Value() const {
    const auto* bytes = std::get_if<Bytes>(&m_content);
    return bytes ? std::string_view(*bytes) : std::string_view();
  }
  void Set(std::string_view value);
  // 0 and null for values of another width. An address read from a file has four bytes, so that it
  // is never taken for one in memory.
  std::uint32_t Dword() const { return As<std::uint32_t>(); }
  template <class T>
  T* Address() const {
    return As<T*>();
  }

  std::size_t Count() const;
  std::string_view Element(std::size_t position) const;
  // Behind the last element when there is no such position. The block grows by at least
  // `growthStep` elements, and by half its size, so that long arrays fill in linear time.
  void Insert(std::string_view value, std::size_t position = SIZE_MAX);
  void SetGrowthStep(std::uint16_t step) { MakeArray().growthStep = step; }

 private:
  friend class Node;
  struct Array {
    Vector<Bytes> elements;
    std::uint16_t growthStep = 1;
  };

  template <class T>
  T As() const {
    T result{};
    const std::string_view value = Value();
    if (value.size() == sizeof result) std::memcpy(&result, value.data(), sizeof result);
    return result;
  }
  Array& MakeArray();

  Identifier m_id;
  std::variant<std::monostate, Bytes, Array> m_content;
};

class Node;
using NodePtr = std::unique_ptr<Node>;

class Node : public Allocated {
 public:
  enum CloneOptions : unsigned {
    kOnlyChildren = 2,
    kWithFollowingSiblings = 4,
    kWithoutChildren = 8
  };

  // A root; null when no context is registered for trees.
  static NodePtr Create(Identifier id, std::string_view value = {});
  ~Node();
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  Identifier Id() const { return m_own.Id(); }
  std::string_view Value() const { return m_own.Value(); }
  std::uint32_t Dword() const { return m_own.Dword(); }
  Cell& Own() { return m_own; }
  const Cell& Own() const { return m_own; }

  Node* Parent() const { return m_parent; }
  Node* FirstChild() const { return m_first; }
  Node* LastChild() const { return m_last; }
  Node* NextSibling() const { return m_next; }
  Node* PreviousSibling() const { return m_previous; }
  Node* FirstSibling() const { return m_parent ? m_parent->m_first : nullptr; }
  Node* LastSibling() const { return m_parent ? m_parent->m_last : nullptr; }
  std::size_t ChildCount() const { return m_childById.size(); }

  // One child for each identifier; an empty path names the node itself.
  Node* Find(std::initializer_list<Identifier> path);
  Node* FindChild(Identifier id);
  const Node* FindChild(Identifier id) const { return const_cast<Node*>(this)->FindChild(id); }

  // The new child stands last. Null when its identifier is taken.
  Node* CreateChild(Identifier id, std::string_view value = {});
  // Takes the node over, unless its identifier is taken.
  bool Link(NodePtr& child) { return InsertBefore(child, nullptr); }
  bool InsertBefore(NodePtr& child, Node* sibling);
  // The node belongs to the caller; null for a root.
  NodePtr Unlink();
  static void Destroy(Node* node);

  // The node with its value, properties and subtree as a child of `destination`. A child with the
  // same identifier is reused: it gets the value, and these properties in place of its own.
  Node* CloneInto(Node& destination, unsigned options = 0) const;

  // Identifier 0 names the node's own cell.
  Cell* FindProperty(Identifier id);
  const Cell* FindProperty(Identifier id) const {
    return const_cast<Node*>(this)->FindProperty(id);
  }
  Cell* AddProperty(Identifier id, std::string_view value = {});
  bool RemoveProperty(Identifier id);
  // Adds the property or changes its value.
  void SetProperty(Identifier id, std::string_view value);
  void SetProperty(Identifier id, std::uint32_t value) { SetProperty(id, BytesOf(value)); }
  // 0 when there is no such property.
  std::uint32_t DwordProperty(Identifier id) const;
  template <class T>
  T* AddressProperty(Identifier id) const {
    const Cell* const property = FindProperty(id);
    return property ? property->Address<T>() : nullptr;
  }
  const std::list<Cell, Allocator<Cell>>& Properties() const { return m_properties; }

  // Writes another class into the node's identifier and into those of its following siblings, with
  // `deep` also into their subtrees. Where that would equal a sibling's, a node keeps its own.
  void SetClass(std::uint8_t newClass, bool deep = false);
  bool SetNumber(std::uint16_t number);

  // An identifier of this kind that no child (no property) has yet; 0 when all are taken.
  Identifier DrawChildId(std::uint16_t kind) const;
  Identifier DrawPropertyId(std::uint16_t kind) const;

 private:
  explicit Node(Identifier id, std::string_view value) : m_own(id, value) {}
  bool SetId(Identifier id);

  Cell m_own;
  std::list<Cell, Allocator<Cell>> m_properties;
  Node* m_parent = nullptr;
  Node* m_previous = nullptr;
  Node* m_next = nullptr;
  Node* m_first = nullptr;
  Node* m_last = nullptr;
  std::map<Identifier, Node*, std::less<>, Allocator<std::pair<const Identifier, Node*>>>
      m_childById;
};

}  // namespace navt
