/*
 * Lists what lies on the fake drives as a map from relative path to content, so that tests can
 * compare whole states.
 */
#include "wud_platform/src/ipm/updates/testing/drive_content.h"

#include <filesystem>
#include <fstream>
#include <iterator>

namespace bl::ipm {

namespace fs = std::filesystem;

DriveContent GetDriveContent(const fake::DriveRoot& drives) {
  DriveContent content;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(drives.Native())) {
    const std::string path = entry.path().lexically_relative(drives.Native());
    // Links come first, since is_directory follows them and would take a link to a folder for the
    // folder.
    if (entry.is_symlink()) {
      content[path] = "-> " + fs::read_symlink(entry.path()).string();
    } else if (entry.is_directory()) {
      // The access alone creates an empty entry, so empty folders are listed, too.
      content[path + "/"];
    } else if (path.find('/') != path.npos) {  // beside the drives lies the registry
      std::ifstream file(entry.path(), std::ios::binary);
      content[path].assign(std::istreambuf_iterator<char>(file), {});
    }
  }
  return content;
}

}  // namespace bl::ipm
