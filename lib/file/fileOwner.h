// Whose the files are that root makes for another user's machine.
//
// Root may run a machine that belongs to an ordinary user. What it makes in that user's own
// directories, such as a suspended state or a snapshot's disk, then belongs to him, so that he can
// go on with the machine himself. Whoever runs his own machine has no need of this.
#pragma once

#include <string>

// Names the machine by its configuration file. Called before other threads make files.
void FileOwner_SetMachine(const std::string& configPath);

// Gives an open file to the machine's owner, if it is new and in a directory of his. Keeps errno.
void FileOwner_Give(int fd);
