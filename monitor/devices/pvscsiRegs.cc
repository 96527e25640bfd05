// The registers of a PVSCSI adapter (devices/pvscsi/pvscsiShared.h).
#include <cstring>
#include <utility>

#include "devices/pvscsi/pvscsiShared.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/log/guestLog.h"
#include "monitor/devices/dwords.h"
#include "monitor/devices/halves.h"
#include "vmcore/monitorActionShared.h"

namespace {

// One adapter, locked, on one virtual CPU.
class Adapter {
  public:
    Adapter(MonitorVCPU* vcpu, PVSCSIShared* shared)
        : vcpu_(vcpu), shared_(shared), scope_(&shared->lock) {}

    void Access(uint32_t offset, uint32_t size, bool isWrite, uint64_t* value);
    void ReportTarget(const HBAHotPlugMessage& event);

  private:
    PVSCSIRequest* NewRequest(PVSCSIAction action);
    void Ask(PVSCSIAction action);

    uint32_t Read(uint32_t offset) const;
    // `mask` has the bits of the bytes that the guest writes.
    void Write(uint32_t offset, uint32_t value, uint32_t mask);
    void BeginCommand(uint32_t command);
    void TakeArgument(uint32_t value);
    void RunCommand();

    MonitorVCPU* const vcpu_;
    PVSCSIShared* const shared_;
    const MXRecLockScope scope_;
};

PVSCSIRequest* Adapter::NewRequest(PVSCSIAction action) {
    auto* const request = Monitor_NewArguments<PVSCSIRequest>(vcpu_);
    request->adapter = shared_->number;
    request->action = action;
    return request;
}

void Adapter::Ask(PVSCSIAction action) {
    NewRequest(action);
    Monitor_Call(vcpu_, USERCALL_PVSCSI);
}

// ---- Commands ----------------------------------------------------------------------------------

void Adapter::BeginCommand(uint32_t command) {
    const uint32_t numArguments = PVSCSICountArguments(command);
    shared_->numArguments = 0;
    if (numArguments == kPVSCSINoCommand) {
        GUEST_LOG("PVSCSI-VMM: scsi%u: Ignoring unknown command %#x.\n", shared_->number, command);
        shared_->command = kPVSCSINoCommand;
        shared_->commandStatus = kPVSCSIFailed;
        return;
    }
    shared_->command = command;
    shared_->commandStatus = 0;
    if (numArguments == 0) {
        RunCommand();
    }
}

void Adapter::TakeArgument(uint32_t value) {
    if (shared_->command == kPVSCSINoCommand) {
        return;
    }
    shared_->arguments[shared_->numArguments++] = value;
    if (shared_->numArguments == PVSCSICountArguments(shared_->command)) {
        RunCommand();
    }
}

// Another virtual CPU may begin the next command while the process has given the lock up.
void Adapter::RunCommand() {
    Ask(static_cast<PVSCSIAction>(std::exchange(shared_->command, kPVSCSINoCommand)));
}

// ---- Registers ---------------------------------------------------------------------------------

uint32_t Adapter::Read(uint32_t offset) const {
    switch (offset) {
        case PVSCSI_REG_COMMAND:
            return shared_->command;
        case PVSCSI_REG_COMMAND_STATUS:
            return shared_->commandStatus;
        case PVSCSI_REG_INTERRUPT_STATUS:
            return shared_->interruptStatus;
        case PVSCSI_REG_INTERRUPT_MASK:
            return shared_->interruptMask;
        default:
            return offset >= PVSCSI_REG_SCRATCH && offset < PVSCSI_REG_SCRATCH_END
                       ? shared_->scratch[(offset - PVSCSI_REG_SCRATCH) / 4]
                       : 0;
    }
}

void Adapter::Write(uint32_t offset, uint32_t value, uint32_t mask) {
    const uint32_t merged = (Read(offset) & ~mask) | value;
    if (offset >= PVSCSI_REG_KICK) {
        return Ask(PVSCSI_KICK);
    }
    switch (offset) {
        case PVSCSI_REG_COMMAND:
            return BeginCommand(value);
        case PVSCSI_REG_COMMAND_DATA:
            return TakeArgument(value);
        case PVSCSI_REG_INTERRUPT_STATUS:
            shared_->interruptStatus &= ~value;
            return shared_->UpdateInterrupt();
        case PVSCSI_REG_INTERRUPT_MASK:
            shared_->interruptMask = merged;
            return shared_->UpdateInterrupt();
        default:
            if (offset >= PVSCSI_REG_SCRATCH && offset < PVSCSI_REG_SCRATCH_END) {
                shared_->scratch[(offset - PVSCSI_REG_SCRATCH) / 4] = merged;
            }
    }
}

void Adapter::Access(uint32_t offset, uint32_t size, bool isWrite, uint64_t* value) {
    if (offset < PVSCSI_REG_MSIX_TABLE) {
        MonitorHalves_AccessDwords(
            offset, size, isWrite, value, [&](uint32_t dword) { return Read(dword); },
            [&](uint32_t dword, uint32_t data, uint32_t mask) { Write(dword, data, mask); });
        return;
    }
    auto& access = NewRequest(PVSCSI_ACCESS_MSIX)->msix;
    access = {offset, static_cast<uint16_t>(size), isWrite};
    memcpy(access.data, value, size);
    Monitor_Call(vcpu_, USERCALL_PVSCSI);
    memcpy(value, access.data, size);
}

void Adapter::ReportTarget(const HBAHotPlugMessage& event) {
    NewRequest(PVSCSI_TARGET_CHANGE)->change = {event.target, event.kind};
    Monitor_Call(vcpu_, USERCALL_PVSCSI);
}

// ---- The monitor's entries ---------------------------------------------------------------------

void AccessMemory(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    Adapter(vcpu, SharedArea_FromRef<PVSCSIShared>(access->regionValue))
        .Access(static_cast<uint32_t>(access->offset), access->size, access->isWrite,
                &access->value);
}

void AccessPort(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    auto* const shared = static_cast<PVSCSIShared*>(access->data);
    MonitorHalves_AccessThroughPorts(
        access, &shared->ioRegister, PVSCSI_REG_END,
        [=](uint32_t offset, uint32_t size, bool isWrite, uint64_t* value) {
            Adapter(vcpu, shared).Access(offset, size, isWrite, value);
        });
}

void ReceiveMessage(MonitorVCPU* vcpu, std::string_view, const ChannelMsg& msg) {
    for (PVSCSIShared& shared : PVSCSIGetSharedRecords()) {
        if (shared.channel == msg.channel && shared.ready != 0 &&
            msg.argument == kHBAHotPlugMessage) {
            HBAHotPlugMessage event;
            memcpy(&event, msg.payload, sizeof event);
            Adapter(vcpu, &shared).ReportTarget(event);
        }
    }
}

}  // namespace

MONITOR_MMIO_HANDLER("PVSCSIMemSpaceHandler", AccessMemory);
MONITOR_PORT_HANDLER("PVSCSIIoSpaceHandler", AccessPort);
MONITOR_CHANNEL_HANDLER("pvscsi", ReceiveMessage);
