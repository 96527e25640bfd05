// The module "ToolsInstallManager", in which clients see the installation of the guest's tools and
// ask for it. Main thread.
#pragma once

#include <functional>
#include <string>

#include "lib/toolsversion/toolsVersion.h"
#include "qev/calls/tools.h"

struct Device;
struct ToolsInstallManagerFields;

// The device that stands for the module while there is a machine; null afterwards.
void ToolsInstallManager_SetDevice(Device* device);
// Changes the fields under the device's lock and publishes them. Does nothing without a device.
void ToolsInstallManager_ChangeFields(
    const std::function<void(ToolsInstallManagerFields* fields)>& change);

// Also kept in the machine's configuration.
void ToolsInstallManager_SetLastError(ToolInstallError error);
int32_t ToolsInstallManager_BumpUpdateCounter();
// Makes the file in which clients keep what they know of the tools, if there is none.
void ToolsInstallManager_PublishManifest(const std::string& manifest, ToolsVersionStatus status,
                                         bool afterInstallation);
