// The floppy controller's registers, the phases of a command, and the commands that need no medium.
#include <algorithm>
#include <cstring>
#include <utility>

#include "devices/floppy/floppyInt.h"
#include "lib/log/guestLog.h"
#include "lib/panic/panic.h"
#include "qev/main/pollQEV.h"
#include "vmcore/intr/intr.h"
#include "vmcore/ports/ioSpace.h"

namespace {

// Offsets from the base port, and the only ones that are registered. Access subtracts the base
// again, so ReadRegister and WriteRegister work on these offsets, and whatever falls to their
// default case is PORT_DIR_CCR.
enum Port : uint16_t { PORT_DOR = 2, PORT_MSR_DSR = 4, PORT_FIFO = 5, PORT_DIR_CCR = 7 };
// Registering and unregistering both walk this table, so a port added here is also given back.
constexpr std::pair<Port, const char*> kPorts[] = {
    {PORT_DOR, "Floppy Output Register"},
    {PORT_MSR_DSR, "Floppy Status Register"},
    {PORT_FIFO, "Floppy Data Port"},
    {PORT_DIR_CCR, "Floppy Digital Input Register"},
};

constexpr uint8_t DIR_DISK_CHANGED = 0x80;
constexpr uint8_t CONFIGURE_NO_FIFO = 0x20;
// Together with PERPENDICULAR_DRIVES these bits make up 0x3F, all that the stored byte ever holds.
// That leaves 0x80 free for DUMP_LOCKED in the register dump.
constexpr uint8_t PERPENDICULAR_MODES = 0x03;
constexpr uint8_t PERPENDICULAR_DRIVES = 0x3C;
constexpr uint8_t PERPENDICULAR_OVERWRITE = 0x80;
constexpr uint8_t DUMP_LOCKED = 0x80;
constexpr uint8_t kLockedAnswer = 0x10;
constexpr uint8_t kVersionAnswer = 0x81;
// The status after a recalibration without a drive, and after an outward seek that would pass
// cylinder 0.
constexpr uint8_t kSeekFailed = ST0_ABNORMAL | ST0_SEEK_END | ST0_EQUIPMENT_CHECK;

// ---- Interrupts and the end of a command -------------------------------------------------------

void PostEdge(const FloppyController& fdc) {
    // Without an assigned IRQ the edge is dropped, while the controller's own state goes on as
    // usual.
    if (fdc.irq != kFloppyUnassigned) {
        Intr_PostEdge(fdc.irq);
    }
}

void RaiseInterrupt(FloppyController* fdc) {
    // One edge for each activation: the flag stays set until the guest touches the FIFO or resets
    // the controller, and further calls do nothing until then. With the gate closed the flag is
    // set all the same, but no edge goes out.
    if (!std::exchange(fdc->regs.interruptActive, true) && (fdc->regs.dor & DOR_DMA_GATE) != 0) {
        PostEdge(*fdc);
    }
}

// The command phase, waiting for a first byte. TakeCommandByte recognizes that byte by nextByte
// being 0, so the counter has to go back together with the command.
void BecomeIdle(FloppyRegisters* regs) {
    regs->msr = MSR_RQM;
    regs->command = nullptr;
    regs->nextByte = 0;
    regs->resultCount = 0;
}

// Either the timer's callback or a direct call from Floppy_EndCommandAfter. It is the last step of
// a delayed command: LED off, interrupt, then the result phase or idle.
void RunEnding(void* data) {
    auto* const fdc = static_cast<FloppyController*>(data);
    FloppyRegisters& regs = fdc->regs;
    // Cleared before anything else, so that a later cancel finds no ending pending and doesn't try
    // to remove a timer that has already fired.
    const FloppyEnding ending = std::exchange(fdc->ending, FloppyEnding::None);
    if (ending == FloppyEnding::None) {
        return;
    }
    // The timer gets here without passing through Access, which otherwise sets this.
    fdc->touched = true;
    if (fdc->Drive().present) {
        LED_SetActive(fdc->Drive().led, false);
    }
    // The stall raises no interrupt and leaves MSR_RQM clear, so FIFO accesses are logged and
    // change nothing in the phase. Only a reset gets the controller out of it. A seek or a
    // Completion ending isn't held up by a bad first result byte in this way.
    if (ending == FloppyEnding::Checked && regs.command->NeedsMedium() &&
        (!fdc->Drive().IsConnected() ||
         (fdc->request.results[0] & (ST0_ABNORMAL | ST0_INVALID)) != 0)) {
        regs.msr = MSR_DIO | MSR_BUSY;  // like a drive whose disk doesn't turn
        return;
    }
    RaiseInterrupt(fdc);
    Floppy_EndCommand(fdc);
}

// ---- Commands ----------------------------------------------------------------------------------

bool NamesDrive(const FloppyCommandInfo& command) {
    using enum FloppyOperation;
    // Commands such as Specify or Lock name no drive. Taking currentDrive from their bytes would
    // switch drives behind the guest's back.
    const FloppyOperation operation = command.operation;
    return command.NeedsMedium() || operation == SenseDriveStatus || operation == Recalibrate ||
           operation == Seek || operation == SeekOutward || operation == SeekInward;
}

uint8_t DriveStatus(FloppyController* fdc) {
    // Builds ST3 from what is known locally, and asks the medium or the remote client only when
    // one is connected. A missing drive still gets an answer: ready, write-protected and at track
    // 0.
    FloppyDrive& drive = fdc->Drive();
    const FloppyRequest& request = fdc->request;
    constexpr uint8_t kAlways = ST3_READY | ST3_TWO_SIDED;
    if (!drive.present) {
        GUEST_LOG("FLOPPYLIB-MAIN : CMD Checking status for non-existent Drive %d\n",
                  request.parameters[FLOPPY_SELECT]);
        return kAlways | ST3_WRITE_PROTECTED | ST3_TRACK0 | request.Selection();
    }
    const uint8_t st3 = kAlways | (drive.medium.cylinder == 0 ? ST3_TRACK0 : 0);
    if (!drive.IsConnected()) {
        return st3 | ST3_WRITE_PROTECTED;
    }
    // This question goes to the client and blocks until it is answered.
    if (drive.remote) {
        return st3 | RemoteFloppy_ReadStatus(fdc);
    }
    return st3 | (drive.medium.ops->isWriteProtected(&drive.medium) ? ST3_WRITE_PROTECTED : 0) |
           request.Selection();
}

// Leaves the outcome of a head movement for the next SENSE INTERRUPT STATUS. Setting the count to
// 1 also drops what is left of the four statuses a reset announces.
void NoteSeek(FloppyController* fdc, uint8_t status, uint32_t cylinder) {
    fdc->regs.interruptStatus = status | fdc->request.Selection();
    fdc->regs.lastCylinder = cylinder;
    fdc->regs.pendingStatuses = 1;
}

// A relative seek, negative for outward. From cylinder 5, seven steps outward give -2: the heads
// stop at 0 and the status is kSeekFailed. Unlike Seek it interrupts at once, and Execute then
// ends the command without a timer.
void SeekBy(FloppyController* fdc, int64_t cylinders) {
    FloppyLibDrive& medium = fdc->Drive().medium;
    // Signed 64-bit arithmetic, so that a step past cylinder 0 shows as a negative number instead
    // of wrapping around.
    const int64_t wanted = medium.cylinder + cylinders;
    medium.head = fdc->request.SelectedHead();
    medium.cylinder = static_cast<uint32_t>(std::max<int64_t>(wanted, 0));
    NoteSeek(fdc, wanted < 0 ? kSeekFailed : ST0_SEEK_END, medium.cylinder);
    RaiseInterrupt(fdc);
}

void SenseInterruptStatus(FloppyController* fdc) {
    FloppyRegisters& regs = fdc->regs;
    // Nothing is pending when the guest has already fetched the statuses, or after a data
    // transfer, which sets the count to 0. The answer then shrinks to the single byte ST0_INVALID,
    // whatever count TakeCommandByte took from the command's table entry.
    if (regs.pendingStatuses <= 0) {
        regs.resultCount = 1;
        fdc->request.results = {ST0_INVALID};
        return;
    }
    // The cylinder is cut to its low byte, as the answer has no room for more.
    fdc->request.results = {regs.interruptStatus, static_cast<uint8_t>(regs.lastCylinder)};
    regs.pendingStatuses--;
    regs.interruptStatus++;  // after a reset the next drive answers
}

// Writes ten bytes in a fixed order: one cylinder for each of the four drives, then six of
// settings. Absent drives keep their place with a 0, so the later bytes don't shift.
void DumpAllRegisters(FloppyController* fdc) {
    const FloppyRegisters& regs = fdc->regs;
    uint8_t* next = fdc->request.results.data();
    for (const FloppyDrive& drive : fdc->drives) {
        *next++ = drive.present ? static_cast<uint8_t>(drive.medium.cylinder) : 0;
    }
    *next++ = regs.specify[0];
    *next++ = regs.specify[1];
    *next++ = static_cast<uint8_t>(fdc->Drive().medium.geometry.sectors);
    *next++ = regs.perpendicular | (regs.locked ? DUMP_LOCKED : 0);
    *next++ = regs.configure;
    *next = regs.precompensation;
}

// Runs once the last parameter byte is in. Commands that break out of the switch are finished at
// the bottom without a delay. Those that return have arranged their own end, and falling through
// would end them twice.
void Execute(FloppyController* fdc) {
    using enum FloppyOperation;
    FloppyRegisters& regs = fdc->regs;
    const auto& parameters = fdc->request.parameters;
    auto& results = fdc->request.results;
    FloppyDrive& drive = fdc->Drive();
    switch (regs.command->operation) {
        case Invalid:
            results = {ST0_INVALID};
            break;
        case Specify:
            regs.specify[0] = parameters[1];
            regs.specify[1] = parameters[2];
            break;
        case SenseDriveStatus:
            results = {DriveStatus(fdc)};
            break;
        case Recalibrate:
            drive.medium.cylinder = 0;
            // Recalibrating an absent drive also takes its time and interrupts; the guest learns
            // of the failure from SENSE INTERRUPT STATUS.
            NoteSeek(fdc, drive.present ? ST0_SEEK_END : kSeekFailed, 0);
            return Floppy_EndCommandAfter(fdc, FloppyEnding::Checked, kFloppySeekUs);
        case Seek:
            drive.medium.head = fdc->request.SelectedHead();
            // The heads stop at the last cylinder, but the guest is told the one it asked for.
            // With 80 cylinders, a seek to 85 leaves the heads at 79 and reports 85.
            drive.medium.cylinder = std::min<uint32_t>(parameters[FLOPPY_CYLINDER],
                                                       drive.medium.geometry.cylinders - 1);
            NoteSeek(fdc, ST0_SEEK_END, parameters[FLOPPY_CYLINDER]);
            return Floppy_EndCommandAfter(fdc, FloppyEnding::Checked, kFloppySeekUs);
        case SeekOutward:
            SeekBy(fdc, -parameters[FLOPPY_CYLINDER]);
            break;
        case SeekInward:
            SeekBy(fdc, parameters[FLOPPY_CYLINDER]);
            break;
        case SenseInterrupt:
            SenseInterruptStatus(fdc);
            break;
        case DumpRegisters:
            DumpAllRegisters(fdc);
            break;
        case Version:
            results = {kVersionAnswer};
            break;
        case Perpendicular: {
            const bool overwrites = (parameters[1] & PERPENDICULAR_OVERWRITE) != 0;
            // The drive bits change only when the overwrite bit comes along, the mode bits every
            // time. With 0x04 stored, a parameter of 0x03 gives 0x07, while 0x83 gives 0x03.
            const uint8_t drives = overwrites ? parameters[1] : regs.perpendicular;
            regs.perpendicular =
                (drives & PERPENDICULAR_DRIVES) | (parameters[1] & PERPENDICULAR_MODES);
            break;
        }
        case Configure:
            regs.configure = parameters[2];
            regs.precompensation = parameters[3];
            break;
        case Lock:
            regs.locked = true;
            results = {kLockedAnswer};
            break;
        case Unlock:
            // The answer is the zero that TakeCommandByte left in the results.
            regs.locked = false;
            break;
        default:
            // What is left are the commands that need a medium, which may still be running when
            // this returns.
            return Floppy_StartDataCommand(fdc);
    }
    Floppy_EndCommand(fdc);
}

// Collects one byte per call and executes the command with the last one. The command byte itself
// is parameters[0], and commandBytes counts it too: a three-byte command runs when nextByte
// reaches 3.
void TakeCommandByte(FloppyController* fdc) {
    FloppyRegisters& regs = fdc->regs;
    FloppyRequest& request = fdc->request;
    if (regs.nextByte == 0) {
        // The table entry fixes how many bytes to expect and how many to answer. Old parameters
        // are wiped here so that none leak into this command.
        regs.command = &FloppyLib_CommandInfo(regs.data);
        regs.resultCount = regs.command->resultBytes;
        regs.msr |= MSR_BUSY;
        request.parameters = {};
    }
    request.parameters[regs.nextByte++] = regs.data;
    if (regs.nextByte < regs.command->commandBytes) {
        return;
    }
    // Commands that fill in fewer bytes than they answer thus report zeros, not the last command's
    // results.
    request.results = {};
    // Takes MSR_RQM away while the command executes. Floppy_EndCommand gives it back, at once or
    // after a delay.
    regs.msr = MSR_BUSY;
    // A real drive forgets the change of a disk when its heads step.
    if (fdc->Drive().change == FloppyChange::Changed &&
        regs.command->operation != FloppyOperation::SenseInterrupt &&
        regs.command->operation != FloppyOperation::Specify) {
        fdc->Drive().change = FloppyChange::None;
    }
    // This has to happen before Execute, which works on the selected drive from its first lines
    // on.
    if (NamesDrive(*regs.command)) {
        regs.currentDrive = request.parameters[FLOPPY_SELECT] & FLOPPY_SELECT_UNIT;
    }
    Execute(fdc);
}

// ---- Registers ---------------------------------------------------------------------------------

void Reset(FloppyController* fdc) {
    FloppyRegisters& regs = fdc->regs;
    // The transfer and the timer go first: a local transfer is waited for and still uses the
    // request, and a late ending would look at the command that BecomeIdle sets to null.
    Floppy_CancelTransfer(fdc);
    Floppy_CancelEnding(fdc);
    BecomeIdle(&regs);
    for (FloppyDrive& drive : fdc->drives) {
        drive.medium.cylinder = 0;
    }
    // Lock protects just these two. The specify and perpendicular bytes survive a reset in either
    // case.
    if (!regs.locked) {
        regs.configure = CONFIGURE_NO_FIFO;
        regs.precompensation = 0;
    }
    regs.lastCylinder = 0;
    regs.interruptStatus = ST0_POLLING;
    // One status per drive, so the guest can ask four times and gets ST0_POLLING plus 0, 1, 2 and
    // 3. A fifth question is answered with ST0_INVALID.
    regs.pendingStatuses = kFloppyDrives;
    // Cleared first, or an interrupt that is still active would swallow the edge that announces
    // the end of the reset.
    regs.interruptActive = false;
    RaiseInterrupt(fdc);
}

// Compares the old and new values, since the gate and the reset line act on their edges, not on
// their levels. Writing the same value twice does no more than select the drive again.
void WriteDOR(FloppyController* fdc, uint8_t value) {
    FloppyRegisters& regs = fdc->regs;
    const uint8_t old = std::exchange(regs.dor, value);
    const uint8_t cleared = old & ~value;
    regs.currentDrive = value & DOR_DRIVE;
    if ((cleared & DOR_DMA_GATE) != 0 && !regs.interruptActive) {
        PostEdge(*fdc);  // the output floats, which a PC takes for an edge
    }
    // The reset work is done when the bit rises. While it is low, the other branch keeps the
    // controller quiet, with MSR_RQM clear.
    if ((value & ~old & DOR_NOT_RESET) != 0) {
        Reset(fdc);
    } else if ((cleared & DOR_NOT_RESET) != 0) {
        Floppy_CancelTransfer(fdc);
        Floppy_CancelEnding(fdc);
        regs.msr &= MSR_BUSY;
        regs.interruptActive = false;
    }
}

uint8_t ReadDIR(FloppyController* fdc) {
    FloppyDrive& drive = fdc->Drive();
    // With every motor off the line reads 0, and the medium isn't asked.
    if ((fdc->regs.dor & DOR_MOTORS) == 0) {
        return 0;
    }
    if (fdc->transfer.active) {  // which finds out by itself
        // Asking the medium now would get in the way of the transfer that is using it.
        drive.change = FloppyChange::None;
    } else if (drive.IsConnected() && drive.change != FloppyChange::Changed) {
        drive.change = drive.remote ? RemoteFloppy_CheckMedia(fdc)
                                    : FloppyLib_RunNow(&drive.medium,
                                                       drive.medium.ops->checkMedia(&drive.medium));
        if (drive.change == FloppyChange::Lost) {
            Floppy_DisconnectAll(fdc);
        }
    }
    return drive.change != FloppyChange::None ? DIR_DISK_CHANGED : 0;
}

// The phase alone decides which way the byte goes, whether the guest reads or writes.
uint8_t AccessFIFO(FloppyController* fdc, std::optional<uint8_t> written) {
    FloppyRegisters& regs = fdc->regs;
    // In reset the byte is dropped, the phase stays as it is, and a read repeats the last byte.
    if ((regs.dor & DOR_NOT_RESET) == 0) {
        if (written) {
            GUEST_LOG("FLOPPYLIB-MAIN : 0x%02X written to FIFO while controller is in reset.\n",
                      *written);
        } else {
            GUEST_LOG("FLOPPYLIB-MAIN : FIFO read while controller is in reset.\n");
        }
        return regs.data;
    }
    // Any FIFO access acknowledges the interrupt, even when the controller isn't ready. Without
    // this RaiseInterrupt would never post another edge.
    regs.interruptActive = false;
    if ((regs.msr & MSR_RQM) == 0) {
        GUEST_LOG("FLOPPYLIB-MAIN : Data %s FIFO while FDC not ready (FIFO 0x%02X, MSR 0x%02X)\n",
                  written ? "written to" : "read from", regs.data, regs.msr);
    } else if ((regs.msr & MSR_DIO) != 0) {
        regs.data = fdc->request.results[regs.nextByte++];
        // Reading the last result byte is what ends the command and opens the FIFO for the next
        // one.
        if (regs.nextByte >= regs.resultCount) {
            BecomeIdle(&regs);
        }
    } else {
        // A read in this phase passes the last byte on again as if the guest had written it.
        regs.data = written.value_or(regs.data);
        TakeCommandByte(fdc);
    }
    return regs.data;
}

uint8_t ReadRegister(FloppyController* fdc, int offset) {
    // A remote client's answer is only taken in while somebody waits for it.
    if (offset == PORT_DOR || offset == PORT_FIFO ||
        (offset == PORT_MSR_DSR && fdc->transfer.active && fdc->transfer.drive->remote)) {
        // A local transfer isn't waited for on a status read, so the guest can poll the status
        // while the medium works.
        Floppy_WaitForTransfer(fdc);
    }
    switch (offset) {
        case PORT_DOR:
            return fdc->regs.dor;
        case PORT_MSR_DSR:
            return fdc->regs.msr;
        case PORT_FIFO:
            return AccessFIFO(fdc, {});
        default:
            return ReadDIR(fdc);
    }
}

void WriteRegister(FloppyController* fdc, int offset, uint8_t value) {
    FloppyRegisters& regs = fdc->regs;
    // Writes that can reset don't wait, since Reset cancels the transfer itself.
    const bool resets = offset == PORT_MSR_DSR && (value & DSR_RESET) != 0;
    if (offset != PORT_DOR && !resets) {
        Floppy_WaitForTransfer(fdc);
    }
    switch (offset) {
        case PORT_DOR:
            WriteDOR(fdc, value);
            break;
        case PORT_MSR_DSR:
            // The reset bit clears itself: a write of 0x82 stores 0x02 and then resets. The rate
            // is kept, as Reset leaves this register alone.
            regs.dsr = value & ~DSR_RESET;
            regs.dsrValid = true;
            if (resets) {
                Reset(fdc);
            }
            break;
        case PORT_FIFO:
            AccessFIFO(fdc, value);
            break;
        default:
            // The other port to the same register reaches only the two rate bits.
            regs.dsr = (regs.dsr & ~DSR_RATE) | (value & DSR_RATE);
            regs.dsrValid = true;
    }
}

uint32_t Access(void* data, uint16_t port, uint32_t, uint32_t size, uint32_t direction,
                void* buffer) {
    auto* const fdc = static_cast<FloppyController*>(data);
    // The base is set for as long as the ports are registered, so it can be read here without a
    // test.
    const int offset = port - *fdc->base;
    fdc->touched = true;
    if (direction == IOSPACE_OUT) {
        WriteRegister(fdc, offset, *static_cast<const uint8_t*>(buffer));
    } else {
        const uint32_t value = ReadRegister(fdc, offset);
        memcpy(buffer, &value, size);
    }
    return 1;
}

}  // namespace

// The result phase starts from nextByte 0, because the same counter has just been used for the
// parameters. AccessFIFO then counts it up to resultCount.
void Floppy_EndCommand(FloppyController* fdc) {
    if (fdc->regs.resultCount == 0) {
        BecomeIdle(&fdc->regs);
    } else {
        fdc->regs.nextByte = 0;
        fdc->regs.msr = MSR_RQM | MSR_DIO | MSR_BUSY;
    }
}

void Floppy_EndCommandAfter(FloppyController* fdc, FloppyEnding ending, int64_t delayUs) {
    fdc->ending = ending;
    fdc->endingDelayUs = delayUs;
    // Callers pass a minimum time less the time already spent, so this can be negative; the
    // command is then overdue and ends within the call.
    if (delayUs <= 0) {
        RunEnding(fdc);
    } else {
        Floppy_StartTimer(fdc);
    }
}

void Floppy_CancelEnding(FloppyController* fdc) {
    // The timer goes before the ending is cleared, because Floppy_StopTimer does nothing once
    // there is no ending.
    Floppy_StopTimer(fdc);
    if (std::exchange(fdc->ending, FloppyEnding::None) == FloppyEnding::None) {
        return;
    }
    // The guest may have selected another drive since the command began, so the LEDs of all
    // present drives go off.
    for (const FloppyDrive& drive : fdc->drives) {
        if (drive.present) {
            LED_SetActive(drive.led, false);
        }
    }
}

// Starts the full stored delay and leaves the ending alone, so a stop and a start can be paired
// around a pause. With nothing pending both do nothing.
void Floppy_StartTimer(FloppyController* fdc) {
    if (fdc->ending != FloppyEnding::None) {
        VERIFY(PollQEV_AddVTimeTimer(RunEnding, fdc, fdc->endingDelayUs, fdc->lock) == PollSuccess);
    }
}

void Floppy_StopTimer(FloppyController* fdc) {
    if (fdc->ending != FloppyEnding::None) {
        PollQEV_RemoveVTimeTimer(RunEnding, fdc);
    }
}

void Floppy_RegisterPorts(FloppyController* fdc, uint16_t base, uint32_t irq, uint32_t dmaChannel) {
    // Gives back the old ports first. It also marks the IRQ and the DMA channel as unassigned, so
    // the new values can only be set afterwards.
    Floppy_UnregisterPorts(fdc);
    fdc->base = base;
    fdc->irq = irq;
    fdc->dmaChannel = dmaChannel;
    for (const auto& [offset, name] : kPorts) {
        IOSpace_RegisterPort({.port = static_cast<uint16_t>(base + offset),
                              .name = name,
                              .owner = fdc->portOwner,
                              .flags = IOSPACE_VM_LOCK,
                              .lock = fdc->lock},
                             Access, fdc);
    }
}

void Floppy_UnregisterPorts(FloppyController* fdc) {
    // Emptying the base makes a second call harmless. Without a channel, commands that need DMA
    // stall, and without an IRQ edges are dropped.
    if (const auto base = std::exchange(fdc->base, std::nullopt)) {
        for (const auto& port : kPorts) {
            IOSpace_UnregisterPorts(static_cast<uint16_t>(*base + port.first), 1, fdc->portOwner);
        }
    }
    fdc->irq = fdc->dmaChannel = kFloppyUnassigned;
}
