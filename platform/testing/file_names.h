// What lies in a folder.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/windows/file.h"

namespace fake {

// The names of the files and folders that fit "C:\\Folder\\*.txt" or the like.
inline std::vector<std::u16string> FileNames(std::u16string_view pattern) {
  std::vector<std::u16string> names;
  windows::FileSearch search;
  windows::EntryData file;
  for (bool found = search.FindFirst(pattern, file); found; found = search.FindNext(file)) {
    if (file.name != u"." && file.name != u"..") names.push_back(file.name);
  }
  return names;
}

}  // namespace fake
