// The maker offers versions and withdraws them, updates bring patches, an administrator puts
// configurations aside, and the machine is restarted, loses its power or has no room left. Whatever
// has met, some good weeks later the last version runs with all its patches, protects the user, and
// has cleaned up.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "ferrin/src/bl_fe/testing/power_cut.h"
#include "platform/product/configuration_installer.h"
#include "platform/tessel/crypto_helper.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/msi.h"
#include "platform/windows/registry.h"
#include "platform/windows/version_info.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/product_update.h"
#include "wud_platform/src/product_update/product_update.h"
#include "wud_platform/src/product_update/setup_program.h"

namespace bl {
namespace {

constexpr std::u16string_view kPrograms = u"C:\\Program Files\\Morvath Lab\\OXR16.0.1";
constexpr std::u16string_view kInstalledPatches = u"C:\\Windows\\Installer";

struct Crypto final : tessel::ICryptoHelper {
  qon::result_t CheckFileSignature(const tessel::FileSignatureCheckRequest&,
                                   tessel::FileSignatureCheckResult& result) override {
    return result.trust = 0, qon::sOk;
  }
};

// Each configuration was made on a machine in use, which has no first steps before it.
struct ConfigurationInstaller final : qon::Object<product::IConfigurationInstaller> {
  explicit ConfigurationInstaller(fake::TaskManager& t) : tasks(t) {}
  qon::result_t Install(const std::u16string&, std::uint32_t) override {
    // The profile is read before it is written, so that only InitMode changes and the other
    // settings stay.
    tessel::cProductSettings settings;
    tasks.GetProfileInfo("Product", settings);
    settings.InitMode = 0;
    return tasks.SetProfileInfo("Product", settings);
  }
  fake::TaskManager& tasks;
};

// Gives bare names, not paths. The search ends at the first result other than sOk, so a folder
// that cannot be opened counts as an empty one.
std::vector<std::u16string> FindAll(std::u16string_view folder) {
  std::vector<std::u16string> names;
  qon::FileFind search;
  for (auto found = search.Open(folder); found == qon::sOk; found = search.Next()) {
    if (!qon::FileFind::IsDotOrDotDot(search.GetName())) names.push_back(search.GetName());
  }
  return names;
}

void Require(bool isTrue, const std::string& what) {
  if (!isTrue) throw std::runtime_error(what);
}

// What the maker has on his server, from one start of the machine to the next.
struct Maker {
  // On the first start there is no file yet, the reads fail without touching the members, and 16
  // and false stay. A file with "17 1" gives version 17, offered.
  explicit Maker(const fake::DriveRoot& drives) : path(drives.Native() + "/maker") {
    std::ifstream(path) >> version >> isOffered;
  }
  void Keep() const {
    // The temporary stream is closed at the end of this statement, so the rename moves a finished
    // file. If the session ends between the two, the former file is still whole.
    std::ofstream(path + ".new") << version << ' ' << isOffered;
    std::filesystem::rename(path + ".new", path);
  }
  std::string VersionText() const { return std::to_string(version) + ".0.0.1"; }

  const std::string path;
  int version = 16;
  bool isOffered = false;
};

// The machine from its start until it is switched off.
class Session {
 public:
  Session(const fake::DriveRoot& drives, std::uint32_t seed)
      : m_random(seed), m_maker(drives), m_life(drives, m_plan) {
    product.drives.SetFreeSpace(kRoom);
    product.Register<product::IConfigurationInstaller>(
        qon::MakeObject<ConfigurationInstaller>(product.tasks));
    product.tasks.AddService("CryptoHelperService", &m_crypto);
    // The patches of former sessions are kept as files on the drive. Each is entered again into
    // this session's Msi, where RequireTheBest looks for it.
    for (const std::u16string& patch : FindAll(kInstalledPatches)) KnowPatch(patch);
    product.machine->Part<fake::Msi>().whileApplying = [this] { InstallPatch(); };
    // Must come before ProductCode is set, as it may install another version, and the code is made
    // of the version that then runs.
    FinishInstallation();
    product.environment->Set(u"ProductCode", qon::FromUtf8('{' + m_life.Version() + '}'));
    LookAtServer();
  }

  void LiveBadly(int days) {
    const char* const ends[] = {"succeed", "succeed", "wait", "result 0", "crash"};
    m_life.setupServer.SetScript(std::string("1 result 0\n3 result 0\ninstall driver, ") +
                                 ends[Random(std::size(ends))] + '\n');
    // InstallPatch counts 0 and 3010 as applied, so three draws in five install the patches and
    // two leave them out.
    const std::uint32_t answers[] = {0, 0, 1603, 1618, 3010};
    product.machine->Part<fake::Msi>().applyError = answers[Random(std::size(answers))];
    // Half the sessions draw from 1 to 3,000 and the others from 1 to 60,000, so early cuts are
    // frequent and late ones still happen. It is set before Start, so that the start counts as
    // well.
    CutPowerAfter(1 + Random(Random(2) == 0 ? 60'000 : 3'000), m_life);
    m_life.Start();
    for (; days > 0; --days) {
      LetSomethingHappen();
      LiveADay();
    }
    SwitchOff();
  }

  void PublishLastVersion() {
    // A version still at 16 is always raised, so there is something to update to; from 19 it may
    // stay 19 or become 20. The machine is not started here: LookAtServer keeps the offer for the
    // next sessions.
    if (m_maker.version == 16 || Random(2) == 0) ++m_maker.version;
    m_maker.isOffered = true;
    LookAtServer();
  }

  void LiveWell(int days) {
    m_life.Start();
    for (; days > 0; --days) LiveADay();
    SwitchOff();
  }

  void RequireTheBest() {
    m_life.Start();
    LiveADay();
    const std::string version = m_life.Version(), picture = m_life.Picture();
    Require(version == m_maker.VersionText(), version + " runs, not " + m_maker.VersionText());
    Require(picture == "NoProblems: BasesRelevant NoThreats", picture);
    Require(product.tasks.State("Protection") == tessel::kTaskRunning, "Protection runs");
    for (const std::u16string& patch : FindAll(kPrograms)) {
      // Only patches for the running version count: with 17 running, "17-12.msp" must be
      // installed, while a "16-5.msp" left behind is ignored.
      const bool isOurs = patch.ends_with(u".msp") && patch.starts_with(PrefixOfPatches());
      Require(!isOurs || product.machine->Part<fake::Msi>().installed.contains(CodeOf(patch)),
              qon::ToUtf8(patch) + " is installed");
    }
    Require(FindAll(GetConfigurations()).empty(), "All configurations are installed");
    Require(FindAll(product_update::GetSetupFolder(product.Locator())).empty(), "No setup is left");
    SwitchOff();
  }

 private:
  static constexpr std::uint64_t kRoom = 10'000'000'000;

  int Random(std::size_t count) { return static_cast<int>(m_random() % count); }

  // Writes the offer into each day of the plan, past ones too, so it holds whatever day the
  // machine has reached. Call it after a change to m_maker, or neither the plan nor the file will
  // show the change.
  void LookAtServer() {
    m_maker.Keep();
    for (Days& days : m_plan) {
      days.world.hasNewVersion = m_maker.isOffered;
      days.world.version = m_maker.VersionText();
    }
  }
  std::u16string GetConfigurations() const {
    std::u16string folder;
    product.environment->Expand(u"%DataRoot%\\PostponedAddConfiguration", folder);
    return folder;
  }

  // Patches are called "17-12.msp".
  std::u16string PrefixOfPatches() const {
    return qon::FromUtf8(m_life.Version().substr(0, 2)) + u'-';
  }
  static std::u16string CodeOf(const std::u16string& patch) {
    // Pads the name with zeros to the 36 characters of a GUID: "17-12.msp" has 9 and gets 27. A
    // name must not be longer than 36, as the subtraction is unsigned.
    return u'{' + patch + std::u16string(36 - patch.size(), u'0') + u'}';
  }
  void KnowPatch(const std::u16string& patch) {
    product.machine->Part<fake::Msi>().installed[CodeOf(patch)] = patch;
  }
  // Runs while the fake Msi applies a patch. It only notes that the update was in one of two
  // states in which no patch may come; LiveADay throws later, outside the product's own work.
  void InstallPatch() {
    const product_update::UpdateRecord record(product.Locator(),
                                              product.Core().GetService<IPersistentStorage>());
    const auto state = static_cast<product_update::State>(record.state.Get());
    using enum product_update::State;
    if (state == WaitSilentInstRes || state == Stage1Finished) m_haveMet = true;
    const std::uint32_t answer = product.machine->Part<fake::Msi>().applyError;
    if (answer != 0 && answer != 3010) return;
    for (const std::string& call : product.machine.calls->Take()) {
      // The name lies between the last backslash before ".msp " and the end of the extension.
      // Adding 4 to end keeps ".msp" in it, so "17-12.msp" comes out with its 9 characters.
      const std::size_t end = call.find(".msp ");
      if (!call.starts_with("MsiApplyPatch") || end == call.npos) continue;
      const std::size_t begin = call.rfind('\\', end) + 1;
      const std::u16string patch = qon::FromUtf8(call.substr(begin, end + 4 - begin));
      product.drives.Write(qon::filesystem::Join(kInstalledPatches, patch), "");
      KnowPatch(patch);
    }
  }

  // Whole, or not at all.
  void BringPatch(const std::u16string& name, const std::string& sequence) {
    const std::u16string download = u"C:\\Windows\\Temp\\" + name;
    fake::WritePatch(product.drives, download,
                     {qon::ToUtf8(CodeOf(name)), '{' + m_life.Version() + '}', sequence});
    // Only the move makes the patch appear among the programs; if the session ends before it, a
    // file in Temp is all that is left.
    qon::filesystem::MoveFile(download, qon::filesystem::Join(kPrograms, name));
  }

  // A setup program that has succeeded leaves the rest to the next start of the machine.
  void FinishInstallation() {
    for (const product_update::RegistryLocation& result :
         {product_update::GetProtectedKeyLocation(),
          product_update::GetUnprotectedKeyLocation(product.Locator())}) {
      // Begins with "not succeeded" and "not finished", so that only an ErrorCategory of 0 without
      // Done leads on to the installation.
      std::uint32_t category = 1, isDone = 0;
      result.ReadDwordValue(product.Locator(), "ErrorCategory", category);
      result.ReadDwordValue(product.Locator(), "Done", isDone);
      windows::FixedFileInfo setup;
      const std::u16string path = product_update::GetSetupPath(product.Locator());
      if (category != 0 || isDone || !windows::GetFileVersionInfo(path, setup)) continue;
      m_life.InstallVersion(std::to_string(setup.productVersionHigh >> 16) + ".0.0.1");
      // Marked last, so that an installation that was cut short is done again at the next start,
      // and a finished one is not repeated.
      Write(result, "Done", 1);
    }
  }
  static void Write(const product_update::RegistryLocation& location, const char* name,
                    std::uint32_t value) {
    windows::RegistryKey key;
    key.Create(windows::HKEY_LOCAL_MACHINE, location.KeyPath());
    key.SetValue(qon::FromUtf8(name), windows::RegistryValue::Dword(value));
  }

  void LetSomethingHappen() {
    const std::string day = std::to_string(m_life.Day());
    // A draw of 7 changes nothing, and two draws of the eight bring a patch.
    switch (Random(8)) {
      case 0:
        ++m_maker.version;
        m_maker.isOffered = true;
        break;
      case 1:
        m_maker.isOffered = false;
        break;
      case 2:
      case 3:
        BringPatch(PrefixOfPatches() + qon::FromUtf8(day) + u".msp", day);
        break;
      case 4:
        product.drives.Write(
            qon::filesystem::Join(GetConfigurations(), qon::FromUtf8(day)) + u"\\install.cfg", "");
        break;
      case 5:
        m_life.Stop();
        m_life.Start();
        break;
      case 6: {
        // The disk is full only within this block, for 6 * 3600'000 milliseconds, or six hours.
        // The room comes back after it, so later days are not affected.
        const fake::FullDisk full;
        product.drives.SetFreeSpace(0);
        m_life.Wait(6 * 3600'000);
      }
        product.drives.SetFreeSpace(kRoom);
    }
    LookAtServer();
    // Comes after LookAtServer, since today's world is taken from the plan that it has just
    // changed.
    m_life.Enter(m_life.Today().world);
  }

  void LiveADay() {
    if (!m_maker.isOffered) m_life.WithdrawContent();
    m_life.LiveADay();
    // m_haveMet is never reset, so a meeting noted between two days still fails on the next one.
    Require(!m_haveMet, "No patch is installed together with a new version");
    bool isAvailable = false;
    const auto update = product.GetService<IProductUpdate>();
    update->IsNewVersionAvailable(isAvailable);
    if (isAvailable) InstallAsUser(*update);
  }

  // Most users have other things to do.
  void InstallAsUser(IProductUpdate& update) {
    if (Random(2) == 0) return void(update.HandleGuiCommand(ProductUpdateCommand::kRemindLater));
    update.HandleGuiCommand(ProductUpdateCommand::kUpdateFromProblemList);
    std::u16string path, parameters;
    if (update.GetSetupCommand(path, parameters) != qon::sOk) return;
    const auto result = product_update::GetUnprotectedKeyLocation(product.Locator());
    // Plays the setup program by writing its result. ErrorCategory goes last because its 0 is what
    // FinishInstallation takes for success; the version itself changes only when a later session
    // is built.
    for (const char* name : {"WasSilent", "ErrorCategory"}) Write(result, name, 0);
    update.WatchSetupProcess(5'000'000);  // it has ended already
    product.WaitForTasks();
  }

  void SwitchOff() {
    m_life.Stop();
    m_life.Save();
  }

  // Members are built in this order: m_plan must be filled before m_life is given it, and product
  // refers to a part of m_life and so comes after.
  std::mt19937 m_random;
  Maker m_maker;
  std::vector<Days> m_plan = MachineLife::AYear();
  MachineLife m_life;
  TestProduct& product = m_life.product;
  Crypto m_crypto;
  std::atomic<bool> m_haveMet{false};
};

int ReadDay(const fake::DriveRoot& drives) {
  int day = 0;
  std::ifstream(drives.Native() + "/diary") >> day;
  return day;
}

TEST(Versions, MeetPatchesConfigurationsAndPowerCuts) {
  const int lives = std::getenv("SLOW_TESTS") ? 5 : 1;
  // random_seed() is 0 unless the tests are shuffled, so a plain run begins with seed 1 and
  // repeats the same draws.
  std::mt19937 random(1 + ::testing::UnitTest::GetInstance()->random_seed());
  for (int life = 0; life < lives && !HasFailure(); ++life) {
    fake::DriveRoot drives;
    fake::InstallProduct(drives);
    const auto live = [&](const std::function<void(Session&)>& action) {
      // One number is drawn for each session out here, so the sequence goes on in the same way
      // wherever a session is cut.
      const std::uint32_t seed = random();
      const End end = LiveOnce([&] {
        Session session(drives, seed);
        action(session);
      });
      // A session that loses its power is no failure. The macro returns only from this lambda, so
      // the loops below ask HasFailure themselves.
      ASSERT_TRUE(end != End::kByFailure) << "life " << life << ", day " << ReadDay(drives);
    };
    while (ReadDay(drives) < 20 && !HasFailure()) {
      const int days = 1 + static_cast<int>(random() % 4);
      live([days](Session& session) { session.LiveBadly(days); });
    }
    live([](Session& session) { session.PublishLastVersion(); });
    // The end is fixed once: from day 21 the good weeks last until the diary shows 46 or more.
    // Short sessions also give the restarts on which a finished setup takes effect.
    for (const int end = ReadDay(drives) + 25; ReadDay(drives) < end && !HasFailure();) {
      live([](Session& session) { session.LiveWell(2); });
    }
    if (!HasFailure()) live([](Session& session) { session.RequireTheBest(); });
  }
}

}  // namespace
}  // namespace bl
