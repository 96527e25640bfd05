// vmmon, as a device: the process opens it, makes requests (vmmon/requests.h), maps memory from
// it and closes it.
//
// Behind it is an engine (vmmon/engine.h), which "monitor.virtual_exec" chooses when the device
// is first opened: "automatic" takes the host's KVM if that opens and the software processor if
// not, "software" and "hardware" take only the one. "monitor.virtual_compile" tells the software
// processor what to compile: "automatic" is the code that runs often, "always" all of it and "off"
// none. Without an engine vmmon answers every request that needs no guest; only the machine can't
// be created.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>

// All slots are filled and may be called on any thread. -1 (`map`: MAP_FAILED) with errno is a
// failure.
struct VMMonDeviceOps {
    int (*open)(const char* node);  // `node` is for messages and other devices: there is one layer
    long (*request)(int fd, unsigned number, uintptr_t argument);
    void* (*map)(int fd, size_t bytes,
                 off_t offset);  // readable, writable, shared; munmap frees it
    int (*close)(int fd);
};

extern const VMMonDeviceOps vmmonDeviceKVM;

// Of the engine that was chosen last.
bool VMMonDevice_IsSoftware();
// Its guests stop at breakpoints of the debug registers.
bool VMMonDevice_HasBreakpoints();
