#include "platform/testing/self_defence.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<SelfDefence, product::ISelfDefenceControl, product::IBsodAssert> kService;
}  // namespace

SelfDefence::SelfDefence(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
SelfDefence::~SelfDefence() = default;

}  // namespace fake
