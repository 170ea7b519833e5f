/*
 * Checks access to arrays through the type descriptions of a record's fields: resizing, finding
 * elements, and describing them. The record has one field for each kind of array: a list of
 * strings, a fixed array, a blob and a list of records.
 */
#include "qon/array_accessor.h"

#include <gtest/gtest.h>

namespace qon {
namespace {

struct Rule {
  static constexpr SerialId serid = 0x0E571001;
  // Stated by hand and not taken from sizeof; GetElementSize has to report this number for the
  // list of rules.
  static constexpr std::uint32_t declaredSize = 36;
  std::u16string mask;
  // True by default, so that a properly constructed new element can be told from zeroed memory.
  bool isActive = true;
  QON_FIELDS(Rule, mask, isActive)
};
QON_RECORD(Rule)

struct RuleSet {
  static constexpr SerialId serid = 0x0E571002;
  std::vector<std::u16string> names = {u"a", u"b", u"c"};
  std::array<std::uint64_t, 2> range = {1, 2};
  Blob hash = {1, 2};
  std::vector<Rule> rules;
  QON_FIELDS(RuleSet, names, range, hash, rules)
};
QON_RECORD(RuleSet)

ArrayAccessor Accessor(const char* field) {
  // The accessor keeps only a reference to the field's type. The name must be one listed in
  // QON_FIELDS.
  return ArrayAccessor(*RuleSet::Type().Find(field)->type);
}

TEST(ArrayAccessor, ResizesWithEmptyElements) {
  RuleSet set;
  // Shrinking to one and growing back to three shows that "b" and "c" are gone for good: the new
  // elements are empty.
  EXPECT_EQ(Accessor("names").Resize(&set.names, 1), sOk);
  EXPECT_EQ(Accessor("names").Resize(&set.names, 3), sOk);
  EXPECT_EQ(set.names, (std::vector<std::u16string>{u"a", u"", u""}));
  EXPECT_EQ(Accessor("hash").Resize(&set.hash, 3), sOk);
  EXPECT_EQ(set.hash, (Blob{1, 2, 0}));
  EXPECT_EQ(Accessor("rules").Resize(&set.rules, 1), sOk);
  EXPECT_TRUE(set.rules.at(0).isActive);
  EXPECT_EQ(Accessor("range").Resize(&set.range, 2), sOk);
  // The array has two elements and cannot grow; its own length, just above, is accepted.
  EXPECT_EQ(Accessor("range").Resize(&set.range, 3), eUnexpected);
  // No list can hold this many elements. The failure has to come back as a code, not as an
  // exception.
  EXPECT_EQ(Accessor("names").Resize(&set.names, ~std::size_t{0}), eOutOfMemory);
  EXPECT_EQ(Accessor("names").Resize(nullptr, 1), eInvalidArgument);
}

TEST(ArrayAccessor, FindsElementsWithinTheCount) {
  RuleSet set;
  std::size_t count = 0;
  void* element = nullptr;
  EXPECT_EQ(Accessor("range").GetCount(&set.range, &count), sOk);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(Accessor("range").GetElement(&set.range, 1, &element), sOk);
  // Equal addresses show that the element is reached in place and not copied.
  EXPECT_EQ(element, &set.range[1]);
  // An index equal to the count is the first one out of range.
  EXPECT_EQ(Accessor("range").GetElement(&set.range, 2, &element), eInvalidArgument);
  EXPECT_EQ(Accessor("hash").GetElement(&set.hash, 1, &element), sOk);
  EXPECT_EQ(element, &set.hash[1]);
}

TEST(ArrayAccessor, KnowsWhatItsElementsAre) {
  const TypeRecord* descriptor = nullptr;
  EXPECT_EQ(Accessor("rules").GetElementDescriptor(&descriptor), sOk);
  EXPECT_EQ(descriptor, &Rule::Type());
  EXPECT_EQ(Accessor("names").GetElementDescriptor(&descriptor), eNotFound);
  // The rules give their declared size, the others the size of the element itself: 8 for a 64-bit
  // number, 1 for a byte of the blob.
  const std::pair<const char*, std::uint32_t> sizes[] = {
      {"rules", 36}, {"names", 32}, {"range", 8}, {"hash", 1}};
  for (const auto& [field, size] : sizes) {
    EXPECT_EQ(Accessor(field).GetElementSize(), size) << field;
  }
}

}  // namespace
}  // namespace qon
