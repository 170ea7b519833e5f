// The framework's own arrays, as its services pass them; components keep theirs in std::vector.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <stdexcept>
#include <utility>

#include "qon/allocator.h"

namespace qon::types {

// Declared here only so that its size below can be set without its definition.
template <class Char>
class basic_string_t;

// Memory that is owned elsewhere.
template <class Pointer>
using range_t = std::span<std::remove_pointer_t<Pointer>>;

// The size that an element had when the limits were set; those of today's strings are larger.
template <class T>
inline constexpr std::uint32_t kDeclaredSize = sizeof(T);
template <class Char>
inline constexpr std::uint32_t kDeclaredSize<basic_string_t<Char>> = 32;

template <class T>
class vector_t {
 public:
  using value_type = T;

  // Counted in declared sizes, not real ones: 0xFFFFFFFF / 32 allows 134217727 strings, however
  // large a string is today.
  static constexpr std::size_t kMaxSize = 0xFFFFFFFF / kDeclaredSize<T>;

  vector_t() = default;
  explicit vector_t(IAllocator* allocator) : m_allocator(allocator) {}
  // The delegated constructor has finished before anything is copied, so when a copy throws, the
  // destructor still runs and frees the reserved memory. m_end is set last and covers no half-made
  // elements.
  vector_t(const vector_t& other) : vector_t(other.m_allocator.Object()) {
    reserve(other.size());
    m_end = std::uninitialized_copy(other.begin(), other.end(), m_begin);
  }
  // Swaps with a vector that is still empty, which leaves the other one empty.
  vector_t(vector_t&& other) noexcept : vector_t(other.m_allocator.Object()) { swap(other); }
  // The parameter is already a copy or a moved value, so whatever can throw has happened before
  // this vector is touched. Assigning a vector to itself works for the same reason.
  vector_t& operator=(vector_t other) noexcept {
    swap(other);
    return *this;
  }
  ~vector_t() {
    std::destroy(m_begin, m_end);
    if (m_begin) m_allocator.deallocate(m_begin);
  }
  void swap(vector_t& other) noexcept {
    std::swap(m_begin, other.m_begin);
    std::swap(m_end, other.m_end);
    std::swap(m_capacityEnd, other.m_capacityEnd);
    // The allocator goes with its memory, as a block must return to where it came from.
    std::swap(m_allocator, other.m_allocator);
  }

  T* data() { return m_begin; }
  const T* data() const { return m_begin; }
  T* begin() { return m_begin; }
  const T* begin() const { return m_begin; }
  T* end() { return m_end; }
  const T* end() const { return m_end; }
  std::size_t size() const { return m_end - m_begin; }
  std::size_t capacity() const { return m_capacityEnd - m_begin; }
  T& operator[](std::size_t index) { return m_begin[index]; }
  const T& operator[](std::size_t index) const { return m_begin[index]; }

  // Allocates exactly the count asked for, without the doubling of Add, and never shrinks.
  void reserve(std::size_t count) {
    if (count <= capacity()) return;
    if (count > kMaxSize) throw std::length_error("vector::reserve");
    Reallocate(count, 0, [](T*) {});
  }
  void resize(std::size_t count) {
    if (count > size()) {
      const std::size_t extra = count - size();
      // Value construction makes new numbers zero.
      Add(extra, "vector::append",
          [extra](T* at) { std::uninitialized_value_construct_n(at, extra); });
    } else {
      // The capacity stays, so growing again up to it needs no allocation.
      std::destroy(m_begin + count, m_end);
      m_end = m_begin + count;
    }
  }
  // The values may be elements of this vector.
  void append(std::size_t count, const T& value) {
    Add(count, "vector::append", [&](T* at) { std::uninitialized_fill_n(at, count, value); });
  }
  // The position may be at most the old size. Values are added at the end and then rotated into
  // place: 8, 9 at position 1 of 1, 2, 3, 4 gives 1, 2, 3, 4, 8, 9 and then 1, 8, 9, 2, 3, 4.
  void insert(std::size_t position, range_t<const T*> values) {
    const std::size_t oldSize = size();
    Add(values.size(), "vector::insert",
        [&](T* at) { std::uninitialized_copy(values.begin(), values.end(), at); });
    std::rotate(m_begin + position, m_begin + oldSize, m_end);
  }

 private:
  // New elements are made at their place before the old ones move: they may be copies of these, and
  // when one cannot be made, the vector is as it was.
  template <class Construct>
  void Add(std::size_t count, const char* name, const Construct& construct) {
    // Compared by subtraction, as a sum of size and count could wrap around.
    if (count > kMaxSize - size()) throw std::length_error(name);
    if (count <= capacity() - size()) {
      construct(m_end);
      m_end += count;
    } else {
      // With four elements and no room left, one more makes the capacity 8, and ten more make it
      // 14.
      Reallocate(std::max(2 * size(), size() + count), count, construct);
    }
  }
  template <class Construct>
  void Reallocate(std::size_t capacity, std::size_t added, const Construct& construct) {
    // Once the old elements begin to move there is no way back, so moving must not throw.
    static_assert(std::is_nothrow_move_constructible_v<T>);
    const auto free = [this](T* memory) { m_allocator.deallocate(memory); };
    // Owns the raw memory until the release below, so it is freed when construct throws. The
    // deleter destroys no elements.
    std::unique_ptr<T, decltype(free)> storage(m_allocator.allocate(capacity * sizeof(T)), free);
    // Taken now, because size() is meaningless between the change of m_begin and that of m_end.
    const std::size_t oldSize = size();
    construct(storage.get() + oldSize);
    std::uninitialized_move(m_begin, m_end, storage.get());
    std::destroy(m_begin, m_end);
    T* const old = std::exchange(m_begin, storage.release());
    if (old) free(old);
    m_end = m_begin + oldSize + added;
    m_capacityEnd = m_begin + capacity;
  }

  // Elements lie from m_begin to m_end, raw memory from there to m_capacityEnd. All three are null
  // while nothing is allocated.
  T* m_begin = nullptr;
  T* m_end = nullptr;
  T* m_capacityEnd = nullptr;
  Allocator<T> m_allocator;
};

}  // namespace qon::types
