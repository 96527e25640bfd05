// The machine's disks and their links.
#include <algorithm>
#include <cstdio>

#include "lib/config/cfgView.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/file/file.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/snapshot/snapshotInt.h"
#include "lib/snapshot/vmEncryptor.h"
#include "lib/string/strUtil.h"

namespace {

// Only devices of these kinds are visited by ListDisks. A kind that isn't in the mask gets no
// entry in the disk lists, so the links of its files don't count as used by the configuration
// either.
constexpr uint32_t kHardDisks = FTCONFIG_ALL_ADAPTERS | FTCONFIG_DISK | FTCONFIG_RAW_DISK |
                                FTCONFIG_PLAIN_DISK | FTCONFIG_ATA_DISK | FTCONFIG_SCSI_DISK |
                                FTCONFIG_RDM_PASSTHROUGH | FTCONFIG_RDM;
// The largest number that fits the six digits of "-%06d". A longer one would no longer be
// recognised by EndsInNumber, and the child would pass for a disk of its own.
constexpr int kMaxChildNumber = 999'999;
constexpr size_t kNumberLength = 7;  // "-000001"

// Looks at exactly the last seven characters: "disk-000012" matches, "disk-12" and "disk-0000012"
// don't. The name must be longer than the suffix, so that cutting it off never leaves an empty
// stem.
bool EndsInNumber(std::string_view name) {
    return name.size() > kNumberLength && name[name.size() - kNumberLength] == '-' &&
           std::ranges::all_of(name.substr(name.size() - kNumberLength + 1),
                               [](char c) { return c >= '0' && c <= '9'; });
}

// Sharing can be set for the disk itself or for its whole bus, so for "scsi0:1" both
// "scsi0:1.sharing" and "scsi0.sharedBus" are read. Either is enough; a setting that is absent
// reads as empty and matches nothing.
bool IsShared(CfgView* config, const FTConfigDevice& device) {
    const std::string sharing = config->GetString("", device.name + ".sharing").value_or("");
    const std::string bus =
        config->GetString("", device.prefix + std::to_string(device.bus) + ".sharedBus")
            .value_or("");
    return StrUtil_EqualsNoCase(sharing, "multi-writer") || StrUtil_EqualsNoCase(bus, "virtual") ||
           StrUtil_EqualsNoCase(bus, "physical");
}

// Devices without a file name are left out. Disks in another mode than "persistent" stay in the
// list, only marked, so a caller that must skip independent or shared disks has to test the marks
// itself. A disk without a mode counts as persistent.
std::vector<SnapshotConfiguredDisk> ListDisks(CfgView* config) {
    std::vector<SnapshotConfiguredDisk> disks;
    FTConfig_ForEachDevice(config, kHardDisks, [&](const FTConfigDevice& device) {
        const std::string fileName = config->GetString("", device.name + ".fileName").value_or("");
        const std::string mode =
            config->GetString("persistent", device.name + ".mode").value_or("persistent");
        if (!fileName.empty()) {
            disks.push_back({{device.name, fileName},
                             StrUtil_EqualsNoCase(mode, "persistent"),
                             IsShared(config, device)});
        }
    });
    return disks;
}

// Makes one new file on top of the disk, but leaves the configuration alone: the disk goes on
// using its old file until the caller writes the new name there. The parent stays open and locked
// from before the name is chosen until the child has been made.
SnapshotError CreateChild(SnapshotSession* session, const SnapshotDisk& disk, SnapshotDisk* child) {
    const std::string parentPath = session->FindDisk(disk.fileName);
    DiskLibHandle* handle = nullptr;
    DiskLibInfo info;
    DiskLibError error =
        DiskLib_OpenWithInfo(parentPath, OPEN_LOCK | OPEN_PARENT | OPEN_RDONLY | OPEN_REPAIR,
                             session->DiskKeys(), &handle, &info);
    if (DiskLib_Failed(error)) {
        return Snapshot_ErrFromDiskLib(error);
    }
    const std::unique_ptr<DiskLibHandle> parent(handle);
    const std::string name = SnapshotNextChild(*session, disk);
    if (name.empty()) {
        return {SNAPSHOT_E_EXISTS};
    }
    // The callers have listed it, but for disks in different directories that share a name.
    std::vector<std::string>& leftovers = session->database.leftovers;
    // The name has to be in the saved database before the file exists. Otherwise a process killed
    // in between would leave a file that no list mentions. A name that is already listed saves
    // writing the database again.
    if (std::ranges::find(leftovers, name) == leftovers.end()) {
        leftovers.push_back(name);
        SNAPSHOT_TRY(SnapshotSaveDatabase(session));
    }
    DiskLibCreateParam param;
    error = DiskLib_InitChildCreateParam(parent.get(), session->Resolve(name), &param);
    if (!DiskLib_Failed(error)) {
        // A child of an encrypted parent must be encrypted too, or new guest data would reach the
        // host's disk in the clear. Without a ring the call therefore fails before it creates
        // anything; the name stays among the leftovers.
        if (info.hasDataKeys || info.encryptedDescriptor) {
            if (!session->dataFileRing) {
                return Snapshot_ErrFromDiskLib(DISKLIB_NEEDKEY);
            }
            param.crypto = {.enabled = true, .keyRing = *session->dataFileRing};
        }
        error = DiskLib_CreateChild(parent.get(), param);
    }
    *child = {disk.node, name};
    // The child's name has been filled in even if the creation failed, so it counts only when no
    // error is returned.
    return error == DISKLIB_TOOMANYREDO ? SnapshotError{SNAPSHOT_E_MAXSNAPSHOTS}
                                        : Snapshot_ErrFromDiskLib(error);
}

}  // namespace

// Goes by the name alone and doesn't look at the file, so it also works for files that are gone. A
// disk that a user named "data-000001.vmdk" counts as a child as well.
bool SnapshotIsChildDiskName(const std::string& name) {
    return EndsInNumber(File_DropExtension(name));
}

// The device walk needs a CfgView, so the session's dictionary is copied into a temporary one. The
// list thus shows the configuration as it is in the session now, with changes that haven't been
// written yet.
std::vector<SnapshotConfiguredDisk> SnapshotListDisks(const SnapshotSession& session) {
    const std::unique_ptr<CfgView> view = CfgView_NewDictionary();
    Dictionary_Iterate(
        session.config.get(),
        [&](const std::string& name, const std::string& text, int) {
            view->SetText(text, name);
            return true;
        },
        false);
    return ListDisks(view.get());
}

// False for a machine without disks, as all_of holds for an empty list.
bool Snapshot_HasIndependentDisks(CfgView* config) {
    return !std::ranges::all_of(ListDisks(config), &SnapshotConfiguredDisk::persistent);
}

// The chain runs from the file at `path` down to the lowest parent. Its links are made full paths
// where possible, because the callers compare them as plain strings with what FindDisk returns.
// After a failure the chain is empty.
SnapshotError SnapshotGetChain(const SnapshotSession& session, const std::string& path,
                               SnapshotChain* chain) {
    chain->clear();
    DiskLibHandle* handle = nullptr;
    DiskLibInfo info;
    const DiskLibError error = DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY,
                                                    session.DiskKeys(), &handle, &info);
    if (DiskLib_Failed(error)) {
        Log("SNAPSHOT: Can't read the links of '%s': %s (%u).\n", path.c_str(),
            DiskLib_Err2String(error), error);
        return Snapshot_ErrFromDiskLib(error);
    }
    DiskLib_Close(handle);
    for (const std::string& link : info.linkFileNames) {
        chain->push_back(File_FullPath(link).value_or(link));
    }
    return {};
}

// Reading the chain c, b, a stores an answer for each link: c gives all three, b gives b and a,
// and a gives itself. A later call for b then opens no disk. The span points into the reader's own
// storage, so it mustn't outlive the reader.
SnapshotError SnapshotChainReader::Get(const std::string& path,
                                       std::span<const std::string>* chain) {
    if (const auto known = known_.find(path); known != known_.end()) {
        *chain = known->second;
        return {};
    }
    SnapshotChain links;
    SNAPSHOT_TRY(SnapshotGetChain(session_, path, &links));
    *chain = chains_.emplace_back(std::move(links));
    for (size_t i = 0; i < chain->size(); i++) {
        // If d, b, a is read after c, b, a, only d is new: b is found, and the loop ends.
        if (!known_.emplace((*chain)[i], chain->subspan(i)).second) {
            break;  // and so are those below it
        }
    }
    return {};
}

// Only picks a name and reserves nothing. Until the file is created, a second call can return the
// same name, also for another disk with the same stem if both children go to the working
// directory. Empty when no number is free.
std::string SnapshotNextChild(const SnapshotSession& session, const SnapshotDisk& disk) {
    const std::string searchPath = session.Setting("fileSearchPath");
    const std::optional<std::string> path = Snapshot_MakeChildDiskName(
        session.FindDisk(disk.fileName), searchPath.empty() ? "." : searchPath, session.workingDir,
        Dictionary_GetBool(session.config.get(), true, "snapshot.redoNotWithParent"));
    return path ? session.NameOf(*path) : "";
}

// All or nothing: the children come back in the order of the disks, or there are none. Each is
// created before the next name is chosen, which keeps two disks with the same stem from getting
// the same file.
SnapshotError SnapshotCreateChildren(SnapshotSession* session, std::span<const SnapshotDisk> disks,
                                     std::vector<SnapshotDisk>* children) {
    children->clear();
    for (const SnapshotDisk& disk : disks) {
        SnapshotDisk child;
        const SnapshotError error = CreateChild(session, disk, &child);
        if (error.Failed()) {
            Log("SNAPSHOT: Can't make a child of '%s': %s.\n", disk.fileName.c_str(),
                Snapshot_Err2String(error));
            // Covers the children that were completed. The one that failed isn't in this list, but
            // its name is in the database's leftovers.
            SnapshotDeleteDisks(*session, *children);
            children->clear();
            return error;
        }
        children->push_back(child);
    }
    return {};
}

// A file that can't be deleted is logged and the rest are still tried. The caller isn't told, so
// it can't assume that the files are gone.
void SnapshotDeleteDisks(const SnapshotSession& session, std::span<const SnapshotDisk> disks) {
    for (const SnapshotDisk& disk : disks) {
        const DiskLibError error =
            DiskLib_Unlink(session.Resolve(disk.fileName), session.DiskKeys());
        if (DiskLib_Failed(error)) {
            Log("SNAPSHOT: Can't delete '%s': %s.\n", disk.fileName.c_str(),
                DiskLib_Err2String(error));
        }
    }
}

// The base is the file below which snapshots made nothing. Call this before children are made, as
// the disk's present file becomes the base: for x-000003 on x, that is x-000003, and x is never
// touched. Once a base is in the chain, later calls add nothing. Only the database in memory
// changes; the caller saves it.
SnapshotError SnapshotNoteBaseDisks(SnapshotSession* session, std::span<const SnapshotDisk> disks) {
    std::vector<std::string>& baseDisks = session->database.baseDisks;
    for (const SnapshotDisk& disk : disks) {
        SnapshotChain chain;
        SNAPSHOT_TRY(SnapshotGetChain(*session, session->FindDisk(disk.fileName), &chain));
        const bool known = std::ranges::any_of(baseDisks, [&](const std::string& base) {
            return std::ranges::find(chain, session->FindDisk(base)) != chain.end();
        });
        if (!known) {
            baseDisks.push_back(session->NameOf(chain.front()));
        }
    }
    return {};
}

// `path` must be a full path as FindDisk gives it, since the stored names are resolved before they
// are compared.
bool SnapshotIsBaseDisk(const SnapshotSession& session, const std::string& path) {
    return std::ranges::any_of(session.database.baseDisks, [&](const std::string& base) {
        return session.FindDisk(base) == path;
    });
}

// Collects the files that unplugged disks, the configuration or a snapshot build on. After an
// error the set is incomplete and mustn't be used to choose files for deletion: a link that wasn't
// reached would look unused.
SnapshotError SnapshotGetUsedLinks(const SnapshotSession& session, std::set<std::string>* links) {
    links->clear();
    for (const SnapshotChain& chain : session.unplugged) {
        links->insert(chain.begin(), chain.end());
    }
    const auto add = [&](const SnapshotDisk& disk) {
        SnapshotChain chain;
        const std::string path = session.FindDisk(disk.fileName);
        // Below a known link all are known. SnapshotListMissingDisks has those that aren't there.
        const SnapshotError error = !links->contains(path) && File_Exists(path)
                                        ? SnapshotGetChain(session, path, &chain)
                                        : SnapshotError();
        links->insert(chain.begin(), chain.end());
        return error;
    };
    for (const SnapshotDisk& disk : SnapshotListDisks(session)) {
        SNAPSHOT_TRY(add(disk));
    }
    const std::vector<SnapshotRecord>& snapshots = session.database.snapshots;
    // Goes from the back so that longer chains tend to be read first. With d2, d1, d0 already in
    // the set, snapshots on d1 or d0 need no disk opened.
    for (auto record = snapshots.rbegin(); record != snapshots.rend(); ++record) {
        for (const SnapshotDisk& disk : record->disks) {
            SNAPSHOT_TRY(add(disk));
        }
    }
    return {};
}

// Returns stems, not paths: if "/vm/disk-000002.vmdk" is gone, the set gets "disk". One entry
// therefore stands for each disk with that stem, whatever its directory. A missing file without a
// child number isn't reported.
std::set<std::string> SnapshotListMissingDisks(const SnapshotSession& session) {
    std::set<std::string> missing;
    const auto add = [&](const SnapshotDisk& disk) {
        const std::string path = session.FindDisk(disk.fileName);
        if (SnapshotIsChildDiskName(path) && !File_Exists(path)) {
            missing.insert(SnapshotBaseDiskName(path));
        }
    };
    std::ranges::for_each(SnapshotListDisks(session), add);
    for (const SnapshotRecord& record : session.database.snapshots) {
        std::ranges::for_each(record.disks, add);
    }
    return missing;
}

// Cuts off one number at most: "disk-000001.vmdk" gives "disk", but "disk-000001-000002.vmdk"
// gives "disk-000001". Thus a child of a child gets the next number instead of a second suffix.
std::string SnapshotBaseDiskName(const std::string& path) {
    std::string stem = File_DropExtension(DiskLibBaseName(path));
    if (EndsInNumber(stem)) {
        stem.resize(stem.size() - kNumberLength);
    }
    return stem;
}

// For the chain d3, d2, d1, d0 with base d0 and d1 in use, d3 and d2 are added. The walk ends at
// the first used link, since all below it are needed too, and the base itself is never added.
// `used` must be complete, and the caller saves the database.
void SnapshotAddUnusedLinks(SnapshotSession* session, std::span<const std::string> chain,
                            const std::set<std::string>& used) {
    std::set<std::string> bases;
    for (const std::string& base : session->database.baseDisks) {
        bases.insert(session->FindDisk(base));
    }
    const auto base =
        std::ranges::find_if(chain, [&](const std::string& link) { return bases.contains(link); });
    if (base == chain.end()) {
        return;  // not made by snapshots
    }
    for (auto link = chain.begin(); link != base && !used.contains(*link); ++link) {
        std::vector<std::string>& leftovers = session->database.leftovers;
        const std::string name = session->NameOf(*link);
        if (std::ranges::find(leftovers, name) == leftovers.end()) {
            leftovers.push_back(name);
        }
    }
}

std::vector<SnapshotConfigStore::Setting> SnapshotDiskSettings(
    std::span<const SnapshotDisk> disks) {
    std::vector<SnapshotConfigStore::Setting> settings;
    for (const SnapshotDisk& disk : disks) {
        settings.push_back({disk.node + ".fileName", disk.fileName});
    }
    return settings;
}

// Takes the lowest free number, so gaps are filled: with 1 and 3 present the child gets 2. The
// numbers therefore don't tell which file is newer or what builds on what.
std::optional<std::string> Snapshot_MakeChildDiskName(const std::string& diskPath,
                                                      const std::string& searchPath,
                                                      const std::string& workingDir,
                                                      bool notWithParent) {
    std::string directory = DiskLibPathDirectory(diskPath);
    if (notWithParent && !workingDir.empty()) {
        directory = workingDir;
    }
    const std::string name = DiskLibBaseName(diskPath);
    const std::string stem = SnapshotBaseDiskName(diskPath);
    // The parent's extension is kept only if the encryptor knows the name as a disk's; otherwise
    // the child gets the default one.
    const std::string extension =
        VMEncryptor_IsDiskName(name) ? name.substr(File_DropExtension(name).size()) : ".vuvu";
    for (int number = 1; number <= kMaxChildNumber; number++) {
        char suffix[16];
        snprintf(suffix, sizeof suffix, "-%06d", number);
        const std::string child = stem + suffix + extension;
        const std::string path = File_PathJoin(directory, child);
        // The machine finds its disks by name, so no other of that name may come before.
        if (!File_Exists(path) && !File_FindFileInSearchPath(child, searchPath, directory)) {
            return path;
        }
    }
    return std::nullopt;
}

// Independent and shared disks are included, but without the marks that tell them apart.
SnapshotError Snapshot_GetDisks(const SnapshotMachine& machine, std::vector<SnapshotDisk>* disks) {
    disks->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    for (const SnapshotDisk& disk : SnapshotListDisks(session)) {
        disks->push_back(disk);
    }
    return {};
}

// The list is copied because the record belongs to the session, which ends with this call.
SnapshotError Snapshot_GetDisksOfSnapshot(const SnapshotMachine& machine, int32_t uid,
                                          std::vector<SnapshotDisk>* disks) {
    disks->clear();
    SnapshotSession session;
    SNAPSHOT_TRY(SnapshotOpen(machine, &session));
    const SnapshotRecord* const record = session.database.Find(uid);
    if (record == nullptr) {
        return {SNAPSHOT_E_UNKNOWNUID};
    }
    *disks = record->disks;
    return {};
}
