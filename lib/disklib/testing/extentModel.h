// For tests of extent formats: an extent over a made-up parent, and a plain array beside it that
// knows what each sector may hold, also after a failed write or a crash.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <list>
#include <set>

#include "lib/disklib/common/extentFile.h"
#include "lib/objlib/testing/recordingStore.h"

// A sector's contents stand for a number, its stamp, and for where the sector is. 0 is zeros.
using Stamp = uint32_t;
inline constexpr Stamp kParentStamp = 1;
inline constexpr Stamp kUnknownStamp = UINT32_MAX;

inline void FillSector(uint8_t* data, uint64_t sector, Stamp stamp) {
    // Odd stamps don't compress, so that compressed grains differ in length.
    uint64_t value = stamp == 0 ? 0 : sector << 32 | stamp;
    for (size_t at = 0; at < DISKLIB_SECTOR_SIZE; at += sizeof value) {
        memcpy(data + at, &value, sizeof value);
        value = stamp % 2 == 0 ? value : value * 6364136223846793005 + 1442695040888963407;
    }
}

inline Stamp StampOfSector(const uint8_t* data, uint64_t sector) {
    Stamp stamp;
    memcpy(&stamp, data, sizeof stamp);
    uint8_t expected[DISKLIB_SECTOR_SIZE];
    FillSector(expected, sector, stamp);
    return memcmp(data, expected, sizeof expected) == 0 ? stamp : kUnknownStamp;
}

// Plays the link and the chain for one extent.
class ExtentUnderTest {
  public:
    struct Request {
        std::vector<uint8_t> data;
        DiskLibIOCounter counter;

        bool IsDone() const { return counter.remainingBytes == 0; }
    };

    DiskLibError Open(uint32_t flags = 0) {
        params.flags = flags;
        params.lock = &lock;
        return DiskExtent_Open(params, line, "", &extent);
    }
    DiskLibError Close() { return DiskExtent_Close(std::move(extent)); }

    // Checks and repairs, as an open of the whole disk does when it is allowed to.
    DiskLibError Repair(DiskCheckSummary* summary) {
        *summary = {};
        std::unique_ptr<DiskExtentProblems> problems;
        DiskLibError error = Open(OPEN_NOIO);
        if (DiskLib_Failed(error)) {
            return error;
        }
        error = DiskExtent_Check(extent.get(), DiskCheckDepth::Full, summary, &problems);
        if (problems != nullptr) {
            error = DiskExtent_Repair(extent.get(), *problems);
        }
        return DiskLib_FirstError(error, Close());
    }

    // The data goes in three entries with odd borders, of which the last is longer than needed.
    void Start(Request* request, uint64_t sector, uint64_t count, bool read, Stamp stamp) {
        const size_t bytes = SectorsToBytes(count);
        request->data.assign(bytes + 1, 0xEE);
        for (uint64_t i = 0; i < count && !read; i++) {
            FillSector(&request->data[SectorsToBytes(i)], sector + i, stamp);
        }
        uint8_t* const data = request->data.data();
        iovec entries[] = {
            {data, 100}, {data + 100, bytes / 2}, {data + 100 + bytes / 2, bytes / 2 - 99}};
        DiskLibIOCounter_Init(&request->counter, bytes, nullptr, nullptr);
        DiskExtent_IssueIO(extent.get(), {.forward = Forward, .link = this, .findData = FindData},
                           {sector, count, bytes, 3, read, entries, nullptr}, &request->counter);
    }
    DiskLibError Finish(Request* request) {
        while (DiskExtent_Poll(extent.get())) {
        }
        EXPECT_TRUE(request->IsDone());
        EXPECT_EQ(request->data.back(), 0xEE);
        return request->counter.result;
    }
    DiskLibError Write(uint64_t sector, uint64_t count, Stamp stamp) {
        Request request;
        Start(&request, sector, count, false, stamp);
        return Finish(&request);
    }
    // Empty on failure.
    std::vector<Stamp> Read(uint64_t sector, uint64_t count) {
        Request request;
        Start(&request, sector, count, true, 0);
        std::vector<Stamp> stamps(DiskLib_Failed(Finish(&request)) ? 0 : count);
        for (uint64_t i = 0; i < stamps.size(); i++) {
            stamps[i] = StampOfSector(&request.data[SectorsToBytes(i)], sector + i);
        }
        return stamps;
    }
    std::vector<Stamp> ReadAll() { return Read(0, extent->numSectors); }

    DiskExtentOpenParams params;
    std::string line;
    Stamp underneath = 0;  // kParentStamp for a child
    DiskChainLock lock;
    std::unique_ptr<DiskExtent> extent;

  private:
    static void FindData(const DiskRoute& route, DiskExtent*, const IOVector& piece,
                         DiskLibIOCounter* counter, DiskPieceSource) {
        *static_cast<bool*>(route.hook) =
            static_cast<ExtentUnderTest*>(route.link)->underneath != 0;
        DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
    }
    static void Forward(const DiskRoute& route, DiskExtent* extent, const IOVector& piece,
                        DiskLibIOCounter* counter, DiskPieceSource source) {
        if (source == DiskPieceSource::Extent || !piece.read) {
            DiskExtent_RWv(extent, route, piece, counter);
            return;
        }
        const Stamp stamp = source == DiskPieceSource::Parent
                                ? static_cast<ExtentUnderTest*>(route.link)->underneath
                                : 0;
        std::vector<uint8_t> data(piece.numBytes);
        for (uint64_t i = 0; i < piece.numSectors; i++) {
            FillSector(&data[SectorsToBytes(i)], piece.startSector + i, stamp);
        }
        IOV_ScatterFromBuffer(data.data(), data.size(), {piece.entries, piece.numEntries});
        DiskLibIOCounter_Done(counter, piece.numBytes, DISKLIB_SUCCESS);
    }
};

// Runs random writes, reads, syncs, reopens and failing calls on an extent in a RecordingStore, and
// then crashes it at its calls.
class ExtentModel {
  public:
    struct Options {
        int steps = 60;
        uint64_t maxSectors = 40;  // of a request
        uint64_t writeUnit = 0;    // not 0: each such unit is written once at most, and whole
        bool injectsFailures = true;
        bool failedSyncIsFinal = false;  // until the extent is opened again
        bool repairMayLoseData = false;  // the check can't tell a crash from damage
        size_t crashStride = 1;
    };

    // The extent is closed and new.
    ExtentModel(RecordingStore* store, ExtentUnderTest* disk, const Options& options)
        : store_(*store), disk_(*disk), options_(options) {}

    void Run() {
        store_.Forget();
        ASSERT_EQ(disk_.Open(), DISKLIB_SUCCESS);
        const uint64_t capacity = disk_.extent->numSectors;
        now_.assign(capacity, {disk_.underneath});
        epochs_ = {{0, now_}};
        for (int step = 0; step < options_.steps && !testing::Test::HasFailure(); step++) {
            SCOPED_TRACE("step " + std::to_string(step));
            const uint32_t choice = Random(12);
            const size_t firstEvent = store_.history.events.size();
            if (choice == 0) {
                Reopen();
            } else if (choice < 3) {
                store_.FailCall(options_.injectsFailures ? Random(4) : 0, EIO);
                static_cast<void>(Sync());
                store_.FailCall(0, 0);
            } else {
                store_.FailCall(options_.injectsFailures && choice == 3 ? 1 + Random(8) : 0, ENOSPC,
                                1 + Random(2) * Random(20));
                WriteSome();
                store_.FailCall(0, 0);
            }
            if (HasFailedSyncSince(firstEvent) && options_.failedSyncIsFinal) {
                Reopen();
            } else if (HasFailedSyncSince(firstEvent)) {
                static_cast<void>(Sync());  // which may be the first to be told
                ASSERT_EQ(Sync(), DISKLIB_SUCCESS);
            }
            const uint64_t count = 1 + Random(std::min(capacity, 2 * options_.maxSectors));
            const uint64_t sector = Random(capacity - count + 1);
            Compare(disk_.Read(sector, count), sector, count, now_);
        }
        Reopen();
        Compare(disk_.ReadAll(), 0, capacity, now_);
        ASSERT_EQ(disk_.Close(), DISKLIB_SUCCESS);
    }

    // After Run. What was synced before the crash is there; what wasn't may be old or new.
    void CrashEverywhere(RecordingStore::Crash crash) {
        if (past_.events.empty()) {
            past_ = store_.history;
        }
        size_t epoch = 0;
        for (size_t count = 0; count <= past_.events.size() && !testing::Test::HasFailure();
             count += options_.crashStride) {
            SCOPED_TRACE("crash after " + std::to_string(count) + " calls");
            while (epoch + 1 < epochs_.size() && epochs_[epoch + 1].events <= count) {
                epoch++;
            }
            store_.Replay(past_, count, crash);
            ASSERT_NO_FATAL_FAILURE(OpenOrRepair());
            // The repair may be cut short as well.
            if (const RecordingStore::History repair = store_.history; !repair.events.empty()) {
                disk_.extent.reset();
                store_.Replay(repair, Random(repair.events.size()), crash);
                ASSERT_NO_FATAL_FAILURE(OpenOrRepair());
            }
            Compare(disk_.ReadAll(), 0, now_.size(), epochs_[epoch].possible);
            ASSERT_EQ(disk_.Close(), DISKLIB_SUCCESS);
        }
    }

  private:
    using Possible = std::vector<std::set<Stamp>>;  // by sector
    // From one sync to the next.
    struct Epoch {
        size_t events;
        Possible possible;
    };

    uint64_t Random(uint64_t limit) { return store_.random() % limit; }

    static void Compare(const std::vector<Stamp>& stamps, uint64_t sector, uint64_t count,
                        const Possible& possible) {
        ASSERT_EQ(stamps.size(), count) << "the read failed";
        for (uint64_t i = 0; i < count; i++) {
            ASSERT_TRUE(possible[sector + i].contains(stamps[i]))
                << "sector " << sector + i << " holds " << stamps[i] << ", not one of "
                << testing::PrintToString(possible[sector + i]);
        }
    }

    void OpenOrRepair() {
        DiskLibError error = disk_.Open();
        if (error == DISKLIB_NEEDSREPAIR) {
            DiskCheckSummary summary;
            ASSERT_EQ(disk_.Repair(&summary), DISKLIB_SUCCESS);
            ASSERT_TRUE(!summary.RepairLosesData() || options_.repairMayLoseData);
            ASSERT_EQ(disk_.Repair(&summary), DISKLIB_SUCCESS);
            ASSERT_FALSE(summary.needsRepair);
            error = disk_.Open();
        }
        ASSERT_EQ(error, DISKLIB_SUCCESS);
    }

    DiskLibError Sync() {
        const DiskLibError error = DiskExtent_Sync(disk_.extent.get());
        NoteAnswer(error);
        if (!DiskLib_Failed(error)) {
            epochs_.push_back({store_.history.events.size(), now_});
        }
        return error;
    }

    bool HasFailedSyncSince(size_t event) const {
        const auto& events = store_.history.events;
        return std::any_of(events.begin() + event, events.end(), [](const auto& recorded) {
            return recorded.kind == RecordingStore::Event::FailedSync;
        });
    }

    // Of a sync or a close, which tells of all syncs that have failed since the last one. What
    // isn't on the disk then stays in doubt until it is written again, and so does what was being
    // written.
    void NoteAnswer(DiskLibError error) {
        EXPECT_TRUE(DiskLib_Failed(error) || !HasFailedSyncSince(numToldEvents_));
        numToldEvents_ = store_.history.events.size();
        for (size_t i = 0; i < now_.size() && DiskLib_Failed(error); i++) {
            now_[i].insert(epochs_.back().possible[i].begin(), epochs_.back().possible[i].end());
        }
    }

    void Reopen() {
        NoteAnswer(disk_.Close());
        OpenOrRepair();
    }

    // Several writes close to each other are under way at once. One that has ended is synced at
    // times while the others are not.
    void WriteSome() {
        struct Write {
            uint64_t sector;
            uint64_t count;
            Stamp stamp;
            size_t firstEvent;
            ExtentUnderTest::Request request;
        };
        std::list<Write> writes;
        uint64_t sector = Random(now_.size());
        for (uint64_t left = 1 + Random(4); left > 0 && sector < now_.size(); left--) {
            uint64_t count = 1 + Random(Random(2) == 0 ? 4 : options_.maxSectors);
            if (options_.writeUnit != 0) {
                sector -= sector % options_.writeUnit;
                count = options_.writeUnit;
                if (!written_.insert(sector).second) {
                    break;
                }
            }
            count = std::min(count, now_.size() - sector);
            Write& write = writes.emplace_back(sector, count, Random(6) == 0 ? 0 : ++lastStamp_,
                                               store_.history.events.size());
            for (uint64_t i = sector; i < sector + count; i++) {
                now_[i].insert(write.stamp);
                epochs_.back().possible[i].insert(write.stamp);
            }
            disk_.Start(&write.request, sector, count, false, write.stamp);
            sector += count + Random(3);
        }
        do {
            const size_t ended = writes.remove_if([this](const Write& write) {
                if (!write.request.IsDone()) {
                    return false;
                }
                const DiskLibError error = write.request.counter.result;
                EXPECT_TRUE(!DiskLib_Failed(error) || store_.HasFailed())
                    << DiskLib_Err2String(error);
                if (!DiskLib_Failed(error) && !HasFailedSyncSince(write.firstEvent)) {
                    std::fill_n(now_.begin() + write.sector, write.count, std::set{write.stamp});
                }
                return true;
            });
            if (ended != 0 && !writes.empty() && Random(3) == 0) {
                static_cast<void>(Sync());
            }
        } while (store_.CompleteOne());
        ASSERT_TRUE(writes.empty());
    }

    RecordingStore& store_;
    ExtentUnderTest& disk_;
    const Options options_;
    Possible now_;
    std::vector<Epoch> epochs_;
    std::set<uint64_t> written_;
    Stamp lastStamp_ = kParentStamp;
    size_t numToldEvents_ = 0;
    RecordingStore::History past_;
};
