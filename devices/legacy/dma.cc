/*
 * Keeps the registers of two DMA controllers for the guest and the position of every channel in
 * its buffer. The guest programs them through Access; devices come in through the DMA_ functions
 * to wait for a channel, look up its buffer and report progress. The two sides meet in the mask:
 * unmasking a channel runs the request waiting on it, within the guest's port write, and the end
 * of the buffer masks it again unless its mode reloads it. While a device has set a rate, the
 * guest reads a position computed from a clock instead of the reported progress.
 */
#include "devices/legacy/dma.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/calls/disk.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/time/vmTime.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

constexpr unsigned kControllers = 2;
constexpr unsigned kChannelsEach = kDMAChannels / kControllers;

// Registers 0 to 7 are the channels' addresses and counts, in pairs.
enum Register : unsigned {
    REG_COMMAND = 8,  // read: the status
    REG_REQUEST = 9,
    REG_MASK = 10,
    REG_MODE = 11,
    REG_CLEAR_FLIP_FLOP = 12,
    REG_MASTER_CLEAR = 13,
    REG_CLEAR_MASKS = 14,
    REG_ALL_MASKS = 15,
};
constexpr unsigned kRegisters = 16;
// Indexed by register number less REG_COMMAND, so the order must follow the enum.
constexpr const char* kRegisterNames[] = {
    "DMA controller command",    "DMA controller request",       "DMA controller mask",
    "DMA controller mode",       "DMA controller clearFF",       "DMA controller Master Disable",
    "DMA controller Clear Mask", "DMA controller Write All Mask"};

constexpr uint16_t kSecondControllerPort = 0xC0;  // its registers are at every other port
// The index is the channel's number; Access relies on that to get from port to channel.
constexpr uint16_t kPagePorts[kDMAChannels] = {0x87, 0x83, 0x81, 0x82, 0x8F, 0x8B, 0x89, 0x8A};

constexpr uint8_t kChannelBits = 0x03;  // of what is written to REG_MASK and REG_MODE
constexpr uint8_t MASK_SET = 0x04;
constexpr int kModeTypeShift = 2;
constexpr uint8_t MODE_AUTO_INIT = 0x10;
constexpr uint8_t MODE_DECREMENT = 0x20;
constexpr uint8_t STATUS_TERMINAL_COUNTS = 0x0F;

constexpr uint8_t kMasked = 0xFF;
constexpr uint32_t kOffsetMask = 0xFFFF;  // of an address; the page is above it
// Byte 2 is bits 16 to 23, counted from the low end as a little-endian host stores them.
constexpr int kPageByte = 2;
// A word channel's doubled offset reaches into bit 16, so the lowest bit of the page gives way to
// it.
constexpr uint32_t kWordPageMask = 0xFE0000;
constexpr uint64_t kUsPerSecond = 1'000'000;

// ---- State -------------------------------------------------------------------------------------

struct Position {
    // The page in bits 16 to 23 over a 16-bit offset, which counts words on a word channel.
    // DMA_GetTransfer turns it into a byte address.
    uint32_t address = 0;
    uint32_t count = 0;  // of bytes or words, less one
};

// The guest's writes set `current` and `base` together; progress moves only `current`. A
// checkpoint holds the positions, mask and mode, but not the request, rate, clock or start time.
struct Channel {
    Position current;
    Position base;
    Position timed;  // what the guest last saw
    uint8_t mask = kMasked;
    uint8_t mode = 0;

    // Null when no device waits. RunRequest clears it before the call, so a request runs once.
    DMARequestFn request = nullptr;
    void* requestData = nullptr;

    // In bytes a second, also on a word channel; 0 when the device doesn't stream.
    uint32_t rate = 0;
    VmTimeVirtualRealClock* clock = nullptr;
    // The reading of `clock` at which the stream stood at the start of the buffer.
    int64_t startUs = 0;
};

struct Controller {
    // Bit n is set when the controller's channel n reaches the end of its buffer. Reading the
    // register clears these bits.
    uint8_t status = 0;
    uint8_t command = 0;
    uint8_t flipFlop = 0;  // the byte of an address or count that is next
};

}  // namespace

struct DMA : Device {
    using Device::Device;

    Controller controllers[kControllers];
    Channel channels[kDMAChannels];
    bool changed = false;  // since the last checkpoint
};

namespace {

// Channel 4 only joins the two controllers.
uint32_t BytesPerUnit(unsigned number) { return number > kChannelsEach ? 2 : 1; }

Channel& ChannelOf(DMA* dma, unsigned number) {
    VERIFY(number < kDMAChannels);
    return dma->channels[number];
}

// Without a clock the time is 0; the result matters only while a rate is set.
int64_t NowUs(const Channel& channel) {
    return channel.clock == nullptr ? 0 : VmTime_AdvanceVirtualRealClock(channel.clock);
}

// Addresses wrap within their page.
Position Moved(Position position, uint32_t units, uint8_t mode) {
    // The subtraction may wrap below zero, which the mask on the offset makes right. Counting up
    // by one from 0x1FFFF gives 0x10000, not 0x20000.
    const uint32_t offset =
        (mode & MODE_DECREMENT) != 0 ? position.address - units : position.address + units;
    // Moving by all the units left, count + 1, leaves a count of 0xFFFF.
    return {(position.address & ~kOffsetMask) | (offset & kOffsetMask),
            (position.count - units) & kOffsetMask};
}

void RunRequest(Channel* channel, unsigned number) {
    if (channel->mask == 0 && channel->request != nullptr) {
        // The request is cleared before the callback runs, so the callback can register the next
        // one without losing it on return.
        std::exchange(channel->request, nullptr)(number, channel->requestData);
        // Read after the callback, which may just have set the rate and with it the clock.
        channel->startUs = NowUs(*channel);
    }
}

// Unmasking may call into a device before this returns. Masking never does, as RunRequest checks
// the mask just stored.
void SetMask(DMA* dma, unsigned number, bool masked) {
    dma->channels[number].mask = masked ? kMasked : 0;
    RunRequest(&dma->channels[number], number);
}

// ---- Accesses ----------------------------------------------------------------------------------

uint8_t& ByteOf(uint32_t& value, int byte) { return reinterpret_cast<uint8_t*>(&value)[byte]; }

void UpdateTimed(Channel* channel, unsigned number) {
    const auto elapsedUs = static_cast<uint64_t>(NowUs(*channel) - channel->startUs);
    // Multiplying first keeps the fraction of a second. At 176400 bytes a second, 10000 us are
    // 1764 bytes, or 882 units on a word channel.
    const uint64_t units = elapsedUs * channel->rate / kUsPerSecond / BytesPerUnit(number);
    // The remainder makes the position go round the buffer: with a base count of 511, 882 units
    // come to 370 past the base and a count of 141. The base count must stay within 16 bits, or
    // adding one could give a divisor of 0.
    channel->timed = Moved(channel->base, static_cast<uint32_t>(units % (channel->base.count + 1)),
                           channel->mode);
}

void AccessPosition(DMA* dma, unsigned number, uint32_t Position::*field, bool isWrite,
                    uint8_t* value) {
    Channel& channel = dma->channels[number];
    uint8_t& flipFlop = dma->controllers[number / kChannelsEach].flipFlop;
    // Takes the old state as the byte to access and toggles it: low first, then high. The channels
    // of a controller share the flip-flop, and so do reads and writes, so a lone access shifts the
    // meaning of the next one.
    const int byte = std::exchange(flipFlop, flipFlop == 0) != 0;
    if (isWrite) {
        ByteOf(channel.current.*field, byte) = *value;
        // Copies the whole field, page included. Between the two writes the base holds the new low
        // byte with the old high one.
        channel.base.*field = channel.current.*field;
        return;
    }
    if (channel.rate == 0) {
        channel.timed = channel.current;
    } else if (byte == 0) {  // the high byte belongs to the low one
        // If the offset went from 0x10FF to 0x1100 between the two reads, a fresh value for the
        // high byte would give the guest 0x11FF. So the high byte comes from the position kept
        // here.
        UpdateTimed(&channel, number);
    }
    *value = ByteOf(channel.timed.*field, byte);
}

uint8_t ReadControl(Controller* controller, unsigned reg) {
    if (reg == REG_COMMAND) {
        // Returns the status as it was; the terminal counts are gone for the next read.
        return std::exchange(controller->status, controller->status & ~STATUS_TERMINAL_COUNTS);
    }
    return reg == REG_MASTER_CLEAR ? 0 : 0xFF;
}

void WriteControl(DMA* dma, unsigned index, unsigned reg, uint8_t value) {
    Controller& controller = dma->controllers[index];
    const unsigned first = index * kChannelsEach;
    // Bit i masks the controller's channel i, and a clear bit unmasks it and runs its request. On
    // the second controller 0x0B masks channels 4, 5 and 7 and unmasks 6.
    const auto setMasks = [&](unsigned bits) {
        for (unsigned i = 0; i < kChannelsEach; i++) {
            SetMask(dma, first + i, (bits >> i & 1) != 0);
        }
    };
    switch (reg) {
        case REG_COMMAND:
            controller.command = value;
            break;
        case REG_MASK:
            // The low two bits pick the channel within the controller: 0x06 written to the second
            // one masks channel 6.
            SetMask(dma, first + (value & kChannelBits), (value & MASK_SET) != 0);
            break;
        case REG_MODE:
            dma->channels[first + (value & kChannelBits)].mode = value;
            break;
        case REG_CLEAR_FLIP_FLOP:
            controller.flipFlop = 0;
            break;
        case REG_MASTER_CLEAR:
            setMasks(~0u);
            controller.status = controller.flipFlop = 0;
            break;
        case REG_CLEAR_MASKS:
            setMasks(0);
            break;
        case REG_ALL_MASKS:
            setMasks(value);
            break;
    }
}

// A processor that runs into garbage makes such accesses, typically that of a bad boot record.
void RefuseWideAccess(uint16_t port, uint32_t size, uint32_t direction) {
    static uint32_t complaints;
    LogThrottled(&complaints, "DMA port %x: bad %d byte access (%x)\n", port,
                 static_cast<int>(size), direction);
    if (port != 0) {
        Disk_CheckMBR();
    }
}

uint32_t Access(void* data, uint16_t port, uint32_t, uint32_t size, uint32_t direction,
                void* buffer) {
    auto* const dma = static_cast<DMA*>(data);
    auto* const value = static_cast<uint8_t*>(buffer);
    const bool isWrite = direction == IOSPACE_OUT;
    // Wide accesses are turned away before any register or flip-flop changes.
    if (size != 1) {
        RefuseWideAccess(port, size, direction);
        return 1;
    }
    // Reads count too, since they can toggle the flip-flop, clear status bits or renew the timed
    // position.
    dma->changed = true;
    // Must come before the decoding below, which would take a page port, being under 0xC0, for a
    // register of the first controller.
    if (const auto* page = std::ranges::find(kPagePorts, port); page != std::end(kPagePorts)) {
        Channel& channel = dma->channels[page - kPagePorts];
        if (isWrite) {
            ByteOf(channel.current.address, kPageByte) = ByteOf(channel.base.address, kPageByte) =
                *value;
        } else {
            *value = ByteOf(channel.current.address, kPageByte);
        }
        return 1;
    }
    const unsigned index = port >= kSecondControllerPort;
    // Port 0xCA gives register 5 of the second controller, which is the count of channel 6.
    const unsigned reg = index == 0 ? port : (port - kSecondControllerPort) / 2;
    if (reg < REG_COMMAND) {
        AccessPosition(dma, index * kChannelsEach + reg / 2,
                       reg % 2 == 0 ? &Position::address : &Position::count, isWrite, value);
    } else if (isWrite) {
        WriteControl(dma, index, reg, *value);
    } else {
        *value = ReadControl(&dma->controllers[index], reg);
    }
    return 1;
}

// ---- Checkpoints, power ------------------------------------------------------------------------

// Older versions read these, though they mean nothing.
void SaveUnused(CheckpointState* state, CheckpointItem item) {
    uint8_t zero = 0;
    // On a restore the item isn't asked for at all.
    if (Checkpoint_IsSaving()) {
        Checkpoint_Uint8(state, item, &zero);
    }
}

// Serves both saving and restoring, so the item names and their order are the format. "CAR" holds
// the base address, while "CCR" holds the current count.
void MoveChannel(CheckpointState* state, unsigned i, Channel* channel) {
    Checkpoint_Uint32(state, {"CAR", i}, &channel->base.address);
    Checkpoint_Uint32(state, {"CCR", i}, &channel->current.count);
    SaveUnused(state, {"request", i});
    Checkpoint_Uint8(state, {"mask", i}, &channel->mask);
    Checkpoint_Uint8(state, {"mode", i}, &channel->mode);
    Checkpoint_Uint32(state, {"savedCCR", i}, &channel->base.count);
    Checkpoint_Uint32(state, {"timedCCR", i}, &channel->timed.count);
    if (!Checkpoint_IsSaving()) {
        // The base address stands in for the other two in case the reads below leave them as they
        // are. It has to come after "CAR" is read.
        channel->current.address = channel->timed.address = channel->base.address;
    }
    Checkpoint_Uint32(state, {"currentCAR", i}, &channel->current.address);
    Checkpoint_Uint32(state, {"timedCAR", i}, &channel->timed.address);
    // Keeps a restored count within 16 bits, so that count + 1 lies between 1 and 65536 and can't
    // wrap to 0 as a divisor.
    channel->current.count &= kOffsetMask;
    channel->base.count &= kOffsetMask;
}

int32_t Checkpoint(CheckpointState* state, void*) {
    DMA* const dma = theCurrentVM->dma;
    dma->changed = false;
    uint32_t count = kControllers;
    Checkpoint_Uint32(state, "numctrl", &count);
    // A restored count may differ; the lower of the two keeps the loop inside the array.
    for (unsigned i = 0; i < std::min(count, kControllers); i++) {
        Checkpoint_Uint8(state, {"status", i}, &dma->controllers[i].status);
        Checkpoint_Uint8(state, {"command", i}, &dma->controllers[i].command);
        Checkpoint_Uint8(state, {"flipflop", i}, &dma->controllers[i].flipFlop);
        SaveUnused(state, {"tmpRegister", i});
    }
    count = kDMAChannels;
    Checkpoint_Uint32(state, "numchan", &count);
    for (unsigned i = 0; i < std::min(count, kDMAChannels); i++) {
        MoveChannel(state, i, &dma->channels[i]);
    }
    return CHECKPOINT_DONE;
}

// The floppy controller powers on before this device, and so off after it.
void PowerOff(Device* device) {
    theCurrentVM->dma = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = [](void*) { return theCurrentVM->dma->changed; },
};

bool PowerOn() {
    auto* const dma = new DMA("DMA", &kDeviceOps);
    // Set before the ports are registered, because their descriptions take the lock from here.
    dma->lock = Device_GetDefaultLock();
    dma->checkpointOps = &kCheckpointOps;
    const auto add = [&](unsigned port, const char* name) {
        IOSpace_RegisterPort({.port = static_cast<uint16_t>(port),
                              .name = name,
                              .owner = kIOSpacePlatform,
                              .flags = IOSPACE_VM_LOCK,
                              .lock = dma->lock},
                             Access, dma);
    };
    for (unsigned reg = 0; reg < kRegisters; reg++) {
        const char* const name = reg >= REG_COMMAND ? kRegisterNames[reg - REG_COMMAND]
                                 : reg % 2 == 0     ? "DMA channel CAR Bottom 2 Bytes"
                                                    : "DMA channel CCR Bottom 2 Bytes";
        add(reg, name);
        // The second controller's sixteen registers lie at the even ports from 0xC0 to 0xDE.
        add(kSecondControllerPort + 2 * reg, name);
    }
    for (const uint16_t port : kPagePorts) {
        add(port, "DMA channel CAR Middle Byte");
    }
    // The checkpoint functions find the device through this pointer and not through their
    // argument, so it is set before the device is registered.
    theCurrentVM->dma = dma;
    Device_Register(dma);
    return true;
}

}  // namespace

// Replaces a request that still waits. On an unmasked channel the callback runs before this
// returns, so the caller's state must be ready for it.
void DMA_RegisterRequest(DMA* dma, unsigned number, DMARequestFn callback, void* data) {
    Channel& channel = ChannelOf(dma, number);
    channel.request = callback;
    channel.requestData = data;
    RunRequest(&channel, number);
}

DMATransfer DMA_GetTransfer(DMA* dma, unsigned number) {
    const Channel& channel = ChannelOf(dma, number);
    if (channel.mask != 0) {
        return {.type = DMA_INVALID, .address = UINT32_MAX, .baseAddress = UINT32_MAX};
    }
    const uint32_t unit = BytesPerUnit(number);
    const auto toBytes = [&](uint32_t address) {
        // A word channel with page 3 and offset 0x8000 holds 0x038000. The offset doubles to
        // 0x10000, the page keeps 0x020000, and the address is 0x030000.
        return unit == 1 ? address : (address & kOffsetMask) * unit | (address & kWordPageMask);
    };
    // Mode 0x46 has type bits 01, a transfer to memory. A count of 0x1FF on a word channel is 512
    // units, or 1024 bytes.
    return {.type = static_cast<DMATransferType>(channel.mode >> kModeTypeShift & 3),
            .address = toBytes(channel.current.address),
            .bytes = (channel.current.count + 1) * unit,
            .baseAddress = toBytes(channel.base.address),
            .baseBytes = (channel.base.count + 1) * unit};
}

void DMA_Advance(DMA* dma, unsigned number, uint32_t bytes) {
    Channel& channel = ChannelOf(dma, number);
    const uint32_t left = channel.current.count + 1;
    // Rounds down, so an odd byte on a word channel isn't counted.
    const uint32_t units = std::min(bytes / BytesPerUnit(number), left);
    dma->changed = true;
    channel.current = Moved(channel.current, units, channel.mode);
    if (units < left) {
        return;
    }
    // Channel 6 sets bit 2 in the second controller's status.
    dma->controllers[number / kChannelsEach].status |=
        static_cast<uint8_t>(1 << number % kChannelsEach);
    if ((channel.mode & MODE_AUTO_INIT) != 0) {
        // Rewinds address and count and leaves the channel unmasked, so the device can go on
        // without the guest.
        channel.current = channel.base;
    } else {
        // The guest must unmask the channel before a device gets a valid transfer from it again.
        channel.mask = kMasked;
    }
}

// Doesn't set the start time; that falls to DMA_StartTimed, or to RunRequest when this is called
// from a request's callback.
void DMA_SetTimedRate(DMA* dma, unsigned number, uint32_t bytesPerSecond,
                      VmTimeVirtualRealClock* clock) {
    Channel& channel = ChannelOf(dma, number);
    channel.rate = bytesPerSecond;
    channel.clock = bytesPerSecond == 0 ? nullptr : clock;
}

void DMA_StartTimed(DMA* dma, unsigned number, uint32_t bytesGone) {
    Channel& channel = ChannelOf(dma, number);
    if (channel.rate != 0) {
        // Puts the start back by the time those bytes take: 4410 bytes at 44100 a second are
        // 100000 us. The rate must be set first, since without one this does nothing.
        channel.startUs =
            NowUs(channel) - static_cast<int64_t>(bytesGone * kUsPerSecond / channel.rate);
    }
}

POWERON_ROW(130, "DMA", PowerOn, nullptr);
