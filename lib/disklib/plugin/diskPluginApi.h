// What a disk plug-in is built against. The layout is fixed: plug-ins are built separately.
//
// A library exports DISKLIB_PLUGIN_ENTRY_POINT, a pointer to an array of pointers to its records
// that ends in a null. Results are JolError codes (lib/mirraneMsg/jolError.h).
#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

#define DISKLIB_PLUGIN_ENTRY_POINT "JolDiskLibPlugin_EntryPoint"
#define DISKLIB_PLUGIN_VERSION 1

extern "C" {

enum DiskLibPluginType : uint32_t {
    DISKLIB_PLUGIN_DISK = 0,
    DISKLIB_PLUGIN_NAS = 1,            // offloads work to a file server; its functions differ
    DISKLIB_PLUGIN_RESIDENT_DISK = 2,  // its library is never unloaded
};

enum DiskLibPluginOpenFlags : uint32_t {
    DISKLIB_PLUGIN_OPEN_DIRECT = 0x1,
    DISKLIB_PLUGIN_OPEN_SINGLE_LINK = 0x2,
    DISKLIB_PLUGIN_OPEN_READ_ONLY = 0x4,
};

struct DiskLibPluginGeometry {
    uint32_t cylinders;
    uint32_t heads;
    uint32_t sectors;
};

// The handle of an open disk points at this. It is the plug-in's; geometry is written back into it.
struct DiskLibPluginDiskInfo {
    uint64_t capacity;     // sectors of 512 bytes
    uint32_t adapterType;  // 1 "ide", 3 "lsilogic", else "buslogic"
    DiskLibPluginGeometry geometry;
    DiskLibPluginGeometry biosGeometry;
    uint32_t contentID;
    uint16_t virtualHWVersion;  // or 0
};

typedef void (*DiskLibPluginLogFn)(const char* format, va_list arguments);
// On any thread, once for each request that was answered with JOL_ASYNC.
typedef void (*DiskLibPluginDoneFn)(void* data, uint64_t result);

// A function that fills a buffer is first called without one. It then stores the size that it
// needs, and answers JOL_E_BUFFER_TOOSMALL.
struct DiskLibPlugin {
    uint32_t version;
    int32_t enable;  // a negative value hides the record
    uint32_t type;
    const char* name;  // of a disk plug-in, the scheme of its paths: "NAME://REST"

    // Only open, close and io are required.
    uint64_t (*init)(DiskLibPluginLogFn log, DiskLibPluginLogFn warning, DiskLibPluginLogFn panic);
    void (*exit)();
    uint64_t (*open)(const char* rest, uint32_t flags, DiskLibPluginDiskInfo** handle);
    uint64_t (*close)(DiskLibPluginDiskInfo* handle);
    uint64_t (*io)(DiskLibPluginDiskInfo* handle, uint8_t read, uint64_t startSector,
                   uint64_t numSectors, void* buffer, DiskLibPluginDoneFn done, void* data);
    // The path as it may be logged.
    uint64_t (*describe)(const char* rest, char* buffer, size_t size, size_t* needed);
    // Not 0 when requests have made progress.
    uint8_t (*poll)(DiskLibPluginDiskInfo* handle);
    // Names, each with its NUL, and an empty one.
    uint64_t (*listNames)(DiskLibPluginDiskInfo* handle, char* buffer, size_t size, size_t* needed);
    uint64_t (*dbGet)(DiskLibPluginDiskInfo* handle, const char* name, char* buffer, size_t size,
                      size_t* needed);
    uint64_t (*dbSet)(DiskLibPluginDiskInfo* handle, const char* name, const char* value);
    uint64_t (*setGeometry)(DiskLibPluginDiskInfo* handle, uint32_t adapterType,
                            DiskLibPluginGeometry geometry, DiskLibPluginGeometry biosGeometry);
};
}

static_assert(offsetof(DiskLibPluginDiskInfo, virtualHWVersion) == 40);
static_assert(offsetof(DiskLibPlugin, name) == 16 && offsetof(DiskLibPlugin, setGeometry) == 104);
