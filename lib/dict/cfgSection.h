// The sections of a configuration file.
#pragma once

// Which part of an encrypted configuration file holds a value. Files that aren't encrypted have
// one section only and ignore it.
enum class CfgSection {
    Current,    // wherever the key stands, else the section that the file writes by default
    Plain,      // readable without the machine's keys
    Encrypted,  // sealed
};
