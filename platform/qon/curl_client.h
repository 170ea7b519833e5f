// The host's HTTP client on the real network, over libcurl. It takes the proxies that the host's
// detector names, and asks the product for the credentials that a proxy wants. Redirects are
// followed, from HTTPS never to HTTP.
#pragma once

#include "platform/qon/http_client.h"
#include "platform/qon/service_locator.h"

namespace qon {

// Whoever lets the factory go ends all requests. Its locator must live as long.
objptr_t<IHttpClientFactory> CreateHttpClientFactory(IServiceLocator* locator);

}  // namespace qon
