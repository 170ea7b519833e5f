// Rewrites an XML document by a style sheet, with the machine's own engine.
#pragma once

#include <string>

#include "platform/qon/tracer.h"
#include "qon/result.h"

namespace bl::ipm {

// "Not supported" when this machine's engine is one that is known to fail: the document is used as
// it is then. "Unspecified" for every other failure; there is no output file after it.
qon::result_t TransformXml(qon::ITracer* tracer, const std::u16string& document,
                           const std::u16string& styleSheet, const std::u16string& output);

}  // namespace bl::ipm
