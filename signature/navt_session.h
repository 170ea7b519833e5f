// A context of the signature library and its list, for one check. The library wants its set-up and
// release one at a time: a process-wide lock is held around both.
#pragma once

#include <cstdlib>
#include <mutex>

#include "signature/navt.h"

namespace signature {

class NavtSession {
 public:
  NavtSession() {
    std::scoped_lock lock(Lock());
    m_context = navt_init(std::malloc, std::free, nullptr, true);
  }
  ~NavtSession() {
    std::scoped_lock lock(Lock());
    if (m_context) navt_done(m_context, true);
  }
  NavtSession(const NavtSession&) = delete;

  bool IsValid() const { return m_context != nullptr; }
  navt_context Get() const { return m_context; }

 private:
  static std::mutex& Lock() {
    static std::mutex lock;
    return lock;
  }

  navt_context m_context;
};

class NavtList {
 public:
  NavtList() { navt_list_create(&m_list); }
  ~NavtList() { Destroy(); }
  NavtList(const NavtList&) = delete;

  bool IsValid() const { return m_list != nullptr; }
  navt_list Get() const { return m_list; }
  bool Reset() {
    Destroy();
    return navt_list_create(&m_list) == NAVT_OK;
  }

 private:
  void Destroy() {
    if (m_list) navt_list_destroy(m_list);
    m_list = nullptr;
  }

  navt_list m_list = nullptr;
};

}  // namespace signature
