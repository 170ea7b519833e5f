/*
 * Reads three numbers from a packed XML file into AppVerifierParams. The constructor opens the
 * file through the host's factory and keeps the stream; ParseConfig then reads the whole text, has
 * it parsed into a storage tree and picks the numbers out of one section. Failures to open, read
 * or parse are thrown, while a missing section is an ordinary result.
 */
#include "settings_reader.h"

#include "common/system_owned.h"
#include "platform/qon/packed_io.h"
#include "platform/qon/storage.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/bl/text_scanner.h"

QON_RECORD(bl::AppVerifierParams)

namespace bl {
namespace {

constexpr const char* kSource = "wud_platform/src/bl_lib/settings_reader";
// In bytes, as unpacked: 1,048,576.
constexpr std::uint64_t kMaximumSize = 1 << 20;

qon::objptr_t<qon::IStream> OpenSqueezedFile(qon::IServiceLocator* locator,
                                             const std::u16string& path) {
  QON_TRACE(qon::TryGetInterface<qon::ITracer>(locator), 700) << "Try open squeezed file " << path;
  qon::objptr_t<qon::IPackedIOFactory> factory;
  qon::result_t result = locator->GetService(qon::IPackedIOFactory::iid, 0, factory.RefVoid());
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::CheckResultFailedException(kSource, 68, result, u"Can't get IPackedIOFactory");
  }
  qon::objptr_t<qon::IStream> stream;
  // Held open until this function returns, so the check of the owner and the factory's opening by
  // path happen while the handle exists.
  windows::File held;  // users may add files there
  // The factory is asked only if the first opening succeeds. Otherwise the last error is turned
  // into a result at once, before another call can replace it.
  result = OpenSystemOwned(path, held)
               ? factory->Open(path, factory->kRead, factory->kOpenExisting, stream.Ref())
               : qon::Win32ErrorToResult(windows::GetLastError());
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::CheckResultFailedException(kSource, 73, result,
                                          u"Can't unsqueeze base file " + path);
  }
  return stream;
}

std::u16string ReadText(qon::IStream& stream) {
  std::uint64_t size = 0;
  // The stream is kept between calls and stands at its end after a read; without this a second
  // ParseConfig would find no text.
  qon::CheckResult(stream.Seek(qon::IStream::kStart, 0, nullptr), kSource, 30);
  qon::CheckResult(stream.GetSize(&size), kSource, 30);
  // Must come before the allocation, and also keeps the size within the 32 bits that Read takes.
  qon::Check(size <= kMaximumSize, kSource, 30);
  std::string text(static_cast<std::size_t>(size), '\0');
  std::uint32_t read = 0;
  qon::CheckResult(stream.Read(text.data(), static_cast<std::uint32_t>(size), &read), kSource, 30);
  // Read may deliver less than the announced size; the zeros left over must not reach the parser.
  text.resize(read);
  return qon::FromUtf8(text);
}

// Takes a number stored as text or as a number. A missing name gives 0, and among members of the
// same name a later one replaces the earlier.
std::uint32_t ReadNumber(const qon::StorageContent& node, std::string_view name) {
  std::int32_t number = 0;
  for (const auto& member : node.members) {
    if (member.name != name) continue;
    if (const auto* text = member.value.GetIf<std::u16string>()) {
      std::u16string_view digits = *text;
      number = TakeInteger(digits);
    } else {
      member.value.ToNumber(number);
    }
  }
  return static_cast<std::uint32_t>(number);
}

}  // namespace

SettingsReader::SettingsReader(qon::IServiceLocator* locator, std::u16string folder)
    : m_locator(locator),
      m_stream(OpenSqueezedFile(locator, qon::filesystem::Join(folder, u"csprmz.xms"))) {}

// The last word counts.
qon::result_t SettingsReader::ParseConfig(AppVerifierParams& params) {
  std::u16string text = ReadText(*m_stream);
  const auto factory = qon::GetInterface<qon::IXmlStorageFactory>(m_locator.Get());
  qon::objptr_t<qon::IStorage> storage;
  qon::StorageContent root;
  qon::result_t result = factory->CreateXmlStorageFromString(text, true, storage.Ref());
  if (qon::QON_SUCCEEDED(result)) result = storage->GetContent(root);
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::CheckResultFailedException(kSource, 33, result, u"Failed to parse config");
  }
  // Stays so unless the section turns up; params is then left as the caller had it.
  result = qon::eNotFound;
  for (const auto& member : root.members) {
    if (member.name != "AppVerifierSpecialUpdatableParams") continue;
    // A section without content still counts as found: all three numbers become 0. A repeated
    // section replaces all three, even those that it does not name.
    const qon::StorageContent content = member.node ? *member.node : qon::StorageContent();
    params.UntilPeriod = ReadNumber(content, "UntilPeriod");
    params.PageHeapRandomProbability = ReadNumber(content, "PageHeapRandomProbability");
    params.ProbabilityPercent = ReadNumber(content, "ProbabilityPercent");
    result = qon::sOk;
  }
  return result;
}

}  // namespace bl
