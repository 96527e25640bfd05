// Data that the program carries in sections of its own file.
#pragma once

#include <string>

// Reads a section, inflated where it is compressed. False when the program has none of that name.
[[nodiscard]] bool VMLoader_LoadSection(const std::string& name, std::string* contents);
