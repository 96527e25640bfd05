// Calls into the shared folders, for those who can't include the owner's own headers.
#pragma once

#include <string>
#include <vector>

// The names of the shared folders that stand for one of the guest's own ("desktop"). Main thread.
std::vector<std::string> HgfsSharePolicy_GetSharesWithTag(const std::string& tag);
