/*
 * Opens files through windows::File and hands them out as streams. The factory translates the
 * access bits and the disposition, and the stream then owns the open file. Both turn a failed call
 * into a result by way of GetLastError. Reads, writes and seeks share the file's one position and
 * the stream has no lock, so threads that use one stream have to take turns.
 */
#include "platform/qon/file_factory.h"
#include "platform/qon/win32_result.h"
#include "platform/testing/host_service.h"
#include "platform/windows/file.h"

namespace fake {
namespace {

using qon::result_t;

// The error has to be fetched directly after the failed call, before another one can replace it.
result_t ResultOf(bool done) { return done ? qon::sOk : Win32Result(windows::GetLastError()); }

class FileStream final : public qon::Object<qon::IStream> {
 public:
  explicit FileStream(windows::File file) : m_file(std::move(file)) {}

  result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    // Starts at 0 so that the caller gets a defined count even if the read fails early. `read` may
    // be null.
    std::size_t done = 0;
    const result_t result = ResultOf(m_file.Read(buffer, count, done));
    if (read) *read = static_cast<std::uint32_t>(done);
    return result;
  }
  result_t Write(const void* data, std::uint32_t count, std::uint32_t* written) override {
    const result_t result = ResultOf(m_file.Write(data, count));
    // A failed write counts as 0 bytes, even if some of them had been written.
    if (written) *written = result == qon::sOk ? count : 0;
    return result;
  }
  result_t Seek(std::uint32_t origin, std::int64_t offset, std::uint64_t* position) override {
    // Stays 0 for any origin but kPosition and kEnd, so the offset then counts from the start of
    // the file.
    std::uint64_t base = 0;
    result_t result = qon::sOk;
    if (origin == kPosition) result = GetPosition(&base);
    if (origin == kEnd) result = GetSize(&base);
    if (result != qon::sOk) return result;
    // Refuses a place before the start: from the end of 7 bytes, -7 leads to 0, but -8 is an
    // invalid argument. Negating after the cast keeps the smallest offset from overflowing, and
    // the sum below wraps round to the right place for negative offsets.
    if (offset < 0 && -static_cast<std::uint64_t>(offset) > base) return qon::eInvalidArgument;
    result = ResultOf(m_file.SetPosition(base + offset));
    if (position && result == qon::sOk) *position = base + offset;
    return result;
  }
  result_t GetPosition(std::uint64_t* position) override {
    return ResultOf(m_file.GetPosition(*position));
  }
  result_t GetSize(std::uint64_t* size) override { return ResultOf(m_file.GetSize(*size)); }
  // The position stays where it is.
  result_t SetSize(std::uint64_t size) override {
    std::uint64_t position = 0;
    // SetEnd cuts or extends the file at its current position, so that has to move to the new size
    // first and back afterwards. The chain stops at the first failure, and the last error is then
    // that call's.
    return ResultOf(m_file.GetPosition(position) && m_file.SetPosition(size) && m_file.SetEnd() &&
                    m_file.SetPosition(position));
  }
  result_t Flush() override { return ResultOf(m_file.Flush()); }

 private:
  windows::File m_file;
};

// Opens the machine's files.
class FileFactory final : public qon::Object<qon::IFileFactory> {
 public:
  result_t Open(const std::u16string& path, std::uint32_t access, std::uint32_t share,
                Disposition disposition, std::uint32_t attributes, qon::IStream** stream) override {
    // Bits other than these three are dropped, while `share` and `attributes` are passed on as
    // they are.
    std::uint32_t rights = 0;
    if (access & kRead) rights |= windows::GENERIC_READ;
    if (access & kWrite) rights |= windows::GENERIC_WRITE;
    if (access & kExecute) rights |= windows::GENERIC_EXECUTE;
    windows::File file;
    if (!file.Open(path, rights, share, ToWindows(disposition), attributes)) {
      // `*stream` is left untouched when the file cannot be opened.
      return Win32Result(windows::GetLastError());
    }
    *stream = qon::MakeObject<FileStream>(std::move(file)).Detach();
    return qon::sOk;
  }

 private:
  static windows::Disposition ToWindows(Disposition disposition) {
    switch (disposition) {
      case Disposition::kCreateAlways:
        return windows::CREATE_ALWAYS;
      case Disposition::kCreateNew:
        return windows::CREATE_NEW;
      case Disposition::kOpenAlways:
        return windows::OPEN_ALWAYS;
      case Disposition::kOpenExisting:
        return windows::OPEN_EXISTING;
      case Disposition::kTruncateExisting:
        // Leaves the switch for the return at the end, which also serves a value that no case
        // names.
        break;
    }
    return windows::TRUNCATE_EXISTING;
  }
};

const HostService<FileFactory, qon::IFileFactory> kService;

}  // namespace
}  // namespace fake
