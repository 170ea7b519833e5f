/*
 * Checks the comparison on small files in a fake drive, once for known locales only and once for
 * all, then the failure for a missing file and the traced digest.
 */
#include "wud_platform/src/product_update/agreement_comparer.h"

#include <gmock/gmock.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "qon/exception.h"

namespace bl::product_update {
namespace {

std::vector<std::u16string> Paths(const std::vector<AgreementInfo>& agreements) {
  std::vector<std::u16string> paths;
  for (const auto& agreement : agreements) paths.push_back(agreement.path);
  return paths;
}

TEST(AgreementComparer, FindsNewTextsInKnownLanguages) {
  fake::DriveRoot drives;
  fake::Host host;
  // The first entry is spelled out as a pair because the type of the list cannot be deduced from
  // bare braces.
  for (const auto& [name, text] : {std::pair(u"C:\\old", "old"),
                                   {u"C:\\moved", "old"},
                                   {u"C:\\new", "new"},
                                   {u"C:\\twin", "new"},
                                   {u"C:\\other", "other"}}) {
    drives.Write(name, text);
  }
  // Against the known "old", the moved file is no news, the new one is, its twin repeats it, and
  // the French one counts only when all locales are compared.
  const std::vector<AgreementInfo> agreements{{u"en-us", u"C:\\moved"},
                                              {u"EN-US", u"C:\\new"},
                                              {u"en-US", u"C:\\twin"},
                                              {u"fr", u"C:\\other"}};
  for (const bool all : {false, true}) {
    AgreementComparer comparer(host.tracer, all);
    comparer.AddKnownAgreements({{u"en-US", u"C:\\old"}});
    const auto changed = Paths(comparer.GetChangedAgreements(agreements));
    if (all) {
      EXPECT_THAT(changed, testing::ElementsAre(u"C:\\new", u"C:\\other"));
    } else {
      EXPECT_THAT(changed, testing::ElementsAre(u"C:\\new"));
    }
  }
  // All locales are compared here, since otherwise "en" would be unknown, the file would never be
  // opened and nothing would be thrown.
  AgreementComparer comparer(host.tracer, true);
  EXPECT_THROW(comparer.GetChangedAgreements({{u"en", u"C:\\none"}}),
               qon::CheckResultFailedException);
  EXPECT_THAT(
      host.tracer->Text(),
      testing::HasSubstr("MD5 of C:\\old is 149603e6c03516362a8da23f624db945, file size: 3"));
}

}  // namespace
}  // namespace bl::product_update
