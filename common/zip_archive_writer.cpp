#include "common/zip_archive_writer.h"

#include <minizip/zip.h>
#include <unistd.h>

#include "common/put_in_place.h"
#include "common/system_owned.h"
#include "platform/windows/calendar.h"
#include "platform/windows/code_page.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"

namespace bl {
namespace {

constexpr std::uint64_t kLargeFile = 0xFFFFFFFF;  // from here on sizes need 64 bits
constexpr std::size_t kBufferSize = 256 << 10;

// The local time as archives keep it: the date in the upper half, two seconds in the lowest bit.
// Archives know no other times than those of 1980 to 2107, and files may have any.
std::uint32_t ToDosTime(qon::FileTime time) {
  windows::SystemTime utc;
  if (!windows::FileTimeToSystemTime(time, utc) || utc.year < 1979 || utc.year > 2107) return 0;
  const qon::SystemTime local = qon::datetime::ToLocalSystemTime(time);
  if (local.year < 1980 || local.year > 2107) return 0;
  return (local.year - 1980) << 25 | local.month << 21 | local.day << 16 | local.hour << 11 |
         local.minute << 5 | local.second / 2;
}

// For the library, which closes what it has opened.
void* OpenAgain(void* file, const void*, int) {
  return fdopen(dup(static_cast<windows::File*>(file)->Descriptor()), "r+b");
}

bool CopyAll(windows::File& from, windows::File& to) {
  std::vector<char> buffer(kBufferSize);
  for (std::size_t read = 0; from.Read(buffer.data(), buffer.size(), read);) {
    if (read == 0) return true;
    if (!to.Write(buffer.data(), read)) return false;
  }
  return false;
}

}  // namespace

// Nothing is read or written through a link, whenever somebody puts one there.
bool ZipArchiveWriter::Open(std::u16string_view path) {
  if (!Close()) return false;
  m_path = path;
  m_written = m_path + u".new";
  windows::File former;
  const bool exists = qon::filesystem::CheckExists(path) == qon::sOk;
  if (exists && !OpenItself(m_path, windows::GENERIC_READ, windows::FILE_SHARE_READ, former)) {
    return false;
  }
  windows::DeleteFile(m_written);
  if (!m_file.Open(m_written, windows::GENERIC_READ | windows::GENERIC_WRITE, 0,
                   windows::CREATE_NEW)) {
    return false;
  }
  zlib_filefunc64_def functions;
  fill_fopen64_filefunc(&functions);
  functions.zopen64_file = &OpenAgain;
  functions.opaque = &m_file;
  if (!exists || CopyAll(former, m_file)) {
    m_handle = zipOpen2_64(nullptr, exists ? APPEND_STATUS_ADDINZIP : APPEND_STATUS_CREATE, nullptr,
                           &functions);
  }
  if (m_handle) return true;
  m_file.Close();
  windows::DeleteFile(m_written);
  return false;
}

bool ZipArchiveWriter::AddFile(std::u16string_view path, bool mayBeMissing, bool isOfWindows) {
  if (!IsGood()) return false;
  const auto miss = [&] {
    if (!mayBeMissing) m_lastResult = ZIP_ERRNO;
    return false;
  };
  windows::File file;
  windows::FileData data;
  const std::uint32_t share = windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE;
  if (!OpenItself(std::u16string(path), windows::GENERIC_READ, share, file) ||
      !file.GetData(data) || (data.links > 1 && !isOfWindows)) {
    return miss();
  }
  zip_fileinfo info{};
  info.dosDate = ToDosTime(data.lastWriteTime);
  const std::string name = windows::WideCharToOem(path.substr(path.find_last_of(u"\\/") + 1), '_');
  m_lastResult =
      zipOpenNewFileInZip64(m_handle, name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr,
                            m_level ? Z_DEFLATED : 0, m_level, data.size >= kLargeFile);
  if (m_lastResult != ZIP_OK) return false;
  const bool isWhole = CopyContent(file);
  if (zipCloseFileInZip(m_handle) != ZIP_OK) m_isDamaged = true;
  if (m_isDamaged) m_lastResult = ZIP_ERRNO;
  return IsGood() && (isWhole || miss());
}

// False when the file can't be read, or the archive not written, to its end.
bool ZipArchiveWriter::CopyContent(windows::File& file) {
  m_buffer.resize(kBufferSize);
  while (!m_stopRequested || !m_stopRequested()) {
    std::size_t read = 0;
    if (!file.Read(m_buffer.data(), m_buffer.size(), read)) return false;
    if (read == 0) break;
    if (zipWriteInFileInZip(m_handle, m_buffer.data(), static_cast<unsigned>(read)) != ZIP_OK) {
      m_isDamaged = true;
      return false;
    }
  }
  return true;
}

// Nobody waits for the disk where no former archive is at stake: a new one may have gigabytes.
bool ZipArchiveWriter::Close() {
  if (!m_handle) return true;
  m_lastResult = zipClose(std::exchange(m_handle, nullptr), nullptr);
  const bool isWhole = m_lastResult == ZIP_OK && !m_isDamaged;
  m_file.Close();
  const bool isNew = qon::filesystem::CheckExists(m_path) == qon::sFalse;
  if (isWhole && (isNew ? windows::MoveFile(m_written, m_path) : PutInPlace(m_written, m_path))) {
    return true;
  }
  windows::DeleteFile(m_written);
  m_lastResult = ZIP_ERRNO;
  return false;
}

void ZipArchiveWriter::Discard() {
  m_isDamaged = true;
  Close();
}

}  // namespace bl
