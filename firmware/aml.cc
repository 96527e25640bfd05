// Writes AML. See aml.h.
#include "firmware/aml.h"

namespace {

constexpr uint8_t kNameOp = 0x08;
constexpr uint8_t kDWordPrefix = 0x0C;
constexpr uint8_t kStringPrefix = 0x0D;
constexpr uint8_t kMultiNamePrefix = 0x2F;
constexpr uint8_t kTwoMoreLengthBytes = 0x80;

// Resource descriptors.
constexpr uint8_t kIRQTag = 0x22;
constexpr uint8_t kDMATag = 0x2A;
constexpr uint8_t kPortsTag = 0x47;
constexpr uint8_t kFixedMemoryTag = 0x86;
constexpr uint8_t kDecodes16Bits = 1;
constexpr uint8_t kWritable = 1;

constexpr char kDigits[] = "0123456789ABCDEF";

}  // namespace

AMLNumberedName::AMLNumberedName(char letter, uint32_t number)
    : text_{letter, kDigits[number >> 8 & 0xF], kDigits[number >> 4 & 0xF], kDigits[number & 0xF],
            '\0'} {}

void AMLWriter::Integer(uint32_t value) {
    if (value <= UINT8_MAX) {
        U8(kBytePrefix, value);
    } else {
        U8(kDWordPrefix);
        U32(value);
    }
}

void AMLWriter::String(const char* text) {
    U8(kStringPrefix);
    Text(text);
    U8(0);
}

// Three letters of five bits and four digits, the highest byte first.
void AMLWriter::EisaId(const char* id) {
    uint32_t value = 0;
    for (int i = 0; i < 3; i++) {
        value = value << 5 | (id[i] - '@');
    }
    for (int i = 3; i < 7; i++) {
        value = value << 4 | (id[i] <= '9' ? id[i] - '0' : id[i] - 'A' + 10);
    }
    Integer(__builtin_bswap32(value));
}

void AMLWriter::Path(const char* first, const char* second, const char* third) {
    U8('\\', kMultiNamePrefix, 4);
    Text("_SB_");
    Text(first);
    Text(second);
    Text(third);
}

void AMLWriter::Name(const char* name) {
    U8(kNameOp);
    Text(name);
}

void AMLWriter::NameInteger(const char* name, uint32_t value) {
    Name(name);
    Integer(value);
}

void AMLWriter::Ports(uint16_t first, uint8_t count) {
    U8(kPortsTag, kDecodes16Bits);
    U16(first, first);
    U8(1, count);
}

void AMLWriter::IRQ(int irq) {
    U8(kIRQTag);
    U16(1 << irq);
}

void AMLWriter::DMA(int channel) { U8(kDMATag, 1 << channel, 0); }

void AMLWriter::Memory(uint32_t address, uint32_t bytes) {
    U8(kFixedMemoryTag);
    U16(9);
    U8(kWritable);
    U32(address, bytes);
}

void AMLWriter::SetLength(uint32_t start) {
    const uint32_t bytes = Size() - start;
    Start()[start] = kTwoMoreLengthBytes | (bytes & 0xF);
    Field<uint16_t>(Start(), start + 1) = bytes >> 4;
}
