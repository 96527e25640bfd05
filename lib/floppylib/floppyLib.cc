// The table of commands, the results of those that move data, and what all media have in common.
#include "lib/floppylib/floppyLib.h"

#include <linux/fd.h>

#include <algorithm>

#include "lib/log/log.h"

namespace {

using enum FloppyOperation;

constexpr uint8_t kMultiTrack = 0x80;  // in a command's code

// The first row stands for every code that isn't listed, those for FM recording among them.
constexpr FloppyCommandInfo floppyCommandInfo[] = {
    {0xFF, 1, 1, Invalid},      {0x03, 3, 0, Specify},        {0x04, 2, 1, SenseDriveStatus},
    {0x07, 2, 0, Recalibrate},  {0x08, 1, 2, SenseInterrupt}, {0x0E, 1, 10, DumpRegisters},
    {0x0F, 3, 0, Seek},         {0x10, 1, 1, Version},        {0x12, 2, 0, Perpendicular},
    {0x13, 4, 0, Configure},    {0x14, 1, 1, Unlock},         {0x18, 1, 1, Invalid},
    {0x42, 9, 7, ReadTrack},    {0x4A, 2, 7, ReadId},         {0x4D, 6, 7, Format},
    {0x8F, 3, 0, SeekOutward},  {0x94, 1, 1, Lock},           {0x45, 9, 7, Write},
    {0xC5, 9, 7, Write},        {0x46, 9, 7, Read},           {0xC6, 9, 7, Read},
    {0xC9, 9, 7, WriteDeleted}, {0xCC, 9, 7, ReadDeleted},    {0xCF, 3, 0, SeekInward},
    {0xD1, 9, 7, Scan},         {0xD6, 9, 7, Verify},         {0x66, 9, 7, Read},
    {0xE6, 9, 7, Read},         {0xF1, 9, 7, Scan},           {0xF6, 9, 7, Verify},
};

}  // namespace

// The code must match a row in full, option bits included: 0x46 and 0xC6 both read, but each needs
// its own row, and 0x06 gets the first row.
const FloppyCommandInfo& FloppyLib_CommandInfo(uint8_t code) {
    const auto* const row = std::ranges::find(floppyCommandInfo, code, &FloppyCommandInfo::code);
    return row == std::end(floppyCommandInfo) ? floppyCommandInfo[0] : *row;
}

// The command must be a reference into the table, as FloppyLib_CommandInfo returns it; a copy has
// no row. Remote clients see these numbers, so a row put in the middle would shift those behind
// it.
uint32_t FloppyLib_CommandRow(const FloppyCommandInfo& command) {
    return static_cast<uint32_t>(&command - floppyCommandInfo);
}

// Flags for the raw commands of Linux's floppy driver. Reading an ID takes no seek, as it tells
// what passes under the head.
uint32_t FloppyLib_RawFlags(FloppyOperation operation) {
    constexpr uint32_t kAlways = FD_RAW_INTR | FD_RAW_NEED_DISK;
    constexpr uint32_t kOnTrack = kAlways | FD_RAW_NEED_SEEK;
    switch (operation) {
        case ReadId:
            return kAlways;
        case ReadTrack:
            return kOnTrack | FD_RAW_READ;
        case ReadDeleted:
        case Scan:
            return kOnTrack | FD_RAW_SPIN | FD_RAW_READ;
        case Format:
        case WriteDeleted:
            return kOnTrack | FD_RAW_SPIN | FD_RAW_WRITE;
        // Compares on the disk without moving data to or from the host, so neither direction is
        // set.
        case Verify:
            return kOnTrack;
        default:
            return 0;
    }
}

// Numbers above 3 fall back to the first drive: 2 gives /dev/fd2, 5 gives /dev/fd0.
std::string FloppyLib_DriveDevicePath(unsigned number) {
    return "/dev/fd" + std::to_string(number <= FLOPPY_SELECT_UNIT ? number : 0);
}

// Failures keep the cylinder, head and sector of the parameters; success moves them on by the
// length of the request.
void FloppyLib_SetResults(FloppyRequest* request, FloppyResult result) {
    const auto& parameters = request->parameters;
    uint8_t st0 = request->Selection(), st1 = 0, st2 = 0;
    uint8_t cylinder = parameters[FLOPPY_CYLINDER];
    uint8_t head = parameters[FLOPPY_HEAD];
    uint8_t sector = parameters[FLOPPY_SECTOR];
    switch (result) {
        case FloppyResult::NotWritable:
            st0 |= ST0_ABNORMAL;
            st1 = ST1_NOT_WRITABLE;
            break;
        case FloppyResult::MissingAddressMark:
            st0 |= ST0_ABNORMAL;
            st1 = ST1_MISSING_ADDRESS_MARK;
            st2 = ST2_MISSING_DATA_MARK;
            break;
        case FloppyResult::Success: {
            const uint32_t last = parameters[FLOPPY_END_OF_TRACK];
            // The sector behind the last one moved, still counted from the start of the first
            // track, so it can exceed the track's end.
            const uint32_t next = sector + request->length / kFloppySectorBytes;
            // Sectors count from 1, so a remainder of 0 means the last sector. With 18 per track,
            // 18 stays 18 and 19 becomes 1. The test for 0 comes first to avoid dividing by it.
            sector = static_cast<uint8_t>(last == 0 || next % last == 0 ? last : next % last);
            if (next <= last) {
                break;
            }
            // Without the multi-track bit, passing the end leads to the next cylinder on the same
            // head. With it, head 0 goes on to head 1: one sector from 18 ends at head 1, sector
            // 1. From head 1, or after 36 sectors from sector 1, where next is 37, it is the next
            // cylinder and head 0.
            if ((parameters[FLOPPY_CODE] & kMultiTrack) == 0) {
                cylinder++;
            } else if (head == 1 || next > 2 * last) {
                cylinder++;
                head = 0;
            } else {
                head = 1;
            }
        }
    }
    request->results = {st0, st1, st2, cylinder, head, sector, kFloppySizeCode};
}

std::optional<uint64_t> FloppyLib_FindSector(const FloppyLibDrive& drive, uint32_t cylinder,
                                             uint32_t head, uint32_t sector) {
    const FloppyGeometry& geometry = drive.geometry;
    if (cylinder >= geometry.cylinders || head >= geometry.heads || sector < 1 ||
        sector > geometry.sectors) {
        return {};
    }
    // Both heads of a cylinder come before the next cylinder. With 2 heads and 18 sectors,
    // cylinder 1, head 0, sector 1 is on track 2, at 36 * 512 = 18432.
    const uint64_t track = cylinder * geometry.heads + head;
    return (track * geometry.sectors + sector - 1) * kFloppySectorBytes;
}

AIOMgrError FloppyLib_ReadWrite(FloppyLibDrive* drive, bool write, uint64_t offset,
                                std::span<uint8_t> data) {
    // An empty span is a normal case: PrepareRead returns one for an empty image.
    if (data.empty()) {
        return AIOMGR_SUCCESS;
    }
    // The entry can live on the stack because the call blocks until the transfer is over.
    const iovec entry = {data.data(), data.size()};
    return AIOMgr_Queue(
        drive->file.get(),
        {.entries = {&entry, 1}, .write = write, .offset = offset, .size = data.size()});
}

// Leaves the drive empty even if closing fails, which gives just a warning. The geometry and
// position stay as they were.
void FloppyLib_Disconnect(FloppyLibDrive* drive) {
    if (drive->file != nullptr) {
        // The release keeps the pointer from closing the handle a second time.
        if (const AIOMgrError error = AIOMgr_Close(drive->file.release());
            error != AIOMGR_SUCCESS) {
            Warning("FLOPPYLIB-LIB  : %s: syserror %s.\n", "Close", AIOMgr_Err2String(error));
        }
    }
    drive->ops = nullptr;
    // Data cached from this disk must not be served for the next one.
    drive->cache = {};
}
