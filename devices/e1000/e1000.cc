// The register file of the e1000 adapters: a table of rows, the few registers that do more than
// hold a value, and the reset.
#include "devices/e1000/e1000Int.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/string/str.h"

namespace {

constexpr uint32_t kAll = UINT32_MAX;
constexpr uint32_t kLow16 = UINT16_MAX;
constexpr uint32_t kAbsent = 0;
constexpr uint32_t kRingLengthBits = 0x000FFF80;
constexpr uint32_t kRingBaseBits = 0xFFFFFFF0;
constexpr uint32_t kDword = sizeof(uint32_t);

constexpr uint32_t k82545BufferKB = 64;
constexpr uint32_t k82574BufferKB = 40;
constexpr uint32_t kSemaphoreTaken = 0x1;  // SWSM
constexpr uint32_t kFirmwareSemaphore = 0x2;

// ---- Registers with an effect ------------------------------------------------------------------

void Replace(E1000Adapter* adapter, uint32_t offset, uint32_t bits, uint32_t value) {
    adapter->Reg(offset) = (adapter->Reg(offset) & ~bits) | (value & bits);
}

// Stores the value and returns the bits that it changes.
uint32_t Exchange(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    return std::exchange(adapter->Reg(offset), value) ^ value;
}

uint32_t ReadOnes(E1000Adapter*, uint32_t) { return kAll; }
void IgnoreWrite(E1000Adapter*, uint32_t, uint32_t) {}

void WriteAndFilter(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    adapter->Reg(offset) = value;
    E1000UpdateRxFilter(adapter);
}

void WriteAndFilterIfChanged(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    if (Exchange(adapter, offset, value) != 0) {
        E1000UpdateRxFilter(adapter);
    }
}

void WriteCTRL(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    const uint32_t changed = Exchange(adapter, offset, value);
    if ((changed & E1000_CTRL_VME) != 0) {
        E1000UpdateRxFilter(adapter);
    }
    if ((changed & E1000_CTRL_PHY_RST) != 0) {
        E1000PhyReset(adapter);
        E1000UpdateRxFilter(adapter);  // the PHY may have been powered down
    }
    if ((value & E1000_CTRL_RST) != 0) {
        E1000Reset(adapter);
    } else {
        E1000UpdateStatus(adapter);
    }
}

uint32_t ReadCTRLEXT(E1000Adapter* adapter, uint32_t offset) {
    const bool phyInterrupts = !adapter->IsExpress() && E1000PhyHasInterrupt(*adapter);
    return adapter->Reg(offset) | phyInterrupts * E1000_CTRL_EXT_PHYINT;
}

uint32_t ReadIMC(E1000Adapter*, uint32_t) {
    ADAPTER_ONCE(Log("E1000: -- read not allowed on IMC\n"));
    return 0;
}

void WriteTCTL(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    if ((Exchange(adapter, offset, value) & E1000_TCTL_EN) != 0) {
        E1000UpdateRxFilter(adapter);
    }
}

void WriteEXTCNFCTRL(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    constexpr uint32_t kSoftwareOwnsMDIO = 0x20;
    Replace(adapter, offset, kSoftwareOwnsMDIO, value);
}

// The guest chooses the receiver's share of the packet buffer; the upper half shows the rest.
void WritePBA(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    const uint32_t totalKB = adapter->IsExpress() ? adapter->Reg(E1000_PBS) : k82545BufferKB;
    const uint32_t receiveKB = std::min(value, totalKB);
    if (adapter->IsExpress() && totalKB - receiveKB > k82574BufferKB) {
        static uint32_t complaints = 0;
        WarningThrottled(
            &complaints,
            "E1000: Transmit buffer allocation is too large, PBS = %u PBA: old = %u new = %u.\n",
            totalKB, adapter->Reg(offset), receiveKB);
    }
    adapter->Reg(offset) = receiveKB | (totalKB - receiveKB) << 16;
}

// Frames may have been waiting for a descriptor.
void WriteRDT(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    const bool wasFull = adapter->Reg(offset) == adapter->Reg(offset - (E1000_RDT - E1000_RDH));
    if (Exchange(adapter, offset, value) != 0 && wasFull) {
        E1000_Rx(adapter);
    }
}

void WriteTDT(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    adapter->Reg(offset) = value;
    E1000ClusterKick(adapter);
}

// The lower half of an octet counter is cleared with the upper one.
uint32_t ReadStatistic(E1000Adapter* adapter, uint32_t offset) {
    for (const uint32_t low : {E1000_GORCL, E1000_GOTCL, E1000_TORL, E1000_TOTL}) {
        if (offset == low) {
            return adapter->Reg(offset);
        }
        if (offset == low + kDword) {
            adapter->Reg(low) = 0;
        }
    }
    return std::exchange(adapter->Reg(offset), 0);
}

// Drivers clear the first address before they write a new one.
void WriteRAL(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    const bool valid = (adapter->Reg(offset + kDword) & E1000_RAH_AV) != 0;
    if (Exchange(adapter, offset, value) != 0 && valid && (offset != E1000_RAL || value != 0)) {
        E1000UpdateRxFilter(adapter);
    }
}

void WriteWUC(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    constexpr uint32_t kEnables = 0x3;
    Replace(adapter, offset, kEnables, value);
}

void WriteOnesToClear(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    adapter->Reg(offset) &= ~value;
}

uint32_t ReadSWSM(E1000Adapter* adapter, uint32_t offset) {
    return std::exchange(adapter->Reg(offset), adapter->Reg(offset) | kSemaphoreTaken);
}
void WriteSWSM(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    adapter->Reg(offset) = value & (adapter->Reg(offset) | kFirmwareSemaphore);
}

uint32_t ReadRETA(E1000Adapter* adapter, uint32_t offset) {
    return adapter->Has(E1000_MRQC, E1000_MRQC_FIELDS) ? kAll : adapter->Reg(offset);
}

// The value before goes to the other half of the slot, which only checkpoints see.
void WriteWithShadow(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    adapter->Reg(offset + kDword) = std::exchange(adapter->Reg(offset), value);
}

// ---- The table ---------------------------------------------------------------------------------

enum class Shape : uint8_t {
    Array,     // `count` registers in a row
    Slots,     // `count` slots of 8 bytes, whose other halves read as all ones
    Pairs,     // likewise, but another row has the other halves
    PerQueue,  // one for each queue of the model
};

struct Row {
    uint32_t offset;
    uint32_t bits[2];  // that a write can set, by model; kAbsent where the model has no register
    // Null: the value is stored. `value` has only the row's bits.
    void (*write)(E1000Adapter* adapter, uint32_t offset, uint32_t value) = nullptr;
    // Null: the stored value is read.
    uint32_t (*read)(E1000Adapter* adapter, uint32_t offset) = nullptr;
    Shape shape = Shape::Array;
    uint32_t count = 1;

    constexpr uint32_t Count() const { return shape == Shape::PerQueue ? 2 : count; }
    constexpr uint32_t Stride() const {
        return shape == Shape::Array      ? kDword
               : shape == Shape::PerQueue ? kE1000QueueStride
                                          : kE1000SlotSize;
    }
};

// clang-format off
constexpr Row kRows[] = {
    // offset           82545EM     82574
    {E1000_CTRL,        {0xDCFC1BEB, 0xDC101B6D}, WriteCTRL},
    {E1000_STATUS,      {kAll,       kAll},       IgnoreWrite},
    {E1000_EECD,        {kAll,       kAll},       E1000WriteEECD, E1000ReadEECD},
    {E1000_EERD,        {0x0000FF01, 0x0000FFFD}, E1000WriteEERD},
    {E1000_CTRL_EXT,    {0x00C28CCF, 0xB9DA8000}, nullptr, ReadCTRLEXT},
    {E1000_FLA,         {kAbsent,    kAll},       E1000WriteFLA, E1000ReadFLA},
    {E1000_MDIC,        {0x7FFFFFFF, 0x7FFFFFFF}, E1000WriteMDIC},
    {E1000_FCAL,        {kAll,       kAll}},
    {E1000_FCAH,        {kLow16,     kLow16}},
    {E1000_FCT,         {kLow16,     kLow16}},
    {E1000_VET,         {kLow16,     kLow16}},
    {E1000_FCTTV,       {kLow16,     kLow16}},
    {E1000_TXCW,        {0xC000FFFF, 0xC000FFFF}},
    {E1000_RXCW,        {0xFC00FFFF, 0xFC00FFFF}},
    {E1000_LEDCTL,      {0xCFCFCFCF, 0x00EFEFEF}},
    {E1000_EXTCNF_CTRL, {kAbsent,    kAll},       WriteEXTCNFCTRL},
    {E1000_PBA,         {0x00000078, 0x0000003F}, WritePBA},
    {E1000_PBS,         {kAbsent,    0x0000003F}},
    {E1000_FLASHT,      {kAbsent,    kLow16}},
    {E1000_EEWR,        {kAbsent,    0xFFFFFFFD}, E1000WriteEEWR},
    {E1000_MANC,        {kAll,       kAll}},
    {E1000_GCR,         {kAbsent,    0xFFF0023F}},
    {E1000_SWSM,        {kAbsent,    0x00000003}, WriteSWSM, ReadSWSM},
    {E1000_GCR2,        {kAbsent,    0x00000001}},
    {E1000_TIMINCA,     {kAbsent,    kAll}},

    {E1000_ICR,         {kAll,       kAll},       E1000WriteICR, E1000ReadICR},
    {E1000_ITR,         {kLow16,     kLow16}},
    {E1000_ICS,         {0x01FFFFFF, 0x01FFFFFF}, E1000WriteICS, ReadOnes},
    {E1000_IMS,         {kAll,       kAll},       E1000WriteIMS},
    {E1000_IMC,         {kAll,       kAll},       E1000WriteIMC, ReadIMC},
    {E1000_EIAC,        {kAbsent,    0x01F00000}},
    {E1000_IAM,         {kAbsent,    kAll}},
    {E1000_IVAR,        {kAbsent,    0x800FFFFF}},
    {E1000_EITR,        {kAbsent,    kLow16},     nullptr, nullptr, Shape::Array, kE1000Vectors},
    {E1000_PBACLR,      {kAbsent,    0x0000001F}, E1000WritePBACLR},

    {E1000_RCTL,        {0x06DFB3FF, 0x7EDFBFFE}, WriteAndFilterIfChanged},
    {E1000_FCRTL,       {0x8000FFF8, 0x8000FFF8}},
    {E1000_FCRTH,       {0x8000FFF8, 0x0000FFF8}},
    {E1000_PSRCTL,      {kAbsent,    0x3F3F3F7F}},
    {E1000_RDBAL,       {kRingBaseBits, kRingBaseBits},     WriteAndFilter, nullptr, Shape::PerQueue},
    {E1000_RDBAH,       {kAll,       kAll},                 WriteAndFilter, nullptr, Shape::PerQueue},
    {E1000_RDLEN,       {kRingLengthBits, kRingLengthBits}, WriteAndFilter, nullptr, Shape::PerQueue},
    {E1000_RDH,         {kLow16,     kLow16},     nullptr, nullptr, Shape::PerQueue},
    {E1000_RDT,         {kLow16,     kLow16},     WriteRDT, nullptr, Shape::PerQueue},
    {E1000_RDTR,        {kLow16,     kLow16}},
    {E1000_RXDCTL,      {0x013F3F3F, 0x013F3F3F}},
    {E1000_RADV,        {kLow16,     kLow16}},
    {E1000_RSRPD,       {0x00000FFF, 0x00000FFF}},
    {E1000_RXCSUM,      {0x000007FF, 0x00003BFF}, WriteAndFilter},
    {E1000_RFCTL,       {kAbsent,    kLow16},     WriteAndFilter},
    {E1000_MTA,         {kAll,       kAll},       WriteAndFilterIfChanged, nullptr, Shape::Array, kE1000TableEntries},
    {E1000_RAL,         {kAll,       kAll},       WriteRAL, nullptr, Shape::Pairs, kE1000ReceiveAddresses},
    {E1000_RAH,         {0x8003FFFF, 0x8003FFFF}, WriteAndFilterIfChanged, nullptr, Shape::Pairs, kE1000ReceiveAddresses},
    {E1000_VFTA,        {kAll,       kAll},       nullptr, nullptr, Shape::Array, kE1000TableEntries},
    {E1000_MRQC,        {kAbsent,    0x001F0003}, WriteAndFilter},
    {E1000_RETA,        {kAbsent,    kAll},       nullptr, ReadRETA, Shape::Array, kE1000RETASize / kDword},
    {E1000_RSSRK,       {kAbsent,    kAll},       nullptr, nullptr, Shape::Array, kE1000RSSKeySize / kDword},

    {E1000_TCTL,        {0x037FFFFF, 0x7F7FFFFA}, WriteTCTL},
    {E1000_TIPG,        {0x3FFFFFFF, 0x3FFFFFFF}},
    {E1000_AIT,         {kLow16,     kLow16}},
    {E1000_TXDMAC,      {0x00000001, 0x00000001}},
    {E1000_TDBAL,       {kRingBaseBits, kRingBaseBits},     WriteAndFilter, nullptr, Shape::PerQueue},
    {E1000_TDBAH,       {kAll,       kAll},                 WriteAndFilter, nullptr, Shape::PerQueue},
    {E1000_TDLEN,       {kRingLengthBits, kRingLengthBits}, WriteAndFilter, nullptr, Shape::PerQueue},
    {E1000_TDH,         {kLow16,     kLow16},     nullptr, nullptr, Shape::PerQueue},
    {E1000_TDT,         {kLow16,     kLow16},     WriteTDT, nullptr, Shape::PerQueue},
    {E1000_TIDV,        {kLow16,     kLow16}},
    {E1000_TXDCTL,      {0xFF3F3F3F, 0xFF3F3F3F}, nullptr, nullptr, Shape::PerQueue},
    {E1000_TADV,        {kLow16,     kLow16}},
    {E1000_TSPMT,       {kAll,       kAll}},
    {E1000_TARC,        {kAbsent,    0x000007FF}, nullptr, nullptr, Shape::PerQueue},

    {E1000_STATISTICS,  {kAll,       kAll},       IgnoreWrite, ReadStatistic, Shape::Array, (E1000_STATISTICS_END - E1000_STATISTICS) / kDword},

    {E1000_WUC,         {0x0000000F, 0x0000000F}, WriteWUC},
    {E1000_WUFC,        {0x000F00E6, 0x000F00E6}},
    {E1000_WUS,         {0x000F00FF, 0x000F00FF}, WriteOnesToClear},
    {E1000_IPAV,        {0x0001000F, 0x0001000F}},
    {E1000_IP4AT,       {kAll,       kAll},       nullptr, nullptr, Shape::Slots, 4},
    {E1000_IP6AT,       {kAll,       kAll},       nullptr, nullptr, Shape::Array, 4},
    {E1000_WUPL,        {0x00000FFF, 0x00000FFF}},
    {E1000_WUPM,        {kAll,       kAll},       nullptr, nullptr, Shape::Slots, 32},
    {E1000_FFLT,        {0x000007FF, 0x000007FF}, nullptr, nullptr, Shape::Slots, 4},
    {E1000_FFMT,        {0x0000000F, 0x0000000F}, WriteWithShadow, nullptr, Shape::Slots, kE1000TableEntries},
    {E1000_FFVT,        {kAll,       kAll},       WriteWithShadow, nullptr, Shape::Slots, kE1000TableEntries},
};
// clang-format on

constexpr Row kNoRegister = {0, {kAbsent, kAbsent}};
constexpr Row kOtherHalfOfSlot = {0, {kAll, kAll}, IgnoreWrite, ReadOnes};

// For each register, its place in kRows or one of these.
constexpr uint8_t kNoRow = UINT8_MAX;
constexpr uint8_t kOtherHalfRow = UINT8_MAX - 1;
constexpr auto kRowIndex = [] {
    static_assert(std::size(kRows) < kOtherHalfRow);
    std::array<uint8_t, E1000_REGISTERS_END / kDword> index;
    index.fill(kNoRow);
    for (uint8_t number = 0; const Row& row : kRows) {
        for (uint32_t i = 0; i < row.Count(); i++) {
            const uint32_t place = (row.offset + i * row.Stride()) / kDword;
            index[place] = number;
            if (row.shape == Shape::Slots) {
                index[place + 1] = kOtherHalfRow;
            }
        }
        number++;
    }
    return index;
}();

const Row& FindRow(const E1000Adapter& adapter, uint32_t offset) {
    const uint8_t number = offset < E1000_REGISTERS_END ? kRowIndex[offset / kDword] : kNoRow;
    if (number >= kOtherHalfRow) {
        return number == kNoRow ? kNoRegister : kOtherHalfOfSlot;
    }
    const Row& row = kRows[number];
    const bool secondQueue = row.shape == Shape::PerQueue && offset != row.offset;
    return secondQueue && !adapter.IsExpress() ? kNoRegister : row;
}

uint32_t ResolveAlias(const E1000Adapter& adapter, uint32_t offset) {
    constexpr uint32_t kTableSize = kE1000TableEntries * kDword;
    if (offset - E1000_MTA_ALIAS < kTableSize) {
        return offset - E1000_MTA_ALIAS + E1000_MTA;
    }
    if (offset - E1000_VFTA_ALIAS < kTableSize) {
        return offset - E1000_VFTA_ALIAS + E1000_VFTA;
    }
    return offset == E1000_CTRL_ALIAS && adapter.IsExpress() ? E1000_CTRL : offset;
}

bool IsValidAccess(const E1000Adapter& adapter, uint32_t offset, bool isWrite, size_t size) {
    const bool mayBeNarrow =
        (offset == E1000_STATUS && !isWrite) ||
        (adapter.IsExpress() && (offset == E1000_MRQC || offset == E1000_SWSM));
    return offset % kDword == 0 && (size == kDword || (mayBeNarrow && size <= sizeof(uint16_t)));
}

// Returns what a read answers.
uint32_t Access(E1000Adapter* adapter, uint32_t offset, bool isWrite, uint32_t value) {
    if (offset >= E1000_PACKET_BUFFER && offset < E1000_WINDOW_SIZE) {
        adapter->packetBuffer.resize((E1000_WINDOW_SIZE - E1000_PACKET_BUFFER) / kDword);
        uint32_t& word = adapter->packetBuffer[(offset - E1000_PACKET_BUFFER) / kDword];
        return isWrite ? word = value : word;
    }
    const Row& row = FindRow(*adapter, offset);
    const uint32_t bits = row.bits[static_cast<int>(adapter->eeprom.model)];
    if (bits == kAbsent) {
        return 0;
    }
    if (!isWrite) {
        return row.read != nullptr ? row.read(adapter, offset) : adapter->Reg(offset);
    }
    if (row.write != nullptr) {
        row.write(adapter, offset, value & bits);
    } else {
        adapter->Reg(offset) = value & bits;
    }
    return 0;
}

// ---- Reset -------------------------------------------------------------------------------------

// All other registers are cleared.
bool SurvivesReset(const E1000Adapter& adapter, uint32_t row) {
    switch (row) {
        case E1000_FLA:
        case E1000_FLASHT:
        case E1000_MANC:
        case E1000_WUS:
        case E1000_WUPL:
        case E1000_IP4AT:
        case E1000_IP6AT:
        case E1000_WUPM:
        case E1000_FFLT:
        case E1000_FFMT:
        case E1000_FFVT:
            return true;
        case E1000_WUC:
        case E1000_WUFC:
        case E1000_IPAV:
            return adapter.auxPower;
        default:
            return false;
    }
}

constexpr struct {
    uint32_t offset;
    uint32_t values[2];  // by model
} kResetValues[] = {
    {E1000_CTRL, {E1000_CTRL_SPEED_1000, E1000_CTRL_SPEED_1000 | E1000_CTRL_LRST}},
    {E1000_EECD, {0x00000310, 0x00830310}},
    {E1000_CTRL_EXT, {0, E1000_CTRL_EXT_PHY_POWER_DOWN}},
    {E1000_VET, {0, ETH_TYPE_VLAN}},
    {E1000_LEDCTL, {0x07008300, 0}},
    {E1000_EXTCNF_CTRL, {0, 0x00000008}},
    {E1000_PBA, {0x00100030, 0x00140014}},
    {E1000_PBS, {0, k82574BufferKB}},
    {E1000_GCR, {0, 0x06800200}},
    {E1000_PSRCTL, {0, 0x00040402}},
    {E1000_RXDCTL, {0x01010000, 0x01010000}},
    {E1000_RXCSUM, {0, E1000_RXCSUM_IPOFL | E1000_RXCSUM_TUOFL}},
    {E1000_TCTL, {0, 0x20000008}},
    {E1000_TSPMT, {0x01000400, 0x01000400}},
    {E1000_TARC, {0, 0x00000403}},
    {E1000_TARC + kE1000QueueStride, {0, 0x00000403}},
};

// A field of a register that a reset loads from the EEPROM.
struct LoadedField {
    E1000Register offset;
    uint32_t shift;
    E1000Setting setting;
};
constexpr uint32_t BitOf(uint32_t mask) { return std::countr_zero(mask); }

constexpr LoadedField kLoadedByBoth[] = {
    {E1000_CTRL, BitOf(E1000_CTRL_FD), E1000Setting::FullDuplex},
    {E1000_CTRL, BitOf(E1000_CTRL_ASDE), E1000Setting::AutoSpeedDetect},
    {E1000_CTRL, BitOf(E1000_CTRL_SLU), E1000Setting::APMEnable},
    {E1000_CTRL, BitOf(E1000_CTRL_FRCSPD), E1000Setting::ForceSpeed},
};
constexpr LoadedField kLoadedBy82545[] = {
    {E1000_CTRL, BitOf(E1000_CTRL_LRST), E1000Setting::LinkReset},
    {E1000_CTRL_EXT, 6, E1000Setting::ExtendedPinValues},
    {E1000_CTRL_EXT, 10, E1000Setting::ExtendedPinDirections},
};
constexpr LoadedField kLoadedBy82574[] = {
    {E1000_EECD, 14, E1000Setting::FlashSizeCode},
    {E1000_TCTL, 28, E1000Setting::MultipleRequests},
    {E1000_LEDCTL, 8, E1000Setting::LED1Control},
};

void Load(E1000Adapter* adapter, std::span<const LoadedField> fields) {
    for (const LoadedField& field : fields) {
        adapter->Reg(field.offset) |= uint32_t{adapter->Setting(field.setting)} << field.shift;
    }
}

void LoadFromEeprom(E1000Adapter* adapter) {
    Load(adapter, kLoadedByBoth);
    if (adapter->IsExpress()) {
        Load(adapter, kLoadedBy82574);
        const uint32_t leds = adapter->Setting(E1000Setting::LED0And2Control);
        adapter->Reg(E1000_LEDCTL) |= (leds & UINT8_MAX) | leds >> 8 << 24;
        adapter->Reg(E1000_CTRL) |= adapter->auxPower * E1000_CTRL_ADVD3WUC;
    } else {
        Load(adapter, kLoadedBy82545);
        const uint32_t leds = adapter->Setting(E1000Setting::LEDControl);
        adapter->Reg(E1000_LEDCTL) |= (leds & UINT8_MAX) | leds >> 8 << 16;
        if (!adapter->auxPower) {
            adapter->Reg(E1000_IPAV) = adapter->Setting(E1000Setting::IPv4AddressValid);
        }
    }
    E1000SetReceiveAddress(adapter, 0, E1000EepromGetMac(adapter->eeprom));
}

}  // namespace

E1000Adapter::E1000Adapter(int index, E1000Eeprom image, const DeviceOps* deviceOps)
    : Device(Str_AsprintfOrPanic("Ethernet%d", index), deviceOps),
      number(index),
      eeprom(std::move(image)) {}

// The length is masked again because a checkpoint may hold any value.
E1000Ring::E1000Ring(E1000Adapter* adapter, E1000Register first, uint32_t queue)
    : base(adapter->Reg(first + queue * kE1000QueueStride) |
           uint64_t{adapter->Reg(first + queue * kE1000QueueStride + (E1000_RDBAH - E1000_RDBAL))}
               << 32),
      size((adapter->Reg(first + queue * kE1000QueueStride + (E1000_RDLEN - E1000_RDBAL)) &
            kRingLengthBits) /
           kE1000DescriptorSize),
      head(adapter->Reg(first + queue * kE1000QueueStride + (E1000_RDH - E1000_RDBAL))),
      tail(adapter->Reg(first + queue * kE1000QueueStride + (E1000_RDT - E1000_RDBAL))) {}

bool E1000Ring::IsUsable() const {
    return base != 0 && PhysMem_IsValidRange(base, size * kE1000DescriptorSize);
}

void E1000RegisterCommon(E1000Adapter* adapter, uint32_t offset, bool isWrite,
                         std::span<uint8_t> bytes) {
    adapter->changed = true;
    if (!IsValidAccess(*adapter, offset, isWrite, bytes.size())) {
        static uint32_t complaints = 0;
        WarningThrottled(&complaints,
                         "E1000: E1000RegisterCommon: invalid port 0x%04x and/or size %u\n", offset,
                         static_cast<unsigned>(bytes.size()));
        if (!isWrite) {
            std::ranges::fill(bytes, UINT8_MAX);
        }
        return;
    }
    uint32_t value = 0;
    memcpy(&value, bytes.data(), bytes.size());
    value = Access(adapter, ResolveAlias(*adapter, offset), isWrite, value);
    if (!isWrite) {
        memcpy(bytes.data(), &value, bytes.size());
    }
}

void E1000UpdateStatus(E1000Adapter* adapter) {
    constexpr uint32_t kSpeedShift = 6;
    const auto control = [adapter](uint32_t bits) { return adapter->Has(E1000_CTRL, bits); };
    const uint32_t speed =
        E1000_Field(control(E1000_CTRL_FRCSPD) ? adapter->Reg(E1000_CTRL) : E1000_CTRL_SPEED_1000,
                    E1000_CTRL_SPEED);
    uint32_t status = E1000_STATUS_ASDV | speed << kSpeedShift;
    if (!control(E1000_CTRL_FRCDPLX) || control(E1000_CTRL_FD)) {
        status |= E1000_STATUS_FD;
    }
    if (control(E1000_CTRL_SLU) && adapter->HasLink()) {
        status |= E1000_STATUS_LU;
    }
    if (!adapter->IsExpress()) {
        status |= E1000_STATUS_PCI66 | E1000_STATUS_PCIXSPD;
    } else if (!control(E1000_CTRL_GIO_MASTER_DISABLE)) {
        status |= E1000_STATUS_GIO_MASTER_ENABLE;
    }
    adapter->Reg(E1000_STATUS) = status;
}

void E1000InitRegisters(E1000Adapter* adapter) {
    constexpr uint32_t kManagementControl[] = {0x3C000000, 0x10000000};  // by model
    constexpr uint32_t kAssertPMEShift = 3;
    constexpr uint32_t kIPv6ValidShift = 16;
    constexpr size_t kIPv6AddressSize = 16;
    adapter->Reg(E1000_MANC) = kManagementControl[adapter->IsExpress()];
    adapter->Reg(E1000_WUC) = adapter->Setting(E1000Setting::APMEnable) |
                              adapter->Setting(E1000Setting::APMAssertsPME) << kAssertPMEShift;
    if (adapter->IsExpress()) {
        return;
    }
    adapter->Reg(E1000_CTRL) = adapter->Setting(E1000Setting::ControlPinDirections)
                               << BitOf(E1000_CTRL_SDP_IODIR);
    if (adapter->Setting(E1000Setting::IPv4AddressValid) != 0) {
        adapter->Reg(E1000_IPAV) |= 1;
        memcpy(&adapter->Reg(E1000_IP4AT), &adapter->eeprom.words[kE1000EepromIPv4Word], kDword);
    }
    if (adapter->Setting(E1000Setting::IPv6AddressValid) != 0) {
        adapter->Reg(E1000_IPAV) |= 1 << kIPv6ValidShift;
        memcpy(&adapter->Reg(E1000_IP6AT), &adapter->eeprom.words[kE1000EepromIPv6Word],
               kIPv6AddressSize);
    }
}

void E1000Reset(E1000Adapter* adapter) {
    if (!adapter->IsExpress() && adapter->Has(E1000_EECD, E1000_EECD_GNT)) {
        E1000EepromUnlock(&adapter->eeprom.wire);
    }
    const uint32_t pinDirections = adapter->Reg(E1000_CTRL) & E1000_CTRL_SDP_IODIR;
    for (const Row& row : kRows) {
        for (uint32_t i = 0; i < row.Count() && !SurvivesReset(*adapter, row.offset); i++) {
            adapter->Reg(row.offset + i * row.Stride()) = 0;
        }
    }
    for (const auto& row : kResetValues) {
        adapter->Reg(row.offset) = row.values[adapter->IsExpress()];
    }
    adapter->Reg(E1000_CTRL) |= pinDirections;
    LoadFromEeprom(adapter);

    adapter->pci.ioAddress = 0;
    adapter->packetBuffer = std::vector<uint32_t>();
    adapter->flash.state = E1000Flash::READ_ARRAY;
    adapter->delayedIntr.nonDelayedCount = 0;
    E1000StopRingFullWatch(adapter);
    E1000UpdateStatus(adapter);
    E1000UpdateRxFilter(adapter);
    E1000UpdateIntr(adapter);
}

MACAddress E1000GetReceiveAddress(const E1000Adapter& adapter, uint32_t entry) {
    MACAddress address;
    memcpy(address.data(), &adapter.registers[(E1000_RAL + entry * kE1000SlotSize) / kDword],
           address.size());
    return address;
}

void E1000SetReceiveAddress(E1000Adapter* adapter, uint32_t entry, const MACAddress& address) {
    adapter->Reg(E1000_RAL + entry * kE1000SlotSize) = LoadLittleEndian<uint32_t>(&address[0]);
    adapter->Reg(E1000_RAH + entry * kE1000SlotSize) =
        LoadLittleEndian<uint16_t>(&address[kDword]) | E1000_RAH_AV;
}

void E1000CountOctets(E1000Adapter* adapter, E1000Register low, uint32_t count) {
    adapter->Reg(low + kDword) +=
        __builtin_add_overflow(adapter->Reg(low), count, &adapter->Reg(low));
}

uint32_t E1000SizeClass(uint32_t length) {
    constexpr uint32_t kLargestOfClass[] = {64, 127, 255, 511, 1023};
    return static_cast<uint32_t>(std::ranges::lower_bound(kLargestOfClass, length) -
                                 kLargestOfClass);
}
