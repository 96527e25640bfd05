// Sections of the program's own file that are read while it runs: they are never loaded with it.
#pragma once

#include <cstddef>
#include <optional>
#include <string>

// The contents of the section, inflated when it is stored compressed (its entry size is then the
// inflated size). Empty when the file can't be read, has no such section, or holds it damaged. Main
// thread.
std::optional<std::string> VMLoader_LoadSection(const std::string& name);
