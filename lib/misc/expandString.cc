// Expansion of "~" and environment variables in paths of configuration files and preferences.
#include <unistd.h>

#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"

const char* gHomeDirOverride = nullptr;

void Util_SetHomeDirOverride(const std::string& directory) {
    static auto& kept = *new std::string;  // never destroyed: see the pointer
    kept = directory;
    gHomeDirOverride = kept.c_str();
}

namespace {

bool IsNameCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

// The end of the chunk that begins at `start`: a variable, a leading "~" with its user, or text.
size_t FindChunkEnd(const std::string& text, size_t start) {
    size_t end;
    if (text[start] == '$') {
        end = start + 1;
        while (end < text.size() && IsNameCharacter(text[end])) {
            end++;
        }
        return end;
    }
    end = start == 0 && text[0] == '~' ? text.find('/') : text.find('$', start);
    return end == std::string::npos ? text.size() : end;
}

std::string ExpandHome(const std::string& chunk) {
    if (gHomeDirOverride != nullptr) {
        return gHomeDirOverride;
    }
    if (chunk == "~") {
        if (const char* home = Posix_Getenv("HOME"); home != nullptr) {
            return home;
        }
        Log("Could not expand environment variable HOME.\n");
        return chunk;
    }
    const std::string user = chunk.substr(1);
    const struct passwd* entry = Posix_Getpwnam(user);
    if (entry == nullptr) {
        Log("Could not get passwd for user '%s'.\n", user.c_str());
        return chunk;
    }
    if (entry->pw_dir == nullptr || entry->pw_dir[0] == '\0') {
        Log("Could not get home directory for user.\n");
        return chunk;
    }
    return entry->pw_dir;
}

std::string ExpandVariable(const std::string& name, const std::string& text) {
    if (const char* value = Posix_Getenv(name); value != nullptr) {
        return value;
    }
    if (strcasecmp(name.c_str(), "PID") == 0) {
        return std::to_string(getpid());
    }
    if (strcasecmp(name.c_str(), "USER") == 0) {
        const struct passwd* entry = Posix_Getpwuid(getuid());
        return entry != nullptr ? entry->pw_name : "unknown";
    }
    Log("Environment variable '%s' not defined in '%s'.\n", name.c_str(), text.c_str());
    return "";
}

}  // namespace

std::optional<std::string> Util_ExpandString(const std::string& text) {
    constexpr int kMostChunks = 100;
    if (!text.starts_with('~') && text.find('$') == std::string::npos) {
        return text;
    }
    std::string expanded;
    int chunks = 0;
    for (size_t start = 0, end; start < text.size(); start = end) {
        if (++chunks > kMostChunks) {
            Log("%s: Filename \"%s\" has too many chunks.\n", __func__, text.c_str());
            return std::nullopt;
        }
        end = FindChunkEnd(text, start);
        const std::string chunk = text.substr(start, end - start);
        if (start == 0 && chunk[0] == '~') {
            expanded += ExpandHome(chunk);
        } else if (chunk[0] == '$' && chunk.size() > 1) {
            expanded += ExpandVariable(chunk.substr(1), text);
        } else {
            expanded += chunk;
        }
    }
    return expanded;
}
