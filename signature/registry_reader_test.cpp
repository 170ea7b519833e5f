/*
 * Checks that reading a registry gives back the tree it was written from, and that damaged,
 * malformed or hostile input ends in the right result code within bounded memory. Well-formed
 * files come from signing::WriteRegistry; trees that no writer makes are spelled out in bytes
 * behind the start of such a file. The fixture registers memory functions and trees, then hands
 * each file over as one portion. The memory test does without it, as it registers counting
 * functions.
 */
#include "signature/registry_reader.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>
#include <random>

#include "signature/tool/registry_writer.h"

namespace navt {
namespace {

using signing::Form;
using signing::Record;
using signing::Scalar;
using signing::Value;

class RegistryReader : public testing::Test {
 protected:
  RegistryReader() {
    RegisterMemory({std::malloc, std::free});
    RegisterTrees();
  }
  ~RegistryReader() override { UnregisterTrees(); }

  // Without a tree from the caller the result goes to a local one, since a null pointer would have
  // ReadRegistry check the header alone.
  static navt_result Read(std::string_view file, NodePtr* tree = nullptr, std::uint32_t id = 0) {
    MemorySource source(file);
    NodePtr ignored;
    return ReadRegistry(source, id, tree ? tree : &ignored);
  }
};

std::string Bytes(std::initializer_list<int> values) {
  return std::string(values.begin(), values.end());
}

// Every type once, as scalar and as array, and strings that are empty or none.
Record EveryValue() {
  Record root{kRegistryNode};
  const std::pair<std::uint8_t, std::size_t> types[] = {{2, 1},  {3, 2},  {5, 4},   {9, 4},
                                                        {10, 1}, {11, 8}, {13, 16}, {16, 8},
                                                        {18, 4}, {40, 5}, {41, 6},  {42, 700}};
  // The type goes into the top byte of the identifier: type 9 gives 0x09300001. The first byte of
  // a value differs from the rest, 07 01 01 01, so that a reversed copy is noticed.
  for (const auto& [type, size] : types) {
    std::string bytes(size, '\1');
    if (type != kBoolean) bytes.front() = '\7';
    const std::uint32_t id = type << 24 | 0x300001;
    root.properties.push_back({id, {bytes, {}}});
    // Eleven is no multiple of eight, so an array of booleans, packed eight to a byte, ends
    // partway through its second byte.
    root.properties.push_back({id | kArrayFlag, {{}, std::vector<Scalar>(11, bytes)}});
  }
  // The first and the last have no value at all, the one between has an empty string; ExpectEqual
  // tells them apart by the data pointer.
  root.properties.push_back({0x28310001, {}});
  root.properties.push_back({0x28310002, {"", {}}});
  root.properties.push_back({0x01310003, {}});
  return root;
}

Record RandomTree(std::mt19937& random, int depth) {
  Record node{0x2A400000};
  if (random() % 2) node.value.scalar.emplace(random() % 40, static_cast<char>(random()));
  if (random() % 3 == 0) node.properties.push_back({0x09410001, signing::Dword(random())});
  for (std::uint32_t i = depth > 0 ? random() % 9 : 0; i > 0; --i) {
    node.children.push_back(RandomTree(random, depth - 1));
    // Built with the root's identifier, the child now gets a number of its own, as siblings that
    // share an identifier are refused.
    node.children.back().id = 0x2A400000 | i;
  }
  return node;
}

// A boolean takes one byte in the file and four in memory: 01 becomes 01 00 00 00.
std::string InMemory(std::uint32_t id, const Scalar& value) {
  std::string bytes = value.value_or("");
  if (value && TypeOf(id) == kBoolean) bytes.resize(4);
  return bytes;
}

void ExpectEqual(const Cell& cell, std::uint32_t id, const Value& value) {
  EXPECT_EQ(cell.Id(), id);
  EXPECT_EQ(cell.Value(), InMemory(id, value.scalar)) << std::hex << id;
  EXPECT_EQ(cell.Value().data() != nullptr, value.scalar.has_value()) << std::hex << id;
  ASSERT_EQ(cell.Count(), value.elements.size()) << std::hex << id;
  for (std::size_t i = 0; i < value.elements.size(); ++i) {
    EXPECT_EQ(cell.Element(i), InMemory(id, value.elements[i])) << std::hex << id;
  }
}

void ExpectEqual(const Node& node, const Record& record) {
  ExpectEqual(node.Own(), record.id, record.value);
  auto property = node.Properties().begin();
  // The number of properties is not compared, since a root that was read also has some that its
  // record lacks, such as the target.
  for (const auto& [id, value] : record.properties) ExpectEqual(*property++, id, value);
  ASSERT_EQ(node.ChildCount(), record.children.size());
  const Node* child = node.FirstChild();
  for (const Record& expected : record.children) {
    ExpectEqual(*child, expected);
    child = child->NextSibling();
  }
}

TEST_F(RegistryReader, ReadsWhatTheToolWrites) {
  constexpr auto kCompressed = LayerType::kCompressed, kChecked = LayerType::kChecked,
                 kScrambled = LayerType::kScrambled;
  const Form forms[] = {
      {},
      {{}, 0},
      {{}, 7},
      {{}, 11},
      {{kChecked}, 1020, 7},
      {{kChecked, kCompressed}},
      {{kScrambled, kChecked, kCompressed, kScrambled, kCompressed}, 333, 65535},
  };
  std::mt19937 random(1);
  const Record trees[] = {{kRegistryNode}, EveryValue(), RandomTree(random, 5)};
  for (const Form& form : forms) {
    for (const Record& tree : trees) {
      const std::string file = signing::WriteRegistry(0x1234, tree, form, true);
      NodePtr root;
      ASSERT_EQ(Read(file, &root, 0x1234), NAVT_OK);
      EXPECT_EQ(root->DwordProperty(kTargetProperty), 0x1234u);
      EXPECT_NE(root->FindProperty(kMultiRegistryProperty), nullptr);
      ExpectEqual(*root, tree);
      // A signature block may follow.
      EXPECT_EQ(Read(file + std::string(kSignatureBlockSize, 'x')), NAVT_OK);
    }
  }
}

TEST_F(RegistryReader, RefusesDamagedFiles) {
  const Record tree{kRegistryNode, {}, {}, {{0x2A400001, {"text", {}}}, {0x2A400002}}};
  const std::string file = signing::WriteRegistry(kIntermediateRegistry, tree,
                                                  {{LayerType::kChecked, LayerType::kCompressed}});
  EXPECT_EQ(Read(file, nullptr, kRootRegistry), NAVT_ERR_WRONG_ID);
  EXPECT_EQ(Read("ZTrx" + file.substr(4)), NAVT_ERR_BAD_MAGIC);
  EXPECT_EQ(Read("ZTrg\2" + file.substr(5)), NAVT_ERR_BAD_VERSION);
  for (std::size_t size = 0; size < file.size() - 6; ++size) {
    EXPECT_EQ(Read(file.substr(0, size)), NAVT_ERR_READ) << size;
  }
  for (std::size_t at = kRegistryHeaderSize; at < file.size() - 6; ++at) {
    // The maximum sizes of the layers and what the reader ignores.
    if ((at >= 14 && at < 20)) continue;
    std::string changed = file;
    changed[at] ^= 0x10;
    EXPECT_EQ(Read(changed), NAVT_ERR_READ) << at;
  }
}

// Trees that no writer makes, without CRCs.
std::string WithTree(std::string_view records) {
  std::string file = signing::WriteRegistry(1, {kRegistryNode}, {{}, 0});
  return file.substr(0, 24) + std::string(records);
}

TEST_F(RegistryReader, RefusesTreesThatAreNone) {
  // Identifiers lie lowest byte first: this is 0x12000001, which ends a node's properties. In a
  // node's record the first byte holds flags, 2 for children and 4 for siblings, and the fifth is
  // the type of its value.
  const std::string end = Bytes({1, 0, 0, 0x12});
  const std::string root = Bytes({2, 0, 0, 0x16, 1}) + end;
  const std::string child = Bytes({4, 1, 0, 0x40, 1}) + end;
  const std::string other = Bytes({4, 2, 0, 0x40, 1}) + end;
  // Lists of siblings may nest.
  NodePtr tree;
  ASSERT_EQ(Read(WithTree(root + child + other + "\xFF\xFF"), &tree), NAVT_OK);
  EXPECT_EQ(tree->ChildCount(), 2u);

  std::string deep = root;
  for (int i = 0; i < 100000; ++i) deep += Bytes({2, 0, 0, 0x40, 1}) + end;
  std::string properties = Bytes({0, 0, 0, 0x16, 1});
  // The number needs its third byte to stay unique: 99999 is 0x01869F, written 9F 86 01. So the
  // refusal cannot come from a repeated property.
  for (int i = 0; i < 100000; ++i) properties += Bytes({i & 0xFF, i >> 8 & 0xFF, i >> 16, 1});
  std::string layers = WithTree("").substr(0, 8);
  for (int i = 0; i < 100000; ++i) layers += std::string("ZTsw\4\0\0\0", 8);
  const std::pair<const char*, std::string> cases[] = {
      {"a sibling's identifier again", WithTree(root + child + child + "\xFF\xFF")},
      {"unknown flags", WithTree(Bytes({8, 0, 0, 0x16, 1}) + end)},
      {"siblings of the root", WithTree(Bytes({4, 0, 0, 0x16, 1}) + end + "\xFF")},
      {"an unknown type", WithTree(Bytes({1, 0, 0, 0x16, 20}) + end)},
      {"a property twice", WithTree(Bytes({0, 0, 0, 0x16, 1, 1, 0, 3, 1, 1, 0, 3, 1}) + end)},
      {"a hundred thousand generations", WithTree(deep)},
      {"a hundred thousand properties", WithTree(properties + end)},
      {"a hundred thousand layers", layers},
  };
  for (const auto& [what, file] : cases) EXPECT_EQ(Read(file), NAVT_ERR_READ) << what;
}

// Literals, but for one long match whose second bit is the last of its control word: the next word
// stands before the match's own bytes.
TEST_F(RegistryReader, TakesMatchesOfAnyLengthWithinTheData) {
  const std::string tree = WithTree(Bytes({0, 0, 0, 0x16, 1, 1, 0, 0, 0x12}));
  // Control words lie lowest byte first and are used from the lowest bit up. 0xBFFF has fourteen
  // ones for fourteen literals, then 0 and 1 for the long match. 0x17FF begins with eleven ones
  // for the rest of the tree's 33 bytes: 8 + 14 + 11.
  const std::string start = tree.substr(0, 8) +
                            Bytes({'Z', 'T', 's', 'w', 1, 0, 0, 32, 0, 0, 0, 0}) +
                            Bytes({0xFF, 0xBF}) + tree.substr(8, 14) + Bytes({0xFF, 0x17});
  const std::string end = tree.substr(22) + Bytes({0, 0, 0});
  EXPECT_EQ(Read(start + Bytes({0, 0, 1}) + end), NAVT_OK);     // copies nothing
  EXPECT_EQ(Read(start + Bytes({0, 1}) + end), NAVT_ERR_READ);  // reaches before the data
}

// A compressed layer as forgers make it: `data` as it is, then its last bytes again and again.
// Three bytes of the layer stand for 256, and it repeats itself, too.
std::string Repeat(std::string data, std::size_t period, int times) {
  while (data.size() % 16 != 0) data += data[data.size() - period];
  std::string layer = Bytes({'Z', 'T', 's', 'w', 1, 0, 0, 32, 0, 0, 0, 0, 0xFF, 0xFF});
  for (std::size_t i = 0; i < data.size(); ++i) {
    // The next control word is due once the last bit of the present one is used, so it stands
    // before the sixteenth literal. 0xFFFF announces sixteen literals, 0xAAAA eight long matches.
    if (i % 16 == 15) layer += i + 1 == data.size() ? "\xAA\xAA" : "\xFF\xFF";
    layer += data[i];
  }
  const int start = static_cast<int>(kHistorySize - period);
  for (int i = 0; i < times; ++i) {
    if (i % 8 == 7) layer += "\xAA\xAA";
    layer += Bytes({start & 0xFF, start >> 8 << 3, 0xFF});
  }
  return layer;
}

// `properties` times an array of `type`, each with another number.
std::string Arrays(int properties, int type, std::string_view content) {
  std::string root = Bytes({0, 0, 0, 0x16, 1});
  for (int i = 0; i < properties; ++i) {
    root += Bytes({i & 0xFF, i >> 8, 0, 0x40 | type}).append(content);
  }
  return root;
}

std::size_t g_memory = 0, g_mostMemory = 0;
void* AllocateCounted(std::size_t size) {
  void* const memory = std::malloc(size);
  g_memory += malloc_usable_size(memory);
  g_mostMemory = std::max(g_mostMemory, g_memory);
  return memory;
}
void ReleaseCounted(void* memory) {
  // Must come before the free, as the size of released memory may not be asked.
  g_memory -= malloc_usable_size(memory);
  std::free(memory);
}

std::size_t MemoryToRead(std::string_view file) {
  RegisterMemory({AllocateCounted, ReleaseCounted});
  RegisterTrees();
  MemorySource source(file);
  NodePtr tree;
  ReadRegistry(source, 0, &tree);
  return g_mostMemory;
}

// In a process of its own, as the first memory functions stay.
TEST(RegistryReaderMemory, IsBounded) {
  // This style runs the test binary anew for the child, so memory functions registered by earlier
  // tests are not inherited.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const std::string file = WithTree(Arrays(1, kByteArray, Bytes({0xFF, 0xFF, 1, 0, 30})));
  // Eight matches of three bytes and their control word of two: 8 * 3 + 2.
  constexpr std::size_t kPeriod = 26;  // of the layer below
  // The outer 320 matches give 320 * 256 = 81920 bytes. Every 26 of these unpack to 8 * 256 =
  // 2048, about 6.4 million in all, and those once more to about 508 million.
  const std::string nested =
      Repeat(Repeat(Repeat(file.substr(kRegistryHeaderSize), 1, 16), kPeriod, 16), kPeriod, 320);
  const std::string booleans = Bytes({0xFF, 0xFF, 1, 0}) + std::string(8192, '\0');
  // In the last case each of 1000 arrays holds one element but names room for 65535. At four bytes
  // apiece that would be 262 MB if it were taken at once.
  const std::pair<const char*, std::string> cases[] = {
      {"500 MB in 2 KB", file.substr(0, kRegistryHeaderSize) + nested},
      {"booleans, of which a byte holds eight", WithTree(Arrays(100, kBoolean, booleans))},
      {"room for more elements",
       WithTree(Arrays(1000, kDword, Bytes({1, 0, 0xFF, 0xFF, 1, 2, 3, 4})))},
  };
  for (const auto& [what, hostile] : cases) {
    // The bound is 2^27 bytes, 128 MB: a peak below it gives the expected exit code of 0.
    EXPECT_EXIT(std::_Exit(MemoryToRead(hostile) >> 27 != 0), testing::ExitedWithCode(0), "")
        << what;
  }
}

}  // namespace
}  // namespace navt
