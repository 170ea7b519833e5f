#include "qon/system.h"

#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"

namespace qon {
namespace {

// The version is changed to 7 after the first read, yet 6 comes back. The second machine forces a
// new read, which fails, and that failure stays even when the error is taken away.
TEST(System, RemembersTheVersionAndItsFailure) {
  std::uint32_t major = 0;
  {
    fake::Machine machine;
    machine->version = {
        .major = 6, .minor = 1, .build = 7601, .servicePackMajor = 1, .servicePackMinor = 2};
    OsVersion version;
    EXPECT_EQ(GetOsVersion(version), sOk);
    EXPECT_EQ(version.servicePack, 0x20001u);
    machine->version.major = 7;
    EXPECT_EQ(GetOsVersionMajor(major), sOk);
    EXPECT_EQ(major, 6u);
  }
  fake::Machine machine;
  machine->versionError = windows::ERROR_ACCESS_DENIED;
  EXPECT_EQ(GetOsVersionMajor(major), eUnspecified);
  machine->versionError = 0;
  EXPECT_EQ(GetOsBuildNumber(major), eUnspecified);
}

TEST(System, TellsA32BitProcessOnA64BitMachine) {
  fake::Machine machine;
  const std::uint32_t self = windows::GetCurrentProcessId();
  EXPECT_FALSE(IsWow64(self));
  machine->is64Bit = true;
  EXPECT_TRUE(IsWow64(self));
  // No such process, so the call itself fails, and that means no.
  EXPECT_FALSE(IsWow64(99999));
  // Without the export there is nothing to call, even on a 64-bit machine.
  machine->libraries[u"KERNEL32.DLL"].erase("IsWow64Process");
  EXPECT_FALSE(IsWow64(self));
}

TEST(System, TellsEntriesByTheirAttributes) {
  FindData data;
  // Gives each of the four questions a bit of its own, so that a sum of 1, 2, 4 or 8 proves that
  // exactly one of them said yes.
  const auto kind = [&](std::uint32_t attributes) {
    data.attributes = attributes;
    return data.IsDirectory() + 2 * data.IsFile() + 4 * data.IsDirectoryReparsePoint() +
           8 * data.IsFileReparsePoint();
  };
  EXPECT_EQ(kind(0x10), 1);
  EXPECT_EQ(kind(0x80), 2);
  EXPECT_EQ(kind(0x410), 4);
  EXPECT_EQ(kind(0x400), 8);
}

TEST(System, GoesThroughFoldersWhateverTheLengthOfTheirPath) {
  fake::DriveRoot drives;
  // Each step adds 25 characters to the first 2, so the loop ends at 302, long enough to need the
  // prefixed form.
  std::u16string folder = u"C:";
  while (folder.size() < 300) folder += u"\\a long name for a folder";
  drives.Write(folder + u"\\file", "");
  FileFind search;
  ASSERT_EQ(OpenFolderSearch(search, folder), sOk);
  std::vector<std::u16string> names;
  // Opening has already read the first entry, so the name is taken before the first Next.
  do names.push_back(search.GetName());
  while (search.Next() == sOk);
  EXPECT_EQ(names, (std::vector<std::u16string>{u".", u"..", u"file"}));
  EXPECT_EQ(search.Next(), sFalse);
  EXPECT_EQ(search.Close(), sOk);
  EXPECT_EQ(search.Close(), eInvalidHandle);
  EXPECT_EQ(OpenFolderSearch(search, u"C:\\none"), ePathNotFound);
}

struct CountingSubscription final : Object<ISubscription> {
  result_t Cancel() override { return ++cancelled, sOk; }
  int cancelled = 0;
};

struct Source final : Object<IEventSource> {
  result_t Subscribe(IObject* sink, std::uint32_t, ISubscription** out) override {
    // The caller's pointer will release what it gets, hence the reference added for it.
    if (sink) subscription->AddRef(), *out = subscription.Get();
    return sink ? sOk : eInvalidArgument;
  }
  objptr_t<CountingSubscription> subscription = MakeObject<CountingSubscription>();
};

TEST(System, CancelsASubscriptionOnce) {
  const auto source = MakeObject<Source>();
  SubscriptionHandle handle(source.Get(), source.Get());
  handle.Cancel();
  handle.Cancel();
  EXPECT_EQ(source->subscription->cancelled, 1);
  // Without a sink the source refuses and gives nothing; cancelling must cope with the empty
  // pointer.
  SubscriptionHandle refused(source.Get(), nullptr);
  refused.Cancel();
}

// Plays locator, registry and factory in one object. It knows class 7 alone, and CreateInstance
// insists on getting the same locator that the search began with.
struct Factories final : Object<IServiceLocator, IObjectFactoryRegistry, IObjectFactory> {
  result_t GetService(InterfaceId id, ClassId, void** out) override {
    return QueryInterface(id, out);
  }
  result_t GetFactory(ClassId clsid, IObjectFactory** out) override {
    if (clsid != 7) return eNotFound;
    return AddRef(), *out = this, sOk;
  }
  result_t CreateInstance(IServiceLocator* locator, InterfaceId id, void** out) override {
    return locator == this ? QueryInterface(id, out) : eUnexpected;
  }
};

TEST(System, CreatesObjectsOfTheHostsClasses) {
  const auto host = MakeObject<Factories>();
  objptr_t<IObjectFactory> made;
  EXPECT_EQ(CreateObjectByClassId(host.Get(), 7, made), sOk);
  EXPECT_EQ(made.Get(), static_cast<IObjectFactory*>(host.Get()));
  EXPECT_EQ(CreateObjectByClassId(host.Get(), 8, made), eNotFound);
  objptr_t<IAllocator> none;
  EXPECT_EQ(CreateObjectByClassId(host.Get(), 7, none), eNoInterface);
  // Gives back the one reference that the test still holds through `made`, so that the count below
  // shows whether the helper leaked any.
  made = nullptr;
  // One for `host` and one for this very call, which the Release below takes back.
  EXPECT_EQ(host->AddRef(), 2u);  // nobody kept a reference
  host->Release();
}

TEST(System, RemovesBracesWhereverTheyStand) {
  std::string text = "{A-B}";
  RemoveBraces(text);
  EXPECT_EQ(text, "A-B");
  text = "a}b{c";
  RemoveBraces(text);
  EXPECT_EQ(text, "abc");
}

}  // namespace
}  // namespace qon
