// A passthrough target as a guest and its driver see it. The host's device is a target of our own,
// behind a manager that answers as the kernel's SCSI generic driver does.
#include "devices/scsi/scsiPassThru.h"

#include <scsi/sg.h>

#include <cerrno>

#include "devices/pvscsi/pvscsiShared.h"
#include "devices/scsi/testing/initiator.h"
#include "devices/scsi/testing/storageGuest.h"
#include "lib/aiomgr/aioMgrInterface.h"

namespace {

using namespace storageGuest;

// Places in the guest's memory, a page apart so that a request, its completion, its sense data and
// its SG list don't overlap. Data starts far above them.
constexpr uint64_t kRequest = 0x10000, kCompletion = 0x11000, kSense = 0x12000, kLists = 0x13000;
constexpr uint64_t kData = 0x100000;

// ---- The host ----------------------------------------------------------------------------------

struct Host {
    int version = 30536;
    int openErrno = 0;
    // Replaces the first byte of INQUIRY data, where SCSI keeps the device type, so a test can
    // turn the disk into another kind of device without another target.
    uint8_t type = SCSI_TYPE_DISK;
    // When set, the outcome of the next commands, instead of the target's.
    std::optional<sg_io_hdr_t> answer;
    // Fails SG_IO only. The version query still succeeds, so a node can look usable until its
    // first command. It takes precedence over answer.
    int ioctlErrno = 0;
    bool holdsCommands = false;  // until it is waited for them
    uint32_t iovecCount = 0;     // of the last command
    // Each entry runs its command and then reports it, so a held command hasn't touched the target
    // or the buffers yet.
    std::vector<std::function<void()>> held;
} host;

// The handle that open gives out is the target itself, so closing the handle also takes the target
// down.
struct Node : AIOHandle {
    explicit Node(const std::string& disk) : target(disk) {}
    Initiator target;
};

// Carries out one SG_IO request on the node's target. The target takes a single flat buffer, so
// data to the device is gathered into one first, and data from it is scattered into the caller's
// pieces afterwards.
void RunOnTarget(Node* node, sg_io_hdr_t* header) {
    host.iovecCount = header->iovec_count;
    Bytes data(header->dxfer_len);
    // With no iovecs, dxferp is the buffer itself; otherwise it points to an array of them. This
    // one entry gives both cases the same form, and has to live as long as entries, which refers
    // to it.
    const iovec whole = {header->dxferp, header->dxfer_len};
    const std::span<const iovec> entries =
        header->iovec_count == 0
            ? std::span(&whole, 1)
            : std::span(static_cast<const iovec*>(header->dxferp), header->iovec_count);
    const SCSIDirection direction = header->dxfer_direction == SG_DXFER_FROM_DEV ? SCSI_DIRECTION_IN
                                    : header->dxfer_direction == SG_DXFER_TO_DEV
                                        ? SCSI_DIRECTION_OUT
                                        : SCSI_DIRECTION_NONE;
    if (direction == SCSI_DIRECTION_OUT) {
        IOV_GatherToBuffer(entries, data.data(), data.size());
    }
    const Initiator::Outcome outcome = node->target.Run({header->cmdp, header->cmd_len}, direction,
                                                        data.data(), header->dxfer_len);
    if (direction == SCSI_DIRECTION_IN) {
        if (header->cmdp[0] == SCSI_INQUIRY) {
            data[0] = host.type;
        }
        // Scatters the whole buffer, including what the target didn't fill; resid tells the caller
        // how much of it counts.
        IOV_ScatterFromBuffer(data.data(), data.size(), entries);
    }
    header->status = outcome.status;
    // The same status shifted down by one bit, as sg reports it: CHECK CONDITION, 0x02, becomes 1.
    header->masked_status = outcome.status >> 1;
    header->resid = static_cast<int>(outcome.residual);
    // Sense data is cut to the room that the caller gave, and sb_len_wr says how much was written.
    header->sb_len_wr =
        static_cast<uint8_t>(std::min<size_t>(outcome.sense.size(), header->mx_sb_len));
    std::copy_n(outcome.sense.begin(), header->sb_len_wr, header->sbp);
}

AIOMgrError Ioctl(Node* node, uint64_t request, void* argument) {
    switch (request) {
        case SG_GET_VERSION_NUM:
            *static_cast<int*>(argument) = host.version;
            return AIOMGR_SUCCESS;
        case SG_EMULATED_HOST:
            *static_cast<int*>(argument) = 1;
            return AIOMGR_SUCCESS;
        case SG_IO:
            if (host.ioctlErrno != 0) {
                return AIOMgr_ErrorFromErrno(host.ioctlErrno);
            }
            // A prepared answer never reaches the target. Only the status fields and the residual
            // are set, so the data buffer, the sense buffer and its length stay as the caller left
            // them.
            if (host.answer) {
                auto* const header = static_cast<sg_io_hdr_t*>(argument);
                header->status = host.answer->status;
                header->masked_status = host.answer->status >> 1;
                header->host_status = host.answer->host_status;
                header->driver_status = host.answer->driver_status;
                header->resid = host.answer->resid;
            } else {
                RunOnTarget(node, static_cast<sg_io_hdr_t*>(argument));
            }
            return AIOMGR_SUCCESS;
        default:
            return AIOMgr_ErrorFromErrno(ENOTTY);
    }
}

const AIOMgrInterface kManager = {
    .name = "OwnTargets",
    .init = [] { return true; },
    .exit = [] {},
    .open =
        [](const std::string& path, uint32_t, FileIOAction, AIOHandle** handle) {
            // The path is the name of one of the machine's disks, which the Node opens in turn.
            // Other paths fail like a missing file.
            if (!path.starts_with("scsi")) {
                return AIOMgr_ErrorFromErrno(ENOENT);
            }
            if (host.openErrno != 0) {
                return AIOMgr_ErrorFromErrno(host.openErrno);
            }
            *handle = new Node(path);
            return AIOMGR_SUCCESS;
        },
    .close =
        [](AIOHandle* handle) {
            delete static_cast<Node*>(handle);
            return AIOMGR_SUCCESS;
        },
    .ioctl =
        [](AIOHandle* handle, uint64_t request, void* argument, uint32_t id,
           AIOMgrCompletionFn done, void* data) {
            // Captures by value, because a held command runs after this call has returned. The
            // request that argument points to must stay valid until done is called.
            const auto run = [=] { return Ioctl(static_cast<Node*>(handle), request, argument); };
            // Without a completion function the call is synchronous: it returns the result itself
            // and is never held.
            if (done == nullptr) {
                return run();
            }
            if (host.holdsCommands) {
                host.held.push_back([=] { done(data, id, 0, run()); });
            } else {
                done(data, id, 0, run());
            }
            // The answer is PENDING even if done has already run inside this call, so the caller
            // must be ready for a completion before ioctl returns.
            return AIOMGR_PENDING;
        },
    .wait =
        [](AIOHandle*, std::span<const uint32_t>) {
            // The lock is recursive, so taking it below would succeed even if the caller still
            // held it. This check catches a caller that waits without letting go of the VM's lock.
            EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(theCurrentVM->vmLock));
            const RecLockScope scope(theCurrentVM->vmLock);
            // Empties the list before running it, so that a command issued by a completion goes
            // into a new list and doesn't disturb the loop.
            const auto held = std::exchange(host.held, {});
            for (const auto& command : held) {
                command();
            }
            // True if something was held and has now completed, false if there was nothing to wait
            // for.
            return !held.empty();
        },
    .isAsync = [](AIOHandle*) { return true; },
};

// ---- The guest ---------------------------------------------------------------------------------

class PassThru : public Guest {
  protected:
    void SetUp() override {
        // The host is a global, so what an earlier test set would otherwise carry over.
        host = {};
        ASSERT_TRUE(AIOMgr_AddMgr(&kManager));  // until the disk library's end
        Begin();
    }
    // Target 1 passes through to a host device named scsi0:3. That is also a disk of this same
    // machine, so tests can compare what the guest sees with what is on the disk.
    std::string Settings() {
        return "scsi0.present = TRUE\nscsi0.virtualDev = pvscsi\nvirtualHW.version = 14\n"
               "pciBridge4.present = TRUE\npciBridge4.virtualDev = pcieRootPort\n"
               "scsi.passthru.aiomgr = OwnTargets\nscsi.passthru.logging = TRUE\n"
               "scsi.passthru.scatter_gather = TRUE\n"
               "scsi0:1.present = TRUE\nscsi0:1.deviceType = scsi-passThru\n"
               "scsi0:1.fileName = \"scsi0:3\"\n" +
               Disk("scsi0:3");
    }
    // Does what firmware and a driver would: numbers the bus, places the adapter's registers, then
    // turns on memory decoding, for the register writes, and bus mastering, for the adapter's own
    // access to requests and data.
    void Begin() {
        Start(Settings());
        NumberBus();
        WriteConfig(BdfOf("scsi0"), PCI_REG_BAR1, kRegisters);
        WriteConfig(BdfOf("scsi0"), PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
    }
    // From the lowest byte up: primary bus 0, secondary bus 3, subordinate bus 3.
    void NumberBus() { WriteConfig(BdfOf("pciBridge4"), PCI_REG_BUS_NUMBERS, 0x030300); }

    DeviceConnectResult Connect(bool on = true) {
        // Starts as a refusal, so that only an actual answer can read as success.
        DeviceConnectResult result = DEVICE_CONNECT_BLOCKED;
        Locked([&] { result = Device_ConnectByName("scsi0:1", on); });
        return result;
    }

    // Issues one request through the command registers and reads its completion straight after the
    // last write, so the command has to be finished by then. Target and sense buffer are set here,
    // whatever the caller put there.
    PVSCSICompletionDescriptor RunRequest(PVSCSIRequestDescriptor request) {
        request.target = 1;
        request.senseAddress = kSense;
        request.senseLength = 18;
        Poke(kRequest, request);
        const uint64_t arguments[] = {kRequest, kCompletion};
        Write(kRegisters + PVSCSI_REG_COMMAND, 4, PVSCSI_ISSUE);
        // The command takes two 64-bit addresses as four 32-bit writes, low half first: 0x10000,
        // 0, 0x11000, 0.
        for (const uint64_t argument : arguments) {
            Write(kRegisters + PVSCSI_REG_COMMAND_DATA, 4, argument);
            Write(kRegisters + PVSCSI_REG_COMMAND_DATA, 4, argument >> 32);
        }
        return Peek<PVSCSICompletionDescriptor>(kCompletion);
    }
    PVSCSICompletionDescriptor Run(const Bytes& cdb, uint64_t length = 0) {
        PVSCSIRequestDescriptor request = {.dataAddress = kData,
                                           .dataLength = length,
                                           .cdbLength = static_cast<uint8_t>(cdb.size())};
        std::ranges::copy(cdb, request.cdb);
        return RunRequest(request);
    }
};

TEST_F(PassThru, HandsCommandsToTheHostsDevice) {
    // Nothing is connected yet, so the refusal comes without the host's device.
    EXPECT_EQ(Run({SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}).scsiStatus, SCSI_STATUS_CHECK_CONDITION);
    EXPECT_EQ(Peek<uint8_t>(kSense + SCSI_SENSE_KEY), SCSI_KEY_NOT_READY);
    ASSERT_EQ(Connect(), DEVICE_CONNECT_DONE);

    // Two blocks from block 6 on, so the data has to match the disk's pattern from byte 3072.
    EXPECT_EQ(Run({SCSI_READ_10, 0, 0, 0, 0, 6, 0, 0, 2, 0}, 1024).dataLength, 1024u);
    EXPECT_EQ(Peek(kData, 1024), Pattern(6 * 512, 1024));
    Poke(kData, Pattern(99, 512));
    EXPECT_EQ(Run({SCSI_WRITE_10, 0, 0, 0, 0, 50, 0, 0, 1, 0}, 512).dataLength, 512u);
    EXPECT_EQ(OnDisk("scsi0:3", 50, 1), Pattern(99, 512));
    EXPECT_EQ(Run({SCSI_INQUIRY, 0, 0, 0, 255, 0}, 255).dataLength, 36u);  // the device has no more
    // The target rejects this opcode itself; its sense data has to come through to the guest
    // unchanged.
    EXPECT_EQ(Run({0x02, 0, 0, 0, 0, 0}).scsiStatus, SCSI_STATUS_CHECK_CONDITION);
    EXPECT_EQ(Peek<uint8_t>(kSense + SCSI_SENSE_ASC), kSenseInvalidOpcode.asc);

    EXPECT_EQ(Connect(false), DEVICE_CONNECT_DONE);
    EXPECT_EQ(Run({SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}).scsiStatus, SCSI_STATUS_CHECK_CONDITION);
}

TEST_F(PassThru, HandsOnDataInSeveralPieces) {
    ASSERT_EQ(Connect(), DEVICE_CONNECT_DONE);
    // With the SG flag, dataAddress points to the list and not to the data.
    PVSCSIRequestDescriptor read = {.dataAddress = kLists,
                                    .dataLength = 1024,
                                    .flags = PVSCSI_REQUEST_SG_LIST,
                                    .cdb = {SCSI_READ_10, 0, 0, 0, 0, 6, 0, 0, 2, 0},
                                    .cdbLength = 10};
    // 300 and 724 bytes make up the 1024. The cut falls inside the first block, so the pieces
    // don't line up with blocks, and the iovec count shows that they reach the host as two.
    Poke(kLists, PVSCSISGEntry{kData, 300, 0});
    Poke(kLists + 16, PVSCSISGEntry{kData + 8192, 724, 0});
    EXPECT_EQ(RunRequest(read).dataLength, 1024u);
    EXPECT_EQ(host.iovecCount, 2u);
    EXPECT_EQ(Peek(kData, 300), Pattern(6 * 512, 300));
    EXPECT_EQ(Peek(kData + 8192, 724), Pattern(6 * 512 + 300, 724));
}

TEST_F(PassThru, TellsTheGuestWhatWentWrongOnTheHost) {
    ASSERT_EQ(Connect(), DEVICE_CONNECT_DONE);
    // One row for each outcome on the host and what the guest must see of it. A residual is kept
    // within the 512 bytes asked for: 12 leaves 500, -4 counts as none, and 9999 leaves 0. A
    // status from the device passes through, while an errno becomes BUSY or a hardware error,
    // depending on which it is.
    const struct {
        sg_io_hdr_t answer;
        int ioctlErrno;
        SCSIHostStatus hostStatus;
        uint8_t scsiStatus;
        uint64_t moved;
    } cases[] = {
        {{}, 0, SCSI_HOST_OK, SCSI_STATUS_GOOD, 512},
        {{.resid = 12}, 0, SCSI_HOST_OK, SCSI_STATUS_GOOD, 500},
        {{.resid = -4}, 0, SCSI_HOST_OK, SCSI_STATUS_GOOD, 512},
        {{.resid = 9999}, 0, SCSI_HOST_OK, SCSI_STATUS_GOOD, 0},
        {{.status = 0x18}, 0, SCSI_HOST_OK, SCSI_STATUS_RESERVATION_CONFLICT, 512},
        {{.host_status = 2}, 0, SCSI_HOST_OK, SCSI_STATUS_BUSY, 512},
        {{.host_status = 4}, 0, SCSI_HOST_SELECTION_TIMEOUT, 0, 0},
        {{.host_status = 8}, 0, SCSI_HOST_BUS_RESET, 0, 0},
        {{.host_status = 99}, 0, SCSI_HOST_SOFTWARE_ERROR, 0, 0},
        {{.driver_status = 5}, 0, SCSI_HOST_HARDWARE_ERROR, 0, 0},
        {{}, EDOM, SCSI_HOST_OK, SCSI_STATUS_BUSY, 0},
        {{}, EIO, SCSI_HOST_HARDWARE_ERROR, 0, 0},
    };
    for (const auto& c : cases) {
        host.answer = c.answer;
        host.ioctlErrno = c.ioctlErrno;
        const PVSCSICompletionDescriptor completion =
            Run({SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, 512);
        // The difference of the pointers is the row's index, which names the failing case.
        EXPECT_EQ(completion.hostStatus, c.hostStatus) << &c - cases;
        EXPECT_EQ(completion.scsiStatus, c.scsiStatus) << &c - cases;
        EXPECT_EQ(completion.dataLength, c.moved) << &c - cases;
    }
}

TEST_F(PassThru, RefusesNodesThatItCantUse) {
    // Each host differs from a working one in a single field. The last still answers the version
    // query, so connecting has to include an SG_IO command that succeeds.
    Host cases[3];
    cases[0].openErrno = EBUSY;
    cases[1].version = 20000;
    cases[2].ioctlErrno = EIO;
    for (const Host& refused : cases) {
        host = refused;
        EXPECT_EQ(Connect(), DEVICE_CONNECT_BLOCKED) << &refused - cases;
    }
    // The same device connects once the host works, so the refusals left nothing behind that
    // blocks it.
    host = {};
    EXPECT_EQ(Connect(), DEVICE_CONNECT_DONE);
}

TEST_F(PassThru, WaitsForTheHostBeforeItCloses) {
    ASSERT_EQ(Connect(), DEVICE_CONNECT_DONE);
    // Set after connecting, so that only the read below is held.
    host.holdsCommands = true;
    EXPECT_EQ(Run({SCSI_READ_10, 0, 0, 0, 0, 6, 0, 0, 1, 0}, 512).dataLength, 512u);
    // Only the manager's wait releases held commands. The full count above and this empty list
    // show that it was called before the request returned.
    EXPECT_TRUE(host.held.empty());
    EXPECT_EQ(Connect(false), DEVICE_CONNECT_DONE);
}

TEST_F(PassThru, RefusesAnotherKindOfDeviceAfterAResume) {
    ASSERT_EQ(Connect(), DEVICE_CONNECT_DONE);
    ASSERT_EQ(Resume("SCSI0", Settings()), CHECKPOINT_DONE);
    // The resume doesn't reset the host, so only the type differs from the device connected
    // before.
    host.type = SCSI_TYPE_CDROM;
    EXPECT_EQ(Connect(), DEVICE_CONNECT_BLOCKED);
}

}  // namespace
