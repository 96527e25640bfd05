// The ports, registers and descriptors of AMD's PCnet-PCI II (Am79C970A), by its manual's names.
#pragma once

#include <cstdint>

// Behind the address PROM come four ports of 2 bytes, or of 4 once the guest has written a dword to
// the first: RDP, RAP, reset and BDP.
inline constexpr uint16_t kLanceAPROMSize = 16;
inline constexpr uint16_t kLanceRDPPort = 16;
enum LancePort : uint16_t { LANCE_RDP, LANCE_RAP, LANCE_RESET, LANCE_BDP };

// Not of the real chip: a driver writes a tag here to get the ports of a qevnet adapter, or back.
inline constexpr uint16_t kLanceMorphPort = 0x20;
inline constexpr uint16_t kLanceQevnetPorts = 0x24;
inline constexpr uint16_t VLANCE_CHIP_VLANCE = 0x2934;
inline constexpr uint16_t VLANCE_CHIP_QEVNET = 0x4392;

enum LanceCSR : uint8_t {
    CSR_STATUS = 0,
    CSR_IADR = 1,  // values of more than 16 bits go on in the next registers
    CSR_MASKS = 3,
    CSR_FEATURES = 4,
    CSR_EXTINT = 5,
    CSR_LADRF = 8,
    CSR_PADR = 12,
    CSR_MODE = 15,
    CSR_CXBAL = 20,
    CSR_BADR = 24,
    CSR_BADX = 30,
    CSR_SWSTYLE = 58,
    CSR_RCVRL = 76,
    CSR_XMTRL = 77,  // the real chip has it in 78, and negated
    CSR_DMATCFW = 80,
    CSR_DMABAT = 82,
    CSR_CHIPID = 88,
    CSR_MISSED = 112,
    CSR_TEST1 = 124,
    CSR_PROBE = 255,  // drivers use it to tell chips apart
};

enum LanceBCR : uint8_t {
    BCR_MSRDA = 0,
    BCR_MSWRA = 1,
    BCR_MC = 2,
    BCR_LNKST = 4,  // the first of four lights
    BCR_FDC = 9,
    BCR_IOBASEL = 16,
    BCR_IOBASEU = 17,
    BCR_BSBC = 18,
    BCR_EEPROM = 19,
    BCR_SWSTYLE = 20,
    BCR_INTCON = 21,
    BCR_PCILAT = 22,
};
inline constexpr int kLanceLights = 4;

enum LanceBits : uint16_t {
    CSR0_INIT = 0x0001,
    CSR0_STRT = 0x0002,
    CSR0_STOP = 0x0004,
    CSR0_TDMD = 0x0008,
    CSR0_TXON = 0x0010,
    CSR0_RXON = 0x0020,
    CSR0_IENA = 0x0040,
    CSR0_INTR = 0x0080,
    CSR0_IDON = 0x0100,
    CSR0_TINT = 0x0200,
    CSR0_RINT = 0x0400,
    CSR0_MERR = 0x0800,
    CSR0_MISS = 0x1000,
    CSR0_ERR = 0x8000,
    CSR0_ERRORS = 0x7800,
    CSR0_CAUSES = 0x7F00,    // a written 1 clears them
    CSR0_MASKABLE = 0x5F00,  // by the same bits of CSR3

    CSR3_BITS = 0x5F7C,
    CSR4_CAUSES = 0x022A,  // each has its mask in the bit below
    CSR4_CONTROLS = 0x1D15,
    CSR4_TXDPOLL = 0x1000,

    CSR5_SPND = 0x0001,

    MODE_DRX = 0x0001,
    MODE_DTX = 0x0002,
    MODE_DRCVBC = 0x4000,
    MODE_PROM = 0x8000,

    SWSTYLE_STYLE = 0x00FF,
    SWSTYLE_SSIZE32 = 0x0100,
    SWSTYLE_CSRPCNET = 0x0200,

    MC_APROMWE = 0x0100,
    BSBC_DWIO = 0x0080,
    FDC_FDEN = 0x0001,
    LED_LNKSTE = 0x0040,
    LED_FDLSE = 0x0100,
    LED_LEDOUT = 0x8000,
};

// What INIT reads at IADR. Ring lengths are the logarithms of counts.
struct LanceInitBlock32 {
    uint16_t mode;
    uint8_t rxLength;  // in the upper 4 bits
    uint8_t txLength;
    uint16_t address[3];
    uint16_t reserved;
    uint16_t filter[4];
    uint32_t rxRing;
    uint32_t txRing;
};
struct LanceInitBlock16 {
    uint16_t mode;
    uint16_t address[3];
    uint16_t filter[4];
    uint32_t rxRing;  // 24 bits, with the length in the upper 3
    uint32_t txRing;
};
static_assert(sizeof(LanceInitBlock32) == 28 && sizeof(LanceInitBlock16) == 24);
inline constexpr uint32_t kLance24BitAddress = 0xFFFFFF;

// The status byte of a descriptor.
enum LanceDescriptorBits : uint8_t { LANCE_ENP = 0x01, LANCE_STP = 0x02, LANCE_OWN = 0x80 };
