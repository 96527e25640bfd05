// A guest for tests that makes whatever access the test tells it to, on every processor that is
// started. Also read by the assembler.
//
// It is one page of firmware, the last one, and runs where that is seen below 1 MiB, in 32-bit
// protected mode and without a stack. Between two accesses it writes EAX to DIRECTED_NEXT. The test
// serves that address: it sets EBP to one of the operations, and other registers to its operands.
#pragma once

#define DIRECTED_CODE 0xFF000
#define DIRECTED_NEXT 0xFE000
#define DIRECTED_STARTED 0xFE004  // written once after each reset of a processor

// The port is in DX, the address in EDI and the value in EAX. Each group has one operation for 1, 2
// and 4 bytes.
#define DIRECTED_IN 0
#define DIRECTED_OUT 3
#define DIRECTED_READ 6
#define DIRECTED_WRITE 9
#define DIRECTED_READ_8 12
#define DIRECTED_WRITE_8 13     // the upper half is in EBX
#define DIRECTED_IN_STRING 14   // ECX bytes to EDI
#define DIRECTED_OUT_STRING 15  // from ESI
#define DIRECTED_NOTHING 16
// Lets one interrupt in, whose vector the local APIC then shows as in service. The result is 1 if
// there was one. It pushes a few bytes below DIRECTED_STACK.
#define DIRECTED_TAKE_INTERRUPT 17
#define DIRECTED_STACK 0x1FFF00
