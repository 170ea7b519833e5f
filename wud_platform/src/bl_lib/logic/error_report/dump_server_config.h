// The servers that receive crash reports, as the maker publishes them for each version of the
// product:
//
//   <DumpServer>
//     <Product name="QIV" version="21.0-21.3.10">
//       <Report type="product">
//         <Server chance="3" url="https://dumps.example/upload/"/>
//         <Server chance="1"/>
//
// Here three of four reports of crashes are uploaded, and the fourth is not wanted.
#pragma once

#include <array>
#include <mutex>
#include <optional>
#include <string>

#include "common/support_environment.h"
#include "platform/qon/http_client.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "wud_platform/bl/interfaces/error_reporting.h"

namespace bl {

// The fifth number stands for the hotfix.
using DumpServerVersion = std::array<std::uint16_t, 5>;
DumpServerVersion GetDumpServerVersion(const SupportEnvironment& product);

class DumpServerConfigDownload {
 public:
  // What it is given must live as long.
  DumpServerConfigDownload(qon::IServiceLocator* locator, qon::ITracer* tracer)
      : m_locator(locator), m_tracer(tracer) {}

  // The text of the configuration. Throws what keeps it from coming.
  std::string Run();
  // For good, from any thread: a proxy may want a password, and the user may take his time.
  void Cancel();

 private:
  void Download(const std::u16string& url, qon::IStream* target);
  void SetRequest(const qon::objptr_t<qon::IHttpRequest>& request);

  qon::IServiceLocator* const m_locator;
  qon::ITracer* const m_tracer;
  std::mutex m_lock;  // guards the members below
  qon::objptr_t<qon::IHttpRequest> m_request;
  bool m_isCancelled = false;
};

// What the address of an upload begins with; nothing when the archive is not wanted. `draw` is any
// number from 0 to 32767. Throws "not found" when the servers of this product are not in the text.
std::optional<std::u16string> ChooseDumpServer(const std::string& config,
                                               const DumpServerVersion& version,
                                               ReportFileKind archive, std::int32_t draw);

}  // namespace bl
