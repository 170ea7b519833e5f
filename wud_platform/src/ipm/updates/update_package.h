// A content item that changes another one: some of its files take the place of the other's.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"

namespace bl::ipm {

struct ContentReplacement {
  static constexpr qon::SerialId serid = 0x2B5260F5;
  std::u16string sourceFileUri;       // below the folder of the package
  std::u16string destinationFileUri;  // below that of the other item
  QON_FIELDS(ContentReplacement, sourceFileUri, destinationFileUri)
};

// Stands in the package's "meta.xml".
struct UpdateContent {
  static constexpr qon::SerialId serid = 0xD8E1440D;
  std::string destinationContentId;
  std::u16string replaceContentMetaFileUri;  // becomes the other item's "meta.xml"
  std::vector<ContentReplacement> replacements;
  QON_FIELDS(UpdateContent, destinationContentId, replaceContentMetaFileUri, replacements)
};

}  // namespace bl::ipm
