// The shared folders in the machine's configuration, for those who change them: the module "HGFS"
// and automation clients.
//
//     sharedFolder.maxNum          how many numbers to look at
//     sharedFolder0.present        there is a folder with this number
//     sharedFolder0.enabled        the guest sees it
//     sharedFolder0.guestName      under this name
//     sharedFolder0.hostPath       the host's directory; "~" and variables are expanded
//     sharedFolder0.readAccess, writeAccess, hostDefaultCase, followSymlinks, shareTags, expiration
//
// A folder keeps its number, so the list may have holes. Every change is written and published at
// once, which the server then follows (sharePolicy.h). Main thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct SharedFolder {
    uint32_t number = 0;
    std::string guestName;
    std::string hostPath;
    bool mayWrite = false;
};

// Those that are present, in the order of their numbers.
std::vector<SharedFolder> SharedFolder_List();
// The case of ASCII letters doesn't count.
std::optional<SharedFolder> SharedFolder_Find(const std::string& guestName);

// Writes the folder, enabled and readable, over the one with its number. False when the number is
// too high.
bool SharedFolder_Set(const SharedFolder& folder);
// The same under the first free number.
bool SharedFolder_Add(SharedFolder folder);
void SharedFolder_Remove(uint32_t number);
