// Content on the disk, as the server's packages leave it:
//
//   fake::DriveRoot drives;
//   TestEnvironment host;
//   ContentFiles files(host, host.Environment());
//   files.Write(u"C:\\ipm\\default\\a\\meta.xml", {qon::anyptr_t(VerCheck())});
//   files.WriteIndex(u"C:\\ipm\\default", {"a", "b"});
//
// The host reads it with the product's own service, and finds what is meant for any product.
#pragma once

#include <string>
#include <vector>

#include "platform/testing/host.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl::ipm {

class ContentFiles {
 public:
  ContentFiles(fake::Host& host, LogicEnvironment& environment);

  // Makes the folders, too.
  void Write(const std::u16string& path, std::vector<qon::anyptr_t> items) const;
  void WriteIndex(const std::u16string& folder, const std::vector<std::string>& ids) const;

 private:
  void WriteRecord(const std::u16string& path, qon::RecordRef record) const;

  fake::Host& m_host;
};

}  // namespace bl::ipm
