// The parameters of new disks, and the database that a base disk begins with.
#include "lib/disklib/create/diskCreate.h"

#include "lib/disklib/create/linkCreate.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/sectorFormat.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

constexpr uint32_t kNewDiskHWVersion = 14;

const char* ObjTypeText(ObjLibType type) {
    const char* name = ObjLib_GetObjTypeName(type);
    return name != nullptr ? name : "";
}

void DiskLibDumpCreateParam(const DiskLinkPlan& plan) {
    const DiskLibCreateParam& param = plan.param;
    const char* adapter = DiskLib_AdapterTypeName(param.adapterType);
    const DiskLibExtentCreateParam first =
        plan.extents.empty() ? DiskLibExtentCreateParam{} : plan.extents.front();
    const std::string info = first.kind == EXTENT_SPARSE
                                 ? Str_AsprintfOrPanic("numExtents=%zu grainSize=%lu",
                                                       plan.extents.size(), first.grainSize)
                                 : Str_AsprintfOrPanic("numExtents=%zu allocType=%d",
                                                       plan.extents.size(), first.allocType);
    Log("DISKLIB-LIB_CREATE   : CREATE: \"%s\" -- %s capacity=%lu (%s) adapter=%s%s%s info=%s "
        "objType=%s policy='%s'\n",
        param.path.c_str(), DiskLib_CreateTypeName(plan.contents.createType), param.capacity,
        StrUtil_FormatSize(param.capacity * DISKLIB_SECTOR_SIZE).c_str(),
        adapter != nullptr ? adapter : "Invalid",
        first.compressAlgorithm != COMPRESSION_NONE ? " COMPRESSED" : "",
        param.crypto.enabled ? " ENCRYPTED" : "", info.c_str(), ObjTypeText(param.objParams->type),
        param.objParams->policy.value_or("").c_str());
}

DiskLibError CompleteCrypto(DiskLibCreateCryptoParam* crypto) {
    if (!crypto->enabled) {
        return DISKLIB_SUCCESS;
    }
    if (crypto->keyRing.entries.empty()) {
        return DISKLIB_NOKEY;
    }
    KeySafeError error = KeySafeUserRing_FollowAllLocators(nullptr, &crypto->keyRing);
    if (error == KeySafeError::Success && crypto->cipher == nullptr) {
        error = KeySafeUserRing_GetAppropriateCipher(crypto->keyRing, &crypto->cipher);
    }
    return DiskLib_MakeErrorFromKeySafe(error);
}

DiskLibError CompleteObjParams(DiskLibCreateParam* param, DiskLibCreateType type) {
    if (!param->objParams) {
        DISKLIB_TRY(DiskLib_CreateObjExtParams(param->path, type, OBJTYPE_INVALID, std::nullopt,
                                               &param->objParams.emplace()));
    }
    if (DiskLibPolicyNamesFilters(param->objParams->policy.value_or(""))) {
        return DiskLib_MakeErrorFromFiltLib(FILTLIB_SYSTEM_ERROR);
    }
    if (!ObjLib_IsValidObjType(param->objParams->type)) {
        Log("DISKLIB-LIB_CREATE   : Object backing type invalid: %u\n", param->objParams->type);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

void FillDatabase(DiskLinkPlan* plan) {
    const DiskLibCreateParam& param = plan->param;
    DescriptorDB& db = plan->contents.db;
    db.Set(DDB_LONG_CONTENT_ID, DiskLibGenerateLongContentID(plan->contents.cid));
    db.Set(DDB_UUID, DiskLib_GenerateUUID());
    db.SetGeometry(DDB_GEOMETRY, param.geometry);
    if (plan->biosGeometry.cylinders != 0) {
        db.SetGeometry(DDB_BIOS_GEOMETRY, plan->biosGeometry);
    }
    if (param.logicalSectorSize != DISKLIB_SECTOR_SIZE) {
        db.SetNumber(DDB_LOGICAL_SECTOR_SIZE, param.logicalSectorSize);
    }
    if (param.physicalSectorSize != DISKLIB_SECTOR_SIZE) {
        db.SetNumber(DDB_PHYSICAL_SECTOR_SIZE, param.physicalSectorSize);
    }
    const DiskLibCreateType type = plan->contents.createType;
    if ((type == DISKLIB_TYPE_MONOLITHIC_FLAT || type == DISKLIB_TYPE_KLFS) &&
        plan->extents.front().allocType == DISKLIB_ALLOC_ON_DEMAND) {
        db.Set(DDB_THIN_PROVISIONED, "1");
    }
    if (const char* adapter = DiskLib_AdapterTypeName(param.adapterType)) {
        db.Set(DDB_ADAPTER_TYPE, adapter);
    }
}

}  // namespace

DiskLibError DiskLibStartPlan(const DiskLibCreateParam& given, DiskLinkPlan* plan) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    *plan = {.param = given};
    DiskLibCreateParam& param = plan->param;
    if (!DiskLib_IsValidAdapterType(param.adapterType)) {
        Log("DISKLIB-LIB_CREATE   : Invalid adapter type (%d)\n", param.adapterType);
        return DISKLIB_INVAL;
    }
    if (const auto* custom = std::get_if<DiskLibCustomLayout>(&param.layout)) {
        param.capacity = 0;
        for (const DiskLibExtentCreateParam& extent : custom->extents) {
            param.capacity += extent.length;
        }
        if (param.path.empty() && !custom->extents.empty()) {
            param.path = custom->extents.front().path;
            plan->ownDescriptorFile = false;
        }
    }
    const std::optional<std::string> path =
        param.path.empty() || DiskLibIsURI(param.path) ? std::nullopt : File_FullPath(param.path);
    if (!path) {
        Log("DISKLIB-LINK  : %s: Could not get the full path for '%s'.\n", "DiskLinkGetBasePath",
            DiskLibPathForLog(param.path).c_str());
        return DISKLIB_INVAL;
    }
    param.path = *path;
    for (uint32_t* size : {&param.logicalSectorSize, &param.physicalSectorSize}) {
        *size = *size != 0 ? *size : DISKLIB_SECTOR_SIZE;
    }
    plan->contents.createType = DiskLib_LayoutCreateType(param.layout);
    plan->contents.encoding = Unicode_GetCurrentEncoding();
    plan->contents.encodingInHeader = true;
    if (!Unicode_EncodingInRange(plan->contents.encoding)) {
        Log("DISKLIB-LIB_CREATE   : %s : Current system encoding not supported.\n",
            "DiskLib_Create");
        return DISKLIB_ENCODING;
    }
    DISKLIB_TRY(CompleteCrypto(&param.crypto));
    return CompleteObjParams(&param, plan->contents.createType);
}

DiskLibError DiskLibPostCreate(DiskLinkPlan* plan, DiskLibProgressCallback progress) {
    DiskLibCreateParam& param = plan->param;
    const DiskLibCreateType type = plan->contents.createType;
    Log("DISKLIB-LIB_CREATE   : CREATE: Creating disk backed by '%s'\n",
        ObjTypeText(param.objParams->type));
    if (type != DISKLIB_TYPE_FULL_DEVICE && type != DISKLIB_TYPE_PARTITIONED_DEVICE) {
        DiskGeometry computed;
        if (param.capacity > INT64_MAX / DISKLIB_SECTOR_SIZE ||
            !DiskGeo_Compute(param.adapterType, param.capacity, &computed)) {
            Log("DISKLIB-LIB_CREATE   : Invalid disk size of %lu sectors specified\n",
                param.capacity);
            return DISKLIB_INVAL;
        }
        if (param.geometry.sectors == 0) {
            param.geometry = computed;
        }
    }
    plan->contents.cid = DISKLIB_CID_NEW_DISK;
    plan->contents.db.SetNumber(DDB_HW_VERSION, kNewDiskHWVersion);
    DISKLIB_TRY(DiskLibLayOut(plan));
    DiskLibDumpCreateParam(*plan);
    // No open would accept the disk.
    if (!SectorFormat_IsValid(param.capacity * DISKLIB_SECTOR_SIZE, param.logicalSectorSize,
                              param.physicalSectorSize)) {
        return DISKLIB_INVAL;
    }
    FillDatabase(plan);
    return DiskLibCreateLinks(plan, progress);
}

DiskLibError DiskLib_Create(const DiskLibCreateParam& param, DiskLibProgressCallback progress) {
    DiskLinkPlan plan;
    DISKLIB_TRY(DiskLibStartPlan(param, &plan));
    return DiskLibPostCreate(&plan, progress);
}

// ---- Kinds of storage ------------------------------------------------------------------------

bool DiskLib_IsCreateTypeSupported(DiskLibCreateType type, ObjLibType objType) {
    if (!DiskLib_IsValidCreateType(type)) {
        Log("DISKLIB-LIB_MISC   : Invalid create type (%d)\n", type);
        return false;
    }
    const bool klfsOrDelta = type == DISKLIB_TYPE_KLFS || type == DISKLIB_TYPE_KLFS_SPARSE;
    switch (objType) {
        case OBJTYPE_FILE:
            return type != DISKLIB_TYPE_ZELK_SPARSE;
        case OBJTYPE_KEMB:
            return klfsOrDelta || type == DISKLIB_TYPE_SESPARSE;
        case OBJTYPE_ZELK:
            return klfsOrDelta || type == DISKLIB_TYPE_ZELK_SPARSE;
        case OBJTYPE_VODA:
        case OBJTYPE_PMEM:
            return type == DISKLIB_TYPE_KLFS;
        default:
            return false;
    }
}

DiskLibError DiskLib_GetDefaultObjType(const std::string& path, DiskLibCreateType type,
                                       ObjLibType* objType) {
    *objType = OBJTYPE_INVALID;
    if (path.empty()) {
        Log("DISKLIB-LIB_MISC   : Cannot get default object type for empty path name\n");
        return DISKLIB_INVAL;
    }
    if (type == DISKLIB_TYPE_ZELK_SPARSE || DiskLib_CreateTypeIsDeviceBacked(type)) {
        *objType = type == DISKLIB_TYPE_ZELK_SPARSE ? OBJTYPE_ZELK : OBJTYPE_FILE;
        return DISKLIB_SUCCESS;
    }
    ObjLibType found;
    DISKLIB_TRY(
        DiskLib_MakeErrorFromObjLib(ObjLib_GetBackingObjType(DiskLibPathDirectory(path), &found)));
    if (!DiskLib_IsCreateTypeSupported(type, found)) {
        Log("DISKLIB-LIB_MISC   : %s is not supported on %s.\n", DiskLib_CreateTypeName(type),
            ObjTypeText(found));
        return DiskLib_IsValidCreateType(type) ? DISKLIB_NOTSUPPORTED : DISKLIB_INVAL;
    }
    *objType = found;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_CreateObjExtParams(const std::string& path, DiskLibCreateType type,
                                        ObjLibType objType,
                                        const std::optional<std::string>& policy,
                                        ObjLibExtParams* params) {
    if (!ObjLib_IsValidObjType(objType)) {
        DISKLIB_TRY(DiskLib_GetDefaultObjType(path, type, &objType));
    } else if (!DiskLib_IsCreateTypeSupported(type, objType)) {
        Log("DISKLIB-LIB_CREATE   : Object backing type '%s' not supported.\n",
            ObjTypeText(objType));
        return DISKLIB_NOTSUPPORTED;
    }
    return DiskLib_MakeErrorFromObjLib(
        ObjLib_CreateExtParams(path, objType, OBJCLASS_VDISK, 0, policy, nullptr, params));
}

bool DiskLibPolicyNamesFilters(std::string_view policy) {
    return StrUtil_TrimWhitespace(policy).starts_with('<') &&
           policy.find("<namespace>IOFILTERS</namespace>") != policy.npos;
}
