/*
 * Copies two numbered lists of folders, and two switches beside the second, between the
 * configuration and the tree, in the direction that transfer->writes gives. A FolderList describes
 * each list, so ReadFolders and WriteFolders serve both, and the row tables name the settings of
 * one folder. Reading goes through the numbers below the count key and ends by removing tree
 * elements it didn't meet. Writing starts from the tree's elements, then marks configured folders
 * that have no element as not present and stores the new count.
 */
#include "lib/vmdbvmcfg/sharedFolders.h"

#include <algorithm>

namespace {

using enum VmdbVmCfgType;

// A numbered list. Folders keep their numbers, so it may have holes, where "present" is false.
struct FolderList {
    const char* array;
    const char* key;       // its number follows
    const char* countKey;  // the highest number and 1
    bool hasPresentNode;   // otherwise folders without a "present" key are there
    std::span<const VmdbVmCfgRow> rows;
};

constexpr VmdbVmCfgEnumRow kExpirations[] = {{"never"}, {"session"}, {nullptr, "never"}};
constexpr VmdbVmCfgRow kSharedFolder[] = {
    {"enabled", "%s.enabled", Bool},
    {"readAccess", "%s.readAccess", Bool},
    {"writeAccess", "%s.writeAccess", Bool},
    {"hostPath", "%s.hostPath", Str},
    {"guestName", "%s.guestName", Str},
    {"expiration", "%s.expiration", Word, nullptr, kExpirations},
    {"shareTags", "%s.shareTags", Str},
    {"hostDefaultCase", "%s.hostDefaultCase", Bool},
    {"followSymlinks", "%s.followSymlinks", Bool},
};
constexpr FolderList kSharedFolders = {"sharedFolder/", "sharedFolder", "sharedFolder.maxNum", true,
                                       kSharedFolder};

constexpr VmdbVmCfgRow kShellFolder[] = {
    {"name", "%s.name", Str},
    {"enabled", "%s.enabled", Bool},
};
constexpr FolderList kShellFolders = {"hgfsUsability/redirectShellFolder/",
                                      "hgfs.redirectShellFolder", "hgfs.redirectShellFolder.maxNum",
                                      false, kShellFolder};
constexpr VmdbVmCfgRow kUsability[] = {
    {"mapRootShare", "hgfs.mapRootShare", Bool},
    {"linkRootShare", "hgfs.linkRootShare", Bool},
};

VmdbError ReadFolders(VmdbVmCfgTransfer* transfer, const FolderList& list) {
    VmdbVmCfgSeenSet seen;
    const uint32_t count = VmdbVmCfgGetCount(transfer, list.countKey);
    for (uint32_t number = 0; number < count; number++) {
        const std::string key = list.key + std::to_string(number);
        // The default is the opposite of hasPresentNode: without the key, a shell folder is there
        // and a shared folder isn't.
        if (!transfer->view->GetBool(!list.hasPresentNode, key + ".present")) {
            continue;
        }
        const std::string folder = VmdbVmCfgElementPath(list.array, number);
        // A number skipped above never gets into the set, so its element is among those removed at
        // the end.
        seen.insert(folder);
        if (list.hasPresentNode) {
            VMDB_TRY(VmdbVmCfgSetBool(transfer, folder + "present", true));
        }
        VMDB_TRY(VmdbVmCfgMapRows(transfer, folder, list.rows, key));
    }
    return VmdbVmCfgRemoveOthers(transfer->vmdb, list.array, seen);
}

VmdbError WriteFolders(VmdbVmCfgTransfer* transfer, const FolderList& list) {
    std::vector<VmdbVmCfgElement> folders;
    VMDB_TRY(VmdbVmCfgListElements(transfer->vmdb, list.array, &folders));
    uint32_t count = 0;
    for (const VmdbVmCfgElement& folder : folders) {
        const std::string key = list.key + std::to_string(folder.number);
        // Without a "present" node, the element's existence alone says that the folder is there.
        bool present = true;
        if (list.hasPresentNode) {
            VMDB_TRY(Vmdb_GetBool(transfer->vmdb, folder.path + "present", &present));
        }
        VmdbVmCfgWriteBoolValue(transfer, key + ".present", !list.hasPresentNode, present);
        // Folders that aren't present get their rows written too, so their settings are kept.
        VMDB_TRY(VmdbVmCfgMapRows(transfer, folder.path, list.rows, key));
        // Relies on ascending numbers, as does the binary search below. With 0 and 2 present and 3
        // not present, the count becomes 3: the hole at 1 is covered and the end is cut off.
        count = present ? folder.number + 1 : count;
    }
    const uint32_t countBefore = VmdbVmCfgGetCount(transfer, list.countKey);
    // Folders that were configured but have no element any more must be marked explicitly. For
    // shell folders a missing key would mean present.
    for (uint32_t number = 0; number < countBefore; number++) {
        if (!std::ranges::binary_search(folders, number, {}, &VmdbVmCfgElement::number)) {
            VmdbVmCfgWriteBoolValue(transfer, list.key + std::to_string(number) + ".present",
                                    !list.hasPresentNode, false);
        }
    }
    VmdbVmCfgWriteIntValue(transfer, list.countKey, 0, static_cast<int32_t>(count));
    return VMDB_SUCCESS;
}

VmdbError MapFolders(VmdbVmCfgTransfer* transfer, const FolderList& list) {
    return transfer->writes ? WriteFolders(transfer, list) : ReadFolders(transfer, list);
}

}  // namespace

VmdbError VmdbVmCfgMapSharedFolders(VmdbVmCfgTransfer* transfer) {
    return MapFolders(transfer, kSharedFolders);
}

VmdbError VmdbVmCfgMapHgfsUsability(VmdbVmCfgTransfer* transfer) {
    // These keys have no number to fill in, so no key is passed.
    VMDB_TRY(VmdbVmCfgMapRows(transfer, "hgfsUsability/", kUsability));
    return MapFolders(transfer, kShellFolders);
}
