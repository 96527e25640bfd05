#include "devices/pci/pciMsix.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "devices/pci/pciInt.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "qev/checkpoint/checkpoint.h"
#include "vmcore/intr/intrSource.h"

namespace {

using Vector = PCIMSIXCapability::Vector;

constexpr uint16_t kSizeMask = 0x7FF;
constexpr uint16_t kWritable = kPCIMSIXFunctionMask | kPCIMSIXEnable;
constexpr uint32_t kVectorMasked = 0x1;
constexpr uint32_t kVectorsPerWord = 64;

// A checkpoint may have left the guest fewer vectors than the tables have room for.
uint32_t NumVectors(const PCIMSIXCapability& cap) {
    return cap.id != PCI_CAP_MSIX || cap.table.empty() ? 0 : (cap.control & kSizeMask) + 1u;
}

uint32_t NumPendingWords(const PCIMSIXCapability& cap) {
    return (NumVectors(cap) + kVectorsPerWord - 1) / kVectorsPerWord;
}

uint32_t BytesWithin(uint64_t length, uint64_t offset, uint32_t size) {
    return offset < length ? static_cast<uint32_t>(std::min<uint64_t>(size, length - offset)) : 0;
}

void Read(const void* bytes, uint64_t offset, uint32_t within, uint32_t size, void* buffer) {
    memset(buffer, 0, size);
    if (within != 0) {
        memcpy(buffer, static_cast<const uint8_t*>(bytes) + offset, within);
    }
}

bool CheckpointVector(CheckpointState* state, int number, Vector* vector, int index1, int index2) {
    const auto move = [&](const char* field, uint32_t* value) {
        const std::string name = Str_AsprintfOrPanic("pci.msix.vectorTable[%d].%s", number, field);
        return Checkpoint_Uint32(state, {name, index1, index2}, value);
    };
    return move("msgAddr", &vector->addressLow) && move("msgUpperAddr", &vector->addressHigh) &&
           move("msgData", &vector->data) && move("vectorControl", &vector->control);
}

}  // namespace

void PCI_MSIXCapInit(PCIMSIXCapability* cap, uint32_t numVectors, uint32_t tablePlace,
                     uint32_t pendingPlace) {
    VERIFY(numVectors >= 1 && numVectors - 1 <= kSizeMask);
    *cap = {.id = PCI_CAP_MSIX,
            .control = static_cast<uint16_t>(numVectors - 1),
            .tablePlace = tablePlace,
            .pendingPlace = pendingPlace};
    cap->table.resize(numVectors, {.control = kVectorMasked});
    cap->pending.resize(NumPendingWords(*cap));
}

void PCI_MSIXCapInitEmpty(PCIMSIXCapability* cap) { *cap = {}; }

void PCI_MSIXCapDestroy(PCIMSIXCapability* cap) {
    cap->table = std::vector<Vector>();
    cap->pending = std::vector<uint64_t>();
}

void PCI_MSIXCapConfigAccess(PCIMSIXCapability* cap, IntrSource* sources, uint16_t command,
                             uint32_t index, PCIConfigFlags flags, uint32_t* value) {
    const bool present = cap->id == PCI_CAP_MSIX;
    if (!PCI_IsWrite(flags)) {
        const uint32_t dwords[] = {uint32_t{cap->control} << 16 | cap->next << 8 | cap->id,
                                   cap->tablePlace, cap->pendingPlace};
        *value = present && index < std::size(dwords) ? dwords[index] : 0;
    } else if (present && index == 0) {
        cap->control =
            static_cast<uint16_t>((cap->control & ~kWritable) | (*value >> 16 & kWritable));
        PCI_MSIXApply(cap, sources, command);
    }
}

// A new address or new data count from the next write to a vector's mask on.
uint32_t PCI_MSIXTableAccess(PCIMSIXCapability* cap, IntrSource* sources, uint16_t command,
                             uint64_t offset, PCIMemoryFlags flags, uint32_t size, void* buffer) {
    const uint32_t within = BytesWithin(NumVectors(*cap) * sizeof(Vector), offset, size);
    if (flags == PCIMemoryFlags::Read) {
        Read(cap->table.data(), offset, within, size, buffer);
    } else if (within != 0) {
        memcpy(reinterpret_cast<uint8_t*>(cap->table.data()) + offset, buffer, within);
        if (offset % sizeof(Vector) + within > offsetof(Vector, control)) {
            PCI_MSIXApply(cap, sources, command);
        }
    }
    return within;
}

uint32_t PCI_MSIXPBAAccess(const PCIMSIXCapability* cap, uint64_t offset, PCIMemoryFlags flags,
                           uint32_t size, void* buffer) {
    if (flags != PCIMemoryFlags::Read) {
        return 0;
    }
    const uint32_t within = BytesWithin(NumPendingWords(*cap) * sizeof(uint64_t), offset, size);
    Read(cap->pending.data(), offset, within, size, buffer);
    return within;
}

void PCI_MSIXApply(const PCIMSIXCapability* cap, IntrSource* sources, uint16_t command) {
    if (!cap->IsEnabled()) {
        return;
    }
    const bool allMasked =
        (cap->control & kPCIMSIXFunctionMask) != 0 || (command & kPCICommandBusMaster) == 0;
    for (uint32_t i = 0; i < NumVectors(*cap); i++) {
        const Vector& vector = cap->table[i];
        if (vector.addressLow != 0) {
            IntrSource_SetMSI(&sources[i], uint64_t{vector.addressHigh} << 32 | vector.addressLow,
                              vector.data, allMasked || (vector.control & kVectorMasked) != 0);
        }
    }
}

bool PCI_MSIXCapCheckpoint(CheckpointState* state, PCIMSIXCapability* cap, int index1, int index2) {
    const PCICapPresence presence =
        PCICapCheckpointId(state, "pci.msix.capabilityId", index1, index2, PCI_CAP_MSIX, cap->id);
    if (presence == PCICapPresence::Absent) {
        cap->id = 0;
        cap->control = 0;
    }
    if (presence != PCICapPresence::Present) {
        return presence != PCICapPresence::Failed;
    }
    uint16_t control = cap->control;
    if (!Checkpoint_Uint8(state, {"pci.msix.nextCapability", index1, index2}, &cap->next) ||
        !Checkpoint_Uint16(state, {"pci.msix.msgControl", index1, index2}, &control) ||
        !Checkpoint_Uint32(state, {"pci.msix.tableAddr", index1, index2}, &cap->tablePlace) ||
        !Checkpoint_Uint32(state, {"pci.msix.pbaAddr", index1, index2}, &cap->pendingPlace) ||
        (control & kSizeMask) >= cap->table.size()) {
        return false;
    }
    cap->id = PCI_CAP_MSIX;
    cap->control = control;
    for (uint32_t i = 0; i < NumVectors(*cap); i++) {
        if (!CheckpointVector(state, static_cast<int>(i), &cap->table[i], index1, index2)) {
            return false;
        }
    }
    for (uint32_t i = 0; i < NumPendingWords(*cap); i++) {
        const std::string name = Str_AsprintfOrPanic("pci.msix.pba[%d]", static_cast<int>(i));
        if (!Checkpoint_Uint64(state, {name, index1, index2}, &cap->pending[i])) {
            return false;
        }
    }
    return true;
}
