// What statistics tell of the content of a detected object. Results are codes of the older
// framework.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/tessel/io.h"

namespace bl {

struct CloseObject {
  void operator()(tessel::Object* object) const {
    object->Close();
    delete object;
  }
};
using OpenedObject = std::unique_ptr<tessel::IoObject, CloseObject>;

qon::result_t OpenFileObject(std::u16string_view path, OpenedObject& io);

struct ContentDigests {
  std::array<std::uint8_t, 16> md5{};
  std::array<std::uint8_t, 32> sha256{};
  std::uint64_t claimedSize = 0;  // by the object
  std::uint64_t readSize = 0;
};
// Reads the object once. After a failure the digests are as they were.
qon::result_t ComputeDigests(tessel::IoObject* io, ContentDigests& digests);

// Whether Windows could run it.
qon::result_t IsExecutableImage(tessel::IoObject* io, bool& isImage);

}  // namespace bl
