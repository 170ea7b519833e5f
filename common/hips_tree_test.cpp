#include "common/hips_tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/hips_consistency.h"

namespace bl {
namespace {

using hips::kOwnNode;
using tessel::CHipsSettings;
using tessel::HipsApplication;
using tessel::HipsResource;
using tessel::HipsRule;
using ::testing::ElementsAre;

constexpr std::uint32_t kGroup = HipsApplication::kGroup;

HipsResource Resource(std::uint32_t id, std::uint32_t parentId, std::u16string name = {},
                      std::vector<HipsResource> children = {}) {
  HipsResource resource{.id = id, .parentId = parentId, .children = std::move(children)};
  resource.name = std::move(name);
  if (resource.children.empty()) resource.data = qon::anyptr_t(tessel::HipsFilePath());
  return resource;
}
HipsApplication Application(std::uint32_t id, std::uint32_t parentId,
                            std::vector<HipsApplication> children = {}) {
  return {.id = id, .parentId = parentId, .children = std::move(children)};
}

template <class Node>
std::vector<std::uint32_t> Ids(const Node& root) {
  std::vector<std::uint32_t> ids;
  hips::WalkBelow(root, [&](const Node& node) { return ids.push_back(node.id), true; });
  return ids;
}

TEST(HipsTree, FindsNodesWhileItGrows) {
  HipsResource root{.id = 1, .parentId = 1};
  hips::GrowingTree<HipsResource> tree(root);
  for (std::uint32_t id = 2; id < 100; ++id) {
    HipsResource resource = Resource(id, id / 2);
    resource.flags = 0x40 | (id & 1);
    EXPECT_EQ(tree.Append(resource), qon::sOk);
  }
  for (std::uint32_t id = 1; id < 100; ++id) {
    ASSERT_TRUE(tree.Find(id));
    EXPECT_EQ(tree.Find(id)->id, id);
  }
  EXPECT_EQ(tree.Find(4)->flags, 0x41u);
  EXPECT_EQ(root.flags, 0x20u);
  EXPECT_EQ(tree.Append(Resource(100, 1000)), qon::eNotFound);
  EXPECT_FALSE(tree.Find(100));

  // The first one in the order of the tree, not the first that came.
  tree.Append(Resource(90, 2, u"second"));
  tree.Append(Resource(99, 2, u"first"));
  EXPECT_EQ(tree.Find(99)->name, u"first");
  EXPECT_EQ(hips::GetLargestId(root), 99u);
}

TEST(HipsTree, GroupsAreFoundByName) {
  HipsResource resources =
      Resource(1, 1, u"root", {Resource(2, 1, u"x"), Resource(3, 1, u"y", {Resource(4, 3, u"z")})});
  resources.children[1].children.push_back(Resource(5, 3, u"x", {Resource(6, 5)}));
  EXPECT_EQ(hips::FindResourceGroup(resources, u"x")->id, 5u);
  EXPECT_EQ(hips::FindResourceGroup(resources, u"root")->id, 1u);
  EXPECT_FALSE(hips::FindResourceGroup(resources, u"z"));

  HipsApplication applications =
      Application(kGroup | 1, kGroup | 1,
                  {Application(7, kGroup | 1, {Application(kGroup | 2, 7)}),
                   Application(kGroup | 3, kGroup | 1)});
  applications.children[0].children[0].name = applications.children[1].name = u"games";
  EXPECT_EQ(hips::FindApplicationGroup(applications, u"games")->id, kGroup | 3);
  EXPECT_FALSE(hips::FindApplicationGroup(applications, u""));
}

TEST(HipsConsistency, RemovesApplicationsThatNobodyCanTellApart) {
  CHipsSettings settings;
  const std::uint32_t root = HipsApplication::kRootId;
  settings.applications.children = {
      Application(10, root, {Application(11, 10), Application(12, 99, {Application(13, 12)})}),
      Application(20, root), Application(21, root, {Application(20, 21), Application(22, 21)}),
      Application(kOwnNode | kGroup | 5, root)};
  EXPECT_TRUE(FixHipsSettingsConsistency(settings));
  EXPECT_THAT(Ids(settings.applications), ElementsAre(10, 11, 21, 22));
  EXPECT_FALSE(FixHipsSettingsConsistency(settings));
}

TEST(HipsConsistency, GivesResourcesIdsOfTheirOwnUnlessARuleMayMeanThem) {
  CHipsSettings settings;
  auto& resources = settings.resources.children;
  resources = {Resource(2, 1),
               Resource(kOwnNode | 3, 1),
               Resource(kOwnNode | 4, 1),
               Resource(kOwnNode | 3, 1, u"second", {Resource(5, kOwnNode | 3)}),
               Resource(kOwnNode | 4, 1),
               Resource(2, 1),
               Resource(6, 1, u"ZTIPRanges"),
               Resource(7, 1, u"empty", {Resource(8, 7, u"empty")})};
  resources[6].data = {};
  resources[7].children[0].data = {};
  settings.rules = {{.id = 1, .resourceId = 2},
                    {.id = 2, .resourceId = kOwnNode | 4},
                    {.id = 3, .applicationId = 77, .resourceId = 2},
                    {.id = 4, .resourceId = 0},
                    {.id = 5, .applicationId = HipsApplication::kRootId, .resourceId = 1},
                    {.id = 6, .resourceId = 2, .secondResourceId = 99}};
  EXPECT_TRUE(FixHipsSettingsConsistency(settings));
  EXPECT_THAT(Ids(settings.resources), ElementsAre(2, kOwnNode | 3, kOwnNode | 5, 5, 2, 6));
  EXPECT_EQ(resources[2].children[0].parentId, kOwnNode | 5);
  std::vector<std::uint32_t> rules;
  for (const HipsRule& rule : settings.rules) rules.push_back(rule.id);
  EXPECT_THAT(rules, ElementsAre(1, 5));
}

}  // namespace
}  // namespace bl
