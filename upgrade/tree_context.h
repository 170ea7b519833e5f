// The cursor that all contexts have in common. It remembers names, not places, so that it stays
// sound when the tree changes below it.
#pragma once

#include "platform/tessel/path_components.h"
#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "upgrade/upgrade_context.h"

namespace bl::upgrade {

using tessel::PathComponents;

// A Node stands for a key of the tree or for none. It has
//   explicit operator bool() const
//   std::u16string_view Name() const
//   Node Child(std::u16string_view name) const                the name is exact
//   Node FindChild(predicate) const                           the first that the predicate takes
template <class Node>
class TreeContext : public IUpgradeContext {
 public:
  const std::u16string& CurrentPath() const override { return m_currentPath; }

  result_t SelectPath(std::u16string_view path) override {
    m_currentPath.clear();
    if (const Node root = Root()) Search(root, PathComponents(path), m_currentPath);
    m_selectedPath = m_currentPath;
    return Found();
  }

  result_t OpenRelative(std::u16string_view path) override {
    m_currentPath = m_selectedPath;
    Node node = Current();
    PathComponents names(path);
    for (auto name = names.Next(); node && !name.empty(); name = names.Next()) {
      node = node.Child(name);
      AppendName(m_currentPath, name);
    }
    if (!node) m_currentPath.clear();
    return Found();
  }

  result_t ResetToSelected() override {
    m_currentPath = m_selectedPath;
    return Found();
  }

 protected:
  virtual Node Root() const = 0;

  Node Current() const { return Find(m_currentPath); }

  // The names begin with the root's and are exact.
  Node Find(std::u16string_view path) const {
    PathComponents names(path, u"/\\");
    Node node = Root();
    if (!node || node.Name() != names.Next()) return {};
    for (auto name = names.Next(); node && !name.empty(); name = names.Next()) {
      node = node.Child(name);
    }
    return node;
  }

  static void AppendName(std::u16string& path, std::u16string_view name) {
    qon::filesystem::SetTrailingPathSeparator(path, true);
    path += name;
  }

 private:
  result_t Found() const { return m_currentPath.empty() ? qon::eNotFound : qon::sOk; }

  // A node comes before those below it. `found` leads to the node's parent, and then to what the
  // names lead to, if they do.
  static bool Search(const Node& node, PathComponents names, std::u16string& found) {
    const std::size_t length = found.size();
    AppendName(found, node.Name());
    if (Match(node, names, found)) return true;
    const Node child =
        node.FindChild([&](const Node& below) { return Search(below, names, found); });
    if (!child) found.resize(length);
    return static_cast<bool>(child);
  }

  static bool Match(Node node, PathComponents names, std::u16string& found) {
    const std::size_t length = found.size();
    if (!windows::EqualNoCase(node.Name(), names.Next())) return false;
    for (auto name = names.Next(); node && !name.empty(); name = names.Next()) {
      node = node.FindChild(
          [name](const Node& child) { return windows::EqualNoCase(child.Name(), name); });
      if (node) AppendName(found, node.Name());
    }
    if (!node) found.resize(length);
    return static_cast<bool>(node);
  }

  std::u16string m_selectedPath;
  std::u16string m_currentPath;  // empty while no key is current
};

}  // namespace bl::upgrade
