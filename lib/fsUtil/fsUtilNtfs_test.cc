// Volumes that mkntfs makes and ntfscp fills, in partitions of a sparse disk.
#include "lib/fsUtil/fsUtilNtfs.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "lib/disklib/testing/testDisks.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

constexpr uint64_t kStart = 2048;  // of the partition, in sectors
constexpr uint64_t kPartition = 40 << 11;
constexpr uint64_t kDisk = 48 << 11;

class FsUtil : public DiskTest {
  protected:
    void SetUp() override {
        if (Shell("PATH=$PATH:/sbin:/usr/sbin; command -v mkntfs && command -v ntfscp && "
                  "command -v ntfscluster")
                .ends_with("FAILED")) {
            GTEST_SKIP() << "there are no tools for NTFS";
        }
    }

    std::string Volume() const { return Path("volume"); }

    // Files are "name=kilobytes"; their clusters are kept.
    void Make(const std::string& clusterBytes,
              const std::vector<std::pair<std::string, int>>& files) {
        std::ofstream(Volume()).close();
        std::filesystem::resize_file(Volume(), kPartition * 512);
        ASSERT_EQ(system(("PATH=$PATH:/sbin mkntfs -F -Q -q -s 512 -p 2048 -H 255 -S 63 -c " +
                          clusterBytes + " " + Volume() + " > /dev/null 2>&1")
                             .c_str()),
                  0);
        std::vector<char> bytes(1 << 10, 'x');
        for (const auto& [name, kilobytes] : files) {
            std::ofstream data(Path("data"));
            for (int i = 0; i < kilobytes; i++) {
                data.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
            }
            data.close();
            ASSERT_EQ(system(("PATH=$PATH:/usr/sbin ntfscp -f -q " + Volume() + " " + Path("data") +
                              " '" + name + "' > /dev/null 2>&1")
                                 .c_str()),
                      0);
        }
        std::ifstream volume(Volume());
        disk_.assign(kDisk * 512, 0);
        volume.read(&disk_[kStart * 512], kPartition * 512);
        auto* const mbr = reinterpret_cast<uint8_t*>(disk_.data());
        mbr[446 + 4] = 7;
        StoreLittleEndian<uint32_t>(mbr + 446 + 8, kStart);
        StoreLittleEndian<uint32_t>(mbr + 446 + 12, kPartition);
        mbr[510] = 0x55, mbr[511] = 0xAA;
    }

    PartitionDisk Disk() {
        return {.read =
                    [this](uint64_t sector, uint64_t count, void* buffer) {
                        if (sector > kDisk || count > kDisk - sector) {
                            return false;
                        }
                        memcpy(buffer, &disk_[sector * 512], count * 512);
                        return true;
                    },
                .capacity = kDisk};
    }

    uint64_t CountFreeClusters() const {
        const std::string info = Shell("ntfscluster -f -i volume 2> /dev/null");
        const size_t at = info.find("clusters of free space");
        return at == std::string::npos ? 0 : strtoull(&info[info.find(':', at) + 1], nullptr, 10);
    }

    std::string disk_;
};

TEST_F(FsUtil, KeepsEveryClusterButThoseOfThePageFile) {
    for (const char* const clusterBytes : {"512", "4096", "65536", "262144"}) {
        SCOPED_TRACE(clusterBytes);
        Make(clusterBytes, {{"pagefile.sys.old", 3000}, {"other", 700}});
        const auto before = FsUtil_ReadPartitions(Disk(), FsUtilPageFile::Free);
        ASSERT_EQ(before.size(), 1u);
        ASSERT_FALSE(before[0].bitmap.empty());
        EXPECT_EQ(before[0].clusterSectors, strtoull(clusterBytes, nullptr, 10) / 512);
        const auto used = [](const FsUtilPartition& partition) {
            uint64_t count = 0;
            for (uint64_t i = 0; i < partition.numClusters; i++) {
                count += partition.bitmap[i / 8] >> i % 8 & 1;
            }
            return count;
        };
        EXPECT_EQ(used(before[0]), before[0].numClusters - CountFreeClusters());

        Make(clusterBytes, {{"pagefile.sys.old", 3000}, {"other", 700}, {"PageFile.sys", 2000}});
        const auto kept = FsUtil_ReadPartitions(Disk(), FsUtilPageFile::InUse);
        const auto freed = FsUtil_ReadPartitions(Disk(), FsUtilPageFile::Free);
        const uint64_t pageClusters =
            (2000 * 1024 + kept[0].clusterSectors * 512 - 1) / (kept[0].clusterSectors * 512);
        EXPECT_EQ(used(kept[0]) - used(freed[0]), pageClusters);
    }
}

TEST_F(FsUtil, WhatLiesOutsideTheClustersIsInUse) {
    Make("4096", {});
    const auto partitions = FsUtil_ReadPartitions(Disk(), FsUtilPageFile::Free);
    ASSERT_FALSE(partitions.at(0).bitmap.empty());
    const std::pair<uint64_t, bool> kSectors[] = {
        {0, true},
        {1, true},
        {kStart - 1, true},
        {kStart, true},
        {kStart + kPartition / 4, false},
        {kStart + kPartition - 1, true},  // the backup of the boot sector
        {kStart + kPartition, true},
        {uint64_t{1} << 40, true},
    };
    for (const auto& [sector, expected] : kSectors) {
        EXPECT_EQ(FsUtil_IsChildDiskSectorAllocated(partitions, sector), expected) << sector;
    }
    const auto bitmap = FsUtil_GetSectorAllocationBitmap(partitions, kStart - 8, kPartition);
    for (uint64_t i = 0; i < kPartition; i += 997) {
        EXPECT_EQ(BitVector_IsSet(bitmap.get(), i),
                  FsUtil_IsChildDiskSectorAllocated(partitions, kStart - 8 + i));
    }
}

TEST_F(FsUtil, FindsTheChunksOfADeletedFile) {
    Make("4096", {{"kept", 3000}});
    Create("disk.vuvu", DiskLibMonolithicSparse{}, kDisk);
    TestDisk handle = Open("disk.vuvu");
    // Everything is written, so that all chunks are allocated.
    std::string full = disk_;
    const auto partitions = FsUtil_ReadPartitions(Disk(), FsUtilPageFile::Free);
    const auto usedSectors = FsUtil_GetSectorAllocationBitmap(partitions, 0, kDisk);
    for (uint64_t i = 0; i < kDisk; i++) {
        if (!BitVector_IsSet(usedSectors.get(), i)) {
            full.replace(i * 512, 512, 512, 'd');
        }
    }
    for (uint64_t i = 0; i < kDisk; i += 2048) {
        ASSERT_FALSE(DiskLib_Failed(DiskLib_Write(handle.get(), i, 2048, &full[i * 512])));
    }
    handle.reset();
    uint32_t chunkKB;
    const auto unused = FsUtil_GetUnusedChunks(Path("disk.vuvu"), nullptr, &chunkKB);
    ASSERT_NE(unused, nullptr);
    const uint64_t chunkSectors = chunkKB * 2;
    uint64_t numUnused = 0;
    for (uint64_t chunk = 0; chunk < unused->numBits; chunk++) {
        bool anyUsed = false;
        for (uint64_t i = chunk * chunkSectors; i < std::min((chunk + 1) * chunkSectors, kDisk);
             i++) {
            anyUsed = anyUsed || BitVector_IsSet(usedSectors.get(), i);
        }
        ASSERT_EQ(BitVector_IsSet(unused.get(), chunk), !anyUsed) << chunk;
        numUnused += !anyUsed;
    }
    EXPECT_GT(numUnused * chunkKB, 20'000u);
}

// Longer runs: QEV_FUZZ_ROUNDS.
TEST_F(FsUtil, DamagedVolumesDoNoHarm) {
    Make("4096", {{"pagefile.sys", 1000}, {"other", 300}});
    const std::string whole = disk_;
    std::vector<size_t> places;  // bytes that mean something
    for (size_t i = kStart * 512; i < whole.size(); i++) {
        if (whole[i] != 0 && whole[i] != 'x' && whole[i] != -1) {
            places.push_back(i);
        }
    }
    const char* const wanted = getenv("QEV_FUZZ_ROUNDS");
    std::mt19937 random(1);
    for (int round = wanted == nullptr ? 100 : atoi(wanted); round > 0; round--) {
        for (int i = 0; i < 5; i++) {
            disk_[places[random() % places.size()] + random() % 3] = static_cast<char>(random());
        }
        FsUtil_ReadPartitions(Disk(), FsUtilPageFile::Free);
        if (round % 8 == 0) {
            disk_ = whole;
        }
    }
}

}  // namespace
