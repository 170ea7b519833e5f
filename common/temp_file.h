// Deletes a file that was made for a moment, unless it was given away.
#pragma once

#include <string>
#include <utility>

#include "qon/exception.h"
#include "qon/filesystem.h"

namespace bl {

class TempFile {
 public:
  TempFile() = default;
  explicit TempFile(std::u16string path) : m_path(std::move(path)) {}
  TempFile(TempFile&& other) noexcept : m_path(other.Release()) {}
  TempFile& operator=(TempFile&& other) noexcept {
    m_path.swap(other.m_path);
    return *this;
  }
  ~TempFile() {
    if (m_path.empty()) return;
    qon::Guard(nullptr, [this] { return qon::filesystem::DeleteFile(m_path); });
  }

  std::u16string& Path() { return m_path; }
  const std::u16string& Path() const { return m_path; }
  std::u16string Release() { return std::exchange(m_path, {}); }

 private:
  std::u16string m_path;
};

}  // namespace bl
