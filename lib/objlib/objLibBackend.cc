// The registry of back-ends, types and classes, and the library's start and end.
#include "lib/objlib/objLibBackend.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/objlib/objLibInt.h"
#include "lib/string/strUtil.h"

namespace {

constexpr uint32_t kInitLockRank = 0xf0005085;
constexpr uint32_t kLastErrorClass = 254;
constexpr std::string_view kSchemeEnd = "://";

// Types that have a number, a name or an error class whether or not a back-end serves them.
struct FixedType {
    ObjLibType type;
    const char* name;
    uint8_t errorClass;  // 0: one is handed out
    bool claimedByName;
};
constexpr FixedType kFixedTypes[] = {
    {OBJTYPE_KEMB, "kemb", OBJLIB_ERR_KEMB, true},
    {OBJTYPE_ZELK, "zelk", OBJLIB_ERR_ZELK, true},
    {OBJTYPE_ENCFILE, nullptr, OBJLIB_ERR_ENCFILE, false},
    {OBJTYPE_VODA, "voda", OBJLIB_ERR_VODA, true},
    {OBJTYPE_PMEM, "pmem", 0, false},
    {OBJTYPE_ENCOBJ, nullptr, OBJLIB_ERR_ENCOBJ, false},
};

// In the order of ObjLibClass.
constexpr const char* kClassNames[] = {
    "Invalid", "vdisk",   "snapshot",   "vmnamespace", "vmswap",           "generic", "vmem",
    "digest",  "sidecar", "qtwpersist", "coredump",    "consistencygroup", "zelkfs",
};

struct Slot {
    const ObjLibBackend* backend = nullptr;
    uint8_t errorClass = 0;
};

// Written only while no other thread uses the library, and read without a lock.
struct Registry {
    std::vector<Slot> slots;  // by type, up to the highest that is registered
    std::vector<const char*> classNames;
    uint32_t nextErrorClass = OBJLIB_ERR_FIRST_DYNAMIC;
};
Registry registry;

MXUserExclLock* initLock;
std::atomic<uint32_t> initCount;  // changed under initLock

MXUserExclLock* InitLock() {
    return MXUser_GetOrCreateExclLock(&initLock, "objLibInitLock", kInitLockRank);
}

const FixedType* FindFixedType(ObjLibType type) {
    const auto found = std::ranges::find(kFixedTypes, type, &FixedType::type);
    return found != std::end(kFixedTypes) ? found : nullptr;
}

const ObjLibBackend* BackendOf(ObjLibType type) {
    return type < registry.slots.size() ? registry.slots[type].backend : nullptr;
}

bool Lists(std::span<const char* const> names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

bool HasPrefix(std::string_view path, std::string_view typeName) {
    return path.starts_with(typeName) && path.substr(typeName.size()).starts_with(kSchemeEnd);
}

// Starts every back-end in the order of the types. When one fails, those before it are stopped.
bool StartAll(bool (*ObjLibBEOps::*start)(), void (*ObjLibBEOps::*stop)()) {
    for (uint32_t type = OBJTYPE_FILE; type < registry.slots.size(); type++) {
        const auto function = ObjLib_GetOps(ObjLibType{type}).*start;
        if (function == nullptr || function()) {
            continue;
        }
        while (--type != OBJTYPE_INVALID) {
            if (const auto undo = ObjLib_GetOps(ObjLibType{type}).*stop) {
                undo();
            }
        }
        return false;
    }
    return true;
}

void StopAll(void (*ObjLibBEOps::*stop)()) {
    for (uint32_t type = OBJTYPE_FILE; type < registry.slots.size(); type++) {
        if (const auto function = ObjLib_GetOps(ObjLibType{type}).*stop) {
            function();
        }
    }
}

bool RegisterBuiltIns() {
    const std::pair<const ObjLibBackend*, ObjLibType> builtIns[] = {
        {&objLibFileBackend, OBJTYPE_FILE},
        {&objLibEncFileBackend, OBJTYPE_ENCFILE},
        {&objLibEncObjBackend, OBJTYPE_ENCOBJ},
    };
    for (const auto& [backend, type] : builtIns) {
        if (!ObjLib_RegisterBE(backend, type)) {
            Log("OBJLIB-LIB: %s: Error registering '%s' backend.\n", "ObjLib_Init", backend->name);
            return false;
        }
    }
    return true;
}

bool RequireInit(const char* caller) {
    if (!ObjLibIsInitialized()) {
        Log("OBJLIB-LIB: %s: Called without first initializing objLib.\n", caller);
        return false;
    }
    return true;
}

}  // namespace

// ---- Start and end ------------------------------------------------------------------------------

bool ObjLibIsInitialized() { return initCount.load(std::memory_order_acquire) != 0; }

bool ObjLib_Init() {
    const ExclLockScope scope(InitLock());
    if (initCount == 0) {
        if (!AIOMgr_Init()) {
            return false;
        }
        registry.classNames.assign(std::begin(kClassNames), std::end(kClassNames));
        if (!RegisterBuiltIns() || !StartAll(&ObjLibBEOps::init, &ObjLibBEOps::exit)) {
            registry = {};
            AIOMgr_Exit();
            return false;
        }
        Log("OBJLIB-LIB: Objlib initialized.\n");
    }
    initCount++;
    return true;
}

ObjLibError ObjLib_Exit() {
    const ExclLockScope scope(InitLock());
    if (!RequireInit(__func__)) {
        return OBJLIB_UNINITIALIZED;
    }
    if (initCount == 1) {
        // The library is still initialised here, since an object may close others.
        ObjLibCloseAllHandles();
        StopAll(&ObjLibBEOps::exit);
    }
    if (--initCount == 0) {
        registry = {};
        AIOMgr_Exit();
        Log("OBJLIB-LIB: ObjLib cleanup done.\n");
    }
    return OBJLIB_SUCCESS;
}

bool ObjLib_InitAsync() {
    return RequireInit(__func__) && StartAll(&ObjLibBEOps::initAsync, &ObjLibBEOps::exitAsync);
}

ObjLibError ObjLib_ExitAsync() {
    if (!RequireInit(__func__)) {
        return OBJLIB_UNINITIALIZED;
    }
    StopAll(&ObjLibBEOps::exitAsync);
    return OBJLIB_SUCCESS;
}

// ---- Back-ends ----------------------------------------------------------------------------------

bool ObjLib_RegisterBE(const ObjLibBackend* backend, ObjLibType type) {
    if (type == OBJTYPE_INVALID || BackendOf(type) != nullptr) {
        Log("OBJLIB-LIB: %s: Back-end '%s' already registered\n", __func__, backend->name);
        return false;
    }
    if (registry.nextErrorClass > kLastErrorClass) {
        Log("OBJLIB-LIB: %s: Too many error types registered.\n", __func__);
        return false;
    }
    const FixedType* const fixed = FindFixedType(type);
    const bool hasClass = fixed != nullptr && fixed->errorClass != 0;
    registry.slots.resize(std::max<size_t>(registry.slots.size(), size_t{type} + 1));
    registry.slots[type] = {
        backend, hasClass ? fixed->errorClass : static_cast<uint8_t>(registry.nextErrorClass++)};
    for (const char* const name : backend->classNames) {
        if (ObjLib_GetObjClassFromName(name) == OBJCLASS_INVALID) {
            registry.classNames.push_back(name);
        }
    }
    return true;
}

bool ObjLib_RegisterDynamicBE(const ObjLibBackend* backend) {
    ObjLibType type = OBJTYPE_FIRST_DYNAMIC;
    while (BackendOf(type) != nullptr && !ObjLib_IsObjTypeName(type, backend->name)) {
        type = ObjLibType{type + 1};
    }
    for (const FixedType& fixed : kFixedTypes) {
        if (fixed.claimedByName && StrUtil_EqualsNoCase(fixed.name, backend->name)) {
            type = fixed.type;
        }
    }
    Log("OBJLIB-LIB: %s: Back-end '%s' found and registered as type %d\n", __func__, backend->name,
        type);
    return ObjLib_RegisterBE(backend, type);
}

const ObjLibBEOps& ObjLib_GetOps(ObjLibType type) {
    static constexpr ObjLibBEOps none = {};
    const ObjLibBackend* const backend = BackendOf(type);
    return backend != nullptr ? *backend->ops : none;
}

std::string ObjLib_StripPrefix(const ObjLibBackend& backend, std::string_view path) {
    const std::string_view name = backend.name;
    return std::string(HasPrefix(path, name) ? path.substr(name.size() + kSchemeEnd.size()) : path);
}

uint8_t ObjLibErrorClassOfType(ObjLibType type) { return registry.slots[type].errorClass; }

ObjLibType ObjLibTypeOfErrorClass(uint8_t errorClass) {
    for (uint32_t type = OBJTYPE_FILE; type < registry.slots.size(); type++) {
        const Slot& slot = registry.slots[type];
        if (slot.backend != nullptr && slot.errorClass == errorClass) {
            return ObjLibType{type};
        }
    }
    return OBJTYPE_INVALID;
}

// ---- Types --------------------------------------------------------------------------------------

bool ObjLib_IsValidObjType(ObjLibType type) {
    return type != OBJTYPE_INVALID && type < registry.slots.size();
}

const char* ObjLib_GetObjTypeName(ObjLibType type) {
    if (const ObjLibBackend* const backend = BackendOf(type)) {
        return backend->name;
    }
    const FixedType* const fixed = FindFixedType(type);
    return fixed != nullptr && ObjLib_IsValidObjType(type) ? fixed->name : nullptr;
}

bool ObjLib_IsObjTypeName(ObjLibType type, std::string_view name) {
    const ObjLibBackend* const backend = BackendOf(type);
    return backend != nullptr && StrUtil_EqualsNoCase(backend->name, name);
}

ObjLibType ObjLib_GetObjTypeFromName(std::string_view name) {
    for (uint32_t type = OBJTYPE_FILE; type < registry.slots.size(); type++) {
        if (ObjLib_IsObjTypeName(ObjLibType{type}, name)) {
            return ObjLibType{type};
        }
    }
    return OBJTYPE_INVALID;
}

ObjLibError ObjLib_GetObjTypeNames(std::vector<std::string>* names) {
    names->clear();
    for (uint32_t type = OBJTYPE_FILE; type < registry.slots.size(); type++) {
        if (const char* const name = ObjLib_GetObjTypeName(ObjLibType{type})) {
            names->push_back(name);
        }
    }
    return ObjLibIsInitialized() ? OBJLIB_SUCCESS : OBJLIB_UNINITIALIZED;
}

std::string ObjLib_GetURIPrefix(ObjLibType type) {
    const char* const name = ObjLib_GetObjTypeName(type);
    return std::string(name != nullptr ? name : "").append(kSchemeEnd);
}

ObjLibType ObjLibTypeOfPath(std::string_view path) {
    // The file back-end has no prefix: "file://x" is a path like any other.
    for (uint32_t type = OBJTYPE_FILE + 1; type < registry.slots.size(); type++) {
        const char* const name = ObjLib_GetObjTypeName(ObjLibType{type});
        if (name != nullptr && HasPrefix(path, name)) {
            return ObjLibType{type};
        }
    }
    return OBJTYPE_FILE;
}

ObjLibError ObjLib_GetObjTypeFromPath(std::string_view path, ObjLibType* type) {
    if (!ObjLibIsInitialized()) {
        *type = OBJTYPE_INVALID;
        return OBJLIB_UNINITIALIZED;
    }
    *type = ObjLibTypeOfPath(path);
    return OBJLIB_SUCCESS;
}

bool ObjLib_IsFilePath(std::string_view path) { return ObjLibTypeOfPath(path) == OBJTYPE_FILE; }
bool ObjLib_IsKembPath(std::string_view path) { return ObjLibTypeOfPath(path) == OBJTYPE_KEMB; }

ObjLibError ObjLib_GetBackingObjType(std::string_view, ObjLibType* type) {
    return ObjLib_GetObjTypeFromPath({}, type);
}

bool ObjLib_IsCapabilitySupported(ObjLibType type, const std::string& capability) {
    if (!ObjLibIsInitialized()) {
        Log("OBJLIB-LIB: %s: Querying capability '%s' without initializing objLib.\n", __func__,
            capability.c_str());
        return false;
    }
    if (!ObjLib_IsValidObjType(type)) {
        Log("OBJLIB-LIB: %s: Querying capability '%s' on invalid object type %u.\n", __func__,
            capability.c_str(), type);
        return false;
    }
    const ObjLibBackend* const backend = BackendOf(type);
    return backend != nullptr && Lists(backend->capabilities, capability);
}

// ---- Classes ------------------------------------------------------------------------------------

bool ObjLib_IsValidObjClass(ObjLibClass objClass) {
    return objClass != OBJCLASS_INVALID && objClass < registry.classNames.size();
}

const char* ObjLib_GetObjClassName(ObjLibClass objClass) {
    return ObjLib_IsValidObjClass(objClass) ? registry.classNames[objClass]
                                            : kClassNames[OBJCLASS_INVALID];
}

ObjLibClass ObjLib_GetObjClassFromName(std::string_view name) {
    const auto found = std::ranges::find(registry.classNames, name);
    return found != registry.classNames.end()
               ? static_cast<ObjLibClass>(found - registry.classNames.begin())
               : OBJCLASS_INVALID;
}

bool ObjLib_IsObjClassSupported(ObjLibClass objClass, ObjLibType type) {
    if (!ObjLib_IsValidObjType(type) || !ObjLib_IsValidObjClass(objClass)) {
        return false;
    }
    const ObjLibBackend* const backend = BackendOf(type);
    return backend == nullptr || backend->classNames.empty() ||
           Lists(backend->classNames, registry.classNames[objClass]);
}
