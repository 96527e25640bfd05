// The memory that the process and the monitor both address, variable by variable.
#pragma once

#include <cstddef>

// The machine's variable of that name, zeroed when the machine powers on and valid until it powers
// off. `size` is the variable's exact size; another size, or an unknown name, ends the process.
// Any thread.
void* SharedArea_GetPerVM(const char* name, size_t size);
