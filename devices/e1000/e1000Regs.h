// The registers and descriptors of Intel's 82545EM and 82574, by the names of their manuals.
#pragma once

#include <cstdint>

// Offsets in the register window. Those of a queue are given for queue 0.
enum E1000Register : uint32_t {
    // General
    E1000_CTRL = 0x0000,
    E1000_CTRL_ALIAS = 0x0004,
    E1000_STATUS = 0x0008,
    E1000_EECD = 0x0010,
    E1000_EERD = 0x0014,
    E1000_CTRL_EXT = 0x0018,
    E1000_FLA = 0x001C,
    E1000_MDIC = 0x0020,
    E1000_FCAL = 0x0028,
    E1000_FCAH = 0x002C,
    E1000_FCT = 0x0030,
    E1000_VET = 0x0038,
    E1000_FCTTV = 0x0170,
    E1000_TXCW = 0x0178,
    E1000_RXCW = 0x0180,
    E1000_LEDCTL = 0x0E00,
    E1000_EXTCNF_CTRL = 0x0F00,
    E1000_PBA = 0x1000,
    E1000_PBS = 0x1008,
    E1000_FLASHT = 0x1028,
    E1000_EEWR = 0x102C,
    E1000_MANC = 0x5820,
    E1000_GCR = 0x5B00,
    E1000_SWSM = 0x5B50,
    E1000_GCR2 = 0x5B64,
    E1000_TIMINCA = 0xB608,

    // Interrupts
    E1000_ICR = 0x00C0,
    E1000_ITR = 0x00C4,
    E1000_ICS = 0x00C8,
    E1000_IMS = 0x00D0,
    E1000_IMC = 0x00D8,
    E1000_EIAC = 0x00DC,
    E1000_IAM = 0x00E0,
    E1000_IVAR = 0x00E4,
    E1000_EITR = 0x00E8,
    E1000_PBACLR = 0x5B68,

    // Receiving
    E1000_RCTL = 0x0100,
    E1000_MTA_ALIAS = 0x0200,  // where the 82542 had the two tables
    E1000_VFTA_ALIAS = 0x0600,
    E1000_FCRTL = 0x2160,
    E1000_FCRTH = 0x2168,
    E1000_PSRCTL = 0x2170,
    E1000_RDBAL = 0x2800,
    E1000_RDBAH = 0x2804,
    E1000_RDLEN = 0x2808,
    E1000_RDH = 0x2810,
    E1000_RDT = 0x2818,
    E1000_RDTR = 0x2820,
    E1000_RXDCTL = 0x2828,
    E1000_RADV = 0x282C,
    E1000_RSRPD = 0x2C00,
    E1000_RXCSUM = 0x5000,
    E1000_RFCTL = 0x5008,
    E1000_MTA = 0x5200,
    E1000_RAL = 0x5400,
    E1000_RAH = 0x5404,
    E1000_VFTA = 0x5600,
    E1000_MRQC = 0x5818,
    E1000_RETA = 0x5C00,
    E1000_RSSRK = 0x5C80,

    // Transmitting
    E1000_TCTL = 0x0400,
    E1000_TIPG = 0x0410,
    E1000_AIT = 0x0458,
    E1000_TXDMAC = 0x3000,
    E1000_TDBAL = 0x3800,
    E1000_TDBAH = 0x3804,
    E1000_TDLEN = 0x3808,
    E1000_TDH = 0x3810,
    E1000_TDT = 0x3818,
    E1000_TIDV = 0x3820,
    E1000_TXDCTL = 0x3828,
    E1000_TADV = 0x382C,
    E1000_TSPMT = 0x3830,
    E1000_TARC = 0x3840,

    // Statistics that the device counts. Octet counters have their upper half in the next register;
    // PRC64 and PTC64 begin six counters of ascending frame sizes.
    E1000_STATISTICS = 0x4000,
    E1000_PRC64 = 0x405C,
    E1000_GPRC = 0x4074,
    E1000_GPTC = 0x4080,
    E1000_GORCL = 0x4088,
    E1000_GOTCL = 0x4090,
    E1000_TORL = 0x40C0,
    E1000_TOTL = 0x40C8,
    E1000_TPR = 0x40D0,
    E1000_TPT = 0x40D4,
    E1000_PTC64 = 0x40D8,
    E1000_TSCTC = 0x40F8,
    E1000_TSCTFC = 0x40FC,
    E1000_STATISTICS_END = 0x4128,

    // Waking up
    E1000_WUC = 0x5800,
    E1000_WUFC = 0x5808,
    E1000_WUS = 0x5810,
    E1000_IPAV = 0x5838,
    E1000_IP4AT = 0x5840,
    E1000_IP6AT = 0x5880,
    E1000_WUPL = 0x5900,
    E1000_WUPM = 0x5A00,
    E1000_FFLT = 0x5F00,
    E1000_FFMT = 0x9000,
    E1000_FFVT = 0x9800,

    E1000_REGISTERS_END = 0xB610,
    E1000_PACKET_BUFFER = 0x10000,  // plain memory, up to the end of the window
    E1000_WINDOW_SIZE = 0x20000,
};

inline constexpr uint32_t kE1000QueueStride = 0x100;
inline constexpr uint32_t kE1000SlotSize = 8;  // of RAL with RAH, and of the wake-up tables
inline constexpr uint32_t kE1000ReceiveAddresses = 16;
inline constexpr uint32_t kE1000TableEntries = 128;  // of MTA, VFTA, FFMT and FFVT
inline constexpr uint32_t kE1000RETASize = 128;
inline constexpr uint32_t kE1000RSSKeySize = 40;
inline constexpr uint32_t kE1000Vectors = 5;

enum E1000ControlBits : uint32_t {
    E1000_CTRL_FD = 1u << 0,
    E1000_CTRL_GIO_MASTER_DISABLE = 1u << 2,
    E1000_CTRL_LRST = 1u << 3,
    E1000_CTRL_ASDE = 1u << 5,
    E1000_CTRL_SLU = 1u << 6,
    E1000_CTRL_SPEED = 3u << 8,
    E1000_CTRL_SPEED_1000 = 2u << 8,
    E1000_CTRL_FRCSPD = 1u << 11,
    E1000_CTRL_FRCDPLX = 1u << 12,
    E1000_CTRL_ADVD3WUC = 1u << 20,
    E1000_CTRL_SDP_IODIR = 3u << 22,
    E1000_CTRL_RST = 1u << 26,
    E1000_CTRL_VME = 1u << 30,
    E1000_CTRL_PHY_RST = 1u << 31,
};

enum E1000StatusBits : uint32_t {
    E1000_STATUS_FD = 1u << 0,
    E1000_STATUS_LU = 1u << 1,
    E1000_STATUS_ASDV = 3u << 8,
    E1000_STATUS_PCI66 = 1u << 11,
    E1000_STATUS_PCIXSPD = 3u << 14,
    E1000_STATUS_GIO_MASTER_ENABLE = 1u << 19,
};

enum E1000ExtendedControlBits : uint32_t {
    E1000_CTRL_EXT_PHYINT = 1u << 5,
    E1000_CTRL_EXT_PHY_POWER_DOWN = 1u << 20,
    E1000_CTRL_EXT_EIAME = 1u << 24,
    E1000_CTRL_EXT_IAME = 1u << 27,
    E1000_CTRL_EXT_TIMERS_CLEAR = 1u << 29,
};

// EECD and FLA have the pins of a serial memory in the same places.
enum E1000SerialBits : uint32_t {
    E1000_SERIAL_SK = 1u << 0,
    E1000_SERIAL_CS = 1u << 1,
    E1000_SERIAL_DI = 1u << 2,
    E1000_SERIAL_DO = 1u << 3,
    E1000_EECD_FWE = 3u << 4,
    E1000_EECD_FWE_ENABLED = 2u << 4,
    E1000_EECD_REQ = 1u << 6,
    E1000_EECD_GNT = 1u << 7,
    E1000_EECD_AUPDEN = 1u << 20,
    E1000_FLA_REQ = 1u << 4,
    E1000_FLA_GNT = 1u << 5,
    E1000_FLA_ERASE = 1u << 31,
};

enum E1000InterruptBits : uint32_t {
    E1000_ICR_TXDW = 1u << 0,
    E1000_ICR_LSC = 1u << 2,
    E1000_ICR_RXDMT0 = 1u << 4,
    E1000_ICR_RXT0 = 1u << 7,
    E1000_ICR_SRPD = 1u << 16,
    E1000_ICR_RXQ0 = 1u << 20,
    E1000_ICR_TXQ0 = 1u << 22,
    E1000_ICR_OTHER = 1u << 24,
    E1000_ICR_INT_ASSERTED = 1u << 31,
    E1000_IVAR_EVERY_WRITE_BACK = 1u << 31,
};
inline constexpr uint32_t kE1000FirstGroupBit = 20;  // of the five causes that have MSI-X vectors

enum E1000ReceiveControlBits : uint32_t {
    E1000_RCTL_EN = 1u << 1,
    E1000_RCTL_UPE = 1u << 3,
    E1000_RCTL_MPE = 1u << 4,
    E1000_RCTL_RDMTS = 3u << 8,
    E1000_RCTL_DTYP = 3u << 10,
    E1000_RCTL_MO = 3u << 12,
    E1000_RCTL_BAM = 1u << 15,
    E1000_RCTL_BSIZE = 3u << 16,
    E1000_RCTL_VFE = 1u << 18,
    E1000_RCTL_CFIEN = 1u << 19,
    E1000_RCTL_CFI = 1u << 20,
    E1000_RCTL_BSEX = 1u << 25,
    E1000_RCTL_SECRC = 1u << 26,
    E1000_RCTL_FLXBUF = 0xFu << 27,

    E1000_RXCSUM_IPOFL = 1u << 8,
    E1000_RXCSUM_TUOFL = 1u << 9,
    E1000_RXCSUM_IPPCSE = 1u << 12,
    E1000_RXCSUM_PCSD = 1u << 13,
    E1000_RFCTL_EXSTEN = 1u << 15,
    E1000_MRQC_FIELDS = 0x1Fu << 16,
    E1000_RAH_AS = 3u << 16,
    E1000_RAH_AV = 1u << 31,
};

inline constexpr uint32_t E1000_TCTL_EN = 1u << 1;

// The value of the bits of `mask`, moved down to bit 0.
constexpr uint32_t E1000_Field(uint32_t value, uint32_t mask) {
    return (value & mask) >> __builtin_ctz(mask);
}

// ---- Descriptors -------------------------------------------------------------------------------

inline constexpr uint32_t kE1000DescriptorSize = 16;

// Legacy and extended data descriptors.
struct E1000TxDescriptor {
    uint64_t address;
    uint16_t length;
    uint8_t type;  // extended: E1000_TXD_DTYP above 4 more bits of the length
    uint8_t command;
    uint8_t status;
    uint8_t options;  // extended
    uint16_t vlanTag;
};
struct E1000TxContextDescriptor {
    uint8_t ipStart;
    uint8_t ipOffset;
    uint16_t ipEnd;  // the last byte; 0: none is given
    uint8_t tcpStart;
    uint8_t tcpOffset;
    uint16_t tcpEnd;
    uint16_t payloadLength;
    uint8_t type;  // as above
    uint8_t command;
    uint8_t status;
    uint8_t headerLength;
    uint16_t mss;
};
static_assert(sizeof(E1000TxDescriptor) == kE1000DescriptorSize &&
              sizeof(E1000TxContextDescriptor) == kE1000DescriptorSize);

enum E1000TxBits : uint8_t {
    E1000_TXD_DTYP = 0xF0,
    E1000_TXD_DTYP_DATA = 0x10,

    E1000_TXD_CMD_EOP = 0x01,
    E1000_TXD_CMD_IFCS = 0x02,
    E1000_TXD_CMD_IC = 0x04,   // legacy
    E1000_TXD_CMD_TSE = 0x04,  // extended
    E1000_TXD_CMD_RS = 0x08,
    E1000_TXD_CMD_DEXT = 0x20,
    E1000_TXD_CMD_VLE = 0x40,
    E1000_TXD_CMD_TCP = 0x01,  // of a context
    E1000_TXD_CMD_IP = 0x02,

    E1000_TXD_STAT_DD = 0x01,
    E1000_TXD_STAT_RESERVED = 0xF0,

    E1000_TXD_POPTS_IXSM = 0x01,
    E1000_TXD_POPTS_TXSM = 0x02,
};

// As the device writes them back; all begin with buffer addresses when the guest hands them over.
struct E1000RxLegacyDescriptor {
    uint64_t address;
    uint16_t length;
    uint16_t checksum;
    uint8_t status;
    uint8_t errors;
    uint16_t vlanTag;
};
struct E1000RxExtendedDescriptor {
    uint32_t rssInformation;
    uint16_t ipId;
    uint16_t checksum;
    uint32_t statusAndErrors;  // the errors of the legacy form are in the top byte
    uint16_t length;
    uint16_t vlanTag;

    // Packet split takes a second slot of the ring.
    uint16_t headerLength;
    uint16_t lengths[3];  // of buffers 1 to 3
    uint64_t reserved;
};
static_assert(sizeof(E1000RxLegacyDescriptor) == kE1000DescriptorSize &&
              sizeof(E1000RxExtendedDescriptor) == 2 * kE1000DescriptorSize);

enum E1000RxBits : uint32_t {
    E1000_RXD_STAT_DD = 0x01,
    E1000_RXD_STAT_EOP = 0x02,
    E1000_RXD_STAT_VP = 0x08,
    E1000_RXD_STAT_UDPCS = 0x10,
    E1000_RXD_STAT_TCPCS = 0x20,
    E1000_RXD_STAT_IPCS = 0x40,
    E1000_RXD_STAT_PIF = 0x80,     // legacy
    E1000_RXD_STAT_IPIDV = 0x200,  // this and the rest: extended
    E1000_RXD_STAT_UDPV = 0x400,
    E1000_RXD_TYPE_IPV4 = 1u << 16,
    E1000_RXD_TYPE_IPV4_L4 = 2u << 16,
    E1000_RXD_TYPE_IPV6 = 5u << 16,
    E1000_RXD_TYPE_IPV6_L4 = 6u << 16,

    E1000_RXD_ERR_TCPE = 0x20,
    E1000_RXD_ERR_IPE = 0x40,
};
