// Serial ports: each a 16550A without timing, whose bytes go to and come from a back-end on the
// host (serialBackend.h). The super I/O chip creates the ports and places them.
//
// Settings of "serialN", besides those of the back-end:
//     yieldOnMsrRead       a guest that polls the modem status gives its processor up (FALSE)
//     tryNoRxLoss          received bytes outlast a reset of the FIFO (FALSE)
//     hardwareFlowControl  nothing is received while the guest keeps RTS off (FALSE)
//
// The calls are made with the default device lock held, or while no virtual CPU runs.
#pragma once

#include <cstdint>

struct SerialPort;

// Registers the device "serialN", which has no I/O ports yet and lasts until power-off.
SerialPort* Serial_New(unsigned number);

// Claims the eight I/O ports from `base` on; the port must be disabled. `irq` may be kIntrNoLine.
void Serial_EnablePort(SerialPort* port, uint16_t base, uint32_t irq);
void Serial_DisablePort(SerialPort* port);

void Serial_Reset(SerialPort* port);  // the registers; the port stays where it is
void Serial_SetYieldOnMsrRead(SerialPort* port, bool on);
void Serial_SetTryNoRxLoss(SerialPort* port, bool on);
