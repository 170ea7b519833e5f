// What the support tools need to know about the product: where trace files go, what they are
// called, and whether they are to be encrypted. All of it stands in the registry below the
// product's root.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace bl {

class SupportEnvironment {
 public:
  struct ProductVersion {
    std::array<int, 4> numbers{};
    std::u16string hotfix;  // a letter, or nothing
  };

  // The root lies below HKEY_LOCAL_MACHINE. `plainByDefault` decides about encryption when the
  // registry doesn't.
  SupportEnvironment(std::u16string root, bool plainByDefault)
      : m_root(std::move(root)), m_plainByDefault(plainByDefault) {}

  const std::u16string& Root() const { return m_root; }
  std::u16string EnvironmentKey() const { return m_root + u"\\environment"; }

  bool IsSupportInfoEncrypted() const;
  // The first folder that can be written to, of those that the registry names and some that every
  // machine has; empty when there is none.
  std::u16string GetTraceRoot() const;
  // Whether the registry names the folder for traces. In all others GetTraceRoot is a guest.
  bool IsForTracesOnly(std::u16string folder) const;
  // The path of a trace file: "...\QIV.15.0.2.361c_05.03_14.07_088.comp.log", with the local time
  // and the number of the process. Empty without a trace folder.
  std::u16string MakeTraceFileName(const std::u16string& component, const std::u16string& extension,
                                   bool withoutTime = false) const;
  // False when the product isn't there; what is not known is 0.
  bool GetProductVersion(ProductVersion& version) const;

 private:
  std::u16string m_root;
  bool m_plainByDefault;
};

}  // namespace bl
