/*
 * Runs random jobs on a small family of disks and keeps a model of what each disk should contain.
 * Op picks a disk and a job, applies the job through the library and makes the same change in the
 * nodes map. After each job, Ops compares all disks with the model, so damage to a disk that was
 * not involved is found as well. All choices come from one generator seeded per run; history
 * records them and is printed on failure. The environment variables SEED and RUNS choose the
 * seeds, and V prints each job as it starts.
 */
#include <algorithm>
#include <filesystem>
#include <random>

#include "lib/disklib/changes/blockTrack.h"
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

namespace {
// The model of one disk. parent is the name of the disk below it, empty for a base, and image is
// the contents seen through the whole chain, not just what this link stores.
struct Node {
    std::string parent;
    DiskImage image;
    std::string kind;
};
class Rand : public DiskTest {
  public:
    std::map<std::string, Node> nodes;
    std::mt19937 rnd;
    int serial = 0;
    std::string history;
    // The map must not be empty, as its size is the divisor. The jobs keep to this: whatever they
    // delete, one disk remains. The map is ordered by name, so a seed leads to the same choices
    // again.
    std::string Pick() {
        auto it = nodes.begin();
        std::advance(it, rnd() % nodes.size());
        return it->first;
    }
    // Returns copies of the names, because callers erase from nodes or change parents while they
    // go through the result.
    std::vector<std::string> Children(const std::string& n) {
        std::vector<std::string> r;
        for (auto& [name, node] : nodes)
            if (node.parent == n)
                r.push_back(name);
        return r;
    }
    void Drop(const std::string& n) {  // with all children
        // Children go first, so that no disk is deleted while others in the model still depend on
        // it.
        for (auto& c : Children(n))
            Drop(c);
        EXPECT_EQ(DiskLib_Unlink(Path(n), &ring_), DISKLIB_SUCCESS) << n;
        nodes.erase(n);
    }
    // Called after a write to n. The write changes its content ID, so each direct child must now
    // refuse to open; their own descendants are dropped with them.
    void DropChildren(const std::string& n) {
        for (auto& c : Children(n)) {
            EXPECT_EQ(OpenResult(c), DISKLIB_CID_MISMATCH) << c;
            Drop(c);
        }
    }
    // The serial number keeps names apart within a run. The directories a and b are created by
    // Ops, and mixing them makes parents and children refer to each other across directories.
    std::string New() {
        const char* dirs[] = {"", "a/", "b/"};
        return dirs[rnd() % 3] + std::string("d") + std::to_string(serial++) + ".vuvu";
    }
    DiskLibLayout SparseLayout() {
        uint64_t grains[] = {16, 32, 128, 8};
        uint64_t g = grains[rnd() % 4];
        if (rnd() % 3 == 0)
            return DiskLibSplitSparse{.grainSize = g, .splitSize = 1024};
        return DiskLibMonolithicSparse{.grainSize = g};
    }
    // Half of the draws give a sparse layout. Flat ones are for disks without a parent; children
    // are given SparseLayout instead. A split of 700 does not divide the 2048 sectors evenly: the
    // pieces are 700, 700 and 648.
    DiskLibLayout AnyLayout() {
        switch (rnd() % 4) {
            case 0:
                return DiskLibMonolithicFlat{rnd() % 2 ? DISKLIB_ALLOC_ON_DEMAND
                                                       : DISKLIB_ALLOC_UNSET};
            case 1:
                return DiskLibSplitFlat{.splitSize = 700};
            default:
                return SparseLayout();
        }
    }
    DiskLibCreateCryptoParam Crypto() {
        return {.enabled = !ring_.entries.empty(), .keyRing = ring_};
    }
    void Op();
};
void Rand::Op() {
    const std::string n = Pick();
    // The reference survives insertions into the map, but not the erasure of n. Combine and rename
    // may erase it, so they do not use node afterwards.
    Node& node = nodes[n];
    const unsigned op = rnd() % 13;
    history += " " + std::to_string(op) + ":" + n;
    if (getenv("V"))
        fprintf(stdout, "op %u %s\n", op, n.c_str());
    switch (op) {
        case 0:
        case 1: {
            Scribble(n, &node.image, rnd(), 1 + rnd() % 4);
            DropChildren(n);
            break;
        }
        case 2:
        case 3:
        case 4: {
            // Stops the family at 13 disks, since every one is read in full after each job.
            if (nodes.size() > 12) {
                break;
            }
            const TestDisk disk = Open(n, kReadOnly);
            const std::string c = New();
            ASSERT_EQ(
                DiskLib_CreateChild(
                    disk.get(), {.path = Path(c), .layout = SparseLayout(), .crypto = Crypto()}),
                DISKLIB_SUCCESS);
            // A new child shows the contents of its parent until it is written to.
            nodes[c] = {n, node.image};
            break;
        }
        case 5: {
            if (nodes.size() > 12) {
                break;
            }
            const TestDisk disk = Open(n, kReadOnly);
            const std::string c = New();
            ASSERT_EQ(DiskLib_Clone(disk.get(), {.path = Path(c),
                                                 .layout = AnyLayout(),
                                                 .adapterType = DISKLIB_ADAPTER_UNKNOWN,
                                                 .crypto = Crypto()}),
                      DISKLIB_SUCCESS);
            nodes[c] = {"", node.image};
            break;
        }
        case 6:
        case 7:
        case 8: {  // combine, and delete the sources
            // chain[0] is the picked disk and the last entry its base, so an index here equals the
            // link offset that Combine takes.
            std::vector<std::string> chain = {n};
            while (!nodes[chain.back()].parent.empty())
                chain.push_back(nodes[chain.back()].parent);
            if (chain.size() < 2)
                break;
            // Keeps offset + count within the chain and count at 2 or more. In a chain of three,
            // offset 0 allows a count of 2 or 3, and offset 1 only 2.
            const uint32_t offset = rnd() % (chain.size() - 1);
            const uint32_t count = 2 + rnd() % (chain.size() - 1 - offset);
            history += "/" + std::to_string(offset) + "," + std::to_string(count);
            TestDisk disk = Open(n, kReadWrite | OPEN_NO_RDONLY_PARENTS);
            if (rnd() % 3 == 0) {
                // Lets the job pass 0 to 2 reports and cancels at the next one. Small chunks make
                // enough reports for that, but a combine that finishes earlier is accepted too.
                int left = rnd() % 3;
                diskLibMiscOptions.copyChunkSectors = 256;
                const DiskLibError e = DiskLib_Combine(
                    disk.get(), offset, count,
                    {[](void* p, uint64_t, uint64_t) { return (*static_cast<int*>(p))-- > 0; },
                     &left});
                ASSERT_TRUE(e == DISKLIB_CANCELLED || e == DISKLIB_SUCCESS);
                diskLibMiscOptions.copyChunkSectors = 16384;
                // The second attempt has to work both on the same handle and on a newly opened
                // one, where it can rely only on what is stored in the disks.
                if (rnd() % 2) {
                    ASSERT_EQ(DiskLib_Close(disk.release()), DISKLIB_SUCCESS);
                    EXPECT_TRUE(Holds(n, nodes[n].image));
                    disk = Open(n, kReadWrite | OPEN_NO_RDONLY_PARENTS);
                }
                if (rnd() % 3 == 0) {  // a write in between
                    // The write that follows would leave the children of n unusable, so they are
                    // removed while they still match the model.
                    for (auto& c : Children(n))
                        Drop(c);
                    Scribble(disk.get(), &nodes[n].image, rnd(), 2);
                }
            }
            ASSERT_EQ(DiskLib_Combine(disk.get(), offset, count), DISKLIB_SUCCESS);
            ASSERT_EQ(DiskLib_Close(disk.release()), DISKLIB_SUCCESS);
            const std::string dest = chain[offset + count - 1];
            const std::string top = chain[offset];
            // others lose
            for (uint32_t i = offset + 1; i < offset + count; i++) {
                for (auto& c : Children(chain[i])) {
                    if (c != chain[i - 1]) {
                        const DiskLibError e = OpenResult(c);
                        if (e != DISKLIB_CID_MISMATCH) {
                            EXPECT_TRUE(Holds(c, nodes[c].image));
                        }
                        Drop(c);
                    }
                }
            }
            EXPECT_TRUE(Holds(n, nodes[n].image)) << n;
            EXPECT_TRUE(Holds(dest, nodes[top].image)) << dest;
            nodes[dest].image = nodes[top].image;
            // The destination now has the contents of top, so the children of top can move onto it
            // unchanged. This includes the next link of the chain when offset is above 0, and has
            // to happen before top is deleted.
            for (auto& c : Children(top)) {
                ASSERT_EQ(DiskLib_Reparent(Path(c), Path(dest), &ring_), DISKLIB_SUCCESS);
                nodes[c].parent = dest;
            }
            // Deletes the sources and leaves out the last link, which is the destination.
            for (uint32_t i = offset; i + 1 < offset + count; i++) {
                ASSERT_EQ(DiskLib_Unlink(Path(chain[i]), &ring_), DISKLIB_SUCCESS);
                nodes.erase(chain[i]);
            }
            break;
        }
        case 9: {
            // Only a disk that stands alone is grown.
            if (!node.parent.empty() || !Children(n).empty())
                break;
            const uint64_t cap = node.image.size() / 512;
            if (cap > 6000)
                break;
            // A multiple of 256 sectors is also a multiple of every grain size used here, so the
            // new capacity is not rounded up and the image can be resized to exactly the size
            // asked for.
            const uint64_t add = 256 * (1 + rnd() % 6);
            ASSERT_EQ(DiskLib_Grow(Path(n), &ring_, cap + add), DISKLIB_SUCCESS);
            node.image.resize((cap + add) * 512);
            break;
        }
        case 10: {
            TestDisk disk = Open(n, kReadWrite);
            DiskLibInfo info;
            ASSERT_EQ(DiskLib_GetInfo(disk.get(), &info), DISKLIB_SUCCESS);
            // Only layouts with an allocation map have grains to give back or reorder. The model
            // is not touched, because neither job may change the contents.
            if (DiskLib_CreateTypeHas(info.topCreateType, DISKLIB_HAS_ALLOCATION_MAP)) {
                ASSERT_EQ(rnd() % 2 ? DiskLib_Shrink(disk.get()) : DiskLib_Defragment(disk.get()),
                          DISKLIB_SUCCESS);
            }
            break;
        }
        case 11: {
            const std::string to = New();
            ASSERT_EQ(DiskLib_Rename(Path(n), Path(to), &ring_), DISKLIB_SUCCESS);
            // The children still name the old path, so each is attached to the new one.
            for (auto& c : Children(n)) {
                ASSERT_EQ(DiskLib_Reparent(Path(c), Path(to), &ring_), DISKLIB_SUCCESS);
                nodes[c].parent = to;
            }
            nodes[to] = nodes[n];
            nodes.erase(n);
            break;
        }
        // Converts in two steps, with the commit putting the result in place. Name, contents and
        // children stay as they are in the model, so the check in Ops covers all three.
        case 12: {
            std::unique_ptr<DiskLibConversion> conversion;
            ASSERT_EQ(DiskLib_Convert(Path(n), &ring_,
                                      {.layout = node.parent.empty() ? AnyLayout() : SparseLayout(),
                                       .adapterType = DISKLIB_ADAPTER_UNKNOWN,
                                       .crypto = Crypto()},
                                      {}, &conversion),
                      DISKLIB_SUCCESS);
            ASSERT_EQ(DiskLib_ConvertCommit(std::move(conversion)), DISKLIB_SUCCESS);
            break;
        }
    }
}
TEST_F(Rand, Ops) {
    const int runs = atoi(getenv("RUNS") ? getenv("RUNS") : "5");
    const int first = atoi(getenv("SEED") ? getenv("SEED") : "1");
    // Stops at the first seed that fails and leaves its disks in the directory, since the clearing
    // is done at the start of a run.
    for (int s = first; s < first + runs && !HasFailure(); s++) {
        rnd.seed(s);
        diskLibMiscOptions.sparsePreallocSectors = 0;
        diskLibMiscOptions.locking = false;
        std::filesystem::remove_all(directory_.Path());
        for (const char* d : {"", "a", "b"})
            std::filesystem::create_directories(Path(d));
        nodes.clear();
        serial = 0;
        history = "seed " + std::to_string(s) + ":";
        // The ring is emptied before every fourth seed gets a key, so encryption does not carry
        // over. With the default seeds 1 to 5, only seed 4 is encrypted.
        ring_ = {};
        if (s % 4 == 0)
            UseKey();
        for (int i = 0; i < 2; i++) {
            const std::string n = New();
            Create(n, AnyLayout(), 2048);
            nodes[n] = {"", DiskImage(2048 * 512)};
            if (rnd() % 2) {
                ASSERT_EQ(DiskLib_BlockTrackActivate(Open(n).get()), DISKLIB_SUCCESS);
            }
        }
        // A failed ASSERT inside Op returns only from Op, so the failure has to be checked here to
        // end the run.
        for (int i = 0; i < 60 && !HasFatalFailure() && !HasFailure(); i++) {
            Op();
            for (auto& [name, node] : nodes) {
                EXPECT_TRUE(Holds(name, node.image)) << history;
                if (HasFailure())
                    break;
            }
        }
        if (HasFailure())
            printf("%s\n", history.c_str());
    }
}
}  // namespace
