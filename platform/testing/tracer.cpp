/*
 * Lends out memory for trace records and gathers the finished text in one string. GetRecordMemory
 * takes the thread's spare block or allocates one, the writer fills it, and Commit appends the
 * text and makes the block the spare again. A header right before the text carries the level, so
 * Commit needs nothing but the text pointer. Only the gathered text is locked.
 */
#include "platform/testing/tracer.h"

#include <cstdlib>

namespace fake {
namespace {

// Stands in front of the memory that the writer of a record sees.
struct Record {
  std::uint32_t level;
  // Counts the bytes of text, without this header.
  std::uint32_t capacity;

  char* Text() { return reinterpret_cast<char*>(this + 1); }
  static Record* Of(char* text) { return reinterpret_cast<Record*>(text) - 1; }
};

// Enough for a new record behind several prefixes.
constexpr std::uint32_t kUsualCapacity = 1024;
constexpr std::size_t kKeptText = 32 << 20;

// Each thread keeps the memory of its last record for the next one.
struct Spare {
  Record* record = nullptr;
  ~Spare() { std::free(record); }
};
thread_local Spare t_spare;

// On failure the record stays as it was.
bool MakeRoom(Record*& record, std::uint32_t capacity) {
  if (record && record->capacity >= capacity) return true;
  capacity = std::max(capacity, kUsualCapacity);
  // Kept apart from `record`, because a failed realloc leaves the old block alive. A null record
  // makes this a plain allocation.
  auto* resized = static_cast<Record*>(std::realloc(record, sizeof(Record) + capacity));
  if (!resized) return false;
  record = resized;
  record->capacity = capacity;
  return true;
}

}  // namespace

Tracer::Tracer() = default;
Tracer::~Tracer() = default;

qon::result_t Tracer::GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) {
  // A buffer that is already there is to grow. It may move, but keeps its text and its first
  // level.
  if (*buffer) {
    Record* record = Record::Of(*buffer);
    if (!MakeRoom(record, size)) return qon::eOutOfMemory;
    *buffer = record->Text();
    return qon::sOk;
  }
  if (level > m_level.load(std::memory_order_relaxed)) return qon::sFalse;
  if (!MakeRoom(t_spare.record, size)) return qon::eOutOfMemory;
  // Taken out of the spare, so that a record begun before this one is committed gets its own
  // block.
  Record* record = std::exchange(t_spare.record, nullptr);
  record->level = level;
  *buffer = record->Text();
  return qon::sOk;
}

void Tracer::Commit(char* buffer, std::uint32_t length) {
  Record* record = Record::Of(buffer);
  {
    std::scoped_lock lock(m_lock);
    // Everything goes at once, since the marks are offsets into the text.
    if (m_text.size() + length > kKeptText) {
      m_text.clear();
      m_marks.clear();
    }
    m_text.append(buffer, length);
    m_marks.push_back({record->level, m_text.size()});
  }
  std::free(std::exchange(t_spare.record, record));
}

std::vector<Tracer::Line> Tracer::Lines() const {
  std::scoped_lock lock(m_lock);
  std::vector<Line> lines;
  std::size_t begin = 0;
  for (const Mark& mark : m_marks) {
    // Records "ab" and "cde" have the ends 2 and 5, so the second is cut from 2 with length 3.
    lines.push_back({mark.level, m_text.substr(begin, mark.end - begin)});
    begin = mark.end;
  }
  return lines;
}

std::string Tracer::Text() const {
  std::string text;
  for (const Line& line : Lines()) text += std::to_string(line.level) + ' ' + line.text + '\n';
  return text;
}

void Tracer::Clear() {
  std::scoped_lock lock(m_lock);
  m_text.clear();
  m_marks.clear();
}

}  // namespace fake
