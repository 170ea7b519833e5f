// What the application control finds out about executable files, and keeps.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/product/application_info.h"
#include "platform/qon/file_factory.h"
#include "qon/object.h"

namespace product {

using qon::result_t;

// kSigned is 4, the same bit as kImageSigned in process_monitor.h (1u << 2 = 4).
struct SignatureInfo {
  static constexpr std::uint32_t kSigned = 4;
  std::uint32_t flags = 0;
};

// Answers IIoCreator and IModuleInfo2, too.
struct IModuleInfo : qon::IObject {
  // The default bodies leave their output parameters untouched and answer eNotImplemented. An
  // implementation overrides just what it supports, and callers have to look at the result before
  // they use the output.
  virtual result_t GetName(std::u16string& name) { return qon::eNotImplemented; }
  virtual result_t GetSize(std::uint64_t& size) { return qon::eNotImplemented; }
  // The number counts virtual methods, with the first one declared here as 3: GetName is 3,
  // GetSize 4, these two 5 and 6, GetSignature 7. Removing or moving one would shift the methods
  // after it.
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  virtual result_t Reserved6() { return qon::eNotImplemented; }
  virtual result_t GetSignature(SignatureInfo& signature) { return qon::eNotImplemented; }
};
struct IIoCreator : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x29D8BE66;
  // No path is passed, because the object that answers this interface already stands for one file.
  virtual result_t CreateIo(std::uint32_t access, std::uint32_t share,
                            qon::IFileFactory::Disposition disposition, std::uint32_t attributes,
                            qon::IStream** io) {
    return qon::eNotImplemented;
  }
};
struct IModuleInfo2 : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x8BF0C768;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  virtual result_t Reserved6() { return qon::eNotImplemented; }
  virtual result_t Reserved7() { return qon::eNotImplemented; }
  virtual result_t Reserved8() { return qon::eNotImplemented; }
  virtual result_t Reserved9() { return qon::eNotImplemented; }
  // Fills the same VersionTexts that IImage::GetVersionTexts does. Seven reserved methods, 3 to 9,
  // keep this one at 10.
  virtual result_t GetVersion2(void* reserved, VersionTexts& version) {
    return qon::eNotImplemented;
  }
};

struct IModuleInfoProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x06B550A8;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  // IModuleInfo has no iid of its own, so it is handed out by methods such as this one and
  // IImage::GetModuleInfo.
  virtual result_t GetModuleInfoByPath(const std::u16string& path, IModuleInfo** info) {
    return qon::eNotImplemented;
  }
};

// Which files are worth knowing before they are used.
struct IWarmupFilePatterns : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x32ED4166;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t GetPatterns(std::vector<std::u16string>& patterns) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
