// Host calls that return records of texts: users, groups and mounts.
//
// The host fills a record whose texts lie in a buffer; StoreTexts then replaces them by their UTF-8
// forms. The calls without a buffer of the caller keep record and buffer for each thread.
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/misc/encoding/localText.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"

namespace {

// The part of a caller's buffer that is still free.
struct Room {
    void* next;
    size_t left;
};

// Stores the UTF-8 forms of `texts` one after another and points `texts` at them. 0, ENOMEM when
// one doesn't convert, ERANGE when they don't fit. They may lie in the same buffer, so all are
// converted before the first is stored.
int StoreTexts(std::span<char*> texts, Room* room) {
    std::vector<std::string> converted;
    for (const char* text : texts) {
        std::optional<std::string> utf8 = LocalText_ToUtf8(text);
        if (!utf8) {
            return ENOMEM;
        }
        converted.push_back(std::move(*utf8));
    }
    for (size_t i = 0; i < texts.size(); i++) {
        const size_t size = converted[i].size() + 1;
        if (size > room->left) {
            return ERANGE;
        }
        texts[i] = static_cast<char*>(memcpy(room->next, converted[i].c_str(), size));
        room->next = texts[i] + size;
        room->left -= size;
    }
    return 0;
}

int StoreTexts(struct passwd* entry, char* buffer, size_t size) {
    char* texts[] = {entry->pw_name, entry->pw_passwd, entry->pw_dir, entry->pw_shell,
                     entry->pw_gecos};
    Room room = {buffer, size};
    const int error = StoreTexts(texts, &room);
    if (error == 0) {
        entry->pw_name = texts[0];
        entry->pw_passwd = texts[1];
        entry->pw_dir = texts[2];
        entry->pw_shell = texts[3];
        entry->pw_gecos = texts[4];
    }
    return error;
}

int StoreTexts(struct mntent* entry, char* buffer, size_t size) {
    char* texts[] = {entry->mnt_fsname, entry->mnt_dir, entry->mnt_type, entry->mnt_opts};
    Room room = {buffer, size};
    const int error = StoreTexts(texts, &room);
    if (error == 0) {
        entry->mnt_fsname = texts[0];
        entry->mnt_dir = texts[1];
        entry->mnt_type = texts[2];
        entry->mnt_opts = texts[3];
    }
    return error;
}

int StoreTexts(struct group* entry, char* buffer, size_t size) {
    std::vector<char*> texts = {entry->gr_name, entry->gr_passwd};
    for (char** member = entry->gr_mem; *member != nullptr; member++) {
        texts.push_back(*member);
    }
    Room room = {buffer, size};
    if (const int error = StoreTexts(texts, &room); error != 0) {
        return error;
    }
    texts.push_back(nullptr);
    const size_t listSize = (texts.size() - 2) * sizeof(char*);
    if (std::align(alignof(char*), listSize, room.next, room.left) == nullptr) {
        return ERANGE;
    }
    entry->gr_name = texts[0];
    entry->gr_passwd = texts[1];
    entry->gr_mem = static_cast<char**>(memcpy(room.next, texts.data() + 2, listSize));
    return 0;
}

// The tail of the calls with a caller's buffer: what the host found, in UTF-8.
template <typename Entry>
int Finish(int error, Entry** found, char* buffer, size_t size) {
    if (error == 0 && *found != nullptr) {
        error = StoreTexts(*found, buffer, size);
    }
    if (error != 0) {
        *found = nullptr;
    }
    return error;
}

// Calls a reentrant host function (entry, buffer, size, found) with room that belongs to the
// calling thread.
template <typename Entry, typename HostCall>
Entry* FindForThread(HostCall hostCall) {
    thread_local Entry entry;
    thread_local std::vector<char> hostTexts(1024);
    thread_local std::vector<char> texts;
    Entry* found = nullptr;
    int error;
    while ((error = hostCall(&entry, hostTexts.data(), hostTexts.size(), &found)) == ERANGE) {
        hostTexts.resize(hostTexts.size() * 2);
    }
    // No character takes more than three times its local size in UTF-8.
    texts.resize(hostTexts.size() * 3);
    error = Finish(error, &found, texts.data(), texts.size());
    if (error != 0) {
        errno = error;
    }
    return found;
}

}  // namespace

// Users

int Posix_Getpwnam_r(const std::string& name, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** found) {
    *found = nullptr;
    LocalName local(name);
    const int error = local ? getpwnam_r(local.Get(), entry, buffer, size, found) : EINVAL;
    return Finish(error, found, buffer, size);
}

int Posix_Getpwuid_r(uid_t uid, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** found) {
    return Finish(getpwuid_r(uid, entry, buffer, size, found), found, buffer, size);
}

struct passwd* Posix_Getpwnam(const std::string& name) {
    LocalName local(name);
    if (!local) {
        return nullptr;
    }
    return FindForThread<struct passwd>(
        [&](auto... room) { return getpwnam_r(local.Get(), room...); });
}

struct passwd* Posix_Getpwuid(uid_t uid) {
    return FindForThread<struct passwd>([&](auto... room) { return getpwuid_r(uid, room...); });
}

struct passwd* Posix_Getpwent() {
    return FindForThread<struct passwd>([](auto... room) {
        const int error = getpwent_r(room...);
        return error == ENOENT ? 0 : error;  // the end of the list
    });
}

void Posix_Endpwent() { endpwent(); }

// Groups

int Posix_Getgrnam_r(const std::string& name, struct group* entry, char* buffer, size_t size,
                     struct group** found) {
    *found = nullptr;
    LocalName local(name);
    const int error = local ? getgrnam_r(local.Get(), entry, buffer, size, found) : EINVAL;
    return Finish(error, found, buffer, size);
}

struct group* Posix_Getgrnam(const std::string& name) {
    LocalName local(name);
    if (!local) {
        return nullptr;
    }
    return FindForThread<struct group>(
        [&](auto... room) { return getgrnam_r(local.Get(), room...); });
}

int Posix_GetGroupList(const std::string& user, gid_t baseGroup, gid_t* groups, int* count) {
    LocalName local(user);
    if (local) {
        return getgrouplist(local.Get(), baseGroup, groups, count);
    }
    // A user whom the host can't know is in the base group alone.
    const int capacity = *count;
    *count = 1;
    if (capacity <= 0) {
        return -1;
    }
    groups[0] = baseGroup;
    return 1;
}

// Mounts

struct mntent* Posix_Getmntent_r(FILE* table, struct mntent* entry, char* buffer, int size) {
    struct mntent* found = getmntent_r(table, entry, buffer, size);
    const int error = Finish(0, &found, buffer, size);
    if (error != 0) {
        errno = error;
    }
    return found;
}

struct mntent* Posix_Getmntent(FILE* table) {
    return FindForThread<struct mntent>(
        [&](struct mntent* entry, char* buffer, size_t size, struct mntent** found) {
            // The host cuts a longer line. Options of layered mounts reach a few thousand bytes.
            constexpr size_t kLongestLine = 64 * 1024;
            if (size < kLongestLine) {
                return ERANGE;
            }
            *found = getmntent_r(table, entry, buffer, static_cast<int>(size));
            return 0;
        });
}
