/*
 * Keeps what the engine last said about its databases and their type, answers questions from that
 * copy and tells subscribers of changes. Loads and rejections arrive as engine events and are
 * passed on through posted tasks. After a load the type is asked for until the engine gives it,
 * and only then are subscribers told. The lock guards the stored info and type; the engine is
 * asked before it is taken, and subscribers are called from a task of their own.
 */
#include "bases_load_handler.h"

#include "common/age_clock.h"
#include "qon/datetime.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using product::BasesInfo;
using product::BasesType;
using product::IBasesInfoProvider;

constexpr char kSource[] = "logic\\bases_load_handler";

// A function of its own, as records of other namespaces have no operator for traces.
struct Described {
  // Holds a reference only, so it is meant for a single trace statement during which the record
  // exists.
  const BasesInfo& info;

  friend qon::TraceStream& operator<<(qon::TraceStream& stream, const Described& bases) {
    return stream.Write("bases time ", qon::datetime_t{bases.info.basesTime}, ", build time ",
                        qon::datetime_t{bases.info.buildTime}, ", state ", bases.info.state,
                        ", load result ", qon::Hex(bases.info.loadResult), ", record count ",
                        bases.info.recordCount);
  }
};

// Gives 1 for a valid date and 0 for a state that is neither valid nor corrupted. For corrupted
// databases the load result decides: 2 if loading was prohibited, otherwise 4.
std::uint32_t DateState(const BasesInfo& info) {
  if (info.state == BasesInfo::kDateValid) return 1;
  if (info.state != BasesInfo::kCorrupted) return 0;
  return info.loadResult == qon::eProhibited ? 2 : 4;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<BasesLoadHandler>(0xF7D9D38D);

BasesLoadHandler::BasesLoadHandler(LogicEnvironment& environment)
    : PipelinedLogic(environment, "BasesLoadHandler") {
  Connect(Signals().OnStartupDelayed, &BasesLoadHandler::OnStartupDelayed);
}

// The date belongs to the AgeClock class, not to this object, and would outlive it.
BasesLoadHandler::~BasesLoadHandler() { AgeClock::SetFreshDate(0); }

result_t BasesLoadHandler::FinalConstruct() {
  const result_t result = SubscribeEvents<product::IBasesLoadEventsSource>(
      this, nullptr, [this] { RetryUntilDone(&BasesLoadHandler::CatchUp); });
  // A failed subscription does not stop the component from being created. Its getters answer
  // eNotReady as long as nothing has been stored.
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Cannot subscribe to antimalware::IBasesLoadEventsSubscription, "
                                "rc ="
                             << qon::ResultText{result};
  }
  return qon::sOk;
}

void BasesLoadHandler::OnStartupDelayed() {
  qon::objptr_t<IBasesInfoProvider> provider;
  qon::CheckResult(GetServiceLocator()->GetService(IBasesInfoProvider::iid, 0, provider.RefVoid()),
                   kSource, 179);
}

// An engine that came after this component may have loaded its databases before it was heard.
result_t BasesLoadHandler::CatchUp() {
  BasesInfo info;
  const result_t result =
      qon::GetInterface<IBasesInfoProvider>(GetServiceLocator())->GetBasesInfo(info);
  if (!qon::QON_SUCCEEDED(result)) return result;
  std::scoped_lock lock(Lock());
  // The engine was asked without the lock, so a load event may have been handled meanwhile. What
  // it stored is at least as recent and must not be overwritten.
  if (m_info) return qon::sFalse;
  m_info = info;
  PostTask([this] { ProcessBasesLoaded(BasesInfoEventReason::kLoaded); });
  return qon::sOk;
}

result_t BasesLoadHandler::OnBasesLoaded(const BasesInfo& info, std::uint32_t engineReason) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Bases loaded: " << Described{info};
    // Posted under the lock, so that subscribers hear of loads in the order in which they are kept.
    std::scoped_lock lock(Lock());
    // The first ones were on the disk, maybe for months.
    const bool wasDateValid = m_info && m_info->state & BasesInfo::kDateValid;
    // Only databases newer than dated ones seen before move the clock. If loads are dated day 10,
    // 12 and 11, the first sets nothing, the second sets day 12, and the third is stored without
    // touching the clock.
    if (wasDateValid && info.state & BasesInfo::kDateValid && info.basesTime > m_info->basesTime) {
      AgeClock::SetFreshDate(info.basesTime);
    }
    m_info = info;
    // An unknown reason is traced, but the load is still announced, as kLoaded.
    auto reason = BasesInfoEventReason::kLoaded;
    if (engineReason == 0) {
      reason = BasesInfoEventReason::kLoadedForReason0;
    } else if (engineReason == 1) {
      reason = BasesInfoEventReason::kLoadedForReason1;
    } else {
      QON_TRACE(Tracer(), 300) << "unknown bases load reason: " << engineReason;
    }
    PostTask([this, reason] { ProcessBasesLoaded(reason); });
  });
}

void BasesLoadHandler::ProcessBasesLoaded(BasesInfoEventReason reason) {
  // Must be set before the step starts, as the step reads it once the type is known. Another load
  // in the meantime replaces the reason.
  m_loadReason = reason;
  m_tellOfLoadedBases.Take();
}

// Nobody judges the age of databases of an unknown type: the engine is asked until it answers.
result_t BasesLoadHandler::TellOfLoadedBases() {
  BasesType type{};
  const result_t result = qon::TraceFailedResult(
      Tracer(), kSource, 202, "GetBasesType",
      qon::GetInterface<IBasesInfoProvider>(GetServiceLocator())->GetBasesType(type));
  if (!qon::QON_SUCCEEDED(result)) return result;
  std::scoped_lock lock(Lock());
  m_type = type;
  // The info is present here, because both OnBasesLoaded() and CatchUp() store it before they post
  // the task that leads to this step. The copies made under the lock keep info and type together,
  // even if another load arrives before subscribers are told.
  PostTask([=, this, info = *m_info, reason = m_loadReason.load()] {
    NotifyBasesInfo(info, type, reason);
  });
  return qon::sOk;
}

result_t BasesLoadHandler::OnBasesRejected() {
  return Guard([&] { PostTask([this] { ProcessBasesRejected(); }); });
}

void BasesLoadHandler::ProcessBasesRejected() {
  // Otherwise a type query still pending from an earlier load could succeed later and announce a
  // load after the rejection.
  m_tellOfLoadedBases.Cancel();
  // These values are told if the engine cannot answer: corrupted, with the highest possible build
  // time, and of the full type.
  BasesInfo info{.buildTime = ~std::uint64_t{0}, .state = BasesInfo::kCorrupted};
  BasesType type = BasesType::kFull;
  // Subscribers must hear of a rejection, whatever the engine can still say.
  Guard([&] {
    const auto provider = qon::GetInterface<IBasesInfoProvider>(GetServiceLocator());
    qon::CheckResult(provider->GetBasesInfo(info), kSource, 228);
    qon::CheckResult(provider->GetBasesType(type), kSource, 229);
  });
  std::scoped_lock lock(Lock());
  QON_TRACE(Tracer(), 500) << "Bases rejected: " << Described{info};
  m_info = info;
  m_type = type;
  PostTask([=, this] { NotifyBasesInfo(info, type, BasesInfoEventReason::kRejected); });
}

void BasesLoadHandler::NotifyBasesInfo(const BasesInfo& info, BasesType type,
                                       BasesInfoEventReason reason) {
  // Subscribers to the info hear first, then those to the type, who are told even if the type is
  // the same as before.
  EventsSubscriptionImpl<IBasesInfoEventsSubscription>::NotifySinks(
      &IBasesInfoEvents::OnBasesInfoChanged, info, type, reason);
  EventsSubscriptionImpl<IBasesTypeEventsSubscription>::NotifySinks(&IBasesTypeEvents::OnBasesType,
                                                                    type);
}

result_t BasesLoadHandler::GetBasesInfo(BasesInfo& info) {
  std::scoped_lock lock(Lock());
  if (!m_info) {
    QON_TRACE(Tracer(), 700) << "GetBasesInfo: bases are not ready";
    return qon::eNotReady;
  }
  info = *m_info;
  QON_TRACE(Tracer(), 800) << "GetBasesInfo: " << Described{info};
  return qon::sOk;
}

result_t BasesLoadHandler::GetBasesInfo(BasesDateInfo& info) {
  std::scoped_lock lock(Lock());
  if (!m_info) {
    QON_TRACE(Tracer(), 700) << "GetBasesInfo: bases are not ready";
    return qon::eNotReady;
  }
  // The date given here is the build time, not basesTime, by which OnBasesLoaded() compares
  // databases.
  info = {m_info->buildTime, DateState(*m_info)};
  QON_TRACE(Tracer(), 700) << "GetBasesInfo: bases date " << qon::datetime_t{info.date}
                           << ", state " << info.state;
  return qon::sOk;
}

result_t BasesLoadHandler::GetBasesType(BasesType& type) {
  std::scoped_lock lock(Lock());
  // The type is known later than the info. After the first load GetBasesInfo() can already succeed
  // while this still answers eNotReady; after a further load the previous type is given until the
  // engine has answered.
  if (!m_type) {
    QON_TRACE(Tracer(), 700) << "GetBasesType: bases are not ready";
    return qon::eNotReady;
  }
  type = *m_type;
  QON_TRACE(Tracer(), 700) << "GetBasesType: bases are "
                           << (type == BasesType::kFull ? "full" : "reduced");
  return qon::sOk;
}

}  // namespace bl
