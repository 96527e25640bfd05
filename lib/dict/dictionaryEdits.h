// What somebody has made of a file while a program holds its dictionary (dictionaryMerge.cc).
//
// Whoever writes the dictionary keeps the lines that were edited, unless the program has changed
// the same names. The dictionary goes on with the values that it had: edits count from the next
// load on.
#pragma once

#include <optional>
#include <string>

#include "lib/dict/dictionary.h"

// Reads what others have put into the file, as a write does first.
void Dictionary_TakeEdits(Dictionary* dict, const std::string& path);

// What the file says of the name, or will say behind the next write. Empty without a line, and for
// the sealed section.
std::optional<std::string> Dictionary_GetFileText(const Dictionary* dict,
                                                  const DictionaryName& name);
// Whether the program has changed or removed the value, so that the next write does it in the file.
bool Dictionary_IsChanged(const Dictionary* dict, const DictionaryName& name);

// If somebody has edited the name's line, the next write gives it the dictionary's value again, or
// removes it.
void Dictionary_OverruleEdit(Dictionary* dict, const std::string& path, const DictionaryName& name);
