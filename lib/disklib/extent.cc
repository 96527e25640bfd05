// The calls through a format's table, and what its null slots stand for.
#include "lib/disklib/extent.h"

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/common/extentFormats.h"

namespace {

constexpr std::pair<DescriptorExtentKind, const DiskExtentInterface*> kFormats[] = {
    {EXTENT_SPARSE, &sparseExtentInterface},
    {EXTENT_FLAT, &flatExtentInterface},
    {EXTENT_ZERO, &zeroExtentInterface},
    {EXTENT_KLFS, &klfsExtentInterface},
    {EXTENT_VPCSPARSE, &vpcSparseExtentInterface},
    {EXTENT_VPCFLAT, &vpcFlatExtentInterface},
    {EXTENT_VHDX, &vhdxExtentInterface},
    {EXTENT_NBD, &nbdExtentInterface},
    {EXTENT_THIRDPARTY, &backupExtentInterface},
    {EXTENT_LEGACYKLFS, &clusterExtentInterface},
    {EXTENT_KLFSSPARSE, &clusterExtentInterface},
    {EXTENT_KLFSRDM, &clusterExtentInterface},
    {EXTENT_KLFSRAW, &clusterExtentInterface},
    {EXTENT_LEGACYKLFSSPARSE, &clusterExtentInterface},
    {EXTENT_LEGACYKLFSRDM, &clusterExtentInterface},
    {EXTENT_SESPARSE, &clusterExtentInterface},
    {EXTENT_ZELKSPARSE, &clusterExtentInterface},
};

// For a kind without a format every slot is null.
const DiskExtentInterface& FormatOf(DescriptorExtentKind kind) {
    static constexpr DiskExtentInterface none = {};
    const DiskExtentInterface* const format = DiskExtent_InterfaceOfKind(kind);
    return format != nullptr ? *format : none;
}

// Calls a slot; `absent` is the answer of a null one.
template <typename Result, typename Slot, typename... Arguments>
Result Call(DiskExtent* extent, Slot DiskExtentInterface::*slot, Result absent,
            Arguments&&... arguments) {
    const Slot function = extent->interface->*slot;
    return function != nullptr ? function(extent, std::forward<Arguments>(arguments)...) : absent;
}

template <typename Result, typename Slot, typename... Arguments>
Result CallLocked(DiskExtent* extent, Slot DiskExtentInterface::*slot, Result absent,
                  Arguments&&... arguments) {
    const DiskChainLockScope scope(extent->lock);
    return Call(extent, slot, absent, std::forward<Arguments>(arguments)...);
}

void ForwardWithoutParent(const DiskRoute& route, DiskExtent* extent, const IOVector& piece,
                          DiskLibIOCounter* counter, DiskPieceSource source) {
    if (source == DiskPieceSource::Extent || !piece.read) {
        DiskExtent_RWv(extent, route, piece, counter);
    } else {
        IOV_Zero(&piece);
        DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
    }
}

}  // namespace

const DiskRoute diskRouteWithoutParent = {.forward = ForwardWithoutParent};

const DiskExtentInterface* DiskExtent_InterfaceOfKind(DescriptorExtentKind kind) {
    for (const auto& [formatKind, format] : kFormats) {
        if (formatKind == kind) {
            return format;
        }
    }
    return nullptr;
}

// ---- Opening and closing ------------------------------------------------------------------------

DiskLibError DiskExtent_Open(const DiskExtentOpenParams& params, std::string_view line,
                             const std::string& descriptorDir,
                             std::unique_ptr<DiskExtent>* extent) {
    extent->reset();
    const auto open = FormatOf(params.kind).open;
    return open != nullptr ? open(params, line, descriptorDir, extent) : DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskExtent_Close(std::unique_ptr<DiskExtent> extent) {
    return Call(extent.get(), &DiskExtentInterface::close, DISKLIB_SUCCESS);
}

// ---- Requests -----------------------------------------------------------------------------------

void DiskExtent_IssueIO(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                        DiskLibIOCounter* counter) {
    const DiskChainLockScope scope(extent->lock);
    if (!RangeLiesWithin(request.startSector, request.numSectors, extent->numSectors)) {
        DiskLibIOCounter_Done(counter, request.numBytes, DISKLIB_OUTOFRANGE);
    } else if (request.numSectors == 0) {
        return;
    } else if (extent->interface->issueIO != nullptr) {
        extent->interface->issueIO(extent, route, request, counter);
    } else {
        route.forward(route, extent, request, counter, DiskPieceSource::Extent);
    }
}

void DiskExtent_RWv(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                    DiskLibIOCounter* counter) {
    const DiskChainLockScope scope(extent->lock);
    if (!RangeLiesWithin(request.startSector, request.numSectors, extent->numSectors)) {
        DiskLibIOCounter_Done(counter, request.numBytes, DISKLIB_OUTOFRANGE);
    } else if ((extent->flags & OPEN_NOIO) != 0) {
        DiskLibIOCounter_Done(counter, request.numBytes, DISKLIB_NOIO);
    } else if (!request.read && (extent->flags & OPEN_RDONLY) != 0) {
        DiskLibIOCounter_Done(counter, request.numBytes, DISKLIB_RDONLY);
    } else if (request.numSectors != 0) {
        extent->interface->rwv(extent, route, request, counter);
    }
}

bool DiskExtent_Poll(DiskExtent* extent) { return Call(extent, &DiskExtentInterface::poll, false); }

DiskLibError DiskExtent_Sync(DiskExtent* extent) {
    return Call(extent, &DiskExtentInterface::sync, DISKLIB_SUCCESS);
}

DiskLibError DiskExtent_SetIOMode(DiskExtent* extent, uint32_t mode) {
    return Call(extent, &DiskExtentInterface::setIOMode, DISKLIB_SUCCESS, mode);
}

void DiskExtent_RestoreIOMode(DiskExtent* extent) {
    if (extent->interface->restoreIOMode != nullptr) {
        const DiskChainLockScope scope(extent->lock);
        extent->interface->restoreIOMode(extent);
    }
}

// ---- Creation -----------------------------------------------------------------------------------

DiskLibError DiskExtent_CheckCreateParam(const DiskLibExtentCreateParam& entry) {
    const DiskExtentInterface* const format = DiskExtent_InterfaceOfKind(entry.kind);
    if (format == nullptr) {
        return DISKLIB_INVAL;
    }
    return format->checkCreateParam != nullptr ? format->checkCreateParam(entry) : DISKLIB_SUCCESS;
}

bool DiskExtent_SpaceNeededForCreate(const DiskLibExtentCreateParam& entry,
                                     DiskLibSpaceNeededList* tally) {
    const auto add = FormatOf(entry.kind).spaceNeededForCreate;
    return add == nullptr || add(entry, tally);
}

DiskLibError DiskExtent_Create(DiskLibExtentCreateParam* entry,
                               const std::shared_ptr<CryptoDataKey>& dataKey, uint64_t startSector,
                               DiskLibProgress* progress) {
    const DiskLibError error = DiskExtent_CheckCreateParam(*entry);
    const auto create = FormatOf(entry->kind).create;
    return DiskLib_Failed(error) || create == nullptr
               ? error
               : create(entry, dataKey, startSector, progress);
}

std::string DiskExtent_CreateExtentLine(const DiskLibExtentCreateParam& entry,
                                        const std::string& descriptorDir) {
    const auto compose = FormatOf(entry.kind).createExtentLine;
    return compose != nullptr ? compose(entry, descriptorDir) : "";
}

uint64_t DiskExtent_GetDescriptorOffset(const DiskLibExtentCreateParam& entry) {
    const auto get = FormatOf(entry.kind).getDescriptorOffset;
    return get != nullptr ? get(entry) : 0;
}

// ---- Information --------------------------------------------------------------------------------

DiskLibError DiskExtent_GetInfo(DiskExtent* extent, DiskExtentInfo* info) {
    *info = {.access = extent->access};
    return CallLocked(extent, &DiskExtentInterface::getInfo, DISKLIB_NOTSUPPORTED, info);
}

void DiskExtent_SetInfo(DiskExtent* extent, const DiskExtentInfo& info) {
    if (extent->interface->setInfo != nullptr) {
        const DiskChainLockScope scope(extent->lock);
        extent->interface->setInfo(extent, info);
    }
}

DiskLibError DiskExtent_GetLegacyInfo(DiskExtent* extent, DescriptorLegacyInfo* info) {
    *info = {};
    return CallLocked(extent, &DiskExtentInterface::getLegacyInfo, DISKLIB_NOTSUPPORTED, info);
}

DiskLibError DiskExtent_SetLegacyInfo(DiskExtent* extent, const DescriptorLegacyInfo& info) {
    return CallLocked(extent, &DiskExtentInterface::setLegacyInfo, DISKLIB_NOTSUPPORTED, info);
}

DiskLibError DiskExtent_GetSizeInfo(DiskExtent* extent, DiskExtentSizeInfo* sizes) {
    *sizes = {.flags = extent->interface->getSizeInfo == nullptr ? UINT32_MAX : 0};
    return CallLocked(extent, &DiskExtentInterface::getSizeInfo, DISKLIB_SUCCESS, sizes);
}

DiskLibError DiskExtent_GetSpaceUsedInfo(DiskExtent* extent, DiskExtentFileSpace* space) {
    *space = {};
    return CallLocked(extent, &DiskExtentInterface::getSpaceUsedInfo, DISKLIB_SUCCESS, space);
}

DiskLibError DiskExtent_GetFragmentation(DiskExtent* extent, uint32_t* fragmented,
                                         uint32_t* allocated) {
    *fragmented = 0;
    *allocated = 0;
    return CallLocked(extent, &DiskExtentInterface::getFragmentation, DISKLIB_SUCCESS, fragmented,
                      allocated);
}

std::optional<uint64_t> DiskExtent_GetAllocatedSectors(DiskExtent* extent) {
    return CallLocked(extent, &DiskExtentInterface::getAllocatedSectors,
                      std::optional<uint64_t>(0));
}

DiskLibError DiskExtent_GetAllocatedSectorChunks(DiskExtent* extent, uint64_t chunkSectors,
                                                 uint64_t start, uint64_t count,
                                                 uint64_t bitmapSector, BitVector* bitmap) {
    if (chunkSectors == 0 || !RangeLiesWithin(start, count, extent->numSectors)) {
        return DISKLIB_INVAL;
    }
    if (extent->interface->getAllocatedSectorChunks == nullptr || count == 0) {
        ExtentChunkMarker{chunkSectors, start, count, bitmapSector, bitmap}.Mark(start, count);
        return DISKLIB_SUCCESS;
    }
    const DiskChainLockScope scope(extent->lock);
    return extent->interface->getAllocatedSectorChunks(extent, chunkSectors, start, count,
                                                       bitmapSector, bitmap);
}

// ---- Upkeep -------------------------------------------------------------------------------------

DiskLibError DiskExtent_Defragment(DiskExtent* extent, DiskLibProgress* progress,
                                   const std::string& temporaryDir) {
    return Call(extent, &DiskExtentInterface::defragment, DISKLIB_SUCCESS, progress, temporaryDir);
}

DiskLibError DiskExtent_BeginShrink(DiskExtent* extent, DiskLibProgress* progress, bool hasParent,
                                    uint32_t mode, const std::string& temporaryDir,
                                    std::unique_ptr<DiskExtentShrink>* shrink) {
    shrink->reset();
    return Call(extent, &DiskExtentInterface::beginShrink, DISKLIB_SUCCESS, progress, hasParent,
                mode, temporaryDir, shrink);
}

DiskLibError DiskExtentShrink_Run(DiskExtentShrink* shrink) {
    bool done = false;
    DiskLibError error = shrink->Advance(&done);
    while (!DiskLib_Failed(error) && !done) {
        if (error = shrink->Work(); !DiskLib_Failed(error)) {
            error = shrink->Advance(&done);
        }
    }
    return error;
}

DiskLibError DiskExtent_ShrinkCancel(DiskExtent* extent) {
    return CallLocked(extent, &DiskExtentInterface::shrinkCancel, DISKLIB_SUCCESS);
}

DiskLibError DiskExtent_InvalidateGrains(DiskExtent* extent, uint64_t chunkSectors,
                                         DiskLibProgress* progress, const BitVector* unusedChunks) {
    return chunkSectors == 0 ? DISKLIB_INVAL
                             : Call(extent, &DiskExtentInterface::invalidateGrains, DISKLIB_INVAL,
                                    chunkSectors, progress, unusedChunks);
}

DiskLibError DiskExtent_Check(DiskExtent* extent, DiskCheckDepth depth, DiskCheckSummary* summary,
                              std::unique_ptr<DiskExtentProblems>* problems) {
    problems->reset();
    return CallLocked(extent, &DiskExtentInterface::check, DISKLIB_SUCCESS, depth, summary,
                      problems);
}

DiskLibError DiskExtent_Repair(DiskExtent* extent, const DiskExtentProblems& problems) {
    return CallLocked(extent, &DiskExtentInterface::repair, DISKLIB_SUCCESS, problems);
}
