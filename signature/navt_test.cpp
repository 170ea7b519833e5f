/*
 * Exercises the signature library with registries and files signed by test keys, both genuine and
 * forged. A check takes two steps on one context: root, intermediate and catalogue registries are
 * prepared first and stay in the context, then objects are checked by their own signature or by a
 * digest in a catalogue. The fixture's Prepare and Check each fill a list, run one step and hand
 * the list to Finish, which reads the statuses and destroys it. What a context has accepted
 * outlives the list that brought it, so tests that need a blank context release the old one and
 * make another. The memory test does without the fixture and runs in a child process.
 */
#include "signature/navt.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>

#include "signature/entry.h"
#include "signature/tool/test_authority.h"

namespace navt {
namespace {

using signing::KeyRegistry;
using signing::PublicKeyOf;
using signing::SignFile;

// A context and what the program does with it.
class Navt : public testing::Test {
 protected:
  // The null third argument means that there is no host for files, so these tests can pass data
  // only in buffers.
  Navt() : context(navt_init(std::malloc, std::free, nullptr, true)) {}
  // Releases whichever context is there at the end. A test that swaps the context must release the
  // one it takes out and leave a valid one here.
  ~Navt() override { navt_done(context, true); }

  // Compared as a whole, so a test pins the result of the call together with the number, order and
  // value of the statuses.
  struct Outcome {
    navt_result result;
    std::vector<navt_result> statuses;  // of the registries; NAVT_OK for an object without one
    bool operator==(const Outcome&) const = default;
  };

  // The accepted registries stay in the context after the list is gone. This is why a later Check,
  // with a list of its own, can rely on them.
  Outcome Prepare(const std::vector<std::string>& registries) {
    navt_list list = nullptr;
    navt_list_create(&list);
    for (const std::string& registry : registries) Add(list, registry, true);
    const navt_result result = navt_prepare_registries(context, list, 0);
    return Finish(list, result);
  }

  // Gives all the objects the same name. The size is in bytes, two for each UTF-16 unit and no
  // terminator, so u"name" is passed as 8 bytes. An empty name adds no parameter at all.
  Outcome Check(const std::vector<std::string>& objects, std::u16string_view name = {}) {
    navt_list list = nullptr;
    navt_list_create(&list);
    for (const std::string& object : objects) {
      const navt_entry entry = Add(list, object, false);
      if (!name.empty()) navt_object_add_param(list, entry, name.data(), name.size() * 2);
    }
    const navt_result result = navt_check_objects(context, list, 0);
    return Finish(list, result);
  }

  static navt_entry Add(navt_list list, const std::string& data, bool isRegistry) {
    const auto add = isRegistry ? navt_list_add_registry_buffer : navt_list_add_object_buffer;
    return add(list, 0, data.data(), data.size(), nullptr, nullptr);
  }

  // Takes over the list: neither it nor its entries may be used afterwards. The statuses come in
  // the order in which the entries were added. The list must also have recorded the same result
  // that the call returned.
  static Outcome Finish(navt_list list, navt_result result) {
    Outcome outcome{result, {}};
    for (Node* entry = list->FirstChild(); entry; entry = entry->NextSibling()) {
      const Cell* const status = entry->FindProperty(kStatusProperty);
      outcome.statuses.push_back(status ? status->Dword() : NAVT_OK);
    }
    EXPECT_EQ(list->DwordProperty(kStatusProperty), result);
    navt_list_destroy(list);
    return outcome;
  }

  // Gives 0 when the attribute is missing or larger than four bytes as well as when its value is
  // 0. An expected 0 therefore means "absent or zero".
  static std::uint32_t Attribute(navt_entry entry, std::uint16_t attribute) {
    std::uint32_t value = 0, size = sizeof value;
    return navt_entry_get_attribute(nullptr, entry, attribute, &value, &size) == NAVT_OK ? value
                                                                                         : 0;
  }

  const std::string root = signing::TestRootRegistry();
  const std::string intermediate = signing::TestIntermediateRegistry();
  const std::string data = SignFile("The data of a file", signing::kTestDataKey, u"name");
  navt_context context;
};

// Counts bits from the lowest of the first byte: bit 10 is in byte 10 / 8 = 1, and the mask is 1
// << 2 = 4. The text is a copy, so the caller's stays as it was.
std::string WithBitChanged(std::string text, std::size_t bit) {
  text[bit / 8] ^= 1 << bit % 8;
  return text;
}

// Covers both ways to be trusted at once: the first object carries a signature, the second has
// none and is found by its digest. The name goes into that digest too, so Check has to pass the
// same one.
TEST_F(Navt, VerifiesWhatTheChainVouchesFor) {
  const std::string unsignedFile = "A file without a signature";
  const std::string catalogue =
      signing::TestCatalogue({signing::DigestForCatalogue(unsignedFile, u"name")});
  EXPECT_EQ(Prepare({root, intermediate, catalogue}),
            (Outcome{NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_OK}}));
  EXPECT_EQ(Check({data, unsignedFile}, u"name"), (Outcome{NAVT_OK, {NAVT_OK, NAVT_OK}}));
}

// Every forgery is refused, whatever the chain has accepted before, and says why.
TEST_F(Navt, RefusesForgedObjects) {
  ASSERT_EQ(Prepare({root, intermediate}).result, NAVT_OK);
  std::string garbage = data;
  // Overwrites 88 characters and leaves the last two alone, so what is damaged is the signature
  // and not the end that follows it.
  std::fill(garbage.end() - 90, garbage.end() - 2, '?');
  std::string zeroes = data;
  // Ends at the same place, as 86 - 84 leaves two characters. Unlike the garbage above, this is
  // reported as malformed.
  zeroes.replace(zeroes.size() - 86, 84, 84, 'A');  // r = s = 0
  const signing::PrivateKey stranger = signing::MakeKey();
  // The status tells the reason for each object, while the result is the same for all of them. In
  // the row "the name as data" the eight UTF-16 bytes of the name stand between the 18 bytes of
  // content and the signature, and no name is passed: moving bytes from the name into the data
  // must not verify.
  const struct {
    const char* what;
    std::string object;
    std::u16string name;
    navt_result status;
  } cases[] = {
      {"no signature", "The data of a file", u"name", NAVT_ERR_SIGNATURE_INVALID},
      {"a garbage signature", garbage, u"name", NAVT_ERR_SIGNATURE_INVALID},
      {"a signature of zeroes", zeroes, u"name", NAVT_ERR_SIGNATURE_MALFORMED},
      {"another name", data, u"other", NAVT_ERR_SIGNATURE_INVALID},
      {"no name", data, u"", NAVT_ERR_SIGNATURE_INVALID},
      {"the name as data", "The data of a file" + std::string("n\0a\0m\0e\0", 8) + data.substr(18),
       u"", NAVT_ERR_SIGNATURE_INVALID},
      {"cut off", data.substr(0, data.size() - 1), u"name", NAVT_ERR_SIGNATURE_INVALID},
      {"cut off at the start", data.substr(1), u"name", NAVT_ERR_SIGNATURE_INVALID},
      {"something behind the signature", data + "x", u"name", NAVT_ERR_SIGNATURE_INVALID},
      {"two files glued together", data + data, u"name", NAVT_ERR_SIGNATURE_INVALID},
      {"a stranger's key", SignFile("x", stranger, u"name"), u"name", NAVT_ERR_SIGNATURE_INVALID},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Check({c.object}, c.name), (Outcome{NAVT_ERR_NOT_TRUSTED, {c.status}})) << c.what;
    // The right one beside it neither helps nor suffers.
    EXPECT_EQ(Check({data, c.object}, u"name").statuses[0], NAVT_OK) << c.what;
  }
  // Goes through the content and the signature alike. Only the result is compared, since the
  // reason may depend on where the changed bit falls.
  for (std::size_t bit = 0; bit < data.size() * 8; ++bit) {
    EXPECT_EQ(Check({WithBitChanged(data, bit)}, u"name").result, NAVT_ERR_NOT_TRUSTED) << bit;
  }
}

TEST_F(Navt, RefusesForgedRegistries) {
  const signing::PrivateKey stranger = signing::MakeKey();
  // The content hands the stranger a key for catalogues each time. The rows vary only the
  // identifier and the key that signs, and so show which key may sign which role.
  const auto signedBy = [&](const signing::PrivateKey& key, std::uint32_t id) {
    return SignFile(KeyRegistry(id, {{PublicKeyOf(stranger), signing::kTestCatalogue}}), key);
  };
  // A root that names the stranger for intermediate registries and is signed by the stranger too.
  // With an intermediate registry by the same key it forms a chain that is consistent in itself
  // but does not start at the right key.
  const std::string otherRoot = SignFile(
      KeyRegistry(kRootRegistry, {{PublicKeyOf(stranger), kIntermediateRegistry}}), stranger);
  // Genuine, as the root's key for intermediate registries signs it, but it ties each of two keys
  // to one catalogue. The data key is good for the first identifier and must not pass for the
  // second.
  const std::string twoKeys =
      SignFile(KeyRegistry(kIntermediateRegistry,
                           {{PublicKeyOf(signing::kTestDataKey), signing::kTestCatalogue},
                            {PublicKeyOf(stranger), signing::kOtherTestCatalogue}}),
               signing::kTestRootKey);
  std::string otherRole = intermediate;  // the identifier in the header
  // Changes the header without signing again, so the signature no longer covers what the registry
  // claims to be.
  otherRole[5] ^= 6;
  // The result tells whether the chain stands, the statuses what became of each registry. Without
  // an accepted root and intermediate registry the call fails with NAVT_ERR_NOT_FOUND, even if the
  // root itself was fine. A bad catalogue below a good chain leaves the result at NAVT_OK and
  // shows only in its own status, so callers have to look at both.
  const struct {
    const char* what;
    std::vector<std::string> registries;
    Outcome outcome;
  } cases[] = {
      {"no registry", {}, {NAVT_ERR_EMPTY_LIST, {}}},
      {"no root", {intermediate}, {NAVT_ERR_NOT_FOUND, {NAVT_ERR_SIGNATURE_INVALID}}},
      {"only a root", {root}, {NAVT_ERR_NOT_FOUND, {NAVT_OK}}},
      {"another chain",
       {otherRoot, signedBy(stranger, kIntermediateRegistry)},
       {NAVT_ERR_NOT_FOUND, {NAVT_ERR_SIGNATURE_INVALID, NAVT_ERR_SIGNATURE_INVALID}}},
      {"another chain's registry under the right root",
       {root, signedBy(stranger, kIntermediateRegistry)},
       {NAVT_ERR_NOT_FOUND, {NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}},
      {"another role in the header",
       {root, otherRole},
       {NAVT_ERR_NOT_FOUND, {NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}},
      {"a root signed by the root's own key",
       {signedBy(signing::kTestRootKey, kRootRegistry), intermediate},
       {NAVT_ERR_NOT_FOUND, {NAVT_ERR_SIGNATURE_INVALID, NAVT_ERR_SIGNATURE_INVALID}}},
      {"an intermediate registry by a key for catalogues",
       {root, signedBy(signing::kTestDataKey, kIntermediateRegistry)},
       {NAVT_ERR_NOT_FOUND, {NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}},
      {"a catalogue by a key for intermediate registries",
       {root, intermediate, signedBy(signing::kTestRootKey, signing::kTestCatalogue)},
       {NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}},
      {"a catalogue that no key may sign",
       {root, intermediate, signedBy(signing::kTestDataKey, 0x999)},
       {NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_ERR_REGISTRY_REJECTED}}},
      {"a catalogue by a key for another one",
       {root, twoKeys, signing::TestCatalogue({}, signing::kOtherTestCatalogue)},
       {NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}},
      {"cut off",
       {root, intermediate.substr(0, 100)},
       {NAVT_ERR_NOT_FOUND, {NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}},
      {"two registries glued together",
       {root + intermediate},
       {NAVT_ERR_NOT_FOUND, {NAVT_ERR_SIGNATURE_INVALID}}},
  };
  for (const auto& c : cases) {
    // Each row needs a blank context. Registries accepted in an earlier row would otherwise still
    // be known and could change the outcome of this one.
    navt_done(context, true);
    context = navt_init(std::malloc, std::free, nullptr, true);
    EXPECT_EQ(Prepare(c.registries), c.outcome) << c.what;
  }
  for (std::size_t bit = 0; bit < root.size() * 8; bit += 3) {
    EXPECT_EQ(Prepare({WithBitChanged(root, bit)}).result, NAVT_ERR_NOT_FOUND) << bit;
  }
}

// Neither at once nor when the context knows the registry already.
TEST_F(Navt, LetsNoIntermediateKeySignIntermediateRegistries) {
  const signing::PrivateKey stranger = signing::MakeKey();
  // Signed by the right key, so it is accepted, although it names the data key for intermediate
  // registries. The next registry makes use of that permission and has to fail: only the root may
  // give it.
  const std::string delegating =
      SignFile(KeyRegistry(kIntermediateRegistry,
                           {{PublicKeyOf(signing::kTestDataKey), kIntermediateRegistry}}),
               signing::kTestRootKey);
  const std::string delegated = SignFile(
      KeyRegistry(kIntermediateRegistry, {{PublicKeyOf(stranger), 0x300}}), signing::kTestDataKey);
  // In the second round the context already holds the root and the delegating registry. The answer
  // must not change because of that, and the stranger's key must not have slipped in during the
  // first.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(Prepare({root, delegating, delegated}),
              (Outcome{NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}));
    EXPECT_EQ(Check({SignFile("x", stranger)}).result, NAVT_ERR_NOT_TRUSTED);
  }
}

TEST_F(Navt, KeepsTheRegistriesItHas) {
  const std::string catalogue = signing::TestCatalogue({"digest"});
  const std::string older = signing::TestCatalogue({"older digest"});
  // The intermediate registry is there twice: a repeated registry with the same content is
  // accepted again and is no conflict.
  const std::vector<std::string> all = {root, intermediate, intermediate, catalogue};
  const Outcome accepted{NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_OK, NAVT_OK}};
  ASSERT_EQ(Prepare(all), accepted);

  // Nothing is verified again: there is no verifier any more.
  context->verifier.reset();
  EXPECT_EQ(Prepare(all), accepted);
  // The lists below bring a registry that this context has not accepted, so the verifier has to be
  // back before them.
  context->verifier.emplace();

  // Both catalogues have the same identifier but different digests. The one accepted first stays,
  // and the other is turned away although its signature is genuine.
  EXPECT_EQ(Prepare({root, intermediate, older}),
            (Outcome{NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_ERR_REGISTRY_CONFLICT}}));
  // Having the known catalogue in the same list does not help the other one either.
  EXPECT_EQ(Prepare({root, intermediate, older, catalogue}).statuses[2],
            NAVT_ERR_REGISTRY_CONFLICT);
  EXPECT_EQ(Prepare({intermediate}).result, NAVT_ERR_NOT_FOUND);  // every call brings the root
}

// Files in memory, under their names.
class Files final : public navt_files {
 public:
  // Only counts, as the test owns the object. A count that does not come back to 0 shows a
  // reference lost or released twice.
  void AddRef() override { ++references; }
  void Release() override { --references; }
  // There is one position and one content for all handles, so a second Open before Close would
  // replace the file being read. A name that is not in the map gives -1.
  std::intptr_t Open(const char* name, std::uint32_t, std::uint32_t, void*, std::uint32_t,
                     std::uint32_t, std::intptr_t) override {
    if (!contents.contains(name)) return -1;
    ++open;
    m_at = 0;
    m_content = contents[name];
    return 1;
  }
  void Close(std::intptr_t) override { --open; }
  // The end of the file is no failure: the call still returns 1 and reports 0 bytes. The position
  // moves only by what was copied and so cannot pass the end, where copy would throw.
  int Read(std::intptr_t, void* buffer, std::uint32_t count, std::uint32_t* read, void*) override {
    *read = static_cast<std::uint32_t>(m_content.copy(static_cast<char*>(buffer), count, m_at));
    m_at += *read;
    return 1;
  }
  // Goes back to the start whatever offset is asked for, which is enough for reading a file again
  // from the beginning.
  void Seek(std::intptr_t, std::int32_t, std::int32_t*, std::uint32_t) override { m_at = 0; }
  std::uint32_t Size(std::intptr_t, std::uint32_t*) override { return m_content.size(); }

  std::map<std::string, std::string> contents;
  int references = 0, open = 0;

 private:
  std::string m_content;
  std::size_t m_at = 0;
};

TEST_F(Navt, ReadsEntriesThatNameFiles) {
  Files files;
  files.contents = {{"zt", root},
                    {"oper", intermediate},
                    {"empty", ""},
                    {"data", SignFile(std::string(100000, 'x'), signing::kTestDataKey)}};
  const auto run = [&](navt_files* host,
                       std::vector<std::pair<std::uint16_t, const char*>> entries) {
    // The new context is made before the old one is released, and the exchange keeps the member
    // valid throughout. A context may hold on to its host, so the host must outlive it.
    navt_done(std::exchange(context, navt_init(std::malloc, std::free, host, true)), true);
    navt_list list = nullptr;
    navt_list_create(&list);
    // Makes the entries directly as nodes, with the kind in the identifier and the file name as
    // content.
    for (const auto& [kind, name] : entries) list->CreateChild(list->DrawChildId(kind), name);
    const navt_result result = navt_prepare_registries(context, list, 0);
    // Objects are checked only if the registries were accepted. Otherwise the first failure is the
    // result, and the object entries keep no status.
    return Finish(list, result == NAVT_OK ? navt_check_objects(context, list, 0) : result);
  };
  EXPECT_EQ(run(&files, {{kRegistryFile, "zt"}, {kRegistryFile, "oper"}, {kObjectFile, "data"}}),
            (Outcome{NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_OK}}));
  EXPECT_EQ(run(&files, {{kRegistryFile, "none"}, {kRegistryFile, "empty"}, {kRegistryFile, ""}}),
            (Outcome{NAVT_ERR_NOT_FOUND,
                     {NAVT_ERR_OPEN_OBJECT, NAVT_ERR_EMPTY_OBJECT, NAVT_ERR_SIGNATURE_INVALID}}));
  // Without a host a file entry fails by itself. This run also replaces the last context that was
  // given the files, so the counts below can be 0 and the fixture never releases a context whose
  // host is gone.
  EXPECT_EQ(run(nullptr, {{kRegistryFile, "zt"}}), (Outcome{NAVT_ERR_NOT_FOUND, {NAVT_ERR_NO_IO}}));
  EXPECT_EQ(files.references, 0);
  EXPECT_EQ(files.open, 0);
}

// Hands out a text through a buffer of ten bytes.
struct Stream {
  std::string text;
  std::size_t at = 0;
  int finished = 0;
  char buffer[10];
  // Must stay behind the text, since it is initialized from it. A stream that is not given another
  // one reads the same every time.
  std::string later = text;  // what it holds once it has been read

  // Operation 1 starts over, 2 fills the buffer and returns the number of bytes, 4 ends a reading
  // and switches to the later text. The position is left alone by the switch, so another reading
  // needs operation 1 first. A text of 23 bytes comes as 10, 10, 3 and then 0 for the end.
  static int Refill(void* context, void* buffer, std::uint32_t capacity, int operation) {
    auto& stream = *static_cast<Stream*>(context);
    if (operation == 1) stream.at = 0;
    if (operation == 4) {
      ++stream.finished;
      stream.text = stream.later;
    }
    if (operation != 2) return 0;
    const std::size_t size = stream.text.copy(static_cast<char*>(buffer), capacity, stream.at);
    stream.at += size;
    return static_cast<int>(size);
  }
};

TEST_F(Navt, ReadsStreamsThroughTheirBuffers) {
  Stream streams[] = {{root}, {intermediate}};
  navt_list list = nullptr;
  navt_list_create(&list);
  for (Stream& stream : streams) {
    // The buffer holds nothing yet: its content comes from Refill alone. The stream is passed as
    // the callback's context and has to stay in place while the list is in use.
    navt_list_add_registry_buffer(list, 0, stream.buffer, 10, &Stream::Refill, &stream);
  }
  const navt_result result = navt_prepare_registries(context, list, 0);
  EXPECT_EQ(Finish(list, result), (Outcome{NAVT_OK, {NAVT_OK, NAVT_OK}}));
  EXPECT_GT(streams[0].finished, 0);
}

TEST_F(Navt, RefusesRegistriesThatChangeOnceTheyAreVerified) {
  const signing::PrivateKey stranger = signing::MakeKey();
  Stream stream{intermediate};
  // The first reading gives the genuine registry, a later one the stranger's. If the library
  // verified one reading and took the keys from the next, the stranger's key would get in. The
  // registry must be refused instead.
  stream.later = SignFile(
      KeyRegistry(kIntermediateRegistry, {{PublicKeyOf(stranger), signing::kTestCatalogue}}),
      stranger);
  navt_list list = nullptr;
  navt_list_create(&list);
  Add(list, root, true);
  navt_list_add_registry_buffer(list, 0, stream.buffer, 10, &Stream::Refill, &stream);
  const navt_result result = navt_prepare_registries(context, list, 0);
  EXPECT_EQ(Finish(list, result),
            (Outcome{NAVT_ERR_NOT_FOUND, {NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}));
}

// Objects may name the registry that has to vouch for them, and their place in it.
TEST_F(Navt, LooksWhereTheObjectSays) {
  const auto digest = [](std::string_view file) { return signing::DigestForCatalogue(file); };
  // The second catalogue keeps its digests in children with numbers of their own, the first in a
  // plain list. A position means something different in each: "b" is at 1 in the list, which
  // counts from 0, but at 2 here, the low part of 0x2A400002.
  signing::Record asChildren{kRegistryNode};
  asChildren.children = {{0x2A400001, {digest("a"), {}}}, {0x2A400002, {digest("b"), {}}}};
  ASSERT_EQ(Prepare({root, intermediate, signing::TestCatalogue({digest("a"), digest("b")}),
                     SignFile(signing::WriteRegistry(signing::kOtherTestCatalogue, asChildren),
                              signing::kTestDataKey)})
                .result,
            NAVT_OK);
  // Stands for "no position given": the attribute is then not set at all.
  constexpr std::uint32_t kAny = ~0u;
  // A position that exists but holds another digest is NAVT_ERR_NOT_TRUSTED, one past the end is
  // NAVT_ERR_INDEX_RANGE, and a registry the context does not have is NAVT_ERR_NOT_FOUND. So "b"
  // at 0 meets the digest of "a", and at 2 nothing.
  const struct {
    const char* object;
    std::uint32_t registry, position;
    navt_result status;
  } cases[] = {
      {"a", signing::kTestCatalogue, kAny, NAVT_OK},
      {"b", signing::kTestCatalogue, 1, NAVT_OK},
      {"b", signing::kTestCatalogue, 0, NAVT_ERR_NOT_TRUSTED},
      {"b", signing::kTestCatalogue, 2, NAVT_ERR_INDEX_RANGE},
      {"b", signing::kOtherTestCatalogue, 2, NAVT_OK},
      {"b", signing::kOtherTestCatalogue, 3, NAVT_ERR_INDEX_RANGE},
      {"c", signing::kTestCatalogue, kAny, NAVT_ERR_NOT_TRUSTED},
      {"a", 0x300, kAny, NAVT_ERR_NOT_FOUND},
  };
  for (const auto& c : cases) {
    navt_list list = nullptr;
    navt_list_create(&list);
    const navt_entry entry = navt_list_add_object_buffer(list, 0, c.object, 1, nullptr, nullptr);
    navt_entry_set_attribute(list, entry, NAVT_ATTRIBUTE_REGISTRY, &c.registry, 4);
    if (c.position != kAny) {
      navt_entry_set_attribute(list, entry, NAVT_ATTRIBUTE_POSITION, &c.position, 4);
    }
    // After a success the registry attribute reads 1 and no longer gives the identifier that was
    // asked for. The second round shows that the request itself is kept and gives the same answer
    // again.
    for (int round = 0; round < 2; ++round) {
      navt_check_objects(context, list, 0);
      EXPECT_EQ(Attribute(entry, NAVT_ATTRIBUTE_FAILURE), c.status == NAVT_OK ? 0 : c.status)
          << c.object << c.position;
      EXPECT_EQ(Attribute(entry, NAVT_ATTRIBUTE_REGISTRY), c.status == NAVT_OK ? 1 : c.registry);
    }
    navt_list_destroy(list);
  }
}

TEST_F(Navt, ForgetsWhatARegistryWasAcceptedAs) {
  const std::string catalogue = signing::TestCatalogue({"digest"});
  navt_list list = nullptr;
  navt_list_create(&list);
  for (const std::string* registry : {&root, &intermediate, &catalogue}) Add(list, *registry, true);
  // Points into the list, which stays alive through both contexts, so what the first one wrote is
  // still there when the second one begins.
  const navt_entry entry = list->LastChild();
  navt_prepare_registries(context, list, 0);
  EXPECT_EQ(Attribute(entry, NAVT_ATTRIBUTE_IDENTIFIER), signing::kTestCatalogue);

  navt_done(std::exchange(context, navt_init(std::malloc, std::free, nullptr, true)), true);
  // Fills the new context with another catalogue under the same identifier, so that the old list
  // now runs into a conflict. The identifier recorded earlier must go, or the entry would look
  // accepted.
  Prepare({root, intermediate, signing::TestCatalogue({"another digest"})});
  navt_prepare_registries(context, list, 0);
  EXPECT_EQ(Attribute(entry, NAVT_ATTRIBUTE_FAILURE), NAVT_ERR_REGISTRY_CONFLICT);
  EXPECT_EQ(Attribute(entry, NAVT_ATTRIBUTE_IDENTIFIER), 0u);
  navt_list_destroy(list);
}

TEST_F(Navt, ForgetsHowAnObjectWasVerified) {
  Prepare({root, intermediate});
  const std::string file = SignFile("x", signing::kTestDataKey, {}, 7);
  // Has the size of the signed file because only the pointer is exchanged later, while the size in
  // the entry stays.
  const std::string unsignedFile(file.size(), 'x');
  const char* const unsignedData = unsignedFile.data();
  const std::uint32_t registry = signing::kTestCatalogue;
  navt_list list = nullptr;
  navt_list_create(&list);
  const navt_entry object = Add(list, file, false);
  // Asks for the size alone, which is enough to tell whether the attribute exists.
  const auto hasSignerValue = [&] {
    std::uint32_t size = 0;
    return navt_entry_get_attribute(nullptr, object, NAVT_ATTRIBUTE_SIGNER_VALUE, nullptr, &size) ==
           NAVT_OK;
  };
  ASSERT_EQ(navt_check_objects(context, list, 0), NAVT_OK);
  // Reads 2 for an object verified by its own signature, where one found in a catalogue reads 1.
  // Setting the attribute afterwards replaces this mark with the registry asked for.
  EXPECT_EQ(Attribute(object, NAVT_ATTRIBUTE_REGISTRY), 2u);
  EXPECT_TRUE(hasSignerValue());
  navt_entry_set_attribute(list, object, NAVT_ATTRIBUTE_REGISTRY, &registry, sizeof registry);
  EXPECT_EQ(Attribute(object, NAVT_ATTRIBUTE_REGISTRY), registry);

  ASSERT_EQ(navt_check_objects(context, list, 0), NAVT_OK);
  // A call that fails for want of a context must also drop the mark of the success before it, so
  // the attribute shows the request again.
  navt_check_objects(nullptr, list, 0);
  EXPECT_EQ(Attribute(object, NAVT_ATTRIBUTE_REGISTRY), registry);
  navt_entry_set_attribute(list, object, NAVT_ATTRIBUTE_BUFFER, &unsignedData, sizeof unsignedData);
  navt_check_objects(context, list, 0);
  EXPECT_FALSE(hasSignerValue());
  navt_list_destroy(list);
}

TEST_F(Navt, HeedsTheParametersOfTheList) {
  const std::string catalogue = signing::TestCatalogue({});
  for (const std::uint32_t value : {1, 2}) {  // the keys are for 1
    // A fresh context for each value, since the first round's registries would still be known in
    // the second.
    navt_done(std::exchange(context, navt_init(std::malloc, std::free, nullptr, true)), true);
    navt_list list = nullptr;
    navt_list_create(&list);
    // A parameter of the list itself, not an entry to verify. With 2 none of the keys applies, so
    // the catalogue is not accepted and its identifier reads 0.
    list->CreateChild(0x09010001, BytesOf(value));
    for (const std::string* registry : {&root, &intermediate, &catalogue})
      Add(list, *registry, true);
    EXPECT_EQ(navt_prepare_registries(context, list, 0),
              value == 1 ? NAVT_OK : NAVT_ERR_REGISTRY_REJECTED);
    EXPECT_EQ(Attribute(list->LastChild(), NAVT_ATTRIBUTE_IDENTIFIER),
              value == 1 ? signing::kTestCatalogue : 0);
    navt_list_destroy(list);
  }
}

// A context keeps its registries, but they vouch for nothing that their key was not given for.
TEST_F(Navt, KeepsCataloguesToTheirIdentifierAndParameters) {
  // Differs from the other identifier above the low 16 bits only. A comparison of the low half
  // would take the two for the same registry, which the last row rules out.
  constexpr std::uint32_t kSameLowBits = 0x10000 | signing::kOtherTestCatalogue;
  const signing::PublicKey key = PublicKeyOf(signing::kTestDataKey);
  signing::Record keys{kRegistryNode};
  keys.children = {signing::KeyRecord(key, signing::kTestCatalogue, 1),
                   signing::KeyRecord(key, kSameLowBits, 2),
                   signing::KeyRecord(PublicKeyOf(signing::MakeKey()), signing::kTestCatalogue, 3)};
  // Leaves a key for the first catalogue under parameter 2, but not the one that signed it. The
  // catalogue then fails by its signature and not for want of a key.
  keys.children[2].properties.back().second = signing::Dword(2);  // the others are for 1
  const std::string registries[] = {
      root, SignFile(signing::WriteRegistry(kIntermediateRegistry, keys), signing::kTestRootKey),
      signing::TestCatalogue({signing::DigestForCatalogue("a")}, kSameLowBits),
      signing::TestCatalogue({signing::DigestForCatalogue("a")})};
  const struct {
    std::uint32_t parameter, registry;
    navt_result status, result;
  } cases[] = {
      {1, signing::kTestCatalogue, NAVT_OK, NAVT_OK},
      {2, signing::kTestCatalogue, NAVT_ERR_SIGNATURE_INVALID, NAVT_ERR_NOT_TRUSTED},
      {1, kSameLowBits, NAVT_OK, NAVT_OK},
      {1, signing::kOtherTestCatalogue, NAVT_OK, NAVT_ERR_NOT_TRUSTED},
  };
  // The context is kept from row to row on purpose. The first row gets the catalogue accepted
  // under parameter 1, and the second must refuse it under 2 although the context has it.
  for (const auto& c : cases) {
    navt_list list = nullptr;
    navt_list_create(&list);
    list->CreateChild(0x09010001, BytesOf(c.parameter));
    for (const std::string& registry : registries) Add(list, registry, true);
    EXPECT_EQ(navt_prepare_registries(context, list, 0), NAVT_OK);
    // Has to come before the object is added, while the last child is still the first catalogue.
    EXPECT_EQ(Attribute(list->LastChild(), NAVT_ATTRIBUTE_FAILURE),
              c.status == NAVT_OK ? 0 : c.status);
    navt_list_add_object_buffer(list, 0, "a", 1, nullptr, nullptr);
    // The last argument limits the search to one registry. In the last row the digest is known,
    // but only under the identifier with the higher bit.
    EXPECT_EQ(navt_check_objects(context, list, c.registry), c.result)
        << c.parameter << " " << c.registry;
    navt_list_destroy(list);
  }
}

// Object registries are looked for when a key with a constraint names them, or an index does.
TEST_F(Navt, LooksForTheRegistriesThatTheIndexNames) {
  signing::Record keys{kRegistryNode};
  keys.children = {
      signing::KeyRecord(PublicKeyOf(signing::kTestDataKey), signing::kTestCatalogue, 1)};
  // Relies on the constraint being the last property of the record. Without it the key no longer
  // says which catalogue to look for, and the preparation fails although the signatures are
  // genuine.
  keys.children[0].properties.pop_back();  // the constraint
  const std::string unconstrained =
      SignFile(signing::WriteRegistry(kIntermediateRegistry, keys), signing::kTestRootKey);
  const std::string catalogue = signing::TestCatalogue({});
  EXPECT_EQ(Prepare({root, unconstrained, catalogue}).result, NAVT_ERR_REGISTRY_REJECTED);

  navt_done(std::exchange(context, navt_init(std::malloc, std::free, nullptr, true)), true);
  signing::Record entries{kRegistryNode};
  // The index names the catalogue in place of the missing constraint. It is written without a
  // signature.
  entries.children = {{0x090D0001, signing::Dword(signing::kTestCatalogue)}};
  const std::string index = signing::WriteRegistry(kIndexRegistry, entries);
  navt_list list = nullptr;
  navt_list_create(&list);
  for (const std::string* registry : {&root, &unconstrained, &catalogue})
    Add(list, *registry, true);
  // Add makes an ordinary registry entry, and the class turns it into an index. It is added last,
  // so the catalogue is the sibling before it.
  Add(list, index, true)->SetClass(kIndexBuffer & 0xFF);
  EXPECT_EQ(navt_prepare_registries(context, list, 0), NAVT_OK);
  EXPECT_EQ(Attribute(list->LastChild()->PreviousSibling(), NAVT_ATTRIBUTE_IDENTIFIER),
            signing::kTestCatalogue);
  navt_list_destroy(list);
}

TEST_F(Navt, RefusesWhatItCannotWorkWith) {
  EXPECT_EQ(navt_init([](std::size_t) -> void* { return nullptr; }, std::free, nullptr, true),
            nullptr);
  EXPECT_EQ(navt_init(nullptr, std::free, nullptr, true), nullptr);
  EXPECT_EQ(navt_done(nullptr, true), NAVT_OK);  // takes nothing from the context that is there
  EXPECT_EQ(navt_list_create(nullptr), NAVT_ERR_INVALID_PARAM);
  EXPECT_EQ(navt_list_destroy(nullptr), NAVT_ERR_NO_MEMORY);

  navt_list list = nullptr;
  ASSERT_EQ(navt_list_create(&list), NAVT_OK);
  // The functions that add an entry return the entry or null, so the reason for a failure has to
  // be read from the list.
  const auto lastResult = [&] { return list->DwordProperty(kStatusProperty); };
  EXPECT_EQ(navt_check_objects(context, list, 0), NAVT_ERR_EMPTY_LIST);
  EXPECT_EQ(navt_list_add_object_buffer(list, 0, "x", 0, nullptr, nullptr), nullptr);
  EXPECT_EQ(lastResult(), NAVT_ERR_INVALID_PARAM);
  const navt_entry registry = navt_list_add_registry_buffer(list, 7, "x", 1, nullptr, nullptr);
  EXPECT_EQ(lastResult(), NAVT_OK);
  // The low half is the number asked for, 7, below the kind of the entry. The same number cannot
  // be used twice for a kind, while 0, as elsewhere in these tests, lets the list choose.
  EXPECT_EQ(registry->Id(), 0x2A510007u);
  EXPECT_EQ(navt_list_add_registry_buffer(list, 7, "x", 1, nullptr, nullptr), nullptr);
  // Parameters belong to objects, so a registry entry refuses them.
  EXPECT_EQ(navt_object_add_param(list, registry, "x", 1), NAVT_ERR_INVALID_PARAM);
  EXPECT_EQ(navt_check_objects(nullptr, list, 0), NAVT_ERR_INVALID_PARAM);
  // The failure of the whole call is written to the entry too, replacing what it held.
  EXPECT_EQ(Attribute(registry, NAVT_ATTRIBUTE_FAILURE), NAVT_ERR_INVALID_PARAM);

  const void* const nowhere = nullptr;
  navt_entry_set_attribute(list, registry, NAVT_ATTRIBUTE_BUFFER, &nowhere, sizeof nowhere);
  navt_prepare_registries(context, list, 0);
  EXPECT_EQ(Attribute(registry, NAVT_ATTRIBUTE_FAILURE), NAVT_ERR_BAD_BUFFER);

  char buffer[3];
  std::uint32_t size = sizeof buffer;
  EXPECT_EQ(navt_entry_set_attribute(list, registry, 9, "four", 4), NAVT_OK);
  // A null buffer asks for the size. With a buffer of three bytes for four, the call fails but
  // still sets the size needed, so a caller can try again.
  EXPECT_EQ(navt_entry_get_attribute(list, registry, 9, nullptr, &size), NAVT_OK);
  EXPECT_EQ(size, 4u);
  size = sizeof buffer;
  EXPECT_EQ(navt_entry_get_attribute(list, registry, 9, buffer, &size), NAVT_ERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(size, 4u);
  EXPECT_EQ(navt_entry_get_attribute(list, registry, 8, buffer, &size), NAVT_ERR_NO_ATTRIBUTE);
  navt_list_destroy(list);
}

// In a process of its own, as the first memory functions stay.
int g_allocationsLeft = 0, g_allocations = 0;
void* AllocateSome(std::size_t size) {
  // Once the allowance is used up, every later request fails too: with 2 left, two succeed and the
  // rest get null. The failing calls do not enter the count of live blocks.
  if (g_allocationsLeft-- <= 0) return nullptr;
  ++g_allocations;
  return std::malloc(size);
}
void ReleaseSome(void* memory) {
  --g_allocations;
  std::free(memory);
}

// Whatever allocation fails: no crash, nothing lost, and nothing verified that is not.
int RunOutOfMemory(const std::vector<std::string>& registries, const std::string& object) {
  // Allows one allocation more each time, so each request in turn is the first to fail. It ends at
  // the first success or at the first block left over.
  for (int limit = 0;; ++limit) {
    g_allocationsLeft = limit;
    navt_result result = NAVT_ERR_NO_MEMORY;
    const navt_context context = navt_init(AllocateSome, ReleaseSome, nullptr, true);
    navt_list list = nullptr;
    if (context && navt_list_create(&list) == NAVT_OK) {
      for (const std::string& registry : registries) {
        navt_list_add_registry_buffer(list, 0, registry.data(), registry.size(), nullptr, nullptr);
      }
      // The result is ignored on purpose. The calls go on after a failure, and the check of the
      // object must not succeed unless the chain is in place.
      navt_prepare_registries(context, list, 0);
      navt_list_add_object_buffer(list, 0, object.data(), object.size(), nullptr, nullptr);
      result = navt_check_objects(context, list, 0);
      navt_list_destroy(list);
    }
    if (context) navt_done(context, true);
    // Counted once the list and the context are both gone, so any block still alive is a leak.
    if (g_allocations != 0) return 1;
    // A success within 50 allocations gives 2: the limits would then have reached too little of
    // the work for the test to mean anything.
    if (result == NAVT_OK) return limit > 50 ? 0 : 2;
  }
}

TEST(NavtMemory, MayRunOutAnywhere) {
  // This style starts the test program anew for the child. A plain fork would inherit the memory
  // functions set by earlier tests, and the counting ones would have no effect.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const std::vector<std::string> registries = {signing::TestRootRegistry(),
                                               signing::TestIntermediateRegistry(),
                                               signing::TestCatalogue({"digest"})};
  const std::string object = SignFile("data", signing::kTestDataKey);
  // The exit code carries the answer out of the child, where a failed expectation would not count
  // for the parent.
  EXPECT_EXIT(std::_Exit(RunOutOfMemory(registries, object)), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace navt
