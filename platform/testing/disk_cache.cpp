/*
 * Defines fsync and fdatasync so that, while a DiskCache exists, a flush copies the file's content
 * into a map instead of reaching the disk. The constructor records what is there at the start, and
 * OnFlush replaces the entry of one file. CutPower mixes that record with the present content, and
 * IsOnDisk compares the two. One pointer leads the flushes to the cache, so two caches must not
 * live at once.
 */
#include "disk_cache.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace fake {
namespace {

namespace fs = std::filesystem;

std::atomic<DiskCache*> s_cache{nullptr};

std::string ReadFile(const fs::path& path) {
  std::ostringstream content;
  content << std::ifstream(path, std::ios::binary).rdbuf();
  return std::move(content).str();
}

FileIdentity GetIdentity(const fs::path& path) {
  struct statx status = {};
  // Without AT_SYMLINK_NOFOLLOW the call goes through the link, so a path below /proc/self/fd
  // gives the identity of the open file.
  statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &status);
  return {status.stx_ino, status.stx_btime.tv_sec * 1'000'000'000 + status.stx_btime.tv_nsec};
}

int Flush(int descriptor, long call) {
  DiskCache* const cache = s_cache;
  // The system call is made directly, since fsync itself would lead back here without end.
  if (!cache) return static_cast<int>(syscall(call, descriptor));
  cache->OnFlush(descriptor);
  return 0;
}

}  // namespace

DiskCache::DiskCache(std::string folder, std::function<void()> beforeFlush)
    : m_folder(std::move(folder)), m_beforeFlush(std::move(beforeFlush)) {
  for (const auto& file : fs::recursive_directory_iterator(m_folder)) {
    if (file.is_symlink() || !file.is_regular_file()) continue;
    m_flushed[GetIdentity(file.path())] = ReadFile(file.path());
  }
  s_cache = this;
}

DiskCache::~DiskCache() { s_cache = nullptr; }

void DiskCache::OnFlush(int descriptor) {
  // Opening this path gives a file position of its own, so reading does not move the caller's, and
  // it works where the descriptor is for writing alone.
  const fs::path file = "/proc/self/fd/" + std::to_string(descriptor);
  if (fs::is_directory(file)) return;
  // Runs before the lock is taken, so the callback may ask IsOnDisk, which takes the same lock.
  if (m_beforeFlush) m_beforeFlush();
  std::string content = ReadFile(file);
  std::scoped_lock lock(m_lock);
  m_flushed[GetIdentity(file)] = std::move(content);
}

bool DiskCache::IsOnDisk(const std::string& file) const {
  // Held open so that content and identity belong to one file even if the name passes to another
  // meanwhile.
  const int descriptor = open(file.c_str(), O_RDONLY | O_CLOEXEC);
  const fs::path held = "/proc/self/fd/" + std::to_string(descriptor);
  const std::string content = ReadFile(held);
  std::scoped_lock lock(m_lock);
  const auto found = m_flushed.find(GetIdentity(held));
  close(descriptor);
  return found != m_flushed.end() && found->second == content;
}

void DiskCache::CutPower(std::mt19937& random, const std::string& left) {
  constexpr std::size_t kPage = 4096;
  fs::remove_all(left);
  fs::create_directories(left);
  for (const auto& file : fs::directory_iterator(m_folder)) {
    const std::string written = ReadFile(file.path());
    std::string content = m_flushed[GetIdentity(file.path())];
    // With 5000 bytes flushed and 9000 written, an odd number makes the file 9000 long, zeros from
    // 5000 on, and pages start at 0, 4096 and 8192, the last with 808 bytes. Otherwise it stays
    // 5000 long and its second page has 904. A file that was never flushed starts out empty.
    if (random() % 2) content.resize(written.size());
    for (std::size_t page = 0; page < std::min(content.size(), written.size()); page += kPage) {
      const std::size_t end = std::min({page + kPage, content.size(), written.size()});
      if (random() % 2) content.replace(page, end - page, written, page, end - page);
    }
    std::ofstream(fs::path(left) / file.path().filename(), std::ios::binary) << content;
  }
}

}  // namespace fake

// SQLite's calls come here, too.
extern "C" int fsync(int descriptor) { return fake::Flush(descriptor, SYS_fsync); }
extern "C" int fdatasync(int descriptor) { return fake::Flush(descriptor, SYS_fdatasync); }
