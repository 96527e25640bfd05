// The virtual TPM 2.0, with the FIFO interface of the TCG's PC Client documentation: five pages of
// registers, one for each locality, at 0xFED40000. A process of its own plays the TPM itself
// (tpm2Emu.h).
//
// The guest takes a locality in ACCESS, writes a command to the FIFO byte by byte, starts it
// through STS and reads the response from the FIFO. Before it runs, the firmware is measured.
//
// Firmware and ACPI methods pass each other requests of the physical presence interface in a window
// of the extended configuration space (devices/chipset/extCfg.h):
//
//     offset  length
//     0x460   4       0xFED40000
//     0x464   4       parameter or result
//     0x468   1       operation
//     0x469   1       request
//     0x46A   1       state; once bit 0 is set, it stays until the next reset
#include "devices/vtpm/vtpm.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>

#include "devices/chipset/extCfg.h"
#include "devices/firmware/flashRam.h"
#include "devices/pci/pciRegs.h"
#include "devices/vtpm/tpm2Emu.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "lib/user/msgList.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/nvram/nvman.h"
#include "qev/zorad/hotPlugManager.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/userCalls.h"
#include "zorad/modules/VTPM.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

constexpr uint32_t kBaseAddress = 0xFED40000;
constexpr int kLocalities = 5;
constexpr int kNoLocality = -1;
constexpr int kHardwareLocality = 4;  // has no FIFO

// Offsets within a locality's page. They are multiples of four, as VTPMTISAccess rounds an address
// down to its register before ReadRegister and WriteRegister compare it.
enum Register : uint32_t {
    TPM_ACCESS = 0x000,
    TPM_INT_ENABLE = 0x008,
    TPM_INT_VECTOR = 0x00C,
    TPM_INT_STATUS = 0x010,
    TPM_INTF_CAPABILITY = 0x014,
    TPM_STS = 0x018,
    TPM_DATA_FIFO = 0x024,
    TPM_INTERFACE_ID = 0x030,
    TPM_XDATA_FIFO = 0x080,
    TPM_XDATA_FIFO_END = 0x0C0,
    TPM_DID_VID = 0xF00,
    TPM_RID = 0xF04,
};
enum AccessBits : uint8_t {
    ACCESS_ESTABLISHMENT = 0x01,  // 0: there has been a secure launch
    ACCESS_REQUEST_USE = 0x02,
    ACCESS_PENDING_REQUEST = 0x04,
    ACCESS_SEIZE = 0x08,
    ACCESS_BEEN_SEIZED = 0x10,
    ACCESS_ACTIVE_LOCALITY = 0x20,
    ACCESS_VALID = 0x80,
};
// From bit 8 on, the register holds the burst count: how many bytes the FIFO can take or give.
// STS_TPM2 isn't kept in VTPMState::status; ReadRegister adds it.
enum StatusBits : uint32_t {
    STS_RESPONSE_RETRY = 0x02,
    STS_EXPECT = 0x08,
    STS_DATA_AVAILABLE = 0x10,
    STS_GO = 0x20,
    STS_COMMAND_READY = 0x40,
    STS_VALID = 0x80,
    STS_BURST_SHIFT = 8,
    STS_TPM2 = 0x04000000,
};
enum InterruptBits : uint32_t {
    INT_DATA_AVAILABLE = 0x01,
    INT_STATUS_VALID = 0x02,
    INT_LOCALITY_CHANGE = 0x04,
    INT_COMMAND_READY = 0x80,
    INT_GLOBAL_ENABLE = 0x80000000,
};
// These all lie in the lowest byte of the register and INT_GLOBAL_ENABLE in the highest, which
// WriteRegister relies on when it takes them byte by byte.
constexpr uint32_t kEnabledByGuest =
    INT_DATA_AVAILABLE | INT_STATUS_VALID | INT_LOCALITY_CHANGE | INT_COMMAND_READY;
constexpr uint32_t kInterfaceCapability = 0x30000697;
constexpr uint32_t kInterfaceId = 0x00082100;
constexpr uint32_t kDeviceAndVendor = 0x0830 << 16 | kPCIVendorSystem;
constexpr uint32_t kRevision = 0x01;
constexpr uint32_t kBytesUnused = 0xFFFFFF00;  // of registers with one byte

// One buffer holds the command and then the response that overwrites it.
constexpr uint32_t kBufferSize = 4096;
constexpr uint32_t kCommandHeader = 10;  // tag, length and code; responses begin alike
// The offset of the length in the header, big-endian and four bytes long, behind the tag.
constexpr size_t kCommandLength = 2;
// A complete response without a body: its length field says 10, the size of the array.
constexpr uint8_t kFailureResponse[] = {0x80, 0x01, 0, 0, 0, 10, 0, 0, 0x01, 0x01};

constexpr uint32_t kPPIOffset = 0x460;
// The guest sees this layout byte for byte, so members can't be moved; VTPMPPIWindowWrite also
// decides by their offsets what may be written.
struct PPIWindow {
    uint32_t address;
    uint32_t parameterOrResult;
    uint8_t operation;
    uint8_t request;
    uint8_t state;
    uint8_t reserved[5];
};
static_assert(sizeof(PPIWindow) == 16);
// Bit 0 is clear, so the state can be written again after a reset.
constexpr uint8_t kPPIStateAtReset = 0xFE;

constexpr char kCSRKey[] = "vtpm.ekCSR";
constexpr char kCertificateKey[] = "vtpm.ekCRT";

// Guarded by the default device lock.
struct VTPMState : Device {
    explicit VTPMState(const DeviceOps* deviceOps) : Device("vTPM", deviceOps) {}

    TPM2EmuChannel emulator;
    ExtCfgRegionPtr ppiWindow;
    PPIWindow ppi = {.address = kBaseAddress, .state = kPPIStateAtReset};
    uint32_t region = kPhysMemNoRegion;
    uint32_t mapping = 0;  // 0: none

    uint8_t beenSeized = 0;  // bits of localities, as the next two
    uint8_t requestUse = 0;
    // Bit n stands for locality n. Only 0 is open after a reset; VTPM_SetLocalityAccess changes
    // the others.
    uint8_t localityMask = 1;  // in which the guest may write
    int8_t locality = kNoLocality;
    uint8_t establishment = 0;

    uint32_t intEnable = 0;
    uint32_t intStatus = 0;
    uint8_t intVector = 0;  // 0: none
    // The level that Intr_SetLevel keeps for the line; it is saved with a checkpoint, too.
    uint32_t intLevel = 0;

    uint32_t status = STS_VALID;
    std::array<uint8_t, kBufferSize> buffer = {};
    // Never beyond the larger of `used` and `wanted`, which in turn never exceed the buffer;
    // IsConsistent checks this after a restore.
    uint32_t position = 0;  // of the next byte that is written or read
    uint32_t used = 0;      // by a response
    // 0 after a reset, so that the FIFO drops what is written until the guest asks for
    // STS_COMMAND_READY.
    uint32_t wanted = 0;    // bytes of the command

    // Set by a reset and cleared by the first measurement after it, or by a restore.
    bool measurementPending = true;
};
// Null while no virtual TPM is powered on. It is set before the emulator starts, as Ask and the
// handler work through it.
VTPMState* vtpm = nullptr;

// ---- The emulator's requests -------------------------------------------------------------------

std::vector<uint8_t> ReadCertificate(const char* key) {
    constexpr uint8_t kSequence = 0x30;  // DER begins so
    auto bytes = Base64_EasyDecode(ConfigDB_GetString("", "%s", key).value_or(""));
    // Whatever isn't Base64, is empty or doesn't begin as DER counts as no certificate. The test
    // for empty has to come before front().
    return bytes && !bytes->empty() && bytes->front() == kSequence ? std::move(*bytes)
                                                                   : std::vector<uint8_t>{};
}

// Written out at once, not left for the next time the configuration happens to be saved.
void StoreCertificate(const char* key, std::span<const uint8_t> bytes) {
    ConfigDB_SetString(Base64_EasyEncode(bytes.data(), bytes.size()).c_str(), "%s", key);
    ConfigDB_WriteConfig();
}

// Gives each request exactly one answer, for which the emulator waits. The return value tells
// whether that answer could be sent, not what it said: a failed write to the NVRAM is reported to
// the emulator, and the guest's command goes on.
int32_t VTPMServeEmulatorRequest(TPM2EmuChannel* channel, uint16_t type, uint16_t sequence,
                                 std::span<const uint8_t> payload, int32_t) {
    // The answer's type is the next, odd one: 0x8003 for 0x8002.
    const auto answer = [&](int32_t status) {
        return TPM2Emu_SendStatus(channel, type | 1, sequence, status);
    };
    switch (type) {
        case TPM2EMU_READ_MEMORY: {
            uint32_t size;
            if (!Nvman_GetEntrySize(kNvramTPMEntry, &size)) {
                return answer(TPM2EMU_NO_MEMORY);
            }
            // An entry that is too large never gets a buffer of its size; the test below then
            // refuses it without reading.
            std::vector<uint8_t> memory(std::min(size, kTPM2EmuLargestPayload));
            return size <= kTPM2EmuLargestPayload &&
                           Nvman_ReadEntry(kNvramTPMEntry, memory, NvmanOnFailure::Fail)
                       ? TPM2Emu_Send(channel, type | 1, sequence, memory)
                       : answer(TPM2EMU_STORAGE_FAILED);
        }
        case TPM2EMU_WRITE_MEMORY:
            // A machine that leaves its NVRAM alone, as configured or after a failure that the user
            // has seen, runs on with what its devices have in memory.
            return answer(Nvman_GetMode() == NvramMode::NonPersistent ||
                                  Nvman_WriteEntry(kNvramTPMEntry, payload)
                              ? TPM2EMU_OK
                              : TPM2EMU_STORAGE_FAILED);
        case TPM2EMU_LOG: {
            const std::string_view text(reinterpret_cast<const char*>(payload.data()),
                                        payload.size());
            // Log takes the text as a C string, so the payload has to bring its own terminator.
            if (text.empty() || text.back() != '\0' || !Unicode_IsValidUTF8String(text)) {
                return answer(TPM2EMU_INVALID);
            }
            Log("VTPM: TPM2EMU: %s", text.data());
            return answer(TPM2EMU_OK);
        }
        case TPM2EMU_EK_CSR:
        case TPM2EMU_EK_CERTIFICATE:
            // Clients get both values from the configuration, so they are stored before the news
            // is published.
            StoreCertificate(type == TPM2EMU_EK_CSR ? kCSRKey : kCertificateKey, payload);
            VTPM_Publish();
            return answer(TPM2EMU_OK);
        default:
            return answer(TPM2EMU_UNKNOWN_REQUEST);
    }
}

// Needs `vtpm`, and blocks until the emulator has answered; VTPMServeEmulatorRequest may run
// meanwhile. The answer's payload stays in vtpm->emulator.received until the next message.
int32_t Ask(uint16_t type, std::span<const uint8_t> payload = {}) {
    return TPM2Emu_Request(&vtpm->emulator, type, payload, VTPMServeEmulatorRequest);
}

// ---- Interrupts --------------------------------------------------------------------------------

void VTPMUpdateIrq() {
    // The line is high while an enabled event is pending: with 0x80000001 enabled, status 0x01
    // raises it and 0x02 doesn't. Call this after each change of the two registers.
    if (vtpm->intVector != 0) {
        Intr_SetLevel(
            vtpm->intVector, &vtpm->intLevel,
            (vtpm->intEnable & INT_GLOBAL_ENABLE) != 0 && (vtpm->intEnable & vtpm->intStatus) != 0);
    }
}

void SetVector(uint8_t vector) {
    if (vector != vtpm->intVector) {
        // The old line has to fall while its number is still known, or it would stay high with
        // nobody to lower it. VTPMUpdateIrq then raises the new one if an event is pending.
        if (vtpm->intVector != 0) {
            Intr_SetLevel(vtpm->intVector, &vtpm->intLevel, false);
        }
        vtpm->intVector = vector;
        VTPMUpdateIrq();
    }
}

// ---- Commands ----------------------------------------------------------------------------------

void VTPMResponseReady() {
    // Puts the response at its beginning, for a new one and for a repeated one alike.
    vtpm->position = 0;
    const bool wasReady = (vtpm->status & STS_DATA_AVAILABLE) != 0;
    // The emulator answered without a byte, so there is nothing to announce.
    if (vtpm->used == 0) {
        vtpm->status = STS_VALID;
        return;
    }
    // For a response of 10 bytes this is 10 << 8 | 0x90, or 0xA90.
    vtpm->status = vtpm->used << STS_BURST_SHIFT | STS_VALID | STS_DATA_AVAILABLE;
    // A guest that rereads a response it hasn't finished gets no second interrupt; one that had
    // read it all does.
    if (!wasReady) {
        vtpm->intStatus |= INT_DATA_AVAILABLE;
        VTPMUpdateIrq();
    }
}

void RunCommand() {
    constexpr size_t kPrefix = 8;  // the locality
    // The emulator expects eight bytes ahead of the command: the locality and seven zeros.
    std::vector<uint8_t> request(kPrefix);
    request[0] = static_cast<uint8_t>(vtpm->locality);
    request.insert(request.end(), vtpm->buffer.begin(), vtpm->buffer.begin() + vtpm->wanted);
    // A command that is longer than the buffer has lost its end.
    const bool isWhole = LoadBigEndian<uint32_t>(&vtpm->buffer[kCommandLength]) <= kBufferSize;
    // The order matters: a truncated command is never sent, and the size of `received` means
    // something only after a good answer. In each case of failure the guest gets kFailureResponse,
    // so that it doesn't wait for a response forever.
    const bool done = isWhole && Ask(TPM2EMU_COMMAND, request) == TPM2EMU_OK &&
                      vtpm->emulator.received.size() <= kBufferSize;
    const std::span<const uint8_t> response =
        done ? std::span<const uint8_t>(vtpm->emulator.received) : kFailureResponse;
    std::ranges::copy(response, vtpm->buffer.begin());
    vtpm->used = static_cast<uint32_t>(response.size());
    VTPMResponseReady();
}

// Also the way to abandon a command or a response: what was written or not yet read is forgotten,
// and the next byte starts a new command.
void BecomeReady() {
    const uint32_t old = vtpm->status;
    vtpm->position = vtpm->used = 0;
    // The length isn't known yet; WriteFifo corrects this once the header is there.
    vtpm->wanted = kCommandHeader;
    vtpm->status = kBufferSize << STS_BURST_SHIFT | STS_VALID | STS_COMMAND_READY;
    // Only a change from 0 to 1 is an event, hence the comparison with the old status. Asking
    // twice in a row raises nothing new.
    vtpm->intStatus |= ((old & STS_VALID) == 0 ? uint32_t{INT_STATUS_VALID} : 0) |
                       ((old & STS_COMMAND_READY) == 0 ? uint32_t{INT_COMMAND_READY} : 0);
    VTPMUpdateIrq();
}

// ---- Accesses ----------------------------------------------------------------------------------

uint8_t ReadFifo() {
    // Also true before there is any response, as `used` is 0 then.
    if (vtpm->position >= vtpm->used) {
        return 0xFF;
    }
    const uint8_t byte = vtpm->buffer[vtpm->position++];
    const uint32_t left = vtpm->used - vtpm->position;
    // The burst count shrinks with each byte; after the last one STS_DATA_AVAILABLE is gone, which
    // tells the guest to stop.
    vtpm->status =
        left != 0 ? left << STS_BURST_SHIFT | STS_VALID | STS_DATA_AVAILABLE : uint32_t{STS_VALID};
    return byte;
}

void WriteFifo(uint8_t byte) {
    // Bytes beyond the command's end are dropped, which also keeps the index within the buffer.
    if (vtpm->position >= vtpm->wanted) {
        return;
    }
    vtpm->buffer[vtpm->position++] = byte;
    // The header is complete, and its length field says how much is to come. A length of 12 leaves
    // two more bytes; 5 is raised to 10, which ends the command here; 5000 is cut to 4096, and
    // RunCommand refuses it later.
    if (vtpm->position == kCommandHeader) {
        vtpm->wanted = std::clamp(LoadBigEndian<uint32_t>(&vtpm->buffer[kCommandLength]),
                                  kCommandHeader, kBufferSize);
    }
    // STS_EXPECT stays on while bytes are missing: after the first the status is 4095 << 8 | 0x88,
    // or 0xFFF88. Without it the guest knows that the command is complete.
    vtpm->status = vtpm->position == vtpm->wanted
                       ? uint32_t{STS_VALID}
                       : (kBufferSize - vtpm->position) << STS_BURST_SHIFT | STS_VALID | STS_EXPECT;
}

bool IsFifo(uint32_t reg) {
    return reg == TPM_DATA_FIFO || (reg >= TPM_XDATA_FIFO && reg < TPM_XDATA_FIFO_END);
}

// Put together from the state at each read. While locality 0 is active and 2 waits, with
// `establishment` 0, page 0 shows 0xA5 (valid, active, another one waiting) and page 2 shows 0x83
// (valid, has requested).
uint8_t ReadAccess(int locality) {
    const uint8_t bit = 1 << locality;
    return ACCESS_VALID | (vtpm->establishment == 0 ? ACCESS_ESTABLISHMENT : 0) |
           (locality == vtpm->locality ? ACCESS_ACTIVE_LOCALITY : 0) |
           ((vtpm->beenSeized & bit) != 0 ? ACCESS_BEEN_SEIZED : 0) |
           ((vtpm->requestUse & bit) != 0 ? ACCESS_REQUEST_USE : 0) |
           ((vtpm->requestUse & ~bit) != 0 ? ACCESS_PENDING_REQUEST : 0);
}

// Reading a FIFO register takes a byte out of the response, so it must be called once for each
// byte the guest reads. The other registers can be read repeatedly.
uint32_t ReadRegister(int locality, uint32_t reg) {
    // Other localities see all ones in STS and the FIFO, and take nothing from the response.
    const bool hasFifo = locality == vtpm->locality && locality != kHardwareLocality;
    switch (reg) {
        case TPM_ACCESS:
            return kBytesUnused | ReadAccess(locality);
        case TPM_INT_ENABLE:
            return vtpm->intEnable;
        case TPM_INT_VECTOR:
            return kBytesUnused | vtpm->intVector;
        case TPM_INT_STATUS:
            return vtpm->intStatus;
        case TPM_INTF_CAPABILITY:
            return kInterfaceCapability;
        case TPM_STS:
            return hasFifo ? STS_TPM2 | vtpm->status : UINT32_MAX;
        case TPM_INTERFACE_ID:
            return kInterfaceId;
        case TPM_DID_VID:
            return kDeviceAndVendor;
        case TPM_RID:
            return kBytesUnused | kRevision;
        default:
            return hasFifo && IsFifo(reg) ? kBytesUnused | ReadFifo() : UINT32_MAX;
    }
}

// One write may carry several bits; they take effect in the order of the tests below.
void WriteAccess(int locality, uint8_t value) {
    const uint8_t bit = 1 << locality;
    if ((value & ACCESS_REQUEST_USE) != 0) {
        if (vtpm->locality == kNoLocality || vtpm->locality == locality) {
            vtpm->locality = static_cast<int8_t>(locality);
        } else {
            vtpm->requestUse |= bit;
        }
    }
    // Only a higher locality can take over. As kNoLocality is -1, seizing also works when none is
    // active, and then nobody is marked as seized.
    if ((value & ACCESS_SEIZE) != 0 && vtpm->locality < locality) {
        if (vtpm->locality != kNoLocality) {
            vtpm->beenSeized |= 1 << vtpm->locality;
        }
        vtpm->locality = static_cast<int8_t>(locality);
        vtpm->requestUse &= ~bit;
    }
    if ((value & ACCESS_BEEN_SEIZED) != 0) {
        vtpm->beenSeized &= ~bit;
    }
    // From a locality that isn't active, this only withdraws its request.
    if ((value & ACCESS_ACTIVE_LOCALITY) != 0) {
        vtpm->requestUse &= ~bit;
        if (vtpm->locality == locality) {  // the highest that waits comes next
            // Requests of 1 and 3 are 0b01010, of width 4, so 3 is next. Without requests the
            // width is 0, which gives -1, kNoLocality.
            vtpm->locality = static_cast<int8_t>(std::bit_width(vtpm->requestUse)) - 1;
            if (vtpm->locality != kNoLocality) {
                vtpm->requestUse &= ~(1 << vtpm->locality);
            }
        }
    }
}

void WriteStatus(uint8_t value) {
    // Compares the whole byte: a value with two of the bits set does nothing.
    switch (value) {
        case STS_COMMAND_READY:
            BecomeReady();
            break;
        case STS_GO:
            // Starts only a command that is complete. After a reset both numbers are 0, and the
            // first test keeps that from passing for one.
            if (vtpm->wanted != 0 && vtpm->position == vtpm->wanted) {
                RunCommand();
            }
            break;
        case STS_RESPONSE_RETRY:
            if (vtpm->used != 0) {
                VTPMResponseReady();
            }
            break;
        default:
            break;
    }
}

void WriteRegister(int locality, uint32_t reg, uint32_t byteNumber, uint8_t value) {
    // Concerns writes only; a closed locality can still be read.
    if ((vtpm->localityMask >> locality & 1) == 0) {
        return;
    }
    // Handled ahead of the test for the active locality, since this is where the others ask for
    // their turn.
    if (reg == TPM_ACCESS) {
        if (byteNumber == 0) {
            WriteAccess(locality, value);
        }
        return;
    }
    if (locality != vtpm->locality) {
        return;
    }
    const uint32_t shifted = uint32_t{value} << 8 * byteNumber;
    switch (reg) {
        case TPM_STS:
            if (byteNumber == 0) {
                WriteStatus(value);
            }
            break;
        case TPM_INT_ENABLE: {
            // The bits that this byte of the register covers. Bytes 1 and 2 hold none, so writing
            // them changes nothing.
            const uint32_t written = byteNumber == 3   ? INT_GLOBAL_ENABLE
                                     : byteNumber == 0 ? kEnabledByGuest
                                                       : 0;
            vtpm->intEnable = (vtpm->intEnable & ~written) |
                              (shifted & written & (kInterfaceCapability | INT_GLOBAL_ENABLE));
            VTPMUpdateIrq();
            break;
        }
        case TPM_INT_VECTOR:
            // Four bits give 0 to 15, the range that IsConsistent accepts; 0 turns the interrupt
            // off.
            if (byteNumber == 0) {
                SetVector(value & 0x0F);
            }
            break;
        case TPM_INT_STATUS:
            // Writing a 1 clears the bit: 0x81 acknowledges data and readiness, and leaves the
            // other events pending.
            vtpm->intStatus &= ~shifted;
            VTPMUpdateIrq();
            break;
        default:
            if (IsFifo(reg)) {
                WriteFifo(value);
            }
            break;
    }
}

void VTPMTISAccess(void*, uint64_t busAddress, uint32_t size, uint32_t direction, void* buffer) {
    auto* const bytes = static_cast<uint8_t*>(buffer);
    // Works byte by byte, so accesses of any size and alignment come out right. A four-byte write
    // to the FIFO is four bytes of the command, in the order of their addresses.
    for (uint32_t i = 0; i < size; i++) {
        const uint64_t offset = (busAddress & kPhysMemBusOffsetMask) + i;
        const int locality = static_cast<int>(offset / kPageSize);
        const uint32_t reg = offset % kPageSize & ~3u;
        const uint32_t byteNumber = offset % 4;
        if (locality >= kLocalities) {
            bytes[i] |= (direction & PHYSMEM_DIRECTION_READ) != 0 ? 0xFF : 0;
        } else if ((direction & PHYSMEM_DIRECTION_READ) == 0) {
            WriteRegister(locality, reg, byteNumber, bytes[i]);
        } else if (IsFifo(reg)) {  // the next byte, wherever it is read
            bytes[i] = static_cast<uint8_t>(ReadRegister(locality, reg));
        } else {
            // Byte 1 of TPM_STS is bits 8 to 15, the lower half of the burst count.
            bytes[i] = static_cast<uint8_t>(ReadRegister(locality, reg) >> 8 * byteNumber);
        }
    }
}

uint32_t VTPMPPIWindowRead(void*, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadRecord(vtpm->ppi, offset, length, buffer);
}

uint32_t VTPMPPIWindowWrite(void*, uint32_t offset, uint32_t, void* buffer) {
    const uint8_t value = *static_cast<const uint8_t*>(buffer);
    if (offset == offsetof(PPIWindow, state)) {
        // The state can be written until a value with bit 0 set arrives; that value then stays
        // until VTPMReset.
        if ((vtpm->ppi.state & 1) == 0) {
            vtpm->ppi.state = value;
        }
    } else if (offset >= offsetof(PPIWindow, parameterOrResult) &&
               offset < offsetof(PPIWindow, state)) {
        // Offsets 4 to 9: parameter, operation and request. Writes to the address and the reserved
        // bytes are ignored.
        reinterpret_cast<uint8_t*>(&vtpm->ppi)[offset] = value;
    }
    return 1;
}

// ---- Measurements ------------------------------------------------------------------------------

// Sends what is measured in slices. The emulator's answer to the first that fails, or to the end.
class Measurement {
  public:
    // Can be called repeatedly for pieces of one measurement: 150000 bytes go out as 65536, 65536
    // and 18928. Only the very first slice is a start. After a failure nothing more is sent, and
    // each call returns that failure.
    int32_t Add(std::span<const uint8_t> bytes) {
        while (result_ == TPM2EMU_OK && !bytes.empty()) {
            const size_t size = std::min<size_t>(bytes.size(), kTPM2EmuLargestPayload);
            result_ = Ask(started_ ? TPM2EMU_HASH_DATA : TPM2EMU_HASH_START, bytes.first(size));
            started_ = true;
            bytes = bytes.subspan(size);
        }
        return result_;
    }
    int32_t End() {
        // Sent even after a slice has failed, so that the emulator isn't left in the middle of a
        // measurement; the earlier failure is still the result.
        const int32_t ended = Ask(TPM2EMU_HASH_END);
        return result_ != TPM2EMU_OK ? result_ : ended;
    }

  private:
    int32_t result_ = TPM2EMU_OK;
    bool started_ = false;
};

void VTPMMeasureFirmware() {
    // Both power-on and the sync of a checkpoint come here. The exchange lets only the first one
    // after a reset measure, as a second measurement would change what the TPM has recorded.
    if (!std::exchange(vtpm->measurementPending, false)) {
        return;
    }
    Measurement measurement;
    FlashRam_HashImage([](std::span<const uint8_t> bytes,
                          void* data) { return static_cast<Measurement*>(data)->Add(bytes); },
                       &measurement);
    if (measurement.End() != TPM2EMU_OK) {
        // Static, so a TPM that fails at each reset is logged only once.
        static bool logged = false;
        if (!std::exchange(logged, true)) {
            Log("VTPM: TPM is in failure mode.\n");
        }
    }
}

// ---- Reset, checkpoint, power ------------------------------------------------------------------

void VTPMReset(Device*) {
    vtpm->ppi.state = kPPIStateAtReset;
    vtpm->localityMask = 1;
    vtpm->locality = kNoLocality;
    vtpm->status = STS_VALID;
    vtpm->beenSeized = vtpm->requestUse = 0;
    vtpm->position = vtpm->used = vtpm->wanted = 0;
    vtpm->intEnable = 0;
    // With nothing enabled this lowers the line. It has to come before the vector is cleared, as
    // VTPMUpdateIrq does nothing for vector 0.
    VTPMUpdateIrq();
    vtpm->intVector = 0;
    vtpm->measurementPending = true;
    (void)Ask(TPM2EMU_RESET);
}

// What the rest of the code takes for granted: the numbers index the buffer, the vector chooses a
// line and the locality is a shift count. A checkpoint could bring any values.
bool IsConsistent() {
    return vtpm->used <= kBufferSize && vtpm->wanted <= kBufferSize &&
           vtpm->position <= std::max(vtpm->used, vtpm->wanted) && vtpm->intVector <= 15 &&
           vtpm->locality >= kNoLocality && vtpm->locality < kLocalities;
}

// Saves or restores the emulator's own state as one block behind its length; both directions use
// the same records.
bool MoveEmulator(CheckpointState* state) {
    constexpr uint8_t kFailed = 'F';
    std::vector<uint8_t> saved;
    if (Checkpoint_IsSaving()) {
        // A failed save doesn't fail the checkpoint. It leaves the single byte 'F' as the state,
        // which a restore hands to the emulator like any other.
        saved = Ask(TPM2EMU_SAVE) == TPM2EMU_OK ? vtpm->emulator.received
                                                : std::vector<uint8_t>{kFailed};
    }
    auto length = static_cast<uint32_t>(saved.size());
    Checkpoint_Uint32(state, "tpm2emuLen", &length);
    // When restoring, the length comes from the checkpoint, so it is checked before memory is
    // taken for it.
    if (length > kTPM2EmuLargestPayload) {
        return false;
    }
    saved.resize(length);
    if (length != 0 && !Checkpoint_Block(state, "tpm2emu", saved.data(), length)) {
        return false;
    }
    if (!Checkpoint_IsSaving() && Ask(TPM2EMU_RESTORE, saved) != TPM2EMU_OK) {
        Log("VTPM: TPM state is corrupted or incompatible.\n");
        return false;
    }
    return true;
}

// Runs for saving and restoring alike, so the order of the steps serves both: first the plain
// values, then their check, and only then the blocks whose sizes depend on them.
int32_t VTPMCheckpoint(CheckpointState* state, void*) {
    Checkpoint_Uint32(state, "ppiParamRes", &vtpm->ppi.parameterOrResult);
    Checkpoint_Uint8(state, "ppiOp", &vtpm->ppi.operation);
    Checkpoint_Uint8(state, "ppiRq", &vtpm->ppi.request);
    Checkpoint_Uint8(state, "ppiState", &vtpm->ppi.state);
    Checkpoint_Uint8(state, "beenSeized", &vtpm->beenSeized);
    Checkpoint_Uint8(state, "requestUse", &vtpm->requestUse);
    Checkpoint_Uint32(state, "intEnable", &vtpm->intEnable);
    Checkpoint_Uint8(state, "intVector", &vtpm->intVector);
    Checkpoint_Uint32(state, "sts", &vtpm->status);
    Checkpoint_Uint32(state, "fifoPos", &vtpm->position);
    Checkpoint_Uint32(state, "fifoUsed", &vtpm->used);
    Checkpoint_Uint32(state, "fifoWanted", &vtpm->wanted);
    Checkpoint_Uint8(state, "tpmEstablishment", &vtpm->establishment);
    Checkpoint_Uint8(state, "localityMask", &vtpm->localityMask);
    Checkpoint_Int8(state, "locality", &vtpm->locality);
    // Events that the guest hasn't seen yet.
    Checkpoint_Uint32(state, "intStatus", &vtpm->intStatus);
    if (!Checkpoint_IsSaving()) {
        // The restored state of the emulator already contains the measurement; another one would
        // be added to it.
        vtpm->measurementPending = false;
        // Leaves bits 0 to 4. A higher bit would make WriteAccess choose a locality that doesn't
        // exist.
        vtpm->requestUse &= (1 << kLocalities) - 1;
    }
    if (!IsConsistent()) {
        // The device remains after a failed restore, so it gets values that the other functions
        // can work with.
        vtpm->position = vtpm->used = vtpm->wanted = 0;
        vtpm->intVector = 0;
        vtpm->locality = kNoLocality;
        return CHECKPOINT_FAILED;
    }
    // Only the part of the buffer in use is kept. IsConsistent has made sure that it fits.
    if (const uint32_t length = std::max(vtpm->used, vtpm->wanted);
        length != 0 && !Checkpoint_Block(state, "fifo", vtpm->buffer.data(), length)) {
        return CHECKPOINT_FAILED;
    }
    if (!MoveEmulator(state)) {
        return CHECKPOINT_FAILED;
    }
    // Comes after the vector is restored, as that names the line.
    Intr_CheckpointLine(state, vtpm->intVector != 0 ? vtpm->intVector : kIntrNoLine, "levelState",
                        &vtpm->intLevel);
    return CHECKPOINT_DONE;
}

// The machine goes on, after a reset among others.
int32_t VTPMCheckpointSync(CheckpointState*, void*) {
    // Other modes leave the measurement pending.
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_CONTINUE_SYNC) {
        VTPMMeasureFirmware();
    }
    return CHECKPOINT_DONE;
}

// The emulator is asked to shut down while the channel is still open. `vtpm` is cleared before the
// device goes, so that VTPM_SetLocalityAccess and the others find null, not a stale pointer.
void VTPMPowerOff(Device* device) {
    (void)Ask(TPM2EMU_SHUT_DOWN);
    PhysMem_UnmapRegion(vtpm->mapping);
    TPM2Emu_Close(&vtpm->emulator);
    vtpm = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = VTPMPowerOff,
    .postPowerOn = [](Device*) { VTPMMeasureFirmware(); },
    .reset = VTPMReset,
};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = VTPMCheckpoint,
    .sync = VTPMCheckpointSync,
};

// `vtpm` must be set, since the emulator may send requests of its own before it answers the first
// one.
bool StartEmulator() {
    if (!TPM2Emu_Start(&vtpm->emulator)) {
        Log("VTPM: TPM emulation could not start.\n");
        return false;
    }
    uint32_t size;
    const bool hasMemory = Nvman_GetEntrySize(kNvramTPMEntry, &size);
    // A restored machine had a TPM with contents. Starting a new one in its place would silently
    // lose them, so the power-on fails.
    if (!hasMemory && Checkpoint_IsRestoring()) {
        Log("VTPM: TPM emulation data were destroyed.\n");
        return false;
    }
    if (Ask(hasMemory ? TPM2EMU_START : TPM2EMU_START_NEW) != TPM2EMU_OK) {
        Log("VTPM: TPM emulation could not initialize.\n");
        return false;
    }
    return true;
}

// For failures with a message to the user. Clears `vtpm` first, because the caller's unique_ptr
// destroys the state on return, and closes the emulator's pipes with it.
bool Fail() {
    Msg_AppendFormatted("@&!*@*@(msg.vtpm.initfail)Virtual TPM initialization failed.");
    vtpm = nullptr;
    return false;
}

bool VTPM_PowerOn(const std::string&, int, Device** device) {
    if (Chipset_GetVersion() == 0) {
        Log("VTPM: Too old virtual hardware.\n");
        return false;
    }
    if (Firmware_IsBIOS()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vtpm.poweron.bios)The virtual machine must use EFI firmware.");
        return Fail();
    }
    if (!ConfigDB_IsEncrypted()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vtpm.poweron.notEncrypted)The virtual machine must be encrypted.");
        return Fail();
    }
    // Owned here until all is set up, so that each early return below gives it up.
    auto state = std::make_unique<VTPMState>(&kDeviceOps);
    state->lock = Device_GetDefaultLock();
    state->checkpointOps = &kCheckpointOps;
    // Needed by Ask from here on; from now each failure has to go through Fail.
    vtpm = state.get();
    if (!StartEmulator()) {
        return Fail();
    }
    // One page for each locality; VTPMTISAccess gets the locality from the page.
    state->region = PhysMem_CreateUserMMIORegion(kLocalities, 0, "vTPMTIS", VTPMTISAccess,
                                                 state->lock, nullptr);
    if (state->region == kPhysMemNoRegion) {
        Log("VTPM: Out of PhysMem handles.\n");
        return Fail();
    }
    state->ppiWindow = ExtCfgRegionPtr(ExtCfgDevice_RegisterRegion(
        "vTPM", kPPIOffset, sizeof(PPIWindow), VTPMPPIWindowRead, VTPMPPIWindowWrite, nullptr));
    if (state->ppiWindow == nullptr) {
        return Fail();
    }
    constexpr uint32_t kAboveAll = 254;  // whatever else the guest maps there
    // Mapped last, so the guest can't reach the registers of a half-built device. The address is
    // given as a page number.
    state->mapping = PhysMem_MapRegion(state->region, kBaseAddress / kPageSize, kAboveAll);
    *device = state.release();
    // The unique_ptr has let go of the state, so no step that can fail may follow.
    Device_Register(*device);
    return true;
}

// ---- Clients -----------------------------------------------------------------------------------

bool VTPMClassNew() {
    // A device of its own, apart from the TPM, so that clients can ask for the fields of a machine
    // whether or not it has one.
    auto* const device = new Device("VTPMClass", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = VTPM_GetZoradClass();
    Device_Register(device);
    VTPM_Publish();
    return true;
}

void VTPMGetFields(Device*, VTPMFields* fields) {
    // All of this comes from the configuration and works without a running TPM.
    fields->present = VTPM_IsPresent();
    fields->ekCSR = ReadCertificate(kCSRKey);
    fields->ekCRT = ReadCertificate(kCertificateKey);
}

bool SetCertificate(std::span<const uint8_t> certificate, MsgList* messages) {
    if (vtpm == nullptr) {
        Zorad_ErrDoesNotExist(messages, "vTPM");
        return false;
    }
    if (ZoradHotPlugManager_IsBatchActive(nullptr)) {
        Zorad_ErrMustNotBeInBatch(messages);
        return false;
    }
    if (certificate.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.vtpm.ekcrt.empty)The Endorsement Key Certificate cannot be "
                       "empty.");
        return false;
    }
    // A cheap test of the first byte, the same as in ReadCertificate: a certificate that failed it
    // could be stored but never read back.
    if (certificate.front() != 0x30) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.vtpm.ekcrt.notDER)The Endorsement Key Certificate format is "
                       "incorrect.");
        return false;
    }
    // Whether the certificate belongs to this TPM's key is for the emulator to decide.
    if (Ask(TPM2EMU_SET_EK_CERTIFICATE, certificate) != TPM2EMU_OK) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.vtpm.ekcrt.mismatch)The Endorsement Key Certificate does not "
                       "match Trusted Platform Module.");
        return false;
    }
    // Only after the emulator has accepted it, so a refused certificate never replaces the stored
    // one.
    StoreCertificate(kCertificateKey, certificate);
    return true;
}

bool VTPMSetEKCertificate(Device*, const std::vector<uint8_t>& certificate) {
    const bool done = Zorad_RunWithMessages(
        [&](MsgList* messages) { return SetCertificate(certificate, messages); });
    // Published in either case; after a failure clients see the old values again.
    VTPM_Publish();
    return done;
}

void ServeMonitor(UserCallBlock* block) { VTPM_MeasureGuestRange(block->As<VTPMMeasureRequest>()); }

}  // namespace

const ZoradVTable_VTPM _zoradvtable_VTPM = {
    .fieldsGet = VTPMGetFields,
    .SetEKCertificate = {.sync = VTPMSetEKCertificate},
};

ADAPTER_CLASS_FUNCTIONS(vtpm, VTPMClassNew, VTPM_PowerOn, nullptr);
USER_CALL(USERCALL_MEASURE_GUEST_RANGE, UserCallVMLock::Held, ServeMonitor);

bool VTPM_IsPresent() { return ConfigDB_GetBool(false, "vtpm.present"); }

// `locality` must be from 0 to 4. Opening 3 turns a mask of 0b00001 into 0b01001, and closing it
// brings back the first. Only writes depend on the mask.
void VTPM_SetLocalityAccess(bool allow, int locality) {
    if (vtpm != nullptr) {
        const uint8_t bit = 1 << locality;
        vtpm->localityMask = allow ? vtpm->localityMask | bit : vtpm->localityMask & ~bit;
    }
}

void VTPM_MeasureGuestRange(VTPMMeasureRequest* request) {
    constexpr int kLaunchLocality = 3;
    constexpr int32_t kNotMapped = -6;
    // Guards `vtpm` and the emulator's channel, which only one thread may use at a time.
    const RecLockScope lock(Device_GetDefaultLock());
    const uint64_t address = request->address;
    uint64_t left = request->length;
    VTPM_SetLocalityAccess(request->close == 0, kLaunchLocality);
    // Closing measures nothing; the locality has been shut just above, and the request is done.
    if (request->close != 0) {
        request->result = TPM2EMU_OK;
        return;
    }
    if (vtpm == nullptr || !PhysMem_IsValidRange(address, left)) {
        request->result = kNotMapped;
        return;
    }
    Measurement measurement;
    std::vector<uint8_t> slice;
    for (uint64_t at = address; left != 0; at += slice.size(), left -= slice.size()) {
        // Guest memory is copied in slices of at most 65536 bytes, so a large range never needs a
        // buffer of its size.
        slice.resize(std::min<uint64_t>(left, kTPM2EmuLargestPayload));
        PhysMem_Read(at, slice.data(), slice.size(), 0, PHYSMEM_REQUESTER_CPU);
        if (measurement.Add(slice) != TPM2EMU_OK) {
            break;
        }
    }
    // Also reached after a break: End then returns the failure of the slice, not its own result.
    request->result = measurement.End();
}
