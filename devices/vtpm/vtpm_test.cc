// The virtual TPM, as its guest's driver uses it. The TPM is the real emulator, and tpm2-tools talk
// to it through the registers.
#include "devices/vtpm/vtpm.h"

#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <numeric>

#include "devices/chipset/testing/platformGuest.h"
#include "devices/firmware/flashRam.h"
#include "devices/vtpm/tpm2Emu.h"
#include "lib/adapterTable/adapterTable.h"
#include "lib/crypto/cryptoHash.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/ssl/ssl.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/nvram/nvman.h"
#include "qev/main/testing/ownTree.h"
#include "zorad/modules/VTPM.h"

using namespace std::string_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

bool encrypted;
const std::vector<uint8_t> kImage(100'000, 'i');  // of the firmware; two slices

}  // namespace

bool ConfigDB_IsEncrypted() { return encrypted; }
int FlashRam_HashImage(FlashRamHashFn hash, void* data) { return hash(kImage, data); }

namespace {

constexpr uint64_t kTIS = 0xFED40000;
constexpr uint64_t kAccess = kTIS;
constexpr uint64_t kIntEnable = kTIS + 0x08;
constexpr uint64_t kIntVector = kTIS + 0x0C;
constexpr uint64_t kIntStatus = kTIS + 0x10;
constexpr uint64_t kStatus = kTIS + 0x18;
constexpr uint64_t kFifo = kTIS + 0x24;
constexpr uint64_t kWideFifo = kTIS + 0x80;
constexpr uint64_t Locality(int number) { return static_cast<uint64_t>(number) << 12; }

const std::string kStartup = "\x80\x01\0\0\0\x0C\0\0\1\x44\0\0"s;
const std::string kSuccess = "\x80\x01\0\0\0\x0A\0\0\0\0"s;
const std::string kFailure = "\x80\x01\0\0\0\x0A\0\0\1\1"s;

class TPM : public platformGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        encrypted = true;
        Set("");
    }
    void Set(const std::string& settings) {
        const std::filesystem::path program = QEV_BINARY;
        ConfigDB_SetFromString(ConfigLayer::NonPersistent,
                               "libdir=" + program.parent_path().parent_path().string(),
                               ConfigReplace::Yes);
        Configure("virtualHW.version = 16\nfirmware = efi\nvtpm.present = TRUE\n" + settings +
                  "\n");
    }
    static const AdapterFunctions& Functions() {
        return *AdapterTable_FindClass("vtpm")->functions;
    }
    static bool PowerOnTPM() {
        Device* device = nullptr;
        return Functions().create("vtpm", 0, &device) && device != nullptr;
    }
    void Start() {
        ASSERT_TRUE(PowerOnTPM()) << Msg_TakeText() << TakeLog();
        TakeOverMap();
        Device_Lookup("vTPM")->ops->postPowerOn(nullptr);
    }
    static void Stop() { Device_Remove(Device_Lookup("vTPM")); }

    uint32_t Status() { return static_cast<uint32_t>(Read(kStatus, 4)); }

    // What a driver does, in locality 0.
    std::string Run(const std::string& command) {
        Write(kAccess, 1, 0x02);
        Write(kStatus, 1, 0x40);
        for (size_t i = 0; i < command.size(); i++) {
            EXPECT_EQ(Status() & 0x80, 0x80u);
            Write(i % 2 == 0 ? kFifo : kWideFifo, 1, static_cast<uint8_t>(command[i]));
        }
        EXPECT_EQ(Status(), 0x04000080u);
        Write(kStatus, 1, 0x20);
        std::string response;
        while ((Status() & 0x10) != 0) {
            response += static_cast<char>(Read(kFifo, 1));
        }
        return response;
    }

    // Runs a program of tpm2-tools, whose commands come to a socket. Returns its output.
    std::string Tool(const std::string& command) {
        const TestDirectory directory;
        const std::string path = directory.Path("tpm");
        sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        const Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        EXPECT_EQ(bind(listener.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(listener.Get(), 1), 0);
        FILE* const tool =
            popen(("TSS2_LOG=all+NONE TPM2TOOLS_TCTI='cmd:socat - UNIX-CONNECT:" + path + "' " +
                   command + " 2>&1")
                      .c_str(),
                  "re");
        std::string output;
        Descriptor client;
        for (char buffer[4096];;) {
            pollfd fds[] = {{fileno(tool), POLLIN, 0},
                            {client ? client.Get() : listener.Get(), POLLIN, 0}};
            if (poll(fds, 2, 30'000) <= 0) {
                ADD_FAILURE() << command << " hangs";
                break;
            }
            if (fds[1].revents != 0 && !client) {
                client.Reset(accept(listener.Get(), nullptr, nullptr));
            } else if (fds[1].revents != 0) {
                const ssize_t size = recv(client.Get(), buffer, sizeof buffer, 0);
                if (size <= 0) {
                    client.Reset();
                    continue;
                }
                const std::string response = Run(std::string(buffer, size));
                EXPECT_EQ(send(client.Get(), response.data(), response.size(), MSG_NOSIGNAL),
                          static_cast<ssize_t>(response.size()));
            }
            if (fds[0].revents != 0) {
                const ssize_t size = read(fileno(tool), buffer, sizeof buffer);
                if (size <= 0) {
                    break;
                }
                output.append(buffer, size);
            }
        }
        pclose(tool);
        return output;
    }
};

TEST_F(TPM, NeedsAnEncryptedMachineWithEFI) {
    encrypted = false;
    EXPECT_FALSE(PowerOnTPM());
    EXPECT_THAT(Msg_TakeText(), HasSubstr("must be encrypted"));
    encrypted = true;
    Configure("virtualHW.version = 16\nvtpm.present = TRUE\n");
    EXPECT_FALSE(PowerOnTPM());
    EXPECT_THAT(Msg_TakeText(), HasSubstr("must use EFI firmware"));
}

TEST_F(TPM, LocalitiesTakeTurns) {
    Start();
    const auto access = [&](int locality) { return Read(kAccess + Locality(locality), 1); };
    EXPECT_EQ(access(0), 0x81u);
    EXPECT_EQ(Read(kStatus, 4), 0xFFFFFFFFu);
    Write(kAccess, 1, 0x02);
    EXPECT_EQ(access(0), 0xA1u);
    Write(kAccess + Locality(1), 1, 0x02);  // isn't allowed
    EXPECT_EQ(access(0), 0xA1u);
    EXPECT_EQ(Read(kStatus + Locality(1), 4), 0xFFFFFFFFu);

    VTPM_SetLocalityAccess(true, 2);
    Write(kAccess + Locality(2), 1, 0x02);
    EXPECT_EQ(access(0), 0xA5u);
    EXPECT_EQ(access(2), 0x83u);
    Write(kAccess, 1, 0x20);
    EXPECT_EQ(access(0), 0x81u);
    EXPECT_EQ(access(2), 0xA1u);
    VTPM_SetLocalityAccess(true, 4);
    Write(kAccess + Locality(4), 1, 0x08);
    EXPECT_EQ(access(2), 0x91u);
    EXPECT_EQ(Read(kStatus + Locality(4), 4), 0xFFFFFFFFu);
    Write(kAccess + Locality(2), 1, 0x10);
    EXPECT_EQ(access(2), 0x81u);
    Write(kAccess + Locality(4), 1, 0x20);
    EXPECT_EQ(access(4), 0x81u);

    EXPECT_EQ(Read(kTIS + 0xF00, 4), 0x0830C9B1u);
    EXPECT_EQ(Read(kTIS + 0xF04, 4), 0xFFFFFF01u);
    EXPECT_EQ(Read(kTIS + 0x30, 4), 0x00082100u);
}

TEST_F(TPM, RunsCommandsAndAnswersBadOnes) {
    Start();
    EXPECT_EQ(Run(kStartup), kSuccess);
    EXPECT_EQ(Status(), 0x04000080u);
    Write(kStatus, 1, 0x02);  // once more
    EXPECT_EQ(Status(), 0x04000A90u);
    EXPECT_EQ(Read(kWideFifo, 4), 0x00000180u);
    EXPECT_EQ(Read(kWideFifo, 8), 0xFFFF0000'00000A00u);

    // A header that announces less than itself is a whole command.
    EXPECT_EQ(Run("\x80\x01\0\0\0\5\0\0\1\x44"s).size(), 10u);

    // One that announces more than fits: the TPM never sees a part of it.
    std::string large(4096, '\0');
    large.replace(0, 10, "\x80\x01\0\0\x10\1\0\0\1\x44"s);
    EXPECT_EQ(Run(large), kFailure);
    large.replace(2, 4, "\xFF\xFF\xFF\xFF");
    EXPECT_EQ(Run(large), kFailure);

    Write(kStatus, 1, 0x40);
    Write(kFifo, 4, 0x80);
    Write(kStatus, 1, 0x20);  // too early
    EXPECT_EQ(Status() & 0x18, 0x08u);
}

// A closed terminal or Ctrl-C reaches all of its programs. The machine still needs its TPM then, to
// be suspended or shut down.
TEST_F(TPM, OutlivesTheTerminal) {
    ASSERT_TRUE(getpgrp() == getpid() || setpgid(0, 0) == 0);
    signal(SIGHUP, [](int) {});
    Start();
    kill(0, SIGHUP);
    EXPECT_EQ(Run(kStartup), kSuccess);
    signal(SIGHUP, SIG_DFL);
}

TEST_F(TPM, WorksWithoutChangingTheNVRAM) {
    Nvman_SetMode(NvramMode::NonPersistent);
    Start();
    EXPECT_EQ(Run(kStartup), kSuccess);
    uint32_t size;
    EXPECT_FALSE(Nvman_GetEntrySize("VTPM NVM", &size));
}

// The guest's commands hold passwords.
TEST_F(TPM, FailureIsLoggedWithoutItsCommand) {
    testing::internal::CaptureStderr();
    Start();
    failingCalls = {.countdown = 1, .error = ENOSPC, .only = "pwrite"};
    EXPECT_EQ(Run(kStartup), kFailure);
    failingCalls = {};
    EXPECT_THAT(TakeLog(), HasSubstr("Entering failure mode"));
    EXPECT_THAT(testing::internal::GetCapturedStderr(), Not(HasSubstr("80 01")));
}

TEST_F(TPM, Interrupts) {
    Start();
    Write(kAccess, 1, 0x02);
    Write(kIntVector, 1, 0xF5);
    EXPECT_EQ(Read(kIntVector, 4), 0xFFFFFF05u);
    Write(kIntEnable, 4, 0xFFFFFFFF);
    EXPECT_EQ(Read(kIntEnable, 4), 0x80000087u);
    EXPECT_EQ(LineCount(5), 0u);
    Write(kStatus, 1, 0x40);
    EXPECT_EQ(Read(kIntStatus, 4), 0x80u);
    EXPECT_EQ(LineCount(5), 1u);
    Write(kIntVector, 1, 6);
    EXPECT_EQ(LineCount(5), 0u);
    EXPECT_EQ(LineCount(6), 1u);
    Write(kIntStatus, 4, 0x80);
    EXPECT_EQ(LineCount(6), 0u);
}

TEST_F(TPM, FirmwareIsMeasuredAndStateKept) {
    if (system("which tpm2_pcrread socat >/dev/null 2>&1") != 0) {
        GTEST_SKIP() << "needs tpm2-tools and socat";
    }
    Start();
    ASSERT_EQ(Run(kStartup), kSuccess);
    // Locality 4 has measured: the register began as 4.
    SSL_Init(nullptr, nullptr, nullptr);
    const CryptoHash* sha256;
    ASSERT_EQ(CryptoHash_FromString("SHA-256", &sha256), CryptoError::Success);
    std::array<uint8_t, 64> extended = {};
    extended[31] = 4;
    std::array<uint8_t, 32> pcr;
    ASSERT_EQ(CryptoHash_Compute(sha256, kImage, std::span(extended).last(32)),
              CryptoError::Success);
    ASSERT_EQ(CryptoHash_Compute(sha256, extended, pcr), CryptoError::Success);
    std::string hex;
    for (const uint8_t byte : pcr) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02X", byte);
        hex += digits;
    }
    EXPECT_THAT(Tool("tpm2_pcrread sha256:0"), HasSubstr(hex));

    const TestDirectory files;
    const std::string context = files.Path("primary");
    std::ofstream(files.Path("data")) << "secret";
    EXPECT_THAT(Tool("tpm2_createprimary -C o -c " + context), HasSubstr("sha256"));
    EXPECT_EQ(Tool("tpm2_evictcontrol -C o -c " + context + " 0x81000001"),
              "persistent-handle: 0x81000001\naction: persisted\n");
    EXPECT_EQ(Tool("tpm2_nvdefine -C o -s 6 0x1500001"), "nv-index: 0x1500001\n");
    EXPECT_EQ(Tool("tpm2_nvwrite -C o -i " + files.Path("data") + " 0x1500001"), "");
    EXPECT_EQ(Tool("tpm2_pcrextend 16:sha256=" + std::string(64, '1')), "");
    const std::string register16 = Tool("tpm2_pcrread sha256:16");

    // A suspend keeps everything,
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("vTPM"), CHECKPOINT_DONE);
    EXPECT_EQ(Tool("tpm2_pcrreset 16"), "");
    EXPECT_NE(Tool("tpm2_pcrread sha256:16"), register16);
    ASSERT_EQ(checkpoint.Restore("vTPM"), CHECKPOINT_DONE);
    EXPECT_EQ(Tool("tpm2_pcrread sha256:16"), register16);

    // and a power cycle what belongs to the owner.
    Stop();
    Start();
    ASSERT_EQ(Run(kStartup), kSuccess);
    EXPECT_NE(Tool("tpm2_pcrread sha256:16"), register16);
    EXPECT_THAT(Tool("tpm2_pcrread sha256:0"), HasSubstr(hex));
    EXPECT_THAT(Tool("tpm2_nvread -C o 0x1500001"), EndsWith("secret"));
    EXPECT_EQ(Tool("tpm2_getcap handles-persistent"), "- 0x81000001\n");

    TestCheckpoint damaged = checkpoint;
    damaged.SetBlock("tpm2emu", "xxxxxxxx", 8);
    damaged.Set("tpm2emuLen", 8u);
    EXPECT_EQ(damaged.Restore("vTPM"), CHECKPOINT_FAILED);
    for (const auto& [item, value] : {std::pair{"fifoUsed", 4097u},
                                      {"fifoWanted", 4097u},
                                      {"fifoPos", 4096u},
                                      {"tpm2emuLen", 65537u}}) {
        damaged = checkpoint;
        damaged.Set(item, value);
        EXPECT_EQ(damaged.Restore("vTPM"), CHECKPOINT_FAILED) << item;
    }
}

TEST_F(TPM, FullMemoryEndsOnlyTheCommand) {
    if (system("which tpm2_nvdefine socat >/dev/null 2>&1") != 0) {
        GTEST_SKIP() << "needs tpm2-tools and socat";
    }
    Start();
    ASSERT_EQ(Run(kStartup), kSuccess);
    std::string output;
    const auto define = [&](int index) {
        output = Tool("tpm2_nvdefine -C o -s 2048 " + std::to_string(0x1500000 + index));
        return output.starts_with("nv-index");
    };
    int count = 0;
    while (count < 100 && define(count)) {
        count++;
    }
    EXPECT_GT(count, 10);
    EXPECT_THAT(output, HasSubstr("insufficient space"));
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("vTPM"), CHECKPOINT_DONE);
    // The NVRAM may still belong to the process that a machine moves from, which may have changed
    // it since: it is left alone until the machine runs.
    EXPECT_EQ(Tool("tpm2_nvundefine -C o 0x1500001"), "");
    EXPECT_TRUE(Nvman_DeleteEntry("VTPM NVM"));
    ASSERT_EQ(checkpoint.Restore("vTPM"), CHECKPOINT_DONE);
    uint32_t size;
    EXPECT_FALSE(Nvman_GetEntrySize("VTPM NVM", &size));
    EXPECT_EQ(Tool("tpm2_nvundefine -C o 0x1500000"), "");
    EXPECT_TRUE(Nvman_GetEntrySize("VTPM NVM", &size));
    EXPECT_TRUE(define(0)) << output;
}

TEST_F(TPM, LaunchedCodeIsMeasuredInItsOwnRegister) {
    Start();
    ASSERT_EQ(Run(kStartup), kSuccess);
    const std::string old = Tool("tpm2_pcrread sha256:17");
    VTPMMeasureRequest request = {.close = 0, .result = 1, .address = 0x1000, .length = 100'000};
    VTPM_MeasureGuestRange(&request);
    EXPECT_EQ(request.result, 0);
    EXPECT_NE(Tool("tpm2_pcrread sha256:17"), old);
    Write(kAccess, 1, 0x20);
    Write(kAccess + Locality(3), 1, 0x02);
    EXPECT_EQ(Read(kAccess + Locality(3), 1), 0xA1u);
    request.length = UINT64_MAX;
    VTPM_MeasureGuestRange(&request);
    EXPECT_EQ(request.result, -6);
    request.close = 1;
    VTPM_MeasureGuestRange(&request);
    EXPECT_EQ(request.result, 0);
    Write(kAccess + Locality(3), 1, 0x20);
    EXPECT_EQ(Read(kAccess + Locality(3), 1), 0xA1u);
}

TEST_F(TPM, PhysicalPresenceStateIsLocked) {
    Start();
    constexpr uint64_t kWindow = kExtCfg + 0x460;
    Write(kWindow, 8, 0x1122334455667788);
    EXPECT_EQ(Read(kWindow, 8), 0x11223344'FED40000u);
    Write(kWindow + 8, 4, 0xFFFC0201);
    EXPECT_EQ(Read(kWindow + 8, 8), 0xFC0201u);
    Write(kWindow + 10, 1, 1);
    Write(kWindow + 10, 1, 2);
    EXPECT_EQ(Read(kWindow + 10, 1), 1u);
    Device_Lookup("vTPM")->ops->reset(nullptr);
    EXPECT_EQ(Read(kWindow + 10, 1), 0xFEu);
}

TEST_F(TPM, ClientsSetTheCertificate) {
    ASSERT_TRUE(Functions().init());
    Device* const device = Device_Lookup("VTPMClass");
    const auto set = [&](const std::string& bytes) {
        return _zoradvtable_VTPM.SetEKCertificate.sync(device, {bytes.begin(), bytes.end()});
    };
    EXPECT_FALSE(set("0"));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("vTPM"));
    Start();
    for (const auto& [bytes, message] :
         {std::pair{"", "cannot be empty"}, {"x", "format is incorrect"}, {"0x", "not match"}}) {
        EXPECT_FALSE(set(bytes)) << message;
        EXPECT_THAT(Msg_TakeText(), HasSubstr(message));
    }

    // Some authority certifies the key that the TPM shows.
    if (system("which tpm2_createek openssl socat >/dev/null 2>&1") != 0) {
        GTEST_SKIP() << "needs tpm2-tools, openssl and socat";
    }
    ASSERT_EQ(Run(kStartup), kSuccess);
    EXPECT_THAT(Tool("tpm2_nvread 0x1c00002"), HasSubstr("Virtual TPM"));  // its own, until then
    EXPECT_THAT(SavedConfig(), HasSubstr("vtpm.ekCRT"));
    const TestDirectory files;
    Tool("tpm2_createek -G rsa -f pem -c " + files.Path("ek") + " -u " + files.Path("ek.pem"));
    ASSERT_EQ(system(("cd " + files.Path() +
                      " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=ca -keyout ca.key "
                      "-out ca.crt 2>/dev/null && openssl x509 -new -subj /CN=ek -force_pubkey "
                      "ek.pem -CA ca.crt -CAkey ca.key -outform der -out ek.der")
                         .c_str()),
              0);
    std::ifstream file(files.Path("ek.der"), std::ios::binary);
    const std::string certificate{std::istreambuf_iterator<char>(file), {}};
    EXPECT_TRUE(set(certificate)) << Msg_TakeText();
    VTPMFields fields;
    _zoradvtable_VTPM.fieldsGet(device, &fields);
    EXPECT_EQ(std::string(fields.ekCRT.begin(), fields.ekCRT.end()), certificate);

    // The guest finds it from the next start on.
    Stop();
    Start();
    ASSERT_EQ(Run(kStartup), kSuccess);
    EXPECT_THAT(Tool("tpm2_nvread 0x1c00002"), EndsWith(certificate));
}

// ---- The channel -------------------------------------------------------------------------------

std::string Message(uint16_t type, uint16_t sequence, int32_t length, const std::string& payload) {
    uint8_t header[8];
    StoreBigEndian(header, type);
    StoreBigEndian(header + 2, sequence);
    StoreBigEndian(header + 4, static_cast<uint32_t>(length));
    return std::string(reinterpret_cast<const char*>(header), sizeof header) + payload;
}

TEST(TPM2EmuChannel, ChecksWhatTheEmulatorSends) {
    const auto handler = [](TPM2EmuChannel* channel, uint16_t type, uint16_t sequence,
                            std::span<const uint8_t> payload, int32_t) {
        return type == 0x8006 ? TPM2Emu_SendStatus(channel, type | 1, sequence,
                                                   -static_cast<int32_t>(payload.size()))
                              : 99;
    };
    const struct {
        const char* what;
        std::string sent;
        int32_t result;
    } kCases[] = {
        {"answer", Message(7, 0, 2, "ok"), 0},
        {"status", Message(7, 0, -5, ""), -5},
        {"other sequence", Message(7, 1, 2, "ok"), 0x8000},
        {"other type", Message(9, 0, 2, "ok"), 0x8000},
        {"too long", Message(7, 0, 70'000, ""), 0x8002},
        {"cut payload", Message(7, 0, 3, "ok"), FIO_EOF},
        {"cut header", "\0\7"s, FIO_EOF},
        {"request first", Message(0x8006, 5, 1, "x") + Message(7, 0, 2, "ok"), 0},
        {"request that fails", Message(0x8002, 5, 0, "") + Message(7, 0, 2, "ok"), 99},
    };
    for (const auto& c : kCases) {
        int answers[2];
        int commands[2];
        ASSERT_EQ(pipe(answers) + pipe(commands), 0);
        ASSERT_EQ(write(answers[1], c.sent.data(), c.sent.size()),
                  static_cast<ssize_t>(c.sent.size()));
        close(answers[1]);
        TPM2EmuChannel channel;
        channel.input = FileIO_FromPosixDescriptor(answers[0], O_RDONLY);
        channel.output = FileIO_FromPosixDescriptor(commands[1], O_WRONLY);
        EXPECT_EQ(TPM2Emu_Request(&channel, 6, {}, handler), c.result) << c.what;
        EXPECT_EQ(channel.received.size(), c.result == 0 ? 2u : 0u) << c.what;
        EXPECT_EQ(FileIO_IsValid(channel.input), c.result <= 0) << c.what;
        close(commands[0]);
    }
}

}  // namespace
