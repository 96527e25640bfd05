/*
 * Serves the named operations of management modules and publishes their fields to the tree
 * database and to clients of the socket. A request enters through the dispatcher of its side, is
 * looked up in the module's operations, and goes to Schedule, which runs it at once, queues it,
 * refuses it or leaves it open. VmdbWork and TransportWork read the arguments in their own format
 * and meet again in Call, which runs the handler under the device's lock. Queries fill the
 * module's record of fields, use it and clear it within one hold of that lock. ZoradStub_Attach
 * creates the record, and publishing without one does nothing.
 */
#include "qev/zorad/zoradStub.h"

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradMessage.h"
#include "qev/zorad/zoradValues.h"
#include "zorad/modules/PowerState.h"

namespace {

// The cast isn't checked: the device's class must be a ZoradStub, such as ZoradStub_Make builds.
const ZoradStub& StubOf(const Device* device) {
    return static_cast<const ZoradStub&>(*device->zoradClass);
}

// A context at the module's fields.
VmdbError OpenFields(const ZoradModule& module, std::unique_ptr<VmdbCtx>* context) {
    *context = QEVVmdb_AllocCtx();
    // When the path can't be set, the caller still gets the allocated context, so it has to go by
    // the returned error and not by the pointer.
    return *context == nullptr
               ? VMDB_ERROR
               : Vmdb_SetCurrentPath(context->get(),
                                     std::string("qev/zorad/fields/") + module.name);
}

// Names are compared without the module's prefix. The result points at the module's own entry,
// because Schedule hands it to work that runs after the dispatcher has returned.
const ZoradOperation* FindOperation(const ZoradStub& stub, std::string_view name) {
    for (const ZoradOperation& operation : stub.module->operations) {
        if (operation.name == name) {
            return &operation;
        }
    }
    return nullptr;
}

// Without a machine, only operations marked withoutVM run, and those until the program exits. With
// one, the marked operations are refused once the power cycle has stopped, while the others need a
// machine that starts or runs.
bool MayRun(const ZoradOperation& operation) {
    if (theCurrentVM == nullptr) {
        return operation.withoutVM && !qevState.exiting;
    }
    return operation.withoutVM ? !PowerCycle_HasStopped()
                               : PowerCycle_IsStarting() || PowerCycle_IsRunning();
}

// The machine is about to go, and its successor finds the request among the open ones.
bool AwaitsRestart(const ZoradOperation& operation) {
    // An operation that can do without a machine has no reason to wait for the next one.
    return PowerCycle_IsAboutToRestart() && !operation.withoutVM;
}

// The path is relative to the request's context: operation "Take" of module "Snapshot" reads below
// "Snapshot_Take/in/". The request must have come from the tree, since others have no such
// context.
VmdbError GetVmdbArguments(const ZoradRequest& request, const ZoradOperation& operation,
                           std::vector<ZoradArgument>* arguments) {
    const char* const module = StubOf(ZoradRequest_GetDevice(request)).module->name;
    return Zorad_VmdbGetArguments(ZoradRequest_GetVmdbCtx(request),
                                  std::string(module) + "_" + operation.name + "/in/",
                                  operation.arguments, arguments);
}

// Reads the arguments ahead of the handler, because questions must be held off before the work is
// queued. Errors are dropped here: the work function reads the arguments again and reports them
// then.
void MakeWayForPowerOff(const ZoradRequest& request, const ZoradOperation& operation) {
    // These are positions in the operation's argument list, so they must follow a change of its
    // order.
    constexpr size_t kType = 0, kSnapshotUid = 2;  // its arguments
    std::vector<ZoradArgument> arguments;
    if (ZoradRequest_GetVmdbCtx(request) != nullptr) {
        (void)GetVmdbArguments(request, operation, &arguments);
    } else {
        MsgList messages;
        arguments =
            ZoradMessage_UnpackArguments(operation, ZoradRequest_GetPayload(request), &messages)
                .value_or(arguments);
    }
    // Fewer than three arguments, as after a payload that can't be parsed, count as unknown. Then
    // questions are held off for a power-off and isDoneAtEnd becomes false.
    const bool isKnown = arguments.size() > kSnapshotUid;
    // Where only the guest itself may power off, and can't, it goes on.
    const bool isLeftToGuest =
        isKnown && arguments[kType].number == PowerStateFields::POWER_STATE_OPERATION_REQUIRE_SOFT;
    ZoradRequest_HoldOffQuestions(request, isLeftToGuest ? VUIEnd::Suspend : VUIEnd::PowerOff);
    // With a type other than REQUIRE_SOFT, a snapshot uid of -1 sets the mark and a uid of 5
    // doesn't.
    request.state->isDoneAtEnd = isKnown && !isLeftToGuest && arguments[kSnapshotUid].number == -1;
}

// The poll loop, which carries operations out, waits while the machine asks its user something, or
// is stunned. The power-off of a machine that runs doesn't.
ZoradWorkTime MakeWayFor(const ZoradRequest& request, const ZoradOperation& operation) {
    // The match is on the operation's name alone, whatever its module.
    const std::string_view name = operation.name;
    const bool runs = PowerCycle_IsRunning();
    if (name == "InitiatePowerOff") {
        MakeWayForPowerOff(request, operation);
        return runs ? ZoradWorkTime::Always : ZoradWorkTime::MachineRuns;
    }
    // A suspend holds questions off in whichever state it was let in, a reset only while the
    // machine runs.
    if (name == "InitiateSuspend" || (name == "InitiateReset" && runs)) {
        ZoradRequest_HoldOffQuestions(request, VUIEnd::Suspend);
    }
    return ZoradWorkTime::MachineRuns;
}

// Carries the operation out from the poll loop, where handlers may pump it themselves.
void Schedule(const ZoradRequest& request, const ZoradOperation& operation, ZoradWorkFn work) {
    // Operations marked atOnce come first, so they run in the caller's context and whatever the
    // state of the machine.
    if (operation.atOnce) {
        work(request, &operation);
    } else if (MayRun(operation)) {
        // MakeWayFor is evaluated before the work is queued, so questions are already held off
        // when the request starts to wait.
        ZoradRequest_QueueWork(request, work, &operation, nullptr, MakeWayFor(request, operation));
    } else if (!AwaitsRestart(operation)) {
        // A request that awaits the restart gets no answer here and stays open.
        Zorad_ReplyPoweringOff(request);
    }
}

// The handler picks its arguments by position without a check of their number, so the span must
// hold one for each of its parameters. The lock is released before the answer goes out.
void Call(const ZoradRequest& request, const ZoradOperation& operation,
          std::span<const ZoradArgument> arguments) {
    Device* const device = ZoradRequest_GetDevice(request);
    // Its callback tells whether the request still has a client. The object lasts until the end of
    // the function and so covers the handler.
    const VUIClientRequest asker([&] { return ZoradRequest_HasClient(request); });
    Zorad_LockDevice(device);
    const ZoradOutcome outcome = operation.call(StubOf(device).table, device, request, arguments);
    Zorad_UnlockDevice(device);
    // A pending outcome matches neither branch: an asynchronous handler got the request and
    // answers it itself.
    if (outcome == ZoradOutcome::Done) {
        Zorad_ReplyDone(request);
    } else if (outcome == ZoradOutcome::Failed) {
        Zorad_ReplyError(request);
    }
}

// True when a handler can be called; answers the request otherwise.
bool CheckImplemented(const ZoradRequest& request, const ZoradOperation& operation) {
    // An operation that the module declares but has no handler for is answered like an unknown
    // name. After false the caller must not answer again.
    const Device* const device = ZoradRequest_GetDevice(request);
    const bool implemented = operation.implemented(StubOf(device).table);
    if (!implemented) {
        Zorad_ReplyUnrecognized(request, device->name, operation.name);
    }
    return implemented;
}

// ---- Modules that fill their fields for a query ----------------------------------------------

// Calls `use` with the filled fields, and empties them again. Answers the request when they can't
// be filled.
template <typename Use>
bool WithQuery(const ZoradRequest& request, Use use) {
    Device* const device = ZoradRequest_GetDevice(request);
    const ZoradStub& stub = StubOf(device);
    void* const fields = Zorad_GetFields(device);
    MsgList messages;
    // One hold of the lock spans the filling, the use and the clearing, so others who take it
    // don't meet the borrowed content.
    Zorad_LockDevice(device);
    const bool ok = stub.query(stub.table, device, fields, &messages);
    if (ok) {
        use(device, fields);
    }
    // Clearing is needed after a failure too, since one query may have filled its part before the
    // next one failed.
    stub.clearFields(fields);
    Zorad_UnlockDevice(device);
    if (!ok) {
        Zorad_ReplyError(request, messages);
    }
    return ok;
}

// The fields are published while they are still filled. Afterwards the tree keeps the result,
// though the record is empty again.
void RunQuery(const ZoradRequest& request) {
    if (WithQuery(request, [](Device* device, const void*) { ZoradStub_Put(device); })) {
        Zorad_ReplyDone(request);
    }
}

// ---- Commands of the tree database -----------------------------------------------------------

void VmdbWork(const ZoradRequest& request, const void* argument) {
    const auto& operation = *static_cast<const ZoradOperation*>(argument);
    // Checked again, because the restart may have come up while the request was queued.
    if (AwaitsRestart(operation)) {
        return ZoradRequest_BeginAfterRestart(request);
    }
    // Queries run through the class's query function and have no slot to check, so they branch off
    // before CheckImplemented.
    if (operation.query) {
        return RunQuery(request);
    }
    if (!CheckImplemented(request, operation)) {
        return;
    }
    std::vector<ZoradArgument> arguments;
    if (const VmdbError error = GetVmdbArguments(request, operation, &arguments); error < 0) {
        Log("VMDB callback %s%sVMDBWork failed: %s\n",
            StubOf(ZoradRequest_GetDevice(request)).module->name, operation.name,
            Vmdb_GetErrorText(error));
        return Zorad_ReplyError(request);
    }
    Call(request, operation, arguments);
}

// ---- Commands of the socket ------------------------------------------------------------------

void TransportWork(const ZoradRequest& request, const void* argument) {
    const auto& operation = *static_cast<const ZoradOperation*>(argument);
    if (AwaitsRestart(operation)) {
        return ZoradRequest_BeginAfterRestart(request);
    }
    if (!CheckImplemented(request, operation)) {
        return;
    }
    MsgList messages;
    const auto arguments =
        ZoradMessage_UnpackArguments(operation, ZoradRequest_GetPayload(request), &messages);
    // No value means that the payload couldn't be parsed, which gives a general error. A value
    // along with messages means that it was parsed but an argument was refused, and the client
    // gets those messages.
    if (!arguments) {
        Warning("VT Callback %s%sVTProcess failed: Could not parse protobuf args.\n",
                StubOf(ZoradRequest_GetDevice(request)).module->name, operation.name);
        Zorad_ReplyError(request);
    } else if (MsgList_HasMsg(messages)) {
        Zorad_ReplyError(request, messages);
    } else {
        Call(request, operation, *arguments);
    }
}

// The device's lock is held.
void SendFields(const ZoradRequest& request, const void*) {
    Device* const device = ZoradRequest_GetDevice(request);
    const ZoradStub& stub = StubOf(device);
    const auto send = [&](const Device*, const void* fields) {
        Zorad_SendFields(request, ZoradMessage_PackFields(*stub.module, fields));
    };
    // WithQuery takes the device's lock a second time, which a recursive lock allows. It also
    // answers a failed query, so nothing is left to do here.
    if (stub.query != nullptr) {
        WithQuery(request, send);
    } else {
        void* const fields = Zorad_GetFields(device);
        // Modules with this mark are read afresh for the request; the others send what their
        // record holds.
        if (stub.module->readWhenAsked) {
            stub.getFields(stub.table, device, fields);
        }
        send(device, fields);
    }
}

// At once when the device's lock is free: nobody waits for it here.
void QueryFields(const ZoradRequest& request) {
    Device* const device = ZoradRequest_GetDevice(request);
    // A busy lock is handed to the queue with the work instead of blocking the caller. This path
    // doesn't pass through Schedule, so fields can be read in states where operations are refused.
    if (device->lock != nullptr && !MXUser_TryAcquireRecLock(device->lock)) {
        return ZoradRequest_QueueWork(request, SendFields, nullptr, device->lock);
    }
    SendFields(request, nullptr);
    Device_Unlock(device);
}

}  // namespace

void ZoradStub_Attach(Device* device) {
    const ZoradStub& stub = StubOf(device);
    // The record comes first: when the tree can't be written, that is only logged and the module
    // still has its fields.
    Zorad_FieldsAttach(device, stub.createFields());
    std::unique_ptr<VmdbCtx> context;
    VmdbError error = OpenFields(*stub.module, &context);
    if (error >= 0) {
        error = Vmdb_SetBool(context.get(), "_attached", true);
    }
    if (error < 0) {
        Log("%sAttach failed: %d\n", stub.module->name, error);
    }
}

// The pointer is fetched before the detaching and the record destroyed after it.
void ZoradStub_Detach(Device* device) {
    void* const fields = Zorad_GetFields(device);
    Zorad_FieldsDetach(device);
    StubOf(device).destroyFields(fields);
}

void ZoradStub_VmdbDispatch(std::string_view name, const ZoradRequest& request) {
    const Device* const device = ZoradRequest_GetDevice(request);
    if (const ZoradOperation* const operation = FindOperation(StubOf(device), name)) {
        Schedule(request, *operation, VmdbWork);
    } else {
        Zorad_ReplyUnrecognized(request, device->name, name);
    }
}

void ZoradStub_TransportDispatch(std::string_view name, const ZoradRequest& request) {
    const Device* const device = ZoradRequest_GetDevice(request);
    const ZoradOperation* const operation = FindOperation(StubOf(device), name);
    // Queries aren't offered by name on the socket; its clients send "queryFields" instead. A
    // module's own operation of that name would take precedence.
    if (operation != nullptr && !operation->query) {
        Schedule(request, *operation, TransportWork);
    } else if (name == "queryFields") {
        QueryFields(request);
    } else {
        Zorad_ReplyUnrecognized(request, device->name, name);
    }
}

void ZoradStub_Refresh(Device* device) {
    const ZoradStub& stub = StubOf(device);
    Device_Lock(device);
    void* const fields = Zorad_GetFields(device);
    // The record is null without an attached module, and getFields returns false when the module's
    // table has no function to ask. Nothing is published in either case.
    if (fields != nullptr && stub.getFields(stub.table, device, fields)) {
        ZoradStub_Put(device);
    }
    Device_Unlock(device);
}

void ZoradStub_PublishModule(const char* name) {
    if (Device* const device = Zorad_LookupDevice(name)) {
        ZoradStub_Refresh(device);
    }
}

// The notification doesn't depend on the result: the record may have changed even where the tree
// didn't take it. A null device or record gives true and tells nobody.
bool ZoradStub_Put(Device* device) {
    const bool ok = ZoradStub_PutQuietly(device);
    if (device != nullptr && Zorad_GetFields(device) != nullptr) {
        Zorad_NotifyChange(device);
    }
    return ok;
}

// Having nothing to publish counts as success, be it for lack of a device, a record, fields or a
// tree to publish to.
bool ZoradStub_PutQuietly(Device* device) {
    const void* const fields = device != nullptr ? Zorad_GetFields(device) : nullptr;
    if (fields == nullptr) {
        return true;
    }
    const ZoradModule& module = *StubOf(device).module;
    VmdbError error = VMDB_SUCCESS;
    if (!module.fields.empty() && Zorad_PublishesToVmdb()) {
        std::unique_ptr<VmdbCtx> context;
        error = OpenFields(module, &context);
        // Each step runs only after the one before it succeeded, so a commit follows a complete
        // set of fields.
        if (error >= 0) {
            error = Vmdb_BeginTransaction(context.get());
        }
        if (error >= 0) {
            error = Zorad_VmdbSetFields(context.get(), module.fields, fields);
        }
        if (error >= 0) {
            error = Vmdb_EndTransaction(context.get(), VmdbEnd::Commit);
        }
        if (error < 0) {
            Log("VMDB update %s_Put failed\n", module.name);
        }
    }
    return error >= 0;
}
