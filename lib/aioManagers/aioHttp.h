// The manager "Http": reads files of web servers. The path is an http or https URL.
//
// Handles of one server share its connections, of which there are one or two. Writes are refused;
// ioctls, Truncate and Sync aren't supported. Completions run in the poll loop of the main class,
// or on a thread that waits for any handle of the same server.
//
// Who needs the manager registers it (AIOMgr_AddMgr).
#pragma once

struct AIOMgrInterface;

extern const AIOMgrInterface gHttpAIOMgr;
