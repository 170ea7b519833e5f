// The product's installer, which stands in a library of its own ("oxrinst.dll") beside the product.
#pragma once

#include <cstdint>

#include "qon/result.h"

namespace product {

// Where the installer writes its traces.
struct IInstallerTrace {
  virtual bool IsEnabled() = 0;
  // Severities: 0 detail, 1 note, 2 warning, 3 error. The format is that of a wide printf.
  virtual qon::result_t Trace(std::uint32_t severity, const char16_t* format, ...) = 0;

 protected:
  ~IInstallerTrace() = default;
};

struct IInstallerTexts {
  virtual void Release() = 0;
  virtual std::uint32_t GetCount() = 0;
  virtual const char16_t* GetItem(std::uint32_t index) = 0;

 protected:
  ~IInstallerTexts() = default;
};

struct IOXRInstaller {
  virtual bool Initialize(IInstallerTrace* trace, const char* sessionName) = 0;
  virtual void Release() = 0;
  virtual bool OnProductMigration() = 0;
  virtual bool QueryTextList(std::uint32_t mode, IInstallerTexts** texts) = 0;
  virtual bool QueryTextList2(std::uint32_t mode, IInstallerTexts** texts) = 0;

 protected:
  ~IOXRInstaller() = default;
};

// What the library exports as "GetOXRInstaller"; the pointer stays null on failure.
using GetOXRInstaller = void(IOXRInstaller** installer);

}  // namespace product
