// Calls into the shared folders, for those who can't include the owner's own headers.
#pragma once

#include <string>
#include <vector>

// The names of the shared folders that stand for one of the guest's own ("desktop"). Main thread.
std::vector<std::string> HgfsSharePolicy_GetSharesWithTag(const std::string& tag);

// Whether a request of the guest has been waiting for the host's files for a second. A pause of the
// machine would wait for it, too, and in the end let it fail. Any thread.
bool GuestWork_IsLate();
