/*
 * Unpacks a zip archive into an existing folder. Archive wraps the minizip handle and its current
 * position; its Open adds up the sizes in the directory before anything is written. Extraction
 * then goes through the items in order and notes the files and folders it creates. If an item
 * fails, ExtractAll has RollBack remove what was noted. Moves answer sFalse behind the last item,
 * a success that ends the loops.
 */
#include "wud_platform/src/ipm/updates/archive_extraction.h"

#include <minizip/unzip.h>

#include <iterator>
#include <memory>
#include <vector>

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "wud_platform/src/ipm/updates/inner_path.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

constexpr std::uint16_t kMaximumName = 260;
constexpr unsigned long kUtf8Name = 0x800;

result_t LastResult() { return qon::Win32ErrorToResult(windows::GetLastError()); }

struct Item {
  std::u16string name;
  bool isFolder = false;
};

class Archive {
 public:
  result_t Open(qon::ITracer* tracer, const std::u16string& path) {
    windows::File file;
    // minizip only answers null when it cannot open a file, so this attempt comes first to get the
    // Windows error.
    if (!file.Open(path, windows::GENERIC_READ, windows::FILE_SHARE_READ, windows::OPEN_EXISTING)) {
      const result_t result = LastResult();
      QON_TRACE(tracer, 300) << "bl\tCan not open file " << path << ", error 0x" << std::hex
                             << result;
      return result;
    }
    m_handle.reset(unzOpen64(windows::NativePath(path).c_str()));
    const result_t result = m_handle ? CheckSize() : qon::eUnspecified;
    if (!QON_SUCCEEDED(result)) {
      QON_TRACE(tracer, 300) << "bl\tCan not create archiver, error 0x" << std::hex << result;
    }
    return result;
  }

  // Both answer "false" behind the last item.
  result_t MoveToFirst() {
    unz_global_info64 info{};
    // An archive without entries has no first header to read. The count tells it from a damaged
    // one.
    const bool isEmpty = unzGetGlobalInfo64(Handle(), &info) == UNZ_OK && info.number_entry == 0;
    return isEmpty ? qon::sFalse : ToMoveResult(unzGoToFirstFile(Handle()));
  }
  result_t MoveToNext() { return ToMoveResult(unzGoToNextFile(Handle())); }

  result_t GetItem(Item& item) {
    unz_file_info64 info;
    char name[kMaximumName + 1];
    if (unzGetCurrentFileInfo64(Handle(), &info, name, sizeof name, nullptr, 0, nullptr, 0) !=
        UNZ_OK) {
      return qon::eUnspecified;
    }
    // minizip fills at most the buffer but reports the full length. For a name of 300 bytes, a
    // view of that length would reach past the 261 bytes of the buffer, so the check must come
    // before the view.
    if (info.size_filename > kMaximumName) return qon::eInvalidSize;
    const std::string_view text(name, info.size_filename);
    if (info.flag & kUtf8Name) {
      const auto wide = qon::TryFromUtf8(text);
      if (!wide) return qon::eInvalidPathName;
      item.name = *wide;
    } else {
      item.name = qon::string_cast<std::u16string>(text);
    }
    item.isFolder = qon::filesystem::EndsWithSeparator(item.name);
    return qon::sOk;
  }

  bool OpenItem() { return unzOpenCurrentFile(Handle()) == UNZ_OK; }
  // The item's whole content must agree with its checksum.
  result_t CopyItem(windows::File& target) {
    std::vector<char> buffer(1 << 16);
    int read;
    while ((read = unzReadCurrentFile(Handle(), buffer.data(),
                                      static_cast<unsigned>(buffer.size()))) > 0) {
      if (!target.Write(buffer.data(), read)) return LastResult();
    }
    // read is 0 at the end and negative on an error. unzeof needs the item still open, so it is
    // asked before the close, which is what reports a wrong checksum.
    const bool isWhole = read == 0 && unzeof(Handle()) == 1;
    return unzCloseCurrentFile(Handle()) == UNZ_OK && isWhole ? qon::sOk : qon::eUnspecified;
  }

 private:
  struct Close {
    void operator()(void* handle) const { unzClose(handle); }
  };

  unzFile Handle() const { return m_handle.get(); }

  static result_t ToMoveResult(int moved) {
    if (moved == UNZ_END_OF_LIST_OF_FILE) return qon::sFalse;
    return moved == UNZ_OK ? qon::sOk : qon::eUnspecified;
  }

  // No item unpacks to more than its entry in the directory says: reading stops there.
  result_t CheckSize() {
    std::uint64_t size = 0;
    std::uint32_t items = 0;
    result_t moved = MoveToFirst();
    for (; moved == qon::sOk; moved = MoveToNext()) {
      unz_file_info64 info;
      if (unzGetCurrentFileInfo64(Handle(), &info, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK) {
        return qon::eUnspecified;
      }
      // The size is compared with what is left, because a sum of sizes taken from the archive
      // could wrap. The total never passes the limit, so the difference cannot wrap either: after
      // 200 MiB, an item of 56 MiB still fits and one byte more does not. Folder entries count as
      // items, too.
      if (++items > kMaximumItems || info.uncompressed_size > kMaximumUnpackedSize - size) {
        return qon::eInvalidSize;
      }
      size += info.uncompressed_size;
    }
    return QON_SUCCEEDED(moved) ? qon::sOk : moved;
  }

  std::unique_ptr<void, Close> m_handle;
};

class Extraction {
 public:
  Extraction(qon::ITracer* tracer, Archive& archive, const std::u16string& destination)
      : m_tracer(tracer), m_archive(archive), m_destination(destination) {}

  // The loop ends with sFalse when all went well, which becomes sOk. An archive without entries,
  // or with folder entries only, is also a success and just leaves a trace.
  result_t Run() {
    result_t result = m_archive.MoveToFirst();
    while (result == qon::sOk) {
      result = ExtractItem();
      if (QON_SUCCEEDED(result)) result = m_archive.MoveToNext();
    }
    if (QON_SUCCEEDED(result) && m_written.empty()) {
      QON_TRACE(m_tracer, 500) << "bl\tArchive is empty or corrupted";
    }
    return QON_SUCCEEDED(result) ? qon::sOk : result;
  }

  // What cannot be removed stays.
  void RollBack() {
    // Files go before the folders that hold them, and folders in reverse order of creation, so
    // that an inner folder has its turn before the outer one.
    for (const std::u16string& file : m_written) qon::filesystem::DeleteFile(file);
    for (auto folder = m_created.rbegin(); folder != m_created.rend(); ++folder) {
      qon::filesystem::RemoveDirectory(*folder);
    }
  }

 private:
  result_t ExtractItem() {
    Item item;
    result_t result = m_archive.GetItem(item);
    // Checked before anything is created, and for folder entries too, though these are otherwise
    // skipped: a folder comes into being only as the parent of a file.
    if (QON_SUCCEEDED(result) && !IsInnerPath(item.name)) result = qon::eInvalidPathName;
    if (!QON_SUCCEEDED(result)) return FailToPlace(item.name, result);
    if (item.isFolder) return qon::sOk;
    if (!m_archive.OpenItem()) {
      QON_TRACE(m_tracer, 300) << "bl\tCan not read file " << item.name << " in archive, error 0x"
                               << std::hex << qon::eUnspecified;
      return qon::eUnspecified;
    }
    result = CreateParentsOf(item.name);
    if (!QON_SUCCEEDED(result)) {
      QON_TRACE(m_tracer, 300) << "bl\tCan not create directory tree, err = " << qon::Hex(result);
      return result;
    }
    result = Place(qon::filesystem::Join(m_destination, item.name));
    if (!QON_SUCCEEDED(result)) return FailToPlace(item.name, result);
    QON_TRACE(m_tracer, 700) << "bl\tExtracted " << item.name;
    return qon::sOk;
  }

  result_t FailToPlace(const std::u16string& name, result_t result) {
    QON_TRACE(m_tracer, 300) << "bl\tCan not place " << name << " in destination directory "
                             << m_destination << " (perhaps it already exists there), error 0x"
                             << std::hex << result;
    return result;
  }

  result_t Place(std::u16string path) {
    windows::File file;
    // CREATE_NEW fails if the file exists, so nothing is replaced. The path is noted only after
    // that, so RollBack spares a file that was there before, but ahead of the copy, so a
    // half-written one is removed.
    if (!file.Open(path, windows::GENERIC_WRITE, 0, windows::CREATE_NEW)) return LastResult();
    m_written.push_back(std::move(path));
    return m_archive.CopyItem(file);
  }

  result_t CreateParentsOf(const std::u16string& name) {
    std::vector<std::u16string> missing;
    // Goes from the innermost folder outwards until one exists. For a/b/c.txt it tries a/b, then
    // a; if both are missing, they are created as a, then a/b. Only folders made here are noted,
    // so RollBack leaves the others alone.
    for (std::size_t end = name.find_last_of(u"\\/"); end != name.npos && end != 0;
         end = name.find_last_of(u"\\/", end - 1)) {
      std::u16string folder = qon::filesystem::Join(m_destination, name.substr(0, end));
      const result_t exists = qon::filesystem::CheckExists(folder);
      if (exists == qon::sOk) break;
      if (!QON_SUCCEEDED(exists)) return exists;
      missing.push_back(std::move(folder));
    }
    for (auto folder = missing.rbegin(); folder != missing.rend(); ++folder) {
      const result_t created = qon::filesystem::CreateDirectory(*folder);
      if (!QON_SUCCEEDED(created)) return created;
      m_created.push_back(std::move(*folder));
    }
    return qon::sOk;
  }

  qon::ITracer* const m_tracer;
  Archive& m_archive;
  // A reference, like the archive: both must outlive the extraction.
  const std::u16string& m_destination;
  std::vector<std::u16string> m_written;
  std::vector<std::u16string> m_created;  // the outermost first
};

}  // namespace

result_t ExtractAll(qon::ITracer* tracer, const std::u16string& archivePath,
                    const std::u16string& destination) {
  if (qon::filesystem::CheckIsDirectory(destination) != qon::sOk) {
    QON_TRACE(tracer, 300) << "bl\tDirectory " << destination << " does not exist";
    return qon::eNotFound;
  }
  Archive archive;
  result_t result = archive.Open(tracer, archivePath);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 300) << "bl\tCan not open archive " << archivePath << ", error 0x" << std::hex
                           << result;
    return result;
  }
  Extraction extraction(tracer, archive, destination);
  result = extraction.Run();
  if (QON_SUCCEEDED(result)) return result;
  QON_TRACE(tracer, 700) << "bl\tFailed to extract files from '" << archivePath << "' to '"
                         << destination << "', error=" << qon::Hex(result);
  extraction.RollBack();
  return result;
}

}  // namespace bl::ipm
