#include "wud_platform/src/product_update/testing/setup_server.h"

#include <semaphore.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/testing/web.h"
#include "qon/utf.h"
#include "signature/tool/test_authority.h"
#include "wud_platform/bl/interfaces/param_resolver.h"

namespace bl::product_update {
namespace {

std::string ReadProgram() {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  std::ostringstream content;
  content << std::ifstream(folder / "toy_setup", std::ios::binary).rdbuf();
  return content.str();
}

struct NoParameters final : qon::Object<IParamResolver> {
  qon::result_t Resolve(const std::u16string&, std::u16string&) override { return qon::eNotFound; }
};

}  // namespace

SetupServer::SetupServer(fake::Host& host, fake::DriveRoot& drives)
    : m_script(drives.Native() + "/script") {
  std::u16string root;
  host.environment->Expand(u"%ProductRoot%", root);
  drives.Write(root + u"\\zt.pbv", signing::TestRootRegistry());
  drives.Write(root + u"\\oper.pbv", signing::TestIntermediateRegistry());
  host.environment->Set(u"Temp", u"C:\\Windows\\Temp");
  host.environment->Set(u"TraceRoot", u"C:\\Traces");
  host.environment->Set(u"ProductType", u"oxr");
  host.Register<IParamResolver>(qon::MakeObject<NoParameters>());
  host.Get<fake::Web>().Put(kUrl, {.body = Program()});
  ::setenv("TOY_SETUP", m_script.c_str(), 1);
  // Other tests run beside this one.
  const std::string event = "ToySetup" + std::to_string(::getpid());
  ::setenv("TOY_SETUP_EVENT", event.c_str(), 1);
  // One that was killed leaves its event behind, and its process id comes again.
  ::sem_unlink(('/' + event).c_str());
  m_go.Create(qon::FromUtf8(event));
}

SetupServer::~SetupServer() { ::unsetenv("TOY_SETUP"); }

void SetupServer::SetScript(const std::string& script) { std::ofstream(m_script) << script; }

const std::string& SetupServer::Program() const {
  static const std::string program =
      signing::SignForTests(ReadProgram(), u"oxr_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe");
  return program;
}

}  // namespace bl::product_update
