// Whether the firmware runs approved images only. Any thread, with the default device lock.
#pragma once

bool SecureBoot_IsEnabled();
