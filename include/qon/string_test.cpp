#include "qon/string.h"

#include <gtest/gtest.h>

#include "qon/vector.h"

namespace qon::types {
namespace {

using String = basic_string_t<char>;
using WideString = basic_string_t<char16_t>;

struct CountingAllocator final : Object<IAllocator> {
  void* Allocate(std::size_t size) override {
    if (isEmpty) return nullptr;
    ++blocks;
    return std::malloc(size);
  }
  void Free(void* memory) override {
    --blocks;
    std::free(memory);
  }
  int blocks = 0;
  bool isEmpty = false;
};

template <class Error, class Action>
void ExpectError(const char* text, Action&& action) {
  try {
    action();
    ADD_FAILURE() << "no " << text;
  } catch (const Error& e) {
    EXPECT_STREQ(e.what(), text);
  }
}

TEST(FrameworkString, GrowsFromTwiceItsCapacity) {
  String text;
  EXPECT_EQ(text.capacity(), 15u);
  text.append("123456789012345");
  EXPECT_EQ(text.capacity(), 15u);
  text.append("6");
  EXPECT_EQ(text.capacity(), 30u);
  EXPECT_EQ(text, "1234567890123456");
  EXPECT_EQ(String().append(std::string(100, 'x')).capacity(), 100u);
  EXPECT_EQ(String(std::string(17, 'x')).capacity(), 17u);
  EXPECT_EQ(WideString().append(u"12345678").capacity(), 14u);
  EXPECT_EQ(WideString(static_cast<const char16_t*>(nullptr)), u"");
}

TEST(FrameworkString, TakesPartsOfItself) {
  String text("0123456789");
  text.append(text);  // moves to the heap
  EXPECT_EQ(text, "01234567890123456789");
  text.append(text.data() + 15, 5).append(text).append(text);
  EXPECT_EQ(text.size(), 100u);
  EXPECT_EQ(std::string_view(text).substr(70),
            "567890123456789"
            "0123456789"
            "56789");
  text.assign(text.data() + 1, 3);
  EXPECT_EQ(text, "123");
  text.insert(1, text.data(), 3);
  EXPECT_EQ(text, "112323");
}

TEST(FrameworkString, InsertsAndErases) {
  String text("abcdef");
  EXPECT_EQ(text.insert(6, "ghi", 3).insert(0, "<", 1), "<abcdefghi");
  EXPECT_EQ(text.insert(1, "0123456789", 10), "<0123456789abcdefghi");  // grows
  EXPECT_EQ(text.erase(1, 10).erase(7, 100), "<abcdef");
  EXPECT_EQ(text.data()[text.size()], '\0');
  EXPECT_EQ(text.capacity(), 30u);
  EXPECT_EQ("so: " + text, "so: <abcdef");
  text.resize(9, '!');
  EXPECT_EQ(text, "<abcdef!!");

  ExpectError<std::out_of_range>("qon::basic_string_t::insert", [&] { text.insert(10, "x", 1); });
  ExpectError<std::out_of_range>("qon::basic_string_t::erase_impl", [&] { text.erase(10, 0); });
  ExpectError<std::length_error>("qon::basic_string_t::insert",
                                 [&] { text.insert(0, "x", 0xFFFFFFFE - 9); });
  ExpectError<std::length_error>("qon::basic_string_t::reserve_extra()",
                                 [&] { text.reserve_extra(0xFFFFFFFE - 9); });
  ExpectError<std::length_error>("qon::basic_string_t::resize_extra_at",
                                 [] { WideString().resize_extra_at(0x7FFFFFFF, 0, 0); });
  ExpectError<std::length_error>("qon::basic_string_t constructor",
                                 [] { String("x", 0xFFFFFFFF); });
  EXPECT_EQ(text, "<abcdef!!");
}

TEST(FrameworkString, CopiesTakeOverTheAllocator) {
  const auto allocator = MakeObject<CountingAllocator>();
  const std::string longText(40, 'x');
  {
    const String source(longText, allocator.Get());
    String target("short");
    target = source;
    EXPECT_EQ(allocator->blocks, 2);
    target.append(longText);
    EXPECT_EQ(allocator->blocks, 2);

    String moved = std::move(target);
    EXPECT_EQ(moved, longText + longText);
    EXPECT_EQ(target, "");
    EXPECT_EQ(target.capacity(), 15u);
    target.append(longText);  // from the allocator that it keeps
    EXPECT_EQ(allocator->blocks, 3);

    String other("other");
    other.swap(moved);
    EXPECT_EQ(moved, "other");
    EXPECT_EQ(other, longText + longText);

    allocator->isEmpty = true;
    EXPECT_THROW(other.append(longText), std::bad_alloc);
    EXPECT_EQ(other, longText + longText);
  }
  EXPECT_EQ(allocator->blocks, 0);
}

TEST(FrameworkVector, GrowsFromTwiceItsSize) {
  vector_t<int> full;
  full.reserve(3);
  full.append(3, 7);
  vector_t<int> copy = full;
  EXPECT_EQ(copy.capacity(), 3u);
  full.append(1, 8);
  EXPECT_EQ(full.capacity(), 6u);
  copy.append(5, copy[0]);
  EXPECT_EQ(copy.capacity(), 8u);
  EXPECT_EQ(copy[7], 7);
}

TEST(FrameworkVector, AppendsAndInsertsItsOwnElements) {
  vector_t<String> texts;
  texts.append(1, "a long text that is not inline");
  texts.append(2, texts[0]);
  EXPECT_EQ(texts[2], "a long text that is not inline");
  const String more[] = {"1", "2"};
  texts.insert(1, more);
  EXPECT_EQ(texts.size(), 5u);
  EXPECT_EQ(texts[1], "1");
  EXPECT_EQ(texts[2], "2");
  EXPECT_EQ(texts[4], "a long text that is not inline");
  texts.resize(2);
  texts.resize(3);
  EXPECT_EQ(texts[2], "");
}

TEST(FrameworkVector, KeepsTheLimitsOfItsDeclaredSizes) {
  const auto allocator = MakeObject<CountingAllocator>();
  vector_t<String> texts(allocator.Get());
  ExpectError<std::length_error>("vector::append", [&] { texts.append(0x8000000, ""); });
  ExpectError<std::length_error>("vector::reserve", [&] { texts.reserve(0x8000000); });
  ExpectError<std::length_error>("vector::insert", [&] {
    texts.insert(0, {static_cast<const String*>(nullptr), 0x8000000});
  });
  EXPECT_EQ(allocator->blocks, 0);
}

TEST(FrameworkVector, IsUnchangedWhenAnElementCannotBeMade) {
  struct Fragile {
    explicit Fragile(int* left) : copiesLeft(left) {}
    Fragile(const Fragile& other) : copiesLeft(other.copiesLeft) {
      if (--*copiesLeft < 0) throw std::bad_alloc();
    }
    Fragile(Fragile&&) noexcept = default;
    int* copiesLeft;
  };
  int copies = 3;
  const Fragile value(&copies);
  vector_t<Fragile> values;
  values.append(1, value);
  EXPECT_THROW(values.append(5, value), std::bad_alloc);
  EXPECT_EQ(values.size(), 1u);
  EXPECT_EQ(values.capacity(), 1u);
}

}  // namespace
}  // namespace qon::types
