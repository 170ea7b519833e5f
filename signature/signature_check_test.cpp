#include "signature/signature_check.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file.h"
#include "signature/file_format.h"
#include "signature/module_check.h"
#include "signature/tool/test_authority.h"

namespace signature {
namespace {

using testing::HasSubstr;

constexpr std::u16string_view kRoot = u"C:\\Keys\\zt.pbv", kIntermediate = u"C:\\Keys\\oper.pbv",
                              kFile = u"C:\\Data\\Archive.ZIP", kModule = u"C:\\Bin.1\\Module.dll",
                              kCompanion = u"C:\\Bin.1\\Module.prg";

// A stream that hands out seven bytes at a time.
class Storage final : public qon::Object<qon::IStream> {
 public:
  explicit Storage(std::string data, std::uint64_t withheld = 0)
      : m_data(std::move(data)), m_withheld(withheld) {}
  qon::result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    *read = static_cast<std::uint32_t>(
        m_data.copy(static_cast<char*>(buffer), std::min(count, 7u), m_at));
    m_at += *read;
    return qon::sOk;
  }
  qon::result_t Seek(std::uint32_t, std::int64_t offset, std::uint64_t*) override {
    m_at = static_cast<std::size_t>(offset);
    return qon::sOk;
  }
  qon::result_t GetSize(std::uint64_t* size) override {
    *size = m_data.size() + m_withheld;
    return qon::sOk;
  }

 private:
  std::string m_data;
  std::uint64_t m_withheld;  // bytes that it has, but doesn't hand out
  std::size_t m_at = 3;
};

class SignatureCheck : public testing::Test {
 protected:
  SignatureCheck() {
    drives.Write(kRoot, signing::TestRootRegistry());
    drives.Write(kIntermediate, signing::TestIntermediateRegistry());
    drives.Write(kFile, signing::SignForTests("content", kFile));
  }

  bool CheckFile(std::u16string_view path = kFile) {
    tracer->Clear();
    return CheckFileSignature(tracer.Get(), kRoot, kIntermediate, path);
  }
  bool CheckStorage(std::string data, std::u16string_view name, std::uint64_t withheld = 0) {
    tracer->Clear();
    const auto storage = qon::MakeObject<Storage>(std::move(data), withheld);
    return CheckStorageSignature(tracer.Get(), kRoot, kIntermediate, name, storage.Get());
  }

  fake::DriveRoot drives;
  qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
};

TEST_F(SignatureCheck, VerifiesFilesAndStoragesUnderTheirNames) {
  EXPECT_TRUE(CheckFile()) << tracer->Text();
  EXPECT_EQ(tracer->Text(), "");
  drives.Write(u"C:\\Data\\other.zip", signing::SignForTests("content", kFile));
  EXPECT_FALSE(CheckFile(u"C:\\Data\\other.zip"));
  EXPECT_THAT(tracer->Text(), HasSubstr("((!((navtResult)^0xe9ba5770))"));

  const std::string data = signing::SignForTests("content", u"settings");
  EXPECT_TRUE(CheckStorage(data, u"d:Settings")) << tracer->Text();
  EXPECT_FALSE(CheckStorage(data, u"other"));
  EXPECT_FALSE(CheckStorage(data, u"Settings", 1));
}

// A backup reads everything, a check may be given up, and a damaged key says nothing of the data.
TEST_F(SignatureCheck, TellsWhatIsForgedFromWhatCannotBeChecked) {
  const std::string data = signing::SignForTests(std::string(1'000'000, 'x'), u"name");
  const auto check = [&](const std::string& storage, std::function<bool()> isWanted = {},
                         std::uint64_t withheld = 0) {
    return signature::CheckStorage(tracer.Get(), kRoot, kIntermediate, u"name",
                                   qon::MakeObject<Storage>(storage, withheld).Get(), isWanted);
  };
  {
    windows::File backup, indexer;
    for (auto [file, path] : {std::pair(&backup, kRoot), std::pair(&indexer, kIntermediate)}) {
      ASSERT_TRUE(file->Open(path, windows::GENERIC_READ, windows::FILE_SHARE_READ,
                             windows::OPEN_EXISTING));
    }
    EXPECT_EQ(check(data), Verdict::kValid) << tracer->Text();
    EXPECT_EQ(check(data + "x"), Verdict::kForged);
    EXPECT_EQ(check("x"), Verdict::kForged);
  }
  EXPECT_EQ(check(data, {}, /*withheld=*/1), Verdict::kUndecided);
  int portions = 0;
  EXPECT_EQ(check(data, [&] { return ++portions < 3; }), Verdict::kUndecided);
  windows::File writer;
  ASSERT_TRUE(writer.Open(kRoot, windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
  EXPECT_EQ(check(data), Verdict::kUndecided);
  writer.Close();
  drives.Write(kIntermediate, "damaged");
  EXPECT_EQ(check(data), Verdict::kUndecided);
}

TEST_F(SignatureCheck, TracesWhyItRefuses) {
  drives.Write(u"C:\\Data\\empty", "");
  EXPECT_FALSE(CheckFile(u"C:\\Data\\empty"));
  EXPECT_THAT(tracer->Text(), HasSubstr("300 signcheck\tInvalid file size"));
  EXPECT_THAT(tracer->Text(), HasSubstr(", Failed read file C:\\Data\\empty"));
  EXPECT_FALSE(CheckFile(u"C:\\Data\\missing"));
  EXPECT_THAT(tracer->Text(), HasSubstr(", signcheck\tCan not open file C:\\Data\\missing"));
  EXPECT_FALSE(CheckStorage("", u"name"));
  EXPECT_THAT(tracer->Text(), HasSubstr("300 signcheck\tInvalid storage size"));
  EXPECT_FALSE(CheckStorage("data", u""));
  EXPECT_THAT(tracer->Text(), HasSubstr("(!storageName.empty()),(bool) failed: result = 0, "
                                        "signcheck\tInvalid storage name"));
  {
    windows::File reader;
    ASSERT_TRUE(reader.Open(kFile, windows::GENERIC_READ, windows::FILE_SHARE_READ,
                            windows::OPEN_EXISTING));
    EXPECT_FALSE(CheckFile());
    EXPECT_THAT(tracer->Text(), HasSubstr("signcheck\tCan not open file "));
  }
  drives.Write(kIntermediate, "no registry");
  EXPECT_FALSE(CheckFile());
  EXPECT_THAT(tracer->Text(), HasSubstr(", signcheck\tRegistries are incorrect"));
  drives.Write(kIntermediate, "");
  EXPECT_FALSE(CheckFile());
  EXPECT_THAT(tracer->Text(), HasSubstr("500 signcheck\tCannot add file: \"C:\\Keys\\oper.pbv\", "
                                        "result=-2147483556"));
}

// The record is traced while the file has its turn.
TEST_F(SignatureCheck, WaitsForNobodyWhoReadsAnotherFile) {
  bool isVerified = false;
  const auto duringRead =
      qon::MakeObject<fake::Interruption>([&](std::string_view) { isVerified = CheckFile(); });
  Buffer data;
  EXPECT_EQ(ReadFile(duringRead.Get(), u"C:\\Data\\missing", data), qon::eFileNotFound);
  EXPECT_TRUE(isVerified);
}

TEST_F(SignatureCheck, ThreadsCheckAtTheSameTime) {
  const std::string module = "a module";
  drives.Write(kModule, signing::SignForTests(module, kModule));
  drives.Write(kCompanion, signing::CompanionFile({signing::TestRootRegistry(),
                                                   signing::TestIntermediateRegistry(), ""}));
  const auto storage = [](const char* text) {
    const std::string data = signing::SignForTests(text, u"name");
    return Buffer(data.begin(), data.end());
  };
  const Buffer good = storage("content");
  Buffer bad = good;
  bad[0] ^= 1;
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      for (int round = 0; round < 20; ++round) {
        const bool isGood = (i + round) % 2 == 0;
        wrong += isGood !=
                 CheckBufferSignature(nullptr, kRoot, kIntermediate, u"name", isGood ? good : bad);
        wrong += !CheckFileSignature(nullptr, kRoot, kIntermediate,
                                     isGood ? kFile : u"c:/data/archive.zip");
        std::uint32_t result = 0;
        wrong += !CheckModuleSignature(kModule, u"", result);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

// The parts of an image that the check looks at, and some more.
std::string MakeImage(bool is64, std::uint32_t header = 0x80) {
  std::string image(0x200, 'x');
  const auto put = [&image](std::size_t at, auto value) {
    std::memcpy(&image[at], &value, sizeof value);
  };
  put(0, std::uint16_t{0x5A4D});
  put(0x3C, header);
  put(header, std::uint32_t{0x4550});
  put(header + 0x18, static_cast<std::uint16_t>(is64 ? 0x20B : 0x10B));
  return image;
}

std::string Cleared(const std::string& image) {
  Buffer buffer(image.begin(), image.end());
  EXPECT_EQ(ClearImageSignatureFields(buffer), kModuleVerified);
  return std::string(buffer.begin(), buffer.end());
}

class ModuleCheck : public SignatureCheck {
 protected:
  std::uint32_t Check(std::u16string_view path = kModule, std::u16string_view fallback = u"") {
    std::uint32_t result = ~0u;
    const bool isVerified = CheckModuleSignature(path, fallback, result);
    EXPECT_EQ(isVerified, result == kModuleVerified);
    return result;
  }

  void WriteCompanion(const std::string& digest) {
    drives.Write(kCompanion, signing::CompanionFile({signing::TestRootRegistry(),
                                                     signing::TestIntermediateRegistry(),
                                                     signing::TestCatalogue({digest})}));
  }
};

TEST_F(ModuleCheck, FindsModulesInTheCatalogueBesideThem) {
  for (const bool is64 : {false, true}) {
    const std::string image = MakeImage(is64);
    drives.Write(kModule, image);
    WriteCompanion(signing::DigestForCatalogue(image, MakeObjectName(kModule)));
    EXPECT_EQ(Check(), kModuleVerified);

    // Signed by the platform afterwards: listed without these fields and without a name.
    WriteCompanion(signing::DigestForCatalogue(Cleared(image)));
    EXPECT_EQ(Check(), kModuleVerified);
    std::string changed = image;
    changed[0x80 + 0x98] ^= 1;
    changed[0x80 + 0x58] ^= 1;
    drives.Write(kModule, changed);
    EXPECT_EQ(Check(), kModuleVerified);
    changed[0x80 + 0x97] ^= 1;
    drives.Write(kModule, changed);
    EXPECT_EQ(Check(), kModuleNotVerified);
  }
}

TEST_F(ModuleCheck, FindsModulesThatThePlatformSignedOnceTheyWereListed) {
  for (const bool is64 : {false, true}) {
    const std::string image = MakeImage(is64), certificates(0x30, 'c');
    WriteCompanion(signing::DigestForCatalogue(Cleared(image)));
    const std::uint32_t place[] = {static_cast<std::uint32_t>(image.size()),
                                   static_cast<std::uint32_t>(certificates.size())};
    std::string signedImage = image + certificates;
    std::memcpy(&signedImage[0x80 + (is64 ? 0xA8 : 0x98)], place, sizeof place);
    drives.Write(kModule, signedImage);
    EXPECT_EQ(Check(), kModuleVerified);
    drives.Write(kModule, signedImage + "more");
    EXPECT_EQ(Check(), kModuleNotVerified);
    signedImage[image.size() - 1] ^= 1;
    drives.Write(kModule, signedImage);
    EXPECT_EQ(Check(), kModuleNotVerified);
  }
}

TEST_F(ModuleCheck, SaysWhatIsWrongWithTheFiles) {
  EXPECT_EQ(Check(), kFileNotOpened);
  EXPECT_EQ(Check(u"C:\\Bin.1\\Module"), kFileNotOpened);  // the folder's dot is no extension
  drives.Write(kModule, "no image");
  WriteCompanion("digest");
  EXPECT_EQ(Check(), kMalformedFile);
  drives.Write(kModule, MakeImage(true));
  EXPECT_EQ(Check(), kModuleNotVerified);

  const std::string companion = *windows::ReadWholeFile(kCompanion);
  const auto with = [&companion](std::size_t at, std::uint32_t value) {
    std::string changed = companion;
    std::memcpy(&changed[at], &value, sizeof value);
    return changed;
  };
  const auto size = static_cast<std::uint32_t>(companion.size());
  for (const std::string& bad : {std::string("ZTFS"), with(0, 0), with(8, size), with(12, size),
                                 with(24, size - 1), with(28, 0xFFFFFFFF)}) {
    drives.Write(kCompanion, bad);
    EXPECT_EQ(Check(), kMalformedFile);
    drives.Write(u"C:\\fallback", companion);
    EXPECT_EQ(Check(kModule, u"C:\\fallback"), kModuleNotVerified);
  }
  drives.Write(kCompanion, with(16, 1));  // registries that are refused
  EXPECT_EQ(Check(), kModuleNotVerified);
  drives.Write(kModule, "no image");
  EXPECT_EQ(Check(), kMalformedFile);
}

// The bytes that this process has read from files.
std::uint64_t BytesRead() {
  std::string label;
  std::uint64_t bytes = 0;
  std::ifstream("/proc/self/io") >> label >> bytes;
  EXPECT_GT(bytes, 0u);
  return bytes;
}

TEST_F(ModuleCheck, ReadsLittleOfHugeFiles) {
  constexpr std::uint32_t kHuge = 3u << 30;
  const auto grow = [this](const char* name) {
    std::filesystem::resize_file(drives.Native() + "/C/Bin.1/" + name, kHuge);
  };
  const std::string image = MakeImage(true);
  drives.Write(kModule, image);
  WriteCompanion(signing::DigestForCatalogue(image, MakeObjectName(kModule)));
  std::string companion = *windows::ReadWholeFile(kCompanion);
  const std::uint64_t before = BytesRead();
  grow("Module.prg");
  EXPECT_EQ(Check(), kModuleVerified);

  const std::uint32_t size = kHuge / 4;
  for (const std::size_t at : {12, 20, 28}) std::memcpy(&companion[at], &size, sizeof size);
  drives.Write(u"C:\\Bin.1\\forged", companion);
  grow("forged");
  drives.Write(kCompanion, "");
  EXPECT_EQ(Check(kModule, u"C:\\Bin.1\\forged"), kMalformedFile);

  WriteCompanion("digest");
  grow("Module.dll");
  EXPECT_EQ(Check(), kModuleNotRead);
  EXPECT_LT(BytesRead() - before, 100000u);
}

TEST(Image, IsClearedOnlyWhereItsFieldsAre) {
  Buffer empty;
  EXPECT_EQ(ClearImageSignatureFields(empty), kNoImage);
  const std::string image = MakeImage(true);
  for (std::size_t size = 1; size < image.size(); ++size) {
    Buffer cut(image.begin(), image.begin() + static_cast<std::ptrdiff_t>(size));
    EXPECT_EQ(ClearImageSignatureFields(cut),
              size < 0x80 + 0xB0 ? kMalformedFile : kModuleVerified);
  }
  for (const std::uint32_t header : {0xFFFFFFFFu, 0xFFFFFF70u, 0x1FDu}) {
    Buffer far(image.begin(), image.end());
    std::memcpy(&far[0x3C], &header, sizeof header);
    EXPECT_EQ(ClearImageSignatureFields(far), kMalformedFile);
  }
}

}  // namespace
}  // namespace signature
