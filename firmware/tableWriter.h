// Writes a table of ACPI or SMBIOS, field by field.
#pragma once

#include "firmware/base.h"

class TableWriter {
  public:
    explicit TableWriter(uint8_t* start) : start_(start), next_(start) {}

    uint8_t* Start() const { return start_; }
    uint32_t Size() const { return next_ - start_; }

    // Each of these takes one field or several.
    template <typename... Values>
    void U8(Values... values) {
        (Put<uint8_t>(values), ...);
    }
    template <typename... Values>
    void U16(Values... values) {
        (Put<uint16_t>(values), ...);
    }
    template <typename... Values>
    void U32(Values... values) {
        (Put<uint32_t>(values), ...);
    }
    template <typename... Values>
    void U64(Values... values) {
        (Put<uint64_t>(values), ...);
    }
    void Bytes(const void* data, size_t bytes) {
        memcpy(next_, data, bytes);
        next_ += bytes;
    }
    void Zeros(size_t bytes) {
        memset(next_, 0, bytes);
        next_ += bytes;
    }
    // Without its NUL.
    void Text(const char* text) {
        while (*text != '\0') {
            *next_++ = *text++;
        }
    }

  private:
    template <typename T>
    void Put(T value) {
        Field<T>(next_, 0) = value;
        next_ += sizeof value;
    }

    uint8_t* const start_;
    uint8_t* next_;
};
