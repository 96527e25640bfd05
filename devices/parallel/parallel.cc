#include "devices/parallel/parallel.h"

#include <fcntl.h>
#include <linux/parport.h>
#include <linux/ppdev.h>
#include <sys/ioctl.h>

#include <cerrno>
#include <memory>
#include <utility>

#include "devices/legacy/portDevice.h"
#include "devices/serial/serialStream.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "vmcore/intr/intr.h"
#include "vmcore/ports/ioSpace.h"

namespace {

enum Register : uint16_t {
    REG_DATA = 0,
    REG_STATUS = 1,
    REG_CONTROL = 2,
    REG_EPP = 3,  // an address, and then four bytes of data, for a peripheral with their protocol
};
constexpr uint16_t kRegisters = 3;
constexpr uint16_t kEPPRegisters = 8;

constexpr uint8_t STATUS_TIMEOUT = 0x01;  // nobody has answered an access to REG_EPP
constexpr uint8_t STATUS_UNUSED = 0x06;
constexpr uint8_t STATUS_NO_ERROR = 0x08;
constexpr uint8_t STATUS_SELECTED = 0x10;
constexpr uint8_t STATUS_PAPER_OUT = 0x20;
constexpr uint8_t STATUS_NO_ACK = 0x40;
constexpr uint8_t STATUS_NOT_BUSY = 0x80;

constexpr uint8_t CONTROL_STROBE = 0x01;  // its beginning has the printer take the byte
constexpr uint8_t CONTROL_LINES = 0x0F;
constexpr uint8_t CONTROL_INTERRUPTS = 0x10;
constexpr uint8_t CONTROL_INPUT = 0x20;
constexpr uint8_t CONTROL_ALL = 0x3F;
constexpr uint8_t CONTROL_UNUSED = 0xC0;

constexpr char kHostPort[] = "/dev/parport0";

// A port of the host's. Its kernel works it for us.
class HostPort {
  public:
    static bool IsOne(const Descriptor& fd) {
        int mode = 0;
        return fd && ioctl(fd.Get(), PPGETMODE, &mode) == 0;
    }
    // Null, with errno, when another driver has it.
    static std::unique_ptr<HostPort> Claim(Descriptor fd) {
        if (ioctl(fd.Get(), PPCLAIM) != 0) {
            return nullptr;
        }
        return std::unique_ptr<HostPort>(new HostPort(std::move(fd)));
    }
    ~HostPort() { ioctl(fd_.Get(), PPRELEASE); }

    uint8_t ReadData() const { return Read(PPRDATA); }
    uint8_t ReadStatus() const { return Read(PPRSTATUS); }
    void WriteData(uint8_t value) const { ioctl(fd_.Get(), PPWDATA, &value); }
    void WriteControl(uint8_t value) const {
        const int isInput = (value & CONTROL_INPUT) != 0;
        uint8_t lines = value & CONTROL_LINES;
        ioctl(fd_.Get(), PPDATADIR, &isInput);
        ioctl(fd_.Get(), PPWCONTROL, &lines);
    }

  private:
    explicit HostPort(Descriptor fd) : fd_(std::move(fd)) {}
    uint8_t Read(unsigned long request) const {
        uint8_t value = 0xFF;
        ioctl(fd_.Get(), request, &value);
        return value;
    }

    const Descriptor fd_;
};

}  // namespace

// Guarded by the default device lock.
struct ParallelPort : PortDevice {
    using PortDevice::PortDevice;
    bool SetOpen(bool open) override;

    uint8_t data = 0;
    uint8_t control = 0;
    const uint32_t owner = IOSpace_NewOwnerId();
    uint16_t base = 0;  // 0: disabled
    uint16_t numRegisters = 0;
    uint32_t irq = kIntrNoLine;
    ParallelMode mode = PARALLEL_STANDARD;

    // At most one of them. Null while disconnected.
    std::unique_ptr<SerialStream> printer;
    std::unique_ptr<HostPort> hostPort;
};

namespace {

uint8_t Status(const ParallelPort& port) {
    if (port.hostPort != nullptr) {
        return port.hostPort->ReadStatus();
    }
    const uint8_t always =
        STATUS_UNUSED | STATUS_NO_ERROR | STATUS_SELECTED | STATUS_NO_ACK | STATUS_TIMEOUT;
    if (port.printer == nullptr) {
        return always | STATUS_PAPER_OUT;
    }
    return always | (port.printer->IsCongested() ? 0 : STATUS_NOT_BUSY);
}

uint8_t ReadRegister(const ParallelPort& port, uint16_t reg) {
    switch (reg) {
        case REG_DATA:
            if (port.mode == PARALLEL_STANDARD || (port.control & CONTROL_INPUT) == 0) {
                return port.data;
            }
            return port.hostPort != nullptr ? port.hostPort->ReadData() : 0xFF;
        case REG_STATUS:
            return Status(port);
        case REG_CONTROL:
            return port.control | CONTROL_UNUSED;
        default:
            return 0xFF;
    }
}

void DriveLines(const ParallelPort& port) {
    if (port.hostPort != nullptr) {
        port.hostPort->WriteData(port.data);
        port.hostPort->WriteControl(port.control);
    }
}

void Print(ParallelPort* port) {
    if (port->printer == nullptr) {
        return;
    }
    port->printer->Send(port->data);
    LED_SetActive(port->led, true);
    if ((port->control & CONTROL_INTERRUPTS) != 0 && !port->printer->IsCongested()) {
        Intr_PostEdge(port->irq);
    }
}

void WriteRegister(ParallelPort* port, uint16_t reg, uint8_t value) {
    if (reg == REG_DATA) {
        port->data = value;
        if (port->hostPort != nullptr) {
            port->hostPort->WriteData(value);
        }
    } else if (reg == REG_CONTROL) {
        const uint8_t before = std::exchange(port->control, value & CONTROL_ALL);
        if (port->hostPort != nullptr) {
            port->hostPort->WriteControl(port->control);
        } else if ((port->control & ~before & CONTROL_STROBE) != 0) {
            Print(port);
        }
    }
}

// Of a wider access only the first byte counts.
uint32_t Access(void* data, uint16_t address, uint32_t, uint32_t, uint32_t direction,
                void* buffer) {
    auto* const port = static_cast<ParallelPort*>(data);
    auto* const byte = static_cast<uint8_t*>(buffer);
    const auto reg = static_cast<uint16_t>(address - port->base);
    if (direction == IOSPACE_OUT) {
        WriteRegister(port, reg, *byte);
    } else {
        *byte = ReadRegister(*port, reg);
    }
    return 1;
}

// The printer takes bytes again.
void OnPrinterReady(void* data) {
    auto* const port = static_cast<ParallelPort*>(data);
    if ((port->control & CONTROL_INTERRUPTS) != 0 && !port->printer->IsCongested()) {
        Intr_PostEdge(port->irq);
    }
}

// ---- Connection and checkpoints ----------------------------------------------------------------

void Open(ParallelPort* port) {
    const char* const name = port->name.c_str();
    const bool isDevice = ConfigDB_GetString("device", "%s.fileType", name) == "device";
    const std::string path =
        ConfigDB_GetPathName(isDevice ? kHostPort : nullptr, "%s.fileName", name).value_or("");
    // The guest would write its own settings.
    if (path.empty() || File_IsSameFile(path, ConfigDB_GetConfigFilePath().value_or(""))) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.parallel.noFileName)Parallel port %s: \"%s\" is no file for a guest's "
            "output.\n",
            name, path.c_str());
        return;
    }
    Descriptor fd(isDevice ? open(path.c_str(), O_RDWR | O_NONBLOCK | O_NOCTTY | O_CLOEXEC) : -1);
    if (HostPort::IsOne(fd)) {
        port->hostPort = HostPort::Claim(std::move(fd));
        DriveLines(*port);
    } else if (!isDevice || File_Exists(path)) {
        fd.Reset();  // some devices can only be opened once
        port->printer = SerialStream::OpenFile(
            {.name = port->name, .lock = port->lock, .notify = OnPrinterReady, .data = port},
            SerialStream::Kind::Printer, path);
    }
    if (port->hostPort == nullptr && port->printer == nullptr) {
        const int error = errno;
        Msg_AppendFormatted(
            "@&!*@*@(msg.parallel.openFailed)Parallel port %s: unable to open \"%s\": %s.\n", name,
            path.c_str(), Err_ErrnoToString(error));
    }
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    auto* const port = static_cast<ParallelPort*>(static_cast<Device*>(data));
    Checkpoint_Uint8(state, "data", &port->data);
    Checkpoint_Uint8(state, "control", &port->control);
    port->control &= CONTROL_ALL;
    DriveLines(*port);
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

}  // namespace

bool ParallelPort::SetOpen(bool open) {
    if (!open) {
        hostPort.reset();
        printer.reset();
    } else if (hostPort == nullptr && printer == nullptr) {
        Open(this);
    }
    return hostPort != nullptr || printer != nullptr;
}

ParallelPort* Parallel_New(unsigned number) {
    auto* const port = new ParallelPort(SIOPortKind::Parallel, number, &kCheckpointOps);
    Device_Register(port);
    return port;
}

void Parallel_EnablePort(ParallelPort* port, uint16_t base, uint32_t irq, ParallelMode mode) {
    static constexpr const char* kNames[kEPPRegisters] = {
        "Parallel DTR",   "Parallel STR",   "Parallel CTR",   "Parallel EPP",
        "Parallel EDTR0", "Parallel EDTR1", "Parallel EDTR2", "Parallel EDTR3"};
    if (mode == PARALLEL_ECP) {
        Log("%s: %s: ECP mode is not supported fall back to BIDIR mode.\n", "PARALLEL",
            port->name.c_str());
        mode = PARALLEL_BIDIRECTIONAL;
    }
    port->numRegisters = mode == PARALLEL_EPP ? kEPPRegisters : kRegisters;
    for (uint16_t reg = 0; reg < port->numRegisters; reg++) {
        IOSpace_RegisterPort({.port = static_cast<uint16_t>(base + reg),
                              .name = kNames[reg],
                              .owner = port->owner,
                              .lock = port->lock},
                             Access, port);
    }
    port->base = base;
    port->irq = irq;
    port->mode = mode;
}

void Parallel_DisablePort(ParallelPort* port) {
    IOSpace_UnregisterPorts(std::exchange(port->base, 0), port->numRegisters, port->owner);
    port->irq = kIntrNoLine;
}

void Parallel_Reset(ParallelPort* port) {
    port->data = 0;
    port->control = 0;
    DriveLines(*port);
}
