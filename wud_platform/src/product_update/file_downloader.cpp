/*
 * Downloads a file over HTTP and resumes it when a part is already there. Download opens the
 * target, DownloadInto asks for the missing range, and the client writes the body through
 * RestOfFile, which shows it only the part from the resuming point on. The thread in Download
 * waits for the request while other threads may call CancelDownloading or Stop. The lock guards
 * the current request and the stop flag, and clearing the request is what lets Stop return.
 */
#include "wud_platform/src/product_update/file_downloader.h"

#include <strings.h>

#include <cstdlib>

#include "common/own_folder.h"
#include "platform/qon/file_factory.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/sync.h"
#include "qon/trace.h"

namespace bl::product_update {
namespace {

using qon::result_t;

constexpr const char* kSource = "file_downloader";

// Keeps what the client reports until the downloading thread has finished waiting and looks at it.
struct Answer final : qon::Object<qon::IHttpRequestCallback> {
  result_t OnComplete(qon::IHttpRequest*, const qon::HttpResponse& answer) override {
    response = answer;
    return result = qon::sOk;
  }
  result_t OnError(qon::IHttpRequest*, result_t error) override {
    result = error;
    return qon::sOk;
  }
  qon::HttpResponse response;
  // Starts as an error, so a request that ends without either callback is not taken for a success.
  result_t result = qon::eUnspecified;
};

// Where the server says that its answer begins; what was asked for when it does not say.
std::uint64_t GetRangeBegin(const qon::HttpResponse& response, std::uint64_t requested) {
  for (const auto& [name, value] : response.headers) {
    if (::strcasecmp(name.c_str(), "Content-Range") == 0 && value.starts_with("bytes ")) {
      return std::strtoull(value.c_str() + 6, nullptr, 10);
    }
  }
  return requested;
}

// Whether the answer brings the whole file, or the rest that was asked for.
bool BringsFile(const qon::HttpResponse& answer, std::uint64_t requested) {
  return answer.status == 200 ||
         (answer.status == 206 && GetRangeBegin(answer, requested) == requested);
}

// The file from the place on where the download goes on. An answer that brings something else never
// gets into it: a transfer may break off at any time, and what is there then counts as the file's
// beginning. The client may hold its streams a little longer than its requests; the file is needed
// before.
class RestOfFile final : public qon::Object<qon::IStream, qon::IHttpAnswerSink> {
 public:
  // The size starts at the base, so the part already on disk counts towards the maximum.
  RestOfFile(qon::IStream& file, std::uint64_t base, std::uint64_t maximumSize)
      : m_file(&file), m_base(base), m_size(base), m_maximumSize(maximumSize) {}

  void ReleaseFile() {
    // The lock makes this wait for a call that is using the file; later calls get eNotInitialized.
    std::scoped_lock lock(m_lock);
    m_file = nullptr;
  }

  result_t OnAnswer(const qon::HttpResponse& answer) override {
    std::scoped_lock lock(m_lock);
    // Has to be settled before the body arrives, because Write stores whatever comes while this is
    // false.
    m_isRefused = !BringsFile(answer, m_base);
    if (!m_file || answer.status != 200 || m_base == 0) return qon::sOk;
    // The server begins anew.
    m_base = 0;
    return Empty();
  }

  result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    return Ask([&](qon::IStream& file) { return file.Read(buffer, count, read); });
  }
  result_t Write(const void* data, std::uint32_t count, std::uint32_t* written) override {
    return Ask([&](qon::IStream& file) {
      // Servers need not say how much they will send. The client goes on until nothing is written.
      if (written) *written = 0;
      // Counted even for a refused answer, so that an endless error page is cut off too. With 600
      // bytes present and a maximum of 1000, a write of 300 passes and a further 200 makes 1100
      // and fails.
      m_size += count;
      if (m_size > m_maximumSize) {
        // An oversized file is worthless as a beginning and is emptied. A refused answer never got
        // into the file, so what was there before stays.
        if (!m_isRefused) Empty();
        return qon::eInvalidSize;
      }
      if (!m_isRefused) return file.Write(data, count, written);
      // Claims that the bytes were written, so the client carries on to the end of the answer and
      // its status can be looked at.
      if (written) *written = count;
      return qon::sOk;
    });
  }
  result_t Seek(std::uint32_t origin, std::int64_t offset, std::uint64_t* position) override {
    return Ask(
        [&](qon::IStream& file) {
          // Only places counted from the start need shifting. With a base of 600, a seek to 100
          // goes to 700 in the file and is reported as 100 again by Ask.
          const auto base = static_cast<std::int64_t>(origin == kStart ? m_base : 0);
          return file.Seek(origin, offset + base, position);
        },
        position);
  }
  result_t GetPosition(std::uint64_t* position) override {
    return Ask([&](qon::IStream& file) { return file.GetPosition(position); }, position);
  }
  result_t GetSize(std::uint64_t* size) override {
    return Ask([&](qon::IStream& file) { return file.GetSize(size); }, size);
  }
  result_t SetSize(std::uint64_t size) override {
    return Ask([&](qon::IStream& file) { return file.SetSize(size + m_base); });
  }
  result_t Flush() override {
    return Ask([](qon::IStream& file) { return file.Flush(); });
  }

 private:
  result_t Empty() {
    // Needs the lock held and a file present. Going back to the start matters as much as the
    // cutting: otherwise the next write would land at the old place and leave a gap before it.
    m_size = 0;
    m_file->Seek(kStart, 0, nullptr);
    return m_file->SetSize(0);
  }

  // A place that the file gives is counted from where the download goes on.
  template <class Question>
  result_t Ask(const Question& question, std::uint64_t* place = nullptr) {
    // The question runs under the lock and may therefore use the members, but must not call Ask
    // again, as the mutex is not recursive.
    std::scoped_lock lock(m_lock);
    if (!m_file) return qon::eNotInitialized;
    const result_t result = question(*m_file);
    if (result >= 0 && place) *place -= m_base;
    return result;
  }

  std::mutex m_lock;  // guards the members below, which the client's thread uses
  qon::objptr_t<qon::IStream> m_file;
  std::uint64_t m_base;
  std::uint64_t m_size;  // of the whole file, or with what was refused
  const std::uint64_t m_maximumSize;
  bool m_isRefused = false;
};

}  // namespace

DownloadOutcome FileDownloader::Download(const std::u16string& url, const std::u16string& path,
                                         const std::function<bool()>& isWanted) {
  QON_TRACE(m_tracer, 500) << "product update\tStart downloading " << url << " to " << path;
  auto file = OpenTarget(path);
  const DownloadOutcome outcome = DownloadInto(url, *file, isWanted);
  qon::CheckResult(file->Flush(), kSource, 83);
  std::uint64_t size = 0;
  // Nothing arrived, or it was thrown away. A file with some content stays even after a failure,
  // for the next call to continue.
  const bool isEmpty = file->GetSize(&size) >= 0 && size == 0;
  // The stream shares the file for reading only, so it is let go before the deletion.
  file = nullptr;
  if (isEmpty) qon::filesystem::DeleteFile(path);
  return outcome;
}

qon::objptr_t<qon::IStream> FileDownloader::OpenTarget(const std::u16string& path) const {
  using qon::IFileFactory;
  const std::u16string folder(qon::filesystem::GetParentPath(path));
  if (!folder.empty()) qon::CheckResult(MakeOwnFolder(folder), kSource, 65);
  qon::objptr_t<IFileFactory> files;
  qon::CheckResult(m_locator->GetService(IFileFactory::iid, IFileFactory::clsid, files.RefVoid()),
                   kSource, 75);
  // An existing file is opened as it is, not cut, because its content is the beginning to resume
  // from.
  const bool exists = qon::filesystem::CheckExists(path) == qon::sOk;
  qon::objptr_t<qon::IStream> file;
  qon::CheckResult(
      files->Open(
          path, IFileFactory::kRead | IFileFactory::kWrite, IFileFactory::kShareRead,
          exists ? IFileFactory::Disposition::kOpenExisting : IFileFactory::Disposition::kCreateNew,
          IFileFactory::kNormalAttributes, file.Ref()),
      kSource, 78);
  return file;
}

DownloadOutcome FileDownloader::DownloadInto(const std::u16string& url, qon::IStream& file,
                                             const std::function<bool()>& isWanted) {
  std::uint64_t present = 0;
  qon::CheckResult(file.GetSize(&present), kSource, 182);
  qon::HttpRequestParams params;
  // With 600 bytes present this asks for "bytes=600-", from the first missing byte to the end. An
  // empty file is requested without a range.
  if (present != 0) params.headers.push_back({"Range", "bytes=" + std::to_string(present) + "-"});
  params.headers.push_back({"Cache-Control", "no-cache"});
  // New bytes are appended to what is there.
  qon::CheckResult(file.Seek(qon::IStream::kEnd, 0, nullptr), kSource, 184);

  const auto answer = qon::MakeObject<Answer>();
  const auto body = qon::MakeObject<RestOfFile>(file, present, m_maximumSize);
  const auto request = Send(url, params, body.Get(), answer.Get(), isWanted);
  if (!request) return DownloadOutcome::kNone;
  // Waits without the lock, which CancelDownloading and Stop need to reach the request.
  const result_t waited = request->Wait();
  body->ReleaseFile();
  QON_TRACE(m_tracer, 500) << "product update\tWait result: " << std::hex << waited;
  {
    std::scoped_lock lock(m_lock);
    // Done before any of the returns below, since Stop waits until the request is gone.
    m_request = nullptr;
    m_done.notify_all();
    if (m_stopped) return DownloadOutcome::kNone;
  }
  if (answer->result < 0) return DownloadOutcome::kFailed;

  const qon::HttpResponse& response = answer->response;
  QON_TRACE(m_tracer, 500) << "product update\tStatus code: " << response.status;
  TraceHeaders(response);
  const bool isWhole = response.status == 416;  // nothing is missing
  // Uses the size from before the request. A 206 that begins elsewhere is a failure, and
  // RestOfFile has kept its body out of the file.
  if (isWhole || BringsFile(response, present)) return DownloadOutcome::kDone;
  return response.status == 404 ? DownloadOutcome::kNotFound : DownloadOutcome::kFailed;
}

qon::objptr_t<qon::IHttpRequest> FileDownloader::Send(const std::u16string& url,
                                                      const qon::HttpRequestParams& params,
                                                      qon::IStream* body,
                                                      qon::IHttpRequestCallback* answer,
                                                      const std::function<bool()>& isWanted) {
  std::scoped_lock lock(m_lock);
  // Checked under the same lock that covers storing the request: Stop either comes first and is
  // seen here, or finds the request and cancels it. While isWanted runs, other threads wait in
  // Stop and CancelDownloading.
  if (m_stopped || !isWanted()) return nullptr;
  // Made at the first download and kept for the next ones.
  if (!m_client) {
    qon::objptr_t<qon::IDefaultHttpClientFactory> clients;
    qon::CheckResult(
        m_locator->GetService(qon::IDefaultHttpClientFactory::iid, 0, clients.RefVoid()), kSource,
        293);
    qon::CheckResult(clients->CreateClient(m_client.Ref()), kSource, 294);
  }
  qon::objptr_t<qon::IHttpRequest> request;
  qon::CheckResult(m_client->RequestAsync(url, params, qon::HttpMethod::kGet, nullptr, body, answer,
                                          request.Ref()),
                   kSource, 203);
  // There is room for one request, so downloads must not overlap.
  return m_request = request;
}

void FileDownloader::CancelDownloading() {
  QON_TRACE(m_tracer, 500) << "product update\tFileDownloader::CancelDownloading";
  // Cancels a copy outside the lock, which the downloading thread needs to finish. Unlike Stop,
  // this leaves later downloads possible.
  const auto request = qon::CopyUnder(m_lock, m_request);
  if (!request) return;
  const result_t result = request->Cancel();
  QON_TRACE(m_tracer, 500) << "product update\tFileDownloader::CancelDownloading request cancel "
                              "res: "
                           << std::hex << result;
}

void FileDownloader::Stop() {
  QON_TRACE(m_tracer, 500) << "product update\tFileDownloader::Stop";
  qon::objptr_t<qon::IHttpRequest> request;
  {
    std::scoped_lock lock(m_lock);
    m_stopped = true;
    request = m_request;
  }
  if (request) {
    // In a destructor, too, where nothing may be thrown.
    const result_t result = qon::Guard(m_tracer.Get(), [&] { return request->Cancel(); });
    QON_TRACE(m_tracer, 500) << "product update\tFileDownloader::Stop request cancel res: "
                             << std::hex << result;
  }
  std::unique_lock lock(m_lock);
  // Returns once DownloadInto has cleared the request. The thread that is downloading must not
  // call this, as it would wait for itself.
  m_done.wait(lock, [this] { return !m_request; });
}

void FileDownloader::TraceHeaders(const qon::HttpResponse& response) const {
  for (const auto& [name, value] : response.headers) {
    // Cookies can identify a session, so their values stay out of the trace.
    const bool isSecret = ::strcasecmp(name.c_str(), "Set-Cookie") == 0;
    QON_TRACE(m_tracer, 500) << "product update\tHeader: " << name
                             << ", value: " << (isSecret ? "***" : value.c_str());
  }
}

}  // namespace bl::product_update
