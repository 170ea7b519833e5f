// While it lives, this process can open no file.
#pragma once

#include <sys/resource.h>

namespace fake {

class NoFreeHandle {
 public:
  NoFreeHandle() {
    getrlimit(RLIMIT_NOFILE, &m_before);
    const rlimit none{0, m_before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
  }
  ~NoFreeHandle() { setrlimit(RLIMIT_NOFILE, &m_before); }
  NoFreeHandle(const NoFreeHandle&) = delete;

 private:
  rlimit m_before;
};

}  // namespace fake
