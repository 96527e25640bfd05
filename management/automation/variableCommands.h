// Reading and writing variables for management clients: those of the machine's configuration, and
// those that are kept for the guest ("guestinfo.NAME"). Main thread.
#pragma once

#include <string>

#include "lib/mirraneMsg/jolError.h"

// A variable that isn't there reads as the empty text, and so do passwords and keys. Where a value
// waits for the next power-on, clients read that one: they have written it. So a drive that the
// guest has only until then, such as a backup's, reads as absent.
[[nodiscard]] JolError VMAutomation_GetConfig(const std::string& name, std::string* value);
// Changes the configuration, or this run's value where there is one. JOL_E_INVALID_ARG when its
// rules refuse that, and for variables of the guest.
[[nodiscard]] JolError VMAutomation_SetConfig(std::string name, const std::string& value);

// Without the "guestinfo.".
[[nodiscard]] JolError VMAutomation_ReadGuestVariable(const std::string& name, std::string* value);
[[nodiscard]] JolError VMAutomation_WriteGuestVariable(const std::string& name,
                                                       const std::string& value);
