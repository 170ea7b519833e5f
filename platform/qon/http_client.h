// The host's HTTP client.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/qon/stream.h"
#include "qon/object.h"

namespace qon {

struct HttpHeader {
  std::string name;
  std::string value;
};

// Goes with each request. The client knows what its numbered values mean.
struct HttpRequestParams {
  std::vector<HttpHeader> headers;
  std::uint32_t connectTimeout = 0;  // milliseconds; 0 for the client's own
  std::uint32_t answerTimeout = 0;
  std::uint16_t value3 = 0xFFFF;
  std::uint32_t value4 = 0;
  std::uint32_t value5 = 0;
  objptr_t<IObject> object;
  std::u16string text;
};

struct HttpResponse {
  std::vector<HttpHeader> headers;
  std::string text1;
  std::uint16_t status = 0;
  std::string text2;
};

enum class HttpMethod : std::uint32_t { kGet = 0, kUpload = 2, kHead = 4 };

struct IHttpRequest : IObject {
  // Returns when the request has ended and its callback, if any, was told.
  virtual result_t Wait() { return eNotImplemented; }
  virtual result_t Reserved4() { return eNotImplemented; }
  virtual result_t Cancel() { return eNotImplemented; }
};

struct HttpProgress {
  std::uint64_t total = 0;  // 0 while it is unknown
  std::uint64_t done = 0;
};
// Requests answer it.
struct IHttpRequestProgress : IObject {
  static constexpr InterfaceId iid = 0xC3C28966;
  virtual result_t GetProgress(HttpProgress& upload, HttpProgress& download) {
    return eNotImplemented;
  }
};

// Gets exactly one of the two for each request, also for one that was cancelled. A server that
// answers with an error has answered.
struct IHttpRequestCallback : IObject {
  static constexpr InterfaceId iid = 0x880C454B;
  virtual result_t OnComplete(IHttpRequest* request, const HttpResponse& response) {
    return eNotImplemented;
  }
  virtual result_t OnError(IHttpRequest* request, result_t result) { return eNotImplemented; }
};

// A body that wants to know whose it is: it hears of the answer before its first byte.
struct IHttpAnswerSink : IObject {
  static constexpr InterfaceId iid = 0x5C0E71A3;
  virtual result_t OnAnswer(const HttpResponse& answer) { return eNotImplemented; }
};

// Decides on a server's certificates, DER-encoded and the server's own first. Without trust the
// request fails.
struct ICertificateCallback : IObject {
  static constexpr InterfaceId iid = 0x72DFAF79;
  using Chain = std::vector<std::vector<std::uint8_t>>;
  virtual result_t OnCheckCertificate(const std::u16string& url, const Chain& chain,
                                      bool& trusted) {
    return eNotImplemented;
  }
};
// Clients answer it.
struct ICertificateCallbackRegistrar : IObject {
  static constexpr InterfaceId iid = 0x96242397;
  virtual result_t SetCallback(ICertificateCallback* callback) { return eNotImplemented; }
};

// The bodies are read and written while a request runs; either may be null.
struct IHttpClient : IObject {
  static constexpr InterfaceId iid = 0x2BE747AD;
  virtual result_t Request(const std::u16string& url, const HttpRequestParams& params,
                           HttpMethod method, IStream* requestBody, IStream* responseBody,
                           HttpResponse& response) {
    return eNotImplemented;
  }
  virtual result_t Reserved4() { return eNotImplemented; }
  virtual result_t Reserved5() { return eNotImplemented; }
  virtual result_t Reserved6() { return eNotImplemented; }
  virtual result_t Reserved7() { return eNotImplemented; }
  virtual result_t RequestAsync(const std::u16string& url, const HttpRequestParams& params,
                                HttpMethod method, IStream* requestBody, IStream* responseBody,
                                IHttpRequestCallback* callback, IHttpRequest** request) {
    return eNotImplemented;
  }
};

struct IHttpClientFactory : IObject {
  static constexpr InterfaceId iid = 0x8C2A356B;
  // There is one kind: IHttpClient::iid.
  virtual result_t CreateClient(InterfaceId kind, IHttpClient** client) { return eNotImplemented; }
};
struct IDefaultHttpClientFactory : IObject {
  static constexpr InterfaceId iid = 0xF623E84A;
  virtual result_t CreateClient(IHttpClient** client) { return eNotImplemented; }
};

}  // namespace qon
