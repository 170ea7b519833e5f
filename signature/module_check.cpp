#include "signature/module_check.h"

#include <array>
#include <cstring>
#include <limits>

#include "qon/filesystem.h"
#include "signature/file_format.h"
#include "signature/navt_session.h"

namespace signature {
namespace {

using Registries = std::array<Buffer, 3>;

// Others may read and write the file meanwhile, as with the standard library's functions.
ModuleCheckResult ReadShared(std::u16string_view path, ModuleCheckResult shortRead, Buffer& data) {
  qon::File file;
  std::uint64_t size = 0;
  if (!qon::QON_SUCCEEDED(
          file.Open(path, qon::File::kRead | qon::File::kShareRead | qon::File::kShareWrite,
                    qon::File::kOpenExisting)) ||
      !qon::QON_SUCCEEDED(file.GetSize(size))) {
    return kFileNotOpened;
  }
  if (size > std::numeric_limits<std::uint32_t>::max()) return shortRead;
  data.resize(size);
  std::size_t read = 0;
  const bool isRead = qon::QON_SUCCEEDED(file.Read(data.data(), data.size(), read));
  return isRead && read == size ? kModuleVerified : shortRead;
}

ModuleCheckResult ReadCompanionFile(std::u16string_view path, Registries& registries) {
  Buffer file;
  const ModuleCheckResult result = ReadShared(path, kMalformedFile, file);
  if (result != kModuleVerified) return result;
  navt::CompanionHeader header;
  if (file.size() < sizeof header) return kMalformedFile;
  std::memcpy(&header, file.data(), sizeof header);
  if (std::string_view(header.magic, sizeof header.magic) != navt::kCompanionMagic) {
    return kMalformedFile;
  }
  for (std::size_t i = 0; i < registries.size(); ++i) {
    const auto [offset, size] = header.registries[i];
    if (offset >= file.size() || size >= file.size() || size > file.size() - offset) {
      return kMalformedFile;
    }
    registries[i].assign(file.begin() + offset, file.begin() + offset + size);
  }
  return kModuleVerified;
}

bool AddRegistries(navt_list list, const Registries& registries) {
  for (std::size_t i = 0; i < registries.size(); ++i) {
    const Buffer& registry = registries[i];
    if (i == 2 && registry.empty()) continue;
    if (!navt_list_add_registry_buffer(list, 0, registry.data(),
                                       static_cast<std::uint32_t>(registry.size()), nullptr,
                                       nullptr)) {
      return false;
    }
  }
  return true;
}

// `name` has its terminating zero, or is empty to check without one.
bool IsModuleVerified(const Registries& registries, const Buffer& module,
                      std::u16string_view name) {
  const NavtSession navt;
  const NavtList keys, objects;
  if (!navt.IsValid() || !keys.IsValid() || !AddRegistries(keys.Get(), registries)) return false;
  if (navt_prepare_registries(navt.Get(), keys.Get(), 0) != NAVT_OK) return false;
  const navt_entry object = navt_list_add_object_buffer(
      objects.Get(), 0, module.data(), static_cast<std::uint32_t>(module.size()), nullptr, nullptr);
  if (!name.empty() && navt_object_add_param(
                           objects.Get(), object, name.data(),
                           static_cast<std::uint32_t>(name.size() * sizeof(char16_t))) != NAVT_OK) {
    return false;
  }
  return navt_check_objects(navt.Get(), objects.Get(), 0) == NAVT_OK;
}

ModuleCheckResult CheckModule(std::u16string_view modulePath, std::u16string_view fallback) {
  const std::size_t nameStart = modulePath.find_last_of(u"\\/:") + 1;
  const std::size_t dot = modulePath.rfind(u'.');
  const bool hasExtension = dot != modulePath.npos && dot >= nameStart;

  Registries registries;
  ModuleCheckResult result = kFileNotOpened;
  if (hasExtension) {
    const std::u16string companionPath = std::u16string(modulePath.substr(0, dot)) + u".prg";
    result = ReadCompanionFile(companionPath, registries);
  }
  if (result != kModuleVerified && !fallback.empty()) {
    result = ReadCompanionFile(fallback, registries);
  }
  if (result != kModuleVerified) return result;

  const std::u16string name = MakeObjectName(modulePath.substr(nameStart));
  if (name.size() == 1) return kFileNotOpened;
  Buffer module;
  result = ReadShared(modulePath, kModuleNotRead, module);
  if (result != kModuleVerified) return result;

  if (IsModuleVerified(registries, module, name)) return kModuleVerified;
  result = ClearImageSignatureFields(module);
  if (result != kModuleVerified) return result;
  return IsModuleVerified(registries, module, {}) ? kModuleVerified : kModuleNotVerified;
}

}  // namespace

bool CheckModuleSignature(std::u16string_view modulePath, std::u16string_view fallbackCompanionPath,
                          std::uint32_t& result) {
  try {
    result = CheckModule(modulePath, fallbackCompanionPath);
  } catch (const std::bad_alloc&) {
    result = kNoMemory;
  }
  return result == kModuleVerified;
}

}  // namespace signature
