// makeDisk NEW.vuvu SIZE_MB [RAW_IMAGE]
// makeDisk --grow DISK.vuvu SIZE_MB [MACHINE.qev]
// makeDisk --raw DISK.vuvu NEW_RAW_IMAGE
//
// Makes a sparse virtual disk: empty, or beginning with the contents of a raw image. It is one
// file, or from about 2 TB on several, NAME-s001.vuvu and so on, beside the one that names them.
// The disk is built in a directory of its own and gets its name only when it is whole.
// What it does with disks that exist is in existingDisk.h.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/jobs/rename.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/file/file.h"
#include "lib/unicode/unicode.h"
#include "tools/makeDisk/existingDisk.h"

namespace {

constexpr uint64_t kMegabyte = 1 << 20;
constexpr uint64_t kGrainBytes = DISKLIB_DEFAULT_GRAIN * DISKLIB_SECTOR_SIZE;
constexpr int kUsageStatus = 2;
constexpr char kUsage[] =
    "usage: makeDisk NEW.vuvu SIZE_MB [RAW_IMAGE]            makes a disk, empty or from a raw "
    "image\n"
    "       makeDisk --grow DISK.vuvu SIZE_MB [MACHINE.qev]  makes a disk larger\n"
    "       makeDisk --raw DISK.vuvu NEW_RAW_IMAGE           copies a disk into a raw image\n"
    "The machines of disks that exist are off. --grow needs the file of one that isn't beside its "
    "disk.\n";

struct Image {
    FileIODescriptor file;
    uint64_t bytes = 0;
};

// Whether the image is of a kind that grows, of which other programs make many. Its tables would be
// copied as if the guest had written them. An image with a boot sector is a raw one, whatever else
// its guest has written there.
bool IsGrowingImage(const Image& image) {
    constexpr char kMagic[] = "QFI\xfb";
    constexpr char kBootSignature[] = "\x55\xaa";  // ends the first sector
    std::string start(DISKLIB_SECTOR_SIZE, '\0');
    static_cast<void>(FileIO_Pread(image.file, start.data(), start.size(), 0));  // may be shorter
    return start.starts_with(kMagic) && !start.ends_with(kBootSignature);
}

bool OpenImage(const std::string& path, uint64_t diskBytes, Image* image) {
    if (!Succeeded(
            DiskLib_MakeErrorFromFileIO(FileIO_Open(&image->file, path, FIO_READ, FIO_ACT_OPEN)),
            path)) {
        return false;
    }
    const int64_t size = FileIO_Seek(image->file, 0, FIO_SEEK_END);  // of a block device too
    if (size < 0) {
        return Succeeded(DiskLib_MakeErrorFromFileIO(FIO_ERROR), path);
    }
    if (IsGrowingImage(*image)) {
        fprintf(stderr, "makeDisk: %s is no raw image. Convert it into one first\n", path.c_str());
        return false;
    }
    image->bytes = static_cast<uint64_t>(size);
    if (image->bytes > diskBytes) {
        fprintf(stderr, "makeDisk: %s needs a disk of %lu MB\n", path.c_str(),
                (image->bytes + kMegabyte - 1) / kMegabyte);
        return false;
    }
    return true;
}

// The first grain from `offset` on that isn't a hole of the image's file.
uint64_t NextData(const Image& image, uint64_t offset) {
    const off_t data = lseek(image.file.fd.Get(), static_cast<off_t>(offset), SEEK_DATA);
    if (data < 0) {
        return errno == ENXIO ? image.bytes : offset;
    }
    return static_cast<uint64_t>(data) / kGrainBytes * kGrainBytes;
}

// Grain by grain, since the library leaves out a write only when all of it is zeros.
bool CopyImage(const Image& image, DiskLibHandle* disk, const std::string& name) {
    const DiskLibSectorBuffer grain(kGrainBytes);
    for (uint64_t at = NextData(image, 0); at < image.bytes;
         at = NextData(image, at + kGrainBytes)) {
        const uint64_t bytes = std::min(kGrainBytes, image.bytes - at);
        memset(grain.Data() + bytes, 0, kGrainBytes - bytes);
        if (!Succeeded(
                DiskLib_MakeErrorFromFileIO(FileIO_Pread(image.file, grain.Data(), bytes, at)),
                image.file.fileName) ||
            !Succeeded(interrupted ? DISKLIB_CANCELLED
                                   : DiskLib_Write(disk, at / DISKLIB_SECTOR_SIZE,
                                                   DISKLIB_DEFAULT_GRAIN, grain.Data()),
                       name)) {
            return false;
        }
    }
    return true;
}

bool Build(const std::string& path, uint64_t bytes, const Image& image, const std::string& name) {
    const DiskLibLayout layout = bytes <= kMaxSingleFileBytes
                                     ? DiskLibLayout(DiskLibMonolithicSparse{})
                                     : DiskLibLayout(DiskLibSplitSparse{});
    if (!Succeeded(DiskLib_Create({.path = path,
                                   .capacity = bytes / DISKLIB_SECTOR_SIZE,
                                   .layout = layout,
                                   .adapterType = DISKLIB_ADAPTER_IDE}),
                   name)) {
        return false;
    }
    if (image.bytes == 0) {
        return true;
    }
    DiskLibHandle* opened;
    if (!Succeeded(DiskLib_Open(path, OPEN_LOCK, nullptr, &opened), name)) {
        return false;
    }
    std::unique_ptr<DiskLibHandle> disk(opened);
    return Succeeded(DiskLib_SetIOMode(disk.get(), DISKLIB_IO_BIG_JOB), name) &&
           CopyImage(image, disk.get(), name) && Succeeded(DiskLib_Sync(disk.get()), name) &&
           Succeeded(DiskLib_Close(disk.release()), name);
}

bool MakeDisk(const std::string& path, uint64_t bytes, const Image& image) {
    if (File_Exists(path)) {
        return Succeeded(DISKLIB_FILEEXISTS, path);
    }
    std::string directory = path + ".XXXXXX";
    if (mkdtemp(directory.data()) == nullptr) {
        return Succeeded(DiskLib_MakeErrorFromErrno(errno), path);
    }
    const std::string temporary = File_PathJoin(directory, DiskLibBaseName(path));
    const bool made =
        Build(temporary, bytes, image, path) &&
        Succeeded(interrupted ? DISKLIB_CANCELLED : DiskLib_Rename(temporary, path, nullptr), path);
    static_cast<void>(File_DeleteDirectoryTree(directory));
    File_SyncDirectoryOf(path);
    return made;
}

// ---- The command line --------------------------------------------------------------------------

struct Order {
    enum class Job { Make, Grow, CopyToRaw } job = Job::Make;
    std::string disk;
    uint64_t megabytes = 0;  // not for CopyToRaw
    std::string other;       // the image or the machine; may be empty
};

// Nothing when it isn't understood. `words` are those behind the program's name.
std::optional<Order> Parse(std::vector<std::string> words) {
    Order order;
    if (!words.empty() && words[0].starts_with("--")) {
        if (words[0] != "--grow" && words[0] != "--raw") {
            return std::nullopt;
        }
        order.job = words[0] == "--grow" ? Order::Job::Grow : Order::Job::CopyToRaw;
        words.erase(words.begin());
    }
    if (order.job == Order::Job::CopyToRaw) {
        if (words.size() != 2) {
            return std::nullopt;
        }
        order.disk = words[0];
        order.other = words[1];
        return order;
    }
    if ((words.size() != 2 && words.size() != 3) || words.back().empty()) {
        return std::nullopt;
    }
    order.disk = words[0];
    order.other = words.size() == 3 ? words[2] : "";
    const char* const end = words[1].data() + words[1].size();
    const auto [parsedEnd, error] = std::from_chars(words[1].data(), end, order.megabytes);
    if (error != std::errc() || parsedEnd != end || order.megabytes == 0 ||
        order.megabytes > DISKLIB_MAX_CAPACITY_BYTES / kMegabyte) {
        return std::nullopt;
    }
    return order;
}

// Names are text in the library. An argument that wasn't names another file by now, and of a disk
// the library takes the full path.
bool AreNamesText(std::span<char* const> words, const std::string& disk) {
    const char* const encoding = Unicode_EncodingEnumToName(UnicodeEncoding::Local);
    for (const char* const word : words) {
        if (!Unicode_IsBufferValid(word, -1, UnicodeEncoding::Local)) {
            fprintf(stderr, "makeDisk: %s is not valid %s\n", word, encoding);
            return false;
        }
    }
    if (!File_FullPath(disk)) {
        fprintf(stderr, "makeDisk: the current directory has no path that is valid %s\n", encoding);
        return false;
    }
    return true;
}

bool Execute(const Order& order) {
    const uint64_t bytes = order.megabytes * kMegabyte;
    switch (order.job) {
        case Order::Job::Grow:
            return GrowDisk(order.disk, bytes, order.other);
        case Order::Job::CopyToRaw:
            return CopyToRawImage(order.disk, order.other);
        case Order::Job::Make:
            break;
    }
    Image image;
    return (order.other.empty() || OpenImage(order.other, bytes, &image)) &&
           MakeDisk(order.disk, bytes, image);
}

}  // namespace

int main(int argc, char** argv) {
    static char** arguments = argv;  // the converted copy lasts as long as the process
    Unicode_InitProcess(&arguments, &environ);
    const std::optional<Order> order = Parse({arguments + 1, arguments + argc});
    if (!order) {
        fputs(kUsage, stderr);
        return kUsageStatus;
    }
    if (!AreNamesText({argv + 1, argv + argc}, order->disk)) {
        return EXIT_FAILURE;
    }
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) {
        signal(number, [](int) { interrupted = true; });
    }
    if (!DiskLib_Init()) {
        return EXIT_FAILURE;
    }
    const bool done = Execute(*order);
    DiskLib_Exit();
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}
