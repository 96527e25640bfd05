/*
 * Carries out the file copies that commands in the tree database ask for, one at a time. A command
 * is read and checked, Begin fills the single slot copy_, and the copy itself is started by a task
 * on the main thread. Its callbacks hold weak pointers to that slot, so once Finish has emptied
 * it, late ones are turned away. Finish is the common end for completion, a lost client and
 * destruction: it clears the published flag, writes the command's result and stops a question that
 * still waits.
 */
#include "management/tools/dnd/dndFileCopy.h"

#include <algorithm>
#include <utility>

#include "lib/hgfsServer/hgfsPack.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/vmdb/vmdbPath.h"
#include "management/tools/toolsInt.h"
#include "qev/vmdb/qevVmdb.h"

// Lives as long as its command is being served. copy_ is the lasting owner; others hold it weakly
// or only for the length of a call.
struct DnDFileCopy::Copy {
    std::string op;
    std::function<void(HGFileCopyAnswer)> answer;  // of the question that waits
    std::unique_ptr<VmdbCtx> answerContext;        // which hears of it

    // Paths are joined without a separator, so op has to end with a slash.
    std::string Question() const { return op + "getData/overwriteQuestion/"; }
};

namespace {

// The guest's "dnd.is.active" is answered from this node, so a copy that ends has to set it back
// to false.
bool PublishTransferring(bool on) {
    return QEVVmdb_Publish("DnDFileCopy", [=](VmdbCtx* context) {
        return Vmdb_SetBool(context, "qev/dnd/fileTransferring", on);
    });
}

// u32 length and bytes of each.
std::optional<std::vector<std::string>> ParseNames(std::span<const uint8_t> bytes) {
    // A length of 3 and the bytes "abc" give the one name "abc"; empty input gives an empty list.
    // Once the reader isn't Ok, the names already read are dropped too, so a damaged list can't
    // start a partial copy.
    std::vector<std::string> names;
    HgfsReader reader(bytes);
    while (reader.Ok() && reader.Left() != 0) {
        const std::span<const uint8_t> name = reader.Bytes(reader.Take<uint32_t>());
        names.emplace_back(name.begin(), name.end());
    }
    return reader.Ok() ? std::optional(names) : std::nullopt;
}

// Names that end with NUL; the last one needn't.
std::vector<std::string> SplitNames(std::span<const uint8_t> bytes) {
    std::vector<std::string> names;
    while (!bytes.empty()) {
        const auto end = std::ranges::find(bytes, 0);
        names.emplace_back(bytes.begin(), end);
        const auto size = static_cast<size_t>(end - bytes.begin());
        // Skips the NUL as well, but not past the end. With "b" left and no NUL, size is 1 and
        // min(2, 1) leaves an empty span, which ends the loop. Two NULs in a row give an empty
        // name.
        bytes = bytes.subspan(std::min(size + 1, bytes.size()));
    }
    return names;
}

// Text that isn't known stops the copy, as the choice that replaces nothing; only "stop" itself
// does so without a log line.
HGFileCopyAnswer ParseAnswer(const std::string& text) {
    if (text == "overwrite") {
        return HGFileCopyAnswer::Yes;
    }
    if (text == "overwrite-all") {
        return HGFileCopyAnswer::YesToAll;
    }
    if (text == "do-not-overwrite") {
        return HGFileCopyAnswer::No;
    }
    if (text != "stop") {
        Log("%s, invalid answer: %s\n", "DnDVmdbOverwiteAnswerCB", text.c_str());
    }
    return HGFileCopyAnswer::Stop;
}

// True when the user has cancelled. A command that has gone lets the copy go on.
bool ShowProgress(const std::string& op, int percent, const std::string& name) {
    const std::string element(VmdbUtil_ParentPath(op));
    bool isThere = false;
    bool isCancelled = false;
    QEVVmdb_Publish("DnDFileCopyProgressUpdate", [&](VmdbCtx* context) {
        // The command can vanish while its files are still being copied. That counts as success
        // here and leaves isCancelled false, and nothing is written under the missing element.
        isThere = Vmdb_IsSet(context, op) == VMDB_SUCCESS;
        if (!isThere) {
            return VMDB_SUCCESS;
        }
        VMDB_TRY(Vmdb_SetIfModified(context, element + "status", "inProgress", nullptr));
        VMDB_TRY(Vmdb_SetIntIfModified(context, element + "status/inProgress/percentDone", percent,
                                       nullptr));
        // Without a name the last message stays, and only the percentage moves.
        if (!name.empty()) {
            VMDB_TRY(Vmdb_SetIfModified(context, element + "status/inProgress/statusMessage", name,
                                        nullptr));
        }
        return Vmdb_GetBool(context, element + "cancel", &isCancelled);
    });
    if (!isThere) {
        Log("%s: Expected command isn't set\n", "DnDFileCopyProgressUpdate");
    }
    return isCancelled;
}

}  // namespace

DnDFileCopy::~DnDFileCopy() { Finish(false); }

std::shared_ptr<DnDFileCopy::Copy> DnDFileCopy::Begin(VmdbCtx* context, const std::string& op,
                                                      bool showsProgress) {
    // The slot is tested first, so a second command changes nothing in the database while a copy
    // runs. copy_ is filled last, so a failed write leaves the slot free.
    if (copy_ == nullptr && Vmdb_SetBool(context, "allowCancel", showsProgress) >= 0 &&
        PublishTransferring(true)) {
        copy_ = std::make_shared<Copy>();
        copy_->op = op;
        return copy_;
    }
    return nullptr;
}

void DnDFileCopy::Forget(const std::string& client) {
    if (copy_ != nullptr && QEVVmdb_GetClient(copy_->op) == client) {
        Log("QEV-DND: The client that copies files has gone.\n");
        Finish(false);
    }
}

bool DnDFileCopy::Finish(bool success) {
    if (copy_ == nullptr) {
        return false;
    }
    // The slot is emptied before anything is reported. The local pointer still keeps the weak ones
    // valid, so if the answer below leads straight back to completion, that second Finish finds
    // copy_ null and returns false instead of ending the command twice.
    const std::shared_ptr<Copy> copy = std::exchange(copy_, nullptr);
    // The result tells whether the end could be published, not whether the files arrived.
    bool ok = PublishTransferring(false);
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context != nullptr &&
        Vmdb_SetCurrentPath(context.get(), VmdbUtil_ParentPath(copy->op)) >= 0) {
        constexpr int32_t kFailed = 1;
        DnDCP_SetVmdbResultCode(context.get(), success ? DnDCmdStatus::Done : DnDCmdStatus::Error,
                                kFailed, "file transfer error");
    } else {
        ok = false;
    }
    // Set only while a question is open. Without this call the copy would go on waiting for an
    // answer that can't come any more.
    if (copy->answer) {
        copy->answer(HGFileCopyAnswer::Stop);
    }
    return ok;
}

// A copy can outlive its command, and then answers to nobody.
HGFileCopyCaller DnDFileCopy::GetCaller(bool showsProgress) {
    HGFileCopyCaller caller;
    const std::weak_ptr<Copy> weak = copy_;
    caller.transport = ToolsGetFileTransport(Tools_GetHgfsChannel("toolbox-dnd").value_or(""));
    // The weak pointer is tested before Finish touches this object, which may be gone by then: its
    // destructor empties the slot.
    caller.completion = [this, weak](bool success, uint32_t) {
        return !weak.expired() && Finish(success);
    };
    caller.isCancelled = [weak] { return weak.expired(); };
    if (showsProgress) {
        caller.progress = [weak](int percent, const std::string& name) {
            const std::shared_ptr<Copy> copy = weak.lock();
            // True asks the copy to stop, either because its command has ended or because the user
            // has cancelled.
            return copy == nullptr || ShowProgress(copy->op, percent, name);
        };
    }
    return caller;
}

// ---- Questions ---------------------------------------------------------------------------------

void DnDFileCopy::Ask(const std::string& name, std::function<void(HGFileCopyAnswer)> answer) {
    // Needs a running copy; the caller has checked that its own hasn't expired.
    const std::string question = copy_->Question();
    std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtxWithCallbacks();
    const auto write = [&] {
        VMDB_TRY(context == nullptr ? VMDB_ERROR : VMDB_SUCCESS);
        if (Vmdb_IsSet(context.get(), copy_->op) != VMDB_SUCCESS) {
            Log("%s: Expected command isn't set\n", "DnDFileCopyOverwriteQuestion");
            return VMDB_ERROR;
        }
        VMDB_TRY(Vmdb_Set(context.get(), question + "in/fileName", name));
        // Written before the callback is registered. OnAnswer takes "unknown" for no answer yet
        // and goes on waiting.
        VMDB_TRY(Vmdb_Set(context.get(), question + "out/answer", "unknown"));
        VmdbCtxParams params = Vmdb_GetCtxParam(context.get());
        // OnAnswer is static and finds its object through this pointer.
        params.clientData = this;
        Vmdb_SetCtxParam(context.get(), params);
        return Vmdb_RegisterCallback(context.get(), question + "out/answer", 0, OnAnswer);
    };
    // The answer hasn't been moved yet, so it can still be called here. A question that can't be
    // shown stops the copy rather than leaving it waiting.
    if (write() < 0) {
        return answer(HGFileCopyAnswer::Stop);
    }
    copy_->answer = std::move(answer);
    copy_->answerContext = std::move(context);
}

void DnDFileCopy::OnAnswer(void* data, std::span<const VmdbUpdate> /*updates*/) {
    auto* const self = static_cast<DnDFileCopy*>(data);
    // Keeps the Copy alive to the end of this function, even if the answer ends the copy and
    // empties the slot.
    const std::shared_ptr<Copy> copy = self->copy_;
    std::string text;
    if (Vmdb_Get(copy->answerContext.get(), copy->Question() + "out/answer", &text) < 0) {
        text = "stop";
    }
    if (text != "unknown") {
        // Context and answer are both taken out before the call. The answer may bring the next
        // question, whose Ask fills the same two fields, and Finish must not answer this one
        // again.
        copy->answerContext.reset();
        std::exchange(copy->answer, nullptr)(ParseAnswer(text));
    }
}

// ---- Commands ----------------------------------------------------------------------------------

DnDCmdStatus DnDFileCopy::GetData(VmdbCtx* context, const std::string& op) {
    const std::string in = op + "getData/in/";
    std::string directory;
    std::vector<uint8_t> bytes;
    bool showsProgress = false;
    bool asks = false;
    if (Vmdb_Get(context, in + "hostStagingDir", &directory) < 0 ||
        Vmdb_GetBinary(context, in + "remoteFiles", &bytes) < 0 ||
        Vmdb_GetBool(context, in + "useCustomizedProgress", &showsProgress) < 0 ||
        Vmdb_GetBool(context, in + "useCustomizedQuestion", &asks) < 0) {
        return DnDCmdStatus::Error;
    }
    if (directory.empty()) {
        Log("QEV-DND: GetFiles failed to specify a staging directory.\n");
        return DnDCmdStatus::Error;
    }
    if (copy_ != nullptr) {
        return DnDCmdStatus::Busy;
    }
    const std::optional<std::vector<std::string>> names = ParseNames(bytes);
    // Held weakly, so that copy_ stays the owner. Names that can't be parsed and a Begin that
    // fails both show as an expired pointer.
    const std::weak_ptr<Copy> copy = names ? Begin(context, op, showsProgress) : nullptr;
    if (copy.expired()) {
        return DnDCmdStatus::Error;
    }
    HGFileCopyCaller caller = GetCaller(showsProgress);
    if (asks) {
        caller.overwriteQuestion = [this, copy](const std::string& name,
                                                std::function<void(HGFileCopyAnswer)> answer) {
            copy.expired() ? answer(HGFileCopyAnswer::Stop) : Ask(name, std::move(answer));
        };
    }
    constexpr uint32_t kProduct = 64;  // whose users see the files as they come
    const uint32_t flags = ProductState_IsProduct(kProduct)
                               ? HGFILECOPY_DELETE_CURRENT
                               : HGFILECOPY_DELETE_ALL | HGFILECOPY_OVERWRITE;
    // Everything is captured by value, because the task may run after this function has returned.
    // The copy may have ended in the meantime, for instance with its client, and then nothing is
    // started.
    Tools_RunOnMainThread([=, names = *names] {
        if (!copy.expired()) {
            HGFileCopy_GetFiles(directory, names, caller, flags);
        }
    });
    return DnDCmdStatus::InProgress;
}

DnDCmdStatus DnDFileCopy::SendFiles(VmdbCtx* context, const std::string& op) {
    const std::string in = op + "sendFiles/in/";
    std::vector<uint8_t> local;
    std::vector<uint8_t> remote;
    std::vector<uint8_t> root;
    bool showsProgress = false;
    // Refuses a value that is missing, empty or starts with NUL, which would make its first name
    // empty.
    const auto read = [&](const char* name, std::vector<uint8_t>* bytes) {
        return Vmdb_GetBinary(context, in + name, bytes) >= 0 && !bytes->empty() &&
               bytes->front() != 0;
    };
    if (!read("localFiles", &local) || !read("remoteFiles", &remote) ||
        !read("guestFileRoot", &root) ||
        Vmdb_GetBool(context, in + "useCustomizedProgress", &showsProgress) < 0) {
        return DnDCmdStatus::Error;
    }
    if (copy_ != nullptr) {
        return DnDCmdStatus::Busy;
    }
    const std::weak_ptr<Copy> copy = Begin(context, op, showsProgress);
    if (copy.expired()) {
        return DnDCmdStatus::Error;
    }
    // The caller is made now, while copy_ is surely this command's; made inside the task, it could
    // be bound to a later copy.
    Tools_RunOnMainThread([=, caller = GetCaller(showsProgress)] {
        if (!copy.expired()) {
            HGFileCopy_SendFiles(SplitNames(local), SplitNames(remote), {root.begin(), root.end()},
                                 caller, 0);
        }
    });
    return DnDCmdStatus::InProgress;
}
