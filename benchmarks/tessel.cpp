// The older framework: records as text for traces, profiles and messages, each beside what it is
// compared with.
#include <benchmark/benchmark.h>

#include <map>
#include <mutex>
#include <sstream>

#include "common/serialize_to_string.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/tessel.h"

namespace {

// --- The product's settings, some sixty fields: against the same lines through a stream.

void RecordToText(benchmark::State& state) {
  const tessel::cProductSettings settings;
  for (auto _ : state) benchmark::DoNotOptimize(bl::SerializeToString(settings));
}
BENCHMARK(RecordToText);

void RecordToStream(benchmark::State& state) {
  const tessel::cProductSettings settings;
  for (auto _ : state) {
    std::ostringstream text;
    for (const qon::Field& field : settings.Type().fields) {
      if (field.type->kind != qon::ValueKind::kUnsigned) continue;
      const std::uint64_t number = qon::ReadUnsigned(*field.type, field.locate(&settings));
      if (number != 0) {
        text << "\n\t" << field.name << " = " << std::dec << number << " (0x" << std::hex << number
             << ")";
      }
    }
    benchmark::DoNotOptimize(text.str());
  }
}
BENCHMARK(RecordToStream);

// --- "Protection" with its ten tasks, as it is read after every change of a task: with copies of
// all settings and without them.

template <tessel::ITaskManager::Extent extent>
void ReadProfiles(benchmark::State& state) {
  fake::Tessel tessel;
  fake::TaskManager tasks(tessel);
  for (auto _ : state) {
    tessel::cProfileTree protection;
    tasks.GetProfileInfo("Protection", protection, extent);
    benchmark::DoNotOptimize(protection.children.size());
  }
}
BENCHMARK(ReadProfiles<tessel::ITaskManager::kWhole>);
BENCHMARK(ReadProfiles<tessel::ITaskManager::kWithoutSettings>);

// --- Messages of 60 classes, of which one in ten has a receiver: against a map under a mutex.

struct Receiver : tessel::IMessageReceiver {
  qon::result_t OnMessage(const tessel::Message&) override { return 0; }
};

void SendMessages(benchmark::State& state) {
  static fake::Tessel* tessel = nullptr;
  static Receiver receiver;
  if (state.thread_index() == 0) {
    tessel = new fake::Tessel;
    tessel->Remember(false);
    for (std::uint32_t i = 0; i < 60; i += 10) {
      tessel->Root().RegisterReceiver(nullptr, i, tessel::ReceiverKind::kOrdinary, &receiver);
    }
  }
  std::uint32_t messageClass = 0;
  for (auto _ : state) tessel->Root().SendMessage({messageClass++ % 60, 1});
  if (state.thread_index() == 0) delete tessel;
}
BENCHMARK(SendMessages)->Threads(1)->Threads(8)->UseRealTime();

void SendThroughMap(benchmark::State& state) {
  static std::mutex lock;
  static std::map<std::uint32_t, std::vector<tessel::IMessageReceiver*>> receivers;
  static Receiver receiver;
  if (state.thread_index() == 0) {
    for (std::uint32_t i = 0; i < 60; i += 10) receivers[i] = {&receiver};
  }
  std::uint32_t messageClass = 0;
  for (auto _ : state) {
    std::vector<tessel::IMessageReceiver*> found;
    {
      std::scoped_lock guard(lock);
      const auto entry = receivers.find(messageClass % 60);
      if (entry != receivers.end()) found = entry->second;
    }
    const tessel::Message message{messageClass++ % 60, 1};
    for (auto* one : found) one->OnMessage(message);
  }
}
BENCHMARK(SendThroughMap)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
