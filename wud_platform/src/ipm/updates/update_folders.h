// The folders that an update of the content works in.
#pragma once

#include <string>

#include "platform/qon/tracer.h"
#include "qon/result.h"

namespace bl::ipm {

// Empty, whatever the last update has left there.
qon::result_t PrepareDownloadDirectory(qon::ITracer* tracer, const std::u16string& path);

// With every folder above it. "Unexpected" when a file has the name of one of them.
qon::result_t EnsureLocalizedContentDirectoryExists(qon::ITracer* tracer,
                                                    const std::u16string& path);

// A copy of a folder for work on it. A folder that holds links is refused: they lead to others.
qon::result_t CopyFolder(const std::u16string& from, const std::u16string& to);

}  // namespace bl::ipm
