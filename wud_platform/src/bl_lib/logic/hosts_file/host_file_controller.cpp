/*
 * Finds the lines of the hosts file whose first name lies within a protected host name, and can
 * rewrite the file without them. ReadHostsFile passes whole lines to a callback block by block,
 * and ExtractRecordHost and ProtectedNames judge each line. CheckHostsFile collects the matches;
 * CureHostsFile writes all other lines to a file beside the old one and then puts it in its place.
 * Both gather the protected names first and hold m_use while they work on the file.
 */
#include "host_file_controller.h"

#include <algorithm>
#include <bitset>

#include "common/put_in_place.h"
#include "platform/windows/last_error.h"
#include "platform/windows/replace_file.h"
#include "protected_hosts.h"
#include "qon/filesystem.h"
#include "qon/text.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// 536,870,912 bytes; a file of exactly this size is still read, a larger one gives eInvalidSize.
constexpr std::uint64_t kLargestHostsFile = 512 << 20;
constexpr std::size_t kBlockSize = 64 << 10;

char ToLowerAscii(char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; }

// Objects rather than functions: the compiler then expands them where each byte is looked at.
constexpr auto IsBlank = [](char c) { return c == ' ' || c == '\t'; };
constexpr auto EndsName = [](char c) { return IsBlank(c) || c == '\n' || c == '\r'; };

// The first name of a line; the address before it may be any, and further names do not count.
std::string_view ExtractRecordHost(std::string_view line) {
  // In "0 a b#c" the search ends before '#', the address is "0" and the name "a". A line without a
  // second word, such as "0" or a pure comment, leaves the name empty.
  const char* const end = line.data() + std::min(line.find('#'), line.size());
  const char* const address = std::find_if_not(line.data(), end, IsBlank);
  const char* const gap = std::find_if(address, end, IsBlank);
  const char* const name = std::find_if_not(gap, end, IsBlank);
  // EndsName also stops at '\r' and '\n', because lines come with their ends and these must not
  // stick to the name.
  return NormalizeHost(std::string_view(name, std::find_if(name, end, EndsName) - name));
}

// Whether a name is a part of a protected one. Hosts files of hundreds of thousands of names are
// common: nearly all of them have a pair of characters that no protected name has.
class ProtectedNames {
 public:
  // The hosts must come in lower case: Contain lowers only the name it looks for.
  explicit ProtectedNames(const std::vector<std::u16string>& hosts) {
    for (const std::u16string& host : hosts) {
      // Names in the file have no such characters.
      for (const char16_t unit : host) m_names += unit <= 0xFF ? static_cast<char>(unit) : '\n';
      // Keeps a match from running across two hosts: "ab" and "cd" become "ab\ncd\n", in which
      // "bc" is not found.
      m_names += '\n';
    }
    for (std::size_t i = 1; i < m_names.size(); ++i) m_pairs.set(Pair(m_names[i - 1], m_names[i]));
  }

  bool Contain(std::string_view name) {
    if (name.empty()) return false;
    for (std::size_t i = 1; i < name.size(); ++i) {
      // A missing pair rules a name out cheaply, but having all pairs proves nothing: with "abc"
      // and "cab" protected, "abca" passes here and is refused only by the search below. A name of
      // one character has no pairs and goes straight to that search.
      if (!m_pairs.test(Pair(ToLowerAscii(name[i - 1]), ToLowerAscii(name[i])))) return false;
    }
    m_lower.resize(name.size());
    std::transform(name.begin(), name.end(), m_lower.begin(), ToLowerAscii);
    return m_names.find(m_lower) != m_names.npos;
  }

 private:
  static std::size_t Pair(char first, char second) {
    // By way of uint8_t, since a signed char above 0x7F would turn negative and give an index
    // outside the bitset. 'a' and 'b' give 0x6162; the largest index is 0xFFFF.
    return static_cast<std::uint8_t>(first) << 8 | static_cast<std::uint8_t>(second);
  }

  std::string m_names;  // one on a line
  std::bitset<1 << 16> m_pairs;
  // Kept between calls to reuse its memory, so one object must not serve two threads at once.
  std::string m_lower;
};

// Each with its end.
template <class Take>
void ForEachLine(std::string_view lines, const Take& take) {
  while (!lines.empty()) {
    // Without a '\n' the minimum is size() - 1, so the rest is taken whole: "a\nb" gives "a\n" and
    // then "b". The loop condition matters here, as size() - 1 would wrap on an empty view.
    const std::size_t size = std::min(lines.find('\n'), lines.size() - 1) + 1;
    take(lines.substr(0, size));
    lines.remove_prefix(size);
  }
}

// Malware likes to leave the file read-only: it can't be replaced then, and what replaces it would
// be read-only as well.
class WritableFile {
 public:
  explicit WritableFile(const std::u16string& path)
      : m_path(path), m_attributes(windows::GetFileAttributes(path)) {
    if (IsReadOnly()) {
      windows::SetFileAttributes(m_path, m_attributes & ~windows::FILE_ATTRIBUTE_READONLY);
    }
  }
  ~WritableFile() {
    // Puts the old attributes on whatever bears the path by now, so a replaced file is read-only
    // again.
    if (IsReadOnly()) windows::SetFileAttributes(m_path, m_attributes);
  }
  WritableFile(const WritableFile&) = delete;

 private:
  bool IsReadOnly() const {
    // INVALID_FILE_ATTRIBUTES has all bits set and would otherwise pass for read-only.
    return m_attributes != windows::INVALID_FILE_ATTRIBUTES &&
           m_attributes & windows::FILE_ATTRIBUTE_READONLY;
  }

  // A reference: the path must outlive this object.
  const std::u16string& m_path;
  const std::uint32_t m_attributes;
};

// Also a read-only file, and a folder that was put there to keep the cure from its work.
void Remove(const std::u16string& path) {
  windows::SetFileAttributes(path, windows::FILE_ATTRIBUTE_NORMAL);
  // A folder can't be deleted as a file, so RemoveAll takes over. No result is returned, as there
  // may be nothing to remove.
  if (!qon::QON_SUCCEEDED(qon::filesystem::DeleteFile(path))) qon::filesystem::RemoveAll(path);
}

}  // namespace

const LogicConstructor kConstructor = Constructs<HostFileController>(0x36F47906);

HostFileController::HostFileController(LogicEnvironment& environment)
    : Logic(environment, "HostFileController") {}

result_t HostFileController::GetProtectedHosts(std::vector<std::u16string>& hosts) {
  return Guard([&] {
    std::vector<std::u16string> gathered;
    const result_t result = GatherProtectedHosts(*this, Tracer(), gathered);
    // Appends to what the caller already has, and leaves it untouched on failure.
    if (qon::QON_SUCCEEDED(result)) hosts.insert(hosts.end(), gathered.begin(), gathered.end());
    return result;
  });
}

std::u16string HostFileController::GetHostsFilePath() const {
  return ExpandEnvironmentString(u"%SystemRoot%\\system32\\drivers\\etc\\hosts");
}

result_t HostFileController::ReadHostsFile(const TakeLines& takeLines) const {
  QON_TRACE(Tracer(), 700) << "LoadHostFileContent() begin.";
  const std::u16string path = GetHostsFilePath();
  if (path.empty()) return qon::eUnexpected;
  qon::File file;
  const result_t opened =
      file.Open(path, qon::File::kRead | qon::File::kShareRead, qon::File::kOpenExisting);
  if (!qon::QON_SUCCEEDED(opened)) {
    QON_TRACE(Tracer(), 300) << "LoadHostFileContent(): can't open " << path
                             << ", error:" << qon::Hex(opened);
    return opened;
  }
  std::uint64_t size = 0;
  result_t sized = file.GetSize(size);
  if (qon::QON_SUCCEEDED(sized) && size > kLargestHostsFile) sized = qon::eInvalidSize;
  if (!qon::QON_SUCCEEDED(sized)) {
    QON_TRACE(Tracer(), 300) << "LoadHostFileContent(): GetSize() returns: " << qon::Hex(sized);
    return sized;
  }
  return ReadLines(file, size, takeLines);
}

result_t HostFileController::ReadLines(qon::File& file, std::uint64_t size,
                                       const TakeLines& takeLines) const {
  std::string block;
  // The initial 1 only lets the loop begin. The pass that reads nothing is still needed: it hands
  // over a last line that has no '\n'.
  for (std::size_t read = 1; read > 0; size -= read) {
    const std::size_t begun = block.size();  // of a line whose end is still to come
    block.resize(begun + kBlockSize);
    const result_t result = file.Read(block.data() + begun, kBlockSize, read);
    if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "LoadHostFileContent(): Read() returns: " << qon::Hex(result);
      return result;
    }
    block.resize(begun + read);
    // Searches only the new bytes, because what was carried over holds no '\n'. With "abc" carried
    // over and "d\nef" read, lastEnd is 1, whole is 3 + 1 + 1 = 5, and "ef" stays for the next
    // pass.
    const std::size_t lastEnd = std::string_view(block).substr(begun).rfind('\n');
    if (read > 0 && lastEnd == block.npos) continue;
    const std::size_t whole = read > 0 ? begun + lastEnd + 1 : block.size();
    // The view is valid only during this call, since erase moves the block's contents afterwards.
    const result_t taken = takeLines(std::string_view(block).substr(0, whole));
    if (!qon::QON_SUCCEEDED(taken)) return taken;
    block.erase(0, whole);
  }
  // size has been reduced by every read: 100,000 less 65,536 less 34,464 leaves 0. A file that
  // came out shorter leaves a rest, and a longer one wraps to a value other than 0. The lines have
  // been handed over by then, so callers must not take them for the whole file on failure.
  return size == 0 ? qon::sOk : qon::eUnexpected;
}

result_t HostFileController::CheckHostsFile(std::vector<std::u16string>& badLines) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "CheckHostsFile() begin.";
    std::vector<std::u16string> hosts;
    const result_t gathered = GatherProtectedHosts(*this, Tracer(), hosts);
    if (!qon::QON_SUCCEEDED(gathered)) return gathered;
    ProtectedNames names(hosts);
    // Taken only after the names are gathered, so that other users of the file don't wait for
    // that.
    std::scoped_lock use(m_use);
    const result_t read = ReadHostsFile([&](std::string_view lines) {
      ForEachLine(lines, [&](std::string_view line) {
        if (names.Contain(ExtractRecordHost(line))) {
          // The line goes in with its end, and lines found before a later read failure stay in
          // badLines.
          badLines.push_back(qon::string_cast<std::u16string>(line));
        }
      });
      return qon::sOk;
    });
    if (!qon::QON_SUCCEEDED(read)) return read;
    QON_TRACE(Tracer(), 700) << "CheckHostsFile() bad records found:" << badLines.size();
    return qon::sOk;
  });
}

// Beside the old file first: without its hosts file a machine may not find its servers.
result_t HostFileController::CureHostsFile() {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "CureHostsFile(): begin curing hosts file.";
    std::vector<std::u16string> hosts;
    const result_t gathered = GatherProtectedHosts(*this, Tracer(), hosts);
    if (!qon::QON_SUCCEEDED(gathered)) return gathered;
    const std::u16string path = GetHostsFilePath();
    if (path.empty()) return qon::eUnexpected;
    const std::u16string newPath = path + u".new";
    std::size_t deleted = 0;
    // Held from the removal of the old copy to the replacement, because each cure uses the same
    // ".new" path.
    std::scoped_lock use(m_use);
    Remove(newPath);  // of a cure that was cut short
    result_t result = WriteKeptLines(newPath, hosts, deleted);
    // The new file was opened inside WriteKeptLines and is out of scope by now. The replacement
    // takes place even if no line was deleted; the count serves only the trace.
    if (qon::QON_SUCCEEDED(result)) result = ReplaceHostsFile(path, newPath);
    if (!qon::QON_SUCCEEDED(result)) {
      Remove(newPath);
      return result;
    }
    QON_TRACE(Tracer(), 700) << "CureHostsFile(): recorsd deleted:" << deleted;
    return qon::sOk;
  });
}

result_t HostFileController::WriteKeptLines(const std::u16string& path,
                                            const std::vector<std::u16string>& hosts,
                                            std::size_t& deleted) const {
  qon::File file;
  const result_t opened = file.Open(path, qon::File::kWrite, qon::File::kCreateAlways);
  if (!qon::QON_SUCCEEDED(opened)) {
    QON_TRACE(Tracer(), 300) << "CureHostsFile(): can't open " << path
                             << ", error:" << qon::Hex(opened);
    return opened;
  }
  ProtectedNames names(hosts);
  std::string kept;
  // The new file already exists at this point, so a failure to open or read the hosts file leaves
  // a partial copy, which CureHostsFile removes.
  return ReadHostsFile([&](std::string_view lines) {
    kept.clear();
    ForEachLine(lines, [&](std::string_view line) {
      if (names.Contain(ExtractRecordHost(line))) {
        ++deleted;
      } else {
        kept += line;
      }
    });
    // One write for each block of lines rather than for each line. A failure returned here also
    // ends the reading.
    return TraceFailedWrite(file.Write(kept.data(), kept.size()));
  });
}

result_t HostFileController::ReplaceHostsFile(const std::u16string& path,
                                              const std::u16string& newPath) const {
  // Must live until ReplaceFile is done. Its destructor runs after the return value is computed,
  // so setting the attributes back cannot disturb the GetLastError below.
  const WritableFile writable(path);
  // Flushed first, so that the contents are written out before the old file gives way; if that
  // fails, the replacement is not tried.
  if (FlushFile(newPath) && windows::ReplaceFile(path, newPath)) return qon::sOk;
  return TraceFailedWrite(qon::Win32ErrorToResult(windows::GetLastError()));
}

result_t HostFileController::TraceFailedWrite(result_t result) const {
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "CureHostsFile(): Write() return:" << qon::Hex(result);
  }
  return result;
}

}  // namespace bl
