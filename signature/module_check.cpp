#include "signature/module_check.h"

#include <functional>

#include "qon/filesystem.h"
#include "signature/file_format.h"
#include "signature/navt_session.h"

namespace signature {
namespace {

// Takes the place of a companion file that cannot be used.
using Fallback = std::function<ModuleCheckResult(Registries&)>;

// Nothing that the maker signs comes near these; they keep other people's files from using up the
// memory and the time.
constexpr std::uint64_t kMaximumRegistry = 16 << 20, kMaximumModule = 256 << 20;

// Others may read and write the file meanwhile, as with the standard library's functions.
bool OpenShared(std::u16string_view path, qon::File& file, std::uint64_t& size) {
  return qon::QON_SUCCEEDED(
             file.Open(path, qon::File::kRead | qon::File::kShareRead | qon::File::kShareWrite,
                       qon::File::kOpenExisting)) &&
         qon::QON_SUCCEEDED(file.GetSize(size));
}

bool ReadAt(qon::File& file, std::uint64_t position, void* data, std::size_t size) {
  std::size_t read = 0;
  return qon::QON_SUCCEEDED(file.SetPosition(position)) &&
         qon::QON_SUCCEEDED(file.Read(data, size, read)) && read == size;
}

ModuleCheckResult ReadModule(std::u16string_view path, Buffer& module) {
  qon::File file;
  std::uint64_t size = 0;
  if (!OpenShared(path, file, size)) return kFileNotOpened;
  if (size > kMaximumModule) return kModuleNotRead;
  module.resize(size);
  return ReadAt(file, 0, module.data(), size) ? kModuleVerified : kModuleNotRead;
}

bool AcceptRegistries(const NavtSession& navt, const Registries& registries) {
  const NavtList list;
  for (std::size_t i = 0; i < registries.size(); ++i) {
    const Buffer& registry = registries[i];
    if (i == 2 && registry.empty()) continue;
    if (!navt_list_add_registry_buffer(list.Get(), 0, registry.data(),
                                       static_cast<std::uint32_t>(registry.size()), nullptr,
                                       nullptr)) {
      return false;
    }
  }
  return navt_prepare_registries(navt.Get(), list.Get(), 0) == NAVT_OK;
}

// `name` has its terminating zero, or is empty to check without one.
bool IsVerified(const NavtSession& navt, const Buffer& module, std::u16string_view name) {
  const NavtList list;
  const navt_entry object = navt_list_add_object_buffer(
      list.Get(), 0, module.data(), static_cast<std::uint32_t>(module.size()), nullptr, nullptr);
  if (!name.empty() && navt_object_add_param(
                           list.Get(), object, name.data(),
                           static_cast<std::uint32_t>(name.size() * sizeof(char16_t))) != NAVT_OK) {
    return false;
  }
  return navt_check_objects(navt.Get(), list.Get(), 0) == NAVT_OK;
}

ModuleCheckResult CheckModule(std::u16string_view modulePath, const Fallback& fallback) {
  const std::size_t nameStart = modulePath.find_last_of(u"\\/:") + 1;
  const std::size_t dot = modulePath.rfind(u'.');
  const bool hasExtension = dot != modulePath.npos && dot >= nameStart;

  Registries registries;
  ModuleCheckResult result = kFileNotOpened;
  if (hasExtension) {
    const std::u16string companionPath = std::u16string(modulePath.substr(0, dot)) + u".prg";
    result = ReadCompanionFile(companionPath, registries);
  }
  if (result != kModuleVerified && fallback) result = fallback(registries);
  if (result != kModuleVerified) return result;

  const std::u16string name = MakeObjectName(modulePath.substr(nameStart));
  if (name.size() == 1) return kFileNotOpened;
  Buffer module;
  result = ReadModule(modulePath, module);
  if (result != kModuleVerified) return result;

  const NavtSession navt;
  const bool hasKeys = navt.IsValid() && AcceptRegistries(navt, registries);
  if (hasKeys && IsVerified(navt, module, name)) return kModuleVerified;
  std::size_t end = 0;
  result = ClearImageSignatureFields(module, &end);
  if (result != kModuleVerified) return result;
  if (!hasKeys) return kModuleNotVerified;
  if (IsVerified(navt, module, {})) return kModuleVerified;
  // A module may have been listed before the platform signed it.
  if (end == 0 || end == module.size()) return kModuleNotVerified;
  module.resize(end);
  return IsVerified(navt, module, {}) ? kModuleVerified : kModuleNotVerified;
}

bool CheckModule(std::u16string_view modulePath, const Fallback& fallback, std::uint32_t& result) {
  try {
    result = CheckModule(modulePath, fallback);
  } catch (const std::bad_alloc&) {
    result = kNoMemory;
  }
  return result == kModuleVerified;
}

}  // namespace

ModuleCheckResult ReadCompanionFile(std::u16string_view path, Registries& registries) {
  qon::File file;
  std::uint64_t fileSize = 0;
  if (!OpenShared(path, file, fileSize)) return kFileNotOpened;
  navt::CompanionHeader header;
  if (!ReadAt(file, 0, &header, sizeof header) ||
      std::string_view(header.magic, sizeof header.magic) != navt::kCompanionMagic) {
    return kMalformedFile;
  }
  for (std::size_t i = 0; i < registries.size(); ++i) {
    const auto [offset, size] = header.registries[i];
    if (offset >= fileSize || size >= fileSize || size > kMaximumRegistry) return kMalformedFile;
    registries[i].resize(size);
    if (!ReadAt(file, offset, registries[i].data(), size)) return kMalformedFile;
  }
  return kModuleVerified;
}

bool CheckModuleSignature(std::u16string_view modulePath, std::u16string_view fallbackCompanionPath,
                          std::uint32_t& result) {
  const auto readFile = [&](Registries& registries) {
    return ReadCompanionFile(fallbackCompanionPath, registries);
  };
  return CheckModule(modulePath, fallbackCompanionPath.empty() ? Fallback() : readFile, result);
}

bool CheckModuleSignature(std::u16string_view modulePath, const Registries& fallback,
                          std::uint32_t& result) {
  const auto copy = [&](Registries& registries) {
    registries = fallback;
    return kModuleVerified;
  };
  return CheckModule(modulePath, fallback[0].empty() ? Fallback() : copy, result);
}

}  // namespace signature
