// The in-product content as others use it all the time: asked for by type, and compared with what
// it was after every change of the product's state.
#include <benchmark/benchmark.h>

#include "platform/testing/drive_root.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/ipm/culture_date_format.h"
#include "wud_platform/src/ipm/ipm_parameters_configurator.h"
#include "wud_platform/src/ipm/ipm_service.h"
#include "wud_platform/src/ipm/testing/content_files.h"

namespace bl::ipm {
namespace {

// Times the content service against a product with a chosen number of content files: a lookup by
// type, a list of all news, a check of many subscriptions, and the formatting of dates on its own.
// Product writes the files and makes the service before the timed loop, so the loops hold little
// but the calls. The subscriber adds nothing to its base and serves only as a target to register.
struct Nobody final : qon::Object<IContentUpdatesSubscriber> {};

// As many items as the argument, one a file, each with a filter that lets the product pass.
struct Product {
  explicit Product(std::int64_t items) {
    core.tracer->SetLevel(0);
    core.environment->Set(u"DataFolder", u"C:\\Data");
    core.environment->Set(u"Localization", u"en");
    core.environment->Set(u"ProductVersion", u"16.0.1.596");
    for (std::int64_t i = 0; i < items; ++i) {
      const std::string id = std::to_string(i);
      FilteredSettings settings;
      settings.Filter = {.Localization = u"de;en", .ProductVerMin = u"1.0.0.0"};
      NewsContainer news;
      news.items = {{.contentId = id, .contentUri = u"page.htm"}};
      // Version checks are only in the last file.
      settings.Items = {qon::anyptr_t(news)};
      // With 100 items only file 99 holds a version check, so a lookup of that type has a single
      // match among all files. With one item, file 0 holds both kinds.
      if (i + 1 == items) settings.Items.push_back(qon::anyptr_t(VerCheck{.contentId = id}));
      files.Write(u"C:\\Data\\ipm\\default\\" + qon::FromUtf8(id) + u"\\meta.xml",
                  {qon::anyptr_t(settings)});
    }
    // Made after the loop, so the files are there whenever the service reads them.
    service = MakeLogic<IPMService>(
        core.Environment(),
        qon::objptr_t<IIpmParametersConfigurator>(
            MakeLogic<IpmParametersConfigurator>(core.Environment())),
        nullptr, qon::MakeObject<qon::Object<ICostAwareNetworking>>(),
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment())),
        nullptr, nullptr);
  }

  // The order of the members matters: files is built from core, and the service, declared last, is
  // destroyed while the core and the drives still exist.
  fake::DriveRoot drives;
  TestCore core;
  const ContentFiles files{core, core.Environment()};
  qon::objptr_t<IPMService> service;
};

void GetContent(benchmark::State& state) {
  Product product(state.range(0));
  for (auto _ : state) {
    qon::anyptr_t content;
    if (product.service->GetContent(VerCheck::serid, nullptr, content, nullptr) != qon::sOk) {
      state.SkipWithError("not found");
    }
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(GetContent)->Arg(1)->Arg(100);

void GetNews(benchmark::State& state) {
  Product product(state.range(0));
  for (auto _ : state) {
    std::vector<qon::anyptr_t> news;
    product.service->GetContentArray(NewsItem::serid, nullptr, news);
    // One news item a file, so a smaller count means that a filter refused a branch or a file was
    // not read.
    if (news.size() != static_cast<std::size_t>(state.range(0))) state.SkipWithError("not found");
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(GetNews)->Arg(1)->Arg(100);

void CheckSubscriptions(benchmark::State& state) {
  Product product(100);
  // Holds a reference to each subscriber for the whole run, as the service is handed a bare
  // pointer.
  std::vector<qon::objptr_t<Nobody>> subscribers;
  for (std::int64_t i = 0; i < state.range(0); ++i) {
    subscribers.push_back(qon::MakeObject<Nobody>());
    // The second field differs for each subscriber, so no two subscriptions are the same.
    const ContentLocale locale{"en", std::to_string(i)};
    product.service->SubscribeToContentUpdates(VerCheck::serid, &locale, subscribers.back().Get());
  }
  for (auto _ : state) product.service->CheckContentUpdates();
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(CheckSubscriptions)->Arg(10)->Arg(1000)->Unit(benchmark::kMillisecond);

void FormatDates(benchmark::State& state) {
  std::uint64_t time = 130701927020000000;
  for (auto _ : state) {
    // The time moves on with every call, so no result can be taken over from the call before.
    benchmark::DoNotOptimize(FormatDate(time += 10'000'000, GetCultureDateFormat(8)));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(FormatDates);

}  // namespace
}  // namespace bl::ipm
