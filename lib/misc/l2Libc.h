// The heap and string functions of the monitor's linker, which can be diverted to a private arena.
//
// The diversion is on between L2Libc_BeginUse and L2Libc_EndUse while it is enabled; otherwise
// every call goes to the process heap and the ordinary function. Blocks of the arena aren't
// aligned. An arena that is full ends the process. Arena and switches belong to the one thread that
// links; no other thread may make these calls while the diversion is on.
#pragma once

#include <cstddef>

// Makes the caller's block the arena. The caller frees it after L2Libc_ExitArena.
void L2Libc_InitArena(void* block, size_t size);
void L2Libc_ExitArena();
void L2Libc_SetEnabled(bool enabled);
void L2Libc_BeginUse();
void L2Libc_EndUse();

[[nodiscard]] void* L2Libc_Malloc(size_t size);  // null for size 0 in the arena
[[nodiscard]] void* L2Libc_Calloc(size_t count, size_t size);
// A block stays where it came from, whatever the switches say.
[[nodiscard]] void* L2Libc_Realloc(void* block, size_t size);
void L2Libc_Free(void* block);
[[nodiscard]] char* L2Libc_Strdup(const char* string);  // null for null

int L2Libc_Strcmp(const char* a, const char* b);
int L2Libc_Strncmp(const char* a, const char* b, size_t length);
// Ends the process when the string doesn't fit the buffer. Returns the buffer.
char* L2Libc_Strcpy(char* buffer, const char* string, size_t size);
void* L2Libc_Bsearch(const void* key, const void* array, size_t count, size_t elementSize,
                     int (*compare)(const void* key, const void* element));
