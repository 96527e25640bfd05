// Every job is failed, and its process killed, at each of its file calls in turn; and the host's
// power is cut. What is left must be the old disk or the new one, whole, and a job that reports
// success must have done its work.
#include <gmock/gmock.h>
#include <sys/random.h>
#include <sys/wait.h>

#include <filesystem>
#include <functional>
#include <utility>

#include "lib/disklib/changes/blockTrack.h"
#include "lib/disklib/changes/diskDigest.h"
#include "lib/disklib/convert/diskConvert.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/disklib/jobs/grow.h"
#include "lib/disklib/jobs/rename.h"
#include "lib/disklib/jobs/reparent.h"
#include "lib/disklib/jobs/shrink.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/disklib/upkeep/diskKeys.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/misc/random.h"

// Its device is no file of the disk's, and the process ends where it can't make a UUID.
bool Random_Crypto(size_t size, void* buffer) {
    // A short read or an error, which returns -1, gives false. Nothing is tried again.
    return getrandom(buffer, size, 0) == static_cast<ssize_t>(size);
}

namespace {

// Killed stands for a power cut too. There is no outcome for a killed run in which the job
// outlives its countdown and returns an error: it counts as Succeeded, as nothing had been made to
// fail.
enum class Outcome { Succeeded, Failed, Killed };

struct Layout {
    const char* name;
    DiskLibLayout layout;
};
// The name becomes part of the test's name through PrintToStringParamName, so it may hold letters,
// digits and underscores only.
void PrintTo(const Layout& layout, std::ostream* out) { *out << layout.name; }
const Layout kSparse = {"Sparse", DiskLibMonolithicSparse{.grainSize = 16}};
const Layout kSplit = {"Split", DiskLibSplitSparse{.grainSize = 16, .splitSize = 64}};
const Layout kFlat = {"Flat", DiskLibMonolithicFlat{}};

// Thousands of files are made and removed here, each of which can wait for a host's busy disk. In
// memory they don't.
std::filesystem::path PlaceInMemory() {
    const char* const memory = "/dev/shm";
    // The fallback may be the file system that other test directories are on. RenameWithCopy then
    // skips itself.
    return access(memory, W_OK) == 0 ? memory : std::filesystem::temp_directory_path();
}

// The constructor makes base.vuvu and a test may add children. Torture then takes a snapshot and
// runs the job again and again from that state. The expected contents are kept in memory, in base_
// and top_, and aren't read back from the disks under test.
class JobFaults : public DiskTest, public testing::WithParamInterface<Layout> {
  protected:
    static constexpr uint64_t kSectors = 128;
    // The exit status that tells a killed child from one that finished. It must differ from 0 and
    // 1, with which the child exits when the job returns.
    static constexpr int kKilled = 99;

    JobFaults() : DiskTest(PlaceInMemory()) {
        // Lock files have tests of their own, and would be most of the calls.
        diskLibMiscOptions.locking = false;
        diskLibMiscOptions.redoGrainSize = 16;
        diskLibMiscOptions.copyChunkSectors = 64;
        diskLibMiscOptions.sparsePreallocSectors = 0;
        Create("base.vuvu", GetParam().layout, kSectors);
        // Seed 1 is used here, and AddChild counts seed_ up before use, so the first child gets 2
        // and the next one 3. No two disks of a chain are scribbled on with the same seed.
        Scribble("base.vuvu", &base_, 1, 4);
    }

    // Adds to a single chain, from the base upwards. A second child of the same parent would make
    // top_ wrong, as it gathers the writes to all children so far.
    void AddChild(const std::string& parent, const std::string& name) {
        CreateChild(parent, name);
        // The first child starts with what its parent holds. Later ones go on from the top_ of the
        // child before, so base_ stays what the base alone must read as.
        if (top_.empty()) {
            top_ = base_;
        }
        Scribble(name, &top_, ++seed_, 4);
    }

    // Opens the disk, runs the work on it and closes it.
    DiskLibError With(const std::string& name, uint32_t flags,
                      const std::function<DiskLibError(DiskLibHandle*)>& work) {
        DiskLibHandle* disk;
        DiskLibError error = DiskLib_Open(Path(name), flags, &ring_, &disk);
        if (!DiskLib_Failed(error)) {
            error = work(disk);
            // The disk is closed after failed work too, and the result of the close counts, since
            // late writes can fail there.
            error = DiskLib_FirstError(error, DiskLib_Close(disk));
        }
        return error;
    }

    // Runs the job with one call failing, then with a kill at one call, then with power cuts. The
    // job must be repeatable from the snapshot. The check may change the disks, as each round sets
    // them up anew. Everything the job needs must exist before this is called.
    void Torture(const std::function<DiskLibError()>& job,
                 const std::function<void(Outcome)>& check) {
        before_ = TakeSnapshot();
        // Each round fails another call with a full disk. The first broken expectation ends the
        // loop, as later rounds would mostly repeat it.
        for (FailingCalls calls(ENOSPC); calls.Next() && !HasFailure();) {
            Restore(before_);
            const DiskLibError error = calls.Run(job);
            SCOPED_TRACE("failed call " + calls.Failed() + ": " + DiskLib_Err2String(error));
            // A job may fail only if one of its calls was made to. The undisturbed run must
            // succeed.
            EXPECT_TRUE(!calls.Failed().empty() || !DiskLib_Failed(error));
            // A job may get over a failed call. If it then reports success, it is held to that in
            // full.
            check(DiskLib_Failed(error) ? Outcome::Failed : Outcome::Succeeded);
        }
        // The status starts as kKilled to let the first round in. If a job makes 40 calls, rounds
        // 1 to 40 are killed, and in round 41 the countdown doesn't run out, the child exits by
        // itself and the loop ends.
        for (int call = 1, status = kKilled; status == kKilled && !HasFailure(); call++) {
            Restore(before_);
            const pid_t child = fork();
            if (child == 0) {
                // Set after the fork, so it holds in the child alone and the parent's checks run
                // undisturbed. With _exit no destructors or exit handlers run, which would
                // otherwise clean up the test that the parent is still in.
                failingCalls = {.countdown = call, .crash = true};
                _exit(DiskLib_Failed(job()));
            }
            ASSERT_EQ(waitpid(child, &status, 0), child);
            // A child that died of a signal, as in a real crash of the job, has no exit status and
            // fails the test here.
            ASSERT_TRUE(WIFEXITED(status));
            status = WEXITSTATUS(status);
            SCOPED_TRACE(testing::Message() << "killed at call " << call);
            check(status == kKilled ? Outcome::Killed : Outcome::Succeeded);
        }
        // The journal watches the test's directory alone, so it couldn't replay a job that also
        // writes elsewhere.
        if (!HasFailure() && staysInDirectory_) {
            CutPower(job, check);
        }
    }

    // Runs the job once, undisturbed, under a journal. The state after each possible cut is then
    // made from the journal and checked, without running the job again.
    void CutPower(const std::function<DiskLibError()>& job,
                  const std::function<void(Outcome)>& check) {
        Restore(before_);
        FileJournal journal(directory_.Path());
        EXPECT_EQ(job(), DISKLIB_SUCCESS);
        const std::vector<size_t> cuts = journal.Stop();
        for (uint32_t i = 0; i < cuts.size() && !HasFailure(); i++) {
            journal.CutPower(cuts[i], i);
            SCOPED_TRACE(testing::Message() << "power cut at " << cuts[i]);
            // The last cut comes after the job has reported success, so its work must have reached
            // the disk by then. At earlier cuts the old state will do as well.
            check(cuts[i] == cuts.back() ? Outcome::Succeeded : Outcome::Killed);
        }
    }

    bool Opens(const std::string& name) {
        // Repair is allowed, since a disk that was being written when its process died may need it
        // before it opens.
        return !DiskLib_Failed(OpenResult(name, kReadOnly | OPEN_REPAIR));
    }

    // For jobs that make a disk. What a crash leaves of it is whole, or no disk.
    void ExpectNewDisk(Outcome outcome, const std::string& name, const DiskImage& image) {
        // A disk that opens must be whole, whatever the outcome. After a kill, one that doesn't
        // open may leave files behind. After a mere failure the job was still there to remove
        // them, so the number of files must be the old one.
        if (outcome == Outcome::Succeeded || Opens(name)) {
            EXPECT_TRUE(Holds(name, image));
        } else if (outcome == Outcome::Failed) {
            EXPECT_EQ(Files().size(), before_.size()) << testing::PrintToString(Files());
        }
    }

    // What base.vuvu must read as, and below it the same for the newest child. top_ is empty until
    // there is a child.
    DiskImage base_;
    DiskImage top_;
    Snapshot before_;
    uint32_t seed_ = 1;
    // Cleared by a test whose job writes outside directory_. Torture then leaves out the power
    // cuts.
    bool staysInDirectory_ = true;  // the job's files do
};

// For jobs that treat all extents alike.
using UnsplitJobFaults = JobFaults;

TEST_P(JobFaults, Create) {
    Torture(
        [&] {
            // The new disk must read as zeros over its whole capacity.
            return DiskLib_Create({Path("new.vuvu"), kSectors, GetParam().layout});
        },
        [&](Outcome outcome) { ExpectNewDisk(outcome, "new.vuvu", DiskImage(base_.size())); });
}

TEST_P(JobFaults, CreateChild) {
    // The handle is closed at the end of this statement, so the snapshot has the tracking on and
    // no disk open.
    ASSERT_EQ(DiskLib_BlockTrackActivate(Open("base.vuvu").get()), DISKLIB_SUCCESS);
    // A child must be able to leave sectors to its parent, which a flat disk can't. The flat
    // parent gets a child of the default layout.
    const DiskLibLayout layout = std::holds_alternative<DiskLibMonolithicFlat>(GetParam().layout)
                                     ? DiskLibLayout{}
                                     : GetParam().layout;
    Torture(
        [&] {
            return With("base.vuvu", kReadWrite, [&](DiskLibHandle* disk) {
                return DiskLib_CreateChild(disk, {.path = Path("child.vuvu"), .layout = layout});
            });
        },
        [&](Outcome outcome) {
            EXPECT_TRUE(Holds("base.vuvu", base_));
            ExpectNewDisk(outcome, "child.vuvu", base_);
        });
}

// A child must never open on a parent that has changed.
TEST_P(UnsplitJobFaults, FirstWrite) {
    // The child is made before the write, so it remembers the content ID that the base had until
    // then.
    AddChild("base.vuvu", "child.vuvu");
    DiskImage written = base_;
    std::fill_n(written.begin(), DISKLIB_SECTOR_SIZE, 'x');
    Torture(
        [&] {
            return With("base.vuvu", kReadWrite, [&](DiskLibHandle* disk) {
                return DiskLib_Write(disk, 0, 1, written.data());
            });
        },
        [&](Outcome outcome) {
            // As long as the base reads as before, nothing is asked of the child, which may be
            // refused already. Once the data differs, the child must be refused. So the new
            // content ID has to be on disk before the data is.
            if (outcome == Outcome::Succeeded || !Holds("base.vuvu", base_)) {
                EXPECT_TRUE(Holds("base.vuvu", written));
                EXPECT_EQ(OpenResult("child.vuvu"), DISKLIB_CID_MISMATCH);
            }
        });
}

TEST_P(JobFaults, Clone) {
    AddChild("base.vuvu", "top.vuvu");
    Torture(
        [&] {
            return With("top.vuvu", kReadOnly, [&](DiskLibHandle* disk) {
                return DiskLib_Clone(disk,
                                     {.path = Path("clone.vuvu"), .layout = GetParam().layout});
            });
        },
        [&](Outcome outcome) {
            EXPECT_TRUE(Holds("top.vuvu", top_));
            ExpectNewDisk(outcome, "clone.vuvu", top_);
        });
}

TEST_P(UnsplitJobFaults, Combine) {
    AddChild("base.vuvu", "middle.vuvu");
    AddChild("middle.vuvu", "top.vuvu");
    const auto combine = [&](DiskLibProgressCallback progress) {
        // The parents are written to, so they can't be opened read-only. Repair is for the calls
        // from the check, which find the chain as a killed run left it.
        return With("top.vuvu", kReadWrite | OPEN_NO_RDONLY_PARENTS | OPEN_REPAIR,
                    [&](DiskLibHandle* disk) { return DiskLib_Combine(disk, 0, 3, progress); });
    };
    // Cancelled once on the way, so that resume points are stored and used.
    Torture(
        [&] {
            // The callback asks to stop the first time it is called. Only a cancelled run is
            // followed by a second one without a callback. Any other error is the job's result.
            const DiskLibError error = combine({[](void*, uint64_t, uint64_t) { return false; }});
            return error == DISKLIB_CANCELLED ? combine({}) : error;
        },
        [&](Outcome outcome) {
            // The top must read the same at every stage, even with the links below it half
            // combined. A repeated run must finish from there, after which the base alone holds
            // everything.
            EXPECT_TRUE(Holds("top.vuvu", top_));
            if (outcome != Outcome::Succeeded) {
                EXPECT_EQ(combine({}), DISKLIB_SUCCESS);
            }
            EXPECT_TRUE(Holds("base.vuvu", top_));
        });
}

TEST_P(UnsplitJobFaults, CombineWithCompletions) {
    AddChild("base.vuvu", "top.vuvu");
    // Half the disk, so that the combine takes more than one chunk and the loop below has work to
    // do.
    diskLibMiscOptions.combineSize = kSectors / 2;
    struct State {
        bool chunkDue = false;
        std::vector<DiskLibError> results;
    };
    const auto combine = [&] {
        return With(
            "top.vuvu", kReadWrite | OPEN_NO_RDONLY_PARENTS | OPEN_REPAIR, [](DiskLibHandle* disk) {
                State state;
                DiskLibCombine(disk, 0, 2, {},
                               {[](void* data) { static_cast<State*>(data)->chunkDue = true; },
                                [](void* data, DiskLibError result) {
                                    static_cast<State*>(data)->results.push_back(result);
                                },
                                &state});
                // The flag is cleared before the next chunk is started, because the callback may
                // set it again inside that call. The loop ends when a call leaves no chunk due.
                while (std::exchange(state.chunkDue, false)) {
                    DiskLib_CombineNextChunk(disk);
                }
                // The result must come exactly once, and before the state goes out of scope.
                EXPECT_EQ(state.results.size(), 1u);
                return state.results.at(0);
            });
    };
    Torture(combine, [&](Outcome outcome) {
        EXPECT_TRUE(Holds("top.vuvu", top_));
        if (outcome != Outcome::Succeeded) {
            EXPECT_EQ(combine(), DISKLIB_SUCCESS);
        }
        EXPECT_TRUE(Holds("base.vuvu", top_));
    });
}

TEST_P(JobFaults, Grow) {
    ASSERT_EQ(DiskLib_BlockTrackActivate(Open("base.vuvu").get()), DISKLIB_SUCCESS);
    DiskImage grown = base_;
    // The added half must read as zeros.
    grown.resize(2 * base_.size());
    Torture([&] { return DiskLib_Grow(Path("base.vuvu"), nullptr, 2 * kSectors); },
            [&](Outcome outcome) {
                // A disk that no longer reads as the old one must be the grown one in full. If it
                // is still the old one after a failure, the files of the attempt must be gone.
                if (outcome == Outcome::Succeeded || !Holds("base.vuvu", base_)) {
                    EXPECT_TRUE(Holds("base.vuvu", grown));
                } else if (outcome == Outcome::Failed) {
                    EXPECT_EQ(Files().size(), before_.size()) << testing::PrintToString(Files());
                }
            });
}

TEST_P(JobFaults, Rename) {
    ASSERT_EQ(DiskLib_BlockTrackActivate(Open("base.vuvu").get()), DISKLIB_SUCCESS);
    // This file makes the target directory part of the snapshot, so it exists in every round.
    WriteFile("there/other", "");
    Torture([&] { return DiskLib_Rename(Path("base.vuvu"), Path("there/new.vuvu"), nullptr); },
            [&](Outcome outcome) {
                // A failed rename must be undone. After a kill either name will do, and the old
                // one counts as long as its file exists.
                const bool old = outcome == Outcome::Failed ||
                                 (outcome == Outcome::Killed && File_Exists(Path("base.vuvu")));
                EXPECT_TRUE(Holds(old ? "base.vuvu" : "there/new.vuvu", base_));
                ExpectNewDisk(outcome, "there/new.vuvu", base_);
            });
}

TEST_P(JobFaults, RenameAndReparentChild) {
    AddChild("base.vuvu", "top.vuvu");
    WriteFile("there/other", "");
    Torture(
        [&] {
            const DiskLibError error =
                DiskLib_Rename(Path("top.vuvu"), Path("there/top.vuvu"), nullptr);
            return DiskLib_Failed(error)
                       ? error
                       : DiskLib_Reparent(Path("there/top.vuvu"), Path("base.vuvu"), nullptr);
        },
        [&](Outcome outcome) {
            // The outcome alone doesn't tell the name, as the job also fails when only its second
            // step does. A kill between the steps leaves the disk under its new name, where it
            // must already find its parent.
            EXPECT_TRUE(Holds(outcome != Outcome::Succeeded && File_Exists(Path("top.vuvu"))
                                  ? "top.vuvu"
                                  : "there/top.vuvu",
                              top_));
        });
}

TEST_P(UnsplitJobFaults, RenameWithCopy) {
    const TestDirectory elsewhere;
    if (File_GetBlockDevice(elsewhere.Path()) == File_GetBlockDevice(directory_.Path())) {
        GTEST_SKIP() << "no second file system";
    }
    staysInDirectory_ = false;
    // Path() puts the test's directory in front, so the other directory is given relative to it.
    const std::string there =
        std::filesystem::relative(elsewhere.Path(), directory_.Path()) / "new.vuvu";
    Torture([&] { return DiskLib_RenameWithCopy(Path("base.vuvu"), Path(there), nullptr); },
            [&](Outcome outcome) {
                // The source may go only when the copy is whole. If the copy doesn't open, the
                // source must still hold the data.
                const bool copied = outcome == Outcome::Succeeded || Opens(there);
                EXPECT_TRUE(Holds(copied ? there : "base.vuvu", base_));
                // Restore doesn't reach this directory, so the copy has to be removed here or the
                // next round would find it in its way.
                std::filesystem::remove_all(elsewhere.Path());
                std::filesystem::create_directory(elsewhere.Path());
            });
}

TEST_P(UnsplitJobFaults, PathPrefixChange) {
    WriteFile("old/other", "");
    WriteFile("vm/other", "");
    AddChild("base.vuvu", "old/middle.vuvu");
    AddChild("old/middle.vuvu", "vm/top.vuvu");
    const std::string from = Path("old");
    const std::string to = Path("new");
    // Moved before the snapshot, so each round starts with a top whose parent is no longer where
    // it says.
    std::filesystem::rename(from, to);
    const auto change = [&] {
        return DiskLib_PathPrefixChange(Path("vm/top.vuvu"), nullptr, {{{from, to}}},
                                        DiskLibAncestors::Follow, nullptr);
    };
    Torture(change, [&](Outcome outcome) {
        if (outcome != Outcome::Succeeded) {
            // Some links may have been changed already. Running the same change again must cope
            // with those and do the rest.
            EXPECT_EQ(change(), DISKLIB_SUCCESS);
        }
        EXPECT_TRUE(Holds("vm/top.vuvu", top_));
    });
}

TEST_P(UnsplitJobFaults, Convert) {
    const auto convert = [&] {
        std::unique_ptr<DiskLibConversion> conversion;
        // The disk is converted to the layout it has, so its number of files stays the same and
        // any surplus is a leftover.
        const DiskLibError error = DiskLib_Convert(Path("base.vuvu"), nullptr,
                                                   {.layout = GetParam().layout}, {}, &conversion);
        return DiskLib_Failed(error) ? error : DiskLib_ConvertCommit(std::move(conversion));
    };
    Torture(convert, [&](Outcome outcome) {
        // Only a kill may need recovery. After a failure the disk must open as it is.
        if (outcome == Outcome::Killed) {
            EXPECT_EQ(DiskLib_ConvertRecover(Path("base.vuvu"), nullptr), DISKLIB_SUCCESS);
        }
        EXPECT_TRUE(Holds("base.vuvu", base_));
        // Leftovers are allowed, but another conversion must succeed in spite of them.
        if (Files().size() != before_.size()) {
            EXPECT_EQ(convert(), DISKLIB_SUCCESS) << testing::PrintToString(Files());
            EXPECT_TRUE(Holds("base.vuvu", base_));
        }
    });
}

TEST_P(JobFaults, Unlink) {
    Torture([&] { return DiskLib_Unlink(Path("base.vuvu"), nullptr); },
            [&](Outcome) {
                // What is left of a half removed disk must still be enough for a second call to
                // find and remove the rest.
                if (!Files().empty()) {
                    EXPECT_EQ(DiskLib_Unlink(Path("base.vuvu"), nullptr), DISKLIB_SUCCESS);
                }
                EXPECT_THAT(Files(), testing::IsEmpty());
            });
}

TEST_P(UnsplitJobFaults, ShrinkAndDefragment) {
    AddChild("base.vuvu", "top.vuvu");
    Torture(
        [&] {
            // The base is opened for writing as well. Neither job may change what the disks read
            // as, so the check is the same for every outcome.
            return With("top.vuvu", kReadWrite | OPEN_FIRST_PARENT_RW, [&](DiskLibHandle* disk) {
                const DiskLibError error = DiskLib_Shrink(disk);
                return DiskLib_Failed(error) ? error : DiskLib_Defragment(disk);
            });
        },
        [&](Outcome) {
            EXPECT_TRUE(Holds("top.vuvu", top_));
            EXPECT_TRUE(Holds("base.vuvu", base_));
        });
}

TEST_P(UnsplitJobFaults, NewKeys) {
    // Removes the disk that the constructor made without a key. Its image is cleared below, too,
    // so that the new one starts from zeros.
    Restore({});
    UseKey();
    Create("base.vuvu", GetParam().layout, kSectors);
    base_.clear();
    Scribble("base.vuvu", &base_, 1, 4);
    const KeySafeUserRing fresh = NewRing();
    // The ring now has the old and the new keys, so the disk can be opened whichever of them a
    // broken run left in use.
    KeySafeUserRing_AddRing(&ring_, fresh);
    Torture(
        [&] {
            return With("base.vuvu", kReadWrite, [&](DiskLibHandle* disk) {
                const DiskLibError error = DiskLib_Rekey(disk, fresh);
                return DiskLib_Failed(error) ? error : DiskLib_ReencryptDescriptor(disk, &fresh);
            });
        },
        [&](Outcome) { EXPECT_TRUE(Holds("base.vuvu", base_)); });
}

// A digest may be lost on the way, but must never be left with a wrong hash.
class DigestFaults : public JobFaults {
  protected:
    DigestFaults() { AddChild("base.vuvu", "top.vuvu"); }

    DiskLibError Enable() {
        return DiskLib_DigestEnableWithOptions(Path("top.vuvu"), nullptr,
                                               {.journalCoverage = 1 << 20});
    }
    DiskLibError Combine() {
        return With("top.vuvu", kReadWrite | OPEN_NO_RDONLY_PARENTS | OPEN_REPAIR,
                    [&](DiskLibHandle* disk) { return DiskLib_Combine(disk, 0, 2); });
    }
    void ExpectSound(const std::string& name) {
        std::vector<DigestMismatch> wrong;
        // The result is ignored, since a lost digest is no error here. Only hashes that don't
        // match the data are.
        static_cast<void>(DiskLib_DigestCheck(Path(name), nullptr, {}, &wrong));
        EXPECT_TRUE(wrong.empty()) << name;
    }
    // Fits every outcome, as neither enabling a digest nor combining changes what the top reads
    // as. The combine then rewrites the base, whose digest must not keep hashes of the old data.
    void Check() {
        EXPECT_TRUE(Holds("top.vuvu", top_));
        ExpectSound("top.vuvu");
        ExpectSound("base.vuvu");
        // Nor may it stand in the way.
        EXPECT_EQ(Combine(), DISKLIB_SUCCESS);
        EXPECT_TRUE(Holds("base.vuvu", top_));
        ExpectSound("base.vuvu");
    }
};

TEST_P(DigestFaults, Enable) {
    Torture([&] { return Enable(); }, [&](Outcome) { Check(); });
}

TEST_P(DigestFaults, Combine) {
    // Done before Torture, so the digest is in the snapshot and each run of the combine has to
    // deal with it.
    ASSERT_EQ(Enable(), DISKLIB_SUCCESS);
    Torture([&] { return Combine(); }, [&](Outcome) { Check(); });
}

INSTANTIATE_TEST_SUITE_P(, DigestFaults, testing::Values(kSparse),
                         testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(, JobFaults, testing::Values(kSparse, kSplit, kFlat),
                         testing::PrintToStringParamName());
// The alias is the same class as JobFaults, but googletest goes by the suite's name, so these
// tests get their own list, without the split layout.
INSTANTIATE_TEST_SUITE_P(, UnsplitJobFaults, testing::Values(kSparse, kFlat),
                         testing::PrintToStringParamName());

}  // namespace
