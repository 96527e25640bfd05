// Stuns, suspends and resumes of a machine with all modules, as its guest sees them.
#include <cpuid.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <map>
#include <span>
#include <sstream>

#include "lib/cpuid/cpuidFields.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/file/file.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/save.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/operations/operations.h"
#include "vmcore/intr/intr.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/ports/ioSpace.h"
#include "vmmon/soft/model.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Configure writes this image as the machine's firmware. The declared size must agree with the
// assembled image, since sizeof tells how many bytes are written.
extern "C" const char lettersGuest[0x10000];  // testing/lettersGuest.S

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

// What the next process does. The guest waits at a letter with an action until it is let go.
struct Script {
    // Keyed by the letter after which the action runs. ServePort passes on a pointer to the mapped
    // value, which std::map keeps in place as long as the entry lives.
    std::map<char, void (*)()> actions;
    // Of a group that is saved after the memory.
    int32_t (*checkpoint)() = nullptr;
    // Like the pointer above it, this is looked up anew at each call from the group in AddDevice.
    // Null counts as 1, which is success; tests return 0 to make a step fail.
    int32_t (*sync)() = nullptr;
} script;

// The guest reads this through the port, and stays at its letter while it is true. ServePort sets
// it and callbacks clear it. An action must see to it that it is cleared in the end, unless the
// process is to end at that letter.
std::atomic<bool> guestWaits = false;
std::optional<KeySafeUserRing> keyRing;  // of an encrypted machine
// What File_GetFreeSpace reports: 2^40 bytes unless an action lowers it, so that the host's real
// disk doesn't decide a test.
std::atomic<int64_t> freeSpace = int64_t{1} << 40;

// Completion callback of suspends and unstuns. Besides letting the guest go, it leaves the result
// in the log, where tests find it with LinesWith.
void Done(void*, int result) {
    Log("Result: %d\n", result);
    guestWaits = false;
}
void Suspend() { Checkpoint_Suspend(0, Done, nullptr); }
// From here on, no file of the process can grow past 1 MiB. As SIGXFSZ is ignored, a write beyond
// that fails with an error; otherwise the signal would kill the process before it could handle the
// failure.
void LimitFileSize() {
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit = {1 << 20, 1 << 20};
    setrlimit(RLIMIT_FSIZE, &limit);
}
void SuspendAndResume() { EXPECT_TRUE(Checkpoint_SuspendResume(Done, nullptr)); }

// Serves both directions of the one port. A write tells a letter and starts its action, if it has
// one; a read answers 1 or 0, whether the guest must still wait.
uint32_t ServePort(void*, uint16_t, uint32_t count, uint32_t, uint32_t direction, void* buffer) {
    char& letter = *static_cast<char*>(buffer);
    if (direction == IOSPACE_IN) {
        letter = guestWaits;
        return count;
    }
    Log("Letter %c\n", letter);
    if (const auto action = script.actions.find(letter); action != script.actions.end()) {
        // Set before the callback is queued, because the action may clear it right away. In the
        // opposite order that clearing could be overwritten, and the guest would wait for good.
        guestWaits = true;
        // The action runs from the poll loop and not within the guest's port access. It gets the
        // address of the function pointer, since a function pointer doesn't convert to void* by
        // itself.
        Poll_CallbackRTime([](void* run) { (*static_cast<void (**)()>(run))(); }, &action->second,
                           0, false, nullptr);
    }
    return count;
}

// Registers the two ways in which a script acts on the machine: the port for letters and their
// actions, and a checkpoint group whose callbacks can fail or do something at a given stage.
bool AddDevice() {
    dup2(STDERR_FILENO, STDOUT_FILENO);  // for the progress indicators
    IOSpace_RegisterPort({.port = 0xEB, .name = "Letters", .owner = kIOSpacePlatform}, ServePort,
                         nullptr);
    const CheckpointGroupOps ops = {
        .checkpoint = [](CheckpointState*,
                         void*) { return script.checkpoint ? script.checkpoint() : 1; },
        .sync = [](CheckpointState*, void*) { return script.sync ? script.sync() : 1; },
    };
    Checkpoint_RegisterGroup("letters", ops, nullptr, nullptr);
    return true;
}

}  // namespace

// Claims this row of the power-on table, so that AddDevice runs as part of powering on.
POWERON_ROW(122, "GuestAppMonitor", AddDevice, nullptr);

// This and the next two functions are defined here so that the tests decide, through freeSpace and
// keyRing, what the program learns about the disk and about encryption.
int64_t File_GetFreeSpace(const std::string&, FileMissing) { return freeSpace; }
// A key ring alone isn't enough: as long as there is no current machine, the answer is false.
bool ConfigDB_IsEncrypted() { return keyRing.has_value() && theCurrentVM != nullptr; }
std::optional<KeySafeUserRing> ConfigDB_GetKeySafeCopy() { return keyRing; }

namespace {

// The parameter is true for the case with KVM. A test calls Configure for a new machine and then
// Play for each process of it; the configuration and the state files in directory_ carry the
// machine from one Play to the next.
class Resume : public WholeMachineTest {
  protected:
    // Gives a machine that starts at A, whatever the one before it has left: state files go, and
    // the ROM and the configuration are written anew. The settings are appended as lines, so each
    // must end with a newline if more are to follow.
    void Configure(const std::string& settings, int numVCPUs = 1) {
        for (const std::string& name : StateFiles()) {
            std::filesystem::remove_all(directory_.Path(name));
        }
        WholeMachine_WriteROM(directory_.Path("test.rom"), {lettersGuest, sizeof lettersGuest});
        WholeMachine_WriteConfig(ConfigPath(), "test.rom", numVCPUs);
        // The default is added just when the settings don't choose a backing themselves, so that
        // the key isn't in the file twice.
        const bool namesBacking = settings.find("mainMem.backing") != std::string::npos;
        std::ofstream(ConfigPath(), std::ios::app)
            << (namesBacking ? "" : "mainMem.backing = swap\n") << settings;
    }

    // Runs a process, and returns what its guest has told.
    std::string Play(Script next, int expectedStatus = 0) {
        // The script is a global because the device's callbacks have no other way to it. It must
        // be in place before Run.
        script = std::move(next);
        // Spares the second for which a halted guest is watched, and the question to the user.
        for (const char last : {'Z', '?'}) {
            // emplace leaves an entry alone that the test has given for the same letter, so a test
            // can replace the power-off.
            script.actions.emplace(last, [] { QEVRequestPowerOff(); });
        }
        // Removes the log of the process before, so that its letters aren't counted again below.
        std::filesystem::remove(path_);
        Run(ConfigPath(), expectedStatus);
        std::string letters;
        for (const std::string& letter : LinesWith("Letter ")) {
            letters += letter;
        }
        return letters;
    }

    std::string ConfigPath() const { return directory_.Path("test.qev"); }
    static std::string Contents(const std::string& path) {
        return (std::stringstream() << std::ifstream(path).rdbuf()).str();
    }
    // The configuration names the .vmss file while there is a state to resume. This looks at the
    // configuration alone; whether the file exists is for StateFiles to tell.
    bool IsSuspended() const { return Contents(ConfigPath()).find(".vmss") != std::string::npos; }

    // Saved states, memory files and their locks.
    std::vector<std::string> StateFiles() const {
        // Matches ".vm" anywhere in the name, so that names with something after the extension
        // count too. The test's own test.qev and test.rom don't match.
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(directory_.Path())) {
            if (const std::string name = entry.path().filename(); name.find(".vm") != name.npos) {
                names.push_back(name);
            }
        }
        return names;
    }
    // Gives the first match in directory order, or an empty string if there is none. The extension
    // must end the name, which leaves out locks with a longer one.
    std::string PathOf(const std::string& extension) const {
        for (const std::string& name : StateFiles()) {
            if (name.ends_with(extension)) {
                return directory_.Path(name);
            }
        }
        return "";
    }
    // Judged by the log of the latest process, so it is meaningful after a Play. Without trapping,
    // memory can't be saved or restored lazily, and the tests skip what they expect of that.
    bool CanTrapFaults() const { return LinesWith("can't be trapped").empty(); }
};

// For what only the process decides.
class ResumeOnOneEngine : public Resume {};

// Each row saves at H and goes on in a new process, which suspends and resumes once more at P. The
// letters show that the guest neither repeats nor loses a step; the log shows that the intended
// way was taken.
TEST_P(Resume, GuestGoesOnWhereItWas) {
    const struct {
        const char* settings;
        const char* saved;  // in the log
        const char* restored;
        int numVCPUs = 1;
    } cases[] = {
        {"mainMem.backing = named\n", "Keep paging file", ".vmem'.", 2},
        {"mainMem.backing = swap\n", "(SF=0 SZ=1)",
         "Completed pending lazy checkpoint restore (1)"},
        {"mainMem.backing = swap\nmainMem.partialLazyRestore = FALSE\nmainMem.writeZeros = TRUE\n",
         "(SF=0 SZ=0)", "Read full memory image (SF=0"},
        {"mainMem.backing = unnamed\nmmu.pa44 = TRUE\n", "(SF=0 SZ=1)",
         "Read full memory image (SF=0"},
        {"mainMem.save.vmem = FALSE\n", "(SF=1", "Read full memory image (SF=1"},
        {"mainMem.save.vmem = FALSE\ncheckpoint.compressDumper = TRUE\n", "(SF=1",
         "Restoring checkpoint version 11"},
    };
    // The engine notices no difference between the second way and those after it.
    for (const auto& row : std::span(cases, GetParam() ? 2 : std::size(cases))) {
        SCOPED_TRACE(row.settings);
        Configure(row.settings, row.numVCPUs);
        // H is told before its action runs, so it is the last letter of this process, and the next
        // one must begin with I.
        EXPECT_EQ(Play({{{'H', Suspend}}}), "ABCDEFGH");
        EXPECT_THAT(Lines(), Contains(HasSubstr(row.saved)));
        EXPECT_TRUE(IsSuspended());

        EXPECT_EQ(Play({{{'P', SuspendAndResume}}}), "IJKLMNOPQRSTUVWXYZ");
        // One resume is that of the power-on, the other that of SuspendAndResume within the same
        // process.
        EXPECT_THAT(LinesWith("Resuming virtual machine"), testing::SizeIs(2));
        if (CanTrapFaults()) {
            EXPECT_THAT(Lines(), Contains(HasSubstr(row.restored)));
        }
        // A state is used up by resuming it. After the power-off at Z, neither the configuration
        // nor the directory may hold a trace of it.
        EXPECT_FALSE(IsSuspended());
        EXPECT_THAT(StateFiles(), IsEmpty());
    }
}

// The state is saved under one engine and resumed under the other, in both directions: software to
// H, hardware to P, software to Z. Two virtual CPUs take part.
TEST_P(Resume, GuestMovesBetweenTheEngines) {
    if (!GetParam()) {
        GTEST_SKIP() << "the case for KVM takes both engines";
    }
    Configure("", 2);
    wholeMachineEngine = "software";
    EXPECT_EQ(Play({{{'H', Suspend}}}), "ABCDEFGH");
    wholeMachineEngine = "hardware";
    EXPECT_EQ(Play({{{'P', Suspend}}}), "IJKLMNOP");
    wholeMachineEngine = "software";
    EXPECT_EQ(Play({}), "QRSTUVWXYZ");
}

// With the settings that machines have had before they took their width from the host.
TEST_P(Resume, KVMTellsWhereAGuestWithMoreAddressBitsGoesOn) {
    if (!GetParam()) {
        GTEST_SKIP() << "the case for KVM takes both engines";
    }
    Configure("physMem.dynamicPA = FALSE\nmonitor.phys_bits = 43\n");
    wholeMachineEngine = "software";
    EXPECT_EQ(Play({{{'H', Suspend}}}), "ABCDEFGH");
    wholeMachineEngine = "hardware";
    uint32_t widths = 0;
    uint32_t others[3];
    // The low byte of the first register is the host's number of physical address bits. The other
    // three registers are of no interest, but the call needs a place for them.
    __get_cpuid(CPUID_LEAF_SIZES, &widths, &others[0], &others[1], &others[2]);
    // The refusal is expected on an AMD host with fewer than the 43 bits configured above. With 40
    // bits, for example, the test goes on; with 48 it is skipped.
    if (soft::HostVendor() != soft::Vendor::AMD || (widths & 0xFF) >= 43) {
        GTEST_SKIP() << "KVM takes as many here";
    }
    // The process ends with status 1 before the guest tells anything. The message names the option
    // that helps, and the last Play shows that the refusal has left the state usable.
    EXPECT_EQ(Play({}, 1), "");
    EXPECT_THAT(Lines(), Contains(HasSubstr("-s monitor.virtual_exec=software")));
    wholeMachineEngine = "software";
    EXPECT_EQ(Play({}), "IJKLMNOPQRSTUVWXYZ");
}

// From now on the machines are encrypted, until the ring is reset.
void MakeKeyRing() {
    // A failed ASSERT returns from this helper alone, and before the ring is filled. Tests that
    // call it reset the ring at their end, as it is a global that later tests would see.
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> key;
    ASSERT_EQ(CryptoCipher_FromString("AES-256", &cipher), CryptoError::Success);
    ASSERT_EQ(CryptoKey_Generate(cipher, &key), CryptoError::Success);
    KeySafeUserRing_AddKey(&keyRing.emplace(), std::move(key));
}

TEST_P(ResumeOnOneEngine, TheStateOfAnEncryptedMachineIsEncrypted) {
    MakeKeyRing();
    for (const char* compressed : {"TRUE", "FALSE"}) {
        Configure(std::string("mainMem.backing = named\nmainMem.save.compressEncryptedVmem = ") +
                  compressed + "\n");
        EXPECT_EQ(Play({{{'H', Suspend}}}), "ABCDEFGH");
        // Named backing gives the memory a file of its own, so both files have to be checked.
        for (const char* extension : {".vmss", ".vmem"}) {
            EXPECT_EQ(EncFile_IsEncryptedFile(PathOf(extension)), EncFileResult::Success);
        }
        EXPECT_EQ(Play({}), "IJKLMNOPQRSTUVWXYZ");
        EXPECT_THAT(StateFiles(), IsEmpty());
    }
    keyRing.reset();
}

TEST_P(ResumeOnOneEngine, FirmwareVariablesAndTPMGoOn) {
    MakeKeyRing();  // a TPM is for encrypted machines
    // Goes two levels up from the binary: for /a/bin/qev this is /a.
    wholeMachineLibDir = std::filesystem::path(QEV_BINARY).parent_path().parent_path();
    Configure(
        "firmware = efi\nefi32.filename = efi.rom\nuefi.secureBoot.enabled = TRUE\n"
        "windows.vbs.mor = TRUE\nvtpm.present = TRUE\nsmc.present = TRUE\n");
    const std::string image = Contents(directory_.Path("test.rom"));
    // An x86 processor starts 16 bytes below the end of the firmware, so the padding to 2 MiB goes
    // in front. For an image of 65536 bytes, that is 2031616 bytes of 0xFF.
    std::ofstream(directory_.Path("efi.rom"), std::ios::binary)
        << std::string((2 << 20) - image.size(), '\xFF') << image;
    EXPECT_EQ(Play({{{'H', Suspend}}}), "ABCDEFGH");
    EXPECT_EQ(Play({{{'P', SuspendAndResume}}}), "IJKLMNOPQRSTUVWXYZ");
    // Lines with this prefix would be complaints, so the test wants none.
    EXPECT_THAT(LinesWith("VTPM: "), IsEmpty());
    keyRing.reset();
}

// Works on the current directory, as it is called from within the machine's process. A path isn't
// needed, and each .vmem file found there gets the given size.
void CutMemoryFile(uintmax_t bytes) {
    for (const auto& entry : std::filesystem::directory_iterator(".")) {
        if (entry.path().extension() == ".vmem") {
            std::filesystem::resize_file(entry, bytes);
        }
    }
}

// Whatever stood in for a page that can't be read might reach the guest's disks.
TEST_P(Resume, TheGuestNeverRunsOnMemoryThatWasNotRead) {
    // Runs in the restore of the group that comes after the memory. By then the memory file is in
    // use, and what lies past its first 8 MiB can no longer be read.
    const auto loseMemoryFile = [] {
        CutMemoryFile(8 << 20);
        return 1;
    };
    Configure("mainMem.backing = swap\n");
    Play({{{'H', Suspend}}});
    // Either the guest comes to such a page first, or the background does.
    script = {.checkpoint = loseMemoryFile};
    std::filesystem::remove(path_);
    // Runs the process without Play, which would insist on one exit status. What counts here is
    // the log: no letter, and a message about the failed read.
    TestProcess_Run(directory_.Path("stderr"), [&] {
        StartFile();
        WholeMachine_Run(ConfigPath());
    });
    if (!CanTrapFaults()) {
        GTEST_SKIP() << "this process may not trap faults";
    }
    EXPECT_THAT(LinesWith("Letter "), IsEmpty());
    EXPECT_THAT(LinesWith("MainMem: Failed to read memory "), testing::Not(IsEmpty()));
}

// Devices complete their I/O when the virtual CPUs have stopped.
TEST_P(Resume, KeepsInterruptsThatArriveDuringTheStun) {
    const auto raise = [] {
        if (Checkpoint_GetMode() == CHECKPOINT_MODE_STUNNING) {
            Intr_SendNMI(0);
            static uint32_t level = 0;
            Intr_SetLevel(5, &level, true);
            IntrSource source;
            IntrSource_Init(&source, kIntrNoLine, 0);
            IntrSource_SetMSI(&source, 0xFEE00000, 0x40, false);
            IntrSource_Set(&source, 1);
        }
        return 1;
    };
    Configure("");
    EXPECT_EQ(Play({.actions = {{'X', Suspend}}, .sync = raise}).back(), 'X');
    // The saved state must hold the three interrupts: the guest tells a small letter for each,
    // besides the Y and Z that remain. Their order isn't fixed, so it isn't checked.
    EXPECT_THAT(Play({}), UnorderedElementsAre('n', 'l', 'm', 'Y', 'Z'));
}

// As the keyboard does when a key was down that nobody holds any more.
TEST_P(Resume, KeepsInterruptsOfDevicesThatAreBeingRestored) {
    // Needs no check of the mode, since the process that uses it restores a state and saves none.
    const auto raise = [] {
        static uint32_t level = 0;
        Intr_SetLevel(5, &level, true);
        return 1;
    };
    Configure("");
    EXPECT_EQ(Play({{{'X', Suspend}}}).back(), 'X');
    EXPECT_THAT(Play({.checkpoint = raise}), UnorderedElementsAre('l', 'Y', 'Z'));
}

// Each row makes a suspend fail in another way. The guest must then tell the whole alphabet in one
// process, the caller must get the one error expected, and no file may remain.
TEST_P(ResumeOnOneEngine, NoFailureOfASuspendEndsTheGuest) {
    const auto cancel = [] {
        Checkpoint_SuspendEx(
            0, [](void*, uint64_t done, uint64_t) { return done == 0; }, nullptr, Done, nullptr);
    };
    // The limit is set at H and not earlier, so that it meets the writing of the state and not the
    // start of the machine.
    const auto withSmallFiles = [] {
        LimitFileSize();
        Suspend();
    };
    // Fails while stunning and succeeds in the other modes; otherwise the guest couldn't go on
    // after the failed suspend.
    const auto failToDrain = [] {
        return Checkpoint_GetMode() == CHECKPOINT_MODE_STUNNING ? 0 : 1;
    };
    const struct {
        const char* settings;
        Script script;
        SuspendError error;
    } cases[] = {
        {"suspend.disabled = TRUE\n", {{{'H', Suspend}}}, SUSPEND_E_DISABLED},
        {"", {.actions = {{'H', Suspend}}, .sync = failToDrain}, SUSPEND_E_CHECKPOINT},
        {"mainMem.backing = named\n",
         {.actions = {{'H', Suspend}}, .checkpoint = [] { return 0; }},
         SUSPEND_E_CHECKPOINT},
        {"mainMem.backing = named\nconfig.readOnly = TRUE\n", {{{'H', Suspend}}}, SUSPEND_E_NOPERM},
        {"mainMem.backing = swap\n", {{{'H', cancel}}}, SUSPEND_E_CANCELLED},
        {"mainMem.backing = swap\n", {{{'H', withSmallFiles}}}, SUSPEND_E_CHECKPOINT},
    };
    for (const auto& row : cases) {
        // The index of the row, got from its address. This needs the loop variable to be a
        // reference: a copy would lie outside the array.
        SCOPED_TRACE(&row - cases);
        Configure(row.settings);
        EXPECT_EQ(Play(row.script), kAlphabet);
        EXPECT_THAT(LinesWith("Result: "), ElementsAre(std::to_string(row.error)));
        EXPECT_FALSE(IsSuspended());
        EXPECT_THAT(StateFiles(), IsEmpty());
    }
}

TEST_P(ResumeOnOneEngine, AStateThatCannotBeRestoredStaysWhereItIs) {
    // Overwrites in place, with.size() bytes from where old begins, so the file keeps its length.
    // "fileversion" has 11 bytes and its replacement 12, which changes the one byte after the
    // name. Replacements with zeros give their length, as a plain literal would end at the first
    // zero. If old isn't found, replace throws.
    const auto replace = [](const std::string& old, const std::string& with) {
        return [=](std::string* text) { text->replace(text->find(old), with.size(), with); };
    };
    const auto cut = [](std::string* text) { text->resize(text->size() / 2); };
    const struct {
        const char* file;
        std::function<void(std::string*)> damage;
        const char* message;
        Script script = {};
    } cases[] = {
        {".vmss", cut, "msg.checkpoint.restore.openfail"},
        {".vmss", replace("\xD2\xBE\xD2\xBE", "\xD3\xBE\xD3\xBE"),
         "msg.checkpoint.restore.openfail"},
        {".vmss", replace("fileversion", "fileversion\x0E"), "msg.checkpoint.resume.newVersion"},
        {".vmss", replace("memSize", "memSize\x14"), "msg.checkpoint.memsize.mismatch"},
        {".vmss", replace("regionsCount", "regionsCount\x04"),
         "msg.checkpoint.restoregroup.failed"},
        {".vmss",
         replace("\x04\x0C"
                 "cpu:numVCPUs",
                 "\x3D"),
         "msg.checkpoint.restore.cpufail"},
        // Long mode without paging. The value follows the number of the virtual CPU.
        {".vmss",
         replace("\x48\x04"
                 "EFER",
                 std::string("\x48\x04"
                             "EFER\0\0\0\0\0\x05",
                             12)),
         "can't have the checkpoint's EFER"},
        // Found by a module that is powered on after the restore pass.
        {".vmss",
         replace("msrArchCapabilities", std::string("msrArchCapabilities\0\0\0\0\xFF", 24)),
         "msg.featurecompat.requirement"},
        {".vmss", replace("inSMM", std::string("inSMM\0\0\0\0\x01", 10)), "checkpoint's SMM"},
        {".vmem", cut, "msg.checkpoint.restoregroup.failed"},
        // While the memory is being restored in the background.
        {".vmss",
         [](std::string*) {},
         "msg.checkpoint.resume.softError",
         {.checkpoint = [] { return int32_t{CHECKPOINT_IO_ERROR}; }}},
    };
    // Each damaged file must be refused with its own message and left as it is. One state serves
    // all rows, as each puts the good contents back, and the last Play shows that the attempts
    // have done it no harm.
    for (const char* settings : {"mainMem.backing = swap\n", "mainMem.backing = named\n"}) {
        Configure(settings);
        EXPECT_EQ(Play({{{'H', Suspend}}}), "ABCDEFGH");
        for (const auto& row : cases) {
            SCOPED_TRACE(settings + std::to_string(&row - cases));
            const std::string path = PathOf(row.file);
            const std::string good = Contents(path);
            std::string damaged = good;
            row.damage(&damaged);
            // The stream is a temporary, so the file is written and closed at the end of this
            // statement, before the process starts.
            std::ofstream(path) << damaged;
            EXPECT_EQ(Play(row.script, 1), "");
            EXPECT_THAT(Lines(), Contains(HasSubstr(row.message)));
            EXPECT_TRUE(IsSuspended());
            // Compared within EXPECT_TRUE, so that a failure doesn't print two whole files.
            EXPECT_TRUE(Contents(path) == damaged);
            std::ofstream(path) << good;
        }
        EXPECT_EQ(Play({}), "IJKLMNOPQRSTUVWXYZ");
    }
}

TEST_P(ResumeOnOneEngine, TheUserCanDiscardAState) {
    Configure("answer.msg.checkpoint.resume.error = Discard\n");
    Play({{{'H', Suspend}}});
    // Too short to be restored. The answer in the configuration stands for the user's choice; this
    // process still ends with status 1, and the next one starts the guest from A.
    std::filesystem::resize_file(PathOf(".vmss"), 100);
    EXPECT_EQ(Play({}, 1), "");
    EXPECT_THAT(StateFiles(), IsEmpty());
    EXPECT_EQ(Play({}), kAlphabet);
}

// Files as large as the guest's memory would fill the disk.
TEST_P(ResumeOnOneEngine, NoMemoryFileIsLeftForGood) {
    // SIGKILL gives the process no chance to clean up, so it leaves its memory file behind for the
    // next one to find.
    const std::map<char, void (*)()> dies = {{'P', [] { kill(getpid(), SIGKILL); }}};
    for (const char* nextBacking : {"named", "swap"}) {
        SCOPED_TRACE(nextBacking);
        Configure("mainMem.backing = named\n");
        Play({{{'H', Suspend}}});
        EXPECT_EQ(Play({dies}, -SIGKILL), "IJKLMNOP");
        EXPECT_NE(PathOf(".vmem"), "");
        std::string settings = Contents(ConfigPath());
        // Changes the backing without Configure, which would remove the very files in question.
        // The number 5 is the length of "named"; in the first round the setting stays the same.
        settings.replace(settings.find("named"), 5, nextBacking);
        std::ofstream(ConfigPath()) << settings;
        // The guest starts from A: its state was used up when it resumed, and the file that is
        // left is no state to go on from.
        EXPECT_EQ(Play({}), kAlphabet);
        EXPECT_THAT(StateFiles(), IsEmpty());
    }
    // The memory has been taken over already.
    Configure("mainMem.backing = named\nanswer.msg.checkpoint.resume.error = Discard\n");
    Play({{{'H', Suspend}}});
    EXPECT_EQ(Play({.checkpoint = [] { return 0; }}, 1), "");
    EXPECT_FALSE(IsSuspended());
    EXPECT_THAT(StateFiles(), IsEmpty());
}

TEST_P(ResumeOnOneEngine, AMemoryFileThatIsCutIsNamed) {
    // Cuts the file to nothing while the running guest has its memory in it, then lets the guest
    // go. No letter after H is expected, and the process ends with status 255.
    const auto cut = [] {
        CutMemoryFile(0);
        guestWaits = false;
    };
    Configure("mainMem.backing = named\n");
    EXPECT_EQ(Play({{{'H', cut}}}, 255), "ABCDEFGH");
    EXPECT_THAT(Lines(), Contains(HasSubstr("has been cut by another program")));
}

// The file that holds the guest's memory becomes the image.
TEST_P(ResumeOnOneEngine, AResumedMachineCanBeSuspendedOnAFullDisk) {
    const auto suspend = [] {
        // Leaves 12 MiB just before the second suspend. The first was made with plenty of space,
        // so the memory file is there already.
        freeSpace = 12 << 20;
        Suspend();
    };
    Configure("mainMem.backing = named\nmainMem.freeSpaceCheck = FALSE\n");
    EXPECT_EQ(Play({{{'H', Suspend}}}), "ABCDEFGH");
    EXPECT_EQ(Play({{{'P', suspend}}}), "IJKLMNOP");
    EXPECT_EQ(Play({}), "QRSTUVWXYZ");
}

TEST_P(ResumeOnOneEngine, TheGuestNeverMeetsADeviceThatIsNotReady) {
    Configure("");
    // Lets the stun succeed and fails in the later modes, so the failure comes when the devices
    // are to go on.
    const auto failAtTheEnd = [] {
        return Checkpoint_GetMode() == CHECKPOINT_MODE_STUNNING ? 1 : 0;
    };
    // The guest's wait ends during the stun. If the guest were to run again, nothing would hold it
    // at C and a D would appear.
    const auto stun = [] {
        Checkpoint_StunForDiskOp([](void*) { guestWaits = false; }, [](void*, bool) {}, nullptr);
    };
    EXPECT_EQ(Play({.actions = {{'C', stun}}, .sync = failAtTheEnd}), "ABC");
    EXPECT_THAT(Lines(), Contains(HasSubstr("msg.checkpoint.continuesync.error")));
}

// The guest hasn't run, so that nothing of its state is lost.
TEST_P(ResumeOnOneEngine, AStateWaitsUntilAllDevicesAreReady) {
    // Fails in the last stage before the guest runs, after the memory and the devices have been
    // restored.
    const auto failToBegin = [] {
        return Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORE_SYNC ? 0 : 1;
    };
    for (const char* settings : {"mainMem.backing = swap\n", "mainMem.backing = named\n",
                                 "mainMem.partialLazyRestore = FALSE\n"}) {
        SCOPED_TRACE(settings);
        Configure(settings);
        Play({{{'H', Suspend}}});
        const std::vector<std::string> files = StateFiles();
        // The second attempt shows that the first has left the state whole. Both end with status
        // 0, Play's default, unlike the refusals of a damaged state.
        for (int attempt = 0; attempt < 2; attempt++) {
            EXPECT_EQ(Play({.sync = failToBegin}), "");
            EXPECT_THAT(Lines(), Contains(HasSubstr("msg.checkpoint.restoresync.fail")));
            EXPECT_TRUE(IsSuspended());
            EXPECT_EQ(StateFiles(), files);
        }
        EXPECT_EQ(Play({}), "IJKLMNOPQRSTUVWXYZ");
        EXPECT_THAT(StateFiles(), IsEmpty());
    }
}

// The main loop serves another class of callbacks while the guest is paused.
TEST_P(ResumeOnOneEngine, APausedMachineIsSuspendedOrResetAtOnce) {
    // The virtual CPUs are stopped first, so that the request meets a machine that is paused
    // already.
    const auto suspend = [] {
        QEV_StopVCPUs(true, "test");
        QEVRequestSuspend(Done, nullptr);
    };
    const auto reset = [] {
        QEV_StopVCPUs(true, "test");
        Devices_ResetAll([](bool ok) {
            Log("Reset: %d\n", ok);
            QEVRequestPowerOff();
        });
    };
    Configure("");
    EXPECT_EQ(Play({{{'H', suspend}}}), "ABCDEFGH");
    EXPECT_EQ(Play({{{'P', reset}}}), "IJKLMNOP");
    EXPECT_THAT(LinesWith("Reset: "), ElementsAre("1"));
}

// Hot plug suspends and resumes.
TEST_P(ResumeOnOneEngine, AMachineThatIsPoweredOffDuringItsHotPlugStaysOff) {
    for (const char* settings : {"mainMem.backing = swap\n", "mainMem.backing = named\n"}) {
        SCOPED_TRACE(settings);
        Configure(settings);
        // The group's callback asks for the power-off in the midst of the operation. Its own
        // success depends on whether the request was accepted.
        EXPECT_EQ(Play({.actions = {{'H', SuspendAndResume}},
                        .checkpoint = [] { return QEVRequestPowerOff() ? 1 : 0; }}),
                  "ABCDEFGH");
        EXPECT_FALSE(IsSuspended());
        EXPECT_THAT(StateFiles(), IsEmpty());
    }
}

TEST_P(Resume, StunsWaitForTheirTurnOrAreRefused) {
    const auto stunFourTimes = [] {
        // Gets the outcome of each stun, with the stun's name as its data. A stun that succeeded
        // must be undone here, or the ones behind it would never get their turn.
        const CheckpointDoneFn stunned = [](void* name, int result) {
            Log("Stun: %s %d\n", static_cast<const char*>(name), result);
            if (result == CHECKPOINT_DONE) {
                Checkpoint_Unstun(Done, nullptr);
            }
        };
        const auto stun = [&](CheckpointOperation operation, uint32_t flags, const char* name) {
            CheckpointStun(operation, flags, stunned, const_cast<char*>(name));
        };
        // Returning false refuses the operation, which is why the snapshot below ends with 0.
        Checkpoint_AddStunNotifier([](CheckpointOperation operation) {
            return operation != CHECKPOINT_OPERATION_SNAPSHOT;
        });
        // The expected log gives the order: the refused ones report first. "impatient" fails since
        // "first" is pending, while "patient", with its flag to retry, waits and succeeds after
        // it.
        stun(CHECKPOINT_OPERATION_SNAPSHOT, 0, "unwanted");
        stun(CHECKPOINT_OPERATION_QUIESCE, 0, "first");
        stun(CHECKPOINT_OPERATION_QUIESCE, 0, "impatient");
        stun(CHECKPOINT_OPERATION_QUIESCE, CHECKPOINT_STUN_RETRY, "patient");
    };
    Configure("", 2);
    EXPECT_EQ(Play({{{'H', stunFourTimes}}}), kAlphabet);
    EXPECT_THAT(LinesWith("Stun: "),
                ElementsAre("unwanted 0", "impatient 0", "first 1", "patient 1"));
}

// Stuns, saves with the lazy flag, and unstuns at once, so that the guest runs while its memory is
// still being written. The end of that writing is logged by itself, as "Lazily".
void TakeLazySnapshot() {
    const auto save = [](void*, int) {
        uint64_t error;
        const auto done = [](void*, int result) { Log("Lazily: %d\n", result); };
        Log("Saved: %d\n",
            Checkpoint_Save({.path = "test.vmsn", .flags = CHECKPOINT_SAVE_LAZY, .done = done},
                            &error));
        Checkpoint_Unstun(Done, nullptr);
    };
    CheckpointStun(CHECKPOINT_OPERATION_SNAPSHOT, 0, save, nullptr);
}

// The guest changes all of its words while the snapshot's memory is still being written.
TEST_P(Resume, ASnapshotHoldsTheMemoryAsItWas) {
    for (const char* settings : {"", "mainMem.bufferedSave = FALSE\nmainMem.numWorkers = 3\n",
                                 "mainMem.bufferedSave.maxMB = 1\n"}) {
        SCOPED_TRACE(settings);
        Configure(std::string("mainMem.backing = swap\nmainMem.ioWait = 10000\nmainMem.hotSet = "
                              "FALSE\nmainMem.prefetchMB = 0\n") +
                  settings);
        EXPECT_EQ(Play({{{'H', TakeLazySnapshot}}}), kAlphabet);
        // Where faults can't be trapped the memory isn't saved lazily, so the results differ; the
        // guest's letters must be the same either way.
        if (CanTrapFaults()) {
            EXPECT_THAT(LinesWith("Saved: "), ElementsAre("2"));
            EXPECT_THAT(LinesWith("Lazily: "), ElementsAre("1"));
        }
        // Makes the next process start from the snapshot, which was taken at H, so it begins with
        // I. As the state is read-only, both of its files must still be there afterwards.
        std::ofstream(ConfigPath(), std::ios::app)
            << "checkpoint.vmState = test.vmsn\ncheckpoint.vmState.readOnly = TRUE\n";
        EXPECT_EQ(Play({}), "IJKLMNOPQRSTUVWXYZ");
        EXPECT_THAT(StateFiles(), UnorderedElementsAre("test.vmsn", "test.vmem"));
    }
}

void Prepare() {
    // The work is all in the condition: it is repeated until nothing is left to protect ahead of
    // the snapshot.
    while (MainMem_ProtectAhead()) {
    }
    guestWaits = false;
}

// The guest changes all of its words between the preparation and the stun, and again afterwards.
TEST_P(Resume, APreparedSnapshotHoldsTheMemoryOfTheStun) {
    const auto stun = [] {
        Checkpoint_StunForDiskOp([](void*) { guestWaits = false; }, [](void*, bool) {}, nullptr);
    };
    // The three orders: preparing a letter before the snapshot, preparing in the same action, and
    // preparing with another stun in between. The last also prepares at Y, after the snapshot.
    const std::map<char, void (*)()> cases[] = {
        {{'G', Prepare}, {'H', TakeLazySnapshot}},
        {{'H',
          [] {
              Prepare();
              // Prepare has cleared the flag at its end. It is set again for the snapshot, whose
              // Done clears it.
              guestWaits = true;
              TakeLazySnapshot();
          }}},
        {{'D', Prepare}, {'F', stun}, {'H', TakeLazySnapshot}, {'Y', Prepare}},
    };
    for (const auto& actions : cases) {
        SCOPED_TRACE(&actions - cases);
        Configure(
            "mainMem.backing = swap\nmainMem.ioWait = 10000\nmainMem.hotSet = FALSE\n"
            "mainMem.prefetchMB = 0\n");
        EXPECT_EQ(Play({actions}), kAlphabet);
        std::ofstream(ConfigPath(), std::ios::app)
            << "checkpoint.vmState = test.vmsn\ncheckpoint.vmState.readOnly = TRUE\n";
        EXPECT_EQ(Play({}), "IJKLMNOPQRSTUVWXYZ");
    }
}

// With its pauses, it would take minutes to save the memory. A stun would complete that at once.
TEST_P(ResumeOnOneEngine, WhoeverAwaitsTheEndOfASaveGetsItWhileTheGuestRuns) {
    // Asks for an operation that has to wait for the save. When its turn comes, it logs whether a
    // save is still going on, and lets the guest go.
    const auto awaitEnd = [] {
        Operations_Request({.operation = Operation::Delete, .begin = [](OperationTicket) {
                                Log("Awaited: %d\n", Checkpoint_IsLazySaving());
                                guestWaits = false;
                            }});
    };
    Configure("mainMem.ioWait = 100000\n");
    // The first request comes while the save is under way, the second when it is over. Both must
    // log 0.
    EXPECT_EQ(Play({{{'H', TakeLazySnapshot}, {'I', awaitEnd}, {'J', awaitEnd}}}), kAlphabet);
    EXPECT_THAT(LinesWith("Awaited: "), ElementsAre("0", "0"));
    EXPECT_THAT(LinesWith("Completing pending"), IsEmpty());
}

// Memory that the guest hasn't used since it was resumed isn't urgent the next time. With pauses of
// the greatest length, that would take hours.
TEST_P(ResumeOnOneEngine, MemoryIsSoonRestoredWhereReadingIsQuick) {
    const auto awaitEnd = [] {
        Poll_CallbackRTime([](void*) { guestWaits = Checkpoint_IsLazyRestoring(); }, nullptr, 1000,
                           true, nullptr);
    };
    Configure("mainMem.ioWait = 1000000\nmainMem.hotSet = FALSE\nmainMem.prefetchMB = 0\n");
    Play({{{'H', Suspend}}});
    EXPECT_EQ(Play({{{'I', awaitEnd}}}), "IJKLMNOPQRSTUVWXYZ");
}

// What it has written would keep a full disk full.
TEST_P(ResumeOnOneEngine, ASnapshotThatFailsInTheBackgroundLeavesNoMemoryFile) {
    // Runs at I, when the snapshot of H has been started and its memory is still being written, so
    // the limit strikes in the background.
    const auto fillDisk = [] {
        LimitFileSize();
        guestWaits = false;
    };
    Configure("mainMem.ioWait = 10000\n");
    EXPECT_EQ(Play({{{'H', TakeLazySnapshot}, {'I', fillDisk}}}), kAlphabet);
    if (CanTrapFaults()) {
        EXPECT_THAT(LinesWith("Lazily: "), ElementsAre("0"));
        // The memory file is gone, while the small file of the snapshot stays.
        EXPECT_THAT(StateFiles(), ElementsAre("test.vmsn"));
    }
}

TEST_P(Resume, StressTestsRunToTheirLimits) {
    // The main loop is kept busy: the suspend test acts in few of its passes.
    static int turnsLeft;
    // Static, so that spinAfterResume can use it without a capture and remain a plain function.
    // The guest is held for up to 20,000 passes: the last one brings turnsLeft to 0 and clears the
    // flag.
    static constexpr auto spin = [] {
        turnsLeft = 20'000;
        Poll_CallbackRTime([](void*) { guestWaits = guestWaits && --turnsLeft > 0; }, nullptr, 0,
                           true, nullptr);
    };
    Configure("checkpoint.runSuspendTest = TRUE\ncheckpoint.suspendTestIterations = 2\n");
    // Holds the guest after each resume, so that it doesn't reach Z and power off before the
    // test's iterations are through.
    const auto spinAfterResume = [] {
        if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORE_SYNC) {
            guestWaits = true;
            spin();
        }
        return 1;
    };
    EXPECT_EQ(Play({.actions = {{'H', Suspend}}, .sync = spinAfterResume}), kAlphabet);
    EXPECT_THAT(LinesWith("Resuming virtual machine"), testing::SizeIs(2));

    Configure(
        "checkpoint.stunTortureTest = TRUE\ncheckpoint.stunTortureTestStartDelay = 0\n"
        "checkpoint.stunTortureTestPeriod = 0\ncheckpoint.stunTortureTestIterations = 30\n",
        2);
    static int stuns = 0;
    // Counts a stun when the devices go on after it, and lets the guest go after the 30th.
    const auto goOnAfterTheLast = [] {
        if (Checkpoint_GetMode() == CHECKPOINT_MODE_CONTINUE_SYNC && ++stuns == 30) {
            guestWaits = false;
        }
        return 1;
    };
    // At Y the guest waits for the stuns that are still to come. If all 30 are over by then, it
    // mustn't wait, since nothing would clear the flag any more.
    EXPECT_EQ(Play({.actions = {{'Y', [] { guestWaits = stuns < 30; }}}, .sync = goOnAfterTheLast}),
              kAlphabet);
    EXPECT_THAT(LinesWith("max iterations "), ElementsAre("(31) hit"));
}

INSTANTIATE_TEST_SUITE_P(, Resume, testing::Bool(), WholeMachineTest::NameOf);
// False alone: these tests run once, without KVM.
INSTANTIATE_TEST_SUITE_P(, ResumeOnOneEngine, testing::Values(false), WholeMachineTest::NameOf);

}  // namespace
