// The sections of a configuration file.
#pragma once

// Which part of an encrypted configuration file holds a value. Files that aren't encrypted have
// one section only and ignore it.
enum class CfgSection {
    Current,    // the one that the file uses where nobody names a section: normally the sealed one
    Plain,      // readable without the machine's keys
    Encrypted,  // sealed
};
