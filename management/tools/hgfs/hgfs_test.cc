// The shared folders of a machine's file, as the guest reaches them over both channels and clients
// change them.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <map>

#include "devices/crosstalk/vmci.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "management/automation/automationInt.h"
#include "management/tools/hgfs/hgfsServerManager.h"
#include "management/tools/hgfs/sharePolicy.h"
#include "management/tools/rpc/guestWork.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/sharedFolders.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/pollQEV.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"
#include "zorad/modules/HGFS.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// The fakes below keep what the server registers for its guest RPC channel here, and the tests
// then play the guest by calling it. Null means that the command isn't registered, which Ask
// reports as -1.
GuestRpcBeginFn rpcHandler = nullptr;
void* rpcData = nullptr;
// The same for the datagram channel. Datagram::Send calls the handler directly and doesn't check
// for null, so a test must have the channel open before it sends.
VMCIDatagramFn datagramHandler = nullptr;
void* datagramData = nullptr;
// Guest physical memory of 16 pages, 65536 bytes, where a guest address is simply the index.
// PhysMem_Read and PhysMem_Write are the server's way into it, while the tests touch the array
// directly.
uint8_t guestMemory[16 * 4096];
// Inode of the file whose closing a test waits for, or 0 while none is watched.
std::atomic<ino_t> watchedFile = 0;
std::atomic<pid_t> closer = 0;  // the thread that has closed it

}  // namespace

// Defined in the program itself, this takes the place of the C library's function, so the server's
// calls land here too. The inode has to be read first, because the descriptor means nothing once
// it is closed. The system call is made directly, since calling close() would recurse.
int close(int fd) {
    struct stat status;
    const bool isWatched = fstat(fd, &status) == 0 && status.st_ino == watchedFile;
    const auto result = static_cast<int>(syscall(SYS_close, fd));
    if (isWatched) {
        // Stored after the file is really closed, and then announced to a test that blocks in
        // closer.wait(0).
        closer = gettid();
        closer.notify_all();
    }
    return result;
}
void GuestWork_PowerOn() {}
// Runs the work at once on the caller's thread, so whatever is posted has finished when this
// returns and the tests needn't wait for it.
void GuestWork_Post(std::function<void()> work) { work(); }
bool GuestWork_WithoutLocks(std::function<void()> part) {
    part();
    return true;
}
// Row and name are ignored and one handler is kept, so a second registration would replace the
// first.
void GuestRpc_RegisterWork(GuestRpcRow, const char*, GuestRpcBeginFn begin, void* data) {
    rpcHandler = begin;
    rpcData = data;
}
// With the handler gone, Look gives -1, which is how the tests see that the server is off.
void GuestRpc_UnregisterCommand(GuestRpcRow) { rpcHandler = nullptr; }
int32_t VMCIDevice_CreateDatagramHandle(uint32_t resource, VMCIDatagramFn handler, void* data,
                                        VMCIHandle* handle) {
    datagramHandler = handler;
    datagramData = data;
    *handle = {0, resource};
    return VMCI_SUCCESS;
}
int32_t VMCIDevice_DestroyDatagramHandle(VMCIHandle) {
    datagramHandler = nullptr;
    return VMCI_SUCCESS;
}
int32_t VMCIDevice_SubscribeEvent(VMCIEvent, VMCIEventFn, void*, uint32_t*) { return VMCI_SUCCESS; }
int32_t VMCIDevice_UnsubscribeEvent(uint32_t) { return VMCI_SUCCESS; }
void PhysMem_Read(uint64_t address, void* destination, uint64_t length, uint32_t, uint32_t) {
    // ASSERT_LE leaves the function when it fails, so an address outside the array fails the test
    // before anything is copied. The caller isn't stopped by that.
    ASSERT_LE(address + length, sizeof guestMemory);
    memcpy(destination, guestMemory + address, length);
}
void PhysMem_Write(uint64_t address, const void* source, uint64_t length, uint32_t, uint32_t) {
    ASSERT_LE(address + length, sizeof guestMemory);
    memcpy(guestMemory + address, source, length);
}
bool CnxUnix_InitSocketDir() { return true; }
bool CnxUnix_ExitSocketDir() { return true; }
void Tools_BroadcastOption(const std::string&) {}
void Tools_SetSpecialGuestShellFolders() {}

namespace {

using Bytes = std::vector<uint8_t>;

// Gives each test its own directory, configuration, database and machine. A test calls PowerOn,
// changes something, lets the poll loop deliver the news with Settle, and then asks as the guest
// would with Look, Ask or a Datagram.
class SharedFolders : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        VThread_Init("test");
        PollQEV_Install();
    }
    // The order matters: the database module and the machine find the configuration dictionaries
    // in place. TearDown goes the other way round.
    void SetUp() override {
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        ASSERT_TRUE(FindInitModule("QEVVmdb").init());
        theCurrentVM = new VM;
    }
    void TearDown() override {
        // Devices are powered off while the machine still exists. The pointer is cleared before
        // the machine is deleted, so nothing that runs during the deletion finds it through
        // theCurrentVM.
        DevicesPowerOffAll();
        delete std::exchange(theCurrentVM, nullptr);
        // Callbacks that are still queued get their turn before the database they may use goes
        // away.
        Settle();
        FindInitModule("QEVVmdb").exit();
        ConfigDB_Exit();
        Msg_Exit();
    }
    // With two folders, "Data" and "Old", unless `more` changes that.
    void PowerOn(const std::string& more = "") {
        // The stream is a temporary that closes at the end of the statement, so the file is
        // complete when it is loaded below. Number 1 is left free on purpose of the tests that add
        // a folder, and folder 2 has no readAccess and no tags.
        std::ofstream(directory.Path("vm.qev")) << R"(config.version = "8"
isolation.tools.hgfs.disable = "FALSE"
sharedFolder.maxNum = "3"
sharedFolder0.present = "TRUE"
sharedFolder0.enabled = "TRUE"
sharedFolder0.readAccess = "TRUE"
sharedFolder0.guestName = "Data"
sharedFolder0.shareTags = "auto,desktop"
sharedFolder0.hostPath = ")" << directory.Path() << R"("
sharedFolder2.present = "TRUE"
sharedFolder2.enabled = "TRUE"
sharedFolder2.guestName = "Old"
sharedFolder2.hostPath = "/nowhere"
)" << more;
        ASSERT_TRUE(ConfigDB_Load(directory.Path("vm.qev")));
        // Publishing comes before the power on, so the share policy finds the folders in the
        // database on its first reading.
        QEVVmdb_LoadConfig();
        ASSERT_TRUE(PowerOnModule("Hgfs"));
    }
    // Reads the file from disk, so it shows what has been written out and not just what the
    // dictionaries hold.
    std::string SavedConfig() const {
        std::stringstream text;
        text << std::ifstream(directory.Path("vm.qev")).rdbuf();
        return text.str();
    }
    static void Settle() {
        // One callback can queue another, so a single round might not deliver everything. The
        // timeout of 0 keeps a round from waiting when nothing is due.
        for (int i = 0; i < 5; ++i) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
    }

    // An older style request: a request number, the operation, 16 bytes that stay zero, and the
    // name.
    static Bytes Request(uint32_t operation, const std::string& name) {
        Bytes request;
        HgfsWriter(&request).Put<uint32_t>(1).Put(operation).Zeros(16).LongName({.name = name});
        return request;
    }
    // The status of a request for a folder's attributes; -1 without an answer.
    static int Look(const std::string& name) { return Ask(Request(HGFS_OP_GETATTR_V3, name)); }
    static int Ask(const Bytes& request) {
        std::string reply;
        // An answer starts with the request number in bytes 0 to 3 and the status in bytes 4 to 7,
        // hence the minimum of 8. Returning the low byte is enough for the small status values
        // that are compared here.
        if (rpcHandler == nullptr ||
            !rpcHandler(rpcData,
                        {reinterpret_cast<const char*>(request.data()), request.size()})(&reply) ||
            reply.size() < 8) {
            return -1;
        }
        return reply[4];
    }

    const TestDirectory directory;
};

TEST_F(SharedFolders, AreThoseOfTheConfiguration) {
    PowerOn();
    EXPECT_EQ(Look("Data"), HGFS_STATUS_SUCCESS);
    // The guest isn't a Windows one yet, so the case of the name counts.
    EXPECT_EQ(Look("data"), HGFS_STATUS_NO_SUCH_FILE_OR_DIR);
    EXPECT_EQ(Look("Old"), HGFS_STATUS_GENERIC_ERROR);  // its directory is missing
    EXPECT_THAT(HgfsSharePolicy_GetSharesWithTag("desktop"), ElementsAre("Data"));
    // Tags are compared one at a time after splitting at the commas, so the whole text
    // "auto,desktop" matches none of them.
    EXPECT_THAT(HgfsSharePolicy_GetSharesWithTag("auto,desktop"), IsEmpty());

    // The policy asks for the guest's type at each lookup, so this works without publishing the
    // configuration again.
    ConfigDB_SetString("windows9-64", "guestOS");
    EXPECT_EQ(Look("dATA"), HGFS_STATUS_SUCCESS);
    EXPECT_EQ(Look("\xFF"), HGFS_STATUS_INVALID_NAME);

    // One that has no name takes the others along.
    ConfigDB_Unset("sharedFolder2.guestName");
    // Folder 2 is still enabled but its name is now empty. Reading it fails, and the policy drops
    // the whole list, "Data" included.
    QEVVmdb_LoadConfig();
    Settle();
    EXPECT_EQ(Look("Data"), HGFS_STATUS_NO_SUCH_FILE_OR_DIR);
    // A folder that isn't enabled is skipped before its name is read, so the list is good again.
    // This also shows that the policy goes on following changes after a folder it couldn't use.
    ConfigDB_Unset("sharedFolder2.enabled");
    QEVVmdb_LoadConfig();
    Settle();
    EXPECT_EQ(Look("Data"), HGFS_STATUS_SUCCESS);
}

TEST_F(SharedFolders, AreSwitchedOnAndOff) {
    PowerOn();
    EXPECT_TRUE(HgfsServerManager_ChangeState(false));
    EXPECT_EQ(Look("Data"), -1);
    EXPECT_TRUE(HgfsServerManager_ChangeState(true));
    EXPECT_EQ(Look("Data"), HGFS_STATUS_SUCCESS);
    EXPECT_TRUE(HgfsServerManager_ChangeState(false));
    // Both channels are closed while the server is off. Switching it on then has no way to reach
    // the guest and must report failure.
    ConfigDB_SetBool(false, "isolation.tools.hgfs.channel.backdoor");
    ConfigDB_SetBool(false, "isolation.tools.hgfs.channel.vmci");
    EXPECT_FALSE(HgfsServerManager_ChangeState(true));
}

// Closing waits for the file server, which can hang. The machine must not.
TEST_F(SharedFolders, CloseFilesOnOtherThreads) {
    PowerOn();
    std::ofstream(directory.Path("file")) << "contents";
    struct stat status;
    ASSERT_EQ(stat(directory.Path("file").c_str(), &status), 0);
    watchedFile = status.st_ino;
    Bytes open;
    HgfsWriter(&open).Put<uint32_t>(1).Put(HGFS_OP_OPEN_V3).Put<uint64_t>(0x803).Zeros(56);
    // The parts of a name are separated by zero bytes and the first one is the shared folder. The
    // s suffix is needed, as a plain literal would end at "Data".
    HgfsWriter(&open).LongName({.name = "Data\0file"s});

    Device* const device = Device_Lookup("Hgfs");
    // Three events that make the server give up its open files: a reset of the device, a folder
    // that loses its read access, and switching off. Switching off has to be last, because the
    // file can't be opened again after it.
    const std::function<void()> ends[] = {
        [&] { device->ops->reset(device); },
        [&] {
            EXPECT_TRUE(_zoradvtable_HGFS.SetReadAccess.sync(device, "sharedFolder0", false));
            Settle();
            // Access is given back so that the next round can open the file.
            EXPECT_TRUE(_zoradvtable_HGFS.SetReadAccess.sync(device, "sharedFolder0", true));
            Settle();
        },
        [] { HgfsServerManager_ChangeState(false); },
    };
    for (const auto& end : ends) {
        ASSERT_EQ(Ask(open), HGFS_STATUS_SUCCESS);
        // Reset after opening and before the event, so that only a close caused by the event
        // counts. The wait returns at once if that close has already happened, and blocks for good
        // if it never does.
        closer = 0;
        end();
        closer.wait(0);
        // The test runs on the main thread, so a close made by this very thread would be one that
        // can hold up the machine.
        EXPECT_NE(closer, gettid());
    }
    // Closes during the clean-up and in later tests are no longer recorded.
    watchedFile = 0;
}

TEST_F(SharedFolders, AreChangedByTheirModule) {
    PowerOn();
    Device* const device = Device_Lookup("Hgfs");
    const ZoradVTable_HGFS& module = _zoradvtable_HGFS;
    // Label and tags of the folders as the module publishes them. Folder 1 isn't present and so
    // doesn't appear.
    const auto labels = [&] {
        std::string text;
        for (const auto& folder : HGFS_GetFields(device)->perSharedFolder) {
            text += *folder.label + " " + folder.tags.value_or("") + ";";
        }
        return text;
    };
    EXPECT_EQ(labels(), "sharedFolder0 auto,desktop;sharedFolder2 ;");
    EXPECT_TRUE(module.SetTags.sync(device, "sharedFolder0", "auto,music"));
    // An unknown tag is accepted but stored as the default, which means that its key is removed.
    // The label therefore shows an empty tag afterwards.
    EXPECT_TRUE(module.SetTags.sync(device, "sharedFolder2", "nonsense"));
    EXPECT_TRUE(module.SetReadAccess.sync(device, "sharedFolder0", false));
    EXPECT_EQ(labels(), "sharedFolder0 auto,music;sharedFolder2 ;");
    // False is the default of a flag, so the key disappears from the file instead of being written
    // as "FALSE".
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("sharedFolder0.readAccess")));
    Settle();
    // The folder is still known to the guest, so the answer is a denial and not a missing file.
    EXPECT_EQ(Look("Data"), HGFS_STATUS_ACCESS_DENIED);

    EXPECT_TRUE(module.Purge.sync(device, "sharedFolder2"));
    // Folder 2 was the last of a count of 3, so the count drops to 2.
    EXPECT_THAT(SavedConfig(), HasSubstr("sharedFolder.maxNum = \"2\""));
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("sharedFolder2.")));
    EXPECT_TRUE(module.SetPresent.sync(device, "sharedFolder5", true));
    // The count is one more than the new number 5. Numbers 3 and 4 lie below it without being
    // present.
    EXPECT_THAT(SavedConfig(), HasSubstr("sharedFolder.maxNum = \"6\""));
    // No number, text behind the number, a sign, another prefix, and nothing at all.
    for (const char* label : {"sharedFolder", "sharedFolder1x", "sharedFolder-1", "folder1", ""}) {
        EXPECT_FALSE(module.SetPresent.sync(device, label, true)) << label;
    }
    EXPECT_FALSE(module.Purge.sync(device, std::nullopt));
    // The refused labels have each appended a message.
    Msg_Reset(false);
}

TEST_F(SharedFolders, AreChangedByAutomationClients) {
    PowerOn();
    // Takes a client's command through the steps it needs: build the message, check it against the
    // handler's fixed size, then run the handler on the rest. The number must be in the table,
    // since the search result is used unchecked.
    const auto ask = [](int32_t number, const std::string& body, Bytes* reply = nullptr) {
        const auto handler = std::ranges::find(vmAutomationSharedFolderHandlers, number,
                                               &VMAutomationHandler::command);
        VMAutomationCommand command;
        command.request.command = number;
        command.message =
            JolMsg_NewRequest(static_cast<JolCommand>(number), 1, 0,
                              {reinterpret_cast<const uint8_t*>(body.data()), body.size()});
        JolCursor cursor;
        JolError error = JolMsg_ParseRequest(command.message, handler->fixedSize, &cursor);
        error = error != JOL_OK ? error : handler->handler(&command, &cursor);
        if (reply != nullptr) {
            *reply = command.reply;
        }
        return error;
    };
    // Three little-endian words, of which the second is the length of "New", followed by name and
    // path with a zero byte after each. Command 45 adds such a folder and 43 changes one that
    // exists.
    const std::string folder = "\4\0\0\0\3\0\0\0\0\0\0\0New\0/srv\0"s;
    HgfsServerManager_ChangeState(false);  // so that no guest is asked to mount the new one
    EXPECT_EQ(ask(43, folder), JOL_E_NOT_FOUND);
    EXPECT_EQ(ask(45, folder), JOL_OK);
    EXPECT_EQ(ask(45, folder), JOL_E_ALREADY_EXISTS);
    EXPECT_EQ(ask(43, folder), JOL_OK);
    // Without its last byte the path has no end, and below a name length of 0xFFFFFFFF reaches far
    // beyond the body. Both must be refused before anything is stored.
    EXPECT_EQ(ask(43, folder.substr(0, folder.size() - 1)), JOL_E_INVALID_MESSAGE_BODY);
    EXPECT_EQ(ask(45, "\4\0\0\0\xFF\xFF\xFF\xFF\0\0\0\0New"s), JOL_E_INVALID_MESSAGE_BODY);
    // Numbers 0 and 2 are taken, so the new folder gets the gap between them.
    EXPECT_THAT(SavedConfig(), HasSubstr("sharedFolder1.hostPath = \"/srv\""));

    Bytes reply;
    EXPECT_EQ(ask(41, "", &reply), JOL_OK);
    EXPECT_EQ(reply, (Bytes{3, 0, 0, 0}));
    // The second word is a position among the folders that are present, counted from 0. Position 1
    // is "New", after "Data" and before "Old", and position 3 is past the end.
    EXPECT_EQ(ask(42, "\0\0\0\0\1\0\0\0"s, &reply), JOL_OK);
    EXPECT_EQ(std::string(reply.begin(), reply.end()), "\3\0\0\0\4\0\0\0\4\0\0\0New\0/srv\0"s);
    EXPECT_EQ(ask(42, "\0\0\0\0\3\0\0\0"s), JOL_E_NOT_FOUND);
    const std::string unused(16, '\0');
    // Clients' names are compared without case, so "new" removes "New". The second attempt finds
    // nothing, and the third lacks the zero byte at the end.
    EXPECT_EQ(ask(44, unused + "new\0"s), JOL_OK);
    EXPECT_EQ(ask(44, unused + "new\0"s), JOL_E_FILE_NOT_FOUND);
    EXPECT_EQ(ask(44, unused + "new"), JOL_E_INVALID_MESSAGE_BODY);
}

// A request in guest memory, and the datagram that tells of it.
struct Datagram {
    uint32_t version = 2;
    uint32_t type = 1;
    uint64_t flags = 1;
    uint32_t requestSize = 0;
    std::vector<std::pair<uint64_t, uint32_t>> entries = {{4096, 4096}};
    uint32_t status = 0;
    uint32_t size = 4096;

    // Puts an 8 byte header of status and size before the request, spreads both over the entries
    // in their order, and then hands the handler a payload that lists those entries. Returns the
    // handler's result.
    int32_t Send(const Bytes& request) const {
        Bytes buffer;
        HgfsWriter(&buffer).Put(status).Put(size);
        buffer.insert(buffer.end(), request.begin(), request.end());
        size_t done = 0;
        for (const auto& [address, length] : entries) {
            const size_t part = std::min<size_t>(length, buffer.size() - done);
            // An entry outside the array gets nothing written, but is still listed in the payload.
            if (address + part <= sizeof guestMemory) {
                memcpy(guestMemory + address, buffer.data() + done, part);
            }
            done += part;
        }
        Bytes payload;
        HgfsWriter writer(&payload);
        writer.Put(version).Put(type);
        if (version == 1) {
            writer.Put(static_cast<uint32_t>(entries.size()));
        } else {
            writer.Put<uint32_t>(81).Put<uint64_t>(5).Put(flags).Put(requestSize).Zeros(16);
            writer.Put(static_cast<uint32_t>(entries.size()));
        }
        for (const auto& [address, length] : entries) {
            writer.Put(address).Put(length);
        }
        // In version 2 the fixed part takes 52 bytes and an entry 12, so one entry makes 64 and
        // two make 76. Shorter payloads are filled with zeros up to 81 bytes.
        payload.resize(std::max<size_t>(payload.size(), 81));
        return datagramHandler(datagramData, {{0, 13}, {9, 1}, payload});
    }
};

TEST_F(SharedFolders, AreServedInGuestMemory) {
    PowerOn();
    const Bytes request = Request(HGFS_OP_GETATTR_V3, "Data");
    const auto size = static_cast<uint32_t>(request.size());
    constexpr int32_t kMalformed = -501;
    // The split header has 6 bytes at 8186, up to the end of that page, and its last 2 at 12288.
    // Size 8 is just the header and still valid, while 7 is less than the header and 4097 more
    // than the page holds. An entry of 4096 bytes at 4097 would run into the next page.
    const struct {
        const char* what;
        Datagram datagram;
        int32_t result;
        bool isAnswered;
    } cases[] = {
        {"version 1", {.version = 1}, 0, true},
        {"version 2", {.requestSize = size}, 0, true},
        {"a request of more than there is", {.requestSize = 0xFFFFFFFF}, 0, true},
        {"the header in two pages", {.entries = {{8186, 6}, {12288, 4000}}, .size = 4000}, 0, true},
        {"an empty buffer", {.size = 8}, 0, true},
        {"a size of nothing", {.size = 7}, kMalformed, false},
        {"a size beyond the pages", {.size = 4097}, kMalformed, false},
        {"an answer", {.status = 1}, kMalformed, false},
        {"a page and more", {.entries = {{4097, 4096}}}, kMalformed, false},
        {"no pages", {.entries = {}}, kMalformed, false},
        {"no flag", {.flags = 2}, kMalformed, false},
        {"another version", {.version = 3}, -502, false},
        {"another type", {.type = 3}, -503, false},
        {"the end", {.type = 2}, 0, false},
        {"lent pages", {.type = 0, .entries = {{4096, 0}}}, 0, false},
    };
    for (const auto& test : cases) {
        // Otherwise the status left by one case could pass for the answer to the next.
        memset(guestMemory, 0, sizeof guestMemory);
        EXPECT_EQ(test.datagram.Send(request), test.result) << test.what;
        const uint64_t first =
            test.datagram.entries.empty() ? 4096 : test.datagram.entries[0].first;
        // The server sets the status in the header to 1 when it has answered. A case that sends a
        // 1 itself can't be judged by that, so it counts as not answered.
        EXPECT_EQ(guestMemory[first] == 1 && test.datagram.status == 0, test.isAnswered)
            << test.what;
    }

    // Fast reads put the data behind the buffer.
    std::ofstream(directory.Path("file")) << "contents";
    // Sends a request of the newer protocol, whose header has 52 bytes, and gives a reader for the
    // first 8 bytes of the answer's body. The reader looks into guestMemory, so its value must be
    // taken before the next request overwrites it.
    const auto send = [&](uint32_t operation, uint64_t session, const Bytes& payload) {
        Bytes packet;
        HgfsWriter writer(&packet);
        writer.Put<uint32_t>(1).Put(HGFS_V4_MARKER).Put(static_cast<uint32_t>(52 + payload.size()));
        writer.Put<uint32_t>(52).Put<uint32_t>(1).Put(operation).Put<uint32_t>(0).Put<uint32_t>(1);
        writer.Put<uint32_t>(0).Put(session).Zeros(8);
        packet.insert(packet.end(), payload.begin(), payload.end());
        // The size stays 4096, so the buffer ends with the first page and the second is room for
        // the data of a fast read.
        const Datagram datagram = {.requestSize = static_cast<uint32_t>(packet.size()),
                                   .entries = {{4096, 4096}, {8192, 4096}}};
        EXPECT_EQ(datagram.Send(packet), 0);
        // The status is at offset 24 of the answer's header, which itself follows the 8 bytes of
        // the buffer's header.
        EXPECT_EQ(guestMemory[4096 + 8 + 24], 0) << operation;
        return HgfsReader({guestMemory + 4096 + 8 + 52, 8});
    };
    // There is no session yet, so the request carries all ones, and the answer brings the number
    // that the later requests use.
    const auto session = send(HGFS_OP_CREATE_SESSION_V4, ~uint64_t{0}, Bytes(16)).Take<uint64_t>();
    Bytes open;
    HgfsWriter(&open).Put<uint64_t>(0x803).Zeros(56).LongName({.name = "Data\0file"s});
    const auto file = send(HGFS_OP_OPEN_V3, session, open).Take<uint32_t>();
    Bytes read;
    HgfsWriter(&read).Put(file).Put<uint64_t>(0).Put<uint32_t>(100).Zeros(8);
    // 100 bytes are asked for, but the file has 8.
    EXPECT_EQ(send(HGFS_OP_READ_FAST_V4, session, read).Take<uint32_t>(), 8u);
    // The comparison needs a zero byte after the text. It is there because the last case above
    // cleared the memory and the requests since then fit in the first page.
    EXPECT_STREQ(reinterpret_cast<const char*>(guestMemory + 8192), "contents");
}

}  // namespace
