// For tests of 3D in a running machine: what a driver does with the graphics adapter, written down
// by a test with a machine of its own, and done again by a program in another machine's guest.
//
//     class Driver : public svga3dDriver::DXDriver<svgaTape::Recorder<svgaGLGuest::Guest>> {};
//
// The tape is a disk image. It begins with the driver's first command buffer, and has each buffer
// behind the pages that the driver has written for it. Addresses are those of the machine that was
// recorded, from kFirstByte on: commands that tell page numbers are corrected when they are played.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "devices/svga/cmd/svgaCommandId.h"

namespace svgaTape {

enum Kind : uint32_t {
    END = 0,
    PAGE = 1,    // `place`: its number, from kFirstByte on
    BUFFER = 2,  // of commands
    PAUSE = 3,   // where players stop and go on
};
struct Record {
    uint32_t kind;
    uint32_t size;  // of what follows, in bytes
    uint32_t place;
    uint32_t flags;      // SVGACBFlags
    uint32_t dxContext;  // with SVGA_CB_DX_CONTEXT
    uint32_t reserved[3];
};
static_assert(sizeof(Record) == 32);

inline constexpr uint64_t kFirstByte = 0x200000;
inline constexpr uint32_t kPageBytes = 4096;
inline constexpr uint32_t kMaxPages = 8192;

// Calls correct(word) for each number of a page in a buffer of 3D commands.
template <typename Correct>
void ForEachPageNumber(std::span<uint32_t> commands, Correct correct) {
    for (size_t i = 0; i + 2 <= commands.size(); i += 2 + commands[i + 1] / sizeof(uint32_t)) {
        if (commands[i] == SVGA_CMD_SET_OTABLE_64) {
            correct(&commands[i + 3]);
        } else if (commands[i] == SVGA_CMD_DEFINE_MOB_64) {
            correct(&commands[i + 4]);
        }
    }
}

#ifdef GTEST_API_  // players have no guest of the tests

template <typename Guest>
class Recorder : public Guest {
  protected:
    void StartTape() {
        tape_.clear();
        known_.assign(size_t{kMaxPages} * kPageBytes, 0);
        isRecording_ = true;
    }
    void Pause() { Append({.kind = PAUSE}, nullptr); }
    std::vector<uint8_t> TakeTape() {
        Append({.kind = END}, nullptr);
        isRecording_ = false;
        return std::move(tape_);
    }

    void Submit(const SVGACBHeader& header, const std::vector<uint32_t>& words,
                uint32_t context = 0) {
        if (isRecording_ && context == 0) {
            RecordPages();
            Append({.kind = BUFFER,
                    .size = static_cast<uint32_t>(words.size() * sizeof(uint32_t)),
                    .place = 0,
                    .flags = header.flags,
                    .dxContext = header.dxContext,
                    .reserved = {}},
                   words.data());
        }
        Guest::Submit(header, words, context);
    }
    SVGACBHeader WaitForBuffer() {
        const SVGACBHeader header = Guest::WaitForBuffer();
        if (isRecording_) {
            ReadPages(&known_);  // with what the adapter has written
        }
        return header;
    }

  private:
    void Append(const Record& record, const void* data) {
        const auto* const start = reinterpret_cast<const uint8_t*>(&record);
        tape_.insert(tape_.end(), start, start + sizeof record);
        const auto* const bytes = static_cast<const uint8_t*>(data);
        tape_.insert(tape_.end(), bytes, bytes + record.size);
    }
    static void ReadPages(std::vector<uint8_t>* pages) {
        PhysMem_Read(kFirstByte, pages->data(), pages->size(), 0, PHYSMEM_REQUESTER_CPU);
    }
    void RecordPages() {
        std::vector<uint8_t> now(known_.size());
        ReadPages(&now);
        for (uint32_t page = 0; page < kMaxPages; page++) {
            const size_t at = size_t{page} * kPageBytes;
            if (memcmp(&now[at], &known_[at], kPageBytes) != 0) {
                Append({.kind = PAGE, .size = kPageBytes, .place = page}, &now[at]);
            }
        }
        known_ = std::move(now);
    }

    bool isRecording_ = false;
    std::vector<uint8_t> tape_;
    std::vector<uint8_t> known_;  // the driver's memory after the last buffer
};

#endif

}  // namespace svgaTape
