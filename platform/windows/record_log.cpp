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

constexpr std::string_view kMark = "\xA5log";

struct Head {
  char mark[4];
  std::uint32_t length;
  std::uint32_t checksum;
};

std::uint32_t Checksum(std::string_view record) {
  return crc32_z(0, reinterpret_cast<const Bytef*>(record.data()), record.size());
}

std::string Encode(std::string_view record) {
  Head head{{}, static_cast<std::uint32_t>(record.size()), Checksum(record)};
  kMark.copy(head.mark, sizeof(head.mark));
  return std::string(reinterpret_cast<const char*>(&head), sizeof(head)).append(record);
}

// The record at the start of `data`, if there is a whole one.
bool Decode(std::string_view data, std::string_view& record) {
  if (data.size() < sizeof(Head) || !data.starts_with(kMark)) return false;
  Head head;
  std::memcpy(&head, data.data(), sizeof(head));
  record = data.substr(sizeof(head), head.length);
  return record.size() == head.length && Checksum(record) == head.checksum;
}

// Gives the end of the last whole record.
std::size_t ForEachRecord(std::string_view data,
                          const std::function<void(std::string_view)>& visit) {
  std::size_t end = 0;
  for (std::size_t at = 0; at < data.size();) {
    std::string_view record;
    if (Decode(data.substr(at), record)) {
      visit(record);
      end = at += sizeof(Head) + record.size();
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

bool RecordLog::Append(std::string_view record) {
  const std::string bytes = Encode(record);
  if (m_path.empty()) {
    m_memory += bytes;
    return true;
  }
  if (!Lock(LOCK_SH)) return false;
  const bool written = WriteAll(m_descriptor, bytes);
  flock(m_descriptor, LOCK_UN);
  return written;
}

void RecordLog::Read(const std::function<void(std::string_view)>& record,
                     const std::function<void()>& restart) {
  struct stat status {};
  if (!m_path.empty() && OpenLatest(false)) fstat(m_descriptor, &status);
  const std::uint64_t size = m_path.empty() ? m_memory.size() : status.st_size;
  // Somebody may have cut the file.
  if (size < m_seen) m_read = m_seen = 0;
  if (m_seen == 0) restart();
  if (size == m_seen) return;
  std::string news(size - m_read, '\0');
  if (m_path.empty()) {
    news = m_memory.substr(m_read);
  } else {
    const ssize_t read = pread(m_descriptor, news.data(), news.size(), m_read);
    news.resize(std::max<ssize_t>(read, 0));
  }
  m_seen = m_read + news.size();
  m_read += ForEachRecord(news, record);
}

bool RecordLog::Rewrite(const std::vector<std::string>& records) {
  if (m_path.empty()) {
    m_memory.clear();
    for (const std::string& record : records) m_memory += Encode(record);
    m_read = m_seen = 0;
    return true;
  }
  if (!Lock(LOCK_EX)) return false;
  Replacement file(m_path);
  bool written = file.Open();
  for (const std::string& record : records) written = written && file.Write(Encode(record));
  written = written && file.Commit();
  flock(m_descriptor, LOCK_UN);
  return written;
}

bool RecordLog::IsLatest() const {
  struct stat present, opened;
  return m_descriptor >= 0 && stat(m_path.c_str(), &present) == 0 &&
         fstat(m_descriptor, &opened) == 0 && opened.st_ino == present.st_ino;
}

bool RecordLog::OpenLatest(bool create) {
  if (IsLatest()) return true;
  Close();
  const int flags = O_RDWR | O_APPEND | O_CLOEXEC | (create ? O_CREAT : 0);
  m_descriptor = open(m_path.c_str(), flags, 0600);
  return m_descriptor >= 0 || FailOn(m_path);
}

bool RecordLog::Lock(int operation) {
  for (;;) {
    if (!OpenLatest(true)) return false;
    while (flock(m_descriptor, operation) != 0) {
      if (errno != EINTR) return FailWithErrno(errno);
    }
    if (IsLatest()) return true;
  }
}

void RecordLog::Close() {
  if (m_descriptor >= 0) close(m_descriptor);
  m_descriptor = -1;
  m_read = m_seen = 0;
}

}  // namespace windows
