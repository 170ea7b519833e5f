/*
 * Gets the factory from a host's locator, as other code would, and takes one file through a
 * download that fails. The drives are made before the host and so outlive it.
 */
#include "platform/qon/file_factory.h"

#include <gmock/gmock.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/windows/file.h"
#include "qon/exception.h"

namespace fake {
namespace {

using Disposition = qon::IFileFactory::Disposition;

TEST(FileFactory, OpensFilesAsStreams) {
  DriveRoot drives;
  Host host;
  const auto factory =
      qon::GetInterface<qon::IFileFactory>(host.Locator(), qon::IFileFactory::clsid);
  qon::objptr_t<qon::IStream> file;
  const auto open = [&](Disposition disposition) {
    // The stream before is released first: it writes and shares reading alone, so by the rules of
    // Windows a second writer would be refused.
    file = nullptr;
    return factory->Open(u"C:\\file", qon::IFileFactory::kWrite, qon::IFileFactory::kShareRead,
                         disposition, qon::IFileFactory::kNormalAttributes, file.Ref());
  };
  // Opening must not create the file, or kCreateNew would fail next.
  EXPECT_EQ(open(Disposition::kOpenExisting), qon::eFileNotFound);
  ASSERT_EQ(open(Disposition::kCreateNew), qon::sOk);
  EXPECT_EQ(file->Write("content", 7, nullptr), qon::sOk);

  // As a download goes on: from the end, and back to what was there when it fails.
  ASSERT_EQ(open(Disposition::kOpenExisting), qon::sOk);
  std::uint64_t end = 0;
  EXPECT_EQ(file->Seek(qon::IStream::kEnd, 0, &end), qon::sOk);
  EXPECT_EQ(end, 7u);
  EXPECT_EQ(file->Write("404", 3, nullptr), qon::sOk);
  // The file has 7 + 3 = 10 bytes by now and is cut back to 7, which removes "404" and nothing
  // else.
  EXPECT_EQ(file->SetSize(end), qon::sOk);
  EXPECT_EQ(file->Flush(), qon::sOk);
  file = nullptr;
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\file"), "content");
}

}  // namespace
}  // namespace fake
