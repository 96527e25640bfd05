#include "devices/parallel/parallel.h"

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "qev/main/device/device.h"

Device* Parallel_New(unsigned number) {
    auto* const port = new Device(Str_AsprintfOrPanic("parallel%u", number), &Device_DefaultOps);
    if (ConfigDB_GetBool(false, "%s.present", port->name.c_str())) {
        Warning("%s: parallel ports have no registers; the guest won't find this one.\n",
                port->name.c_str());
    }
    port->lock = Device_GetDefaultLock();
    Device_Register(port);
    return port;
}

void Parallel_EnablePort(Device*, uint16_t, uint32_t, ParallelMode) {}
void Parallel_DisablePort(Device*) {}
void Parallel_Reset(Device*) {}
