/*
 * Declares three small record types, one derived from another, and handles them through their type
 * records instead of their members. Fields are found by serial id and name, then read, resized and
 * written through untyped pointers. Further tests cover typed access to a copied record and
 * equality of variants.
 */
#include "qon/record.h"

#include <gtest/gtest.h>

namespace qon {
namespace {

// This is all that a record type needs.
struct Threat {
  static constexpr SerialId serid = 0x0E570001;
  std::u16string name;
  std::uint64_t objectId = 0;
  QON_FIELDS(Threat, name, objectId)
};
// Registers the type during static initialisation, before any test runs, which is what lets
// FindType find such records by id.
QON_RECORD(Threat)

struct ScanEvent {
  using Extended = ScanEvent;
  static constexpr SerialId serid = 0x0E570002;
  std::uint32_t taskId = 0;
  QON_FIELDS(ScanEvent, taskId)
};
QON_RECORD(ScanEvent)

struct ScanFinished : ScanEvent {
  using Base = ScanEvent;
  static constexpr SerialId serid = 0x0E570003;
  bool cancelled = false;
  std::vector<Threat> threats;
  std::optional<std::int16_t> exitCode;
  QON_FIELDS(ScanFinished, cancelled, threats, exitCode)
};
QON_RECORD(ScanFinished)

TEST(Record, IsReadAndWrittenWithoutKnowingItsType) {
  ScanFinished event;
  event.taskId = 7;
  event.threats = {{u"Test.File", 42}};

  const TypeRecord* type = FindType(0x0E570003);
  ASSERT_NE(type, nullptr);
  EXPECT_STREQ(type->name, "ScanFinished");
  ASSERT_EQ(type->fields.size(), 4u);  // the base's field comes first
  EXPECT_STREQ(type->fields[0].name, "taskId");
  EXPECT_EQ(ReadUnsigned(*type->fields[0].type, type->fields[0].locate(&event)), 7u);

  const Field& threats = *type->Find("threats");
  EXPECT_EQ(threats.type->count(threats.locate(&event)), 1u);
  const auto* threat = static_cast<Threat*>(threats.type->at(threats.locate(&event), 0));
  EXPECT_EQ(threat->name, u"Test.File");

  const Field& exitCode = *type->Find("exitCode");
  // An empty optional has no element to write to, so resizing to 1 creates it first.
  EXPECT_EQ(exitCode.type->resize(exitCode.locate(&event), 1), sOk);
  // The element is a signed 16-bit number, whose largest value is 32767.
  EXPECT_FALSE(WriteSigned(*exitCode.type->element, &*event.exitCode, 40000));  // does not fit
  EXPECT_TRUE(WriteSigned(*exitCode.type->element, &*event.exitCode, -3));
  EXPECT_EQ(event.exitCode, -3);
}

TEST(Record, AnyPointerKnowsTypeAndBases) {
  ScanFinished event;
  event.taskId = 9;
  const anyptr_t any(event);
  EXPECT_EQ(any.As<ScanFinished>()->taskId, 9u);
  // The cast walks up the chain of bases, and the base part begins at the record's own address.
  EXPECT_EQ(any.As<ScanEvent>()->taskId, 9u);
  EXPECT_EQ(any.As<Threat>(), nullptr);
}

TEST(Variant, ComparesNumbersByValueAcrossTypes) {
  EXPECT_EQ(variant_t(std::int32_t{5}), variant_t(std::uint64_t{5}));
  // Both hold the same 32 bits, yet one is -1 and the other 4294967295.
  EXPECT_FALSE(variant_t(std::int32_t{-1}) == variant_t(~std::uint32_t{0}));
  EXPECT_EQ(variant_t(true), variant_t(std::uint64_t{1}));
  EXPECT_FALSE(variant_t(true) == variant_t(std::int32_t{-1}));
  EXPECT_EQ(variant_t(5.0), variant_t(std::int8_t{5}));
  EXPECT_FALSE(variant_t("a") == variant_t(u"a"));
}

}  // namespace
}  // namespace qon
