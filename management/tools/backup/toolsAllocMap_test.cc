// Maps of free space: what the guest's tools tell, and what may be believed of it.
#include "management/tools/backup/toolsAllocMap.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "lib/misc/encoding/base64.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// Describes one disk, with maxDisks = 2. Callers therefore have to pass 2 as the machine's number
// of disks, or the file is refused for that alone.
std::string MakeFile(uint64_t diskBytes, uint32_t blockKB, const std::vector<uint8_t>& used) {
    return "Version = \"BITMAPPER_V1\"\nmaxBitmapSize = \"262144\"\nmaxDisks = \"2\"\n"
           "numDisks = \"1\"\nsignature = \"1\"\nadapter = \"scsi0:1\"\ndiskSize = \"" +
           std::to_string(diskBytes) + "\"\nbitAlign = \"" + std::to_string(blockKB) +
           "\"\ndiskBitmapSize = \"" + std::to_string(used.size()) + "\"\ndiskBitmap = \"" +
           Base64_EasyEncode(used.data(), used.size()) + "\"\n";
}

// Fails the test if the text to replace isn't there; otherwise a case could go on with an
// unchanged file and test nothing.
std::string Replace(std::string text, const std::string& from, const std::string& to) {
    const size_t at = text.find(from);
    EXPECT_NE(at, std::string::npos) << from;
    return at == std::string::npos ? text : text.replace(at, from.size(), to);
}

TEST(GuestDiskMap, FilesWithFaultsAreRefused) {
    // 4 MB in blocks of 64 KB are 64 blocks, so the bitmap has 8 bytes. The sizes in the cases
    // below are chosen against these numbers.
    const std::string good = MakeFile(4 << 20, 64, std::vector<uint8_t>(8, 0x0F));
    ASSERT_TRUE(GuestDiskMap_Parse(good, 2));
    EXPECT_EQ(GuestDiskMap_Parse(good, 2)->disks.at(0).used.size(), 8u);
    // Each case spoils one thing in a file that is otherwise accepted. Blocks of 32 KB would need
    // 16 bytes of bitmap instead of 8, and a disk of 4194305 bytes needs a 65th block. The largest
    // 64-bit size overflows when it is carelessly rounded up to blocks.
    const struct {
        const char* from;
        const char* to;
    } kCases[] = {
        {"BITMAPPER_V1", "BITMAPPER_V3"},
        {"\"262144\"", "\"262145\""},
        {"maxDisks = \"2\"", "maxDisks = \"3\""},
        {"numDisks = \"1\"", "numDisks = \"2\""},
        {"numDisks = \"1\"", "numDisks = \"0\""},
        {"numDisks = \"1\"\n", ""},
        {"Version = \"BITMAPPER_V1\"\n", ""},
        {"signature", "colour"},
        {"signature = \"1\"", "signature = \"1\"\nsignature = \"1\""},
        {"bitAlign = \"64\"", "bitAlign = \"0\""},
        {"bitAlign = \"64\"", "bitAlign = \"32\""},
        {"bitAlign = \"64\"\n", ""},
        {"diskSize = \"4194304\"", "diskSize = \"4194305\""},
        {"diskSize = \"4194304\"", "diskSize = \"18446744073709551615\""},
        {"diskBitmapSize = \"8\"", "diskBitmapSize = \"9\""},
        {"diskBitmap = \"", "diskBitmap = \"!"},
        {"maxDisks = ", "maxDisks "},
    };
    for (const auto& test : kCases) {
        EXPECT_FALSE(GuestDiskMap_Parse(Replace(good, test.from, test.to), 2))
            << test.from << " -> " << test.to;
    }
}

// A chunk of the disk's file is free only if nothing of it is in use, as far as the guest's map
// reaches, and nothing has been written since.
TEST(ToolsAllocMap, ChunksAreFreeAsAWhole) {
    constexpr uint64_t kCapacity = 100 * 64 * 2;  // sectors: 100 chunks of 64 KB
    const auto allocated = BitVector_AllocOrPanic(100);
    BitVector_SetRange(allocated.get(), 0, 100, true);
    BitVector_SetRange(allocated.get(), 50, 1, false);
    // The guest's disk ends one byte into chunk 90, so that chunk and those behind it count as
    // used. The size makes 361 blocks of 16 KB, which take 46 bytes.
    GuestDiskBitmap guest = {
        .diskBytes = 90 * 65'536 + 1, .blockKB = 16, .used = std::vector<uint8_t>(46)};
    // Bit 15 stands for the bytes from 240 KB to 256 KB, and chunk 3 covers 192 KB to 256 KB.
    guest.used[1] = 0x80;  // the last quarter of chunk 3
    // The first area straddles chunks 10 and 11. The second is empty and must leave chunk 20 free,
    // the third is cut at the disk's end, and the fourth starts far behind it and has no effect.
    const std::vector<ChangeTrackerArea> changed = {
        {128 * 10 + 127, 2}, {128 * 20, 0}, {kCapacity - 1, UINT64_MAX}, {UINT64_MAX, 1}};
    const std::vector<uint8_t> unused =
        ToolsAllocMapCombine(guest, changed, *allocated, 128, kCapacity);
    for (uint32_t chunk = 0; chunk < 100; ++chunk) {
        const bool expected = chunk < 90 && chunk != 3 && chunk != 10 && chunk != 11 && chunk != 50;
        EXPECT_EQ((unused[chunk / 8] >> chunk % 8 & 1) != 0, expected) << chunk;
    }
}

// A real volume, with the map that its own file system has: no cluster in use ends up free.
TEST(ToolsAllocMap, NoClusterOfAVolumeIsLost) {
    // 40 MB make 10240 clusters, whose bitmap takes 1280 bytes.
    constexpr uint64_t kVolumeBytes = 40 << 20;
    constexpr uint64_t kCluster = 4096;
    const TestDirectory directory;
    const std::string volume = directory.Path("volume");
    std::ofstream(volume).close();
    std::filesystem::resize_file(volume, kVolumeBytes);
    // The file fills 733 clusters, so that the volume has data of its own besides the file
    // system's.
    std::ofstream(directory.Path("data")) << std::string(3'000'000, 'x');
    const std::string command =
        "PATH=$PATH:/sbin:/usr/sbin; exec >/dev/null 2>&1; mkntfs -F -Q -q "
        "-s 512 -p 0 -H 255 -S 63 -c 4096 " +
        volume + " && ntfscp -f -q " + volume + " " + directory.Path("data") +
        " file && ntfscat -f " + volume + " '$Bitmap' >" + directory.Path("bitmap");
    if (system(command.c_str()) != 0) {
        GTEST_SKIP() << "needs ntfs-3g's mkntfs, ntfscp and ntfscat";
    }
    std::stringstream bytes;
    bytes << std::ifstream(directory.Path("bitmap")).rdbuf();
    const std::string clusters = bytes.str();
    ASSERT_GE(clusters.size(), kVolumeBytes / kCluster / 8);
    const auto isUsed = [&](uint64_t cluster) {
        return (clusters[cluster / 8] >> cluster % 8 & 1) != 0;
    };

    // The block sizes lie below, at and above the chunk size of 64 KB. A block of 4 KB is a single
    // cluster, one of 1024 KB covers 256 clusters and 16 chunks.
    for (const uint32_t blockKB : {4, 64, 256, 1024}) {
        SCOPED_TRACE(blockKB);
        const uint64_t perBlock = blockKB * 1024 / kCluster;
        const uint64_t perByte = blockKB * 1024 * 8;
        // Rounded up to whole bytes: blocks of 64 KB need 80 bytes, blocks of 1024 KB need 5.
        std::vector<uint8_t> used((kVolumeBytes + perByte - 1) / perByte);
        for (uint64_t cluster = 0; cluster < kVolumeBytes / kCluster; ++cluster) {
            const uint64_t block = cluster / perBlock;
            // The bits of a block's clusters are combined with OR, so one cluster in use makes the
            // whole block used.
            used[block / 8] |= static_cast<uint8_t>(isUsed(cluster) << block % 8);
        }
        const auto map = GuestDiskMap_Parse(MakeFile(kVolumeBytes, blockKB, used), 2);
        ASSERT_TRUE(map);
        constexpr uint64_t kChunkSectors = 128;
        const uint64_t chunks = kVolumeBytes / 512 / kChunkSectors;
        const auto allocated = BitVector_AllocOrPanic(chunks);
        BitVector_SetRange(allocated.get(), 0, chunks, true);
        const std::vector<uint8_t> unused =
            ToolsAllocMapCombine(map->disks[0], {}, *allocated, kChunkSectors, kVolumeBytes / 512);
        uint64_t numUnused = 0;
        for (uint64_t chunk = 0; chunk < chunks; ++chunk) {
            const bool isFree = (unused[chunk / 8] >> chunk % 8 & 1) != 0;
            numUnused += isFree;
            // A chunk holds 16 clusters, and a free chunk must not contain a single one in use.
            for (uint64_t i = 0; isFree && i < kChunkSectors * 512 / kCluster; ++i) {
                EXPECT_FALSE(isUsed(chunk * kChunkSectors * 512 / kCluster + i)) << chunk;
            }
        }
        // A map with nothing free would pass the loop above. The volume is nearly empty, so more
        // than 320 of the 640 chunks have to be free.
        EXPECT_GT(numUnused, chunks / 2);
    }
}

}  // namespace
