#include "platform/testing/product.h"
#include "platform/windows/text_case.h"

namespace fake {
namespace {

class ScanLevelOperation final : public qon::Object<product::IScanLevelOperation> {
 public:
  explicit ScanLevelOperation(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
  result_t Wait() override {
    m_calls->Add("ScanLevelOperation Wait");
    return qon::sOk;
  }

 private:
  const std::shared_ptr<CallLog> m_calls;
};

}  // namespace

SelfDefence::SelfDefence(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
SelfDefence::~SelfDefence() = default;

Applications::Applications() {
  Add({.id = 1, .path = u"System"});
  Add({.id = 2, .path = u"Unknown"});
}
Applications::~Applications() = default;

void Applications::Add(product::ApplicationRecord application) {
  std::scoped_lock lock(m_lock);
  m_applications[application.id] = std::move(application);
}

result_t Applications::GetInfo(std::uint64_t id, product::ApplicationRecord& record) {
  std::scoped_lock lock(m_lock);
  const auto found = m_applications.find(id);
  if (found == m_applications.end()) return eUnknown;
  record = found->second;
  return qon::sOk;
}

result_t Applications::GetIdByPath(const std::u16string& path, std::uint64_t& id) {
  std::scoped_lock lock(m_lock);
  for (const auto& [knownId, application] : m_applications) {
    if (!windows::EqualNoCase(application.path, path)) continue;
    id = knownId;
    return qon::sOk;
  }
  return eUnknown;
}

Threats::Threats() = default;
Threats::~Threats() = default;

void Threats::SetStatistics(const product::ThreatStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  m_statistics = statistics;
}

result_t Threats::GetInfo(std::uint32_t, product::ThreatStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  statistics = m_statistics;
  return qon::sOk;
}

ScanEngine::ScanEngine(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
ScanEngine::~ScanEngine() = default;

result_t ScanEngine::SetScanLevel(std::uint32_t level, product::IScanLevelOperation** operation) {
  m_calls->Add("SetScanLevel", level);
  if (operation) *operation = qon::MakeObject<ScanLevelOperation>(m_calls).Detach();
  return qon::sOk;
}

}  // namespace fake
