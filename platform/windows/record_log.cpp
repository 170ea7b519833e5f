#include "platform/windows/record_log.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <cerrno>
#include <cstring>

#include "platform/windows/last_error.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"

namespace windows {
namespace {

// No record holds a mark, a zero parts what would be one: whatever somebody stored, no damage makes
// records of it.
constexpr std::string_view kMark = "\xA5log", kNearlyMark = "\xA5lo";
constexpr std::string_view kParted("\xA5lo\0", 4);
constexpr std::uint64_t kLongestLog = 1 << 30;
constexpr mode_t kMode = 0600;

struct Head {
  char mark[4];
  std::uint32_t length;
  std::uint32_t checksum;
};

std::uint32_t Checksum(std::string_view record) {
  return crc32_z(0, reinterpret_cast<const Bytef*>(record.data()), record.size());
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
  std::string result;
  for (;;) {
    const std::size_t found = text.find(from);
    result += text.substr(0, found);
    if (found == text.npos) return result;
    result += to;
    text.remove_prefix(found + from.size());
  }
}

std::string Encode(std::string_view record) {
  const std::string content = ReplaceAll(record, kNearlyMark, kParted);
  Head head{{}, static_cast<std::uint32_t>(content.size()), Checksum(content)};
  kMark.copy(head.mark, sizeof(head.mark));
  return std::string(reinterpret_cast<const char*>(&head), sizeof(head)).append(content);
}

// Less only when the file has become shorter.
bool ReadAt(int descriptor, std::uint64_t offset, std::string& data) {
  std::size_t done = 0;
  while (done < data.size()) {
    const ssize_t count = pread(descriptor, &data[done], data.size() - done, offset + done);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return FailWithErrno(errno);
    if (count == 0) break;
    done += count;
  }
  data.resize(done);
  return true;
}

// The encoded record at the start of `data`, if there is a whole one.
bool Decode(std::string_view data, std::string_view& content) {
  if (data.size() < sizeof(Head) || !data.starts_with(kMark)) return false;
  Head head;
  std::memcpy(&head, data.data(), sizeof(head));
  content = data.substr(sizeof(head), head.length);
  return content.size() == head.length && content.find(kMark) == content.npos &&
         Checksum(content) == head.checksum;
}

// Gives the end of the last whole record.
std::size_t ForEachRecord(std::string_view data,
                          const std::function<void(std::string_view)>& visit) {
  std::size_t end = 0;
  for (std::size_t at = 0; at < data.size();) {
    std::string_view content;
    if (Decode(data.substr(at), content)) {
      visit(ReplaceAll(content, kParted, kNearlyMark));
      end = at += sizeof(Head) + content.size();
    } else {
      at = data.find(kMark, at + 1);
    }
  }
  return end;
}

}  // namespace

RecordWriter& RecordWriter::Raw(const void* data, std::size_t size) {
  m_bytes.append(static_cast<const char*>(data), size);
  return *this;
}

std::uint32_t RecordReader::Number() {
  std::uint32_t number = 0;
  Raw(&number, sizeof(number));
  return number;
}

std::u16string RecordReader::Text() {
  std::u16string text(Count(2), u'\0');
  Raw(text.data(), text.size() * 2);
  return text;
}

std::vector<std::uint8_t> RecordReader::Data() {
  std::vector<std::uint8_t> data(Count(1));
  Raw(data.data(), data.size());
  return data;
}

std::size_t RecordReader::Count(std::size_t unit) {
  const std::size_t count = Number();
  if (count * unit <= m_rest.size()) return count;
  m_failed = true;
  return 0;
}

void RecordReader::Raw(void* target, std::size_t size) {
  if (m_failed || size > m_rest.size()) {
    m_failed = true;
    return;
  }
  if (size > 0) std::memcpy(target, m_rest.data(), size);
  m_rest.remove_prefix(size);
}

RecordLog& RecordLog::Follow(std::unique_ptr<RecordLog>& log, const char* name) {
  const std::string root = GetDriveRoot();
  const std::string path = root.empty() ? "" : root + "/" + name;
  if (!log || log->m_path != path) log = std::make_unique<RecordLog>(path);
  return *log;
}

// Keeps all others from writing to the log, and the log's file in its place.
class RecordLog::Lock {
 public:
  explicit Lock(RecordLog& log) : m_log(log), m_held(log.IsInMemory() || Take()) {}
  ~Lock() {
    if (m_held && !m_log.IsInMemory()) flock(m_log.m_descriptor, LOCK_UN);
  }
  Lock(const Lock&) = delete;
  explicit operator bool() const { return m_held; }

 private:
  // Whoever had the lock before may have put another file there.
  bool Take() {
    do {
      if (!m_log.OpenLatest(true)) return false;
      while (flock(m_log.m_descriptor, LOCK_EX) != 0) {
        if (errno != EINTR) return FailWithErrno(errno);
      }
    } while (!m_log.IsLatest());
    return true;
  }

  RecordLog& m_log;
  const bool m_held;
};

bool RecordLog::Read(const std::function<void(std::string_view)>& record,
                     const std::function<void()>& restart) {
  std::uint64_t size = m_memory.size();
  if (!IsInMemory() && !GetSize(size)) return false;
  // Somebody may have cut the file.
  if (size < m_read) m_read = 0;
  if (m_read == 0) restart();
  if (size == m_read) return true;
  if (size > kLongestLog) return Fail(ERROR_NOT_ENOUGH_MEMORY);
  std::string news;
  if (IsInMemory()) {
    news = m_memory.substr(m_read);
  } else {
    news.resize(size - m_read);
    if (!ReadAt(m_descriptor, m_read, news)) return false;
  }
  m_read += ForEachRecord(news, record);
  return true;
}

bool RecordLog::Append(const std::function<std::string()>& make) {
  const Lock lock(*this);
  if (!lock) return false;
  const std::string record = make();
  return !record.empty() && Write(Encode(record));
}

bool RecordLog::Rewrite(const std::function<std::vector<std::string>()>& make) {
  const Lock lock(*this);
  if (!lock) return false;
  std::string content;
  for (const std::string& record : make()) content += Encode(record);
  if (content.empty()) return false;
  if (IsInMemory()) {
    m_memory = std::move(content);
    m_read = 0;
    return true;
  }
  Replacement file(m_path, kMode);
  return file.Open() && file.Write(content) && file.Commit();
}

bool RecordLog::Write(std::string_view bytes) {
  if (IsInMemory()) {
    m_memory += bytes;
    return true;
  }
  struct stat status;
  if (fstat(m_descriptor, &status) != 0) return FailWithErrno(errno);
  // What could not be read again must not count as stored.
  if (status.st_size + bytes.size() > kLongestLog) return Fail(ERROR_DISK_FULL);
  if (WriteAll(m_descriptor, bytes)) return true;
  const std::uint32_t error = GetLastError();
  // The part that a full disk still took would only take more of it.
  [[maybe_unused]] const int result = ftruncate(m_descriptor, status.st_size);
  return Fail(error);
}

// Another file stands at the path after a Rewrite. A descriptor that came here by a fork shares its
// lock with the process that opened it, and keeps nobody out.
bool RecordLog::IsLatest() const {
  struct stat present, opened;
  return m_descriptor >= 0 && m_opener == getpid() && stat(m_path.c_str(), &present) == 0 &&
         fstat(m_descriptor, &opened) == 0 && opened.st_ino == present.st_ino &&
         opened.st_dev == present.st_dev;
}

bool RecordLog::OpenLatest(bool create) {
  if (IsLatest()) return true;
  Close();
  m_descriptor = OpenNative(m_path, O_RDWR | O_APPEND | (create ? O_CREAT : 0), kMode);
  m_opener = getpid();
  return m_descriptor >= 0 || FailOn(m_path);
}

bool RecordLog::GetSize(std::uint64_t& size) {
  size = 0;
  if (!OpenLatest(false)) return GetLastError() == ERROR_FILE_NOT_FOUND;
  struct stat status;
  if (fstat(m_descriptor, &status) != 0) return FailWithErrno(errno);
  size = status.st_size;
  return true;
}

void RecordLog::Close() {
  if (m_descriptor >= 0) close(m_descriptor);
  m_descriptor = -1;
  m_read = 0;
}

}  // namespace windows
