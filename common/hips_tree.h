// The two trees in the settings of the host intrusion prevention: of resources and of applications.
// Their nodes (platform/tessel/records/hips_settings.h) name their parents by id.
#pragma once

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "platform/tessel/records/hips_settings.h"
#include "qon/result.h"

namespace bl::hips {

// A bit of the ids of nodes that were not in the database: the product's own and the user's.
inline constexpr std::uint32_t kOwnNode = 0x40000000;

// All nodes below this one, each before those below it. `visit` says whether to go on into the
// node's children.
template <class Node, class Visit>
void WalkBelow(Node& node, Visit&& visit) {
  for (auto& child : node.children) {
    if (visit(child)) WalkBelow(child, visit);
  }
}

// Removes nodes with all that is below them.
template <class Node, class Matches>
void RemoveBelow(Node& node, const Matches& matches) {
  std::erase_if(node.children, matches);
  for (Node& child : node.children) RemoveBelow(child, matches);
}

template <class Node>
std::uint32_t GetLargestId(const Node& root) {
  std::uint32_t largest = root.id;
  WalkBelow(root, [&](const Node& node) {
    largest = std::max(largest, node.id);
    return true;
  });
  return largest;
}

// With that of the root.
template <class Node>
std::unordered_set<std::uint32_t> GetIds(const Node& root) {
  std::unordered_set<std::uint32_t> ids{root.id};
  WalkBelow(root, [&](const Node& node) {
    ids.insert(node.id);
    return true;
  });
  return ids;
}

// The first group of that name; a description without children is no group. Null for none.
template <class Resource>
Resource* FindResourceGroup(Resource& root, std::u16string_view name) {
  if (root.name == name) return &root;
  Resource* found = nullptr;
  WalkBelow(root, [&](Resource& resource) {
    const bool isGroup = !resource.data || !resource.children.empty();
    if (!found && isGroup && resource.name == name) found = &resource;
    return !found;
  });
  return found;
}

// Groups stand below groups only.
template <class Application>
Application* FindApplicationGroup(Application& root, std::u16string_view name) {
  if (name.empty()) return nullptr;
  if (root.name == name) return &root;
  Application* found = nullptr;
  WalkBelow(root, [&](Application& application) {
    if (found || !(application.id & Application::kGroup)) return false;
    if (application.name == name) found = &application;
    return !found;
  });
  return found;
}

// Finds the nodes of a tree by their ids at once, also while it gives the tree new ones. Others
// must not add, move or remove nodes in the meantime.
template <class Node>
class GrowingTree {
 public:
  explicit GrowingTree(Node& root) : m_root(root) {
    Add(root);
    AddBelow(root);
  }
  GrowingTree(const GrowingTree&) = delete;

  // Of several nodes with the id the first one; null for none.
  Node* Find(std::uint32_t id) {
    if (id == 0) return nullptr;
    if (m_ambiguous.contains(id)) return Search(id);
    const auto found = m_nodes.find(id);
    return found == m_nodes.end() ? nullptr : found->second;
  }

  // Copies the node and all that is below it to the end of its parent's children. "Not found"
  // without the parent. A copy of the root is not added: the root gets its name.
  qon::result_t Append(const Node& node) {
    if (node.id == Node::kRootId && node.parentId == Node::kRootId) return TakeIdentity(node);
    Node* const parent = Find(node.parentId);
    if (!parent) return qon::eNotFound;
    MakeRoom(parent->children);
    parent->children.push_back(node);
    Add(parent->children.back());
    AddBelow(parent->children.back());
    if constexpr (isResource) {
      if (parent != &m_root) parent->flags |= node.flags & kInheritedFlags;
    }
    return qon::sOk;
  }

 private:
  static constexpr bool isResource = std::is_same_v<Node, tessel::HipsResource>;
  static constexpr std::uint32_t kInheritedFlags = 63;

  void Add(Node& node) {
    if (!m_nodes.try_emplace(node.id, &node).second) m_ambiguous.insert(node.id);
  }
  void AddBelow(Node& node) {
    WalkBelow(node, [this](Node& below) {
      Add(below);
      return true;
    });
  }

  // Children move to another place when there are more of them; what is below them stays.
  void MakeRoom(std::vector<Node>& children) {
    if (children.size() < children.capacity()) return;
    std::vector<Node> larger;
    larger.reserve(children.size() * 2 + 2);
    for (Node& child : children) {
      Node*& known = m_nodes[child.id];
      const bool isKnown = known == &child;
      larger.push_back(std::move(child));
      if (isKnown) known = &larger.back();
    }
    children = std::move(larger);
  }

  Node* Search(std::uint32_t id) {
    Node* found = m_root.id == id ? &m_root : nullptr;
    WalkBelow(m_root, [&](Node& node) {
      if (!found && node.id == id) found = &node;
      return !found;
    });
    return found;
  }

  qon::result_t TakeIdentity(const Node& node) {
    m_root.name = node.name;
    if constexpr (isResource) m_root.flags = node.flags;
    return qon::sOk;
  }

  Node& m_root;
  std::unordered_map<std::uint32_t, Node*> m_nodes;
  std::unordered_set<std::uint32_t> m_ambiguous;
};

}  // namespace bl::hips
