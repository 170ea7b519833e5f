// Files that a test lets the module read piece by piece.
#pragma once

#include <semaphore>

#include "platform/qon/file_factory.h"
#include "platform/testing/host.h"
#include "qon/exception.h"

namespace bl::product_update {

struct SlowFiles final : qon::Object<qon::IFileFactory> {
  struct File final : qon::Object<qon::IStream> {
    File(SlowFiles& f, qon::objptr_t<qon::IStream> s) : files(f), stream(std::move(s)) {}
    qon::result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
      files.reads.release();
      files.goOn.acquire();
      return stream->Read(buffer, count, read);
    }
    qon::result_t Seek(std::uint32_t origin, std::int64_t offset, std::uint64_t* at) override {
      return stream->Seek(origin, offset, at);
    }
    qon::result_t GetSize(std::uint64_t* size) override { return stream->GetSize(size); }
    SlowFiles& files;
    const qon::objptr_t<qon::IStream> stream;
  };

  static qon::objptr_t<SlowFiles> PutInto(fake::Host& host) {
    const auto slow = qon::MakeObject<SlowFiles>(
        qon::GetInterface<qon::IFileFactory>(host.Locator(), qon::IFileFactory::clsid));
    host.Register<qon::IFileFactory>(slow, qon::IFileFactory::clsid);
    return slow;
  }
  void TakeOutOf(fake::Host& host) const {
    host.Register<qon::IFileFactory>(files, qon::IFileFactory::clsid);
  }

  explicit SlowFiles(qon::objptr_t<qon::IFileFactory> f) : files(std::move(f)) {}
  qon::result_t Open(const std::u16string& path, std::uint32_t access, std::uint32_t share,
                     Disposition disposition, std::uint32_t attributes,
                     qon::IStream** stream) override {
    qon::objptr_t<qon::IStream> file;
    const auto result = files->Open(path, access, share, disposition, attributes, file.Ref());
    if (result >= 0) *stream = qon::MakeObject<File>(*this, std::move(file)).Detach();
    return result;
  }
  const qon::objptr_t<qon::IFileFactory> files;
  std::counting_semaphore<> reads{0}, goOn{0};
};

}  // namespace bl::product_update
