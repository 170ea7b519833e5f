// Deletes a file that was made for a moment, unless it was given away.
#pragma once

#include <string>
#include <utility>

#include "qon/filesystem.h"

namespace bl {

class TempFile {
 public:
  explicit TempFile(std::u16string path = {}) : m_path(std::move(path)) {}
  TempFile(const TempFile&) = delete;
  ~TempFile() {
    if (!m_path.empty()) qon::filesystem::DeleteFile(m_path);
  }

  std::u16string& Path() { return m_path; }
  const std::u16string& Path() const { return m_path; }
  std::u16string Release() { return std::exchange(m_path, {}); }

 private:
  std::u16string m_path;
};

}  // namespace bl
