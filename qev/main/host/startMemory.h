// The memory that every start of the process needs: its code, and the first of its heap.
//
// On a virtual host a fault for each of these pages takes a fifth of a start.
#pragma once

// Brings it in at once. To be called first of all, while there is only one thread.
void StartMemory_BringIn();
