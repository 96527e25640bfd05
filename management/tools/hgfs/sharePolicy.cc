/*
 * Holds the list of enabled shared folders that the file server looks names up in. The list is
 * read from the configuration database on creation and again, as a whole, after a change below the
 * folders' path; then the callback given at creation is told. A new list is built aside and put in
 * place under the lock, and isn't altered afterwards, so other threads can ask while the main
 * thread reloads. Create must succeed before there is a list to ask, and Close empties it for
 * good.
 */
#include "management/tools/hgfs/sharePolicy.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/vmdb/vmdbUtil.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/guestOSSettings.h"

namespace {

constexpr char kFolders[] = "qev/cfgState/val/sharedFolder";

// Not an owner. Set when Create succeeds and cleared by Close, for callers that have no policy at
// hand.
HgfsSharePolicy* current = nullptr;  // main thread

bool EqualsNoCase(const std::string& a, std::string_view b) {
    return Unicode_CompareRange(a, 0, -1, b, 0, -1, UnicodeCase::Ignore) == 0;
}

VmdbError ReadBool(VmdbCtx* context, const std::string& path, bool* value) {
    std::string text;
    VMDB_TRY(Vmdb_Get(context, path, &text));
    *value = text == "1";
    return VMDB_SUCCESS;
}

}  // namespace

HgfsSharePolicy::HgfsSharePolicy(ChangedFn changed)
    : changed_(changed), lock_(MXUser_CreateExclLock("HgfsSharePolicyLock", 0xf0004000)) {}

std::shared_ptr<HgfsSharePolicy> HgfsSharePolicy::Create(ChangedFn changed) {
    std::shared_ptr<HgfsSharePolicy> policy(new HgfsSharePolicy(changed));
    policy->context_ = QEVVmdb_AllocCtxWithCallbacks();
    VmdbCtx* const context = policy->context_.get();
    if (context == nullptr) {
        return nullptr;
    }
    VmdbCtxParams params = Vmdb_GetCtxParam(context);
    // OnChange gets this plain pointer back as its data. It stays usable because Close gives up
    // the context, and with it the callback, before the owner lets go of the policy.
    params.clientData = policy.get();
    Vmdb_SetCtxParam(context, params);
    // Registered before the first Load, so that no change can slip in between the two.
    if (Vmdb_RegisterCallback(context, kFolders, VMDB_CB_SUBTREE, OnChange) < 0) {
        return nullptr;
    }
    // A failure in here isn't one of Create: the policy then exists with an empty list.
    policy->Load();
    current = policy.get();
    return policy;
}

void HgfsSharePolicy::Close() {
    current = nullptr;
    // The context goes first, so that no callback can fill the list again after it has been
    // emptied.
    context_.reset();
    const ExclLockScope lock(lock_.get());
    folders_ = std::make_shared<Folders>();
}

void HgfsSharePolicy::OnChange(void* data, std::span<const VmdbUpdate> /*updates*/) {
    auto* const policy = static_cast<HgfsSharePolicy*>(data);
    // The list is in place before the callback runs, so whoever is told already finds the new
    // folders.
    policy->Load();
    policy->changed_();
}

// Adds the folder if it is enabled. VMDB_FALSE when it can't be used.
VmdbError HgfsSharePolicy::ReadFolder(VmdbCtx* context, const std::string& element,
                                      Folders* folders) {
    bool enabled = false;
    // Read before the other values, so a folder that is switched off can have a missing name or a
    // bad path without spoiling the list.
    VMDB_TRY(ReadBool(context, element + "enabled", &enabled));
    if (!enabled) {
        return VMDB_SUCCESS;
    }
    Folder folder;
    HgfsShare& share = folder.share;
    bool hostCase = false;
    bool followsLinks = false;
    std::string path;
    VMDB_TRY(Vmdb_Get(context, element + "guestName", &share.name));
    VMDB_TRY(Vmdb_Get(context, element + "hostPath", &path));
    VMDB_TRY(Vmdb_Get(context, element + "shareTags", &folder.tags));
    VMDB_TRY(ReadBool(context, element + "readAccess", &share.mayRead));
    VMDB_TRY(ReadBool(context, element + "writeAccess", &share.mayWrite));
    VMDB_TRY(ReadBool(context, element + "hostDefaultCase", &hostCase));
    VMDB_TRY(ReadBool(context, element + "followSymlinks", &followsLinks));
    const std::optional<std::string> expanded = Util_ExpandString(path);
    // An enabled folder with an empty name, a path that can't be expanded, or text that isn't
    // UTF-8 gives VMDB_FALSE, and Load then drops the folders read before it as well.
    if (share.name.empty() || !expanded || !Unicode_IsValidUTF8String(share.name) ||
        !Unicode_IsValidUTF8String(*expanded)) {
        return VMDB_FALSE;
    }
    // Not looked up here: a file server that hangs would hold up the machine.
    share.path = *expanded;
    share.options = (hostCase ? HGFS_SHARE_HOST_DEFAULT_CASE : 0) |
                    (followsLinks ? HGFS_SHARE_FOLLOW_SYMLINKS : 0);
    folders->push_back(std::move(folder));
    return VMDB_SUCCESS;
}

// Walks the folders from the "#" pattern on. Each step replaces the path by that of the next
// folder, to which ReadFolder appends the key names directly.
VmdbError HgfsSharePolicy::Read(VmdbCtx* context, Folders* folders) {
    std::string element = std::string(kFolders) + "/#";
    while (true) {
        const VmdbError next = Vmdb_GetNextSibling(context, element, &element);
        if (next != VMDB_SUCCESS) {
            // Below zero the database has failed; any other value than success is the end of the
            // list.
            return next < 0 ? next : VMDB_SUCCESS;
        }
        if (const VmdbError error = ReadFolder(context, element, folders); error != VMDB_SUCCESS) {
            return error;
        }
    }
}

void HgfsSharePolicy::Load() {
    auto folders = std::make_shared<Folders>();
    const VmdbError error = context_ == nullptr ? VMDB_ERROR : Read(context_.get(), folders.get());
    if (error != VMDB_SUCCESS) {
        folders->clear();
        Warning(
            "The Host-Guest File System Security Server failed to load the new security policy. "
            "Defaulting to \"deny all access requests\" until the end of the session.\n");
        // A folder that can't be used keeps the context, so a later change can bring the shares
        // back. A database error gives it up, and from then on the list stays empty.
        if (error < 0) {
            context_.reset();
        }
    }
    const ExclLockScope lock(lock_.get());
    folders_ = std::move(folders);
}

// The lock covers just the copying of the pointer, so a search doesn't hold up a reload.
std::shared_ptr<const HgfsSharePolicy::Folders> HgfsSharePolicy::Get() const {
    const ExclLockScope lock(lock_.get());
    return folders_;
}

std::optional<HgfsShare> HgfsSharePolicy::Find(std::string_view name) const {
    const std::shared_ptr<const Folders> folders = Get();
    auto found = std::ranges::find(*folders, name, [](const Folder& f) { return f.share.name; });
    // The exact name is tried first. With folders "Data" and "data", a Windows guest that asks for
    // "data" gets the second, and one that asks for "DATA" gets the first in the list. Text that
    // isn't UTF-8 isn't given to the comparison without case.
    if (found == folders->end() && Unicode_IsValidUTF8String(name) &&
        GuestOS_IsWindows(GuestOS_GetId())) {
        found = std::ranges::find_if(
            *folders, [&](const Folder& f) { return EqualsNoCase(f.share.name, name); });
    }
    return found == folders->end() ? std::nullopt : std::optional(found->share);
}

std::vector<std::string> HgfsSharePolicy::Names() const {
    std::vector<std::string> names;
    for (const Folder& folder : *Get()) {
        names.push_back(folder.share.name);
    }
    return names;
}

std::vector<std::string> HgfsSharePolicy::NamesWithTag(std::string_view tag) const {
    std::vector<std::string> names;
    for (const Folder& folder : *Get()) {
        size_t position = 0;
        while (const auto token = StrUtil_NextToken(&position, folder.tags, ",")) {
            if (*token == tag) {
                names.push_back(folder.share.name);
                // A tag that is listed twice still gives the folder's name once.
                break;
            }
        }
    }
    return names;
}

std::vector<std::string> HgfsSharePolicy_GetSharesWithTag(const std::string& tag) {
    return current == nullptr ? std::vector<std::string>() : current->NamesWithTag(tag);
}
