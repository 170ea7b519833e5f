// Verification of signed files: hashing beside OpenSSL's SHA-256 and the GOST engine, signatures
// beside the engine's, many objects against a large catalogue, large registries, whose reading
// grows linearly, a small file, alone and while another thread reads a large one, a large storage,
// and the most that a forged companion file can cost.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <benchmark/benchmark.h>
#include <openssl/engine.h>
#include <openssl/evp.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "platform/qon/file_factory.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "qon/exception.h"
#include "signature/entry.h"
#include "signature/gost_hash.h"
#include "signature/gost_signature.h"
#include "signature/module_check.h"
#include "signature/registry_reader.h"
#include "signature/signature_check.h"
#include "signature/tool/test_authority.h"

namespace {

// Times signature checking from its parts up to whole files: the hash and the signature beside
// OpenSSL's, then the look-up in a catalogue, the reading of registries, and the checks of files,
// storages and modules. Keys, registries and files come from the test authority and are prepared
// before the timed loops. The benchmarks that need the GOST engine share one lookup of it and are
// skipped where it is not installed. Checks that end in another result than expected mark their
// benchmark as failed, so a fast wrong answer is not taken for a good time.
constexpr std::size_t kHashed = 64 << 20;

// Looks the engine up once, on the first call, and keeps the answer, also when it is null. The
// engine is not released, as later benchmarks use it again.
ENGINE* GostEngine() {
  static ENGINE* const engine = [] {
    ENGINE* const found = ENGINE_by_id("gost");
    if (found) ENGINE_init(found);
    if (found) ENGINE_register_pkey_asn1_meths(found);
    return found;
  }();
  return engine;
}

void HashGost(benchmark::State& state) {
  const std::string data(kHashed, 'x');
  for (auto _ : state) {
    navt::GostHash hash;
    hash.Update(data);
    benchmark::DoNotOptimize(hash.Finish());
  }
  state.SetBytesProcessed(state.iterations() * kHashed);
}
BENCHMARK(HashGost)->Unit(benchmark::kMillisecond);

// Takes a function and not the digest itself, because the arguments are stored when the benchmark
// is registered, before main. The engine is thus looked up when the benchmark runs.
void HashWithOpenSsl(benchmark::State& state, const EVP_MD* (*algorithm)()) {
  const std::string data(kHashed, 'x');
  const EVP_MD* const digest = algorithm();
  if (!digest) return state.SkipWithError("OpenSSL has no GOST engine");
  unsigned char result[EVP_MAX_MD_SIZE];
  for (auto _ : state) EVP_Digest(data.data(), data.size(), result, nullptr, digest, nullptr);
  state.SetBytesProcessed(state.iterations() * kHashed);
}
BENCHMARK_CAPTURE(HashWithOpenSsl, gost_engine, []() -> const EVP_MD* {
  // A missing engine becomes a null digest, which HashWithOpenSsl turns into a skipped benchmark.
  return GostEngine() ? ENGINE_get_digest(GostEngine(), NID_id_GostR3411_94) : nullptr;
})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(HashWithOpenSsl, sha256, &EVP_sha256)->Unit(benchmark::kMillisecond);

void VerifySignature(benchmark::State& state) {
  const navt::Digest digest{1};
  const auto signature = signing::Sign(digest, signing::kTestDataKey);
  const auto key = signing::PublicKeyOf(signing::kTestDataKey);
  navt::Verifier verifier;
  // Signing and loading the key stay outside the loop, so the verification alone is timed.
  verifier.LoadKey({key.data(), key.size()});
  for (auto _ : state) {
    benchmark::DoNotOptimize(verifier.Verify(digest, {signature.data(), signature.size()}));
  }
}
BENCHMARK(VerifySignature)->Unit(benchmark::kMicrosecond);

void VerifySignatureWithEngine(benchmark::State& state) {
  EVP_PKEY_CTX* const generator =
      GostEngine() ? EVP_PKEY_CTX_new_id(NID_id_GostR3410_2001, GostEngine()) : nullptr;
  // Leaves before anything has been allocated, so nothing has to be freed here.
  if (!generator) return state.SkipWithError("OpenSSL has no GOST engine");
  EVP_PKEY_keygen_init(generator);
  // The parameters have to be set between the initialisation and the generation of the key, which
  // uses them.
  EVP_PKEY_CTX_ctrl_str(generator, "paramset", "0");
  EVP_PKEY* key = nullptr;
  EVP_PKEY_keygen(generator, &key);
  EVP_PKEY_CTX* const context = EVP_PKEY_CTX_new(key, GostEngine());
  const unsigned char digest[32] = {1};
  unsigned char signature[64];
  // Holds the room in the buffer when signing begins and the true length of the signature
  // afterwards, which the verification needs.
  std::size_t size = sizeof signature;
  EVP_PKEY_sign_init(context);
  EVP_PKEY_sign(context, signature, &size, digest, sizeof digest);
  // The same context changes from signing to verifying; it has to be initialised anew for that.
  EVP_PKEY_verify_init(context);
  for (auto _ : state) {
    benchmark::DoNotOptimize(EVP_PKEY_verify(context, signature, size, digest, sizeof digest));
  }
  EVP_PKEY_CTX_free(context);
  EVP_PKEY_free(key);
  EVP_PKEY_CTX_free(generator);
}
BENCHMARK(VerifySignatureWithEngine)->Unit(benchmark::kMicrosecond);

// Digests the four bytes of the number as they lie in memory. CheckObjectsAgainstCatalogue hands
// the same four bytes over as an object, which is why number 60 is found under Digest(60).
std::string Digest(std::uint32_t number) {
  return signing::DigestForCatalogue({reinterpret_cast<const char*>(&number), sizeof number});
}

void CheckObjectsAgainstCatalogue(benchmark::State& state) {
  constexpr std::uint32_t kListed = 60000;
  std::vector<std::string> digests;
  for (std::uint32_t i = 0; i < kListed; ++i) digests.push_back(Digest(i));
  const std::string registries[] = {signing::TestRootRegistry(),
                                    signing::TestIntermediateRegistry(),
                                    signing::TestCatalogue(digests)};
  const navt_context context = navt_init(std::malloc, std::free, nullptr, true);
  navt_list list = nullptr;
  navt_list_create(&list);
  for (const std::string& registry : registries) {
    navt_list_add_registry_buffer(list, 0, registry.data(), registry.size(), nullptr, nullptr);
  }
  // The registries are prepared once for the context. Their list can go then, and its variable
  // serves for the lists of objects.
  navt_prepare_registries(context, list, 0);
  navt_list_destroy(list);

  std::vector<std::uint32_t> objects(state.range(0));
  // Spreads the objects evenly over the catalogue: one object is number 0, a thousand are 0, 60,
  // 120 up to 59,940. More than 60,000 objects would make the step zero.
  for (std::size_t i = 0; i < objects.size(); ++i) objects[i] = i * (kListed / objects.size());
  for (auto _ : state) {
    navt_list_create(&list);
    // By reference, because the list is given the address of the element. A copy made by the loop
    // would be gone before navt_check_objects runs.
    for (const std::uint32_t& object : objects) {
      navt_list_add_object_buffer(list, 0, &object, sizeof object, nullptr, nullptr);
    }
    if (navt_check_objects(context, list, 0) != NAVT_OK) state.SkipWithError("not verified");
    navt_list_destroy(list);
  }
  navt_done(context, true);
}
BENCHMARK(CheckObjectsAgainstCatalogue)->Arg(1)->Arg(1000)->Unit(benchmark::kMillisecond);

// What the sorted digests of a catalogue stand in for: each one is looked for from the first on.
void FindDigestsOneByOne(benchmark::State& state) {
  std::vector<std::string> digests;
  for (std::uint32_t i = 0; i < 60000; ++i) digests.push_back(Digest(i));
  for (auto _ : state) {
    // The same thousand digests as for a thousand objects above. The one at place i takes i + 1
    // comparisons, which is about 30 million for a pass.
    for (std::uint32_t i = 0; i < 60000; i += 60) {
      benchmark::DoNotOptimize(std::find(digests.begin(), digests.end(), digests[i]));
    }
  }
}
BENCHMARK(FindDigestsOneByOne)->Unit(benchmark::kMillisecond);

void ReadRegistryWithChildren(benchmark::State& state) {
  signing::Record root{navt::kRegistryNode};
  for (std::uint32_t i = 0; i < state.range(0); ++i) {
    // The identifiers count up from one base, so no two children share theirs.
    root.children.push_back({0x2A400000 + i});
    root.children.back().value = {Digest(i), {}};
  }
  const std::string registry = signing::WriteRegistry(1, root, {{navt::LayerType::kChecked}});
  navt::RegisterMemory({std::malloc, std::free});
  // Has to happen before the first tree is read and be undone after the last is gone. The trees
  // end with their pass, so none is left at UnregisterTrees.
  navt::RegisterTrees();
  for (auto _ : state) {
    // A new source starts at the beginning of the registry. The tree is declared after it and
    // released before it, and that release belongs to the measured time.
    navt::MemorySource source(registry);
    navt::NodePtr tree;
    if (navt::ReadRegistry(source, 0, &tree) != NAVT_OK) state.SkipWithError("not read");
  }
  navt::UnregisterTrees();
  state.SetBytesProcessed(state.iterations() * registry.size());
  state.SetComplexityN(state.range(0));
}
// The library keeps both ends of the range and puts the powers of two between them: 7500, 8192,
// 16384, 32768 and 60000 children.
BENCHMARK(ReadRegistryWithChildren)
    ->RangeMultiplier(2)
    ->Range(7500, 60000)
    ->Unit(benchmark::kMillisecond)
    ->Complexity(benchmark::oN);

void CheckSmallFile(benchmark::State& state) {
  constexpr std::u16string_view kRoot = u"C:\\zt.pbv", kIntermediate = u"C:\\oper.pbv",
                                kSmall = u"C:\\small", kLarge = u"C:\\large";
  fake::DriveRoot drives;
  drives.Write(kRoot, signing::TestRootRegistry());
  drives.Write(kIntermediate, signing::TestIntermediateRegistry());
  // The signature is made for this very path, under which the file is checked below.
  drives.Write(kSmall, signing::SignForTests("content", kSmall));
  drives.Write(kLarge, "");
  // Growing the empty file gives 256 MiB that read as zeros, without writing them.
  std::filesystem::resize_file(drives.Native() + "/C/large", 256 << 20);

  // With argument 0 the flag is set from the start, so the reader ends at once and both cases run
  // the same code.
  std::atomic<bool> isStopped{state.range(0) == 0};
  std::thread reader([&] {
    while (!isStopped) {
      signature::Buffer data;
      signature::ReadFile(nullptr, kLarge, data);
    }
  });
  for (auto _ : state) {
    if (!signature::CheckFileSignature(nullptr, kRoot, kIntermediate, kSmall)) {
      state.SkipWithError("not verified");
    }
  }
  // Must come before the join, which would otherwise wait for a reader that goes on reading.
  isStopped = true;
  reader.join();
}
BENCHMARK(CheckSmallFile)
    ->ArgName("beside_large")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// As large as the setup program of a new version may be. The memory is that of the whole process.
void CheckLargeStorage(benchmark::State& state) {
  fake::DriveRoot drives;
  fake::Host host;
  drives.Write(u"C:\\zt.pbv", signing::TestRootRegistry());
  drives.Write(u"C:\\oper.pbv", signing::TestIntermediateRegistry());
  drives.Write(u"C:\\large", "");
  constexpr std::int64_t kSize = 480 << 20;
  std::filesystem::resize_file(drives.Native() + "/C/large", kSize);
  using qon::IFileFactory;
  qon::objptr_t<qon::IStream> large;
  // The stream is opened once and checked again in each pass, so opening it is not timed.
  qon::GetInterface<IFileFactory>(host.Locator(), IFileFactory::clsid)
      ->Open(u"C:\\large", IFileFactory::kRead, IFileFactory::kShareRead,
             IFileFactory::Disposition::kOpenExisting, 0, large.Ref());
  rusage before{}, after{};
  ::getrusage(RUSAGE_SELF, &before);
  for (auto _ : state) {
    // The storage is nothing but zeros and bears no signature, so the verdict has to be forged.
    // Any other one fails the benchmark.
    if (signature::CheckStorage(nullptr, u"C:\\zt.pbv", u"C:\\oper.pbv", u"large", large.Get()) !=
        signature::Verdict::kForged) {
      state.SkipWithError("not refused");
    }
  }
  ::getrusage(RUSAGE_SELF, &after);
  state.SetBytesProcessed(state.iterations() * kSize);
  // The peak of the process, which Linux gives in KiB, so this is in MiB. It cannot fall: the
  // counter shows how far the loop went beyond the earlier peak, and zero if it stayed below.
  state.counters["more_MB"] = static_cast<double>(after.ru_maxrss - before.ru_maxrss) / 1024;
}
BENCHMARK(CheckLargeStorage)->Unit(benchmark::kMillisecond);

void RefuseForgedCompanionFile(benchmark::State& state) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\module.dll", "no image");
  // Three registries of 16 MiB make a companion file of 48 MiB.
  const std::string registry(16 << 20, 'x');
  drives.Write(u"C:\\module.prg", signing::CompanionFile({registry, registry, registry}));
  for (auto _ : state) {
    std::uint32_t result = 0;
    signature::CheckModuleSignature(u"C:\\module.dll", u"", result);
    // The module is no program image, and that is the expected answer despite the large companion
    // file beside it.
    if (result != signature::kMalformedFile) state.SkipWithError("not refused as no program");
  }
}
BENCHMARK(RefuseForgedCompanionFile)->Unit(benchmark::kMillisecond);

}  // namespace
