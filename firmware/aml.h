// Writes AML, the byte code of ACPI's definition blocks: as much of it as the SSDT needs.
//
// An operator is written before its operands. What has a body takes a function that writes it.
// Names have four characters.
#pragma once

#include "firmware/tableWriter.h"

// A name of one letter and three hexadecimal digits.
class AMLNumberedName {
  public:
    AMLNumberedName(char letter, uint32_t number);
    operator const char*() const { return text_; }

  private:
    char text_[5];
};

class AMLWriter : public TableWriter {
  public:
    using TableWriter::TableWriter;

    void Integer(uint32_t value);
    void String(const char* text);
    void EisaId(const char* id);  // "PNP0501"
    void Argument(int number) { U8(kArg0Op + number); }
    // The name \_SB.first.second.third.
    void Path(const char* first, const char* second, const char* third);

    // The value follows.
    void Name(const char* name);
    void NameInteger(const char* name, uint32_t value);
    // The operands follow: the value; the object and the code.
    void Return() { U8(kReturnOp); }
    void Notify() { U8(kNotifyOp); }
    // Calls a method with numbers.
    template <typename... Numbers>
    void Call(const char* method, Numbers... numbers) {
        Text(method);
        (Integer(numbers), ...);
    }

    template <typename Body>
    void Scope(const char* name, const Body& body) {
        U8(kScopeOp);
        WithLength([&] { Text(name), body(); });
    }
    template <typename Body>
    void Device(const char* name, const Body& body) {
        U8(kExtendedOp, kDeviceOp);
        WithLength([&] { Text(name), body(); });
    }
    template <typename Body>
    void Method(const char* name, int arguments, const Body& body) {
        U8(kMethodOp);
        WithLength([&] { Text(name), U8(arguments), body(); });
    }
    template <typename Body>
    void IfFirstArgumentIs(uint32_t value, const Body& body) {
        U8(kIfOp);
        WithLength([&] { U8(kEqualOp), Argument(0), Integer(value), body(); });
    }
    template <typename... Numbers>
    void Package(Numbers... numbers) {
        U8(kPackageOp);
        WithLength([&] { U8(sizeof...(numbers)), (Integer(numbers), ...); });
    }

    // The name _CRS, with a body of the calls below.
    template <typename Body>
    void Resources(const Body& body) {
        Name("_CRS");
        U8(kBufferOp);
        WithLength([&] {
            U8(kBytePrefix, 0);
            const uint32_t start = Size();
            body();
            U8(kEndTag, 0);
            Start()[start - 1] = Size() - start;
        });
    }
    void Ports(uint16_t first, uint8_t count);
    void IRQ(int irq);
    void DMA(int channel);
    void Memory(uint32_t address, uint32_t bytes);

  private:
    static constexpr uint8_t kBytePrefix = 0x0A;
    static constexpr uint8_t kScopeOp = 0x10;
    static constexpr uint8_t kBufferOp = 0x11;
    static constexpr uint8_t kPackageOp = 0x12;
    static constexpr uint8_t kMethodOp = 0x14;
    static constexpr uint8_t kExtendedOp = 0x5B;
    static constexpr uint8_t kArg0Op = 0x68;
    static constexpr uint8_t kEndTag = 0x79;
    static constexpr uint8_t kDeviceOp = 0x82;
    static constexpr uint8_t kNotifyOp = 0x86;
    static constexpr uint8_t kEqualOp = 0x93;
    static constexpr uint8_t kIfOp = 0xA0;
    static constexpr uint8_t kReturnOp = 0xA4;

    // A length always takes three bytes here, which hold up to 1 MiB.
    template <typename Body>
    void WithLength(const Body& body) {
        const uint32_t start = Size();
        Zeros(3);
        body();
        SetLength(start);
    }
    void SetLength(uint32_t start);
};
