// A request for content, which evaluates the filters of every branch, while nobody traces.
#include <benchmark/benchmark.h>

#include "wud_platform/src/bl_lib/testing/test_environment.h"
#include "wud_platform/src/ipm/filtering/ipm_content_filter.h"

namespace {

using namespace bl::ipm;

// Times one request for news over a root with 10,000 equal branches, each with its own filter and
// a single news item. The environment, the tree and the empty states reader are made once before
// the loop, so a pass consists of the filtering and the filling of a new list.
void BM_FilterContent(benchmark::State& state) {
  bl::TestEnvironment host;
  host.tracer->SetLevel(300);
  host.environment->Set(u"Localization", u"en");
  host.environment->Set(u"ProductType", u"wef");
  host.environment->Set(u"ProductVersion", u"21.3.10.391");
  FilteredSettings branch;
  branch.Filter.Localization = u"de;en*";
  branch.Filter.ProductType = u"gol;wef";
  branch.Filter.ProductVerMin = u"21.3";
  branch.Items = {qon::anyptr_t(NewsItem())};
  UpdatableSettings root;
  for (int i = 0; i < state.range(0); ++i) root.Items.push_back(qon::anyptr_t(branch));
  const qon::anyptr_t content(root);
  const auto states = qon::MakeObject<qon::Object<bl::IProductStatesReader>>();
  for (auto _ : state) {
    std::vector<qon::anyptr_t> items;
    FilterContent({host.Environment(), states, u""}, content, NewsItem::serid, items, ~0u);
    if (items.size() != root.Items.size()) state.SkipWithError("content is missing");
  }
}
BENCHMARK(BM_FilterContent)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
