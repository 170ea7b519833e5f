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
#include <optional>
#include <string>

#include "common/support_environment.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "wud_platform/bl/interfaces/error_reporting.h"

namespace bl {

// The fifth number stands for the hotfix.
using DumpServerVersion = std::array<std::uint16_t, 5>;
DumpServerVersion GetDumpServerVersion(const SupportEnvironment& product);

// Throws what keeps it from coming.
std::string DownloadDumpServerConfig(qon::IServiceLocator* locator, qon::ITracer* tracer);

// What the address of an upload begins with; nothing when the archive is not wanted. `draw` is any
// number from 0 to 32767. Throws "not found" when the servers of this product are not in the text.
std::optional<std::u16string> ChooseDumpServer(const std::string& config,
                                               const DumpServerVersion& version,
                                               ReportFileKind archive, std::int32_t draw);

}  // namespace bl
