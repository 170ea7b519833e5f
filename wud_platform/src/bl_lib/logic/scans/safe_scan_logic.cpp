/*
 * Keeps the chosen safe scan state and tells the engine the mode that follows from it.
 * FinalConstruct subscribes to the loading of the databases and draws the default for this start.
 * OnBasesLoaded applies the kept state and sets m_isAvEngineLoaded, before which the public
 * methods answer eNotReady; CatchUp takes the same path for databases that were loaded earlier.
 * Both a new choice and the kept one go through ApplySafeScanMode.
 */
#include "safe_scan_logic.h"

#include <random>

#include "platform/product/scan_engine.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\safe_scan_logic";
// One installation of so many, at one start of so many.
constexpr std::uint32_t kStartsWithout = 10'000;

const char* TextOf(bool isOn) { return isOn ? "enabled" : "disabled"; }

}  // namespace

const LogicConstructor kConstructor = Constructs<SafeScanLogic, IPersistentStorage>(0x02A8565D);

SafeScanLogic::SafeScanLogic(LogicEnvironment& environment,
                             const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "SafeScanLogic"),
      m_state(storage, "", "SafeScanState", std::uint32_t(SafeScanState::kDefault)) {}

result_t SafeScanLogic::FinalConstruct() {
  // A failed subscription does not fail the component: it is traced, no default is drawn, and
  // m_isOnByDefault keeps its initial true.
  const result_t result = SubscribeEvents<product::IBasesLoadEventsSource>(
      this, nullptr, [this] { RetryUntilDone(&SafeScanLogic::CatchUp); });
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300)
        << "Cannot subscribe to antimalware::IBasesLoadEventsSubscription, rc ="
        << qon::ResultText{result};
    return qon::sOk;
  }
  // Off when the drawn number is a multiple of 10,000: 20,000 gives 0 and so off, 12,345 gives
  // 2,345 and so on.
  m_isOnByDefault = std::random_device()() % kStartsWithout != 0;
  QON_TRACE(Tracer(), 700) << "SafeScan is " << TextOf(m_isOnByDefault) << " by default";
  return qon::sOk;
}

// An engine that came after this component may have loaded its databases before it was heard.
result_t SafeScanLogic::CatchUp() {
  product::BasesInfo info;
  const result_t result =
      qon::GetInterface<product::IBasesInfoProvider>(GetServiceLocator())->GetBasesInfo(info);
  // Passes reason 0, the one OnBasesLoaded acts on. If the event has come in the meantime, the
  // flag is set and the engine is not told twice.
  if (qon::QON_SUCCEEDED(result) && !m_isAvEngineLoaded) OnBasesLoaded(info, 0);
  return result;
}

bool SafeScanLogic::IsOn(SafeScanState state) const {
  return state == SafeScanState::kDefault ? m_isOnByDefault.load() : state == SafeScanState::kOn;
}

// The number goes into the trace and tells the callers apart: 91 for the question, 101 for the
// change.
bool SafeScanLogic::IsEngineLoaded(std::uint32_t line) const {
  return qon::TraceFailedCheck(Tracer(), kSource, line, "m_isAvEngineLoaded", m_isAvEngineLoaded);
}

// The answer is in the code itself: sOk for on, sFalse for off, eNotReady before the databases are
// loaded. A caller has to compare it with sOk.
result_t SafeScanLogic::IsSafeScanEnabled() {
  if (!IsEngineLoaded(91)) return qon::eNotReady;
  const SafeScanState state{m_state.Get()};
  return IsOn(state) ? qon::sOk : qon::sFalse;
}

result_t SafeScanLogic::SetSafeScanState(SafeScanState state) {
  if (!IsEngineLoaded(101)) return qon::eNotReady;
  return Guard([&] { return ApplySafeScanMode(state); });
}

// The state is stored last, after each step before it has succeeded, so a choice the engine
// refused is not kept. What is stored is the choice, not isOn, so kDefault follows the draw of
// each start.
result_t SafeScanLogic::ApplySafeScanMode(SafeScanState state) {
  const auto require = [this](std::uint32_t line, const char* expression, result_t result) {
    qon::RequireResult(Tracer(), kSource, line, expression, result);
  };
  using Engine = product::IEngineFacade;
  qon::objptr_t<Engine> engine;
  require(108,
          "qon::GetInterface(GetServiceLocator(), antimalware::EngineFacadeServiceKey, "
          "engine.Ref())",
          GetServiceLocator()->GetService(Engine::iid, Engine::clsid, engine.RefVoid()));
  qon::objptr_t<product::IEngineSafeScanControl> control;
  require(110, "engine.QueryInterface(engineSafeScanControl.Ref())",
          engine->QueryInterface(product::IEngineSafeScanControl::iid, control.RefVoid()));
  const bool isOn = IsOn(state);
  require(117, "engineSafeScanControl->SetSafeScanMode(isSafeScanEnabled)",
          control->SetSafeScanMode(isOn));
  QON_TRACE(Tracer(), 700) << "SafeScan setting is currently '" << TextOf(isOn) << "'";
  m_state.Set(static_cast<std::uint32_t>(state));
  return qon::sOk;
}

result_t SafeScanLogic::OnBasesLoaded(const product::BasesInfo&, std::uint32_t reason) {
  QON_TRACE(Tracer(), 700) << "OnBasesLoaded, reason = " << reason;
  if (reason != 0) return qon::sOk;
  // The flag below does not wait for the engine's consent: a busy engine is told again later.
  RetryUntilDone(&SafeScanLogic::ApplyKeptState);
  m_isAvEngineLoaded = true;
  return qon::sOk;
}

// Reads the state at each attempt, so a repeated one applies a choice made in the meantime.
result_t SafeScanLogic::ApplyKeptState() { return ApplySafeScanMode(SafeScanState{m_state.Get()}); }

result_t SafeScanLogic::OnBasesRejected() {
  QON_TRACE(Tracer(), 700) << "OnBasesRejected";
  return qon::sOk;
}

}  // namespace bl
