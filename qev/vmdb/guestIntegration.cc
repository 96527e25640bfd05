#include "qev/vmdb/guestIntegration.h"

#include "lib/log/log.h"
#include "lib/unicode/unicode.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr int32_t kMaxTrayIcons = 32;
constexpr char kTrayIcons[] = "qev/ghIntegration/trayIcons/#";
constexpr char kMinimize[] = "minimize";

VmdbError QEVVmdbSetUtf8(VmdbCtx* context, const std::string& path, const std::string& text) {
    if (!Unicode_IsValidUTF8String(text)) {
        Log("Invalid UTF-8 string in VMDB at: %s/%s\n", Vmdb_GetCurrentPath(context).c_str(),
            path.c_str());
        return VMDB_ERROR;
    }
    return Vmdb_Set(context, path, text);
}

// The element whose node `name` has that value, with a final "/". VMDB_FALSE when there is none.
VmdbError FindElement(VmdbCtx* context, const std::string& array, const char* name,
                      const std::string& value, std::string* element) {
    *element = array;
    for (;;) {
        const VmdbError next = Vmdb_GetNextSibling(context, *element, element);
        if (next != VMDB_SUCCESS) {
            return next;
        }
        const VmdbError equal = Vmdb_TestEqual(context, *element + name, value);
        if (equal != VMDB_FALSE) {
            return equal;
        }
    }
}

VmdbError RemoveElements(VmdbCtx* context, const std::string& array) {
    for (;;) {
        std::string element;
        const VmdbError next = Vmdb_GetNextSibling(context, array, &element);
        if (next != VMDB_SUCCESS) {
            return next;
        }
        VMDB_TRY(Vmdb_Unset(context, element));
    }
}

VmdbError WriteTrayIcon(VmdbCtx* context, const std::string& element, const QEVVmdbTrayIcon& icon) {
    VMDB_TRY(QEVVmdbSetUtf8(context, element + "iconID", icon.id));
    if (icon.image) {
        VMDB_TRY(Vmdb_SetUint(context, element + "height", icon.image->height));
        VMDB_TRY(Vmdb_SetUint(context, element + "width", icon.image->width));
        VMDB_TRY(Vmdb_SetULong(context, element + "size", icon.image->png.size()));
        VMDB_TRY(Vmdb_SetBinary(context, element + "pngData", icon.image->png));
    }
    if (icon.tooltip) {
        VMDB_TRY(QEVVmdbSetUtf8(context, element + "tooltip", *icon.tooltip));
    }
    return icon.blacklistKey ? QEVVmdbSetUtf8(context, element + "blacklistKey", *icon.blacklistKey)
                             : VMDB_SUCCESS;
}

// VMDB_FALSE, with a line in the log, when there is none with that id.
VmdbError FindTrayIcon(VmdbCtx* context, const char* caller, const std::string& id,
                       std::string* element) {
    const VmdbError found = FindElement(context, kTrayIcons, "iconID", id, element);
    if (found == VMDB_FALSE) {
        Log("%s: Couldn't find tray icon with id %s.\n", caller, id.c_str());
    }
    return found;
}

}  // namespace

bool QEVVmdb_SetLaunchMenuChange(std::span<const std::string> folderKeys) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        const std::string folders = "qev/ghIntegration/launchMenu/changedFolderKeys/#";
        const std::string change = "qev/ghIntegration/launchMenu/change";
        VMDB_TRY(RemoveElements(context, folders));
        for (const std::string& key : folderKeys) {
            std::string element;
            VMDB_TRY(Vmdb_NewArrayIndex(context, folders, &element));
            VMDB_TRY(Vmdb_Set(context, element + "folderKey", key));
        }
        int32_t count;
        VMDB_TRY(Vmdb_GetInt(context, change, &count));
        return Vmdb_SetInt(context, change, count + 1);
    });
}

bool QEVVmdb_SetTrashFolderState(bool empty) {
    return QEVVmdb_Publish(__func__, [empty](VmdbCtx* context) {
        return Vmdb_SetBool(context, "qev/ghIntegration/trashFolder/empty", empty);
    });
}

bool QEVVmdb_AddTrayIcon(const QEVVmdbTrayIcon& icon) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        int32_t count;
        VMDB_TRY(Vmdb_CountArrayElements(context, kTrayIcons, &count));
        if (count >= kMaxTrayIcons) {
            Log("%s: Maximum number of tray icons exceeded.\n", "QEVVmdb_AddTrayIcon");
            return VMDB_ERROR;
        }
        std::string element;
        VMDB_TRY(Vmdb_NewArrayIndex(context, kTrayIcons, &element));
        return WriteTrayIcon(context, element, icon);
    });
}

bool QEVVmdb_UpdateTrayIcon(const QEVVmdbTrayIcon& icon) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
        std::string element;
        const VmdbError found = FindTrayIcon(context, "QEVVmdb_UpdateTrayIcon", icon.id, &element);
        return found == VMDB_SUCCESS ? WriteTrayIcon(context, element, icon) : found;
    });
}

bool QEVVmdb_DeleteTrayIcon(const std::string& id) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
        std::string element;
        const VmdbError found = FindTrayIcon(context, "QEVVmdb_DeleteTrayIcon", id, &element);
        return found == VMDB_SUCCESS ? Vmdb_Unset(context, element) : found;
    });
}

bool QEVVmdb_ClearTrayIcons() {
    return QEVVmdb_Publish(__func__,
                           [](VmdbCtx* context) { return RemoveElements(context, kTrayIcons); });
}

bool QEVVmdb_AddWindowContents(uint32_t windowId, uint32_t width, uint32_t height,
                               std::span<const uint8_t> png) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        const std::string windows = "qev/unity/windowContents/#";
        std::string element;
        const VmdbError found =
            FindElement(context, windows, "windowID", std::to_string(windowId), &element);
        VMDB_TRY(found);
        if (found == VMDB_FALSE) {
            VMDB_TRY(Vmdb_NewArrayIndex(context, windows, &element));
        }
        VMDB_TRY(Vmdb_SetUint(context, element + "windowID", windowId));
        VMDB_TRY(Vmdb_SetUint(context, element + "width", width));
        VMDB_TRY(Vmdb_SetUint(context, element + "height", height));
        return png.empty() ? Vmdb_Unset(context, element + "pngData")
                           : Vmdb_SetBinary(context, element + "pngData", png);
    });
}

std::optional<std::string> QEVVmdbUnityOpToString(UnityOperation operation) {
    return operation == UnityOperation::Minimize ? std::optional<std::string>(kMinimize)
                                                 : std::nullopt;
}

std::optional<UnityOperation> QEVVmdbUnityOpFromString(const std::string& name) {
    return name == kMinimize ? std::optional(UnityOperation::Minimize) : std::nullopt;
}

bool QEVVmdb_RequestUnityOperation(uint32_t sequence, uint32_t windowId, UnityOperation operation) {
    const std::optional<std::string> name = QEVVmdbUnityOpToString(operation);
    return name && QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
               std::string element;
               VMDB_TRY(Vmdb_NewArrayIndex(context, "qev/unity/unityRequestOperation/#", &element));
               VMDB_TRY(Vmdb_SetUint(context, element + "sequence", sequence));
               VMDB_TRY(Vmdb_SetUint(context, element + "windowId", windowId));
               return Vmdb_Set(context, element + "details", *name);
           });
}

bool QEVVmdb_SetUnityPbrpcServer(int32_t addressFamily, const std::string& address, int32_t port) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetCurrentPath(context, "qev/unity/pbrpcServer"));
        VMDB_TRY(Vmdb_SetInt(context, "addressFamily", addressFamily));
        VMDB_TRY(Vmdb_Set(context, "address", address));
        return Vmdb_SetInt(context, "port", port);
    });
}

bool QEVVmdb_AddUnityUpdate(std::span<const uint8_t> update) {
    return QEVVmdb_GetNumConnections("ui") > 0 &&
           QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
               std::string element;
               VMDB_TRY(Vmdb_NewArrayIndex(context, "qev/unity/unityUpdate/#", &element));
               return Vmdb_SetBinary(context, element + "updateData", update);
           });
}
