// While it lives, no file of this process grows beyond a size. SQLite and others see an error of
// the disk then.
#pragma once

#include <signal.h>
#include <sys/resource.h>

namespace fake {

class FullDisk {
 public:
  explicit FullDisk(rlim_t size = 1) {
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &m_before);
    const rlimit full{size, m_before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &m_before); }
  FullDisk(const FullDisk&) = delete;

 private:
  rlimit m_before;
};

}  // namespace fake
