// Reads registries (file_format.h) from any source of bytes. Registries come from outside: whatever
// they hold ends in a tree or in a result code, and memory is taken as the data arrives.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <utility>

#include "signature/memory.h"
#include "signature/navt.h"
#include "signature/property_tree.h"

namespace navt {

// Thrown inside the library for data that cannot be read.
struct BadData {};

// A stream that hands out its bytes in portions.
class Source : public Allocated {
 public:
  virtual ~Source() = default;
  // Valid until the next call; empty at the end.
  virtual std::string_view Next() = 0;
};
using SourcePtr = std::unique_ptr<Source>;

class MemorySource final : public Source {
 public:
  explicit MemorySource(std::string_view data) : m_data(data) {}
  std::string_view Next() override { return std::exchange(m_data, {}); }

 private:
  std::string_view m_data;
};

// Reads from a source without regard to its portions.
class ByteReader {
 public:
  explicit ByteReader(Source& source) : m_source(&source) {}

  // At most `limit` bytes, as many as lie at hand; empty at the end.
  std::string_view Take(std::size_t limit) {
    if (m_portion.empty()) m_portion = m_source->Next();
    const std::string_view taken = m_portion.substr(0, limit);
    m_portion.remove_prefix(taken.size());
    return taken;
  }
  bool IsAtEnd() {
    if (m_portion.empty()) m_portion = m_source->Next();
    return m_portion.empty();
  }

  // Fewer than `size` bytes only at the end.
  std::size_t ReadSome(char* out, std::size_t size) {
    std::size_t done = 0;
    while (done < size) {
      const std::string_view part = Take(size - done);
      if (part.empty()) break;
      std::copy(part.begin(), part.end(), out + done);
      done += part.size();
    }
    return done;
  }
  void Read(void* out, std::size_t size) {
    if (ReadSome(static_cast<char*>(out), size) != size) throw BadData();
  }
  template <class T>
  T Read() {
    T value;
    Read(&value, sizeof value);
    return value;
  }

 private:
  Source* m_source;
  std::string_view m_portion;
};

// Without a tree only the header is checked. An expected identifier of 0 admits any.
navt_result ReadRegistry(Source& source, std::uint32_t expected, NodePtr* tree);

}  // namespace navt
