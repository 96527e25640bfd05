#include "devices/serial/serial.h"

#include <sched.h>

#include <algorithm>
#include <array>

#include "devices/legacy/portDevice.h"
#include "devices/serial/serialBackend.h"
#include "lib/config/configDB.h"
#include "qev/main/powerCycle.h"
#include "vmcore/intr/intr.h"
#include "vmcore/ports/ioSpace.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

enum Register : uint16_t {
    REG_DATA = 0,  // with LCR_DLAB: the divisor's low byte
    REG_IER = 1,   // with LCR_DLAB: its high byte
    REG_IIR = 2,   // written: FCR
    REG_LCR = 3,
    REG_MCR = 4,
    REG_LSR = 5,
    REG_MSR = 6,
    REG_SCR = 7,
};
constexpr uint16_t kRegisters = 8;

constexpr uint8_t IER_RECEIVED = 0x01;
constexpr uint8_t IER_THR_EMPTY = 0x02;
constexpr uint8_t IER_LINE_STATUS = 0x04;
constexpr uint8_t IER_MODEM_STATUS = 0x08;
constexpr uint8_t IER_ALL = 0x0F;

constexpr uint8_t IIR_MODEM_STATUS = 0x00;
constexpr uint8_t IIR_NONE = 0x01;
constexpr uint8_t IIR_THR_EMPTY = 0x02;
constexpr uint8_t IIR_RECEIVED = 0x04;
constexpr uint8_t IIR_LINE_STATUS = 0x06;
constexpr uint8_t IIR_TIMEOUT = 0x0C;  // received, but fewer bytes than the trigger level
constexpr uint8_t IIR_FIFO_ENABLED = 0xC0;

constexpr uint8_t FCR_ENABLE = 0x01;
constexpr uint8_t FCR_CLEAR_RECEIVED = 0x02;
constexpr uint8_t FCR_TRIGGER = 0xC0;
constexpr int kTriggerShift = 6;
constexpr uint8_t kTriggerLevels[] = {1, 4, 8, 14};

constexpr uint8_t LCR_DLAB = 0x80;

constexpr uint8_t MCR_DTR = 0x01;
constexpr uint8_t MCR_RTS = 0x02;
constexpr uint8_t MCR_OUT1 = 0x04;
constexpr uint8_t MCR_OUT2 = 0x08;  // in a PC: lets the interrupt through
constexpr uint8_t MCR_LOOP = 0x10;
constexpr uint8_t MCR_ALL = 0x1F;

constexpr uint8_t LSR_DATA_READY = 0x01;
constexpr uint8_t LSR_OVERRUN = 0x02;
constexpr uint8_t LSR_TRANSMITTER_EMPTY = 0x60;  // holding and shift register

// Four bits lower stands whether a line has changed since the last read.
constexpr uint8_t MSR_CTS = 0x10;
constexpr uint8_t MSR_DSR = 0x20;
constexpr uint8_t MSR_RI = 0x40;
constexpr uint8_t MSR_DCD = 0x80;
constexpr int kModemChangeShift = 4;

constexpr size_t kFIFOSize = 16;

struct UART {
    uint8_t divisorLow = 12;  // 9,600 baud
    uint8_t divisorHigh = 0;
    uint8_t ier = 0;
    uint8_t fcr = 0;
    uint8_t lcr = 0;
    uint8_t mcr = 0;
    uint8_t scratch = 0;
    uint8_t modemChanges = 0;
    bool overrun = false;
    bool thrEmptyPending = false;  // its interrupt, which congestion holds back
    uint8_t numReceived = 0;
    std::array<uint8_t, kFIFOSize> received = {};  // the oldest first
};

}  // namespace

// Guarded by the default device lock.
struct SerialPort : PortDevice {
    using PortDevice::PortDevice;
    ~SerialPort() override;
    bool SetOpen(bool open) override;

    UART uart;
    const uint32_t owner = IOSpace_NewOwnerId();
    uint16_t base = 0;  // 0: disabled
    uint32_t irq = kIntrNoLine;
    uint32_t level = 0;

    bool yieldOnMsrRead = ConfigDB_GetBool(false, "%s.yieldOnMsrRead", name.c_str());
    bool tryNoRxLoss = ConfigDB_GetBool(false, "%s.tryNoRxLoss", name.c_str());
    const bool flowControl = ConfigDB_GetBool(false, "%s.hardwareFlowControl", name.c_str());

    std::unique_ptr<SerialStream> stream;  // null while disconnected
};

namespace {

// ---- Interrupts and input ----------------------------------------------------------------------

bool IsLooped(const UART& uart) { return (uart.mcr & MCR_LOOP) != 0; }
bool HasFIFO(const UART& uart) { return (uart.fcr & FCR_ENABLE) != 0; }

bool CanSend(const SerialPort& port) {
    return IsLooped(port.uart) || port.stream == nullptr || !port.stream->IsCongested();
}

uint8_t PendingInterrupt(const SerialPort& port) {
    const UART& uart = port.uart;
    if ((uart.ier & IER_LINE_STATUS) != 0 && uart.overrun) {
        return IIR_LINE_STATUS;
    }
    if ((uart.ier & IER_RECEIVED) != 0 && uart.numReceived != 0) {
        return uart.numReceived < kTriggerLevels[uart.fcr >> kTriggerShift] ? IIR_TIMEOUT
                                                                            : IIR_RECEIVED;
    }
    if ((uart.ier & IER_THR_EMPTY) != 0 && uart.thrEmptyPending && CanSend(port)) {
        return IIR_THR_EMPTY;
    }
    return (uart.ier & IER_MODEM_STATUS) != 0 && uart.modemChanges != 0 ? IIR_MODEM_STATUS
                                                                        : IIR_NONE;
}

std::span<uint8_t> RoomInFIFO(UART* uart) {
    const size_t capacity = HasFIFO(*uart) ? kFIFOSize : 1;
    return std::span(uart->received)
        .first(capacity)
        .subspan(std::min<size_t>(uart->numReceived, capacity));
}

bool TakesInput(SerialPort* port) {
    return port->base != 0 && !IsLooped(port->uart) && !RoomInFIFO(&port->uart).empty() &&
           (!port->flowControl || (port->uart.mcr & MCR_RTS) != 0);
}

// After every change.
void Update(SerialPort* port) {
    const bool asserted = (port->uart.mcr & MCR_OUT2) != 0 && PendingInterrupt(*port) != IIR_NONE;
    if (asserted != (port->level != 0)) {
        Intr_SetLevel(port->irq, &port->level, asserted);
    }
    if (port->stream != nullptr) {
        port->stream->WantInput(TakesInput(port));
    }
}

void OnStreamReady(void* data) {
    auto* const port = static_cast<SerialPort*>(data);
    if (TakesInput(port)) {
        const size_t length = port->stream->Receive(RoomInFIFO(&port->uart));
        port->uart.numReceived += static_cast<uint8_t>(length);
        if (length != 0) {
            LED_SetActive(port->led, true);
        }
    }
    Update(port);
}

// ---- Accesses ----------------------------------------------------------------------------------

uint8_t ModemLines(const UART& uart) {
    if (!IsLooped(uart)) {
        return MSR_DCD | MSR_DSR | MSR_CTS;
    }
    const auto wire = [&](uint8_t output, uint8_t input) {
        return (uart.mcr & output) != 0 ? input : 0;
    };
    return static_cast<uint8_t>(wire(MCR_RTS, MSR_CTS) | wire(MCR_DTR, MSR_DSR) |
                                wire(MCR_OUT1, MSR_RI) | wire(MCR_OUT2, MSR_DCD));
}

uint8_t TakeReceived(UART* uart) {
    const uint8_t byte = uart->received[0];
    if (uart->numReceived != 0) {
        std::shift_left(uart->received.begin(), uart->received.begin() + uart->numReceived--, 1);
    }
    return byte;
}

uint8_t ReadRegister(SerialPort* port, Register reg) {
    UART& uart = port->uart;
    const bool divisor = (uart.lcr & LCR_DLAB) != 0;
    switch (reg) {
        case REG_DATA:
            return divisor ? uart.divisorLow : TakeReceived(&uart);
        case REG_IER:
            return divisor ? uart.divisorHigh : uart.ier;
        case REG_IIR: {
            const uint8_t pending = PendingInterrupt(*port);
            if (pending == IIR_THR_EMPTY) {
                uart.thrEmptyPending = false;
            }
            return pending | (HasFIFO(uart) ? IIR_FIFO_ENABLED : 0);
        }
        case REG_LCR:
            return uart.lcr;
        case REG_MCR:
            return uart.mcr;
        case REG_LSR:
            return (uart.numReceived != 0 ? LSR_DATA_READY : 0) |
                   (std::exchange(uart.overrun, false) ? LSR_OVERRUN : 0) |
                   (CanSend(*port) ? LSR_TRANSMITTER_EMPTY : 0);
        case REG_MSR:
            if (port->yieldOnMsrRead) {
                sched_yield();
            }
            return ModemLines(uart) | std::exchange(uart.modemChanges, 0);
        case REG_SCR:
            break;
    }
    return uart.scratch;
}

void Transmit(SerialPort* port, uint8_t byte) {
    UART& uart = port->uart;
    // The interrupt controller waits for an edge: the line falls while the byte leaves.
    uart.thrEmptyPending = false;
    Update(port);
    if (!IsLooped(uart)) {
        if (port->stream != nullptr) {
            port->stream->Send(byte);
            LED_SetActive(port->led, true);
        }
    } else if (RoomInFIFO(&uart).empty()) {
        uart.overrun = true;
    } else {
        uart.received[uart.numReceived++] = byte;
    }
    uart.thrEmptyPending = true;
}

void WriteFCR(SerialPort* port, uint8_t value) {
    UART& uart = port->uart;
    const bool enable = (value & FCR_ENABLE) != 0;
    const bool clear = enable != HasFIFO(uart) || (enable && (value & FCR_CLEAR_RECEIVED) != 0);
    if (clear && !port->tryNoRxLoss) {
        uart.numReceived = 0;
    }
    uart.fcr = enable ? value & (FCR_ENABLE | FCR_TRIGGER) : 0;
}

void WriteMCR(UART* uart, uint8_t value) {
    const uint8_t before = ModemLines(*uart);
    uart->mcr = value & MCR_ALL;
    const uint8_t after = ModemLines(*uart);
    const int changes = (before ^ after) & ~(after & MSR_RI);  // a ring counts when it ends
    uart->modemChanges |= static_cast<uint8_t>(changes >> kModemChangeShift);
}

void WriteRegister(SerialPort* port, Register reg, uint8_t value) {
    UART& uart = port->uart;
    const bool divisor = (uart.lcr & LCR_DLAB) != 0;
    switch (reg) {
        case REG_DATA:
            if (divisor) {
                uart.divisorLow = value;
            } else {
                Transmit(port, value);
            }
            break;
        case REG_IER:
            if (divisor) {
                uart.divisorHigh = value;
            } else {
                uart.thrEmptyPending |= (value & ~uart.ier & IER_THR_EMPTY) != 0;
                uart.ier = value & IER_ALL;
            }
            break;
        case REG_IIR:
            WriteFCR(port, value);
            break;
        case REG_LCR:
            uart.lcr = value;
            break;
        case REG_MCR:
            WriteMCR(&uart, value);
            break;
        case REG_SCR:
            uart.scratch = value;
            break;
        case REG_LSR:
        case REG_MSR:
            break;
    }
}

// Of a wider access only the first byte counts.
uint32_t Access(void* data, uint16_t address, uint32_t, uint32_t, uint32_t direction,
                void* buffer) {
    auto* const port = static_cast<SerialPort*>(data);
    auto* const byte = static_cast<uint8_t*>(buffer);
    const auto reg = static_cast<Register>((address - port->base) % kRegisters);
    if (direction == IOSPACE_OUT) {
        WriteRegister(port, reg, *byte);
    } else {
        *byte = ReadRegister(port, reg);
    }
    Update(port);
    return 1;
}

// ---- Checkpoints -------------------------------------------------------------------------------

int32_t Checkpoint(CheckpointState* state, void* data) {
    auto* const port = static_cast<SerialPort*>(static_cast<Device*>(data));
    UART uart = port->uart;
    Checkpoint_Uint8(state, "DLL", &uart.divisorLow);
    Checkpoint_Uint8(state, "DLM", &uart.divisorHigh);
    Checkpoint_Uint8(state, "IER", &uart.ier);
    Checkpoint_Uint8(state, "FCR", &uart.fcr);
    Checkpoint_Uint8(state, "LCR", &uart.lcr);
    Checkpoint_Uint8(state, "MCR", &uart.mcr);
    Checkpoint_Uint8(state, "SCR", &uart.scratch);
    Checkpoint_Uint8(state, "modemChanges", &uart.modemChanges);
    Checkpoint_Bool(state, "overrun", &uart.overrun);
    Checkpoint_Bool(state, "thrEmptyPending", &uart.thrEmptyPending);
    Checkpoint_Uint8(state, "fifoCount", &uart.numReceived);
    Checkpoint_Block(state, "fifoData", uart.received.data(), kFIFOSize);
    if (uart.numReceived > kFIFOSize) {
        return CHECKPOINT_FAILED;
    }
    port->uart = uart;
    Intr_CheckpointLine(state, port->irq, "irqLevel", &port->level);
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

}  // namespace

// Whoever is connected to the port stays so when the machine restarts.
SerialPort::~SerialPort() {
    if (stream != nullptr && PowerCycle_IsRestarting()) {
        SerialBackend_Keep(std::move(stream));
    }
}

bool SerialPort::SetOpen(bool open) {
    if (!open) {
        stream.reset();
    } else if (stream == nullptr) {
        stream =
            SerialBackend_Open({.name = name, .lock = lock, .notify = OnStreamReady, .data = this});
    }
    Update(this);
    return stream != nullptr;
}

SerialPort* Serial_New(unsigned number) {
    auto* const port = new SerialPort(SIOPortKind::Serial, number, &kCheckpointOps);
    Device_Register(port);
    return port;
}

void Serial_EnablePort(SerialPort* port, uint16_t base, uint32_t irq) {
    static constexpr const char* kNames[kRegisters] = {
        "Serial reg 0", "Serial reg 1", "Serial reg 2", "Serial reg 3",
        "Serial reg 4", "Serial reg 5", "Serial reg 6", "Serial reg 7"};
    for (uint16_t reg = 0; reg < kRegisters; reg++) {
        IOSpace_RegisterPort({.port = static_cast<uint16_t>(base + reg),
                              .name = kNames[reg],
                              .owner = port->owner,
                              .lock = port->lock},
                             Access, port);
    }
    port->base = base;
    port->irq = irq;
    Intr_InitLine(&port->level);  // it has led nowhere so far
    Update(port);
}

void Serial_DisablePort(SerialPort* port) {
    IOSpace_UnregisterPorts(std::exchange(port->base, 0), kRegisters, port->owner);
    Intr_Lower(std::exchange(port->irq, kIntrNoLine), &port->level);
    Update(port);
}

void Serial_Reset(SerialPort* port) {
    port->uart = {};
    Update(port);
}

void Serial_SetYieldOnMsrRead(SerialPort* port, bool on) { port->yieldOnMsrRead = on; }
void Serial_SetTryNoRxLoss(SerialPort* port, bool on) { port->tryNoRxLoss = on; }
