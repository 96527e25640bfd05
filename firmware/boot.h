// Booting (INT 19h and 18h): the drives in the order that the machine's file asks for.
#pragma once

#include "firmware/services.h"

enum BootSetting : uint32_t {
    BOOT_SETTING_CLASSES = 0,     // a bit for each kind of drive that may boot
    BOOT_SETTING_ORDER = 1,       // a list
    BOOT_SETTING_DISK_ORDER = 2,  // a list
    BOOT_SETTING_RETRY_MS = 3,
};
// kNoAnswer when it isn't set, and behind the end of a list.
uint32_t Boot_GetSetting(BootSetting setting, uint32_t index = 0);

// Makes the first drive the next one.
void Boot_Restart();
// Loads the next drive that can boot, and makes the frame return into what was loaded. After the
// last drive it waits for a key or for the retry delay, and starts again.
ServiceResult Boot_TryNext(Frame* frame);

// Writes the El Torito packet of the CD that has booted.
void Boot_DescribeCD(uint8_t* packet);
