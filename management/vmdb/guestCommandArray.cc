#include "management/vmdb/guestCommandArray.h"

#include <memory>

#include "lib/log/guestLog.h"
#include "lib/unicode/unicode.h"
#include "qev/calls/guestRpc.h"

namespace {

struct Pending {
    QEVVmdbCommand command;
    QEVVmdbResultFn result;
};

VmdbError TakeResult(VmdbCtx* context, const Pending& pending, const std::string& answer) {
    if (pending.result == nullptr) {
        return VMDB_SUCCESS;
    }
    VmdbError error = Vmdb_BeginTransaction(context);
    if (error < 0) {
        return error;
    }
    error = pending.result(context, pending.command.op + pending.command.name + "/out/", answer);
    const VmdbError end =
        Vmdb_EndTransaction(context, error < 0 ? VmdbEnd::Abort : VmdbEnd::Commit);
    return error < 0 ? error : end;
}

void OnAnswer(void* data, const GuestRpcAnswer& answer) {
    const std::unique_ptr<Pending> pending(static_cast<Pending*>(data));
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr || Vmdb_SetCurrentPath(context.get(), pending->command.Element()) < 0) {
        return;
    }
    if (!answer.Succeeded()) {
        QEVVmdbCmdSetStatus(
            context.get(),
            {.result = VMDB_ERROR,
             .error = Unicode_IsValidUTF8String(answer.text) ? answer.text : std::string()});
        return;
    }
    const VmdbError error = TakeResult(context.get(), *pending, answer.text);
    QEVVmdbCmdSetStatus(context.get(), {.result = error < 0 ? error : VMDB_SUCCESS,
                                        .error = error < 0 ? Vmdb_GetErrorText(error) : ""});
}

}  // namespace

int32_t QEVVmdbArguments::Int(const char* name) {
    int32_t value = 0;
    Note(error < 0 ? error : Vmdb_GetInt(context_, path_ + name, &value));
    return value;
}

bool QEVVmdbArguments::Bool(const char* name) {
    bool value = false;
    Note(error < 0 ? error : Vmdb_GetBool(context_, path_ + name, &value));
    return value;
}

std::string QEVVmdbArguments::Text(const char* name) {
    std::string value;
    Note(error < 0 ? error : Vmdb_Get(context_, path_ + name, &value));
    return value;
}

std::string QEVVmdbArguments::NeedText(const char* name) {
    std::string value = Text(name);
    Need(!value.empty());
    return value;
}

std::vector<QEVVmdbArguments> QEVVmdbArguments::Elements(const std::string& array) {
    std::vector<QEVVmdbArguments> elements;
    std::string next = path_ + array;
    while (Vmdb_GetNextSibling(context_, next, &next) == VMDB_SUCCESS) {
        elements.emplace_back(context_, next.ends_with('/') ? next : next + '/');
    }
    return elements;
}

void QEVVmdbArguments::Join(const std::vector<QEVVmdbArguments>& elements) {
    for (const QEVVmdbArguments& element : elements) {
        Note(element.error);
    }
}

VmdbError QEVVmdb_SendGuestCommand(const QEVVmdbCommand& command, const std::string& application,
                                   std::string_view message, QEVVmdbResultFn result) {
    constexpr uint64_t kTimeoutUs = 60'000'000;
    auto pending = std::make_unique<Pending>(Pending{command, result});
    if (GuestRpc_SendTCLOMsg(application, message, kTimeoutUs, OnAnswer, pending.get()) == 0) {
        return VMDB_ERROR;
    }
    static_cast<void>(pending.release());
    return VMDB_SUCCESS;
}

VmdbError QEVVmdbCbSetUtf8(VmdbCtx* context, const std::string& path, std::string_view text) {
    if (Unicode_IsValidUTF8String(text)) {
        return Vmdb_Set(context, path, text);
    }
    GUEST_LOG("Invalid UTF-8 string in VMDB at: %s\n", path.c_str());
    return VMDB_ERROR;
}

VmdbError QEVVmdb_NewElement(VmdbCtx* context, const std::string& array, std::string* element) {
    const VmdbError error = Vmdb_NewArrayIndex(context, array + "/#", element);
    *element += element->ends_with('/') ? "" : "/";
    return error;
}
