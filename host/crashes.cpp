/*
 * Plays a crash from the dump on the disk to its arrival at a server. The dump is left in the
 * folder that the registry names, the scheduler's message makes the product look for it, and the
 * report is then collected and sent. One local HTTP server gives both the configuration and the
 * place to send to, and the end comes back through a promise in the subscribed user interface.
 */
#include "host/crashes.h"

#include <cstdio>
#include <future>

#include "platform/product/product_info.h"
#include "platform/qon/curl_client.h"
#include "platform/tessel/messages.h"
#include "platform/testing/http_server.h"
#include "platform/testing/web.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/registry.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/interfaces/error_reporting.h"

namespace {

constexpr std::uint32_t kCheckNewDumps = 0x6C39F479;  // what the scheduler sends, once online
constexpr std::uint32_t kAfterCrash = 2, kSent = 6;
constexpr const char16_t* kFolder = u"C:\\ProgramData\\Morvath Lab\\Traces";

// Only the final code matters to the demonstration, so stages and progress are just acknowledged.
// An object serves one sending, because a promise can be set only once.
class UserInterface final : public qon::Object<bl::IErrorReportingEvents> {
 public:
  qon::result_t OnSendingStage(std::uint32_t) override { return qon::sOk; }
  qon::result_t OnSendingProgress(std::uint32_t) override { return qon::sOk; }
  qon::result_t OnSendingFinished(std::uint32_t code) override {
    end.set_value(code);
    return qon::sOk;
  }
  qon::result_t OnNewReport(const std::u16string& process, const std::u16string& module, bool,
                            qon::datetime_t) override {
    std::printf("  The user is asked about the crash of %s in %s.\n", qon::ToUtf8(process).c_str(),
                qon::ToUtf8(module).c_str());
    return qon::sOk;
  }
  std::promise<std::uint32_t> end;
};

// As the installer does, for all programs that write or read dumps.
void NameFolder() {
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE,
             product::ProductVersionRecord().registryRoot + u"\\environment");
  key.SetValue(u"TraceRoot", windows::RegistryValue::Text(kFolder));
  key.SetValue(u"ProductVersion", windows::RegistryValue::Text(u"16.0.1.596"));
  qon::filesystem::CreateDirectories(kFolder);
  qon::filesystem::CreateDirectories(windows::GetTempPath());
}

void LeaveDump() {
  const std::u16string dump =
      qon::filesystem::Join(kFolder, u"QIV.16.0.1.596_03.07_09.05_1234.SVC.dmp");
  windows::WriteFileAtomically(dump, std::string(100'000, 'x'));
  // Comes after the dump that it belongs to, and holds the process and the module on two lines.
  windows::WriteFileAtomically(dump + u".stat", "oxr.exe\r\nengine.dll");
}

std::string Answer(const fake::HttpServer::Request& request) {
  // A GET asks for the configuration; any other method is taken for the upload of the report. The
  // + 1 leaves out the slash at the start of the target.
  if (request.method != "GET") {
    std::printf("  He agrees, and %zu bytes reach the makers as\n    %s\n", request.body.size(),
                request.target.c_str() + 1);
    return fake::HttpServer::Answer(200, "");
  }
  // The address is built from the request's own host header, so the report comes back to this
  // server whatever port it has been given.
  return fake::HttpServer::Answer(
      200,
      "<Servers><Product name='QIV' version='0-65535'><Report type='product'><Server "
      "chance='1' url='http://" +
          request.headers.at("host") + "/'/></Report></Product></Servers>");
}

}  // namespace

qon::result_t ShowCrash(fake::Host& host, fake::Tessel& tessel) {
  const auto reporting = qon::TryGetInterface<bl::IErrorReporting>(host.Locator());
  const auto events = qon::TryGetInterface<bl::IErrorReportingEventsSubscription>(host.Locator());
  if (!reporting || !events) return qon::eNotFound;
  fake::HttpServer server(&Answer);
  host.environment->Set(u"DumpServerConfigUrl",
                        qon::FromUtf8("http://127.0.0.1:" + std::to_string(server.Port()) + "/"));
  // The report has to travel over a real connection to the local server, so a real client takes
  // the place of fake::Web until the end of the function.
  host.Register<qon::IHttpClientFactory>(qon::CreateHttpClientFactory(host.Locator()));
  const auto userInterface = qon::MakeObject<UserInterface>();
  events->Subscribe(userInterface.Get());
  reporting->SetSendSystemInfo(false);

  NameFolder();
  LeaveDump();
  tessel.Send(tessel::kScheduleClass, kCheckNewDumps);
  // Nothing is sent unless the collection has succeeded.
  const bool isSending = reporting->CollectReportFiles(kAfterCrash) == qon::sOk &&
                         reporting->SendReports(kAfterCrash, "") == qon::sOk;
  // Waits only if the sending has begun, since otherwise the promise might never be set and the
  // wait never end. The 0 used instead differs from kSent and so leads to eUnexpected.
  const std::uint32_t end = isSending ? userInterface->end.get_future().get() : 0;
  events->Unsubscribe(userInterface.Get());
  host.Register<qon::IHttpClientFactory>(qon::objptr_t<fake::Web>(&host.Get<fake::Web>()));
  return end == kSent ? qon::sOk : qon::eUnexpected;
}
