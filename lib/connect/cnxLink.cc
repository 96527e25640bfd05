// Which process serves a configuration: links in the root directory, each changed under its lock.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lib/connect/cnxInt.h"
#include "lib/connect/cnxUnix.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/digest.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/string/str.h"

namespace {

constexpr uint32_t kLockWaitMs = 3500;

// By MD5, in hexadecimal digits. A file has one name for all links that lead to it.
std::optional<std::string> CnxUnixHashCfg(const std::string& configPath) {
    std::optional<std::string> path = configPath;
    struct stat status;
    if (Posix_Stat(configPath, &status) == 0 &&
        (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode))) {
        path = Posix_RealPath(configPath);
        if (!path) {
            Warning("%s: CnxUnixHashCfg realpath failed: %s\n", configPath.c_str(),
                    Err_LastErrnoString());
            return std::nullopt;
        }
    }
    Md5Digest digest;
    Md5Digest_Init(&digest);
    Md5Digest_Update(&digest, path->data(), path->size());
    std::string hash;
    for (const uint8_t byte : Md5Digest_Final(&digest)) {
        hash += Str_AsprintfOrPanic("%02x", byte);
    }
    return hash;
}

const char* LockError(int error) {
    return error == 0 || error == EAGAIN ? "Lock timed out" : Err_ErrnoToString(error);
}

std::unique_ptr<FileLockToken> LockLink(const std::string& configPath, const char* caller,
                                        const std::string& link) {
    int error = 0;
    const RootScope root;
    std::unique_ptr<FileLockToken> token =
        FileLock_Lock(link, FileLockMode::Exclusive, kLockWaitMs, &error, nullptr);
    if (token == nullptr) {
        Warning("%s: %s lock of %s failed: %s.\n", configPath.c_str(), caller, link.c_str(),
                LockError(error));
    }
    return token;
}

bool UnlockLink(const std::string& configPath, const char* caller, const std::string& link,
                std::unique_ptr<FileLockToken> token) {
    int error = 0;
    const RootScope root;
    if (FileLock_Unlock(std::move(token), &error, nullptr)) {
        return true;
    }
    Warning("%s: %s unlock of %s failed: %s.\n", configPath.c_str(), caller, link.c_str(),
            Err_ErrnoToString(error));
    return false;
}

bool IsOurs(const std::string& link) { return Posix_ReadLink(link) == CnxProcessDir(); }

// With the link's lock held.
bool Claim(const std::string& configPath, const std::string& link, const std::string& service) {
    const RootScope root;
    struct stat status;
    if (Posix_Lstat(link, &status) == 0) {
        const std::optional<std::string> holder = Posix_ReadLink(link);
        if (!holder) {
            Warning("%s: Readlink %s failed: %s\n", configPath.c_str(), link.c_str(),
                    Err_LastErrnoString());
        } else if (CnxConnectIn(*holder, service + "-fd") || errno == EAGAIN) {
            Warning("%s: Another process is already running for this config file : pid=%d\n",
                    configPath.c_str(), CnxPidFromPath(*holder));
            return false;
        }
        Log("%s: Removing stale symlink %s\n", configPath.c_str(), link.c_str());
        if (Posix_Unlink(link) != 0) {
            Warning("Cannot remove stale symlink %s: %s\n", link.c_str(), Err_LastErrnoString());
            return false;
        }
    }
    const std::string processDir = CnxProcessDir();
    if (Posix_Symlink(processDir, link) != 0) {
        Warning("%s: Cannot make symlink %s: %s\n", configPath.c_str(), link.c_str(),
                Err_LastErrnoString());
        return false;
    }
    Log("%s: Setup symlink %s -> %s\n", configPath.c_str(), link.c_str(), processDir.c_str());
    return true;
}

bool Release(const std::string& configPath, const std::string& link) {
    const RootScope root;
    if (IsOurs(link) && Posix_Unlink(link) != 0) {
        Warning("%s: Cannot remove symlink %s: %s\n", configPath.c_str(), link.c_str(),
                Err_LastErrnoString());
        return false;
    }
    return true;
}

// With both locks held.
bool Rename(const std::string& configPath, const std::string& from, const std::string& to) {
    const RootScope root;
    struct stat status;
    if (Posix_Lstat(from, &status) == 0) {
        if (!IsOurs(from) && !IsOurs(to)) {
            Warning("%s: %s is not ours.\n", configPath.c_str(), from.c_str());
            return false;
        }
        if (Posix_Rename(from, to) == 0) {
            return true;
        }
    }
    if (errno != ENOENT) {
        Warning("%s: Cannot rename %s to %s\n", configPath.c_str(), from.c_str(), to.c_str());
        return false;
    }
    Log("%s: lost race to rename %s to %s\n", configPath.c_str(), from.c_str(), to.c_str());
    return true;
}

std::string DaemonLockPath(const std::string& configPath) {
    const std::optional<std::string> hash = CnxUnixHashCfg(configPath);
    return hash ? CnxRootDir() + "/authd_" + *hash : "";
}

}  // namespace

std::string CnxUnix_HashCfg(const std::string& configPath, int variant) {
    const std::optional<std::string> hash = CnxUnixHashCfg(configPath);
    if (!hash || variant < 0 || variant > 1) {
        return "";
    }
    return CnxRootDir() + "/" + *hash + (variant == 0 ? "" : ".1");
}

bool CnxUnix_UseConfigFile(const std::string& configPath, CnxConfigFile use,
                           const std::string& service, int variant) {
    const std::string link = CnxUnix_HashCfg(configPath, variant);
    if (link.empty()) {
        Warning("%s: %s CnxUnix_HashCfg failed.\n", configPath.c_str(), __func__);
        return false;
    }
    std::unique_ptr<FileLockToken> token = LockLink(configPath, __func__, link);
    if (token == nullptr) {
        return false;
    }
    const bool done =
        use == CnxConfigFile::Claim ? Claim(configPath, link, service) : Release(configPath, link);
    return UnlockLink(configPath, __func__, link, std::move(token)) && done;
}

bool Cnx_SwitchLink(const std::string& configPath, int fromVariant, int toVariant) {
    const std::string from = CnxUnix_HashCfg(configPath, fromVariant);
    const std::string to = CnxUnix_HashCfg(configPath, toVariant);
    if (from.empty() || to.empty()) {
        Warning("%s: %s CnxUnix_HashCfg failed.\n", configPath.c_str(), __func__);
        return false;
    }
    if (from == to) {
        return true;
    }
    // In the same order in every process.
    const std::string& first = std::max(from, to);
    const std::string& second = std::min(from, to);
    std::unique_ptr<FileLockToken> firstToken = LockLink(configPath, __func__, first);
    if (firstToken == nullptr) {
        return false;
    }
    bool done = false;
    if (std::unique_ptr<FileLockToken> secondToken = LockLink(configPath, __func__, second)) {
        done = Rename(configPath, from, to);
        done = UnlockLink(configPath, __func__, second, std::move(secondToken)) && done;
    }
    return UnlockLink(configPath, __func__, first, std::move(firstToken)) && done;
}

bool CnxUnix_SetConfigFileLink(const std::string& configPath, bool create) {
    const std::string link = CnxUnix_HashCfg(configPath, 0);
    const std::optional<std::string> processDir = Posix_ReadLink(link);
    if (!processDir) {
        Log("%s: readlink %s: %s\n", __func__, link.c_str(), Err_LastErrnoString());
        return false;
    }
    const RootScope root;
    const Descriptor directory = CnxOpenProcessDir(*processDir);
    const std::string path = CnxPathIn(directory, "configFile");
    if (create && (!directory || Posix_Symlink(configPath, path) != 0)) {
        Warning("%s: Cannot make symlink %s/configFile: %s\n", __func__, processDir->c_str(),
                Err_LastErrnoString());
        return false;
    }
    // A power-on that fails early hasn't made it.
    if (!create && (!directory || (Posix_Unlink(path) != 0 && errno != ENOENT))) {
        Warning("%s: Cannot remove symlink %s/configFile: %s\n", __func__, processDir->c_str(),
                Err_LastErrnoString());
        return false;
    }
    return true;
}

std::unique_ptr<FileLockToken> CnxUnix_LockConfig(const std::string& configPath,
                                                  unsigned timeoutSeconds) {
    const std::string path = DaemonLockPath(configPath);
    if (path.empty()) {
        Log("Failed to get file lock path for %s\n", configPath.c_str());
        return nullptr;
    }
    int error = 0;
    const RootScope root;
    std::unique_ptr<FileLockToken> token =
        FileLock_Lock(path, FileLockMode::Exclusive, timeoutSeconds * 1000, &error, nullptr);
    if (token == nullptr) {
        Log("Failed to get lock %s for %s (reason %s)\n", path.c_str(), configPath.c_str(),
            LockError(error));
    } else {
        Log("Acquired lock for %s\n", configPath.c_str());
    }
    return token;
}

bool CnxUnix_UnlockConfig(const std::string& configPath, std::unique_ptr<FileLockToken> token) {
    int error = 0;
    const RootScope root;
    if (!FileLock_Unlock(std::move(token), &error, nullptr)) {
        Log("Unable to release lock for %s (reason %s)\n", configPath.c_str(),
            Err_ErrnoToString(error));
        return false;
    }
    Log("released lock for %s\n", configPath.c_str());
    return true;
}
