#include "common/notification_settings.h"

#include <gtest/gtest.h>

namespace bl {
namespace {

tessel::cNotificationSettings Node(std::uint32_t eventId, std::uint32_t subId,
                                   std::vector<tessel::cNotificationSettings> children = {}) {
  return {.eventId = eventId, .subId = subId, .children = std::move(children)};
}

TEST(NotificationSettings, AreFoundBelowGroupsAndTheirOwnEvent) {
  const auto tree = Node(
      0, 0,
      {Node(1, 1), Node(2, 9, {Node(1, 2), Node(2, 3)}), Node(0, 7, {Node(1, 2, {Node(1, 4)})})});
  EXPECT_EQ(FindNotification(tree, 1, 1), &tree.children[0]);
  EXPECT_EQ(FindNotification(tree, 2, 3), &tree.children[1].children[1]);
  EXPECT_EQ(FindNotification(tree, 1, 2), &tree.children[2].children[0]);
  EXPECT_EQ(FindNotification(tree, 1, 4), &tree.children[2].children[0].children[0]);
  EXPECT_EQ(FindNotification(tree, 0, 7), nullptr);
  EXPECT_EQ(FindNotification(tree, 3, 1), nullptr);
}

}  // namespace
}  // namespace bl
