// Unpacks anything, as it stands or as the items of an archive, with names of any kind. Nothing may
// come to lie outside of the folder, and a refused archive leaves nothing in it.
//
// Watches: archive_extraction.cpp inner_path.cpp
#include "wud_platform/src/ipm/updates/archive_extraction.h"

#include <algorithm>
#include <cstdlib>

#include "qon/filesystem.h"
#include "wud_platform/src/ipm/updates/testing/drive_content.h"
#include "wud_platform/src/ipm/updates/testing/zip_file.h"

namespace {

using namespace bl::ipm;

// Names that end with a line break, each with its own name as content; the first byte of a name
// tells whether it is compressed.
std::string MakeArchive(std::string_view names) {
  std::vector<ZipItem> items;
  while (!names.empty() && items.size() < 20) {
    const std::size_t end = std::min(names.find('\n'), names.size());
    const std::string name(names.substr(0, end));
    items.push_back({name, name, !name.empty() && (name[0] & 1)});
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  return MakeZip(items);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  if (size == 0) return 0;
  static fake::DriveRoot drives;
  const std::u16string archive = u"C:\\a\\b\\archive.zip", folder = u"C:\\a\\b\\folder";
  const std::string_view input(data + 1, size - 1);
  drives.Write(archive, data[0] & 1 ? std::string(input) : MakeArchive(input));
  drives.MakeFolder(folder);
  const DriveContent before = GetDriveContent(drives);

  const qon::result_t result = ExtractAll(nullptr, archive, folder);
  DriveContent after = GetDriveContent(drives);
  if (result == qon::sOk) {
    std::erase_if(after, [](const auto& entry) {
      return entry.first.starts_with("C/a/b/folder/") && entry.first != "C/a/b/folder/";
    });
  }
  if (after != before) std::abort();
  qon::filesystem::RemoveAll(folder);
  return 0;
}
