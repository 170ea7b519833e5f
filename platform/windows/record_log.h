// A file of records that only grows and survives a crash at any moment. A record is a mark, its
// length, its CRC-32 and its bytes; only a Rewrite waits for the disk. What isn't a whole record
// (the tail of a writer that died, a damaged spot) is passed over, and what follows it still
// counts.
//
// Several processes may write to one log, one at a time. Each reads what the others wrote in the
// same order.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace windows {

// Puts a record together from numbers, texts and bytes.
class RecordWriter {
 public:
  RecordWriter& Number(std::uint32_t number) { return Raw(&number, sizeof(number)); }
  RecordWriter& Text(std::u16string_view text) {
    return Number(text.size()).Raw(text.data(), text.size() * 2);
  }
  RecordWriter& Data(const std::vector<std::uint8_t>& data) {
    return Number(data.size()).Raw(data.data(), data.size());
  }
  operator const std::string&() const { return m_bytes; }

 private:
  RecordWriter& Raw(const void* data, std::size_t size);
  std::string m_bytes;
};

// Takes one apart. It gives zeros and empty texts once the record doesn't hold what it should.
class RecordReader {
 public:
  explicit RecordReader(std::string_view record) : m_rest(record) {}
  std::uint32_t Number();
  std::u16string Text();
  std::vector<std::uint8_t> Data();
  bool Failed() const { return m_failed; }
  bool AtEnd() const { return m_failed || m_rest.empty(); }

 private:
  std::size_t Count(std::size_t unit);
  void Raw(void* target, std::size_t size);
  std::string_view m_rest;
  bool m_failed = false;
};

class RecordLog {
 public:
  // A native path. Without one the log lives in memory.
  explicit RecordLog(std::string path) : m_path(std::move(path)) {}
  ~RecordLog() { Close(); }
  RecordLog(const RecordLog&) = delete;

  // The log of this name below the drive root; another one once the root has changed.
  static RecordLog& Follow(std::unique_ptr<RecordLog>& log, const char* name);
  bool IsInMemory() const { return m_path.empty(); }

  // Hands over the records that came since the last time. After a Rewrite by anybody they all come
  // anew, and `restart` is called first. A log that isn't there holds none; one that cannot be read
  // is a failure.
  bool Read(
      const std::function<void(std::string_view)>& record,
      const std::function<void()>& restart = [] {});
  // Appends what `make` gives, or fails when it gives nothing. Nobody else can write before that is
  // done: what `make` reads still holds when its record comes to stand in the log.
  bool Append(const std::function<std::string()>& make);
  // Replaces all records by those that `make` gives, in one step and under the same rule.
  bool Rewrite(const std::function<std::vector<std::string>()>& make);
  std::uint64_t Size() const { return m_read; }

 private:
  class Lock;

  bool IsLatest() const;
  bool OpenLatest(bool create);
  bool GetSize(std::uint64_t& size);
  bool Write(std::string_view bytes);
  void Close();

  std::string m_path;
  int m_descriptor = -1;
  int m_opener = 0;          // the process
  std::uint64_t m_read = 0;  // up to the end of the last whole record
  std::string m_memory;
};

}  // namespace windows
