// A stream over bytes that the caller keeps: a vector of either kind, or a string.
#pragma once

#include <algorithm>
#include <cstring>
#include <limits>

#include "platform/qon/stream.h"
#include "qon/exception.h"
#include "qon/object.h"

namespace qon {

template <class Bytes>
class MemoryStream final : public Object<IStream> {
 public:
  explicit MemoryStream(Bytes& bytes) : m_bytes(bytes) {}

  result_t QueryInterface(InterfaceId id, void** out) override {
    const result_t result = Object::QueryInterface(id, out);
    if (result != sOk) *out = nullptr;
    return result;
  }

  result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    const std::uint32_t available = Available(count);
    if (available) std::memcpy(buffer, m_bytes.data() + m_position, available);
    return Advance(available, read);
  }

  // Where the size cannot change, only what fits before the end is written.
  result_t Write(const void* data, std::uint32_t count, std::uint32_t* written) override {
    if (m_position > kLimit) return eOutOfMemory;
    if (m_position + count > m_bytes.size()) {
      const result_t result = SetSize(m_position + count);
      if (result == eNotSupported) {
        count = Available(count);
      } else if (!QON_SUCCEEDED(result)) {
        return result;
      }
    }
    if (count) std::memcpy(m_bytes.data() + m_position, data, count);
    return Advance(count, written);
  }

  result_t Seek(std::uint32_t origin, std::int64_t offset, std::uint64_t* position) override {
    const std::uint64_t base = origin == kPosition ? m_position
                               : origin == kEnd    ? m_bytes.size()
                                                   : 0;
    const bool isBeforeStart = offset < 0 && -static_cast<std::uint64_t>(offset) > base;
    m_position = isBeforeStart ? 0 : base + offset;
    return GetPosition(position);
  }
  result_t Flush() override { return sOk; }
  result_t GetPosition(std::uint64_t* position) override {
    if (position) *position = m_position;
    return sOk;
  }
  result_t GetSize(std::uint64_t* size) override {
    *size = m_bytes.size();
    return sOk;
  }
  result_t SetSize(std::uint64_t size) override {
    if (size > kLimit) return eOutOfMemory;
    if (size == m_bytes.size()) return sOk;
    try {
      m_bytes.resize(static_cast<std::size_t>(size));
      return sOk;
    } catch (...) {
      return ManageException();
    }
  }

 private:
  static constexpr std::uint64_t kLimit = std::numeric_limits<std::uint32_t>::max();

  std::uint32_t Available(std::uint32_t count) const {
    if (m_position >= m_bytes.size()) return 0;
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(count, m_bytes.size() - m_position));
  }
  result_t Advance(std::uint32_t count, std::uint32_t* done) {
    m_position += count;
    if (done) *done = count;
    return sOk;
  }

  Bytes& m_bytes;
  std::uint64_t m_position = 0;
};

// The caller receives the only reference.
template <class Bytes>
result_t CreateMemoryStream(Bytes& bytes, IStream** out) {
  try {
    *out = MakeObject<MemoryStream<Bytes>>(bytes).Detach();
    return sOk;
  } catch (...) {
    return ManageException();
  }
}

}  // namespace qon
