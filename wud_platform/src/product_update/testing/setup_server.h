// What the setup side of an update needs in a test: a server with a signed setup program
// (toy_setup), the product's keys, and the script by which the program acts.
#pragma once

#include <string>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/windows/named_event.h"

namespace bl::product_update {

class SetupServer {
 public:
  static constexpr const char16_t* kUrl = u"http://setup.example/oxr.exe";

  explicit SetupServer(fake::Host& host, fake::DriveRoot& drives);
  ~SetupServer();

  void SetScript(const std::string& script);
  // Lets an installation that holds end.
  void EndInstallation() { m_go.Set(); }

  // The program as the server has it.
  const std::string& Program() const;
  // That of another version, as "15.0.0.1"; of none if that is empty.
  static std::string MakeProgram(const std::u16string& version);

 private:
  const std::string m_script;
  windows::NamedEvent m_go;
};

}  // namespace bl::product_update
