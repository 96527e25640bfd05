/*
 * Records render operations to a file, reads it back and compares its records with what was drawn.
 * The fixture makes a directory of its own the working directory, since the recordings have
 * relative names. A test starts and stops recording through Set, draws through the active
 * operations table in between, and calls Read after the close. Read splits the words into Record
 * values and asks GetSize for the length of those that carry none.
 */
#include "mks/renderers/mksRenderRecord.h"

#include <unistd.h>
#include <zlib.h>

#include <cstring>

#include "lib/misc/testing/testDirectory.h"
#include "lib/svga/svga3dCaps.h"
#include "mks/renderers/mksRenderRecordInt.h"
#include "mks/swb/testing/screenTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Record {
    uint32_t command;  // 0 for a kind of its own
    uint32_t kind;
    std::vector<uint32_t> body;
    bool operator==(const Record&) const = default;
};

// The number of words in a record of a kind of its own.
size_t GetSize(MKSRecordKind kind, const uint32_t* body) {
    switch (kind) {
        case MKSRecordKind::Screens:
            return 1 + body[0];
        case MKSRecordKind::Capabilities:
            return 1 + 2 * body[0];
        case MKSRecordKind::WriteImage:
            // Word 14 is the number of bytes of pixels that follow it. For the 4 by 2 image below
            // it is 32, so the body has 15 + 32 / 4 = 23 words.
            return 15 + body[14] / 4;
        case MKSRecordKind::End:
            return 2;
        case MKSRecordKind::CreateFence:
        case MKSRecordKind::DestroyFence:
            return 1;
        case MKSRecordKind::ReadMap:
            return 9;
        case MKSRecordKind::FillRect:
            return 8;
        default:
            ADD_FAILURE() << "unexpected kind " << static_cast<uint32_t>(kind);
            // Longer than the buffer, so Read reports the record as cut and stops. SIZE_MAX itself
            // would wrap round when the position is added, and pass that check.
            return SIZE_MAX / 8;
    }
}

class MKSRenderRecordTest : public ScreenTest {
  protected:
    MKSRenderRecordTest() {
        mks.config.replayUseGzip = true;
        EXPECT_EQ(chdir(directory_.Path().c_str()), 0);
    }
    // Runs before directory_ is destroyed, so the process has left the directory by then.
    ~MKSRenderRecordTest() override { EXPECT_EQ(chdir("/"), 0); }

    static void Set(MKSRecordRequest request) {
        MKSRenderRecord_Request(request);
        MKSRenderRecord_Apply();
    }

    // All that follows the capabilities.
    static std::vector<Record> Read(const char* path) {
        std::vector<uint32_t> words(1 << 20);
        // zlib passes a file without a gzip header through unchanged, so this reads compressed and
        // plain recordings alike.
        const gzFile file = gzopen(path, "rb");
        const int size = gzread(file, words.data(), words.size() * 4);
        EXPECT_EQ(gzclose(file), Z_OK);  // a complete stream
        words.resize(static_cast<size_t>(size) / 4);
        EXPECT_EQ(words[0], 0x27373842u);
        EXPECT_EQ(words[1], 8u);
        std::vector<Record> records;
        for (size_t at = 2; at + 2 <= words.size();) {
            const uint32_t* const body = &words[at + 2];
            // The second header word is the body's length for a guest command, but the kind for a
            // record of the other sort.
            const size_t length = words[at] != 0
                                      ? words[at + 1]
                                      : GetSize(static_cast<MKSRecordKind>(words[at + 1]), body);
            if (at + 2 + length > words.size()) {
                ADD_FAILURE() << "a record of " << length << " words is cut";
                break;
            }
            records.push_back({words[at], words[at] ? 0 : words[at + 1], {body, body + length}});
            at += 2 + length;
        }
        // The capabilities come first, as a count and two words for each. Dropping them lets the
        // tests index from the record after them.
        EXPECT_EQ(records.at(0).body.size(), 1 + 2 * kSVGA3dCaps);
        records.erase(records.begin());
        return records;
    }

  private:
    const TestDirectory directory_;
};

constexpr uint32_t Kind(MKSRecordKind kind) { return static_cast<uint32_t>(kind); }

TEST_F(MKSRenderRecordTest, TheFileTellsWhatWasDrawn) {
    const uint32_t sid = MakeScreen(3, {10, 20}, 4, 2, 0);
    const uint64_t oldFence = mksRenderOps.active.CreateFence();
    Set(MKSRecordRequest::Start);
    mksRenderOps.active.FillRect({sid, 0, 0}, 0x123456, {1, 0, 2, 2});
    for (const uint32_t mode : {MKS_MAP_READ, MKS_MAP_WRITE}) {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({sid, 0, 0}, mode, &map);
        // The fill begins at x = 1, which is byte 4 with four bytes a pixel, and the colour's low
        // byte comes first.
        EXPECT_EQ(memcmp(map.data + 4, "\x56\x34\x12", 3), 0);  // the renderer has done it
        mksRenderOps.active.UnmapImage(&map);
    }
    mksRenderOps.active.SurfaceCopy({sid, 0, 0}, {sid, 0, 0}, {0, 0, 0, 1, 1, 1, 3, 1, 0});
    mksRenderOps.active.DestroyFence(oldFence);
    mksRenderOps.active.DestroyFence(mksRenderOps.active.CreateFence());
    SWBScreen_Destroy(3);
    Set(MKSRecordRequest::Close);
    mksRenderOps.active.FillRect({sid, 0, 0}, 0, {0, 0, 1, 1});

    std::vector<Record> records = Read("mks-replay.gz");
    ASSERT_EQ(records.size(), 9u);
    EXPECT_EQ(records[0], (Record{0, Kind(MKSRecordKind::Screens), {5, 3, 4, 2, 10, 20}}));
    EXPECT_EQ(records[1],
              (Record{0, Kind(MKSRecordKind::FillRect), {sid, 0, 0, 0x123456, 1, 0, 2, 2}}));
    EXPECT_EQ(records[2], (Record{0, Kind(MKSRecordKind::ReadMap), {sid, 0, 0, 0, 0, 0, 4, 2, 1}}));
    EXPECT_EQ(records[3].kind, Kind(MKSRecordKind::WriteImage));
    // Keeps two pixels. Word 15 is the one at x = 0, which was never filled and may hold anything;
    // word 16 has the fill colour.
    records[3].body.resize(17);
    EXPECT_THAT(records[3].body,
                ElementsAre(sid, 0, 0, 0, 0, 0, 0, 4, 2, 1, 0, 0, 0, 16, 32, testing::_, 0x123456));
    EXPECT_EQ(records[4], (Record{1042, 0, {sid, 0, 0, sid, 0, 0, 0, 0, 0, 1, 1, 1, 3, 1, 0}}));
    // The first fence created while recording is number 1 in the file. The older one was made
    // before the start, so its destruction leaves no record.
    EXPECT_EQ(records[5], (Record{0, Kind(MKSRecordKind::CreateFence), {1}}));
    EXPECT_EQ(records[6], (Record{0, Kind(MKSRecordKind::DestroyFence), {1}}));
    EXPECT_EQ(records[7], (Record{0, Kind(MKSRecordKind::Screens), {0}}));
    EXPECT_EQ(records[8].kind, Kind(MKSRecordKind::End));
}

// Whoever reads the file knows the guest's commands.
TEST_F(MKSRenderRecordTest, StatesHaveTheSizeOfTheirCommands) {
    constexpr size_t kBlendWords = 104 / 4;
    mksRenderOps.installed.DXDefineBlendState = [](const MKSRenderBlendState&) { return 7U; };
    Set(MKSRecordRequest::Start);
    MKSRenderBlendState blend = {};
    blend.targets[7].logicOp = 3;
    mksRenderOps.active.DXDefineBlendState(blend);
    Set(MKSRecordRequest::Close);
    const std::vector<Record> records = Read("mks-replay.gz");
    const auto found = std::ranges::find(records, 1193u, &Record::command);
    ASSERT_NE(found, records.end());
    ASSERT_EQ(found->body.size(), kBlendWords);
    // logicOp follows its enable byte, so it is the second byte of the last word: 3 << 8 = 0x300.
    EXPECT_EQ(found->body.back(), 3u << 8);
}

TEST_F(MKSRenderRecordTest, RequestsReplaceEachOther) {
    MKSRenderRecord_Request(MKSRecordRequest::Start);
    EXPECT_TRUE(MKSRenderRecord_IsChangePending());
    // Replaces the start before it was applied, so nothing is left to do and no file appears.
    MKSRenderRecord_Request(MKSRecordRequest::Close);
    EXPECT_FALSE(MKSRenderRecord_IsChangePending());
    MKSRenderRecord_Apply();
    EXPECT_NE(access("mks-replay.gz", F_OK), 0);

    mks.config.replayUseGzip = false;
    Set(MKSRecordRequest::Open);
    // Must leave no record: a recording begun with Open is expected to hold the capabilities
    // alone, without the screens and end records that Start gives.
    MakeSurface(SVGA3D_X8R8G8B8, 4, 4, 0);
    Set(MKSRecordRequest::Close);
    EXPECT_THAT(Read("mks-replay"), IsEmpty());
    Set(MKSRecordRequest::Open);
    Set(MKSRecordRequest::Close);
    EXPECT_EQ(access("mks-replay-0", F_OK), 0);  // the first one
}

}  // namespace
