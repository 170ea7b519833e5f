// Applies update packages to the content items that they change. An item has its old files or the
// new ones, never some of each: a copy is changed, which then takes the item's place.
#pragma once

#include <string>

#include "platform/qon/tracer.h"
#include "wud_platform/src/ipm/content_folders.h"
#include "wud_platform/src/ipm/updates/update_package.h"

namespace bl::ipm {

class PackageInstaller {
 public:
  PackageInstaller(qon::ITracer* tracer, const ContentFolders& folders)
      : m_tracer(tracer), m_folders(folders) {}

  // "False" while there is no such item to change. Paths of the package that lead out of its folder
  // or the item's make it fail before anything is read.
  qon::result_t PerformContentReplacement(const UpdateContent* package, const std::string& id);

 private:
  qon::result_t ChangeCopy(const UpdateContent& package, const std::u16string& source,
                           const std::u16string& copy);
  qon::result_t PerformMetaFileReplacement(const std::u16string& source,
                                           const std::u16string& destination,
                                           const std::u16string& metaFile);
  qon::result_t CopyFromUpdatesToResource(const std::u16string& sourceFolder,
                                          const std::u16string& destinationFolder,
                                          const std::u16string& source,
                                          const std::u16string& destination);

  qon::ITracer* const m_tracer;
  const ContentFolders& m_folders;
};

}  // namespace bl::ipm
