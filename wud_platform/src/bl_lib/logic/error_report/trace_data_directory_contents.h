// Writes into the trace whether the files that the product cannot do without are there: whoever
// gets the trace of a machine does not see the machine.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

class TraceDataDirectoryContents final : public Logic<> {
 public:
  explicit TraceDataDirectoryContents(LogicEnvironment& environment);

 private:
  result_t OnObjectInitDone();
  void OnStartupDelayed();

  void CheckBasesFolder();
  void CheckDataFolderFiles();
  void TraceFolderContents(const std::u16string& folder);
  bool IsDirectoryListingEnabled() const;
};

}  // namespace bl
