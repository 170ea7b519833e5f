// A detected object as a test or the host program makes one:
//
//   fake::DetectedObject archive(u"C:\\a.zip", "PK\x03\x04...");
//   fake::DetectedObject file(u"C:\\a.zip//b.exe", "MZ...", &archive);
//   file.context.SetText(tessel::user_context::kReferer, u"http://shop.example/");
#pragma once

#include <map>
#include <string>

#include "platform/product/object_services.h"
#include "platform/tessel/detected_object.h"
#include "platform/tessel/io.h"

namespace fake {

class UserContext final : public tessel::Object {
 public:
  void SetText(tessel::PropertyId id, std::u16string text) { m_texts[id] = std::move(text); }
  bool isInMemory = false;

  tessel::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;

 private:
  std::map<tessel::PropertyId, std::u16string> m_texts;
};

class DetectedObject final : public tessel::IoObject {
 public:
  DetectedObject(std::u16string name, std::string content, tessel::Object* parent = nullptr)
      : m_name(std::move(name)), m_content(std::move(content)), m_parent(parent) {}

  UserContext context;
  // What it says of its size; the content's own unless a test sets another.
  std::uint64_t claimedSize = kOwnSize;

  tessel::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;
  tessel::result_t GetSize(std::uint64_t& size) override;
  tessel::result_t ReadAt(std::uint64_t offset, void* buffer, std::uint32_t size,
                          std::uint32_t& read) override;

 private:
  static constexpr std::uint64_t kOwnSize = ~std::uint64_t{0};

  std::u16string m_name;
  const std::string m_content;
  tessel::Object* m_parent;
};

// Leaves the drive out of paths.
class ObjectServices final : public qon::Object<product::IModuleMd5Provider,
                                                product::IFilePathCoder, product::IIoProxyFactory> {
 public:
  ObjectServices();
  ~ObjectServices() override;

  qon::result_t GetMd5(qon::IStream* file, std::array<std::uint8_t, 16>& md5) override;
  qon::result_t CodePath(const std::u16string& path, std::u16string& coded,
                         std::uint32_t& kind) override;
  qon::result_t CreateProxy(std::uint32_t objectType, tessel::Object* object, std::uint32_t value,
                            qon::IStream** proxy) override;
};

}  // namespace fake
