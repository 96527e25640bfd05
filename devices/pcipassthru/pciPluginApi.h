// What a PCI device plug-in and this process call of each other. Plug-ins are built apart from it:
// these are C types in a fixed order.
//
// The plug-in is the library "libqev-vmiop.so" with the entry point "VMIOP_InitModule"
// (lib/misc/host/pluginLdrApi.h). It offers PCI_PLUGIN_VMIOP_ID; each device that the machine is
// configured with is attached through it. The process offers the other tables.
//
// The plug-in's functions are called on the threads of virtual CPUs and on the main one. Accesses
// come with the device's lock held.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

struct MsgList;
struct MXUserCondVar;
struct MXUserRecLock;
struct PCIPluginDevice;
struct PCIPluginFunction;  // of the device
struct PCIPluginRegion;    // registers or memory that the guest sees

extern "C" {

enum PCIPluginStatus : int {
    PCI_PLUGIN_SUCCESS = 0,
    PCI_PLUGIN_BAD_ARGUMENT = 1,
    PCI_PLUGIN_NOT_AVAILABLE = 2,
    PCI_PLUGIN_OUT_OF_RANGE = 6,  // or of resources
};

// ---- The plug-in's ----

enum PCIPluginSpace : int {
    PCI_PLUGIN_CONFIG = 0,
    PCI_PLUGIN_PORTS = 1,
    PCI_PLUGIN_MEMORY = 2,
};
// An access that the plug-in has asked to see. `offset` is a configuration register, or the port or
// guest-physical address.
typedef void (*PCIPluginAccessFn)(void* context, bool write, int space, uint64_t offset,
                                  uint32_t length, void* data, uint32_t* result);

enum PCIPluginStateChange : int {
    PCI_PLUGIN_STOPPING = 2,  // the machine is about to be saved
    PCI_PLUGIN_RESUMED = 3,
};
typedef void (*PCIPluginResetFn)(void* context);
typedef void (*PCIPluginPowerOffFn)(void* context, uint32_t adapter);
// The process is ending: must neither wait nor fail.
typedef void (*PCIPluginPanicFn)(void* context);
// Fills the buffer with the next piece of the device's state.
typedef bool (*PCIPluginSaveFn)(void* context, void* buffer, uint64_t size, bool* more,
                                uint64_t* length);
typedef bool (*PCIPluginRestoreFn)(void* context, uint32_t adapter, const void* data, uint64_t size,
                                   int final);
// `stagingSize`: how many bytes of state the machine's configuration expects.
typedef bool (*PCIPluginStateFn)(void* context, int change, uint64_t stagingSize);

#define PCI_PLUGIN_VMIOP_ID "com.zorvan.plugin.PluginLdrVmiop@1"
struct PCIPluginVmiop {
    // False, with messages, when the device can't be.
    bool (*attach)(const char* name, PCIPluginDevice* device, const char* vgpuType,
                   MsgList* messages);
};

// ---- The process's ----

#define PCI_PLUGIN_CORE_ID "com.zorvan.plugin.PCIPluginApiCore@1"
struct PCIPluginApiCore {
    void (*log)(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));
    void (*logV)(int level, const char* format, va_list arguments);
    void (*panic)(const char* format, ...) __attribute__((format(printf, 1, 2)));
    void* (*malloc)(size_t size);
    void* (*calloc)(size_t count, size_t size);
    void* (*realloc)(void* memory, size_t size);
    void (*free)(void* memory);
    void (*appendMessage)(MsgList* list, const char* format, ...)
        __attribute__((format(printf, 2, 3)));
    int32_t (*getVMId)(void);
    void* (*getConfig)(void);   // the configuration's root
    uint64_t (*getTime)(void);  // in ticks
    uint64_t (*ticksToUs)(uint64_t ticks);
};

#define PCI_PLUGIN_SYNC_ID "com.zorvan.plugin.PCIPluginApiSync@1"
struct PCIPluginApiSync {
    MXUserRecLock* (*createLock)(const char* name, uint32_t rank);
    void (*acquireLock)(MXUserRecLock* lock);
    bool (*tryAcquireLock)(MXUserRecLock* lock);
    void (*releaseLock)(MXUserRecLock* lock);
    void (*destroyLock)(MXUserRecLock* lock);
    bool (*isHoldingLock)(MXUserRecLock* lock);
    MXUserCondVar* (*createCondVar)(MXUserRecLock* lock);
    void (*wait)(MXUserRecLock* lock, MXUserCondVar* condVar, uint32_t ms);
    void (*signal)(MXUserCondVar* condVar);
    void (*broadcast)(MXUserCondVar* condVar);
    void (*destroyCondVar)(MXUserCondVar* condVar);
    uint64_t (*getThreadId)(void);
    bool (*createThread)(void (*function)(void* data), void* data, const char* name, uint64_t* id);
    void (*destroyThread)(uint64_t id);
    void* reserved[2];
};

#define PCI_PLUGIN_DEVICE_ID "com.zorvan.plugin.PCIPluginApiDevice@1"
// Functions without another meaning return a PCIPluginStatus.
struct PCIPluginApiDevice {
    void (*setCallbacks)(PCIPluginDevice* device, void* context, PCIPluginResetFn reset,
                         PCIPluginPowerOffFn powerOff, PCIPluginPanicFn panic, PCIPluginSaveFn save,
                         PCIPluginRestoreFn restore, PCIPluginStateFn stateChange);
    void* (*getContext)(PCIPluginDevice* device);
    const char* (*getConfigPrefix)(PCIPluginDevice* device);  // of the plug-in's own settings
    // 1 when the device needs no graphics processor of the host, else 0: there is none to give.
    int (*reservePassthru)(PCIPluginDevice* device, const char* vgpuType, void* hostData,
                           MsgList* messages);
    int (*registerPciDevice)(void* unused, bool express, PCIPluginDevice* device,
                             PCIPluginFunction** function);
    // `config` holds the function's configuration space, `size` bytes, and stays the plug-in's.
    int (*registerPciFunction)(PCIPluginFunction* function, uint32_t number, uint32_t size,
                               void* config, PCIPluginAccessFn access, void* context);
    int (*freePciDevice)(PCIPluginFunction* function);
    int (*unmapGuestMemoryPage)(void* handle);
    // Memory regions are created while the machine powers on, six at most. Without `access`, and
    // for registers that aren't forwarded, the guest reaches the region's memory.
    int (*createGuestRegion)(uint64_t size, PCIPluginAccessFn access, void* context, int space,
                             PCIPluginDevice* device, PCIPluginRegion** region);
    int (*createGuestRegionPassthru)(uint64_t hostAddress, uint64_t length, PCIPluginDevice* device,
                                     PCIPluginRegion** region);
    void* (*getRegionMemory)(PCIPluginRegion* region);
    int (*mapRegion)(PCIPluginRegion* region, uint64_t base);  // all ones: unmaps it
    int (*freeRegion)(PCIPluginRegion* region);
    int (*mapRegionPages)(PCIPluginRegion* region, uint64_t hostAddress, void* memory,
                          uint64_t length, uint64_t guestAddress, int map);
    int (*setIntx)(PCIPluginFunction* function, uint32_t unused, int level);
    int (*sendMsi)(PCIPluginFunction* function, uint64_t address, uint32_t data);
    int (*pinToPassthru)(PCIPluginDevice* device, const uint64_t* pages, uint64_t* results,
                         uint32_t count);
    int (*noOp)(void);
    // Which registers, in dwords, the plug-in wants to see: bit 0 of `flags` reads, bit 1 writes.
    int (*configureIOAccess)(PCIPluginRegion* region, uint32_t flags, uint32_t first,
                             uint32_t count);
    int (*configurePCIAccess)(PCIPluginFunction* function, uint32_t flags, uint32_t first,
                              uint32_t count);
    int (*getDirectRegisterCount)(PCIPluginRegion* region, uint32_t* count);
    // A register of a memory region whose value the plug-in keeps up to date at `*value`, so that
    // reads of it don't leave the monitor. `index` all ones: none any more.
    int (*setDirectRegister)(PCIPluginRegion* region, uint32_t slot, uint32_t index,
                             uint32_t** value);
    int (*rwGuestMemory)(PCIPluginDevice* device, uint64_t address, size_t length, void* buffer,
                         bool write);
    int (*mapGuestMemoryPage)(PCIPluginDevice* device, uint64_t address, bool write, void** page,
                              void** handle);
    void (*registerThread)(void);  // before a thread of the plug-in's reaches guest memory
    void (*unregisterThread)(void);
    void* reserved[2];
};

#define PCI_PLUGIN_MKS_ID "com.zorvan.plugin.PCIPluginApiMks@1"
// Whether anybody wants the displays. With the device's lock held.
typedef void (*PCIPluginDisplayFn)(PCIPluginDevice* device, int enable, int unused);
struct PCIPluginDisplay {
    uint32_t width;  // in pixels; 0: there is no such display any more
    uint32_t height;
    uint32_t pitch;  // in bytes
    uint32_t bytesPerPixel;
    uint32_t format;  // SVGA3dFormat
    uint32_t reserved;
    const void* pixels;  // stay there until the next call for the display has returned
};
struct PCIPluginApiMks {
    // Without a function the device gives its displays up.
    int (*setDisplayCallback)(PCIPluginDevice* device, PCIPluginDisplayFn function);
    // A display, 0 to 3, has a new picture; null: it is gone.
    int (*setDisplay)(uint32_t display, const PCIPluginDisplay* picture);
    int (*noOp)(void);
};
}
