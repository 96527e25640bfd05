// Both sides send the same message, little-endian:
//
//     offset  size  request                             reply
//     0       4     1
//     4       4     slot of the request                 the same
//     8       12    packet
//     20      3     sense key, code, qualifier          the same, of the outcome
//     24      2     0                                   bytes transferred, of which it has 16 bits
//     28      4     direction (SCSIDirection)
//     32      255                                       sense data
//     288     4                                         status
//     300     4     length of the buffer                length of the data
//     304           data for the drive                  data from the drive
//
// Replies come with the default device lock held, which completions must not hold: they take that
// of their controller, which ranks lower. So they wait for the poll loop, or for somebody who
// drains the drive.
#include "devices/cdrom/remoteCdrom.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "devices/disk/disk.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "qev/main/device/remoteDevice.h"

namespace {

enum MessageOffset : size_t {
    MESSAGE_SLOT = 4,
    MESSAGE_CDB = 8,
    MESSAGE_SENSE = 20,
    MESSAGE_TRANSFERRED = 24,
    MESSAGE_DIRECTION = 28,
    MESSAGE_STATUS = 288,
    MESSAGE_DATA_LENGTH = 300,
    MESSAGE_DATA = 304,
};

// How long a request may take, and how long when somebody waits for it while the machine is paused
// still. A client that has let one go unanswered gets less time until it answers again.
constexpr int64_t kReplyTimeoutMs = 60'000;
constexpr int64_t kCloseSessionTimeoutMs = 600'000;
constexpr int64_t kDrainTimeoutMs = 25'000;
constexpr int64_t kSilentClientTimeoutMs = 500;
constexpr int64_t kCheckIntervalMs = 1000;

struct Request {
    DiskHandle* disk = nullptr;  // null: the slot is free
    CDROMCommand* command = nullptr;
    int64_t sentMs = 0;
};
struct Answered {
    DiskHandle* disk;
    CDROMCommand* command;
    bool byEmptyDrive;
    SCSISense sense;
};

// Guarded by the default device lock.
std::array<Request, 100> remoteCDROMRing;
size_t nextSlot = 0;
std::vector<Answered> answered;
const DiskHandle* silentDrive = nullptr;  // the last one whose client has let somebody wait in vain

void CompleteAnswered(void*) {
    for (;;) {
        Answered next;
        {
            const RecLockScope lock(Device_GetDefaultLock());
            if (answered.empty()) {
                return;
            }
            next = answered.front();
            answered.erase(answered.begin());
        }
        if (next.byEmptyDrive) {
            CDROM_ProcessCommand(nullptr, next.command);
        } else {
            CDROM_Finish(next.command, next.sense);
        }
    }
}

void Answer(const Answered& answer) {
    if (answered.empty()) {
        Poll_CallbackRTime(CompleteAnswered, nullptr, 0, false, nullptr);
    }
    answered.push_back(answer);
}

void CheckLater();

int64_t NowMs() { return Hostinfo_MonotonicTimeNS() / 1'000'000; }

// Null when there is none.
Request* FindRequest(const DiskHandle* disk) {
    const auto found = std::ranges::find(remoteCDROMRing, disk, &Request::disk);
    return found == remoteCDROMRing.end() ? nullptr : &*found;
}

void GiveUp(Request* request) {
    const Request lost = std::exchange(*request, {});
    Answer({lost.disk, lost.command, true, {}});
}

// Some controllers keep the guest from running until the drive has answered, which a client that
// has hung would do for good.
void GiveUpOverdue(void*) {
    constexpr uint8_t kCloseTrackSession = 0x5B;
    bool any = false;
    for (Request& request : remoteCDROMRing) {
        if (request.disk == nullptr) {
            continue;
        }
        const int64_t timeoutMs = request.disk == silentDrive ? kSilentClientTimeoutMs
                                  : request.command->cdb[0] == kCloseTrackSession
                                      ? kCloseSessionTimeoutMs
                                      : kReplyTimeoutMs;
        if (NowMs() - request.sentMs < timeoutMs) {
            any = true;
            continue;
        }
        Log("RemoteCDROMQEV: The client of '%s' doesn't answer.\n", request.disk->name.c_str());
        silentDrive = request.disk;
        GiveUp(&request);
    }
    if (any) {
        CheckLater();
    }
}

void CheckLater() {
    Poll_CallbackRemoveRTime(GiveUpOverdue, nullptr, false);
    Poll_CallbackRTime(GiveUpOverdue, nullptr, kCheckIntervalMs * 1000, false,
                       Device_GetDefaultLock());
}

// The client numbers the outcomes of the CD-ROM library in its own way. The sense data tells more,
// where there is any.
SCSISense SenseOfStatus(uint32_t status) {
    constexpr std::pair<uint32_t, CDROMResult> kFailures[] = {{1979, CDROM_LBA_OUT_OF_RANGE},
                                                              {1982, CDROM_MEDIUM_ERROR},
                                                              {1989, CDROM_NO_MEDIA},
                                                              {1990, CDROM_MEDIA_CHANGED},
                                                              {1991, CDROM_INCOMPATIBLE_MEDIA}};
    constexpr uint32_t kWithoutSense[] = {1975, 1976, 1977, 1983, 1984, 1986, 1988};
    const auto* const row =
        std::ranges::find(kFailures, status, &std::pair<uint32_t, CDROMResult>::first);
    if (row != std::end(kFailures)) {
        return CDROMResultToSense(row->second);
    }
    return std::ranges::find(kWithoutSense, status) != std::end(kWithoutSense)
               ? SCSISense{}
               : CDROMResultToSense(CDROM_MEDIUM_ERROR);
}

uint32_t CountTransferred(const CDROMCommand& command, uint32_t dataLength, uint16_t transferred) {
    const auto size = static_cast<uint32_t>(command.buffer.size());
    const uint8_t opcode = command.cdb[0];
    if (SCSICdb_IsRead(opcode)) {  // which can exceed the 16 bits
        return std::min(dataLength, size);
    }
    if (command.direction == SCSI_DIRECTION_OUT) {
        return SCSICdb_ParseTransfer(command.cdb.data()) || transferred == 0
                   ? size
                   : std::min<uint32_t>(transferred, size);
    }
    return std::min({dataLength, uint32_t{transferred}, size});
}

}  // namespace

void RemoteCDROM_Send(DiskHandle* disk, CDROMCommand* command) {
    std::vector<uint8_t> message(MESSAGE_DATA);
    const bool sends = (command->direction == SCSI_DIRECTION_OUT ||
                        command->direction == SCSI_DIRECTION_UNKNOWN) &&
                       !command->buffer.empty();
    StoreLittleEndian<uint32_t>(&message[0], 1);
    std::copy_n(command->cdb.begin(), kATAPIPacketLength, &message[MESSAGE_CDB]);
    message[MESSAGE_SENSE] = command->sense.key;
    message[MESSAGE_SENSE + 1] = command->sense.asc;
    message[MESSAGE_SENSE + 2] = command->sense.ascq;
    StoreLittleEndian<uint32_t>(&message[MESSAGE_DIRECTION], command->direction);
    StoreLittleEndian(&message[MESSAGE_DATA_LENGTH], static_cast<uint32_t>(command->buffer.size()));
    if (sends) {
        message.insert(message.end(), command->buffer.begin(), command->buffer.end());
    }

    const RecLockScope lock(Device_GetDefaultLock());
    Request& request = remoteCDROMRing[nextSlot];
    if (request.disk != nullptr) {
        GUEST_LOG("RemoteCDROMQEV: We've overloaded the cdrom ring buffer\n");
        return Answer({disk, command, true, {}});
    }
    if (std::ranges::all_of(remoteCDROMRing, [](const Request& r) { return r.disk == nullptr; })) {
        CheckLater();
    }
    request = {disk, command, NowMs()};
    StoreLittleEndian(&message[MESSAGE_SLOT], static_cast<uint32_t>(nextSlot));
    nextSlot = (nextSlot + 1) % remoteCDROMRing.size();
    RemoteDevice_SendData(disk, 0, message);
}

void RemoteCDROM_Drain(DiskHandle* disk) {
    for (;;) {
        CompleteAnswered(nullptr);
        const RecLockScope lock(Device_GetDefaultLock());
        Request* const request = FindRequest(disk);
        if (request == nullptr) {
            break;
        }
        // A guest that drains the drive by a reset has waited before.
        const int64_t leftMs = request->sentMs +
                               (disk == silentDrive ? kSilentClientTimeoutMs : kDrainTimeoutMs) -
                               NowMs();
        const bool received =
            RemoteDevice_Wait(disk, static_cast<int>(std::max<int64_t>(leftMs, 1)));
        if (request->disk == disk && (!received || leftMs <= 0)) {
            GiveUp(request);
            silentDrive = disk;
        }
    }
    CompleteAnswered(nullptr);
}

void RemoteCDROM_Disconnect(DiskHandle* disk) {
    const RecLockScope lock(Device_GetDefaultLock());
    silentDrive = silentDrive == disk ? nullptr : silentDrive;
    while (Request* const request = FindRequest(disk)) {
        GiveUp(request);
    }
}

void RemoteCDROMQEV_Callback(DiskHandle* disk, std::span<const uint8_t> message) {
    if (message.size() < MESSAGE_DATA) {
        GUEST_LOG("RemoteCDROMQEV: Msg from remote device too short (len %d)\n",
                  static_cast<int>(message.size()));
        return;
    }
    const auto slot = LoadLittleEndian<uint32_t>(&message[MESSAGE_SLOT]);
    if (slot >= remoteCDROMRing.size()) {
        GUEST_LOG("RemoteCDROMQEV: Bogus msg from Remote Device: %u\n", slot);
        return;
    }
    if (remoteCDROMRing[slot].disk != disk) {
        GUEST_LOG("RemoteCDROMQEV: Bogus msg from Remote Device: %u %s\n", slot,
                  remoteCDROMRing[slot].disk == nullptr ? "NULL." : "of another device");
        return;
    }
    silentDrive = silentDrive == disk ? nullptr : silentDrive;
    CDROMCommand* const command = std::exchange(remoteCDROMRing[slot], {}).command;
    SCSISense sense = {message[MESSAGE_SENSE], message[MESSAGE_SENSE + 1],
                       message[MESSAGE_SENSE + 2]};
    if (sense.key == SCSI_KEY_NO_SENSE) {
        const SCSISense failure =
            SenseOfStatus(LoadLittleEndian<uint32_t>(&message[MESSAGE_STATUS]));
        sense = failure.key == SCSI_KEY_NO_SENSE ? sense : failure;
    }
    if (sense.key == SCSI_KEY_NO_SENSE) {
        const std::span<const uint8_t> data = message.subspan(MESSAGE_DATA);
        const uint32_t length = std::min(LoadLittleEndian<uint32_t>(&message[MESSAGE_DATA_LENGTH]),
                                         static_cast<uint32_t>(data.size()));
        command->numBytes = CountTransferred(
            *command, length, LoadLittleEndian<uint16_t>(&message[MESSAGE_TRANSFERRED]));
        if (command->direction != SCSI_DIRECTION_OUT) {
            std::copy_n(data.begin(), command->numBytes, command->buffer.begin());
        }
    }
    Answer({disk, command, false, sense});
}
