// Makes the folder of a content item from its archive.
#pragma once

#include <string>

#include "platform/qon/stream.h"
#include "platform/qon/tracer.h"
#include "qon/result.h"

namespace bl::ipm {

// Unpacks "news.zip" into the new folder "news" beside it, removes the archive, and rewrites the
// item's description by the style sheet. After a failure the folder is gone, unless it is to be
// kept for whoever looks for the reason. The caller may hold the archive open so that nobody
// exchanges it: it is let go before it is removed.
qon::result_t ExtractAndTransform(qon::ITracer* tracer, const std::u16string& archive,
                                  const std::u16string& styleSheet, bool keepOnFailure,
                                  std::u16string& folder, qon::objptr_t<qon::IStream> held = {});

// Replaces the description by what the style sheet makes of it, or leaves it as it is where the
// machine cannot do that. Throws.
void ApplyXslt(qon::ITracer* tracer, const std::u16string& styleSheet, const std::u16string& meta);

}  // namespace bl::ipm
