// Lookups in the table of all operation codes, and the codecs for transfers and sense data.
#include "lib/scsiCdb/scsiCdb.h"

#include <algorithm>

#include "lib/misc/encoding/bigEndian.h"
#include "lib/panic/panic.h"

namespace {

// How the length of the data phase follows from a CDB.
struct LengthRule {
    enum Kind : uint8_t {
        kUnknown,
        kBytes,
        kBlocks,
        kBlocksIfCompared,  // VERIFY moves data only with BYTCHK
        kFormatUnit,
        kGetPerformance,
        kReadCd,
    };
    Kind kind;
    uint8_t offset;   // of the big-endian field
    uint8_t width;    // 0: there is no field
    uint16_t ifZero;  // what counts when the field is 0 or absent
};

struct Row {
    const char* name;
    SCSIDirection direction;
    LengthRule length;
};

#define CDB(opcode, name, direction, kind, offset, width, ifZero) \
    {name, SCSI_DIRECTION_##direction, {LengthRule::k##kind, offset, width, ifZero}},
constexpr Row scsiCdbTable[] = {
#include "lib/scsiCdb/scsiCdbTable.inc"
};
#undef CDB
static_assert(std::size(scsiCdbTable) == 256);

constexpr uint8_t kByteCheck = 0x02;  // of byte 1
constexpr uint32_t kShortBlockMask = 0x1FFFFF;

int64_t FormatUnitLength(const uint8_t* cdb, std::span<const uint8_t> parameters) {
    constexpr uint8_t kFormatData = 0x10, kLongList = 0x20, kListFormat = 0x07;  // of CDB byte 1
    constexpr uint8_t kInitPattern = 0x08;  // of parameter byte 1
    constexpr uint8_t kReservedFormat = 2, kRewritableCdFormat = 7;
    if ((cdb[1] & kFormatData) == 0) {
        return 0;
    }
    if ((cdb[1] & kListFormat) == kReservedFormat) {
        return -1;
    }
    if ((cdb[1] & kListFormat) == kRewritableCdFormat) {
        return 16;
    }
    const bool longHeader = (cdb[1] & kLongList) != 0;
    int64_t length = longHeader ? 8 : 4;
    if (std::ssize(parameters) < length) {
        return length;
    }
    length += longHeader ? LoadBigEndian<uint32_t>(&parameters[4])
                         : LoadBigEndian<uint16_t>(&parameters[2]);
    if ((parameters[1] & kInitPattern) != 0) {
        length += 4 + (parameters.size() < 8 ? 0 : LoadBigEndian<uint16_t>(&parameters[6]));
    }
    return length;
}

int64_t GetPerformanceLength(const uint8_t* cdb, std::span<const uint8_t> parameters) {
    constexpr int64_t kDescriptorSizes[] = {16, 6, 6, 16};
    if (parameters.size() >= 4) {
        return int64_t{LoadBigEndian<uint32_t>(parameters.data())} + 4;
    }
    return 8 + LoadBigEndian<uint16_t>(cdb + 8) * kDescriptorSizes[cdb[1] & 3];
}

// The value of the rule's field.
uint32_t LengthField(const uint8_t* cdb) {
    const LengthRule& rule = scsiCdbTable[cdb[0]].length;
    const auto field = LoadBigEndian<uint32_t>(cdb + rule.offset, rule.width);
    return field != 0 ? field : rule.ifZero;
}

}  // namespace

const char* SCSICdb_GetName(const uint8_t* cdb) { return scsiCdbTable[cdb[0]].name; }

SCSIDirection SCSICdb_GetDirection(const uint8_t* cdb) { return scsiCdbTable[cdb[0]].direction; }

int64_t SCSICdb_GetXferLength(const uint8_t* cdb, std::span<const uint8_t> parameters,
                              uint32_t blockSize) {
    constexpr uint8_t kUserDataOnly = 0x10;  // byte 9 of READ CD
    const int64_t field = LengthField(cdb);
    switch (scsiCdbTable[cdb[0]].length.kind) {
        case LengthRule::kUnknown:
            return -1;
        case LengthRule::kBytes:
            return field;
        case LengthRule::kBlocks:
            return field * blockSize;
        case LengthRule::kBlocksIfCompared:
            return (cdb[1] & kByteCheck) != 0 ? field * blockSize : 0;
        case LengthRule::kFormatUnit:
            return FormatUnitLength(cdb, parameters);
        case LengthRule::kGetPerformance:
            return GetPerformanceLength(cdb, parameters);
        case LengthRule::kReadCd:
            return field * (cdb[9] == kUserDataOnly ? blockSize : kCDROMRawSectorSize);
    }
    NOT_IMPLEMENTED();
}

uint32_t SCSICdb_GetGroupLength(uint8_t opcode) {
    constexpr uint8_t kLengths[] = {
        6, 10, 10, kSCSICdbReservedGroup, 16, 12, kSCSICdbVendorGroup, kSCSICdbVendorGroup};
    return kLengths[opcode >> 5];
}

bool SCSICdb_IsRead(uint8_t opcode) {
    return opcode == SCSI_READ_6 || opcode == SCSI_READ_10 || opcode == SCSI_READ_12 ||
           opcode == SCSI_READ_16;
}

bool SCSICdb_IsWrite(uint8_t opcode) {
    return opcode == SCSI_WRITE_6 || opcode == SCSI_WRITE_10 || opcode == SCSI_WRITE_12 ||
           opcode == SCSI_WRITE_16;
}

std::optional<SCSITransfer> SCSICdb_ParseTransfer(const uint8_t* cdb) {
    const bool read = SCSICdb_IsRead(cdb[0]);
    if (!read && !SCSICdb_IsWrite(cdb[0])) {
        return {};
    }
    const uint32_t length = SCSICdb_GetGroupLength(cdb[0]);
    const uint64_t firstBlock = length == 6
                                    ? LoadBigEndian<uint32_t>(cdb + 1, 3) & kShortBlockMask
                                    : LoadBigEndian<uint64_t>(cdb + 2, length == 16 ? 8 : 4);
    return SCSITransfer{firstBlock, LengthField(cdb), read};
}

uint32_t SCSICdb_BuildTransfer(const SCSITransfer& transfer,
                               std::span<uint8_t, kSCSIMaxCdbLength> cdb) {
    std::ranges::fill(cdb, 0);
    if (transfer.firstBlock <= UINT32_MAX && transfer.numBlocks <= UINT16_MAX) {
        cdb[0] = transfer.read ? SCSI_READ_10 : SCSI_WRITE_10;
        StoreBigEndian(&cdb[2], transfer.firstBlock, 4);
        StoreBigEndian(&cdb[7], transfer.numBlocks, 2);
        return 10;
    }
    cdb[0] = transfer.read ? SCSI_READ_16 : SCSI_WRITE_16;
    StoreBigEndian(&cdb[2], transfer.firstBlock);
    StoreBigEndian(&cdb[10], transfer.numBlocks);
    return 16;
}

SCSISense SCSICdb_DecodeSense(std::span<const uint8_t> data) {
    const auto byte = [&](size_t index) -> uint8_t {
        return index < data.size() ? data[index] : 0;
    };
    switch (byte(SCSI_SENSE_RESPONSE_CODE) & ~SCSI_SENSE_VALID) {
        case SCSI_SENSE_FIXED_CURRENT:
        case SCSI_SENSE_FIXED_DEFERRED:
            data = data.first(std::min<size_t>(
                data.size(), SCSI_SENSE_HEADER_LENGTH + byte(SCSI_SENSE_ADDITIONAL_LENGTH)));
            return {static_cast<uint8_t>(byte(SCSI_SENSE_KEY) & kSCSISenseKeyMask),
                    byte(SCSI_SENSE_ASC), byte(SCSI_SENSE_ASCQ)};
        case SCSI_SENSE_DESCRIPTOR_CURRENT:
        case SCSI_SENSE_DESCRIPTOR_DEFERRED:
            return {static_cast<uint8_t>(byte(1) & kSCSISenseKeyMask), byte(2), byte(3)};
        default:
            return {};
    }
}

std::array<uint8_t, SCSI_SENSE_FIXED_LENGTH> SCSICdb_EncodeSense(SCSISense sense) {
    std::array<uint8_t, SCSI_SENSE_FIXED_LENGTH> data = {};
    data[SCSI_SENSE_RESPONSE_CODE] = SCSI_SENSE_FIXED_CURRENT;
    data[SCSI_SENSE_KEY] = sense.key & kSCSISenseKeyMask;
    data[SCSI_SENSE_ADDITIONAL_LENGTH] = SCSI_SENSE_FIXED_LENGTH - SCSI_SENSE_HEADER_LENGTH;
    data[SCSI_SENSE_ASC] = sense.asc;
    data[SCSI_SENSE_ASCQ] = sense.ascq;
    return data;
}
