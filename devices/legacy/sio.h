// The super I/O chip: creates the serial and parallel ports, and places them and the floppy
// controller among the guest's I/O ports as the firmware programs it.
//
// Its registers cover COM1, COM2, LPT1 and the floppy controller. Further ports sit where the
// configuration says, and the guest moves them through the extended configuration space.
//
// From the power-on of "SIOChip" to the machine's power-off, with the default device lock held.
#pragma once

struct SerialPort;

inline constexpr unsigned kSIOSerialPorts = 32;
inline constexpr unsigned kSIOParallelPorts = 3;

// The guest can't move the chip's own two ports any more, until the next reset.
void SIO_LockIoBase();

SerialPort* SIO_GetSerialPort(unsigned number);  // null when the machine lacks it
