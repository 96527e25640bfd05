// The answers of the emulated drive, command by command.
#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/cdromlib/cdromInt.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/user/msg.h"

namespace {

constexpr uint8_t kSingleSpeed = 176;  // kB a second

bool IsOneOf(uint8_t opcode, std::initializer_list<uint8_t> opcodes) {
    return std::ranges::find(opcodes, opcode) != opcodes.end();
}

bool StopsAudio(uint8_t opcode) {
    return IsOneOf(opcode, {SCSI_START_STOP_UNIT, SCSI_SEEK_10, SCSI_READ_HEADER,
                            SCSI_PLAY_AUDIO_10, SCSI_PLAY_AUDIO_MSF, SCSI_READ_CD_MSF,
                            SCSI_SET_CD_SPEED, SCSI_PLAY_CD, SCSI_READ_CD});
}

bool NeedsMedium(uint8_t opcode) {
    return SCSICdb_IsRead(opcode) ||
           IsOneOf(opcode, {SCSI_READ_CAPACITY, SCSI_READ_SUBCHANNEL, SCSI_READ_TOC,
                            SCSI_PLAY_AUDIO_10, SCSI_PLAY_AUDIO_MSF, SCSI_PAUSE_RESUME,
                            SCSI_READ_DVD_STRUCTURE, SCSI_READ_CD_MSF, SCSI_READ_CD});
}

CDROMEmulatedBackend* BackendOf(const CDROMCommand& command) {
    return command.handle == nullptr
               ? nullptr
               : static_cast<CDROMEmulatedBackend*>(command.handle->backend.get());
}

uint16_t AllocationLength(const CDROMCommand& command, size_t offset = 7) {
    return LoadBigEndian<uint16_t>(&command.cdb[offset]);
}

CDROMAddress AddressAt(const CDROMCommand& command, size_t offset) {
    return {command.cdb[offset], command.cdb[offset + 1], command.cdb[offset + 2]};
}

std::optional<uint32_t> Capacity(const CDROMCommand& command) {
    return command.handle == nullptr ? std::nullopt : BackendOf(command)->ReadCapacity();
}

void WithMedium(CDROMCommand* command, CDROMEmulatedBackend::Continuation next) {
    if (command->handle == nullptr) {
        next(command, CDROM_NO_MEDIA);
    } else {
        BackendOf(*command)->EnsureMedia(command, next);
    }
}

void EnsureMedium(CDROMCommand* command) {
    if (!NeedsMedium(command->cdb[0])) {
        CDROMEmulateCommand(command, CDROM_OK);
    } else {
        WithMedium(command, CDROMEmulateCommand);
    }
}

// ---- The drive ---------------------------------------------------------------------------------

void Inquiry(CDROMCommand* command) {
    constexpr std::string_view kIdentity = "NECZorvaZorvan IDE CDR001.00";
    uint8_t data[36] = {SCSI_TYPE_CDROM, 0x80, 2, 2, sizeof data - 5};  // removable, SCSI-2
    std::ranges::copy(kIdentity, data + 8);
    CDROM_FinishWithData(command, data, command->cdb[4]);
}

struct Feature {
    uint16_t code;
    bool needsMedium;  // else it is always current
    uint8_t length;
    uint8_t data[8];
};
constexpr uint8_t kProfileDVDROM = 0x10;
constexpr Feature kFeatures[] = {
    {0x0000, false, 4, {0, kProfileDVDROM}},    // the profiles
    {0x0001, false, 4, {0, 0, 0, 2}},           // core: an ATAPI device
    {0x0002, false, 4, {}},                     // morphing
    {0x0003, false, 4, {0x29}},                 // removable: a tray that ejects and locks
    {0x0010, true, 8, {0, 0, 8, 0, 0, 16, 1}},  // random readable: 2,048 bytes, 16 in a block
    {0x001F, true, 0, {}},                      // reads DVDs
    {0x0100, false, 0, {}},                     // power management
    {0x0105, false, 0, {}},                     // time-outs
    {0x0107, true, 0, {}},                      // streaming
    {0xFF80, false, 4, {'K', 'O', 'B', 'T'}},   // the vendor's
};

void GetConfiguration(CDROMCommand* command) {
    enum Selection { kAll, kCurrentOnes, kOne, kReserved };
    constexpr uint8_t kCurrent = 0x01, kPersistent = 0x02;
    const unsigned selection = command->cdb[1] & 3;
    const auto first = LoadBigEndian<uint16_t>(&command->cdb[2]);
    GUEST_LOG("CDROM: Emulate GET CONFIGURATION RT %u starting feature %u\n", selection, first);
    if (selection == kReserved) {
        return CDROM_Finish(command, kSenseInvalidFieldInCdb);
    }
    const bool present = command->handle && command->handle->physState == CDROM_PHYS_PRESENT;
    std::vector<uint8_t> data(8);
    data[7] = present ? kProfileDVDROM : 0;
    for (const Feature& feature : kFeatures) {
        const uint8_t flags =
            feature.needsMedium ? (present ? kCurrent : 0) : kCurrent | kPersistent;
        if (feature.code < first || (selection == kCurrentOnes && flags == 0)) {
            continue;
        }
        data.insert(data.end(), {static_cast<uint8_t>(feature.code >> 8),
                                 static_cast<uint8_t>(feature.code), flags, feature.length});
        const auto body = data.insert(data.end(), feature.data, feature.data + feature.length);
        if (&feature == kFeatures && present) {
            body[2] = kCurrent;  // the profile's own flag
        }
        if (selection == kOne) {
            break;
        }
    }
    StoreBigEndian(data.data(), data.size() - 4, 4);
    CDROM_FinishWithData(command, data, AllocationLength(*command));
}

void GetEventStatus(CDROMCommand* command) {
    CDROMHandle* const handle = command->handle;
    if (!CDROM_IsPolling(*command)) {
        return CDROMNotImplemented(command);
    }
    CDROMEvent event = CDROM_GetIdleEvent(*command);
    if (CDROM_AsksFor(*command, CDROM_CLASS_MEDIA)) {
        const CDROMMediaEvent code =
            handle == nullptr ? CDROM_EVENT_NONE
                              : std::exchange(handle->pendingMediaEvent, CDROM_EVENT_NONE);
        const bool present = handle != nullptr && handle->physState == CDROM_PHYS_PRESENT;
        if (event.eventClass != CDROM_CLASS_OPERATION || code != CDROM_EVENT_NONE) {
            event = {CDROM_CLASS_MEDIA, code,
                     present ? CDROM_STATUS_PRESENT : CDROM_STATUS_TRAY_OPEN};
        }
        if (handle != nullptr) {
            CDROMProbeMedia(handle);  // for the next poll
        }
    }
    CDROM_FinishWithEvent(command, event);
}

void GetPerformance(CDROMCommand* command) {
    constexpr uint8_t kWrite = 0x04, kExceptions = 0x03;  // of CDB byte 1
    const uint8_t exceptions = command->cdb[1] & kExceptions;
    const bool wantsExceptions = exceptions == 1 || exceptions == 2;
    uint8_t data[24] = {};
    data[4] = ((command->cdb[1] & kWrite) != 0 ? 2 : 0) | (wantsExceptions ? 1 : 0);
    const size_t length = wantsExceptions || AllocationLength(*command, 8) == 0 ? 8 : sizeof data;
    if (const std::optional<uint32_t> blocks = Capacity(*command)) {
        StoreBigEndian<uint32_t>(data + 12, kSingleSpeed);
        StoreBigEndian(data + 16, std::max(*blocks, 1u) - 1);
        StoreBigEndian<uint32_t>(data + 20, kSingleSpeed);
    }
    StoreBigEndian(data, length - 4, 4);
    CDROM_FinishWithData(command, data, length);
}

// ---- Mode pages --------------------------------------------------------------------------------

constexpr uint8_t kPageCapabilities = 0x2A;
constexpr uint8_t kPageAll = 0x3F;

// Each begins with its code and the length of the rest.
constexpr uint8_t kModePages[][32] = {
    {0x01, 6, 0, 1},  // error recovery: one retry
    {0x02, 14},       // disconnect and reconnect
    {0x09, 8},
    {0x0A, 10},  // control
    {0x0D, 6, 0, 0, 0, kCDROMSecondsPerMinute, 0, kCDROMFramesPerSecond},
    // Audio control: the first two ports at full volume.
    {0x0E, 14, 0x04, 0, 0, 0x80, 0, kCDROMFramesPerSecond, 1, 0xFF, 2, 0xFF, 4, 0, 8, 0},
    {0x1A, 10},  // power condition
    {0x1D, 8},
    // What it reads and writes, its tray, then speeds, volume levels and the buffer's size.
    {kPageCapabilities,
     30,
     0x3F,
     0x37,
     0xF1,
     0x43,
     0x29,
     0,
     0,
     kSingleSpeed,
     0,
     2,
     0,
     32,
     0,
     kSingleSpeed,
     0,
     0,
     0,
     kSingleSpeed,
     0,
     kSingleSpeed,
     0,
     0,
     0,
     0,
     0,
     0,
     0,
     kSingleSpeed},
};

void CDROMEmulateModeSense(CDROMCommand* command, CDROMResult medium) {
    constexpr uint8_t kClosedAndEmpty = 0x70, kLocked = 0x02, kChangeable = 1;
    const auto& cdb = command->cdb;
    const bool isShort = cdb[0] == SCSI_MODE_SENSE_6;
    const uint8_t wanted = cdb[2] & kPageAll;
    const size_t lengthWidth = isShort ? 1 : 2, headerLength = isShort ? 4 : 8;
    std::vector<uint8_t> data(headerLength);
    data[lengthWidth] = medium == CDROM_NO_MEDIA || medium == CDROM_MEDIA_CHANGED
                            ? kClosedAndEmpty
                            : BackendOf(*command)->MediumType();
    for (const uint8_t* page : kModePages) {
        if (wanted != kPageAll && wanted != page[0]) {
            continue;
        }
        const auto start = data.insert(data.end(), page, page + 2 + page[1]);
        if (cdb[2] >> 6 == kChangeable) {
            std::fill(start + 2, data.end(), 0);
        } else if (page[0] == kPageCapabilities && command->handle &&
                   command->handle->guestLocked) {
            start[6] |= kLocked;
        }
    }
    if (data.size() == headerLength) {
        GUEST_LOG("CDROM: Mode Sense for Unsupported Page 0x%X\n", wanted);
        return CDROM_Finish(command, kSenseInvalidFieldInCdb);
    }
    StoreBigEndian(data.data(), data.size() - lengthWidth, lengthWidth);
    CDROM_FinishWithData(command, data, isShort ? cdb[4] : AllocationLength(*command));
}

void ModeSense(CDROMCommand* command) {
    constexpr uint8_t kSavedValues = 3;
    if (command->cdb[2] >> 6 == kSavedValues) {
        GUEST_LOG("CDROM: Mode Sense Saved Parameters not Supported\n");
        return CDROM_Finish(command, kSenseSavingNotSupported);
    }
    WithMedium(command, CDROMEmulateModeSense);
}

// The parameters are taken and ignored.
void AcceptParameters(CDROMCommand* command, size_t length) {
    command->numBytes = static_cast<uint32_t>(std::min(length, command->buffer.size()));
    CDROM_Finish(command);
}

void SetStreaming(CDROMCommand* command) {
    constexpr size_t kDescriptorLength = 28;
    constexpr uint8_t kExact = 0x02;
    if (command->buffer.size() != kDescriptorLength || (command->buffer[0] & kExact) != 0) {
        return CDROM_Finish(command, kSenseInvalidParameter);
    }
    AcceptParameters(command, kDescriptorLength);
}

// ---- The tray ----------------------------------------------------------------------------------

void StartStopUnit(CDROMCommand* command) {
    const uint8_t request = command->cdb[4];
    const bool start = (request & 1) != 0, loadOrEject = (request & 2) != 0;
    if (request >> 4 != 0) {  // a power condition
        CDROM_Finish(command);
    } else if (command->handle == nullptr) {
        CDROM_Finish(command, start && !loadOrEject ? kSenseNoMedium : SCSISense{});
    } else {
        BackendOf(*command)->StartStopUnit(command, loadOrEject, start);
    }
}

// ---- The disc ----------------------------------------------------------------------------------

void ReadCapacity(CDROMCommand* command) {
    const std::optional<uint32_t> blocks = Capacity(*command);
    if (!blocks) {
        return CDROM_Finish(command, kSenseNoReferencePosition);
    }
    uint8_t data[8];
    StoreBigEndian(data, std::max(*blocks, 1u) - 1);  // an empty image has no last block to name
    StoreBigEndian(data + 4, kCDROMSectorSize);
    CDROM_FinishWithData(command, data, command->buffer.size() >= sizeof data ? sizeof data : 0);
}

void CDROMReadDone(CDROMCommand* command, CDROMResult result) {
    CDROMHandle* const handle = command->handle;
    if (result == CDROM_LBA_OUT_OF_RANGE && CDROM_IsImage(handle) && cdromOpt.warnOnReadBeyondEnd &&
        !std::exchange(handle->beyondEndWarned, true)) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.cdrom.beyondEndOfImage)The guest attempted to read beyond "
                          "the end of a disc image. The image at %s might be incomplete or "
                          "corrupt.\n",
                          handle->name.c_str());
    }
    CDROM_Finish(command, CDROMResultToSense(result));
}

void Read(CDROMCommand* command) {
    const SCSITransfer transfer = *SCSICdb_ParseTransfer(command->cdb.data());
    const auto count = static_cast<uint32_t>(
        std::min<size_t>(transfer.numBlocks, command->buffer.size() / kCDROMSectorSize));
    command->numBytes = count * kCDROMSectorSize;
    if (count == 0) {
        return CDROM_Finish(command);
    }
    BackendOf(*command)->ReadSectors(command, static_cast<uint32_t>(transfer.firstBlock), count,
                                     CDROMReadDone);
}

void ReadCDByAddress(CDROMCommand* command) {
    const uint32_t start = CDROMAddressToBlock(AddressAt(*command, 3));
    const auto count = static_cast<int32_t>(CDROMAddressToBlock(AddressAt(*command, 6)) - start);
    if (count < 0) {
        return CDROM_Finish(command, kSenseInvalidFieldInCdb);
    }
    BackendOf(*command)->ReadCD(command, start, static_cast<uint32_t>(count));
}

// A complete disc of one session with one track, which can't be written on.
void ReadDiscInformation(CDROMCommand* command) {
    if (command->handle == nullptr) {
        return CDROM_Finish(command, kSenseNoMedium);
    }
    uint8_t data[34] = {0, sizeof data - 2, 0x0E, 1, 1, 1, 1};
    StoreBigEndian<uint32_t>(data + 16, 0xFFFFFF);  // no next lead-in
    StoreBigEndian<uint32_t>(data + 20, 0xFFFFFF);  // and no later lead-out
    CDROM_FinishWithData(command, data, AllocationLength(*command));
}

// The physical format of the smallest kind of disc that holds the blocks.
void ReadDiscStructure(CDROMCommand* command) {
    struct Format {
        uint32_t maxBlocks;
        uint8_t description[4];  // book type, size and rate, layers, density
        bool twoLayers;
    };
    constexpr uint32_t kLargestCD = 399'999, kFirstSector = 0x30000, kLastOfTwoLayers = 0xFAFFFF;
    constexpr Format kFormats[] = {{2'349'999, {0x25, 0x0F, 0x02, 0x00}, false},
                                   {4'299'999, {0xE1, 0x0F, 0x32, 0x10}, true},
                                   {0x1EFFFFF, {0x61, 0x0F, 0x32, 0x64}, true}};
    const auto& cdb = command->cdb;
    if ((cdb[1] & 0x0F) != 0 || LoadBigEndian<uint32_t>(&cdb[2]) != 0 || cdb[7] != 0 ||
        cdb[11] != 0) {
        return CDROM_Finish(command, kSenseInvalidFieldInCdb);
    }
    const std::optional<uint32_t> blocks = Capacity(*command);
    if (!blocks) {
        return CDROM_Finish(command, kSenseNoMedium);
    }
    const auto format =
        std::ranges::find_if(kFormats, [&](const Format& row) { return *blocks <= row.maxBlocks; });
    if (*blocks <= kLargestCD || format == std::end(kFormats)) {
        return CDROM_Finish(command, kSenseInvalidFieldInCdb);
    }
    uint8_t data[4 + kCDROMSectorSize] = {};
    StoreBigEndian(data, sizeof data - 2, 2);
    std::ranges::copy(format->description, data + 4);
    StoreBigEndian(data + 8, kFirstSector);
    StoreBigEndian(data + 12, format->twoLayers ? kLastOfTwoLayers : kFirstSector + *blocks - 1);
    StoreBigEndian(data + 16, format->twoLayers ? kFirstSector + (*blocks + 31) / 32 * 16 - 1 : 0);
    CDROM_FinishWithData(command, data, AllocationLength(*command, 8));
}

// ---- Audio -------------------------------------------------------------------------------------

void PlayAudio(CDROMCommand* command) {
    const auto first = LoadBigEndian<uint32_t>(&command->cdb[2]);
    const uint16_t count = AllocationLength(*command);
    if (count == 0) {
        CDROM_Finish(command);
    } else if (first == UINT32_MAX) {  // from where the head is
        CDROMNotImplemented(command);
    } else {
        BackendOf(*command)->PlayMSF(command, CDROMBlockToAddress(first),
                                     CDROMBlockToAddress(first + count));
    }
}

void PlayAudioByAddress(CDROMCommand* command) {
    constexpr CDROMAddress kWhereTheHeadIs = {0xFF, 0xFF, 0xFF};
    const CDROMAddress start = AddressAt(*command, 3), end = AddressAt(*command, 6);
    if (start == end) {
        CDROM_Finish(command);
    } else if (start == kWhereTheHeadIs) {
        CDROMNotImplemented(command);
    } else {
        BackendOf(*command)->PlayMSF(command, start, end);
    }
}

}  // namespace

void CDROMFinishTestUnitReady(CDROMCommand* command, SCSISense sense) {
    CDROM_Finish(command, CDROMUpdatePhysStateFromSense(command->handle, sense));
}

void CDROMEmulatedBackend::TestUnitReady(CDROMCommand* command) {
    EnsureMedia(command, [](CDROMCommand* tested, CDROMResult medium) {
        CDROMFinishTestUnitReady(tested, CDROMResultToSense(medium));
    });
}

void CDROMEmulateTestUnitReady(CDROMCommand* command) {
    if (command->handle == nullptr) {
        return CDROM_Finish(command, kSenseNoMedium);
    }
    BackendOf(*command)->TestUnitReady(command);
}

void CDROMEmulate(CDROMCommand* command) {
    if (command->handle != nullptr && command->handle->audioStatus == CDROM_AUDIO_PLAYING &&
        StopsAudio(command->cdb[0])) {
        BackendOf(*command)->StopPlay(command, EnsureMedium);
    } else {
        EnsureMedium(command);
    }
}

void CDROMEmulatedBackend::Process(CDROMCommand* command) { CDROMEmulate(command); }

// Commands that need a medium come here with a handle, or with a failure in `medium`.
void CDROMEmulateCommand(CDROMCommand* command, CDROMResult medium) {
    const auto& cdb = command->cdb;
    const uint32_t length = SCSICdb_GetGroupLength(cdb[0]);
    if (length > kATAPIPacketLength || length > command->cdbLength) {
        return CDROM_Finish(command, kSenseInvalidOpcode);
    }
    if (medium != CDROM_OK && cdb[0] != SCSI_READ_6) {
        const bool anyIsNoMedium = SCSICdb_IsRead(cdb[0]) || cdb[0] == SCSI_READ_DVD_STRUCTURE;
        return CDROM_Finish(command, anyIsNoMedium ? kSenseNoMedium : CDROMResultToSense(medium));
    }
    CDROMEmulatedBackend* const backend = BackendOf(*command);
    switch (cdb[0]) {
        case SCSI_TEST_UNIT_READY:
            return CDROMEmulateTestUnitReady(command);
        case SCSI_INQUIRY:
            return Inquiry(command);
        case SCSI_GET_CONFIGURATION:
            return GetConfiguration(command);
        case SCSI_GET_EVENT_STATUS:
            return GetEventStatus(command);
        case SCSI_GET_PERFORMANCE:
            return GetPerformance(command);
        case SCSI_MECHANISM_STATUS:
            return CDROM_FinishWithData(command, std::array<uint8_t, 8>{},
                                        AllocationLength(*command, 8));
        case SCSI_MODE_SENSE_6:
        case SCSI_MODE_SENSE_10:
            return ModeSense(command);
        case SCSI_MODE_SELECT_6:
            return AcceptParameters(command, cdb[4]);
        case SCSI_MODE_SELECT_10:
            return AcceptParameters(command, AllocationLength(*command));
        case SCSI_SET_STREAMING:
            return SetStreaming(command);
        case SCSI_SET_CD_SPEED:  // there is no speed for writing
            return CDROM_Finish(command, AllocationLength(*command, 4) == 0
                                             ? SCSISense{}
                                             : kSenseInvalidFieldInCdb);
        case SCSI_START_STOP_UNIT:
            return StartStopUnit(command);
        case SCSI_PREVENT_ALLOW_REMOVAL:
            return backend == nullptr ? CDROM_Finish(command)
                                      : backend->PreventAllow(command, (cdb[4] & 1) != 0);
        case SCSI_LOAD_UNLOAD_MEDIUM:
            GUEST_WARNING("CDROM: We are not a CD Changer.\n");
            return CDROM_Finish(command, kSenseInvalidFieldInCdb);
        case SCSI_READ_CAPACITY:
            return ReadCapacity(command);
        case SCSI_READ_10:
        case SCSI_READ_12:
            return Read(command);
        case SCSI_READ_CD:
            return backend->ReadCD(command, LoadBigEndian<uint32_t>(&cdb[2]),
                                   LoadBigEndian<uint32_t>(&cdb[6], 3));
        case SCSI_READ_CD_MSF:
            return ReadCDByAddress(command);
        case SCSI_READ_TOC:
            return backend->ReadTOC(command);
        case SCSI_READ_SUBCHANNEL:
            return backend->ReadSubchannel(command);
        case SCSI_READ_DISC_INFORMATION:
            return ReadDiscInformation(command);
        case SCSI_READ_DVD_STRUCTURE:
            return ReadDiscStructure(command);
        case SCSI_PLAY_AUDIO_10:
            return PlayAudio(command);
        case SCSI_PLAY_AUDIO_MSF:
            return PlayAudioByAddress(command);
        case SCSI_PAUSE_RESUME:
            return backend->PauseResume(command, (cdb[8] & 1) != 0);
        case SCSI_SCAN:
        case SCSI_PLAY_CD:
            GUEST_WARNING("CDROM: Command 0x%X not implemented.\n", cdb[0]);
            return CDROMNotImplemented(command);
        case SCSI_SEEK_10:
        case SCSI_STOP_PLAY:
        case SCSI_SET_READ_AHEAD:
            return CDROM_Finish(command);
        case SCSI_READ_HEADER:
        case SCSI_READ_TRACK_INFORMATION:
            return CDROM_Finish(command, kSenseInvalidOpcode);
        default:
            GUEST_LOG("CDROM: Unknown command 0x%X.\n", cdb[0]);
            return CDROM_Finish(command, kSenseInvalidOpcode);
    }
}
