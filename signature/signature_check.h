// Checks data files and storages against two files of signed keys, "zt.pbv" (root keys) and
// "oper.pbv" (intermediate keys). The reason of each answer is in the trace.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/qon/stream.h"
#include "platform/qon/tracer.h"
#include "qon/result.h"

namespace signature {

using Buffer = std::vector<std::uint8_t>;

// Undecided: the data or the keys could not be read, or nobody wanted the answer any more. Such
// data is not to be trusted, but may be as good as ever.
enum class Verdict { kValid, kForged, kUndecided };

// The name that is signed along with a file: the last part of its path in lower case, with the
// terminating zero.
std::u16string MakeObjectName(std::u16string_view path);

qon::result_t ReadFile(qon::ITracer* tracer, std::u16string_view path, Buffer& data);

// Reads the storage in portions, and asks between them whether it is to go on.
Verdict CheckStorage(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                     std::u16string_view intermediateKeysFilePath, std::u16string_view storageName,
                     qon::IStream* storage, const std::function<bool()>& isWanted = {});

// These tell only whether the data may be trusted.
bool CheckBufferSignature(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                          std::u16string_view intermediateKeysFilePath,
                          std::u16string_view storageName, const Buffer& storage);
bool CheckFileSignature(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                        std::u16string_view intermediateKeysFilePath,
                        std::u16string_view targetFilePath);
bool CheckStorageSignature(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                           std::u16string_view intermediateKeysFilePath,
                           std::u16string_view storageName, qon::IStream* storage);

}  // namespace signature
