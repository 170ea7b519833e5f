// Packs whole files into a zip archive, under their names without folders. Links are refused, and
// second names of files, which lead there just as well: that may be nobody's to give away.
//
//   ZipArchiveWriter archive([this] { return m_isStopping; });
//   const bool isPacked = archive.Open(path) && archive.AddFile(log) && archive.Close();
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/windows/file.h"

namespace bl {

class ZipArchiveWriter {
 public:
  // Asked while a file is being packed. Yes ends its entry with what it has by then, which is no
  // failure.
  explicit ZipArchiveWriter(std::function<bool()> stopRequested = {})
      : m_stopRequested(std::move(stopRequested)) {}
  ~ZipArchiveWriter() { Close(); }
  ZipArchiveWriter(const ZipArchiveWriter&) = delete;

  // 0 stores, 1 to 9 compress; -1 leaves the choice to the library.
  void SetLevel(int level) { m_level = level; }

  // An existing archive keeps its entries.
  bool Open(std::u16string_view path);
  // Once a file has failed, no other is taken. The archive goes on without one that may be missing:
  // it is gone, nobody else may read it now, or not to its end. Windows gives second names to files
  // of its own.
  bool AddFile(std::u16string_view path, bool mayBeMissing = false, bool isOfWindows = false);
  // The archive is written beside its place and moved there now, unless writing has failed.
  bool Close();
  // Ends without an archive. One that was there stays as it was.
  void Discard();
  bool IsGood() const { return m_handle && m_lastResult == 0; }

 private:
  bool CopyContent(windows::File& file);

  void* m_handle = nullptr;
  std::u16string m_path;
  std::u16string m_written;
  windows::File m_file;  // of that name
  bool m_isDamaged = false;
  int m_lastResult = 0;  // the library's; 0 is good
  int m_level = -1;
  std::vector<char> m_buffer;
  const std::function<bool()> m_stopRequested;
};

}  // namespace bl
