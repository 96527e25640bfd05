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
#include <string>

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

}  // namespace

int main(int argc, char** argv) {
    static char** arguments = argv;  // the converted copy lasts as long as the process
    Unicode_InitProcess(&arguments, &environ);
    const std::vector<std::string> given(arguments + 1, arguments + argc);
    const std::string job = !given.empty() && given[0].starts_with("--") ? given[0] : "";
    const bool toRaw = job == "--raw";
    const size_t first = job.empty() ? 0 : 1;  // of the names and sizes
    uint64_t megabytes = 0;
    if (!toRaw && given.size() > first + 1) {
        const std::string& text = given[first + 1];
        const char* end = text.data() + text.size();
        if (std::from_chars(text.data(), end, megabytes).ptr != end) {
            megabytes = 0;
        }
    }
    const bool grows = job == "--grow";
    const bool understood =
        job.empty() ? given.size() == 2 || given.size() == 3
                    : (given.size() == 3 && (toRaw || grows)) || (given.size() == 4 && grows);
    if (!understood ||
        (!toRaw && (megabytes == 0 || megabytes > DISKLIB_MAX_CAPACITY_BYTES / kMegabyte))) {
        fputs(kUsage, stderr);
        return kUsageStatus;
    }
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) {
        signal(number, [](int) { interrupted = true; });
    }
    Image image;
    if ((job.empty() && given.size() == 3 && !OpenImage(given[2], megabytes * kMegabyte, &image)) ||
        !DiskLib_Init()) {
        return EXIT_FAILURE;
    }
    const bool done =
        toRaw   ? CopyToRawImage(given[1], given[2])
        : grows ? GrowDisk(given[1], megabytes * kMegabyte, given.size() == 4 ? given[3] : "")
                : MakeDisk(given[0], megabytes * kMegabyte, image);
    DiskLib_Exit();
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}
