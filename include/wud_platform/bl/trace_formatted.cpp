#include "wud_platform/bl/trace_formatted.h"

#include <cstdarg>

#include "wud_platform/bl/tessel_imports.h"

namespace bl::detail {

// Threads that look for the function at the same time find the same one.
qon::result_t WriteFormattedTrace(tessel::Object* object, std::uint32_t level, const char* format,
                                  ...) {
  tessel::IRoot* root = g_root;
  if (!root) return qon::eUnexpected;
  tessel::TraceFunction trace = g_tesselImports.Trace;
  if (!trace) {
    trace = reinterpret_cast<tessel::TraceFunction>(root->FindFunction(1, 0x5EC5256C));
    g_tesselImports.Trace = trace;
  }
  if (!trace) return qon::eUnexpected;
  va_list arguments;
  va_start(arguments, format);
  const qon::result_t result = trace(object, level, format, arguments);
  va_end(arguments);
  return result;
}

}  // namespace bl::detail
