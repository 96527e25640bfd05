// The registers of an AHCI adapter, and the issuing of its command slots
// (devices/ahci/ahciShared.h).
//
// The process may give the adapter's lock up during any request, so the port's record always says
// what is under way before the request is made.
#include <algorithm>
#include <bit>

#include "devices/ahci/ahciShared.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "lib/log/guestLog.h"
#include "monitor/devices/dwords.h"
#include "monitor/devices/halves.h"
#include "vmcore/monitorActionShared.h"

namespace {

// One adapter, locked, on one virtual CPU.
class Adapter {
  public:
    Adapter(MonitorVCPU* vcpu, AHCIShared* shared)
        : vcpu_(vcpu), shared_(shared), regs_(shared->Regs()), scope_(&shared->lock) {}

    uint32_t Read(uint32_t offset) const;
    // `mask` has the bits of the bytes that the guest writes.
    void Write(uint32_t offset, uint32_t value, uint32_t mask);
    void Receive(const ChannelMsg& msg);

  private:
    AHCIRequest* NewRequest(AHCIRequestType type, const AHCIPort* port = nullptr);
    void Ask(AHCIRequestType type, const AHCIPort* port = nullptr);

    void WritePort(AHCIPort* port, uint32_t offset, uint32_t value, uint32_t mask);
    void WriteCommand(AHCIPort* port, uint32_t value);
    void WriteControl(AHCIPort* port, uint32_t value);
    void ResetDevice(AHCIPort* port);

    void IssueSlots(AHCIPort* port);
    AHCIResult Issue(AHCIPort* port, uint32_t slot);
    AHCIResult ControlDevice(AHCIPort* port, uint8_t control);
    AHCIResult Execute(AHCIPort* port, uint32_t slot, const AHCITransfer& transfer);

    MonitorVCPU* const vcpu_;
    AHCIShared* const shared_;
    AHCIRegs* const regs_;
    const MXRecLockScope scope_;
};

uint32_t Merge(uint32_t old, uint32_t value, uint32_t mask) {
    return (old & ~mask) | (value & mask);
}

AHCIRequest* Adapter::NewRequest(AHCIRequestType type, const AHCIPort* port) {
    auto* const request = Monitor_NewArguments<AHCIRequest>(vcpu_);
    request->adapter = shared_->number;
    request->type = type;
    request->port = port == nullptr ? 0 : port->number;
    return request;
}

void Adapter::Ask(AHCIRequestType type, const AHCIPort* port) {
    NewRequest(type, port);
    Monitor_Call(vcpu_, USERCALL_AHCI);
}

// ---- Issuing -----------------------------------------------------------------------------------

AHCIResult Abort(AHCIPort* port) {
    AHCIPostErrorD2H(port, kATAErrorABRT);
    return AHCI_FAILED;
}

// Queued commands go out at once; any other has the port to itself until it is over.
void Adapter::IssueSlots(AHCIPort* port) {
    AHCIPortRegs* const regs = port->Regs();
    while (port->cmdsToIssue != 0 && (regs->cmd & kAHCICmdCR) != 0 && shared_->busMaster != 0 &&
           (port->state & kAHCIPortCommandActive) == 0) {
        const auto from = static_cast<int>(port->cmdIndex);
        const auto slot =
            static_cast<uint32_t>(from + std::countr_zero(std::rotr(port->cmdsToIssue, from))) %
            kAHCISlots;
        port->cmdIndex = (slot + 1) % kAHCISlots;
        port->cmdsToIssue &= ~(1u << slot);
        regs->cmd = Merge(regs->cmd, slot << kAHCICmdSlotShift, kAHCICmdSlotMask);
        const AHCIResult result = Issue(port, slot);
        if (result == AHCI_SUBMITTED) {
            continue;
        }
        if (result == AHCI_COMPLETED) {
            AHCIReleaseSlot(&regs->ci, slot);
        } else {
            regs->cmd &= ~kAHCICmdCR;
        }
        AHCIUpdateIntr(shared_, 1u << port->number);
    }
}

// Memory that isn't there reads as all ones, which is no FIS.
AHCIResult Adapter::Issue(AHCIPort* port, uint32_t slot) {
    AHCICommandHeader header;
    Hba_PhysMemRead(port->Regs()->CommandList() + slot * sizeof header, &header, sizeof header,
                    shared_->requester);
    AHCIRegisterFis fis;
    Hba_PhysMemRead(header.ctba - header.ctba % kAHCICommandTableAlignment, &fis, sizeof fis,
                    shared_->requester);
    if (port->present == 0 || fis.type != AHCI_FIS_REGISTER_H2D) {
        GUEST_LOG("AHCI: sata%d:%d: Cannot send the FIS of type 0x%x in slot %d.\n",
                  shared_->number, port->number, fis.type, slot);
        return Abort(port);
    }
    if ((fis.flags & kAHCIFisIsCommand) == 0) {
        return ControlDevice(port, fis.control);
    }
    AHCITransfer transfer;
    return AHCISharedDecodeCFis(fis, *port, &transfer) ? Execute(port, slot, transfer)
                                                       : Abort(port);
}

// A software reset is two FISes: the first sets SRST, the second clears it.
AHCIResult Adapter::ControlDevice(AHCIPort* port, uint8_t control) {
    if ((control & kATAControlSRST) != 0) {
        port->state |= kAHCIPortInSoftReset | kAHCIPortCommandActive;
        ResetDevice(port);
        port->state &= ~kAHCIPortCommandActive;
    } else if ((port->state & kAHCIPortInSoftReset) != 0) {
        port->state &= ~kAHCIPortInSoftReset;
        AHCIPostSignature(port);
    }
    return AHCI_COMPLETED;
}

AHCIResult Adapter::Execute(AHCIPort* port, uint32_t slot, const AHCITransfer& transfer) {
    const bool queued = AHCI_IsQueued(transfer.Protocol());
    const uint32_t tag = 1u << slot;
    if (queued) {
        if (port->numOutstandingNcqCmds == kAHCIAwaitsErrorLog || (port->ncqTags & tag) != 0) {
            return Abort(port);
        }
        port->numOutstandingNcqCmds++;
        port->ncqTags |= tag;
        AHCIReleaseSlot(&port->Regs()->ci, slot);  // from now on PxSACT tells
    } else if (port->ncqTags != 0) {
        port->numOutstandingNcqCmds = kAHCIAwaitsErrorLog;
        port->ncqErrorNQbit = 1;
        return Abort(port);
    } else {
        port->state |= kAHCIPortCommandActive;
    }

    AHCIRequest* const request = NewRequest(AHCI_REQUEST_EXECUTE, port);
    request->slot = slot;
    request->transfer = transfer;
    Monitor_Call(vcpu_, USERCALL_AHCI);

    const AHCIResult result = request->result;
    if (result != AHCI_SUBMITTED && queued) {
        port->ncqTags &= ~tag;
        port->numOutstandingNcqCmds = kAHCIAwaitsErrorLog;
        port->ncqErrorNQbit = 0;
        port->erringTag = slot;
    } else if (result != AHCI_SUBMITTED) {
        port->state &= ~kAHCIPortCommandActive;
    }
    return result;
}

// ---- Registers ---------------------------------------------------------------------------------

void Adapter::ResetDevice(AHCIPort* port) {
    Ask(AHCI_REQUEST_FLUSH_PORT, port);
    AHCIClearNcqState(port);
    port->sense = {};
    port->powerMode = ATA_POWER_ACTIVE;
}

void Adapter::WriteCommand(AHCIPort* port, uint32_t value) {
    constexpr uint32_t kStored = kAHCICmdST | kAHCICmdFRE | kAHCICmdATAPI | kAHCICmdDLAE;
    AHCIPortRegs* const regs = port->Regs();
    const uint32_t changed = regs->cmd ^ value;
    regs->cmd = Merge(regs->cmd, value, kStored);
    if ((changed & value & kAHCICmdST) != 0) {
        regs->cmd |= kAHCICmdCR;
        port->cmdIndex = 0;
    } else if ((changed & kAHCICmdST) != 0) {
        // Once CR is clear, the guest may use the commands' buffers for something else.
        port->cmdsToIssue = 0;
        Ask(AHCI_REQUEST_FLUSH_PORT, port);
        regs->ci = 0;
        regs->sact = 0;
        regs->cmd &= ~(kAHCICmdCR | kAHCICmdSlotMask);
    }
    regs->cmd = Merge(regs->cmd, (value & kAHCICmdFRE) != 0 ? kAHCICmdFR : 0, kAHCICmdFR);
    if ((value & kAHCICmdCLO) != 0) {
        regs->tfd &= ~uint32_t{kATAStatusBSY | kATAStatusDRQ};
    }
}

// The link is down while DET isn't 0. The device answers when it is 0 again.
void Adapter::WriteControl(AHCIPort* port, uint32_t value) {
    AHCIPortRegs* const regs = port->Regs();
    const bool wasDown = (regs->sctl & kAHCIDetMask) != 0;
    const bool isDown = (value & kAHCIDetMask) != 0;
    regs->sctl = value & kAHCISctlWritable;
    if (isDown) {
        if (!wasDown) {
            ResetDevice(port);
        }
        port->state &= ~kAHCIPortInSoftReset;
        regs->tfd = kAHCITfdNoDevice;
        AHCIUpdateSStatus(port);
    } else if (wasDown) {
        Ask(AHCI_REQUEST_COMRESET, port);
    }
}

void Adapter::WritePort(AHCIPort* port, uint32_t offset, uint32_t value, uint32_t mask) {
    AHCIPortRegs* const regs = port->Regs();
    const bool started = (regs->cmd & kAHCICmdST) != 0;
    const uint32_t ones = value & mask;
    switch (offset) {
        case offsetof(AHCIPortRegs, clb):
            regs->clb = Merge(regs->clb, value, mask & -kAHCICommandListAlignment);
            break;
        case offsetof(AHCIPortRegs, clbu):
            regs->clbu = Merge(regs->clbu, value, mask);
            break;
        case offsetof(AHCIPortRegs, fb):
            regs->fb = Merge(regs->fb, value, mask & -kAHCIReceivedFisAlignment);
            break;
        case offsetof(AHCIPortRegs, fbu):
            regs->fbu = Merge(regs->fbu, value, mask);
            break;
        case offsetof(AHCIPortRegs, is):
            regs->is &= ~ones;
            break;
        case offsetof(AHCIPortRegs, ie):
            regs->ie = Merge(regs->ie, value, mask & kAHCIIntrAll);
            AHCIUpdateIntr(shared_, 1u << port->number);
            break;
        case offsetof(AHCIPortRegs, cmd):
            WriteCommand(port, Merge(regs->cmd, value, mask));
            break;
        case offsetof(AHCIPortRegs, sctl):
            WriteControl(port, Merge(regs->sctl, value, mask));
            break;
        case offsetof(AHCIPortRegs, serr):
            regs->serr &= ~ones;
            regs->is &= ~(((ones & kAHCIDiagX) != 0 ? kAHCIIntrPCS : 0) |
                          ((ones & kAHCIDiagN) != 0 ? kAHCIIntrPRCS : 0));
            break;
        case offsetof(AHCIPortRegs, sact):
            regs->sact |= started ? ones : 0;
            break;
        case offsetof(AHCIPortRegs, ci):
            if (started) {
                port->cmdsToIssue |= ones & ~regs->ci;
                regs->ci |= ones;
                IssueSlots(port);
            }
            break;
        case offsetof(AHCIPortRegs, sntf):
            regs->sntf &= ~ones;
            break;
    }
}

void Adapter::Write(uint32_t offset, uint32_t value, uint32_t mask) {
    if (offset >= offsetof(AHCIRegs, ports)) {
        const uint32_t inPorts = offset - uint32_t{offsetof(AHCIRegs, ports)};
        const uint32_t number = inPorts / uint32_t{sizeof(AHCIPortRegs)};
        if (number < shared_->numPorts) {
            WritePort(&shared_->ports[number], inPorts % sizeof(AHCIPortRegs), value, mask);
        }
    } else if (offset == offsetof(AHCIRegs, ghc) && (value & mask & kAHCIGhcHR) != 0) {
        Ask(AHCI_REQUEST_HBA_RESET);
    } else if (offset == offsetof(AHCIRegs, ghc)) {
        regs_->ghc = Merge(regs_->ghc, value, mask & kAHCIGhcIE);
        AHCIUpdateIntr(shared_, kAHCIAllPorts);
    } else if (offset == offsetof(AHCIRegs, is)) {
        // In two steps: a cause that has come since the guest looked must send a new message.
        regs_->is &= ~(value & mask);
        AHCIUpdateIntr(shared_, 0);
        AHCIUpdateIntr(shared_, value & mask);
    }
}

uint32_t Adapter::Read(uint32_t offset) const {
    uint32_t value = 0;
    if (offset < sizeof *regs_) {
        memcpy(&value, reinterpret_cast<const uint8_t*>(regs_) + offset, sizeof value);
    }
    return value;
}

// ---- Messages ----------------------------------------------------------------------------------

template <typename Payload>
Payload PayloadOf(const ChannelMsg& msg) {
    Payload payload;
    memcpy(&payload, msg.payload, sizeof payload);
    return payload;
}

void Adapter::Receive(const ChannelMsg& msg) {
    switch (msg.argument) {
        case AHCI_MESSAGE_ISSUE:
            for (uint32_t i = 0; i < shared_->numPorts; i++) {
                IssueSlots(&shared_->ports[i]);
            }
            break;
        case AHCI_MESSAGE_NCQ_ERROR:
            Ask(AHCI_REQUEST_FLUSH_PORT, &shared_->ports[PayloadOf<uint32_t>(msg)]);
            break;
        case AHCI_MESSAGE_POWER_RESET:
            NewRequest(AHCI_REQUEST_POWER_RESET)->configWrite = PayloadOf<AHCIConfigWrite>(msg);
            Monitor_Call(vcpu_, USERCALL_AHCI);
            break;
        case kHBAHotPlugMessage: {
            const auto event = PayloadOf<HBAHotPlugMessage>(msg);
            NewRequest(AHCI_REQUEST_HOT_PLUG, &shared_->ports[event.target])->hotPlugKind =
                event.kind;
            Monitor_Call(vcpu_, USERCALL_AHCI);
            AHCIUpdateIntr(shared_, 1u << event.target);
            break;
        }
    }
}

// ---- The monitor's entries ---------------------------------------------------------------------

void AccessMemory(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    Adapter adapter(vcpu, SharedArea_FromRef<AHCIShared>(access->regionValue));
    MonitorHalves_AccessDwords(
        access->offset, access->size, access->isWrite, &access->value,
        [&](uint32_t offset) { return adapter.Read(offset); },
        [&](uint32_t offset, uint32_t value, uint32_t mask) {
            adapter.Write(offset, value, mask);
        });
}

bool AccessConfig(MonitorVCPU* vcpu, MonitorConfigAccess* access) {
    if (access->offset < kAHCIConfigIndex || access->offset >= kAHCIConfigData + 4) {
        return false;
    }
    constexpr uint32_t kIndexMask = sizeof(AHCIRegs) - 4;
    auto* const shared = static_cast<AHCIShared*>(access->data);
    Adapter adapter(vcpu, shared);
    uint64_t data = access->value;
    MonitorHalves_AccessDwords(
        access->offset, access->size, access->isWrite, &data,
        [&](uint32_t offset) {
            return offset == kAHCIConfigData ? adapter.Read(shared->configIndex & kIndexMask)
                                             : shared->configIndex;
        },
        [&](uint32_t offset, uint32_t value, uint32_t mask) {
            if (offset == kAHCIConfigData) {
                adapter.Write(shared->configIndex & kIndexMask, value, mask);
            } else if (offset == kAHCIConfigIndex) {
                shared->configIndex = Merge(shared->configIndex, value, mask & kIndexMask);
            }
        });
    access->value = static_cast<uint32_t>(data);
    return true;
}

void ReceiveMessage(MonitorVCPU* vcpu, std::string_view, const ChannelMsg& msg) {
    for (AHCIShared& shared : AHCIGetSharedRecords()) {
        // An adapter may have been removed since the message was posted.
        if (shared.channel == msg.channel && shared.numPorts != 0) {
            Adapter(vcpu, &shared).Receive(msg);
        }
    }
}

}  // namespace

MONITOR_MMIO_HANDLER("AHCIMemSpaceHandler", AccessMemory);
MONITOR_CONFIG_HANDLER("AHCIPCIHandler", AccessConfig);
MONITOR_CHANNEL_HANDLER("ahci", ReceiveMessage);
