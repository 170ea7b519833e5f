// A file of records that only grows and survives a crash at any moment. A record is a mark, its
// length, its CRC-32 and its bytes, appended by one write; only a Rewrite waits for the disk. What
// isn't a whole record (the tail of a writer that died, a damaged spot) is passed over, and what
// follows it still counts.
//
// Several processes may append to one log. Each reads what the others wrote in the same order.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace windows {

class RecordLog {
 public:
  // A native path. Without one the log lives in memory.
  explicit RecordLog(std::string path) : m_path(std::move(path)) {}
  ~RecordLog() { Close(); }
  RecordLog(const RecordLog&) = delete;

  const std::string& Path() const { return m_path; }

  bool Append(std::string_view record);
  // Hands over the records that came since the last time. After a Rewrite by anybody they all come
  // anew, and `restart` is called first.
  void Read(
      const std::function<void(std::string_view)>& record,
      const std::function<void()>& restart = [] {});
  // Replaces all records, in one step.
  bool Rewrite(const std::vector<std::string>& records);
  std::uint64_t Size() const { return m_read; }

 private:
  // Another file stands at the path after a Rewrite.
  bool IsLatest() const;
  bool OpenLatest(bool create);
  bool Lock(int operation);
  void Close();

  std::string m_path;
  int m_descriptor = -1;
  std::uint64_t m_read = 0;  // up to the end of the last whole record
  std::uint64_t m_seen = 0;  // the size at that time
  std::string m_memory;
};

}  // namespace windows
