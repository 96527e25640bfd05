// The interrupt controllers in a checkpoint: the group "pic".
#include <algorithm>
#include <iterator>

#include "lib/log/log.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/intr/intrInt.h"

namespace {

constexpr uint32_t kSharedISAInput = 9;  // the one that PCI lines share by default

// Where PCI lines share no inputs with ISA, a restored machine finds them by the ISA lines that
// are in use: the others are marked as taken.
void MarkUnsharedInputs(uint8_t (&inputs)[kIntrLines]) {
    const uint32_t* counts = intrMachine.lineCounts;
    for (uint32_t line = kIntrFirstPCILine; line < kIntrFirstPCILine + kIntrPCILines; line++) {
        const uint8_t input = inputs[line];
        if (input < kIntrPICInputs &&
            (input == kSharedISAInput || counts[line] != 0 || counts[input] == 0)) {
            inputs[input] = kIntrNoPICInput;
        }
    }
    // Set after the loop, which may have marked entries 0 and 2.
    inputs[0] = 0;
    inputs[2] = kSharedISAInput;
    inputs[25] = kSharedISAInput;
}

// Only the routes of PCI's lines are restored. False when one leads to an input that isn't there.
bool CheckpointRoutes(CheckpointState* state, bool saving) {
    uint8_t inputs[kIntrLines];
    // Works on a copy, so the marks reach only the checkpoint and a rejected restore leaves the
    // live routes alone.
    std::copy_n(intrMachine.picInputs, kIntrLines, inputs);
    if (saving && !HWVersionQEV_ConfigGetBool("pirq.irq.sharing")) {
        MarkUnsharedInputs(inputs);
    }
    Checkpoint_Block(state, "IRQToPICLine", inputs, sizeof inputs);
    if (saving) {
        return true;
    }
    const uint8_t* first = inputs + kIntrFirstPCILine;
    // IntrRestoreLine uses a route as an index into routerCounts, so no other value may get
    // through.
    const auto isInput = [](uint8_t input) {
        return input < kIntrPICInputs || input == kIntrNoPICInput;
    };
    if (!std::all_of(first, first + kIntrPCILines, isInput)) {
        Warning("The checkpoint routes an interrupt to an input that doesn't exist.\n");
        return false;
    }
    // The saved ISA entries may carry the marks of MarkUnsharedInputs; copied back, they would
    // disconnect those lines.
    std::copy_n(first, kIntrPCILines, intrMachine.picInputs + kIntrFirstPCILine);
    return true;
}

// The same calls serve both directions: they write the values when saving and fill them in when
// restoring.
void CheckpointPIC(CheckpointState* state, int index, PICShared* pic) {
    const struct {
        const char* name;
        uint8_t* value;
    } kBytes[] = {
        {"ICW1", &pic->icw[0]}, {"ICW2", &pic->icw[1]}, {"ICW3", &pic->icw[2]},
        {"ICW4", &pic->icw[3]}, {"OCW2", &pic->ocw2},   {"OCW3", &pic->ocw3},
        {"IRR", &pic->irr},     {"IMR", &pic->imr},     {"ISR", &pic->isr},
        {"ELCR", &pic->elcr},
    };
    for (const auto& [name, value] : kBytes) {
        Checkpoint_Uint8(state, {name, index}, value);
    }
    Checkpoint_Int32(state, {"INT_line", index}, &pic->intLine);
    Checkpoint_Uint32(state, {"topIRQ", index}, &pic->topIRQ);
    Checkpoint_Int32(state, {"nextInitWord", index}, &pic->nextInitWord);
    // Goes through a bool, so a field that isn't zero is saved as true and comes back as 1.
    bool autoRotate = pic->autoRotate != 0;
    Checkpoint_Bool(state, {"autoRotate", index}, &autoRotate);
    pic->autoRotate = autoRotate;
}

void CheckpointIOAPIC(CheckpointState* state, IOAPICShared* ioapic) {
    Checkpoint_Uint8(state, "IOAPIC_regSelect", &ioapic->regSelect);
    Checkpoint_Uint32(state, "IOAPIC_id", &ioapic->id);
    Checkpoint_Uint32(state, "IOAPIC_version", &ioapic->version);
    Checkpoint_Uint32(state, "IOAPIC_arbID", &ioapic->arbId);
    Checkpoint_Uint32(state, "IOAPIC_bootcfg", &ioapic->bootConfig);
    for (int pin = 0; pin < kIOAPICPins; pin++) {
        Checkpoint_Uint64(state, {"IOAPIC_redirReg", pin}, &ioapic->redirection[pin]);
    }
    Checkpoint_Uint32(state, "IOAPIC_intinLines", &ioapic->intinLines);
    Checkpoint_Uint32(state, "IOAPIC_latchedIRQs", &ioapic->latchedIRQs);
}

// Which pin uses each vector follows from the redirection entries.
void MapVectors() {
    constexpr uint8_t kNoVector = 255;
    uint8_t* pins = intrMachine.vectorPins;
    std::fill_n(pins, 256, kVectorOfNoPin);
    for (uint8_t pin = 0; pin < kIOAPICPins; pin++) {
        // The vector is the entry's low byte: 0x1A931 gives 0x31. If pins 4 and 7 both use it, the
        // first stores 4 and the second replaces that with kVectorOfManyPins.
        const auto vector = static_cast<uint8_t>(intrMachine.ioapic->redirection[pin]);
        if (vector != kNoVector) {
            pins[vector] = pins[vector] == kVectorOfNoPin ? pin : kVectorOfManyPins;
        }
    }
    IntrScope scope;
    for (int vector = 0; vector < 256; vector++) {
        // A vector with exactly one pin gets its hint updated; with none or several there is no
        // single pin to name.
        if (pins[vector] < kIOAPICPins) {
            IntrUpdateLineHint(pins[vector], static_cast<uint8_t>(vector));
        }
    }
}

int32_t Checkpoint(CheckpointState* state, void*) {
    const bool saving = Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING;
    // The routes go first, so a bad one fails the restore before the state of a controller has
    // been touched.
    if (!CheckpointRoutes(state, saving)) {
        return CHECKPOINT_FAILED;
    }
    int32_t numPICs = kPICs;
    Checkpoint_Int32(state, "num_pics", &numPICs);
    // The number comes from the checkpoint when restoring; the minimum keeps the index within the
    // controllers that exist here.
    for (int i = 0; i < std::min(numPICs, kPICs); i++) {
        CheckpointPIC(state, i, &intrMachine.pics[i]);
    }
    // Serves to find out whether the item exists: the value read isn't used again, and intinLines
    // has an item of its own.
    uint32_t lineState = intrMachine.ioapic->intinLines;
    if (!Checkpoint_Uint32(state, "IOAPIC_lineState", &lineState)) {
        return CHECKPOINT_DONE;  // of a machine without an I/O APIC
    }
    CheckpointIOAPIC(state, intrMachine.ioapic);
    if (!saving) {
        // The map of vectors isn't saved, so it is rebuilt once the redirection entries are back.
        MapVectors();
    }
    return CHECKPOINT_DONE;
}

}  // namespace

const CheckpointGroupOps kIntrCheckpointOps = {
    .checkpoint = Checkpoint,
};
