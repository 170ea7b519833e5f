// Unpacks archives that come from outside. No name leads out of the folder, no file is replaced, no
// link is made, and what an archive unpacks to has a limit.
#pragma once

#include <cstdint>
#include <string>

#include "platform/qon/tracer.h"
#include "qon/result.h"

namespace bl::ipm {

inline constexpr std::uint64_t kMaximumUnpackedSize = 256 << 20;
inline constexpr std::uint32_t kMaximumItems = 10'000;

// The folder must be there. It gets everything or, after a failure, nothing.
qon::result_t ExtractAll(qon::ITracer* tracer, const std::u16string& archive,
                         const std::u16string& destination);

}  // namespace bl::ipm
