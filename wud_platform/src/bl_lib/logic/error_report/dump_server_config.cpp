/*
 * Downloads the configuration of the dump servers through a temporary file, and picks from such a
 * text the server for a report. Run waits for a request that Cancel may break off from another
 * thread, so the two share the request and a flag under a lock. ChooseDumpServer keeps no state:
 * it narrows the products to the range closest to the version, takes the report of the right type
 * and draws a server by weight. Elements are plain pointers into the parsed document and must not
 * outlive it.
 */
#include "dump_server_config.h"

#include <tinyxml2.h>

#include <algorithm>

#include "common/temp_file.h"
#include "platform/qon/file_factory.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "wud_platform/bl/logic_accessories.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl {
namespace {

using tinyxml2::XMLElement;

constexpr const char* kSource = "logic\\error_report\\error_reports_sender";
constexpr std::string_view kProductName = "QIV";
constexpr std::uint32_t kTimeout = 5'000;  // milliseconds
constexpr std::uint64_t kLargestConfig = 4 << 20;

std::u16string MakeTemporaryPath() {
  qon::CheckResult(windows::GetTempPath().empty() ? qon::ePathNotFound : qon::sOk, kSource, 570);
  return qon::filesystem::MakeTempFileName(u"dw");
}

// The sharing flags matter to Run, which reads the file by its path while this stream is still
// open.
qon::objptr_t<qon::IStream> CreateFileStream(qon::IServiceLocator* locator,
                                             const std::u16string& path) {
  using qon::IFileFactory;
  const auto files = qon::GetInterface<IFileFactory>(locator, IFileFactory::clsid);
  qon::objptr_t<qon::IStream> stream;
  // The client may hold the file a little longer than it is needed.
  qon::CheckResult(
      files->Open(path, IFileFactory::kWrite, IFileFactory::kShareRead | IFileFactory::kShareDelete,
                  IFileFactory::Disposition::kCreateAlways, 0, stream.Ref()),
      kSource, 695);
  return stream;
}

// Brings the end of the request from the callback to Download, which reads the result after its
// wait. A request that completes leaves it at sOk.
struct DownloadEnd final : qon::Object<qon::IHttpRequestCallback> {
  qon::result_t OnComplete(qon::IHttpRequest*, const qon::HttpResponse&) override {
    return qon::sOk;
  }
  qon::result_t OnError(qon::IHttpRequest*, qon::result_t error) override {
    result = error;
    return qon::sOk;
  }
  qon::result_t result = qon::sOk;
};

// Numbers that the text leaves out keep the value of `missing`: "21.3" with 0xFFFF becomes
// 21.3.65535.65535.65535. A sixth number and what follows it are ignored.
DumpServerVersion ParseVersion(std::u16string_view text, std::uint16_t missing) {
  DumpServerVersion version;
  version.fill(missing);
  for (std::uint16_t& number : version) {
    number = static_cast<std::uint16_t>(TakeInteger(text));
    const std::size_t dot = text.find(u'.');
    if (dot == text.npos) break;
    text.remove_prefix(dot + 1);
  }
  return version;
}

// The servers of one product, from its lowest version to its highest.
struct Product {
  const XMLElement* element;
  DumpServerVersion low, high;

  // "21.0-21.3" or "21.3". What is not said may be any number.
  Product(const XMLElement* product, const std::u16string& versions) : element(product) {
    const std::u16string_view text = versions;
    // Without a hyphen find gives npos, which min turns into the length, and the whole text serves
    // as both ends: "21.3" covers 21.3.0.0.0 to 21.3.65535.65535.65535. Calling substr(end + 1)
    // would then throw, as it starts past the end.
    const std::size_t end = std::min(text.find(u'-'), text.size());
    const std::u16string_view rest = end == text.size() ? text : text.substr(end + 1);
    low = ParseVersion(text.substr(0, end), 0);
    // A second hyphen ends the upper version, so "21.3-21.4-1" reaches to 21.4.65535.65535.65535.
    high = ParseVersion(rest.substr(0, rest.find(u'-')), 0xFFFF);
  }
};

bool HasAttribute(const XMLElement& element, const char* name, std::string_view value) {
  const char* const found = element.Attribute(name);
  return found && found == value;
}

std::vector<Product> FindProducts(const XMLElement& root, const DumpServerVersion& version) {
  std::vector<Product> products;
  for (const XMLElement* product = root.FirstChildElement("Product"); product;
       product = product->NextSiblingElement("Product")) {
    const char* const versions = product->Attribute("version");
    // Customizations of the product have servers of their own.
    const bool isOurs =
        HasAttribute(*product, "name", kProductName) &&
        (!product->Attribute("customization") || HasAttribute(*product, "customization", ""));
    if (!isOurs || !versions) continue;
    const Product found(product, qon::string_cast<std::u16string>(versions));
    // Arrays compare number by number from the left, and both ends belong to the range.
    if (found.low <= version && version <= found.high) products.push_back(found);
  }
  return products;
}

// Keeps those that agree with the version in as many leading numbers as any of them does.
void KeepClosest(std::vector<Product>& products, DumpServerVersion Product::*end,
                 const DumpServerVersion& version) {
  // With the version 21.3.10.394.2 and the lower ends 20, 21.0 and 21.3, the first number drops 20
  // and the second drops 21.0; at the third, 0 differs from 10 in what is left, so it stops.
  for (std::size_t i = 0; i < version.size(); ++i) {
    const auto differs = [&](const Product& product) { return (product.*end)[i] != version[i]; };
    // Returning here keeps a list that had products from becoming empty; FindProduct dereferences
    // iterators into it and relies on that.
    if (std::all_of(products.begin(), products.end(), differs)) return;
    std::erase_if(products, differs);
  }
}

// The one whose range fits the version most closely.
const XMLElement* FindProduct(const XMLElement& root, const DumpServerVersion& version) {
  std::vector<Product> products = FindProducts(root, version);
  if (products.empty()) return nullptr;
  KeepClosest(products, &Product::low, version);
  const auto byLow = [](const Product& a, const Product& b) { return a.low < b.low; };
  const DumpServerVersion low = std::max_element(products.begin(), products.end(), byLow)->low;
  std::erase_if(products, [&](const Product& product) { return product.low != low; });
  KeepClosest(products, &Product::high, version);
  const auto byHigh = [](const Product& a, const Product& b) { return a.high < b.high; };
  // No upper end here lies below the version, so the smallest is the nearest. Of equal ranges
  // min_element gives the first in the document.
  return std::min_element(products.begin(), products.end(), byHigh)->element;
}

// Dumps and archives share one type; a kind other than these three fails the check.
const char* GetReportType(ReportFileKind archive) {
  const bool isBlueScreen = archive == ReportFileKind::kBlueScreen;
  qon::Check(
      isBlueScreen || archive == ReportFileKind::kDump || archive == ReportFileKind::kArchive,
      kSource, 94);
  return isBlueScreen ? "bsod" : "product";
}

const XMLElement* FindReport(const XMLElement& product, std::string_view type) {
  const XMLElement* report = product.FirstChildElement("Report");
  while (report && !HasAttribute(*report, "type", type)) {
    report = report->NextSiblingElement("Report");
  }
  return report;
}

std::int32_t GetChance(const XMLElement& server) {
  const char* const chance = server.Attribute("chance");
  const auto text = qon::string_cast<std::u16string>(chance ? chance : "");
  std::u16string_view rest = text;
  return TakeInteger(rest);
}

// Nobody checks the chances before they are published: sums that are too large begin anew.
std::int32_t Add(std::int32_t a, std::int32_t b) {
  // Signed overflow is undefined in C++, while unsigned sums wrap: 2147483647 + 2147483647 gives
  // -2.
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
}

const XMLElement* DrawServer(const XMLElement& report, std::int32_t draw) {
  std::int32_t total = 0, sum = 0;
  for (auto* server = report.FirstChildElement(); server; server = server->NextSiblingElement()) {
    total = Add(total, GetChance(*server));
  }
  // Besides leaving nothing to draw, a zero would be the divisor below.
  if (total == 0) return nullptr;
  const XMLElement* drawn = report.FirstChildElement();
  // Chances 1, 0 and 3 make a total of 4. A draw of 32764 leaves 0, and the first sum, 1, exceeds
  // it; 32765 leaves 1, which the sums 1 and 1 do not exceed but 4 does, so the third server is
  // taken. A single chance of -1 runs off the end and gives null.
  while (drawn && (sum = Add(sum, GetChance(*drawn))) <= draw % total) {
    drawn = drawn->NextSiblingElement();
  }
  return drawn;
}

}  // namespace

DumpServerVersion GetDumpServerVersion(const SupportEnvironment& product) {
  SupportEnvironment::ProductVersion known;
  qon::Check(product.GetProductVersion(known), kSource, 640);
  DumpServerVersion version{};
  std::copy(known.numbers.begin(), known.numbers.end(), version.begin());
  const char16_t hotfix = known.hotfix.empty() ? u'0' : known.hotfix[0];
  // Setting this bit makes a capital small: 'C', 0x43, becomes 'c', 0x63, and gives 2. Digits have
  // the bit already, and a sign such as '!' fits neither range and leaves 0.
  const char16_t letter = hotfix | 0x20;
  if (hotfix >= u'0' && hotfix <= u'9') version[4] = hotfix - u'0';
  if (letter >= u'a' && letter <= u'z') version[4] = letter - u'a';
  return version;
}

std::string DumpServerConfigDownload::Run() {
  const TempFile file{MakeTemporaryPath()};
  const std::u16string url = ExpandEnvironmentVars(*qon::GetInterface<qon::IEnvironment>(m_locator),
                                                   u"%DumpServerConfigUrl%");
  if (url.empty()) {
    throw qon::CheckFailedException(kSource, 692, u"Failed to get dumpserver config url");
  }
  const auto stream = CreateFileStream(m_locator, file.Path());
  QON_TRACE(m_tracer, 700) << "Getting config from " << url;
  Download(url, stream.Get());
  return windows::ReadWholeFile(file.Path(), kLargestConfig).value_or("");
}

void DumpServerConfigDownload::Download(const std::u16string& url, qon::IStream* target) {
  qon::objptr_t<qon::IHttpClient> client;
  qon::CheckResult(qon::GetInterface<qon::IHttpClientFactory>(m_locator)->CreateClient(
                       qon::IHttpClient::iid, client.Ref()),
                   kSource, 704);
  const auto end = qon::MakeObject<DownloadEnd>();
  qon::objptr_t<qon::IHttpRequest> request;
  qon::CheckResult(
      client->RequestAsync(url, {.connectTimeout = kTimeout, .answerTimeout = kTimeout},
                           qon::HttpMethod::kGet, nullptr, target, end.Get(), request.Ref()),
      kSource, 704);
  SetRequest(request);
  request->Wait();
  // Withdrawn before the result is checked, because that check may throw.
  SetRequest(nullptr);
  qon::CheckResult(end->result, kSource, 704);
}

// Storing the request and reading the flag under one lock closes the gap between start and cancel:
// whichever of SetRequest and Cancel comes second sees what the first has left, and cancels the
// request.
void DumpServerConfigDownload::SetRequest(const qon::objptr_t<qon::IHttpRequest>& request) {
  {
    std::scoped_lock lock(m_lock);
    m_request = request;
    if (!m_isCancelled) return;
  }
  if (request) request->Cancel();
}

void DumpServerConfigDownload::Cancel() {
  qon::objptr_t<qon::IHttpRequest> request;
  {
    std::scoped_lock lock(m_lock);
    m_isCancelled = true;
    // The copy keeps the request alive even if Download lets go of it before the call below.
    request = m_request;
  }
  if (request) request->Cancel();
}

std::optional<std::u16string> ChooseDumpServer(const std::string& config,
                                               const DumpServerVersion& version,
                                               ReportFileKind archive, std::int32_t draw) {
  const char* const type = GetReportType(archive);
  tinyxml2::XMLDocument document;
  document.Parse(config.data(), config.size());
  const XMLElement* const root = document.Error() ? nullptr : document.RootElement();
  const XMLElement* const product = root ? FindProduct(*root, version) : nullptr;
  const XMLElement* const report = product ? FindReport(*product, type) : nullptr;
  // Text that cannot be parsed, no product for the version and no report of the type end alike
  // here, because each step hands on null.
  qon::CheckResult(report ? qon::sOk : qon::eNotFound, kSource, 590);
  const XMLElement* const server = DrawServer(*report, draw);
  const char* const url = server ? server->Attribute("url") : nullptr;
  return url ? std::optional(qon::FromUtf8(url)) : std::nullopt;
}

}  // namespace bl
