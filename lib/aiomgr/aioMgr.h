// Managers of asynchronous disk I/O, by name.
//
// So far the registry's start and end.
#pragma once

// Counted: each start has its end. The first one registers the manager "Simple". True.
bool AIOMgr_Init();
void AIOMgr_Exit();
