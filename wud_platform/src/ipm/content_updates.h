// How the content service, its updates and the requests to the server work together. The service
// updates the content when it is poked; the server-request controller knows when that is due.
#pragma once

#include <string>

#include "content_exchange.h"
#include "qon/variant.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl::ipm {

enum class PokeReason : std::uint32_t {
  kFirstStart = 1,
  kLocaleChanged = 4,
  kMorvathFanStatusChanged = 5,
  kScheduled = 6,
  kContentRequested = 8,
};

struct IServerRequestInitiator : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x0156210F;
  // "False" while the product does not use the network. "Already done" while an update runs;
  // another one follows it then.
  virtual qon::result_t Poke(PokeReason reason) { return qon::eNotImplemented; }
};

struct IExternalServerRequest : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE7F230E9;
  // Pokes the service unless nothing can have changed, which is "cancelled".
  virtual qon::result_t PokeServerRequest(PokeReason reason) { return qon::eNotImplemented; }
};

// Due when the dates of news begin for which a check was planned (INewsCheckScheduler).
inline constexpr std::uint32_t kNewsCheckSchedule = 0x533A498B;

struct IContentUpdatesChecker : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xFC742910;
  // Tells the subscribers what is new.
  virtual qon::result_t CheckContentUpdates() { return qon::eNotImplemented; }
};

struct IServerContentUpdateEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0xB3B47847;
  virtual qon::result_t OnContentUpdateStarted() { return qon::eNotImplemented; }
  virtual qon::result_t OnServerResponse(const Response& response) { return qon::eNotImplemented; }
  // "False" when there was nothing new.
  virtual qon::result_t OnContentSynchronized(qon::result_t result) { return qon::eNotImplemented; }
};
struct IServerContentUpdateEventsSubscription : IEventsSubscription<IServerContentUpdateEvents> {
  static constexpr qon::InterfaceId iid = 0x4D1985F9;
};

// To whom a running update reports.
struct IUpdateContentTaskObserver : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x5C4671DD;
  // "Cancelled" once the product stops, or its user doesn't let it ask the server any more. To be
  // asked before anything is sent.
  virtual qon::result_t CheckNotStopped() { return qon::eNotImplemented; }
  virtual qon::result_t OnServerResponse(const Response& response) { return qon::eNotImplemented; }
  virtual qon::result_t OnUpdateFinished(qon::result_t result) { return qon::eNotImplemented; }
  virtual qon::result_t OnContentChanged(const std::string& contentId) {
    return qon::eNotImplemented;
  }
};

// 0 while nothing is due, 1 while a request runs or is due.
struct IServerRequestStatus : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x8967D835;
  virtual qon::result_t GetServerRequestStatus(std::uint32_t& status) {
    return qon::eNotImplemented;
  }
};
struct IServerRequestStatusEvents : qon::IEvents {
  virtual qon::result_t OnServerRequestStatusChanged(std::uint32_t status) {
    return qon::eNotImplemented;
  }
};
struct IServerRequestStatusEventsSubscription : IEventsSubscription<IServerRequestStatusEvents> {
  static constexpr qon::InterfaceId iid = 0x0D8752A7;
};

struct IRequestParameters : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xAD931E8D;
  virtual qon::result_t FillRequestParameters(Request& request) { return qon::eNotImplemented; }
  // Since the last request. `store` makes the present ones count as sent.
  virtual qon::result_t CheckRequestParametersChanged(bool& changed, bool store) {
    return qon::eNotImplemented;
  }
};

enum class IpmParameter : std::uint32_t {
  kPbvFilesDirectory = 0,           // wide text
  kTestServerResponseFilePath = 1,  // wide text
  kPreserveTemporaryFilesOnFailure = 2,
  kSkipSslCertificateCheck = 3,  // never honoured
  kSkipSignatureCheck = 4,       // never honoured
  kTest = 5,
};

struct IIpmParametersConfigurator : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x40AB2237;
  // "Not found" for one that has no value.
  virtual qon::result_t GetParameter(IpmParameter key, qon::variant_t& value) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetParameter(IpmParameter key, const qon::variant_t& value) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl::ipm
