#include "lib/disklib/plugin/pluginExtent.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/plugin/diskPlugin.h"
#include "lib/mirraneMsg/jolError.h"

namespace {

constexpr uint32_t kDefaultHeads = 8;
constexpr uint32_t kDefaultSectors = 64;
constexpr std::chrono::microseconds kIdlePoll{200};

struct PluginExtent : DiskExtent {
    using DiskExtent::DiskExtent;
    ~PluginExtent() override {
        if (handle != nullptr) {
            Plugin().close(handle);
        }
    }

    const DiskLibPlugin& Plugin() const { return *reference.plugin; }

    DiskLibPluginRef reference;
    DiskLibPluginDiskInfo* handle = nullptr;
    std::atomic<uint32_t> pending = 0;  // requests; changed under the chain's lock
};

PluginExtent& AsPlugin(DiskExtent* extent) { return *static_cast<PluginExtent*>(extent); }

// A plug-in takes one buffer, so a request of several entries goes through one of its own.
struct Request {
    PluginExtent* extent;
    DiskLibIOCounter* counter;
    std::unique_ptr<IOVector> vector;
    std::vector<uint8_t> bounce;
};

void PluginExtentCompletionCB(void* data, uint64_t result) {
    const std::unique_ptr<Request> request(static_cast<Request*>(data));
    const IOVector& vector = *request->vector;
    if (result == JOL_OK && vector.read && !request->bounce.empty()) {
        IOV_ScatterFromBuffer(request->bounce.data(), request->bounce.size(),
                              {vector.entries, vector.numEntries});
    }
    const DiskChainLockScope scope(request->extent->lock);
    DiskLibIOCounter_Done(request->counter, vector.numBytes, DiskLib_MakeErrorFromPlugin(result));
    request->extent->pending--;
}

void PluginExtentRWv(DiskExtent* base, const DiskRoute&, const IOVector& vector,
                     DiskLibIOCounter* counter) {
    PluginExtent* const extent = &AsPlugin(base);
    auto* const request = new Request{extent, counter, IOV_Duplicate(&vector)};
    void* buffer = vector.entries[0].iov_base;
    if (vector.entries[0].iov_len < vector.numBytes) {
        request->bounce.resize(vector.numBytes);
        buffer = request->bounce.data();
        if (!vector.read) {
            IOV_GatherToBuffer({vector.entries, vector.numEntries}, buffer, vector.numBytes);
        }
    }
    extent->pending++;
    const uint64_t answer =
        extent->Plugin().io(extent->handle, vector.read, vector.startSector, vector.numSectors,
                            buffer, PluginExtentCompletionCB, request);
    if (answer != JOL_ASYNC) {
        PluginExtentCompletionCB(request, answer);
    }
}

// A plug-in may complete on a thread of its own, and has no call that waits for that.
bool PluginExtentPoll(DiskExtent* base) {
    const PluginExtent& extent = AsPlugin(base);
    const bool hadRequests = extent.pending != 0;
    while (extent.pending != 0) {
        if (extent.Plugin().poll == nullptr || extent.Plugin().poll(extent.handle) == 0) {
            std::this_thread::sleep_for(kIdlePoll);
        }
    }
    // The last completion has let go of the extent once the lock is free.
    const DiskChainLockScope scope(extent.lock);
    return hadRequests;
}

DiskLibError PluginExtentClose(DiskExtent* base) {
    PluginExtent& extent = AsPlugin(base);
    PluginExtentPoll(base);
    return DiskLib_MakeErrorFromPlugin(
        extent.Plugin().close(std::exchange(extent.handle, nullptr)));
}

DiskLibError PluginExtentGetInfo(DiskExtent* base, DiskExtentInfo* info) {
    info->fileName = AsPlugin(base).reference.rest;
    info->capacity = base->numSectors;
    info->kind = EXTENT_PLUGIN;
    return DiskLib_MakeErrorFromObjLib(ObjLib_GetExtParams(info->fileName, "", &info->objParams));
}

DiskLibError PluginExtentGetSpaceUsedInfo(DiskExtent* base, DiskExtentFileSpace* space) {
    *space = {AsPlugin(base).reference.rest, SectorsToBytes(base->numSectors)};
    return DISKLIB_SUCCESS;
}

const DiskExtentInterface kInterface = {
    .name = "plugin",
    .close = PluginExtentClose,
    .rwv = PluginExtentRWv,
    .getInfo = PluginExtentGetInfo,
    .poll = PluginExtentPoll,
    .getSpaceUsedInfo = PluginExtentGetSpaceUsedInfo,
};

bool IsComplete(const DiskLibPluginGeometry& geometry) {
    return geometry.cylinders != 0 && geometry.heads != 0 && geometry.sectors != 0;
}

DiskLibAdapterType KnownAdapter(uint32_t type) {
    return type == DISKLIB_ADAPTER_IDE || type == DISKLIB_ADAPTER_LSILOGIC
               ? DiskLibAdapterType{type}
               : DISKLIB_ADAPTER_BUSLOGIC;
}

void DiskLibPlugin_WriteGeometry(DiskLibPluginDiskInfo* info, DescriptorDB* db) {
    if (!IsComplete(info->geometry)) {
        info->geometry = {static_cast<uint32_t>(info->capacity / (kDefaultHeads * kDefaultSectors)),
                          kDefaultHeads, kDefaultSectors};
    }
    if (!IsComplete(info->biosGeometry)) {
        info->biosGeometry = info->geometry;
    }
    db->Set(DDB_ADAPTER_TYPE, DiskLib_AdapterTypeName(KnownAdapter(info->adapterType)));
    db->SetGeometry(DDB_GEOMETRY,
                    {info->geometry.cylinders, info->geometry.heads, info->geometry.sectors});
    db->SetGeometry(DDB_BIOS_GEOMETRY, {info->biosGeometry.cylinders, info->biosGeometry.heads,
                                        info->biosGeometry.sectors});
}

DiskLibPluginGeometry ReadGeometry(const DescriptorDB& db, const DiskLibGeometryNames& names) {
    const auto number = [&](const char* name) { return static_cast<uint32_t>(db.GetNumber(name)); };
    return {number(names.cylinders), number(names.heads), number(names.sectors)};
}

}  // namespace

DiskLibError DescriptorOpenPlugin(const std::string& path, const DiskExtentOpenParams& params,
                                  DescriptorContents* contents,
                                  std::unique_ptr<DiskExtent>* extent) {
    std::optional<DiskLibPluginRef> reference = DiskLibPlugin_FindForPath(path);
    if (!reference) {
        return DISKLIB_FILENOTFOUND;
    }
    const uint32_t flags =
        ((params.flags & OPEN_DIRECT) != 0 ? DISKLIB_PLUGIN_OPEN_DIRECT : 0u) |
        ((params.flags & OPEN_PARENT) == 0 ? DISKLIB_PLUGIN_OPEN_SINGLE_LINK : 0u) |
        ((params.flags & OPEN_RDONLY) != 0 ? DISKLIB_PLUGIN_OPEN_READ_ONLY : 0u);
    DiskLibPluginDiskInfo* info = nullptr;
    const uint64_t answer = reference->plugin->open(reference->rest.c_str(), flags, &info);
    if (answer != JOL_OK || info == nullptr) {
        return DiskLib_FirstError(DiskLib_MakeErrorFromPlugin(answer), DISKLIB_INVALIDDISK);
    }
    auto opened = std::make_unique<PluginExtent>(
        &kInterface, DiskExtentOpenParams{.flags = params.flags,
                                          .numSectors = info->capacity,
                                          .kind = EXTENT_PLUGIN_ATTACHED,
                                          .lock = params.lock});
    opened->reference = std::move(*reference);
    opened->handle = info;
    *extent = std::move(opened);

    contents->extents = {{EXTENT_PLUGIN_ATTACHED, ACCESS_RW, info->capacity, ""}};
    contents->createType = DISKLIB_TYPE_PLUGIN;
    contents->cid = info->contentID;
    if (info->virtualHWVersion != 0) {
        contents->db.SetNumber(DDB_HW_VERSION, info->virtualHWVersion);
    }
    DiskLibPlugin_WriteGeometry(info, &contents->db);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibPlugin_DBGet(DiskExtent* base, const std::string& name,
                                 std::optional<std::string>* value) {
    value->reset();
    const PluginExtent& extent = AsPlugin(base);
    if (extent.Plugin().dbGet == nullptr) {
        return DISKLIB_SUCCESS;
    }
    std::string bytes;
    const uint64_t answer = DiskLibPlugin_FillBuffer(
        [&](char* buffer, size_t size, size_t* needed) {
            return extent.Plugin().dbGet(extent.handle, name.c_str(), buffer, size, needed);
        },
        &bytes);
    if (answer == JOL_OK && !bytes.empty()) {
        *value = bytes.c_str();
    }
    return answer == JOL_E_DISK_KEY_NOTFOUND ? DISKLIB_SUCCESS
                                             : DiskLib_MakeErrorFromPlugin(answer);
}

DiskLibError DiskLibPlugin_DBSet(DiskExtent* base, const std::string& name,
                                 const std::string& value) {
    const PluginExtent& extent = AsPlugin(base);
    const auto set = extent.Plugin().dbSet;
    return DiskLib_MakeErrorFromPlugin(
        set != nullptr ? set(extent.handle, name.c_str(), value.c_str()) : JOL_E_NOT_SUPPORTED);
}

std::vector<std::string> DiskLibPlugin_DBListNames(DiskExtent* base) {
    const PluginExtent& extent = AsPlugin(base);
    const auto list = [&](char* buffer, size_t size, size_t* needed) {
        return extent.Plugin().listNames(extent.handle, buffer, size, needed);
    };
    std::vector<std::string> names;
    std::string bytes;
    if (extent.Plugin().listNames != nullptr && DiskLibPlugin_FillBuffer(list, &bytes) == JOL_OK) {
        for (size_t at = 0; at < bytes.size() && bytes[at] != '\0'; at += names.back().size() + 1) {
            names.emplace_back(bytes.c_str() + at);
        }
    }
    return names;
}

DiskLibError DiskLibPlugin_SetGeometry(DiskExtent* base, DescriptorDB* db) {
    const PluginExtent& extent = AsPlugin(base);
    uint64_t answer = JOL_OK;
    if (extent.Plugin().setGeometry != nullptr) {
        const uint32_t adapter =
            KnownAdapter(DiskLib_AdapterTypeFromName(db->GetText(DDB_ADAPTER_TYPE)));
        const DiskLibPluginGeometry geometry = ReadGeometry(*db, DDB_GEOMETRY);
        const DiskLibPluginGeometry biosGeometry = ReadGeometry(*db, DDB_BIOS_GEOMETRY);
        if (answer = extent.Plugin().setGeometry(extent.handle, adapter, geometry, biosGeometry);
            answer == JOL_OK) {
            extent.handle->adapterType = adapter;
            extent.handle->geometry = geometry;
            extent.handle->biosGeometry = biosGeometry;
        }
    }
    DiskLibPlugin_WriteGeometry(extent.handle, db);
    return DiskLib_MakeErrorFromPlugin(answer);
}
