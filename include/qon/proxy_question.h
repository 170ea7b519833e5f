// Asks the product for the credentials of a proxy, for a thread that waits for the answer. The user
// may take his time: whoever does not need the answer any more takes the question back from another
// thread.
#pragma once

#include <future>
#include <mutex>

#include "platform/qon/proxy.h"

namespace qon {

// The answer to an asynchronous request.
class ProxyCredentialsAnswer final : public Object<IProxyCredentialsCallback> {
 public:
  result_t Success(const Proxy& proxy) override {
    m_proxy = proxy;
    return Error(sOk);
  }
  result_t Error(result_t code) override {
    m_result.set_value(code);
    return sOk;
  }
  // A failure leaves the proxy as it was.
  result_t Wait(Proxy& proxy) {
    const result_t result = m_result.get_future().get();
    if (result == sOk) proxy = std::move(m_proxy);
    return result;
  }

 private:
  std::promise<result_t> m_result;
  Proxy m_proxy;
};

class ProxyQuestion {
 public:
  // The proxy comes with the credentials that it has refused, and gets others.
  result_t Ask(IAsyncProxyCredentialsProvider& product, Proxy& proxy) {
    const auto answer = MakeObject<ProxyCredentialsAnswer>();
    objptr_t<IProxyRequestCanceler> canceler;
    const result_t asked =
        product.RequestProxyCredentialsAsync(0, proxy, answer.Get(), canceler.Ref());
    if (!QON_SUCCEEDED(asked)) return asked;
    if (SetCanceler(canceler) && canceler) canceler->Cancel();
    const result_t result = answer->Wait(proxy);
    SetCanceler(nullptr);
    return result;
  }

  // For good: a later question ends at once.
  void Cancel() {
    objptr_t<IProxyRequestCanceler> canceler;
    {
      std::scoped_lock lock(m_lock);
      m_isCancelled = true;
      canceler = m_canceler;
    }
    if (canceler) canceler->Cancel();
  }

 private:
  // Tells whether the question was taken back before.
  bool SetCanceler(const objptr_t<IProxyRequestCanceler>& canceler) {
    std::scoped_lock lock(m_lock);
    m_canceler = canceler;
    return m_isCancelled;
  }

  std::mutex m_lock;  // guards the members below
  bool m_isCancelled = false;
  objptr_t<IProxyRequestCanceler> m_canceler;
};

}  // namespace qon
