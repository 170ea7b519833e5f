// The framework's own strings, as its services pass them. Components keep their texts in standard
// strings; both kinds meet in std::string_view and std::u16string_view.
//
// Texts of up to 15 narrow or 7 wide characters stand in the string itself. Sizes have 32 bits. A
// string keeps the allocator that it was made with, and a copy takes over that of its source.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qon/allocator.h"

namespace qon {

template <class Char>
struct char_traits : std::char_traits<Char> {
  static constexpr std::size_t length(const Char* text) {
    return text ? std::char_traits<Char>::length(text) : 0;
  }
};

namespace types {

template <class Char>
class basic_string_t {
 public:
  using value_type = Char;
  using const_iterator = const Char*;
  using traits = char_traits<Char>;
  using View = std::basic_string_view<Char>;

  static constexpr std::uint32_t kInlineCapacity = 16 / sizeof(Char) - 1;
  static constexpr std::uint64_t kMaxSize = sizeof(Char) == 1 ? 0xFFFFFFFD : 0x7FFFFFFE;

  basic_string_t() : basic_string_t(static_cast<IAllocator*>(nullptr)) {}
  explicit basic_string_t(IAllocator* allocator) : m_allocator(allocator) { *m_data = Char(); }
  basic_string_t(const Char* text, std::size_t length, IAllocator* allocator = nullptr)
      : basic_string_t(allocator) {
    if (length > 0xFFFFFFFE) throw std::length_error("qon::basic_string_t constructor");
    if (length > kInlineCapacity) {
      m_data = Allocate(length);
      m_capacity = static_cast<std::uint32_t>(length);
    }
    traits::copy(m_data, text, length);
    SetSize(length);
  }
  basic_string_t(const Char* text, IAllocator* allocator = nullptr)
      : basic_string_t(text, traits::length(text), allocator) {}
  template <class Text>
  requires(std::is_convertible_v<const Text&, View> &&
           !std::is_convertible_v<const Text&, const Char*>)
      basic_string_t(const Text& text, IAllocator* allocator = nullptr)
      : basic_string_t(View(text).data(), View(text).size(), allocator) {}
  template <std::contiguous_iterator Iterator>
  basic_string_t(Iterator begin, Iterator end, IAllocator* allocator = nullptr)
      : basic_string_t(std::to_address(begin), end - begin, allocator) {}
  basic_string_t(const basic_string_t& other)
      : basic_string_t(other.m_data, other.m_size, other.m_allocator.Object()) {}
  basic_string_t(basic_string_t&& other) noexcept : basic_string_t(other.m_allocator.Object()) {
    swap(other);
  }
  ~basic_string_t() {
    if (!IsInline()) m_allocator.deallocate(m_data);
  }

  basic_string_t& operator=(const basic_string_t& other) {
    if (m_allocator == other.m_allocator) return assign(other.m_data, other.m_size);
    return *this = basic_string_t(other);
  }
  basic_string_t& operator=(basic_string_t&& other) noexcept {
    basic_string_t(std::move(other)).swap(*this);
    return *this;
  }
  void swap(basic_string_t& other) noexcept {
    Char* const data = other.IsInline() ? m_inline : other.m_data;
    other.m_data = IsInline() ? other.m_inline : m_data;
    m_data = data;
    std::swap(m_size, other.m_size);
    std::swap(m_capacity, other.m_capacity);
    std::swap(m_allocator, other.m_allocator);
    std::swap(m_inline, other.m_inline);
  }

  operator View() const { return {m_data, m_size}; }
  Char* data() { return m_data; }
  const Char* data() const { return m_data; }
  const Char* c_str() const { return m_data; }
  std::uint32_t size() const { return m_size; }
  std::uint32_t capacity() const { return m_capacity; }
  bool empty() const { return m_size == 0; }
  const_iterator begin() const { return m_data; }
  const_iterator end() const { return m_data + m_size; }
  Char operator[](std::size_t index) const { return m_data[index]; }

  void reserve(std::size_t capacity) {
    if (capacity > m_capacity) reserve_extra(capacity - m_size);
  }
  void resize(std::size_t size, Char fill = Char()) {
    if (size > m_size) {
      reserve_extra(size - m_size);
      traits::assign(m_data + m_size, size - m_size, fill);
    }
    SetSize(size);
  }
  // The caller overwrites all characters, so none is kept when the string moves.
  void resize_for_overwrite(std::size_t size) {
    if (size > m_size) {
      resize_extra_at(size - m_size, 0, m_size);
    } else {
      SetSize(size);
    }
  }

  basic_string_t& append(const Char* text, std::size_t count) {
    const Replaced old = MakeRoom(count);
    traits::copy(m_data + m_size, text, count);
    SetSize(m_size + count);
    return *this;
  }
  basic_string_t& append(View text) { return append(text.data(), text.size()); }
  basic_string_t& assign(const Char* text, std::size_t count) {
    // A part of the string itself never makes it longer, so that it is still there to be copied.
    if (count > m_size) resize_for_overwrite(count);
    traits::move(m_data, text, count);
    SetSize(count);
    return *this;
  }
  basic_string_t& insert(std::size_t position, const Char* text, std::size_t count) {
    constexpr const char* kName = "qon::basic_string_t::insert";
    if (position > m_size) throw std::out_of_range(kName);
    CheckSize(count, kName);
    if (count == 0) return *this;
    const bool isOwn = !std::less<>()(text, m_data) && std::less<>()(text, m_data + m_size);
    if (isOwn) {
      const basic_string_t copy(text, count, m_allocator.Object());
      return insert(position, copy.m_data, count);
    }
    resize_extra_at(count, position, 0);
    traits::copy(m_data + position, text, count);
    return *this;
  }
  basic_string_t& erase(std::size_t position, std::size_t count) {
    if (position > m_size) throw std::out_of_range("qon::basic_string_t::erase_impl");
    count = std::min(count, m_size - position);
    traits::move(m_data + position, m_data + position + count, m_size - position - count);
    SetSize(m_size - count);
    return *this;
  }

  // Makes room for more characters behind the text.
  void reserve_extra(std::size_t extra) { MakeRoom(extra); }
  // Makes the text `extra` characters longer behind the `count` characters from `position` on. The
  // caller overwrites these and the new ones.
  void resize_extra_at(std::size_t extra, std::size_t position, std::size_t count) {
    const std::size_t behind = position + count;
    if (extra <= m_capacity - m_size) {
      traits::move(m_data + behind + extra, m_data + behind, m_size - behind);
    } else {
      const Char* const old = m_data;
      const Replaced replaced = Grow(extra, "qon::basic_string_t::resize_extra_at");
      traits::copy(m_data, old, position);
      traits::copy(m_data + behind + extra, old + behind, m_size - behind);
    }
    SetSize(m_size + extra);
  }

  template <class Text>
  requires std::is_convertible_v<const Text&, View>
  friend bool operator==(const basic_string_t& a, const Text& b) { return View(a) == View(b); }
  // The result takes over the buffer of the string on the right.
  friend basic_string_t operator+(const Char* left, basic_string_t right) {
    right.insert(0, left, traits::length(left));
    return right;
  }

 private:
  // A heap buffer that the string has left. It is freed after the new characters are copied, as
  // they may come from it.
  struct Free {
    const Allocator<Char>* allocator;
    void operator()(Char* data) const { allocator->deallocate(data); }
  };
  using Replaced = std::unique_ptr<Char, Free>;

  bool IsInline() const { return m_data == m_inline; }
  Char* Allocate(std::size_t capacity) const {
    return m_allocator.allocate((capacity + 1) * sizeof(Char));
  }
  void SetSize(std::size_t size) {
    m_size = static_cast<std::uint32_t>(size);
    m_data[size] = Char();
  }

  void CheckSize(std::size_t extra, const char* name) const {
    if (extra > kMaxSize || extra + m_size > kMaxSize) throw std::length_error(name);
  }

  // Moves to a larger buffer without copying anything.
  Replaced Grow(std::size_t extra, const char* name) {
    CheckSize(extra, name);
    const std::uint64_t doubled = std::min(2 * std::uint64_t{m_capacity}, kMaxSize);
    const std::uint64_t capacity = std::max<std::uint64_t>(doubled, m_size + extra);
    Char* const data = Allocate(capacity);
    m_capacity = static_cast<std::uint32_t>(capacity);
    Char* const old = std::exchange(m_data, data);
    return {old == m_inline ? nullptr : old, {&m_allocator}};
  }
  Replaced MakeRoom(std::size_t extra) {
    if (extra <= m_capacity - m_size) return {nullptr, {&m_allocator}};
    const Char* const old = m_data;
    Replaced replaced = Grow(extra, "qon::basic_string_t::reserve_extra()");
    traits::copy(m_data, old, m_size);
    SetSize(m_size);
    return replaced;
  }

  Char* m_data = m_inline;
  std::uint32_t m_size = 0;
  std::uint32_t m_capacity = kInlineCapacity;
  Allocator<Char> m_allocator;
  Char m_inline[kInlineCapacity + 1];
};

}  // namespace types
}  // namespace qon
