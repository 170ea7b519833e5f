#include "platform/qon/storage.h"

#include <gmock/gmock.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"
#include "qon/exception.h"

namespace fake {
namespace {

using qon::GetInterface;
using qon::IStorage;
using qon::objptr_t;
using qon::result_t;
using qon::sOk;
using testing::HasSubstr;
using testing::StartsWith;

// This is all that a record type needs.
struct Threat {
  static constexpr qon::SerialId serid = 0x0E570011;
  std::u16string name;
  std::uint64_t objectId = 0;
  QON_FIELDS(Threat, name, objectId)
};
QON_RECORD(Threat)

struct ScanSettings {
  static constexpr qon::SerialId serid = 0x0E570012;
  bool scansArchives = false;
  std::int16_t priority = 0;
  double timeLimit = 0;
  qon::DateValue lastRun;
  std::string profile;
  std::u16string folder;
  qon::Blob key;
  Threat worst;
  std::vector<Threat> threats;
  std::array<std::uint8_t, 3> days{};
  std::optional<std::int32_t> exitCode;
  qon::variant_t note;
  qon::anyptr_t extension;
  QON_FIELDS(ScanSettings, scansArchives, priority, timeLimit, lastRun, profile, folder, key, worst,
             threats, days, exitCode, note, extension)
};
QON_RECORD(ScanSettings)

ScanSettings MakeSettings() {
  ScanSettings settings;
  settings.scansArchives = true;
  settings.priority = -3;
  settings.timeLimit = 1.5;
  settings.lastRun = {130701927020000000};
  settings.profile = "Scan <\"quick\">";
  settings.folder = u"C:\\Документы";
  settings.key = {0, 0xFF, 0x0D};
  settings.worst = {u"Test.File", ~std::uint64_t{0}};
  settings.threats = {{u"First", 1}, {u"", 2}};
  settings.days = {1, 3, 5};
  settings.exitCode = -1;
  settings.note = u"from the user";
  settings.extension = qon::anyptr_t(Threat{u"Any", 7});
  return settings;
}

bool IsSame(const Host& host, const qon::RecordRef& a, const qon::RecordRef& b) {
  bool same = false;
  GetInterface<qon::IMetaInfoProvider>(host.Locator())->Compare(a, b, same);
  return same;
}

class Stream final : public qon::Object<qon::IStream> {
 public:
  result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    *read = static_cast<std::uint32_t>(text.copy(static_cast<char*>(buffer), count, m_position));
    m_position += *read;
    return sOk;
  }
  result_t Write(const void* data, std::uint32_t count, std::uint32_t* written) override {
    text.append(static_cast<const char*>(data), count);
    *written = count;
    return sOk;
  }
  std::string text;

 private:
  std::size_t m_position = 0;
};

TEST(Storage, KeepsARecordInXmlText) {
  Host host;
  const auto storages = GetInterface<qon::IXmlStorageFactory>(host.Locator());
  const auto serializer = GetInterface<qon::IStorageSerializer>(host.Locator());

  std::u16string xml;
  objptr_t<IStorage> storage;
  ASSERT_EQ(storages->CreateXmlStorageFromString(xml, false, storage.Ref()), sOk);
  ASSERT_EQ(serializer->Serialize(storage.Get(), MakeSettings()), sOk);
  ASSERT_EQ(storage->Flush(), sOk);
  EXPECT_NE(xml.find(u"<folder>C:\\Документы</folder>"), xml.npos);

  ScanSettings read;
  ASSERT_EQ(storages->CreateXmlStorageFromString(xml, true, storage.Ref()), sOk);
  ASSERT_EQ(serializer->Deserialize(storage.Get(), read), sOk);
  EXPECT_TRUE(IsSame(host, read, MakeSettings()));

  // The document knows the type of its record.
  qon::anyptr_t any;
  ASSERT_EQ(serializer->DeserializeAny(storage.Get(), any), sOk);
  EXPECT_EQ(any.As<ScanSettings>()->priority, -3);
}

TEST(Storage, KeepsARecordInAnXmlFile) {
  DriveRoot drives;
  Host host;
  const auto storages = GetInterface<qon::IXmlStorageFactory>(host.Locator());
  const auto serializer = GetInterface<qon::IStorageSerializer>(host.Locator());
  const std::u16string path = u"C:\\settings.xml";

  objptr_t<IStorage> storage;
  EXPECT_EQ(storages->CreateXmlStorageFromFile(path, true, storage.Ref()), qon::eFileNotFound);
  ASSERT_EQ(storages->CreateXmlStorageFromFile(path, false, storage.Ref()), sOk);
  ASSERT_EQ(serializer->Serialize(storage.Get(), MakeSettings()), sOk);
  ASSERT_EQ(storage->Flush(), sOk);

  ScanSettings read;
  ASSERT_EQ(storages->CreateXmlStorageFromFile(path, true, storage.Ref()), sOk);
  ASSERT_EQ(serializer->Deserialize(storage.Get(), read), sOk);
  EXPECT_TRUE(IsSame(host, read, MakeSettings()));
  EXPECT_EQ(storage->Flush(), qon::eAccessDenied);  // opened for reading
}

TEST(Storage, KeepsARecordInJson) {
  Host host;
  const auto storages = GetInterface<qon::IJsonStorageFactory>(host.Locator());
  const auto serializer = GetInterface<qon::IStorageSerializer>(host.Locator());

  const auto stream = qon::MakeObject<Stream>();
  objptr_t<IStorage> storage;
  ASSERT_EQ(storages->CreateJsonStorage(stream.Get(), storage.Ref()), sOk);
  ASSERT_EQ(serializer->Serialize(storage.Get(), MakeSettings()), sOk);
  ASSERT_EQ(storage->Flush(), sOk);
  EXPECT_THAT(stream->text, StartsWith(R"({"scansArchives":true,"priority":-3,"timeLimit":1.5,)"));
  EXPECT_THAT(stream->text, HasSubstr(R"("threats":[{"name":"First","objectId":1},)"));

  ScanSettings read;
  ASSERT_EQ(storages->OpenJsonStorage(stream.Get(), storage.Ref()), sOk);
  ASSERT_EQ(serializer->Deserialize(storage.Get(), read), sOk);
  EXPECT_TRUE(IsSame(host, read, MakeSettings()));
}

TEST(Storage, KeepsARecordInTheRegistry) {
  Machine machine;
  Host host;
  const auto storages = GetInterface<qon::IRegistryStorageFactory>(host.Locator());
  const auto serializer = GetInterface<qon::IStorageSerializer>(host.Locator());

  objptr_t<IStorage> storage;
  EXPECT_LT(storages->OpenStorage("hklm\\Software\\Scan", storage.Ref(), false), 0);
  ASSERT_EQ(storages->OpenStorage("hklm\\Software\\Scan", storage.Ref(), true), sOk);
  ScanSettings settings = MakeSettings();
  settings.threats.resize(12);  // more than a list sorted by its names would keep in order
  settings.threats.back().objectId = 99;
  ASSERT_EQ(serializer->Serialize(storage.Get(), settings), sOk);
  ASSERT_EQ(serializer->Serialize(storage.Get(), settings), sOk);  // leaves nothing of the first

  ScanSettings read;
  ASSERT_EQ(storages->OpenStorage("HKEY_LOCAL_MACHINE\\software\\scan", storage.Ref(), false), sOk);
  ASSERT_EQ(serializer->Deserialize(storage.Get(), read), sOk);
  EXPECT_TRUE(IsSame(host, read, settings));

  // What others write, and what they read.
  windows::RegistryKey key;
  ASSERT_EQ(key.Open(windows::HKEY_LOCAL_MACHINE, u"Software\\Scan", windows::KEY_ALL_ACCESS), 0u);
  windows::RegistryValue folder;
  EXPECT_EQ(key.GetValue(u"folder", folder), 0u);
  EXPECT_EQ(folder, windows::RegistryValue::Text(settings.folder));
  key.SetValue(u"ErrorCategory", windows::RegistryValue::Dword(7));
  qon::variant_t value;
  EXPECT_EQ(storage->GetValue("ErrorCategory", value), sOk);
  EXPECT_EQ(value.GetType(), qon::variant_t::kUInt32);
  EXPECT_EQ(value, 7u);
  EXPECT_EQ(storage->GetValue("missing", value), qon::eFileNotFound);
  key.SetValue(u"broken", {windows::REG_DWORD, {1, 2}});
  EXPECT_EQ(storage->GetValue("broken", value), qon::eInvalidType);
}

TEST(Storage, LosesNothingWhenTheRegistryRefusesANewRecord) {
  Machine machine;
  Host host;
  const auto serializer = GetInterface<qon::IStorageSerializer>(host.Locator());
  objptr_t<IStorage> storage;
  ASSERT_EQ(GetInterface<qon::IRegistryStorageFactory>(host.Locator())
                ->OpenStorage("hklm\\Software\\Scan", storage.Ref(), true),
            sOk);
  ASSERT_EQ(serializer->Serialize(storage.Get(), MakeSettings()), sOk);
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software\\Scan\\worst"] =
      windows::ERROR_ACCESS_DENIED;
  EXPECT_EQ(serializer->Serialize(storage.Get(), MakeSettings()), qon::eAccessDenied);

  machine->registryErrors.clear();
  ScanSettings read;
  ASSERT_EQ(serializer->Deserialize(storage.Get(), read), sOk);
  EXPECT_TRUE(IsSame(host, read, MakeSettings()));
}

TEST(Storage, KeepsARecordInBytes) {
  Host host;
  objptr_t<qon::IBinarySerializer> serializer;
  GetInterface<qon::IBinarySerializerFactory>(host.Locator())->CreateSerializer(serializer.Ref());

  std::size_t size = 0;
  ASSERT_EQ(serializer->CalculateBufferSize(MakeSettings(), size), sOk);
  qon::Blob bytes(size);
  ASSERT_EQ(serializer->Serialize(MakeSettings(), bytes), sOk);
  ScanSettings read;
  ASSERT_EQ(serializer->Deserialize(bytes, read), sOk);
  EXPECT_TRUE(IsSame(host, read, MakeSettings()));

  // Whatever is missing at the end or changed on the way, nothing breaks.
  for (std::size_t i = 0; i < size; ++i) {
    ScanSettings untouched;
    EXPECT_LT(serializer->Deserialize(std::span(bytes).first(i), untouched), 0);
    EXPECT_TRUE(IsSame(host, untouched, ScanSettings()));
    for (const std::uint8_t damage : {0x01, 0x80, 0xFF}) {
      qon::Blob damaged = bytes;
      damaged[i] ^= damage;
      serializer->Deserialize(damaged, untouched);
    }
  }
}

TEST(Storage, TakesWhatFitsARecordAndRefusesTheRest) {
  const std::string deep(1000, '[');
  const struct {
    std::string json;
    result_t result;
    std::string error;
  } cases[] = {
      {R"({"priority":5,"unknown":{"x":[1]}})", sOk, ""},
      {R"({"priority":5)", qon::eInvalidArgument, ""},
      {R"("priority")", qon::eInvalidArgument, ""},
      {R"({"priority":70000})", qon::eInvalidType, "Field name: priority"},
      {R"({"priority":"5"})", qon::eInvalidType, "Field name: priority"},
      {R"({"priority":[5]})", qon::eInvalidType, "Field name: priority"},
      {R"({"worst":5})", qon::eInvalidType, "Field name: worst"},
      {R"({"days":[1,2]})", qon::eUnexpected, "Field name: days"},
      {R"({"days":[1,2,"x"]})", qon::eInvalidType, "Field name: days, Index: 2"},
      {R"({"days":[{"$type":1},2,3]})", qon::eInvalidType, "Field name: days, Index: 0"},
      {R"({"threats":[{},{"name":1}]})", qon::eInvalidType,
       "Object name: Threat, Field name: name"},
      {R"({"extension":{"$type":1}})", qon::eMetaInformationNotFound, "Field name: extension"},
      {R"({"key":"0g"})", qon::eInvalidType, "Field name: key"},
      {R"({"note":)" + deep, qon::eInvalidSize, ""},
  };
  Host host;
  const auto storages = GetInterface<qon::IJsonStorageFactory>(host.Locator());
  const auto serializer = GetInterface<qon::IStorageSerializer>(host.Locator());
  for (const auto& c : cases) {
    SCOPED_TRACE(c.json.substr(0, 60));
    const auto stream = qon::MakeObject<Stream>();
    stream->text = c.json;
    ScanSettings settings = MakeSettings();
    std::string error;
    objptr_t<IStorage> storage;
    result_t result = storages->OpenJsonStorage(stream.Get(), storage.Ref());
    if (result == sOk) result = serializer->Deserialize(storage.Get(), settings, &error);
    EXPECT_EQ(result, c.result);
    EXPECT_THAT(error, HasSubstr(c.error));
    EXPECT_EQ(settings.priority, c.result == sOk ? 5 : -3);
    EXPECT_EQ(settings.folder, MakeSettings().folder);
  }
}

TEST(Storage, RefusesBrokenXml) {
  std::u16string deep;
  for (int i = 0; i < 200; ++i) deep += u"<a>";
  for (int i = 0; i < 200; ++i) deep += u"</a>";
  const struct {
    std::u16string xml;
    result_t result;
  } cases[] = {
      {u"", qon::eInvalidArgument},
      {u"<a><b></a>", qon::eInvalidArgument},
      {u"<a><b type=\"int32\">5x</b></a>", qon::eInvalidArgument},
      {u"<a><b type=\"uint8\">256</b></a>", qon::eInvalidArgument},
      {u"<a><b type=\"unknown\">5</b></a>", qon::eInvalidArgument},
      {deep, qon::eInvalidSize},
      {u"<a><b type=\"int32\">-5</b></a>", sOk},
  };
  Host host;
  const auto storages = GetInterface<qon::IXmlStorageFactory>(host.Locator());
  for (const auto& c : cases) {
    std::u16string xml = c.xml;
    objptr_t<IStorage> storage;
    EXPECT_EQ(storages->CreateXmlStorageFromString(xml, true, storage.Ref()), c.result);
    EXPECT_EQ(xml, c.xml);
  }
}

TEST(Storage, IsATreeOfNamedValues) {
  Host host;
  std::u16string xml = u"<root><QPX-agent><name>agent</name></QPX-agent><other/></root>";
  objptr_t<IStorage> root, agent, data;
  GetInterface<qon::IXmlStorageFactory>(host.Locator())
      ->CreateXmlStorageFromString(xml, false, root.Ref());
  std::size_t count = 0;
  root->GetNodesCount(count);
  EXPECT_EQ(count, 1u);
  ASSERT_EQ(root->GetNode(0, agent.Ref()), sOk);
  EXPECT_EQ(root->GetNode(1, data.Ref()), qon::ePathNotFound);
  qon::variant_t value;
  EXPECT_EQ(agent->GetValue("name", value), sOk);
  EXPECT_EQ(value, u"agent");
  EXPECT_EQ(agent->GetValue("Name", value), qon::eFileNotFound);

  ASSERT_EQ(agent->CreateNode("data", data.Ref()), sOk);
  // Texts that XML alone would not give back.
  for (const char16_t* text : {u"", u"  ", u"a\r\nb", u"\xD800", u"\x01"}) {
    EXPECT_EQ(data->SetValue("any name", text), sOk);
    root->Flush();
    objptr_t<IStorage> reread, node;
    GetInterface<qon::IXmlStorageFactory>(host.Locator())
        ->CreateXmlStorageFromString(xml, true, reread.Ref());
    reread->GetNode("QPX-agent", node.Ref());
    objptr_t<IStorage> inner;
    ASSERT_EQ(node->GetNode("data", inner.Ref()), sOk);
    EXPECT_EQ(inner->GetValue("any name", value), sOk);
    EXPECT_EQ(value, text);
  }
  EXPECT_EQ(agent->RemoveNode("data"), sOk);
  EXPECT_EQ(agent->RemoveNode("data"), qon::ePathNotFound);
}

}  // namespace
}  // namespace fake
