// For guestTools: plays tapes (svgaTape.h) on the guest's graphics adapter, without a driver of the
// kernel. The program has the ports (iopl) and runs as root.
//
// The driver's memory is a part of the guest's that the kernel doesn't use ("mem=" on its command
// line). It keeps its contents between two calls, and so does the adapter.
#pragma once

#include <fcntl.h>
#include <sys/io.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "monitor/boot/testing/svgaTape.h"

namespace guestSVGA {

enum Register : uint32_t {
    ENABLE = 1,
    WIDTH = 2,
    HEIGHT = 3,
    BITS_PER_PIXEL = 7,
    CAPABILITIES = 17,
    CONFIG_DONE = 20,
    COMMAND_LOW = 48,
    COMMAND_HIGH = 49,
};

struct BufferHeader {
    uint32_t status;
    uint32_t errorOffset;
    uint64_t id;
    uint32_t flags;
    uint32_t length;
    uint64_t commands;
    uint32_t offset;
    uint32_t dxContext;
    uint32_t reserved[6];
};
static_assert(sizeof(BufferHeader) == 64);

[[noreturn]] inline void Fail(const std::string& what) {
    fprintf(stderr, "svga: %s\n", what.c_str());
    exit(1);
}

class Adapter {
  public:
    // `memory`: the guest-physical address of 64 MB that nobody uses.
    explicit Adapter(uint64_t memory) : address_(memory) {
        for (const auto& entry : std::filesystem::directory_iterator("/sys/bus/pci/devices")) {
            const int config = open((entry.path() / "config").c_str(), O_RDWR);
            uint32_t ids = 0, bar = 0;
            constexpr uint32_t kIds = 0x0A10C9B1;
            if (config >= 0 && pread(config, &ids, 4, 0) == 4 && ids == kIds &&
                pread(config, &bar, 4, 0x10) == 4) {
                const uint16_t command = 0x7;  // ports, memory, and the use of memory
                if (pwrite(config, &command, sizeof command, 4) != sizeof command) {
                    Fail("no access");
                }
                port_ = static_cast<uint16_t>(bar & ~3u);
                fifo_ = static_cast<volatile uint32_t*>(
                    Map((entry.path() / "resource2").c_str(), 0, kFifoBytes));
            }
            close(config);
        }
        if (port_ == 0) {
            Fail("there is none");
        }
        memory_ = static_cast<uint8_t*>(Map("/dev/mem", address_, kBytes));
    }

    void Set(uint32_t number, uint32_t value) const {
        outl(number, port_);
        outl(value, static_cast<uint16_t>(port_ + 1));
    }
    uint32_t Get(uint32_t number) const {
        outl(number, port_);
        return inl(static_cast<uint16_t>(port_ + 1));
    }

    // What a driver does when it is loaded.
    void Start() {
        memset(memory_, 0, kBytes);
        Set(WIDTH, 640);
        Set(HEIGHT, 480);
        Set(BITS_PER_PIXEL, 32);
        Set(ENABLE, 1);
        constexpr uint32_t kRegisterBytes = 291 * 4;
        const uint32_t ring[] = {kRegisterBytes, 2 * kRegisterBytes, kRegisterBytes,
                                 kRegisterBytes};
        for (size_t i = 0; i < std::size(ring); i++) {
            fifo_[i] = ring[i];
        }
        Set(CONFIG_DONE, 1);
        constexpr uint32_t kDeviceContext = 63;
        Run({}, {1, 1, 0}, kDeviceContext);
    }
    void Stop() const {
        Set(CONFIG_DONE, 0);
        Set(ENABLE, 0);
    }

    void WritePage(uint32_t place, const std::vector<uint8_t>& bytes) {
        memcpy(memory_ + size_t{place} * svgaTape::kPageBytes, bytes.data(), bytes.size());
    }

    void Run(const svgaTape::Record& record, std::vector<uint32_t> commands, uint32_t context = 0) {
        if (context == 0) {
            svgaTape::ForEachPageNumber(commands, [this](uint32_t* page) {
                *page += static_cast<uint32_t>((address_ - svgaTape::kFirstByte) / 4096);
            });
        }
        const auto bytes = static_cast<uint32_t>(commands.size() * sizeof(uint32_t));
        memcpy(memory_ + kCommands, commands.data(), bytes);
        auto* const header = reinterpret_cast<volatile BufferHeader*>(memory_ + kHeader);
        header->status = 0;
        header->flags = record.flags;
        header->length = bytes;
        header->commands = address_ + kCommands;
        header->offset = 0;
        header->dxContext = record.dxContext;
        Set(COMMAND_HIGH, 0);
        Set(COMMAND_LOW, static_cast<uint32_t>(address_ + kHeader) | context);
        while (header->status == 0) {
            usleep(1000);
        }
        if (header->status != 1) {
            Fail("status " + std::to_string(header->status) + " at " +
                 std::to_string(header->errorOffset));
        }
    }

  private:
    static constexpr size_t kBytes = 64 << 20;
    static constexpr size_t kFifoBytes = 0x10000;
    // Behind the tape's pages.
    static constexpr size_t kHeader = size_t{svgaTape::kMaxPages} * svgaTape::kPageBytes;
    static constexpr size_t kCommands = kHeader + svgaTape::kPageBytes;

    static void* Map(const char* file, uint64_t offset, size_t bytes) {
        const int descriptor = open(file, O_RDWR | O_SYNC);
        void* const memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor,
                                  static_cast<off_t>(offset));
        if (memory == MAP_FAILED) {
            Fail(std::string("can't map ") + file + ": " + strerror(errno));
        }
        close(descriptor);
        return memory;
    }

    const uint64_t address_;
    uint8_t* memory_ = nullptr;
    volatile uint32_t* fifo_ = nullptr;
    uint16_t port_ = 0;
};

// Plays one part: what is between two pauses, from 0 on. The first starts the adapter.
inline int Play(const std::string& file, uint64_t memory, int part) {
    Adapter adapter(memory);
    if (part == 0) {
        adapter.Start();
    }
    std::ifstream tape(file, std::ios::binary);
    int numBuffers = 0;
    for (svgaTape::Record record; tape.read(reinterpret_cast<char*>(&record), sizeof record);) {
        std::vector<uint8_t> bytes(record.size);
        tape.read(reinterpret_cast<char*>(bytes.data()), record.size);
        if (record.kind == svgaTape::END || part < 0) {
            break;
        }
        if (record.kind == svgaTape::PAUSE) {
            part--;
        } else if (part == 0 && record.kind == svgaTape::PAGE) {
            adapter.WritePage(record.place, bytes);
        } else if (part == 0) {
            std::vector<uint32_t> commands(bytes.size() / sizeof(uint32_t));
            memcpy(commands.data(), bytes.data(), bytes.size());
            adapter.Run(record, std::move(commands));
            numBuffers++;
        }
    }
    printf("%d buffers\n", numBuffers);
    return numBuffers != 0 ? 0 : 1;
}

}  // namespace guestSVGA
