// The texts of system error numbers.
//
// A text is made once and kept as long as the process, so that it can be printed and passed on
// without a copy, and recognised by its address. Thread-safe.
#pragma once

#include <cstddef>

// Never null. Leaves errno alone.
const char* Err_ErrnoToString(int errorNumber);
const char* Err_LastErrnoString();  // of errno

// The number whose text has exactly this address, else -1: how messages record errors, which other
// readers then see in their own language.
int Err_StringToErrno(const char* text);

// The host's text, in `buffer` or in the host's own storage.
const char* Err_Strerror(int errorNumber, char* buffer, size_t size);
