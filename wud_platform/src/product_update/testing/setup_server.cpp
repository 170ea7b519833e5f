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
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {
namespace {

std::string ReadProgram() {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  std::ostringstream content;
  content << std::ifstream(folder / "toy_setup", std::ios::binary).rdbuf();
  return content.str();
}

// What the resources of a program tell of its version.
std::string MakeVersionInfo(const std::u16string& version) {
  if (version.empty()) return {};
  const std::u16string key = u"VS_VERSION_INFO";
  const std::uint64_t packed = PackVersion(version);
  const auto high = static_cast<std::uint32_t>(packed >> 32),
             low = static_cast<std::uint32_t>(packed);
  const std::uint32_t block[] = {0xFEEF04BD, 0x10000, high, low, high, low};
  return std::string(reinterpret_cast<const char*>(key.data()), key.size() * 2) +
         std::string(2, '\0') + std::string(reinterpret_cast<const char*>(block), sizeof block);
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
  static const std::string program = MakeProgram(u"17.0.0.1");
  return program;
}

std::string SetupServer::MakeProgram(const std::u16string& version) {
  return signing::SignForTests(ReadProgram() + MakeVersionInfo(version),
                               u"oxr_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe");
}

}  // namespace bl::product_update
