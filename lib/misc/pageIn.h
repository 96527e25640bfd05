// Brings the pages of memory in before their first use.
//
// The host provides a page when it is first touched, with a fault for each. On a virtual host a
// fault takes longer than all else that is done with a new page; one call for many takes a
// twentieth of their faults. So this is for memory that is surely used as a whole, and at once.
//
// Nothing depends on success: pages that are missing afterwards come in by their faults.
#pragma once

#include <cstddef>

// The memory keeps its contents.
void PageIn_ForWriting(void* memory, size_t bytes);
// Private memory stays shared with its file until it is written to.
void PageIn_ForReading(const void* memory, size_t bytes);
