// What a power cut costs: whatever nobody has waited for may still be in memory alone, each page
// of a file for itself, and how long the file has become.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <string>

namespace fake {

// With the time of its birth: a new file may get the number of one that is gone.
using FileIdentity = std::pair<std::uint64_t, std::int64_t>;

// While it lives, no flush of this process goes to the disk. It is noted here.
class DiskCache {
 public:
  // What is in the folder by now is on the disk. Right before a flush the most is at stake.
  explicit DiskCache(std::string folder, std::function<void()> beforeFlush = {});
  ~DiskCache();
  DiskCache(const DiskCache&) = delete;

  // Fills another folder with the files that are left if the power fails now.
  void CutPower(std::mt19937& random, const std::string& left);
  // Whether all of a file would outlive that.
  bool IsOnDisk(const std::string& file) const;

  void OnFlush(int descriptor);

 private:
  const std::string m_folder;
  const std::function<void()> m_beforeFlush;
  mutable std::mutex m_lock;                      // guards the next one
  std::map<FileIdentity, std::string> m_flushed;  // content, whatever the file is called
};

}  // namespace fake
