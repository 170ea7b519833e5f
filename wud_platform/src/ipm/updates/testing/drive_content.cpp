#include "wud_platform/src/ipm/updates/testing/drive_content.h"

#include <filesystem>
#include <fstream>
#include <iterator>

namespace bl::ipm {

namespace fs = std::filesystem;

DriveContent GetDriveContent(const fake::DriveRoot& drives) {
  DriveContent content;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(drives.Native())) {
    const std::string path =
        fs::relative(entry.path().parent_path(), drives.Native()) / entry.path().filename();
    if (entry.is_symlink()) {
      content[path] = "-> " + fs::read_symlink(entry.path()).string();
    } else if (entry.is_directory()) {
      content[path + "/"];
    } else {
      std::ifstream file(entry.path(), std::ios::binary);
      content[path].assign(std::istreambuf_iterator<char>(file), {});
    }
  }
  return content;
}

}  // namespace bl::ipm
