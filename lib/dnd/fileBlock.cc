#include "lib/dnd/fileBlock.h"

#include <errno.h>
#include <fcntl.h>
#include <mntent.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "lib/log/log.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"

namespace {

struct Kind {
    bool isFuse;
    const char* mountType;
    const char* mountPoint;
    const char* device;
    int flags;
    const char* blockRoot;
};
constexpr Kind kKinds[] = {
    {true, "fuse.zorvan-vmblock", "/var/run/vmblock-fuse", "/var/run/vmblock-fuse/dev", O_RDWR,
     "/var/run/vmblock-fuse/blockdir"},
    {false, "vmblock", "/proc/fs/vmblock/mountPoint", "/proc/fs/vmblock/dev", O_WRONLY,
     "/proc/fs/vmblock/mountPoint"},
};

bool IsMounted(const Kind& kind) {
    struct Close {
        void operator()(FILE* table) const { endmntent(table); }
    };
    const std::unique_ptr<FILE, Close> table(Posix_Setmntent("/etc/mtab", "r"));
    const std::string point = Posix_RealPath(kind.mountPoint).value_or(kind.mountPoint);
    while (const mntent* const entry = table == nullptr ? nullptr : getmntent(table.get())) {
        if (strcmp(entry->mnt_type, kind.mountType) == 0 && entry->mnt_dir == point) {
            return true;
        }
    }
    return false;
}

bool HasFuseIdentity(const Descriptor& device) {
    constexpr std::string_view kIdentity("I am VMBLOCK-FUSE", 18);  // with its NUL
    char answer[kIdentity.size()];
    return read(device.Get(), answer, sizeof answer) == static_cast<ssize_t>(sizeof answer) &&
           std::string_view(answer, sizeof answer) == kIdentity;
}

enum class Request { Add, Remove };

bool WriteFuse(const Descriptor& device, Request request, const std::string& directory) {
    constexpr size_t kMaxPath = 4095;
    if (directory.size() > kMaxPath) {
        errno = ENAMETOOLONG;
        return false;
    }
    const std::string text = (request == Request::Add ? "a" : "d") + directory;
    return pwrite(device.Get(), text.data(), text.size(), 0) >= 0;
}

bool WriteLegacy(const Descriptor& device, Request request, const std::string& directory) {
    constexpr size_t kAdd = 98;
    constexpr size_t kRemove = 99;
    // The driver takes the path up to its NUL. The buffer is as long as the write claims.
    std::string path = directory;
    path.resize(std::max(path.size(), kRemove));
    return write(device.Get(), path.c_str(), request == Request::Add ? kAdd : kRemove) == 0;
}

}  // namespace

bool DnD_InitializeBlocking(DnDBlockControl* control) {
    const RootScope root;
    for (const Kind& kind : kKinds) {
        if (!IsMounted(kind)) {
            continue;
        }
        Descriptor device(open(kind.device, kind.flags | O_CLOEXEC));
        if (device && (!kind.isFuse || HasFuseIdentity(device))) {
            *control = {std::move(device), kind.blockRoot, kind.isFuse};
            return true;
        }
    }
    *control = {};
    return false;
}

void DnD_SetupBlockingFromFd(Descriptor fd, DnDBlockControl* control) {
    const Kind& kind = kKinds[HasFuseIdentity(fd) ? 0 : 1];
    *control = {std::move(fd), kind.blockRoot, kind.isFuse};
}

bool DnD_UninitializeBlocking(DnDBlockControl* control) {
    if (control->fd && close(control->fd.Take()) != 0) {
        Log("%s: Can not close blocker device (%s)\n", __func__, strerror(errno));
        return false;
    }
    return true;
}

bool DnD_AddBlock(const DnDBlockControl& control, const std::string& directory) {
    return (control.isFuse ? WriteFuse : WriteLegacy)(control.fd, Request::Add, directory);
}

bool DnD_RemoveBlock(const DnDBlockControl& control, const std::string& directory) {
    if (!control.fd ||
        (control.isFuse ? WriteFuse : WriteLegacy)(control.fd, Request::Remove, directory)) {
        return true;
    }
    Log("%s: Cannot delete block on %s (%s)\n",
        control.isFuse ? "DnD_RemoveBlockFuse" : "DnD_RemoveBlockLegacy", directory.c_str(),
        strerror(errno));
    return false;
}
