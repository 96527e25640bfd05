// Device nodes of the kernel's SCSI generic driver: opening, commands and their results.
#include <scsi/sg.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <optional>

#include "devices/scsi/scsiPassThruHost.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/productState/productState.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/user/msg.h"

namespace {

// Opens a node of the sg driver and carries SCSI commands to it by the SG_IO request. Opening
// checks the driver's version, turns on translation where it is needed, reads the INQUIRY data
// and, for a tape, looks for the matching /dev/st node to hold; the result gathers in a local that
// reaches the caller only on success. A command travels in a request on the heap, whose header
// points into the command and receives the driver's results. Done turns these into the adapter's
// statuses, calls the caller back and frees the request.
constexpr int kFirstVersionWithSGIO = 30000;  // 3.0.0
// A day, or 86,400,000 ms, which fits well into 32 bits. Work such as erasing a tape can take
// hours, and the kernel aborts a command that exceeds its timeout.
constexpr uint32_t kTimeoutMs = 24 * 60 * 60 * 1000;
// Told to the driver as the room for sense data, so each buffer given with it, command->sense
// included, must hold this many bytes.
constexpr uint8_t kMaxSenseLength = 64;
constexpr uint8_t kTypeTape = 1, kTypeMask = 0x1F;
// The search goes from /dev/st0 to /dev/st31 at most.
constexpr int kMaxTapes = 32;

const char* TextOf(AIOMgrError error) { return AIOMgr_Err2String(error); }

// Gives 0, which is no errno, for success and for errors of other kinds, so callers can compare
// the result with errno values without asking for the kind first.
int ErrnoOf(AIOMgrError error) {
    return AIOMgr_ErrorKind(error) == AIOMGR_KIND_SYSTEM ? static_cast<int>(AIOMgr_SubError(error))
                                                         : 0;
}

// Read once and kept for the life of the process, so the pointer stays valid and a later change of
// the setting has no effect.
const char* ManagerName() {
    static const std::string name = *ConfigDB_GetString("Generic", "scsi.passthru.aiomgr");
    return name.c_str();
}

// Replaces whatever *node held. Callers test the node for null, rather than the error, to learn
// whether it is open.
AIOMgrError OpenNode(const std::string& path, uint32_t access, std::unique_ptr<AIOHandle>* node) {
    AIOHandle* handle;
    const AIOMgrError error = AIOMgr_Open(&handle, path, access, FIO_ACT_OPEN, ManagerName());
    node->reset(handle);
    return error;
}

// ---- Opening -----------------------------------------------------------------------------------

DeviceConnectResult ReportOpenFailure(const std::string& targetName, const std::string& device,
                                      AIOMgrError error) {
    const char* const target = targetName.c_str();
    const char* const path = device.c_str();
    Log("Linux_ScsiPassthru: open for '%s' failed: %s (%lx).\n", path, TextOf(error),
        uint64_t{error});
    // A busy node and missing permissions give NOT_CONNECTABLE, the rest BLOCKED. Errors that
    // don't come from the system have the errno 0 and end in the default case.
    switch (ErrnoOf(error)) {
        case EBUSY:
            Msg_AppendFormatted(
                "@&!*@*@(msg.scsi.passthru.busyFile)Virtual device %s: The host device \"%s\" is "
                "busy. Make sure that it is not currently in use by another virtual machine or "
                "some other program.\n",
                target, path);
            return DEVICE_CONNECT_NOT_CONNECTABLE;
        case EACCES:
            Msg_AppendFormatted(
                "@&!*@*@(msg.scsi.passthru.badPerms)Virtual device %s: Unable to open the host "
                "device \"%s\": Permission denied. By default, most Linux distributions restrict "
                "access to device \"%s\" to root. In order to use Generic SCSI, you need "
                "read/write access to device \"%s\". See your system administrator for help "
                "setting the permissions properly.\n",
                target, path, path, path);
            return DEVICE_CONNECT_NOT_CONNECTABLE;
        case ENODEV:
            Msg_AppendFormatted(
                "@&!*@*@(msg.scsi.passthru.noDevice)Virtual device %s: Unable to open host device "
                "\"%s\". Please make sure your physical device is properly connected, powered on, "
                "configured correctly in the host and that the Linux SCSI Generic driver (the sg.o "
                "module) is loaded.\n",
                target, path);
            return DEVICE_CONNECT_BLOCKED;
        // Opening a read-only medium for writing fails like this, for instance through a CD-ROM's
        // block device, hence the hint that the path may not be an sg node.
        case EROFS:
            Msg_AppendFormatted(
                "@&!*@*@(msg.scsi.passthru.rofs)Virtual device %s: %s. The virtual device might "
                "not be configured to use the Linux Generic SCSI driver (typically by using a "
                "/dev/sg* host device). See the product documentation for more information.\n",
                target, TextOf(error));
            return DEVICE_CONNECT_BLOCKED;
        default:
            Msg_AppendFormatted(
                "@&!*@*@(msg.scsi.passthru.openFailed.linux)Virtual device %s: Unable to open host "
                "device \"%s\": %s. Make sure that the virtual device is configured to use a Linux "
                "SCSI Generic device (/dev/sg*) and that the physical device is functioning "
                "normally on the host.\n",
                target, path, TextOf(error));
            return DEVICE_CONNECT_BLOCKED;
    }
}

AIOMgrError OpenDevice(const std::string& path, std::unique_ptr<AIOHandle>* device) {
    // Full access is tried first, then the same without blocking, and at last only reading. The
    // driver restricts which commands it takes through a node opened only for reading, so that
    // comes last.
    const AIOMgrError first = OpenNode(path, FIO_READ | FIO_WRITE, device);
    for (const uint32_t access : {FIO_READ | FIO_WRITE | FIO_NONBLOCK, FIO_READ | FIO_NONBLOCK}) {
        if (*device == nullptr) {
            static_cast<void>(OpenNode(path, access, device));
        }
    }
    // When all three attempts fail, the first error is reported, because it belongs to the access
    // that was really wanted; a success of a later attempt hides it.
    return *device == nullptr ? first : AIOMGR_SUCCESS;
}

bool CheckVersion(const char* target, const char* path, const SCSIPassThruHost& host) {
    int version = 0;
    // A node that doesn't answer this request isn't one that takes SCSI commands in the way needed
    // here, so this also catches a wrong path.
    if (!AIOMgr_IsSuccess(AIOMgr_IoctlSync(host.device.get(), SG_GET_VERSION_NUM, &version))) {
        Log("%s: Unable to determine sg.o version\n", target);
        Msg_AppendFormatted(
            "@&!*@*@(msg.scsi.passthru.noversion)Virtual device %s: Either host device \"%s\" is "
            "not a Generic SCSI device or the version of the Linux SCSI Generic driver on the host "
            "is incompatible. Please make sure that virtual device %s is configured to use a Linux "
            "SCSI Generic device (/dev/sg*), and that you are running a Linux kernel version "
            "2.2.14 or later that includes version 2.1.36 or later of the Linux SCSI Generic "
            "driver.\n",
            target, path, target);
        return false;
    }
    // The number packs three parts with two decimal digits for each of the lower ones: 30536 is
    // 3.5.36. Packed numbers compare in the order of versions, so the check below needs no parts.
    const int major = version / 10000, minor = version % 10000 / 100, patch = version % 100;
    if (version < kFirstVersionWithSGIO) {
        Log("%s: Bad sg.o version (%d)\n", target, version);
        Msg_AppendFormatted(
            "@&!*@*@(msg.scsi.passthru.badversion)Virtual device %s: Incompatible Host SCSI "
            "Generic driver detected (version %d.%d.%d). To connect a Generic SCSI virtual device, "
            "the host kernel must be Version 2.4.0 or higher.\n",
            target, major, minor, patch);
        return false;
    }
    Log("SCSI PASSTHRU: Version %d.%d.%d\n", major, minor, patch);
    return true;
}

void WarnOfIoctl(const char* target, const char* path, const char* name, AIOMgrError error) {
    Warning("%s: ioctl(%s, %s) unexpectedly failed: %s (%lx).\n", target, path, name, TextOf(error),
            uint64_t{error});
}

// Has the driver translate commands for a device that isn't SCSI itself.
bool SetTransform(const char* target, const char* path, const SCSIPassThruHost& host) {
    int emulated = 0;
    AIOMgrError error = AIOMgr_IoctlSync(host.device.get(), SG_EMULATED_HOST, &emulated);
    if (!AIOMgr_IsSuccess(error)) {
        WarnOfIoctl(target, path, "SG_EMULATED_HOST", error);
        return false;
    }
    // A device that speaks SCSI itself needs no translation. For the others the target's own
    // setting, on by default, can leave it off.
    if (emulated == 0 || !ConfigDB_GetBool(true, "%s.setTransform", target)) {
        return true;
    }
    int on = 1;
    error = AIOMgr_IoctlSync(host.device.get(), SG_SET_TRANSFORM, &on);
    if (AIOMgr_IsSuccess(error)) {
        return true;
    }
    // These three say that the driver doesn't know the request or has no use for it, so commands
    // can go as they are. Another failure means that translation was wanted and couldn't be had,
    // which stops the connection.
    const int reason = ErrnoOf(error);
    if (reason == EINVAL || reason == ENOTTY || reason == EOPNOTSUPP) {
        Log("SCSI PASSTHRU: underlying scsi emulation for device %s does not require "
            "SG_SET_TRANSFORM.\n",
            path);
        return true;
    }
    WarnOfIoctl(target, path, "SG_SET_TRANSFORM", error);
    return false;
}

// ---- Commands ----------------------------------------------------------------------------------

struct HostRequest {
    SCSICommand* command;
    void (*done)(SCSICommand* command);
    // The driver writes its results here after the issuing call may have returned, so the request
    // must stay where it is until Done runs.
    sg_io_hdr_t header;
};

// A direction that is neither in nor out, an unknown one included, moves no data.
int DirectionOf(SCSIDirection direction) {
    return direction == SCSI_DIRECTION_IN    ? SG_DXFER_FROM_DEV
           : direction == SCSI_DIRECTION_OUT ? SG_DXFER_TO_DEV
                                             : SG_DXFER_NONE;
}

// Copies no buffers: the CDB, the sense buffer and the data entries stay in the command, which
// must therefore live until Done. Fields not named here are zero, and the driver fills in the
// results.
sg_io_hdr_t HeaderOf(const SCSIPassThruHost& host, SCSICommand* command) {
    const std::span<iovec> entries = command->dataEntries.Get();
    sg_io_hdr_t header = {.interface_id = 'S',
                          .dxfer_direction = DirectionOf(command->xferType),
                          .cmd_len = static_cast<uint8_t>(command->cdbLen),
                          .mx_sb_len = kMaxSenseLength,
                          .dxfer_len = static_cast<uint32_t>(command->iov.numBytes),
                          .cmdp = command->cdb.data(),
                          .sbp = command->sense,
                          .timeout = kTimeoutMs,
                          .flags = host.directIO ? uint32_t{SG_FLAG_DIRECT_IO} : 0};
    // With iovec_count at zero the driver takes dxferp as the data itself, otherwise as a list of
    // pieces. One entry thus goes as a plain buffer, while three go as the address of the entries
    // with a count of 3. Without entries dxferp stays null.
    if (entries.size() == 1) {
        header.dxferp = entries[0].iov_base;
    } else if (!entries.empty()) {
        header.dxferp = entries.data();
        // Doesn't lose bits, since SCSIPassThruHostIssue has turned away longer lists.
        header.iovec_count = static_cast<uint16_t>(entries.size());
    }
    return header;
}

// The two belong together: the first tells how the adapter fared with the command, the second what
// the target answered. When the adapter reports a failure, the second is GOOD, as there was no
// answer.
void SetStatus(SCSICommand* command, SCSIHostStatus hostStatus, uint8_t scsiStatus) {
    command->btstat = hostStatus;
    command->sdstat = static_cast<SCSIStatus>(scsiStatus);
}

// The numbers are those of the kernel's SCSI layer.
void SetStatusOfFailure(SCSICommand* command, const sg_io_hdr_t& header) {
    // Only for commands that came back without sense data; Done handles those with sense first.
    // The driver's status is weighed first, then the target's, then the host's.
    constexpr uint8_t kCondition = 0x02;
    constexpr uint16_t kDriverMask = 0xF, kDriverError = 4, kDriverInvalid = 5;
    // Shares its value with SCSI_HOST_OK on purpose: the transport counts as fine, and the BUSY
    // status added at the end asks the guest to try again.
    constexpr SCSIHostStatus kBusy = SCSI_HOST_OK;
    // Indexed by the kernel's host status. Entry 0 is no success: it serves failures where the
    // host saw no trouble and the target's status can't be passed on.
    constexpr SCSIHostStatus kByHostStatus[] = {SCSI_HOST_SOFTWARE_ERROR,
                                                SCSI_HOST_NO_RESPONSE,
                                                kBusy,
                                                SCSI_HOST_NO_RESPONSE,
                                                SCSI_HOST_SELECTION_TIMEOUT,
                                                kBusy,
                                                SCSI_HOST_PARITY_ERROR,
                                                SCSI_HOST_SOFTWARE_ERROR,
                                                SCSI_HOST_BUS_RESET,
                                                SCSI_HOST_SOFTWARE_ERROR,
                                                SCSI_HOST_SOFTWARE_ERROR,
                                                kBusy,
                                                kBusy,
                                                kBusy,
                                                SCSI_HOST_NO_RESPONSE,
                                                SCSI_HOST_NO_RESPONSE};
    Warning("PASSTHRU: %s Unexpected status encountered: %x %x %x\n", command->device->name.c_str(),
            header.masked_status, header.driver_status, header.host_status);
    // The mask drops the upper bits, so 0x14 counts as 4.
    const uint16_t driver = header.driver_status & kDriverMask;
    if (driver == kDriverInvalid) {
        SetStatus(command, SCSI_HOST_HARDWARE_ERROR, SCSI_STATUS_GOOD);
    } else if (driver == kDriverError || header.host_status >= std::size(kByHostStatus)) {
        // Also keeps the index below in range: the table has 16 entries, so a host status of 16 or
        // more ends here.
        SetStatus(command, SCSI_HOST_SOFTWARE_ERROR, SCSI_STATUS_GOOD);
    } else if (header.host_status == 0 && (header.status & ~kCondition) != 0) {
        // The target's own answer, such as 0x18 for a reservation conflict, passes unchanged. A
        // bare 0x02, CHECK CONDITION, doesn't come here: without sense data the guest couldn't
        // learn its reason, so it becomes a software error by entry 0.
        SetStatus(command, SCSI_HOST_OK, header.status);
    } else {
        const SCSIHostStatus status = kByHostStatus[header.host_status];
        // Host status 2 becomes OK with BUSY; host status 3 becomes NO_RESPONSE with GOOD.
        SetStatus(command, status, status == kBusy ? SCSI_STATUS_BUSY : SCSI_STATUS_GOOD);
    }
}

// The residual is the part of the buffer that wasn't transferred, so it must lie between 0 and the
// buffer's size, or the count of transferred bytes would make no sense. For 4096 bytes, 512 stays,
// -8 becomes 0 and 5000 becomes 4096. The 64-bit type keeps the comparison signed.
void SetResidual(SCSICommand* command, int32_t residual) {
    const auto numBytes = static_cast<int64_t>(command->iov.numBytes);
    if (residual < 0 || residual > numBytes) {
        static uint32_t logged;
        LogThrottled(&logged, "SCSI PASSTHRU: PR 337035: bogus 'resid' reported: %d vs %lu\n",
                     residual, command->iov.numBytes);
    }
    command->residual = static_cast<uint32_t>(std::clamp<int64_t>(residual, 0, numBytes));
}

// Called by the I/O manager or directly by SCSIPassThruHostIssue, once for each request. It owns
// the request from its first line and frees it on return; the command belongs to the caller.
void Done(void* data, uint32_t, uint64_t, AIOMgrError error) {
    const std::unique_ptr<HostRequest> request(static_cast<HostRequest*>(data));
    const sg_io_hdr_t& header = request->header;
    SCSICommand* const command = request->command;
    // Tested before the general failure, which would tell the guest of broken hardware. A full
    // queue passes, so the guest is asked to try again.
    if (ErrnoOf(error) == EDOM) {  // the driver's queue is full
        SetStatus(command, SCSI_HOST_OK, SCSI_STATUS_BUSY);
    } else if (!AIOMgr_IsSuccess(error)) {
        Log("SCSI PASSTHRU (%s): ioctl (SG_IO) returned %s : %lx.\n", command->device->name.c_str(),
            TextOf(error), uint64_t{error});
        SetStatus(command, SCSI_HOST_HARDWARE_ERROR, SCSI_STATUS_GOOD);
    } else {
        // The header holds results only if the request itself succeeded, so it isn't read in the
        // branches above.
        SetResidual(command, header.resid);
        // Sense data decides alone, whatever the other statuses say: with 18 bytes written, the
        // guest gets CHECK CONDITION and those 18 bytes.
        if (header.sb_len_wr != 0) {
            command->senseLen = header.sb_len_wr;
            SetStatus(command, SCSI_HOST_OK, SCSI_STATUS_CHECK_CONDITION);
        } else if (header.masked_status != 0 || header.host_status != 0 ||
                   header.driver_status != 0) {
            SetStatusOfFailure(command, header);
        } else {
            SetStatus(command, SCSI_HOST_OK, SCSI_STATUS_GOOD);
        }
    }
    // The statuses, the residual and the sense length must be set by now, because the callback
    // passes the command on.
    request->done(command);
}

// ---- The device's identity ---------------------------------------------------------------------

bool Inquire(const char* target, const char* path, SCSIPassThruHost* host) {
    // Byte 4 is the allocation length, which limits what the device returns. The request is
    // synchronous, so connecting waits for as long as the device takes.
    uint8_t cdb[] = {SCSI_INQUIRY, 0, 0, 0, kSCSIInquiryLength, 0};
    uint8_t sense[kMaxSenseLength];
    sg_io_hdr_t header = {.interface_id = 'S',
                          .dxfer_direction = SG_DXFER_FROM_DEV,
                          .cmd_len = sizeof cdb,
                          .mx_sb_len = sizeof sense,
                          .dxfer_len = sizeof host->inquiry,
                          .dxferp = host->inquiry.data(),
                          .cmdp = cdb,
                          .sbp = sense,
                          .timeout = kTimeoutMs};
    const AIOMgrError error = AIOMgr_IoctlSync(host->device.get(), SG_IO, &header);
    // Success of the request means only that the command came back with a result; the three
    // statuses tell whether the device carried it out.
    if (AIOMgr_IsSuccess(error) && header.status == 0 && header.host_status == 0 &&
        header.driver_status == 0) {
        return true;
    }
    // The sense buffer starts uninitialized, so it is read only if the driver says that it has
    // written there, and only that far.
    if (AIOMgr_IsSuccess(error) && header.sb_len_wr != 0) {
        const SCSISense reason = SCSICdb_DecodeSense({sense, header.sb_len_wr});
        Log("SCSI PASSTHRU (%s): Manual INQUIRY failed: Sense buffer\n", target);
        Log("SCSI PASSTHRU (%s): Key: 0x%x Code 0x%x XCode 0x%x\n", target, reason.key, reason.asc,
            reason.ascq);
    } else {
        Log("SCSI PASSTHRU (%s): Manual INQUIRY failed: bt=%02X, sd=%02X\n", target,
            header.host_status, header.status);
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.scsi.passthru.inquiryfailed)Virtual device %s: Unable to determine the SCSI "
        "device type of the host device \"%s\". Make sure that the device is properly connected, "
        "powered on, and configured correctly in the host.\n",
        target, path);
    return false;
}

// ---- The other node of a tape ------------------------------------------------------------------

// Where the device is; the kernel's own header for this request clashes with ours.
constexpr uint64_t kGetIdLun = 0x5382;
// The kernel fills this in, so the two 32-bit words must keep their size and order. Two nodes with
// equal words lead to the same device.
struct Identity {
    uint32_t hostChannelIdLun;
    uint32_t hostUniqueId;

    bool operator==(const Identity&) const = default;
};

// Empty when the node doesn't answer, which must not be taken for an identity: two empty results
// would compare equal.
std::optional<Identity> IdentityOf(AIOHandle* node) {
    Identity identity = {};
    return AIOMgr_IsSuccess(AIOMgr_IoctlSync(node, kGetIdLun, &identity)) ? std::optional(identity)
                                                                          : std::nullopt;
}

DeviceConnectResult SCSIPassThruHostOpenMatchingSCSIDevice(const char* target, const char* path,
                                                           SCSIPassThruHost* host) {
    // Remembers that some node couldn't be examined because it was in use; this matters only if
    // the search finds no match.
    bool isBusy = false;
    const std::optional<Identity> wanted = IdentityOf(host->device.get());
    for (int i = 0; i < kMaxTapes; i++) {
        const std::string name = "/dev/st" + std::to_string(i);
        std::unique_ptr<AIOHandle> node;
        // Without blocking, the open doesn't wait for a tape to be loaded. A node that proves to
        // be another drive's is closed at the end of its round.
        const AIOMgrError error = OpenNode(name, FIO_READ | FIO_NONBLOCK | FIO_PRIVILEGED, &node);
        const int reason = ErrnoOf(error);
        // The nodes are taken to be numbered without gaps: with st0 and st1 present and st2
        // missing, the search ends at 2.
        if (reason == ENOENT || reason == ENODEV ||
            error == AIOMgr_Error(AIOMGR_KIND_FILE, FIO_NOT_FOUND)) {
            break;
        }
        if (node == nullptr) {
            // A node that can't be opened can't be asked for its identity, so the search goes on.
            // Busy nodes and those without a drive (ENXIO) are expected and cause no warning.
            isBusy = isBusy || reason == EBUSY;
            if (reason != EBUSY && reason != ENXIO) {
                Warning(
                    "SCSI-PASSTHRU: Open of \"%s\" failed with unexpected condition: %s "
                    "(%lx).\n",
                    name.c_str(), TextOf(error), uint64_t{error});
            }
        } else if (!wanted) {
            Warning("SCSIPassThruHostOpenMatchingSCSIDevice: GET_IDLUN failed\n");
            Warning("SCSI-PASSTHRU: %s\" does not appear to be a SCSI device.\n", name.c_str());
        } else if (IdentityOf(node.get()) == wanted) {
            Log("SCSI-PASSTHRU: Opening \"%s\" for Generic SCSI Locking semantics\n", name.c_str());
            // The tape driver admits one user at a time, so holding this node keeps other programs
            // of the host from opening it until the target closes.
            host->tapeAlias = std::move(node);
            return DEVICE_CONNECT_DONE;
        }
    }
    // No match and nothing busy: the drive has no such node within reach, so the user is warned
    // and the connection goes on without the lock. DEVICE_CONNECT_DONE therefore doesn't promise
    // that tapeAlias is set.
    if (!isBusy) {
        Msg_Hint(MsgHintType::Ok,
                 "@&!*@*@(msg.scsi.passthru.cantlocktape)Virtual device %s: The preventive measure "
                 "failed. %s is unable to prevent the host from accessing the /dev/st host device "
                 "corresponding to the host device \"%s\". Data corruption can occur if the host "
                 "and the guest OS concurrently access this device. Make sure that the host does "
                 "not use this tape device while the guest OS is running.\n",
                 target, ProductState_GetName(), path);
        return DEVICE_CONNECT_DONE;
    }
    // Some node was busy and none matched. The busy one may be this very drive in use by the host,
    // so the connection is refused.
    Msg_AppendFormatted(
        "@&!*@*@(msg.scsi.passthru.busyAlias)Virtual device %s: The /dev/%s entry corresponding to "
        "the host device \"%s\" is busy. Make sure that no other application is attempting to use "
        "the /dev/%s entry that corresponds to the host device \"%s\".\n",
        target, "st", path, "st", path);
    return DEVICE_CONNECT_NOT_CONNECTABLE;
}

}  // namespace

DeviceConnectResult Linux_ScsiPassthru(const std::string& targetName, const std::string& path,
                                       SCSIPassThruHost* host) {
    const char* const target = targetName.c_str();
    // Each early return destroys this local and so closes what was opened, while *host stays as it
    // was.
    SCSIPassThruHost opened;
    if (const AIOMgrError error = OpenDevice(path, &opened.device); error != AIOMGR_SUCCESS) {
        return ReportOpenFailure(targetName, path, error);
    }
    if (!CheckVersion(target, path.c_str(), opened)) {
        return DEVICE_CONNECT_BLOCKED;
    }
    // Read at each connection, so a changed setting counts from the next one.
    opened.directIO = ConfigDB_GetBool(false, "scsi.passthru.direct_io");
    opened.scatterGather = ConfigDB_GetBool(false, "scsi.passthru.scatter_gather");
    Log("SCSI PASSTHRU:  useDIO: %s, useSG: %s\n", opened.directIO ? "TRUE" : "FALSE",
        opened.scatterGather ? "TRUE" : "FALSE");
    // The order matters: on a device that isn't SCSI itself, INQUIRY too may need the translation
    // that SetTransform turns on.
    if (!SetTransform(target, path.c_str(), opened) || !Inquire(target, path.c_str(), &opened)) {
        return DEVICE_CONNECT_BLOCKED;
    }
    // Needs the INQUIRY data, so it can't come earlier. Only the low five bits are the type: 0x01
    // is a connected tape.
    if ((opened.inquiry[0] & kTypeMask) == kTypeTape &&
        ConfigDB_GetBool(true, "scsi.passthru.lockMatchingDevice")) {
        const DeviceConnectResult result =
            SCSIPassThruHostOpenMatchingSCSIDevice(target, path.c_str(), &opened);
        if (result != DEVICE_CONNECT_DONE) {
            return result;
        }
    }
    *host = std::move(opened);
    return DEVICE_CONNECT_DONE;
}

void SCSIPassThruHostIssue(const SCSIPassThruHost& host, SCSICommand* command,
                           void (*done)(SCSICommand* command)) {
    // The header counts pieces in 16 bits. With 65536 of them the count would wrap to 0, and the
    // driver would take the list itself for the data; 65535 still fit.
    if (command->dataEntries.Get().size() > UINT16_MAX) {  // more than a request can name
        SetStatus(command, SCSI_HOST_SOFTWARE_ERROR, SCSI_STATUS_GOOD);
        return done(command);
    }
    // Done owns the request from here on and frees it.
    auto* const request = new HostRequest{command, done, HeaderOf(host, command)};
    const AIOMgrError error =
        AIOMgr_Ioctl(host.device.get(), SG_IO, &request->header, 0, Done, request);
    // Another result than pending means that the manager won't call Done, so it is called here,
    // and the caller's callback runs before this returns. After a pending result the request may
    // already be freed and must not be touched.
    if (error != AIOMGR_PENDING) {
        Done(request, 0, 0, error);
    }
}
