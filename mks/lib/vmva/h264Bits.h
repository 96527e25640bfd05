// The bits and bytes of H.264 streams.
//
// A stream is a row of NAL units, each behind a start code, 00 00 01. Inside a unit, a 03 after two
// zeros keeps their bytes from looking like one; it isn't part of the data.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

inline constexpr size_t H264_START_CODE_SIZE = 3;

// The next place at or after `from` with two zeros before a byte of at most 1: a start code, or the
// zeros before one. The size of `data` when there is none.
size_t VMVAH264_FindZeros(std::span<const uint8_t> data, size_t from);

// Copies a stream and blanks the units, with their start codes, whose type isn't in the mask (a bit
// for each type). `dst` has the same size, and may be the same memory.
inline constexpr uint32_t H264_SLICE_UNITS = 0x3E;
void VMVAH264_FilterNALUnits(std::span<const uint8_t> src, uint32_t allowedTypes, uint8_t* dst);

// Reads the data of a NAL unit, which must stay where it is. The 03s are taken out as the reading
// goes on, so a slice's header costs little.
class VMVABitReader {
  public:
    void Start(std::span<const uint8_t> unit);
    // A unit of which all is read, or looked at by HasMoreData.
    void StartWhole(std::span<const uint8_t> unit);

    uint32_t U(uint32_t count);  // up to 32 bits. Behind the end only what there is counts
    bool Flag() { return U(1) != 0; }
    // A code above `max` fails, and reads as 0.
    uint32_t Ue(uint32_t max = UINT32_MAX);
    int32_t Se(int32_t min, int32_t max);

    bool HasMoreData();                               // before the stop bit; after StartWhole
    size_t GetPosition() const { return position_; }  // in bits, without the 03s
    bool HasFailed() const { return hasFailed_; }

  private:
    void Fill();
    // All that can be read at once are the 64 bits that are loaded here.
    size_t GetBitsLeft() {
        if (position_ + 64 > data_.size() * 8 && !source_.empty()) {
            Fill();
        }
        return data_.size() * 8 - position_;
    }
    uint64_t Peek() const;  // the next 57 bits at least, at the top; zeros behind the end

    std::span<const uint8_t> source_;  // not looked at yet
    uint32_t zeros_ = 0;               // before it
    std::vector<uint8_t> data_;        // kept from unit to unit
    size_t position_ = 0;
    bool hasFailed_ = false;
};

class VMVABitWriter {
  public:
    void U(uint32_t count, uint32_t value);
    void Ue(uint32_t value);
    void Se(int32_t value);
    void StartCode();  // after whole bytes
    void TrailingBits();
    const std::vector<uint8_t>& GetBytes() const { return bytes_; }

  private:
    std::vector<uint8_t> bytes_;
    uint32_t freeBits_ = 0;  // of the last byte
};
