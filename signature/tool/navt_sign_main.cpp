// Makes keys, registries and signed files. Private keys lie in files of 32 bytes that only their
// owner can read; public keys are given as 128 hexadecimal digits.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <vector>

#include "qon/utf.h"
#include "signature/module_check.h"
#include "signature/tool/registry_writer.h"
#include "signature/tool/signer.h"

namespace {

constexpr const char* kUsage =
    "navt_sign key KEYFILE                             makes a key, prints its public half\n"
    "navt_sign keys KEYFILE OUT ROLE PUBLIC:TARGET...  signs a registry of keys (root, "
    "intermediate)\n"
    "navt_sign catalogue KEYFILE OUT ID FILE...        signs a registry of these files' digests\n"
    "navt_sign file KEYFILE OUT FILE [NAME]            signs a file, NAME for another than its "
    "own\n"
    "navt_sign companion OUT ROOT INTERMEDIATE [CATALOGUE]  joins registries for a module\n"
    "TARGET and ID are root, intermediate or hexadecimal numbers.\n";

using Arguments = std::vector<std::string>;

std::string Read(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("cannot read " + path);
  return {std::istreambuf_iterator<char>(file), {}};
}

void Write(const std::string& path, std::string_view content) {
  std::ofstream file(path, std::ios::binary);
  file.write(content.data(), static_cast<std::streamsize>(content.size()));
  if (!file.flush()) throw std::runtime_error("cannot write " + path);
}

// An existing key is never overwritten.
void WriteKey(const std::string& path, const signing::PrivateKey& key) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, S_IRUSR | S_IWUSR);
  const bool isWritten = file >= 0 && write(file, key.data(), key.size()) == ssize_t(key.size());
  if (file < 0 || close(file) != 0 || !isWritten) throw std::runtime_error("cannot write " + path);
}

signing::PrivateKey ReadKey(const std::string& path) {
  const std::string bytes = Read(path);
  signing::PrivateKey key;
  if (bytes.size() != key.size()) throw std::runtime_error(path + " holds no key");
  std::copy(bytes.begin(), bytes.end(), key.begin());
  return key;
}

std::uint32_t ReadIdentifier(std::string_view text) {
  if (text == "root") return navt::kRootRegistry;
  if (text == "intermediate") return navt::kIntermediateRegistry;
  std::uint32_t id = 0;
  const char* const end = text.data() + text.size();
  if (std::from_chars(text.data(), end, id, 16).ptr != end || id == 0 || id >= 0x800000) {
    throw std::invalid_argument("no identifier: " + std::string(text));
  }
  return id;
}

std::u16string NameOf(const std::string& path) {
  return signature::MakeObjectName(qon::FromUtf8(path));
}

void MakeKey(const Arguments& arguments) {
  const signing::PrivateKey key = signing::MakeKey();
  WriteKey(arguments.at(0), key);
  const signing::PublicKey publicKey = signing::PublicKeyOf(key);
  std::puts(signing::ToHex({publicKey.data(), publicKey.size()}).c_str());
}

void MakeKeyRegistry(const Arguments& arguments) {
  std::vector<std::pair<signing::PublicKey, std::uint32_t>> keys;
  for (std::size_t i = 3; i < arguments.size(); ++i) {
    const std::size_t colon = arguments[i].find(':');
    const std::string bytes = signing::FromHex(arguments[i].substr(0, colon));
    signing::PublicKey key;
    if (colon == std::string::npos || bytes.size() != key.size()) {
      throw std::invalid_argument("not PUBLIC:TARGET: " + arguments[i]);
    }
    std::copy(bytes.begin(), bytes.end(), key.begin());
    keys.emplace_back(key, ReadIdentifier(std::string_view(arguments[i]).substr(colon + 1)));
  }
  const std::string registry = signing::KeyRegistry(ReadIdentifier(arguments.at(2)), keys);
  Write(arguments[1], signing::SignFile(registry, ReadKey(arguments[0]), {}, std::time(nullptr)));
}

// Program images are listed a second time as they are found after the platform has signed them.
void MakeCatalogue(const Arguments& arguments) {
  std::vector<std::string> digests;
  for (std::size_t i = 3; i < arguments.size(); ++i) {
    const std::string file = Read(arguments[i]);
    digests.push_back(signing::DigestForCatalogue(file, NameOf(arguments[i])));
    signature::Buffer image(file.begin(), file.end());
    if (signature::ClearImageSignatureFields(image) != signature::kModuleVerified) continue;
    digests.push_back(signing::DigestForCatalogue(std::string(image.begin(), image.end())));
  }
  const std::string registry = signing::CatalogueRegistry(ReadIdentifier(arguments.at(2)), digests);
  Write(arguments[1], signing::SignFile(registry, ReadKey(arguments[0]), {}, std::time(nullptr)));
}

void SignFile(const Arguments& arguments) {
  const std::string& name = arguments.size() > 3 ? arguments[3] : arguments.at(2);
  Write(arguments[1], signing::SignFile(Read(arguments[2]), ReadKey(arguments[0]), NameOf(name),
                                        std::time(nullptr)));
}

void JoinCompanion(const Arguments& arguments) {
  Write(arguments.at(0),
        signing::CompanionFile({Read(arguments.at(1)), Read(arguments.at(2)),
                                arguments.size() > 3 ? Read(arguments[3]) : std::string()}));
}

}  // namespace

int main(int count, char** values) {
  const std::pair<std::string_view, void (*)(const Arguments&)> commands[] = {
      {"key", MakeKey},   {"keys", MakeKeyRegistry},    {"catalogue", MakeCatalogue},
      {"file", SignFile}, {"companion", JoinCompanion},
  };
  try {
    for (const auto& [name, run] : commands) {
      if (count < 2 || name != values[1]) continue;
      run(Arguments(values + 2, values + count));
      return 0;
    }
  } catch (const std::out_of_range&) {  // too few arguments
  } catch (const std::exception& error) {
    std::fprintf(stderr, "navt_sign: %s\n", error.what());
    return 1;
  }
  std::fputs(kUsage, stderr);
  return 2;
}
