// The names of what lies in the folders of in-product content:
//
//   <data>\ipm\default               what the product came with
//   <data>\ipm\custom\<locale>       what was downloaded for a locale
//   <data>\ipm\downloads             what is on its way
//   <data>\ipm\control\transform.xsl
//
// A folder of content has an index.xml and one folder for each item, named by the item's id.
#pragma once

#include <string>
#include <string_view>

#include "wud_platform/bl/interfaces/content_records.h"

namespace bl::ipm {

class ContentFolders {
 public:
  ContentFolders() = default;
  // The second folder holds the signed storages.
  ContentFolders(std::u16string_view data, std::u16string signedStorages, ContentLocale locale);

  // That of the downloaded content.
  const ContentLocale& Locale() const { return m_locale; }

  std::u16string Default() const;
  std::u16string Custom() const;
  std::u16string Downloads() const;
  std::u16string Transformation() const;
  std::u16string FirstSignedStorage() const;
  std::u16string SecondSignedStorage() const;

  static std::u16string IndexOf(std::u16string_view folder);
  // Throws for a name that is not UTF-8.
  static std::u16string ResourceIn(std::u16string_view folder, std::string_view name);
  // The item's "meta.xml".
  static std::u16string DescriptionOf(std::u16string_view folder, std::string_view id);

 private:
  std::u16string m_root;
  std::u16string m_signedStorages;
  ContentLocale m_locale;
};

// Whether the id can be the name of a folder that lies beside the index of its content, and stand
// in a list that ";" divides. Ids come from outside: use no other.
bool IsSafeContentId(std::string_view id);

}  // namespace bl::ipm
