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
  Navt() : context(navt_init(std::malloc, std::free, nullptr, true)) {}
  ~Navt() override { navt_done(context, true); }

  struct Outcome {
    navt_result result;
    std::vector<navt_result> statuses;  // of the registries; NAVT_OK for an object without one
    bool operator==(const Outcome&) const = default;
  };

  Outcome Prepare(const std::vector<std::string>& registries) {
    navt_list list = nullptr;
    navt_list_create(&list);
    for (const std::string& registry : registries) Add(list, registry, true);
    const navt_result result = navt_prepare_registries(context, list, 0);
    return Finish(list, result);
  }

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

std::string WithBitChanged(std::string text, std::size_t bit) {
  text[bit / 8] ^= 1 << bit % 8;
  return text;
}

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
  std::fill(garbage.end() - 90, garbage.end() - 2, '?');
  std::string zeroes = data;
  zeroes.replace(zeroes.size() - 86, 84, 84, 'A');  // r = s = 0
  const signing::PrivateKey stranger = signing::MakeKey();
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
  for (std::size_t bit = 0; bit < data.size() * 8; ++bit) {
    EXPECT_EQ(Check({WithBitChanged(data, bit)}, u"name").result, NAVT_ERR_NOT_TRUSTED) << bit;
  }
}

TEST_F(Navt, RefusesForgedRegistries) {
  const signing::PrivateKey stranger = signing::MakeKey();
  const auto signedBy = [&](const signing::PrivateKey& key, std::uint32_t id) {
    return SignFile(KeyRegistry(id, {{PublicKeyOf(stranger), signing::kTestCatalogue}}), key);
  };
  const std::string otherRoot = SignFile(
      KeyRegistry(kRootRegistry, {{PublicKeyOf(stranger), kIntermediateRegistry}}), stranger);
  std::string otherRole = intermediate;  // the identifier in the header
  otherRole[5] ^= 6;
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
      {"cut off",
       {root, intermediate.substr(0, 100)},
       {NAVT_ERR_NOT_FOUND, {NAVT_OK, NAVT_ERR_SIGNATURE_INVALID}}},
      {"two registries glued together",
       {root + intermediate},
       {NAVT_ERR_NOT_FOUND, {NAVT_ERR_SIGNATURE_INVALID}}},
  };
  for (const auto& c : cases) {
    navt_done(context, true);
    context = navt_init(std::malloc, std::free, nullptr, true);
    EXPECT_EQ(Prepare(c.registries), c.outcome) << c.what;
  }
  for (std::size_t bit = 0; bit < root.size() * 8; bit += 3) {
    EXPECT_EQ(Prepare({WithBitChanged(root, bit)}).result, NAVT_ERR_NOT_FOUND) << bit;
  }
}

TEST_F(Navt, KeepsTheRegistriesItHas) {
  const std::string catalogue = signing::TestCatalogue({"digest"});
  const std::string older = signing::TestCatalogue({"older digest"});
  const std::vector<std::string> all = {root, intermediate, intermediate, catalogue};
  const Outcome accepted{NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_OK, NAVT_OK}};
  ASSERT_EQ(Prepare(all), accepted);

  // Nothing is verified again: there is no verifier any more.
  context->verifier.reset();
  EXPECT_EQ(Prepare(all), accepted);
  context->verifier.emplace();

  EXPECT_EQ(Prepare({root, intermediate, older}),
            (Outcome{NAVT_OK, {NAVT_OK, NAVT_OK, NAVT_ERR_REGISTRY_CONFLICT}}));
  EXPECT_EQ(Prepare({root, intermediate, older, catalogue}).statuses[2],
            NAVT_ERR_REGISTRY_CONFLICT);
  EXPECT_EQ(Prepare({intermediate}).result, NAVT_ERR_NOT_FOUND);  // every call brings the root
}

}  // namespace
}  // namespace navt
