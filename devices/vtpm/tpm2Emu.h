// The process that plays a machine's TPM, "tpm2emu", and the two pipes to it.
//
// Messages of both directions, big-endian:
//
//     offset  length
//     0       2       type
//     2       2       sequence number
//     4       4       length, signed; a negative one is a status, without a payload
//     8               payload
//
// Requests have even types; the answer to one has the next type and its sequence number. While it
// works on a request, the emulator may send some itself: for the machine's NVRAM, where it keeps
// what a TPM must not forget, and for the log.
//
// One thread at a time uses a channel; it blocks until the answer is there. What comes from the
// emulator is checked like anything from outside.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "lib/file/fileIO.h"

enum TPM2EmuRequestType : uint16_t {
    TPM2EMU_START = 2,  // with what it has kept
    TPM2EMU_SHUT_DOWN = 4,
    TPM2EMU_COMMAND = 6,  // locality (1 byte), 7 zeros, a command of the guest
    TPM2EMU_SAVE = 8,
    TPM2EMU_RESTORE = 10,
    TPM2EMU_RESET = 12,
    TPM2EMU_HASH_END = 14,
    TPM2EMU_HASH_DATA = 16,
    TPM2EMU_HASH_START = 18,  // with the first data
    TPM2EMU_START_NEW = 20,
    TPM2EMU_SET_EK_CERTIFICATE = 22,

    // Of the emulator.
    TPM2EMU_READ_MEMORY = 0x8002,
    TPM2EMU_WRITE_MEMORY = 0x8004,
    TPM2EMU_LOG = 0x8006,
    TPM2EMU_EK_CSR = 0x8008,
    TPM2EMU_EK_CERTIFICATE = 0x800A,
};

enum TPM2EmuStatus : int32_t {
    TPM2EMU_OK = 0,
    TPM2EMU_UNKNOWN_REQUEST = -1,
    TPM2EMU_STORAGE_FAILED = -2,
    TPM2EMU_NO_MEMORY = -3,  // nothing has been written yet
    TPM2EMU_INVALID = -6,
    // Of this side, beside the FileIOResults of the pipes.
    TPM2EMU_WRONG_ANSWER = 0x8000,
    TPM2EMU_TOO_LONG = 0x8002,
};

inline constexpr uint32_t kTPM2EmuLargestPayload = 65536;

struct TPM2EmuChannel {
    FileIODescriptor input;
    FileIODescriptor output;
    std::vector<uint8_t> received;  // the payload of the last message
    uint16_t sequence = 0;
};

// Answers a request of the emulator through TPM2Emu_Send. Anything but TPM2EMU_OK ends the request
// that the emulator was working on. `payload` is empty when `status` is negative.
using TPM2EmuRequestHandler = int32_t (*)(TPM2EmuChannel* channel, uint16_t type, uint16_t sequence,
                                          std::span<const uint8_t> payload, int32_t status);

// False, with a line in the log, when the emulator isn't installed or can't be started.
[[nodiscard]] bool TPM2Emu_Start(TPM2EmuChannel* channel);
void TPM2Emu_Close(TPM2EmuChannel* channel);

// TPM2EMU_OK with the answer's payload in channel->received; else a status, or a FileIOResult. What
// follows a broken message can't be understood, and might never come: the channel is closed then,
// and further requests fail.
int32_t TPM2Emu_Request(TPM2EmuChannel* channel, uint16_t type, std::span<const uint8_t> payload,
                        TPM2EmuRequestHandler handler);

int32_t TPM2Emu_Send(TPM2EmuChannel* channel, uint16_t type, uint16_t sequence,
                     std::span<const uint8_t> payload);
int32_t TPM2Emu_SendStatus(TPM2EmuChannel* channel, uint16_t type, uint16_t sequence,
                           int32_t status);
// The payload is in channel->received. A message without one answers its status.
int32_t TPM2Emu_Receive(TPM2EmuChannel* channel, uint16_t* type, uint16_t* sequence);
