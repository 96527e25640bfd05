/*
 * Starts the process that plays the TPM and carries messages to and from it over two pipes,
 * blocking all the while. TPM2Emu_Request is the way in: it hands the request to Exchange, which
 * sends it and then reads messages until the matching answer comes, passing requests of the
 * emulator to the caller's handler in between. The sign of a result decides what happens next:
 * negative is a status from the emulator and leaves the channel usable, positive means that the
 * pipe or the protocol broke, and the channel is closed.
 */
#include "devices/vtpm/tpm2Emu.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <optional>
#include <string>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/process.h"

namespace {

constexpr size_t kHeaderSize = 8;
constexpr uint16_t kAnswer = 1;  // an answer's type has this bit

// In the installation's "bin", else beside this program, where a build leaves it.
std::optional<std::string> FindProgram() {
    const auto libraries = ConfigDB_GetPathName("/usr/lib/zorvan", "libdir");
    // Without a library directory the path would come out as "/bin/tpm2emu"; testing `libraries`
    // first keeps a program there from being taken for the installed one.
    if (const std::string path = libraries.value_or("") + "/bin/tpm2emu";
        libraries && access(path.c_str(), X_OK) == 0) {
        return path;
    }
    if (const auto own = Hostinfo_GetModulePath(HostinfoPrivilege::Caller)) {
        std::string directory;
        File_GetPathName(*own, &directory, nullptr);
        if (const std::string path = directory + "/tpm2emu"; access(path.c_str(), X_OK) == 0) {
            return path;
        }
    }
    return std::nullopt;
}

// A status and a payload's length share the last field, so both senders come through here.
int32_t SendHeader(TPM2EmuChannel* channel, uint16_t type, uint16_t sequence, int32_t length) {
    uint8_t header[kHeaderSize];
    StoreBigEndian(header, type);
    StoreBigEndian(header + 2, sequence);
    StoreBigEndian(header + 4, static_cast<uint32_t>(length));
    return FileIO_Write(channel->output, header, sizeof header);
}

}  // namespace

bool TPM2Emu_Start(TPM2EmuChannel* channel) {
    int ends[2];
    if (Process_PipeCloExec(ends) != 0) {
        Log("VTPM: Cannot create outbound channel to the TPM emulator: %s\n", strerror(errno));
        return false;
    }
    // This end and `answers` are for the child. Both are closed here on return; were a copy left
    // open, reading `input` wouldn't end when the emulator dies.
    const Descriptor commands(ends[0]);
    Descriptor output(ends[1]);
    if (Process_PipeCloExec(ends) != 0) {
        Log("VTPM: Cannot create inbound channel from the TPM emulator: %s\n", strerror(errno));
        return false;
    }
    Descriptor input(ends[0]);
    const Descriptor answers(ends[1]);
    const std::optional<std::string> program = FindProgram();
    if (!program) {
        Log("VTPM: Cannot find TPM emulator.\n");
        return false;
    }
    const std::vector<std::string> noEnvironment;
    // The position in the array is the number in the child: the last two become 3 and 4, which the
    // arguments -r3 and -w4 name.
    const std::array<int, 5> descriptors = {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO,
                                            commands.Get(), answers.Get()};
    // In a session of its own: the signals of a terminal are for the machine, which needs its TPM
    // to answer them.
    if (Process_Spawn(
            {*program, "-r3", "-w4"},
            {.environment = &noEnvironment, .descriptors = descriptors, .newSession = true},
            nullptr) != 0) {
        Log("VTPM: Could not start TPM emulator: %s\n", strerror(errno));
        return false;
    }
    *channel = {};
    // Take() gives the descriptors away, so the locals no longer close them. Until here a failure
    // has left the channel untouched.
    channel->input = FileIO_FromPosixDescriptor(input.Take(), O_RDONLY);
    channel->output = FileIO_FromPosixDescriptor(output.Take(), O_WRONLY);
    return true;
}

void TPM2Emu_Close(TPM2EmuChannel* channel) { *channel = {}; }

int32_t TPM2Emu_Send(TPM2EmuChannel* channel, uint16_t type, uint16_t sequence,
                     std::span<const uint8_t> payload) {
    const int32_t result =
        SendHeader(channel, type, sequence, static_cast<int32_t>(payload.size()));
    // An empty payload is complete with its header, whose length is then 0.
    return result != FIO_SUCCESS || payload.empty()
               ? result
               : FileIO_Write(channel->output, payload.data(), payload.size());
}

// The status must not be positive: the receiver would take it for a length and wait for a payload.
int32_t TPM2Emu_SendStatus(TPM2EmuChannel* channel, uint16_t type, uint16_t sequence,
                           int32_t status) {
    return SendHeader(channel, type, sequence, status);
}

int32_t TPM2Emu_Receive(TPM2EmuChannel* channel, uint16_t* type, uint16_t* sequence) {
    uint8_t header[kHeaderSize];
    // A message without a payload must not leave the previous one to be read.
    channel->received.clear();
    const FileIOResult result = FileIO_Read(channel->input, header, sizeof header);
    if (result != FIO_SUCCESS) {
        return result;
    }
    *type = LoadBigEndian<uint16_t>(header);
    *sequence = LoadBigEndian<uint16_t>(header + 2);
    const auto length = static_cast<int32_t>(LoadBigEndian<uint32_t>(header + 4));
    // 0 is TPM2EMU_OK with nothing attached; 0xFFFFFFFE is -2, TPM2EMU_STORAGE_FAILED.
    if (length <= 0) {
        return length;
    }
    // Checked before the buffer grows, so the emulator can't dictate how much memory is taken:
    // 65536 still passes, 65537 doesn't.
    if (length > static_cast<int32_t>(kTPM2EmuLargestPayload)) {
        return TPM2EMU_TOO_LONG;
    }
    channel->received.resize(length);
    return FileIO_Read(channel->input, channel->received.data(), channel->received.size());
}

namespace {

int32_t Exchange(TPM2EmuChannel* channel, uint16_t type, std::span<const uint8_t> payload,
                 TPM2EmuRequestHandler handler) {
    // Wraps from 65535 to 0, which does no harm, as an answer is compared with the current number
    // only.
    const uint16_t sequence = channel->sequence++;
    int32_t result = TPM2Emu_Send(channel, type, sequence, payload);
    while (result == TPM2EMU_OK) {
        uint16_t receivedType;
        uint16_t receivedSequence;
        const int32_t status = TPM2Emu_Receive(channel, &receivedType, &receivedSequence);
        // The header may not have been read, so the two variables above can't be used.
        if (status > 0) {
            return status;
        }
        if ((receivedType & kAnswer) != 0) {
            // Request 6 with number 9 accepts only type 7 with number 9. Another answer means that
            // the two sides are out of step.
            return receivedType == (type | kAnswer) && receivedSequence == sequence
                       ? status
                       : int32_t{TPM2EMU_WRONG_ANSWER};
        }
        // The handler's own messages would take the place of what it works on.
        const std::vector<uint8_t> request = std::move(channel->received);
        result = handler(channel, receivedType, receivedSequence, request, status);
    }
    return result;
}

}  // namespace

int32_t TPM2Emu_Request(TPM2EmuChannel* channel, uint16_t type, std::span<const uint8_t> payload,
                        TPM2EmuRequestHandler handler) {
    // Nothing has been sent yet, so the channel stays open despite the positive result.
    if (payload.size() > kTPM2EmuLargestPayload) {
        return TPM2EMU_TOO_LONG;
    }
    const int32_t result = Exchange(channel, type, payload, handler);
    if (result > TPM2EMU_OK) {
        TPM2Emu_Close(channel);
    }
    return result;
}
