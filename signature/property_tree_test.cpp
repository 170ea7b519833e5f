/*
 * Checks identifiers, order, ownership and copying of node trees, with a fresh root for each test.
 * The fixture registers memory and trees before it creates the root, and frees the root before it
 * unregisters. Children walks the sibling list and checks parents, back links and the count on its
 * way, so a test that compares its result checks the links as well as the order.
 */
#include "signature/property_tree.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace navt {
namespace {

// The root's identifier is also a name for a node's own cell. The other two are double words of
// one class that differ only in their number.
constexpr Identifier kRoot = 0x01000000, kFirst = 0x091E0001, kSecond = 0x091E0002;

class PropertyTree : public testing::Test {
 protected:
  PropertyTree() {
    RegisterMemory({std::malloc, std::free});
    RegisterTrees();
    root = Node::Create(kRoot);
  }
  ~PropertyTree() override {
    // Members are destroyed after this body, which would be too late: the tree has to go before
    // the unregistering.
    root.reset();
    UnregisterTrees();
  }

  std::vector<Identifier> Children() const {
    std::vector<Identifier> ids;
    for (Node* child = root->FirstChild(); child; child = child->NextSibling()) {
      EXPECT_EQ(child->Parent(), root.get());
      // For the first child both sides are 0; later the back link must lead to the child recorded
      // last.
      EXPECT_EQ(child->PreviousSibling() ? child->PreviousSibling()->Id() : 0,
                ids.empty() ? 0 : ids.back());
      ids.push_back(child->Id());
    }
    EXPECT_EQ(ids.size(), root->ChildCount());
    return ids;
  }

  NodePtr root;
};

TEST_F(PropertyTree, IsNotMadeWithoutARegisteredContext) {
  UnregisterTrees();
  EXPECT_EQ(Node::Create(kRoot), nullptr);
  EXPECT_EQ(root->CreateChild(kFirst), nullptr);
  // Besides allowing creation again, this gives the destructor a registration to undo.
  RegisterTrees();
  EXPECT_NE(root->CreateChild(kFirst), nullptr);
}

TEST_F(PropertyTree, KeepsIdentifiersApartWhateverTheirTopBit) {
  Node* const child = root->CreateChild(kFirst);
  EXPECT_EQ(root->CreateChild(kFirst | 0x80000000), nullptr);
  EXPECT_EQ(root->FindChild(kFirst | 0x80000000), child);
  // Children and properties are told apart: the identifier is taken among the children, but still
  // free here.
  EXPECT_NE(root->AddProperty(kFirst), nullptr);
  EXPECT_EQ(root->AddProperty(kFirst | 0x80000000), nullptr);
}

TEST_F(PropertyTree, NamesTheNodesOwnCellAndKeepsTheEndMark) {
  // With bit 31 cleared, the second value is 0, so all three name the own cell. It is not in the
  // property list, and so cannot be removed.
  for (const Identifier id : {0u, 0x80000000u, 0x01000000u}) {
    EXPECT_EQ(root->FindProperty(id), &root->Own());
    EXPECT_FALSE(root->RemoveProperty(id));
  }
  EXPECT_EQ(root->AddProperty(kEndOfProperties), nullptr);
  EXPECT_FALSE(root->RemoveProperty(kEndOfProperties));
  root->SetProperty(kFirst, 7u);
  root->SetProperty(kFirst, 8u);
  EXPECT_EQ(root->DwordProperty(kFirst), 8u);
  EXPECT_TRUE(root->RemoveProperty(kFirst));
  EXPECT_EQ(root->DwordProperty(kFirst), 0u);
}

TEST_F(PropertyTree, FollowsPathsAndPositions) {
  // An index node with the value 1 leads kChildByIndex to its second child.
  Node* const byIndex = root->CreateChild(0x07000005, BytesOf(std::uint8_t{1}));
  for (Node* const parent : {root.get(), byIndex}) {
    parent->CreateChild(kFirst);
    parent->CreateChild(kSecond);
  }
  EXPECT_EQ(root->Find({}), root.get());
  EXPECT_EQ(root->Find({0x07000005, kSecond}), byIndex->LastChild());
  EXPECT_EQ(root->Find({0x07000005, kChildByIndex}), byIndex->LastChild());
  // The root is of another type: its first child.
  EXPECT_EQ(root->Find({kChildByIndex}), byIndex);
  // The first step succeeds, but the child reached has no children of its own.
  EXPECT_EQ(root->Find({kFirst, kFirst}), nullptr);
}

TEST_F(PropertyTree, MovesNodes) {
  root->CreateChild(kFirst);
  Node* const last = root->CreateChild(kSecond);
  NodePtr node = Node::Create(0x091E0003);
  EXPECT_TRUE(root->InsertBefore(node, last));
  NodePtr clash = Node::Create(kSecond);
  EXPECT_FALSE(root->Link(clash));
  // A refused node must stay with the caller.
  EXPECT_NE(clash, nullptr);
  EXPECT_EQ(Children(), (std::vector<Identifier>{kFirst, 0x091E0003, kSecond}));

  EXPECT_EQ(last->FirstSibling(), root->FirstChild());
  EXPECT_EQ(last->FirstSibling()->LastSibling(), last);

  NodePtr first = root->FirstChild()->Unlink();
  // Link appends, so the former first child comes back as the last.
  EXPECT_TRUE(root->Link(first));
  EXPECT_EQ(Children(), (std::vector<Identifier>{0x091E0003, kSecond, kFirst}));
  // The one before the last is kSecond at this point, a child with neighbours on both sides.
  Node::Destroy(root->LastChild()->PreviousSibling());
  EXPECT_EQ(Children(), (std::vector<Identifier>{0x091E0003, kFirst}));
}

TEST_F(PropertyTree, ChangesIdentifiersUnlessASiblingHasThem) {
  Node* const a = root->CreateChild(0x091E0001);
  root->CreateChild(0x09200001);
  Node* const c = root->CreateChild(0x091E0002);
  c->CreateChild(0x091E0007);
  // The first child would become 0x09200001, which its sibling has, so it keeps its identifier.
  // The third becomes 0x09200002, and its child changes along with it.
  a->SetClass(0x20, true);
  EXPECT_EQ(Children(), (std::vector<Identifier>{0x091E0001, 0x09200001, 0x09200002}));
  EXPECT_EQ(c->FirstChild()->Id(), 0x09200007u);
  // Number 1 would again give the sibling's 0x09200001; number 3 is free, and the lookup must
  // follow the change.
  EXPECT_FALSE(c->SetNumber(1));
  EXPECT_TRUE(c->SetNumber(3));
  EXPECT_EQ(root->FindChild(0x09200003), c);
}

TEST_F(PropertyTree, ClonesWhatTheOptionsAskFor) {
  Node* const a = root->CreateChild(kFirst, BytesOf(5u));
  a->SetProperty(0x2A030001, "text");
  a->CreateChild(0x40090001)->Own().Insert("one");
  root->CreateChild(kSecond);
  const struct {
    unsigned options;
    std::vector<Identifier> children;
    std::size_t grandchildren;
  } cases[] = {
      {0, {kFirst}, 1},
      {Node::kWithoutChildren, {kFirst}, 0},
      {Node::kWithFollowingSiblings, {kFirst, kSecond}, 1},
      {Node::kOnlyChildren, {0x40090001}, 0},
  };
  // Keeps the tree around the cloned node alive while root is replaced, and frees it before the
  // fixture unregisters.
  const NodePtr source = std::move(root);
  for (const auto& c : cases) {
    root = Node::Create(kRoot);
    a->CloneInto(*root, c.options);
    a->CloneInto(*root, c.options);  // reuses what the first one made
    EXPECT_EQ(Children(), c.children) << c.options;
    EXPECT_EQ(root->FirstChild()->ChildCount(), c.grandchildren) << c.options;
  }
  // The last case copied only the children, so the first child is now the array node.
  EXPECT_EQ(root->FirstChild()->Own().Element(0), "one");
}

// Children are found through an index that every change has to keep right.
TEST_F(PropertyTree, DrawsEveryNumberOfAKindOnce) {
  // Ends when no number is left and 0 comes back. An identifier drawn twice would make CreateChild
  // fail.
  while (const Identifier id = root->DrawChildId(0x2A14)) {
    ASSERT_NE(root->CreateChild(id), nullptr);
  }
  EXPECT_EQ(root->ChildCount(), 65535u);
  const Identifier freed = root->FirstChild()->Id();
  Node::Destroy(root->FirstChild());
  EXPECT_EQ(root->FindChild(freed), nullptr);
  // With a single number free, the search has to reach it from wherever it starts.
  EXPECT_EQ(root->DrawChildId(0x2A14), freed);
}

}  // namespace
}  // namespace navt
