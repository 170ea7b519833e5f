// What the way to a new version does with much data: the program is fetched, tags in texts and
// addresses are replaced, the names in folders are compared with masks.
#include <benchmark/benchmark.h>

#include "common/tag_param_resolver.h"
#include "common/wildcard.h"
#include "platform/qon/curl_client.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/http_server.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "wud_platform/src/product_update/file_downloader.h"

namespace bl::product_update {
namespace {

// Times three separate pieces of work: a download of 256 << 20 bytes from a local server, the
// replacement of tags in a text, and the comparison of a name with two masks. For the download,
// the client factory is registered before the downloader is made from the same locator, and the
// server's answer is built once, ahead of the loop. Each round checks the outcome and deletes the
// file, so the next starts without it.
void Download(benchmark::State& state) {
  fake::DriveRoot drives;
  fake::Host host;
  host.tracer->SetLevel(0);
  host.Register(qon::IDefaultHttpClientFactory::iid,
                qon::CreateHttpClientFactory(host.Locator()).Get());
  const std::string answer = fake::HttpServer::Answer(200, std::string(state.range(0), 'x'));
  const fake::HttpServer server([&](const fake::HttpServer::Request&) { return answer; });
  FileDownloader downloader(host.Locator(), host.tracer);
  for (auto _ : state) {
    const auto outcome =
        downloader.Download(qon::FromUtf8(server.Url()), u"C:\\setup.exe", [] { return true; });
    if (outcome != DownloadOutcome::kDone) state.SkipWithError("not downloaded");
    qon::filesystem::DeleteFile(u"C:\\setup.exe");
  }
  state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Download)->Arg(256 << 20)->UseRealTime()->Unit(benchmark::kMillisecond);

struct Product final : qon::Object<IParamResolver> {
  qon::result_t Resolve(const std::u16string& name, std::u16string& value) override {
    // Gives every name back as its own value, so hardly any time goes into finding values. The
    // comma assigns first and then returns sOk.
    return value = name, qon::sOk;
  }
};

// 100 kB with 1,000 tags.
void ReplaceTags(benchmark::State& state) {
  fake::Host host;
  host.Register<IParamResolver>(qon::MakeObject<Product>());
  const auto resolver = CreateTagParamResolver(host.Locator());
  std::u16string text;
  for (int i = 0; i < 1000; ++i) {
    // A piece has 93 characters, or 94 when the number has two digits, which makes 93,500 in all.
    // The 20 names come 50 times each.
    text.append(85, u'x').append(u"<Name-").append(qon::FromUtf8(std::to_string(i % 20))) += u'>';
  }
  std::u16string result;
  for (auto _ : state) resolver->ResolveUrl(text, result);
  // Counts the input only, at two bytes for a char16_t.
  state.SetBytesProcessed(state.iterations() * text.size() * 2);
}
BENCHMARK(ReplaceTags)->Unit(benchmark::kMicrosecond);

void MatchNames(benchmark::State& state) {
  const std::u16string name = u"C:\\Windows\\System32\\api-ms-win-core-libraryloader-l1-1-0.dll";
  for (auto _ : state) {
    // This mask wants an a at the start, where the name has a C.
    benchmark::DoNotOptimize(WildcardMatch(name, u"a*a*b"));
    // Differs from the name in case, in the folders as well as in the ending.
    benchmark::DoNotOptimize(WildcardMatch(name, u"c:\\windows\\system32\\*.DLL"));
  }
  state.SetItemsProcessed(state.iterations() * 2);
}
BENCHMARK(MatchNames);

}  // namespace
}  // namespace bl::product_update
