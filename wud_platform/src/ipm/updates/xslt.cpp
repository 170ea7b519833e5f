/*
 * Applies a style sheet to an XML document and saves the result, but only after a look at the
 * installed engine. Each step depends on the one before it, and the first failure is traced and
 * ends the work. A refused engine has a result code of its own, so that callers can tell it from a
 * failed transformation.
 */
#include "wud_platform/src/ipm/updates/xslt.h"

#include "platform/windows/folders.h"
#include "platform/windows/version_info.h"
#include "platform/windows/xml_engine.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"

namespace bl::ipm {
namespace {

using qon::result_t;

constexpr std::uint32_t kBrokenVersion = 0x00080020;  // 8.32

bool GetProductVersion(qon::ITracer* tracer, const std::u16string& path, std::uint32_t& version) {
  windows::FixedFileInfo info;
  const bool found = windows::GetFileVersionInfo(path, info);
  // Set even when no version was found, so the return value has to be looked at first.
  version = info.productVersionHigh;
  return qon::TraceFailedCheck(tracer, "update_content_task\\xslt", 41, "size", found);
}

// Some programs bring an engine of their own that takes the place of the system's.
bool VerifyMsxmlEngine(qon::ITracer* tracer) {
  for (const std::uint32_t id : {windows::CSIDL_SYSTEM, windows::CSIDL_WINDOWS}) {
    const std::u16string folder = windows::SHGetFolderPath(id);
    std::uint32_t version = 0;
    // An engine that isn't found in one of these folders is no reason to refuse; only the exact
    // version is.
    if (!folder.empty() && GetProductVersion(tracer, folder + u"\\msxml3.dll", version) &&
        version == kBrokenVersion) {
      return false;
    }
  }
  const std::u16string programs = windows::SHGetFolderPath(windows::CSIDL_PROGRAM_FILES);
  // Here the version doesn't matter: the file being there is enough.
  return qon::filesystem::CheckExists(programs + u"\\AVerTV\\msxml3.dll") != qon::sOk;
}

}  // namespace

result_t TransformXml(qon::ITracer* tracer, const std::u16string& document,
                      const std::u16string& styleSheet, const std::u16string& output) {
  const auto fail = [tracer](const char* text) {
    QON_TRACE(tracer, 300) << text;
    return qon::eUnspecified;
  };
  if (!VerifyMsxmlEngine(tracer)) {
    // Only the trace is wanted here; the code that the lambda returns is dropped for a more
    // precise one.
    fail("Can't verify msxml engine");
    return qon::eNotSupported;
  }
  const auto xml = windows::LoadXmlDocument(document);
  // The sheet is loaded only if the document was, so one check covers both.
  const auto sheet = xml ? windows::LoadXmlDocument(styleSheet) : nullptr;
  if (!sheet) return fail("Can't load xml document");
  const auto result = windows::CreateXmlDocument();
  if (!result) return fail("Can't create DOMDocument");
  if (!windows::TransformXmlDocument(*xml, *sheet, *result)) return fail("Can't transform");
  if (const std::int32_t error = windows::SaveXmlDocument(*result, output)) {
    QON_TRACE(tracer, 300) << "Error while saving doc: " << error;
    return qon::eUnspecified;
  }
  return qon::sOk;
}

}  // namespace bl::ipm
