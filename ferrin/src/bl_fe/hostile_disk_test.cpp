// Whatever has become of the files that the product keeps, it starts: protection must not wait for
// a disk to be cleaned. This covers all components, those to come included.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/testing/clock.h"
#include "platform/testing/full_disk.h"

namespace bl {
namespace {

namespace fs = std::filesystem;

class HostileDisk : public ::testing::Test {
 protected:
  // One life: every component is made, works for a day and stops.
  void ExpectLife(const std::string& disk) {
    SCOPED_TRACE(disk);
    ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
    EXPECT_EQ(product.SendStartup(), qon::sOk) << product.tracer->Text();
    clock.Advance(24 * 60 * 60 * 1000);
    product.SendPrepareToStop();
    product.Unload();
  }

  // What the product wrote below its own folders; the registry and the event log are the machine's.
  std::vector<fs::path> FilesOfTheProduct() {
    std::vector<fs::path> files;
    for (const auto& entry : fs::recursive_directory_iterator(product.drives.Native())) {
      const std::string name = entry.path().filename();
      const bool isTheMachines = name.starts_with("registry") || name.starts_with("events");
      if (entry.is_regular_file() && !entry.is_symlink() && !isTheMachines) {
        files.push_back(entry.path());
      }
    }
    return files;
  }

  fake::StoppedClock clock;
  TestProduct product;
};

TEST_F(HostileDisk, AFolderOrGarbageInThePlaceOfEachFileKeepsNobodyFromStarting) {
  ExpectLife("new");
  const std::vector<fs::path> files = FilesOfTheProduct();
  ASSERT_FALSE(files.empty());
  for (const fs::path& file : files) {
    fs::remove_all(file);
    std::ofstream(file) << "neither a database nor a document " << std::string(5000, '\x81');
    ExpectLife("garbage in " + file.string());
    fs::remove_all(file);
    fs::create_directories(file / "not empty");
    ExpectLife("a folder at " + file.string());
    fs::remove_all(file);
  }
}

TEST_F(HostileDisk, AFullDiskKeepsNobodyFromStarting) {
  {
    const fake::FullDisk full;
    ExpectLife("full from the first start on");
  }
  ExpectLife("with room again");
  const fake::FullDisk full;
  ExpectLife("full later");
}

TEST_F(HostileDisk, ADataFolderThatCannotBeWrittenKeepsNobodyFromStarting) {
  ExpectLife("new");
  std::vector<fs::path> folders;
  for (const fs::path& file : FilesOfTheProduct()) folders.push_back(file.parent_path());
  for (const fs::path& folder : folders) {
    fs::remove_all(folder);
    std::ofstream(folder) << "in the way";
  }
  ExpectLife("files in the place of folders");
}

}  // namespace
}  // namespace bl
