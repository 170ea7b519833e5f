// The settings of the profile "Hips": what programs may do with which resources. Options without a
// known meaning have numbers.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

// A node of the tree of resources. The root's id is its parent's id, too.
struct HipsResource {
  static constexpr qon::SerialId serid = 0xBF8D0B00;
  static constexpr std::uint32_t kRootId = 1;
  enum Flags : std::uint32_t { kKindMask = 0x1F, kPrivilege = 5 };

  std::uint32_t id = 0;
  std::uint32_t parentId = 0;
  std::vector<HipsResource> children;
  std::uint32_t flags = 0x20;  // the lowest bits are the kind
  std::u16string name;
  qon::anyptr_t data;  // a HipsFilePath, a HipsPrivilege or another description
  QON_FIELDS(HipsResource, id, parentId, children, flags, name, data)
};
struct HipsFilePath {
  static constexpr qon::SerialId serid = 0xBF8D0000;
  std::uint32_t kind = 1;
  std::u16string path;
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  QON_FIELDS(HipsFilePath, kind, path, value1, value2)
};
struct HipsPrivilege {
  static constexpr qon::SerialId serid = 0xBF8D0001;
  std::uint32_t number = 0;
  QON_FIELDS(HipsPrivilege, number)
};

struct HipsApplicationItem {
  static constexpr qon::SerialId serid = 0xBF8D3E00;
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  qon::Blob bytes;
  QON_FIELDS(HipsApplicationItem, value1, value2, bytes)
};
// A program, or a group of programs. The root's id is its parent's id, too.
struct HipsApplication {
  static constexpr qon::SerialId serid = 0xBF8D1300;
  static constexpr std::uint32_t kGroup = 0x80000000;  // a bit of the ids of groups
  static constexpr std::uint32_t kRootId = 0x80000001;

  std::uint32_t id = 0;
  std::uint32_t parentId = 0;
  std::vector<HipsApplication> children;
  std::uint32_t flags = 0;
  std::uint32_t flags2 = 0;
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  std::u16string name;
  std::u16string text1;
  std::u16string text2;
  std::vector<HipsApplicationItem> items;
  std::vector<std::uint32_t> memberIds;
  QON_FIELDS(HipsApplication, id, parentId, children, flags, flags2, value1, value2, name, text1,
             text2, items, memberIds)
};

struct HipsRule {
  static constexpr qon::SerialId serid = 0xBF8D0600;
  std::uint32_t id = 0;
  std::uint32_t flags = 1;
  std::uint32_t type = 0;
  std::uint32_t applicationId = 0;  // 0 for all programs
  std::uint32_t resourceId = 0;
  std::uint32_t secondResourceId = 0;
  std::uint32_t extra = 0;
  QON_FIELDS(HipsRule, id, flags, type, applicationId, resourceId, secondResourceId, extra)
};

struct HipsNumbers {
  static constexpr qon::SerialId serid = 0xBF8D0F00;
  std::array<std::uint32_t, 6> values{1, 0x70AEF, 0, 1, 3, 0};
  QON_FIELDS(HipsNumbers, values)
};
struct HipsTexts {
  static constexpr qon::SerialId serid = 0xBF8D4200;
  std::u16string text1;
  std::u16string text2;
  std::uint32_t value = 0;
  QON_FIELDS(HipsTexts, text1, text2, value)
};

struct CHipsSettings : cObjectTaskSettings {
  using Base = cObjectTaskSettings;
  static constexpr qon::SerialId serid = 0xBF8D5000;
  static constexpr std::uint32_t declaredSize = 400;

  HipsResource resources{.id = HipsResource::kRootId, .parentId = HipsResource::kRootId};
  HipsApplication applications{.id = HipsApplication::kRootId,
                               .parentId = HipsApplication::kRootId};
  std::vector<HipsRule> rules;
  HipsNumbers numbersBlock;
  std::uint32_t option1 = 2;
  std::uint32_t option2 = 2;
  std::uint32_t option3 = 2;
  std::uint32_t option4 = 50;
  std::uint32_t option5 = 70;
  std::uint32_t option6 = 15;
  std::uint32_t option7 = 43200;
  std::uint32_t option8 = 86400;
  std::uint64_t option9 = 0;
  std::uint32_t option10 = 1;
  std::uint32_t option11 = 0;
  std::uint32_t option12 = 30;
  std::uint32_t option13 = 7;
  std::uint8_t option14 = 100;
  std::uint8_t option15 = 0;
  std::vector<HipsRule> defaultRules;
  HipsTexts textBlock;
  std::uint32_t option16 = 0;
  std::uint32_t option17 = 155680;
  std::uint32_t option18 = 2;
  std::uint32_t option19 = 1;
  std::uint32_t option20 = 0;
  std::uint32_t option21 = 2880;
  std::uint32_t option22 = 5760;
  QON_FIELDS(CHipsSettings, resources, applications, rules, numbersBlock, option1, option2, option3,
             option4, option5, option6, option7, option8, option9, option10, option11, option12,
             option13, option14, option15, defaultRules, textBlock, option16, option17, option18,
             option19, option20, option21, option22)
};

}  // namespace tessel
