/*
 * Runs whole updates against fake drives, a fake server and a fake web, and compares what the
 * observer heard and what the drives hold afterwards. The fixture's pool merely keeps the
 * submitted task, so a test decides when and on which thread it runs. Update makes a new task,
 * runs it to its end and reads the index back as the known items of the next one, which lets a
 * test chain updates. Other tests drive Start, Stop and Run by hand to stop at a chosen moment.
 */
#include "wud_platform/src/ipm/updates/update_content_task.h"

#include "platform/testing/com_state.h"
#include "platform/testing/content_server.h"
#include "platform/testing/disk_cache.h"
#include "platform/testing/machine.h"
#include "platform/windows/com.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "signature/tool/test_authority.h"
#include "wud_platform/bl/interfaces/param_resolver.h"
#include "wud_platform/bl/interfaces/statistics.h"
#include "wud_platform/bl/outside_calls.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/logic/settings/updatable_settings_service.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"
#include "wud_platform/src/ipm/updates/testing/content_site.h"
#include "wud_platform/src/ipm/updates/testing/drive_content.h"
#include "wud_platform/src/ipm/updates/update_package.h"

namespace bl::ipm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Calls = std::vector<std::string>;

// Keeps the task instead of running it. The reference also keeps it alive once the object that
// Make returned has gone.
struct Pool final : qon::Object<IThreadPool> {
  qon::result_t RunAsync(qon::ITask* submitted, std::uint32_t) override {
    task = submitted;
    return qon::sOk;
  }
  qon::objptr_t<qon::ITask> task;
};

// Writes the calls down in their order, in one log with Statistics, so a test sees what came
// before what.
struct Observer final : qon::Object<IUpdateContentTaskObserver> {
  explicit Observer(Calls& log) : calls(log) {}
  qon::result_t CheckNotStopped() override { return isStopped ? qon::eCancelled : qon::sOk; }
  qon::result_t OnServerResponse(const Response& response) override {
    calls.push_back("response " + std::to_string(response.content.size()));
    // From then on CheckNotStopped refuses, and DownloadItems, which asks before each item, ends
    // the run.
    isStopped = isStopped || stopsAtResponse;
    return qon::sOk;
  }
  qon::result_t OnUpdateFinished(qon::result_t result) override {
    calls.push_back("finished " + qon::ToUtf8(qon::HexText16(result)));
    return qon::sOk;
  }
  qon::result_t OnContentChanged(const std::string& id) override {
    calls.push_back("changed " + id);
    return qon::sOk;
  }
  Calls& calls;
  bool isStopped = false;
  bool stopsAtResponse = false;
};

struct Statistics final : qon::Object<IHtmlStatistics> {
  explicit Statistics(Calls& log) : calls(log) {}
  bool ContentDownloaded(const std::string& id) override {
    calls.push_back("downloaded " + id);
    return false;
  }
  Calls& calls;
};

struct Trust final : qon::Object<product::ICertificateCheck> {
  qon::result_t Check(product::ICertificateInfoSource*, product::CertificateVerdict&) override {
    return qon::sOk;
  }
};

struct Parameters final : qon::Object<IRequestParameters> {
  qon::result_t FillRequestParameters(Request&) override { return qon::sOk; }
};

struct Configurator final : qon::Object<IIpmParametersConfigurator> {
  qon::result_t GetParameter(IpmParameter key, qon::variant_t& value) override {
    const auto found = values.find(key);
    if (found == values.end()) return qon::eNotFound;
    value = found->second;
    return qon::sOk;
  }
  std::map<IpmParameter, qon::variant_t> values;
};

// What addresses call "<Edition>".
struct Edition final : qon::Object<IParamResolver> {
  qon::result_t Resolve(const std::u16string& name, std::u16string& value) override {
    if (name != u"Edition") return qon::eNotFound;
    return value = u"basic", qon::sOk;
  }
};

// The members depend on their order: site and storage are built from host, observer from calls.
struct ContentUpdateThreads : testing::Test {
  ContentUpdateThreads() {
    const auto states = qon::MakeObject<qon::Object<IProductStatesReader>>();
    const auto loader = MakeLogic<UpdatableSettingsService>(host.Environment(), states);
    host.Register(qon::objptr_t<IUpdatableSettingsService>(loader));
    host.Register(qon::MakeObject<Statistics>(calls));
    host.Register(qon::MakeObject<Trust>());
    host.Register(qon::MakeObject<Parameters>());
    drives.MakeFolder(folders.Custom());
  }

  qon::objptr_t<IContentUpdate> Make() {
    return CreateContentUpdate({known, folders, host.Locator(), observer, parameters, storage});
  }
  // What the observer and the statistics heard. The items that the index names are known then.
  Calls Update() {
    // The trace is emptied first, so what a test finds in it comes from this run.
    host.tracer->Clear();
    calls.clear();
    EXPECT_EQ(Make()->Start(pool.Get()), qon::sOk);
    std::exchange(pool->task, nullptr)->Run();
    known = GetIndex();
    return calls;
  }

  std::vector<ContentReference> GetIndex() {
    Response index;
    qon::objptr_t<qon::IStorage> file;
    qon::GetInterface<qon::IXmlStorageFactory>(host.Locator())
        ->CreateXmlStorageFromFile(ContentFolders::IndexOf(folders.Custom()), true, file.Ref());
    if (file) {
      qon::GetInterface<qon::IStorageSerializer>(host.Locator())->Deserialize(file.Get(), index);
    }
    return index.content;
  }

  // The items that a new start would find, each with the names of its files.
  std::map<std::string, std::string> GetItems() {
    const bool hasIndex =
        qon::filesystem::CheckExists(ContentFolders::IndexOf(folders.Custom())) == qon::sOk;
    std::map<std::string, std::string> items;
    // An item that is named but has no folder gets an empty text, and fails the check for meta.xml
    // in GetIds.
    for (const ContentReference& reference : GetIndex()) items[reference.id];
    constexpr std::string_view kRoot = "C/data/ipm/custom/en-US/";
    for (const auto& [path, content] : GetDriveContent(drives)) {
      if (!path.starts_with(kRoot) || path.back() == '/') continue;
      const std::string inner = path.substr(kRoot.size());
      const std::size_t end = inner.find('/');
      // Files right below the root, such as the index, belong to no item.
      if (end == inner.npos) continue;
      const std::string id = inner.substr(0, end);
      if (!hasIndex || items.contains(id)) items[id] += inner.substr(end) + "=" + content + ";";
    }
    return items;
  }
  std::vector<std::string> GetIds() {
    std::vector<std::string> ids;
    for (const auto& [id, files] : GetItems()) {
      EXPECT_THAT(files, HasSubstr("meta.xml")) << id;
      ids.push_back(id);
    }
    return ids;
  }

  // All but the folders of downloaded content.
  DriveContent GetOutside() const {
    // Used to show that an item leaves nothing beside the two folders that an update works in.
    DriveContent content = GetDriveContent(drives);
    std::erase_if(content, [](const auto& entry) {
      return entry.first.starts_with("C/data/ipm/custom/en-US/") ||
             entry.first.starts_with("C/data/ipm/downloads/");
    });
    return content;
  }

  fake::DriveRoot drives;
  TestEnvironment host;
  const ContentFolders folders{u"C:\\data", u"C:\\keys", {"en", "US"}};
  ContentSite site{host, folders};
  Calls calls;
  const qon::objptr_t<Pool> pool = qon::MakeObject<Pool>();
  const qon::objptr_t<Observer> observer = qon::MakeObject<Observer>(calls);
  const qon::objptr_t<Configurator> parameters = qon::MakeObject<Configurator>();
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(host.Environment());
  std::vector<ContentReference> known;
};

TEST_F(ContentUpdateThreads, HoldsWhatTheServerLists) {
  const auto a = site.Offer("a"), b = site.Offer("b"), c = site.Offer("c");
  site.Answer({b, a, b});
  // The 3 counts the answer as received. b is fetched once despite its two entries, and the order
  // is that of the ids.
  EXPECT_THAT(Update(),
              ElementsAre("response 3", "finished 0x00000000", "downloaded a", "downloaded b"))
      << host.tracer->Text();
  EXPECT_THAT(GetIds(), ElementsAre("a", "b"));

  // Another address makes no other item.
  site.Answer({{"b", "http://elsewhere.example/"}, a});
  // This is sFalse: nothing new and nothing obsolete, as ids alone are compared.
  EXPECT_THAT(Update(), ElementsAre("response 2", "finished 0x00000001"));

  site.Answer({c, a});
  EXPECT_THAT(Update(), ElementsAre("response 2", "finished 0x00000000", "downloaded c"));
  EXPECT_THAT(GetIds(), ElementsAre("a", "c"));
  EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\data\\ipm\\custom\\en-US\\b"), qon::sFalse);

  // The same empty list with a request to ask later changes nothing, while without it both items
  // become obsolete and go.
  site.Answer({}, true);
  EXPECT_THAT(Update(), ElementsAre("response 0", "finished 0x80000063"));
  EXPECT_THAT(GetIds(), ElementsAre("a", "c"));
  site.Answer({});
  EXPECT_THAT(Update(), ElementsAre("response 0", "finished 0x00000000"));
  EXPECT_THAT(GetIds(), IsEmpty());
}

// At the trace record "Extract archive" the file on disk is exchanged for another one, if it can
// be deleted at that moment. Whether the deletion is refused or the new file is ignored,
// forged.htm must not turn up.
TEST_F(ContentUpdateThreads, UnpacksTheArchiveThatItHasVerified) {
  const std::u16string archive = u"C:\\data\\ipm\\downloads\\a.zip";
  const std::string forged =
      MakeZip({{"meta.xml", site.Describe(UpdatableSettings())}, {"forged.htm", "<p>"}});
  site.Answer({site.Offer("a")});
  bool wasThere = false;
  host.Register<qon::ITracer>(qon::MakeObject<fake::Interruption>([&](std::string_view record) {
    if (record.find("Extract archive") == record.npos) return;
    wasThere = qon::filesystem::CheckExists(archive) == qon::sOk;
    if (qon::filesystem::DeleteFile(archive) == qon::sOk) drives.Write(archive, forged);
  }));
  Update();
  host.Register<qon::ITracer>(host.tracer);
  EXPECT_TRUE(wasThere);
  EXPECT_THAT(GetItems()["a"], Not(HasSubstr("forged.htm")));
  EXPECT_EQ(qon::filesystem::CheckExists(archive), qon::sFalse);
}

// The content folder is a link into a user's folder here. The item must be found under the content
// path but not at the link's target, so a real folder has to take the link's place.
TEST_F(ContentUpdateThreads, GoesWhereNoLinkLeads) {
  drives.MakeFolder(u"C:\\Users\\Owner");
  qon::filesystem::RemoveAll(u"C:\\data\\ipm\\custom\\en-US");
  drives.Link(u"C:\\data\\ipm\\custom\\en-US", u"C:\\Users\\Owner");
  site.Answer({site.Offer("a")});
  Update();
  EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\Users\\Owner\\a"), qon::sFalse);
  EXPECT_THAT(GetIds(), ElementsAre("a"));
}

// At every step that is traced a crash leaves the old content or the new.
TEST_F(ContentUpdateThreads, CanEndAtAnyStep) {
  for (const bool isFirst : {true, false}) {
    SCOPED_TRACE(isFirst ? "the first update" : "a later one");
    if (isFirst) {
      site.Answer({site.Offer("b"), site.Offer("a")});
    } else {
      site.Answer({site.Offer("b"), site.Offer("c"), site.Offer("d")});
    }
    const auto before = GetItems();
    std::vector<std::map<std::string, std::string>> states;
    // Records what a new start would find at each trace record of the updater. While c and d are
    // being moved the index still names a and b, so the state equals the one before; once it is
    // replaced, the folder of a no longer counts.
    host.Register<qon::ITracer>(qon::MakeObject<fake::Interruption>([&](std::string_view record) {
      if (record.find("ipm.content.updater") != record.npos) states.push_back(GetItems());
    }));
    Update();
    host.Register<qon::ITracer>(host.tracer);
    const auto after = GetItems();
    EXPECT_NE(before, after);
    // Keeps the loop below from passing for want of states.
    EXPECT_GT(states.size(), 20u);
    for (const auto& state : states) EXPECT_TRUE(state == before || state == after);
  }
}

// On a slow disk, the files of all of them would hold the end of the product up for long.
TEST_F(ContentUpdateThreads, EndsWithTheItemThatIsBeingMoved) {
  const auto isThere = [&](const char* id) {
    return qon::filesystem::CheckExists(ContentFolders::ResourceIn(folders.Custom(), id)) ==
           qon::sOk;
  };
  site.Answer({site.Offer("a"), site.Offer("b"), site.Offer("c")});
  const auto update = Make();
  update->Start(pool.Get());
  {
    // The disk's callback stops the update once a is in its place. The move of b is still
    // completed, and the check before the next one ends the run with c not moved.
    const fake::DiskCache disk(drives.Native(), [&] {
      if (isThere("a")) update->Stop();
    });
    std::exchange(pool->task, nullptr)->Run();
  }
  EXPECT_TRUE(isThere("b"));
  EXPECT_FALSE(isThere("c"));
  // The known items are still none, so a and b come again over the folders left behind.
  Update();
  EXPECT_THAT(GetIds(), ElementsAre("a", "b", "c"));
}

TEST_F(ContentUpdateThreads, GoesOnAfterAnUpdateThatHasNotEnded) {
  site.Answer({site.Offer("a"), site.Offer("b")});
  // The move of "b" is refused once.
  {
    fake::Machine machine;
    machine->fileErrors[u"C:\\data\\ipm\\custom\\en-US\\b"] = windows::ERROR_ACCESS_DENIED;
    EXPECT_THAT(Update(), ElementsAre("response 2", "finished 0x80000045"));
    EXPECT_THAT(host.tracer->Text(),
                HasSubstr("300 bl\tipm.content.updater Can not move resource"
                          ", source C:\\data\\ipm\\downloads\\b, destination"));
    // a is already in its place when b fails, yet no item is found: EnsureIndex wrote an index
    // without items before the first move, and a isn't named there. So the next run fetches both.
    EXPECT_THAT(GetIds(), IsEmpty());
  }
  EXPECT_THAT(Update(),
              ElementsAre("response 2", "finished 0x00000000", "downloaded a", "downloaded b"));
  EXPECT_THAT(GetIds(), ElementsAre("a", "b"));
}

// Windows takes "News" and "news" for one folder.
TEST_F(ContentUpdateThreads, KeepsAnItemWhoseIdChangesItsCase) {
  const auto offer = [this](const char* id, const char* content) {
    return site.Offer(id, {{"meta.xml", site.Describe(UpdatableSettings())}, {"a", content}});
  };
  const auto read = [] {
    return windows::ReadWholeFile(u"C:\\data\\ipm\\custom\\en-US\\news\\a").value_or("nothing");
  };
  site.Answer({offer("News", "old")});
  Update();
  EXPECT_EQ(read(), "old");
  // The answer's 2 includes NEWS, which is dropped for sharing the folder of news. News is
  // obsolete by its id, but its folder is taken by news and isn't deleted after the move.
  site.Answer({offer("news", "new"), {"NEWS", "http://content.example/News.zip"}});
  EXPECT_THAT(Update(), ElementsAre("response 2", "finished 0x00000000", "downloaded news"));
  EXPECT_EQ(read(), "new");
  EXPECT_THAT(Update(), ElementsAre("response 2", "finished 0x00000001"));
  site.Answer({});
  Update();
  EXPECT_EQ(read(), "nothing");
}

TEST_F(ContentUpdateThreads, FetchesAgainWhatHasGone) {
  site.Answer({site.Offer("a"), site.Offer("b")});
  Update();
  qon::filesystem::RemoveAll(u"C:\\data\\ipm\\custom\\en-US\\a");
  // a is known and listed, so this run fetches nothing; but its description is missing, and
  // UpdateServerResponse leaves it out of the index. For the run after that, a is new.
  Update();
  EXPECT_THAT(Update(), ElementsAre("response 2", "finished 0x00000000", "downloaded a"));
  EXPECT_THAT(GetIds(), ElementsAre("a", "b"));
}

// Its description could not be read: nothing is known of it.
TEST_F(ContentUpdateThreads, ReplacesAnItemThatIsDamaged) {
  site.Answer({site.Offer("a")});
  Update();
  drives.Write(u"C:\\data\\ipm\\custom\\en-US\\a\\meta.xml", "<broken");
  // The item is missing among the known ones though the index names it. So its id counts as new,
  // and the move replaces the damaged folder.
  known.clear();
  EXPECT_THAT(Update(), ElementsAre("response 1", "finished 0x00000000", "downloaded a"));
  EXPECT_THAT(GetItems()["a"], Not(HasSubstr("<broken")));
}

// Adds the item that packages are to change, and packages for it. Unlike the item they come by
// HTTPS, so a failed one is dropped and a good one is put on the waiting list.
struct UpdatePackageThreads : ContentUpdateThreads {
  UpdatePackageThreads() {
    item = site.Offer("item", {{"meta.xml", site.Describe(UpdatableSettings())}, {"a", "old"}});
  }
  std::vector<ZipItem> Files(const UpdateContent& description) {
    return {
        {"meta.xml", site.Describe(description)}, {"new.xml", "<changed/>"}, {"files/a", "new"}};
  }
  ContentReference Package(const std::string& id, const UpdateContent& description) {
    return site.OfferSecurely(id, Files(description));
  }
  // Gives the item a new description and puts the one packed file in two places, named with either
  // kind of slash.
  const UpdateContent change{"item", u"new.xml", {{u"files/a", u"a"}, {u"files\\a", u"b\\c"}}};
  ContentReference item;
};

TEST_F(UpdatePackageThreads, ChangesAnotherItem) {
  const auto package = Package("package", change);
  site.Answer({package});
  // There is no "changed" here: the item isn't there yet, so ApplyPackage returns false and the
  // package stays on the list.
  EXPECT_THAT(Update(), ElementsAre("response 1", "finished 0x00000000", "downloaded package"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("New UCS list: package;"));

  // It has waited for its item.
  const fake::DiskCache disk(drives.Native());
  site.Answer({package, item});
  EXPECT_THAT(Update(),
              ElementsAre("response 2", "changed item", "finished 0x00000000", "downloaded item"))
      << host.tracer->Text();
  EXPECT_EQ(GetItems()["item"],
            "/a=new;/b/c=new;/meta.xml=<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<changed/>\n;");
  // The new files must have been written through, not just be in the cache, by the time the update
  // ends.
  for (const char* file : {"/a", "/b/c", "/meta.xml"}) {
    EXPECT_TRUE(disk.IsOnDisk(drives.Native() + "/C/data/ipm/custom/en-US/item" + file)) << file;
  }
  EXPECT_THAT(Update(), ElementsAre("response 2", "finished 0x00000001"));
}

TEST_F(UpdatePackageThreads, ComesOverALinkThatNamesTheProduct) {
  host.Register(qon::MakeObject<Edition>());
  const std::string server = "https://" + qon::ToUtf8(ResourceDownloader::kRedirectHost);
  // The address in the answer names <Edition>, which resolves to "basic", so the archive has to
  // lie under /basic/change.
  site.Put(server + "/basic/change", MakeZip(Files(change)));
  site.Answer({item, {"package", server + "/<Edition>/change"}});
  EXPECT_THAT(Update(), ElementsAre("response 2", "changed item", "finished 0x00000000",
                                    "downloaded item", "downloaded package"))
      << host.tracer->Text();
}

TEST_F(UpdatePackageThreads, HostilePackagesReachNothingElse) {
  const auto other = site.Offer("other");
  site.Answer({item, other});
  Update();
  drives.Write(u"C:\\secret", "password");
  const std::string itemBefore = GetItems()["item"];
  const DriveContent before = GetDriveContent(drives);
  // The first case climbs from C:\data\ipm\custom\en-US\package: five steps up are C:\, where
  // secret lies. In the last one files/a exists and missing doesn't, so a change that has begun
  // must leave the item as it was.
  const struct {
    const char* what;
    UpdateContent description;
  } cases[] = {
      {"reads above its folder", {"item", u"..\\..\\..\\..\\..\\secret", {}}},
      {"reads by a whole path", {"item", u"new.xml", {{u"C:\\secret", u"a"}}}},
      {"writes above the item", {"item", u"new.xml", {{u"files/a", u"../other/meta.xml"}}}},
      {"writes by a whole path", {"item", u"new.xml", {{u"files/a", u"C:\\evil"}}}},
      {"changes the folder of all", {"..", u"new.xml", {}}},
      {"changes what is in an item", {"item\\b", u"new.xml", {}}},
      {"fails halfway", {"item", u"new.xml", {{u"files/a", u"a"}, {u"missing", u"b"}}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    site.Answer({item, other, Package("package", c.description)});
    EXPECT_THAT(Update(), Not(testing::Contains(HasSubstr("changed"))));
    EXPECT_THAT(host.tracer->Text(), HasSubstr("PerformContentReplacement failed: rc = 0x8"));
    // A package that fails is done with: ApplyPackage returns true and the list is empty, so it
    // isn't tried again.
    EXPECT_THAT(host.tracer->Text(), HasSubstr("New UCS list: \n"));
    EXPECT_EQ(GetItems()["item"], itemBefore);

    // Makes the package obsolete, so its own folder goes and the drives can be compared as a
    // whole.
    site.Answer({item, other});
    Update();
    EXPECT_EQ(GetDriveContent(drives), before);
  }
}

TEST_F(ContentUpdateThreads, HostileItemsChangeNothing) {
  site.Answer({site.Offer("old")});
  Update();
  const std::vector<ZipItem> files{{"meta.xml", site.Describe(UpdatableSettings())}};
  const auto good = site.Offer("good");
  const auto renamed = site.Offer("renamed");
  site.Put("http://content.example/stolen.zip",
           signing::SignForTests(MakeZip(files), u"renamed.zip"));
  site.Put("http://content.example/name.zip", MakeZip(files));
  const auto secure = site.OfferSecurely("secure", files);
  // The case in capitals is expected to end the update, as a package wouldn't: it counts as an
  // ordinary item.
  site.Put("HTTPS://content.example/secure.zip", MakeZip(files));

  // These two end the whole update. good comes before x and is already downloaded by then, but
  // nothing has been moved, so old stays. In the cases with the others just the bad item is left
  // out, good is installed and old goes.
  const Calls refused{"response 2", "finished 0x8000005a"},
      failed{"response 2", "finished 0x8000006b"};
  const Calls others{"response 2", "finished 0x00000000", "downloaded good"};
  const struct {
    const char* what;
    ContentReference item;
    Calls calls;
  } cases[] = {
      {"no signature", {"x", "http://content.example/name.zip"}, refused},
      {"no signature by HTTPS in capitals", {"x", "HTTPS://content.example/secure.zip"}, refused},
      {"the signature of another name", {"x", "http://content.example/stolen.zip"}, refused},
      {"no name", {"x", "http://content.example/"}, failed},
      {"the folder above as name", {"x", "http://content.example/.."}, failed},
      {"an id that leads up", {"..", renamed.url}, others},
      {"an id that is a path", {"a\\..\\..\\b", renamed.url}, others},
      {"an id that would be two in a list", {"a;b", renamed.url}, others},
      {"no id", {"", renamed.url}, others},
      {"the index as id", {"Index.xml", renamed.url}, others},
      {"an id that no folder can have", {"a?", renamed.url}, others},
      {"no package by HTTPS", secure, others},
      {"a server that is not there", {"x", "https://missing.example/a.zip"}, others},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    site.Answer({good, c.item});
    const DriveContent before = GetOutside();
    EXPECT_EQ(Update(), c.calls) << host.tracer->Text();
    EXPECT_THAT(GetIds(), c.calls == others ? ElementsAre("good") : ElementsAre("old"));
    EXPECT_EQ(GetOutside(), before);
    site.Answer({site.Offer("old")});
    Update();
  }
}

TEST_F(ContentUpdateThreads, StopsAndStartsOnce) {
  site.Answer({site.Offer("a")});
  const auto update = Make();
  EXPECT_EQ(update->Start(pool.Get()), qon::sOk);
  EXPECT_EQ(update->Start(pool.Get()), qon::eAlreadyDone);
  // Stopped before it runs: Observer() throws at the first check of the phases, and the report
  // finds no observer.
  update->Stop();
  pool->task->Run();
  EXPECT_THAT(calls, IsEmpty());
  EXPECT_THAT(host.tracer->Text(), HasSubstr("300 Failure #1: "));

  observer->isStopped = true;
  EXPECT_THAT(Update(), ElementsAre("finished 0x80000051"));
  observer->isStopped = false;
  observer->stopsAtResponse = true;
  EXPECT_THAT(Update(), ElementsAre("response 1", "finished 0x80000051"));
  // The runs ended before an archive was requested.
  EXPECT_THAT(host.Get<fake::Web>().TakeRequests(), IsEmpty());
  observer->isStopped = observer->stopsAtResponse = false;
  fake::Machine machine;
  // COM that refuses ends the run before the server is asked. RPC_E_CHANGED_MODE means that the
  // thread already uses COM in another mode, and the run goes on.
  machine->Part<fake::ComState>().initializeResult = qon::eAccessDenied;
  EXPECT_THAT(Update(), ElementsAre("finished 0x80000045"));
  machine->Part<fake::ComState>().initializeResult = windows::RPC_E_CHANGED_MODE;
  EXPECT_THAT(Update(), ElementsAre("response 1", "finished 0x00000000", "downloaded a"));
  EXPECT_EQ(machine->Part<fake::ComState>().initialized, 0);
}

TEST_F(ContentUpdateThreads, TakesTheAnswerOfATest) {
  Response response;
  response.content = {site.Offer("a")};
  drives.Write(u"C:\\answer.xml", site.Describe(response));
  auto& path = parameters->values[IpmParameter::kTestServerResponseFilePath];
  path = std::u16string(u"C:\\answer.xml");
  EXPECT_THAT(Update(), ElementsAre("response 1", "finished 0x00000000", "downloaded a"));
  path = std::u16string(u"C:\\missing.xml");
  EXPECT_THAT(Update(), ElementsAre("finished 0x80010102"));
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("Can not load ***test*** server response from file \"C:\\missing.xml\""));
  path = std::u16string();
  EXPECT_THAT(Update(), ElementsAre("finished 0x80010109"));
}

TEST_F(ContentUpdateThreads, StopsWhileAnArchiveIsOnItsWay) {
  site.Answer({site.Offer("a")});
  auto& web = host.Get<fake::Web>();
  web.Put(u"http://content.example/a.zip", {.body = "archive", .isHeld = true});
  const auto update = Make();
  update->Start(pool.Get());
  // The run waits for the held archive on its own thread, and the loop below waits until the
  // request is out. That join returns shows that Stop cut the transfer off.
  std::thread run([this] { pool->task->Run(); });
  while (web.TakeRequests().empty()) std::this_thread::yield();
  update->Stop();
  run.join();
  EXPECT_THAT(calls, ElementsAre("response 1"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Finished, err = 0x80000051"));
}

TEST_F(ContentUpdateThreads, StopsWhileTheServerDoesNotAnswer) {
  // Hides the fixture's pool, which is why that one is written this->pool below.
  qon::objptr_t<qon::IFrameworkThreadPool> pool;
  qon::GetInterface<qon::IThreadPoolFactory>(host.Locator())->Create({}, nullptr, pool.Ref());
  const OutsideWorkers workers(std::move(pool));
  auto& server = host.Get<fake::ContentServer>();
  server.Hold();
  const auto update = Make();
  update->Start(this->pool.Get());
  std::thread run([this] { this->pool->task->Run(); });
  while (server.TakeRequests().empty()) std::this_thread::yield();
  // The server still holds its answer, so the run ends because Stop cancels the client.
  update->Stop();
  run.join();
  EXPECT_THAT(calls, IsEmpty());
  server.GoOn();
}

TEST_F(ContentUpdateThreads, ReadsTheListOfPackagesThatWait) {
  // Empty and blank entries are skipped, and a repeated id is kept once. Since ";" divides the
  // list, an id with one in it would come back as two.
  OpenPersistentValue<std::string>(storage, "UpdateContentTask", "UpdateContentSettings", "")
      ->Set(std::string("a;; ;b"));
  PendingPackages packages(storage);
  EXPECT_THAT(packages.ids, ElementsAre("a", "b"));
  packages.Add("a");
  packages.Add("c");
  EXPECT_EQ(packages.Store(), "a;b;c;");
}

}  // namespace
}  // namespace bl::ipm
