#include "devices/net/netPkt.h"

#include <gtest/gtest.h>

#include <random>

#include "devices/net/testing/testFrames.h"

namespace {

const MACAdapter kAdapter;

// In pieces of odd lengths behind the first, so that sums cross them at odd offsets.
MACSGList Split(const Frame& frame, size_t firstLength = 101) {
    MACSGList list(MACSGList::HostMemory);
    for (size_t start = 0; start < frame.size();) {
        const size_t length = std::min(start == 0 ? firstLength : 777, frame.size() - start);
        list.Append(reinterpret_cast<uintptr_t>(&frame[start]), length);
        start += length;
    }
    return list;
}

std::vector<Frame> Offload(const Frame& frame, const NetPktOffload& offload) {
    std::vector<Frame> frames;
    const NetPktSegments segments = NetPkt_TxOffload(&kAdapter, Split(frame), offload);
    for (const NetPktSegment* segment = segments.get(); segment; segment = segment->next) {
        frames.emplace_back(segment->Frame().begin(), segment->Frame().end());
    }
    return frames;
}

NetPktOffload Parsed(const Frame& frame, NetPktOffload offload) {
    EXPECT_TRUE(NetPkt_ParseTxHeaders(&kAdapter, Split(frame), &offload));
    return offload;
}

TEST(NetPkt, SegmentsAsASenderWithoutOffloadWould) {
    const struct {
        const char* name;
        TestDatagram datagram;
        size_t length;
        uint16_t mss;
    } cases[] = {
        {"seven segments", {}, 8946, 1448},
        {"one short segment", {}, 100, 1448},
        {"a whole number", {}, 2896, 1448},
        {"odd sizes", {}, 5001, 537},
        {"counters wrap", {.ipId = 0xFFFF, .sequence = 0xFFFFFF00}, 4000, 1000},
        {"IPv6", {.ipv6 = true}, 65000, 1428},
        {"tagged by the guest", {.vlan = 7}, 3000, 1448},
        {"UDP", {.tcp = false}, 3000, 1472},
    };
    for (auto [name, datagram, length, mss] : cases) {
        datagram.payload = TestFrame_Pattern(length);
        const Frame frame = datagram.BuildWith(TestChecksums::ForSegmentation);
        EXPECT_EQ(Offload(frame, Parsed(frame, {.mss = mss})), datagram.BuildSegments(mss)) << name;
        // What the guest has left in the field doesn't matter when the engine sums for it.
        const Frame complete = datagram.Build();
        NetPktOffload offload = Parsed(complete, {.mss = mss, .pseudoValid = true});
        if (datagram.vlan < 0) {
            offload.vlanTag = 0x81000064;
            datagram.vlan = 100;
        }
        EXPECT_EQ(Offload(complete, offload), datagram.BuildSegments(mss)) << name;
    }
}

TEST(NetPkt, FillsChecksumsWhateverTheyComeTo) {
    for (TestDatagram datagram : {TestDatagram{}, {.tcp = false}, {.ipv6 = true, .tcp = false}}) {
        datagram.payload = TestFrame_Pattern(1001);
        // With its own checksum in two bytes that were zero, a datagram sums to the special case.
        datagram.payload[0] = datagram.payload[1] = 0;
        for (int round = 0; round < 2; round++) {
            const Frame frame = datagram.BuildWith(TestChecksums::ForOffload);
            const Frame expected = datagram.Build();
            EXPECT_EQ(
                Offload(frame, Parsed(frame, {.ipcEnable = !datagram.ipv6, .tucEnable = true})),
                std::vector<Frame>{expected});
            std::copy_n(&expected[datagram.ChecksumOffset()], 2, datagram.payload.data());
        }
    }
}

TEST(NetPkt, RefusesRequestsThatDoNotFit) {
    const Frame frame = TestDatagram{.payload = TestFrame_Pattern(5000)}.Build();
    const NetPktOffload good = Parsed(frame, {.mss = 1448});
    const std::pair<const char*, void (*)(NetPktOffload*)> cases[] = {
        {"segments too long", [](NetPktOffload* o) { o->mss = 1601 - o->hdrLen; }},
        {"thousands of segments", [](NetPktOffload* o) { o->mss = 1; }},
        {"payload beyond the frame", [](NetPktOffload* o) { o->payLen++; }},
        {"no payload", [](NetPktOffload* o) { o->payLen = 0; }},
        {"IP sum beyond the headers", [](NetPktOffload* o) { o->ipcLen = 41; }},
        {"field beyond the headers", [](NetPktOffload* o) { o->tucOffset = o->hdrLen - 1; }},
        {"no room for IPv6", [](NetPktOffload* o) { o->tsoIPv4 = false, o->ipcStart = 0xFFFF; }},
        {"no room for TCP", [](NetPktOffload* o) { o->tucStart++; }},
        {"too long without segmentation", [](NetPktOffload* o) { o->mss = 0; }},
    };
    for (const auto& [name, spoil] : cases) {
        NetPktOffload offload = good;
        spoil(&offload);
        EXPECT_TRUE(Offload(frame, offload).empty()) << name;
    }
    EXPECT_TRUE(Offload(Frame(11), {.vlanTag = 1}).empty());

    NetPktOffload offload = {.ipcEnable = true};
    EXPECT_FALSE(
        NetPkt_ParseTxHeaders(&kAdapter, Split(TestDatagram{.ipv6 = true}.Build()), &offload));
    offload = {.tucEnable = true};
    EXPECT_FALSE(NetPkt_ParseTxHeaders(&kAdapter, Split(frame, 53), &offload));
    const Frame fragment = TestDatagram{.fragmentWord = 0x2000}.Build();
    EXPECT_FALSE(NetPkt_ParseTxHeaders(&kAdapter, Split(fragment), &offload));
}

TEST(NetPkt, JudgesReceivedFrames) {
    constexpr NetPktRxInfo kGood = {.ipv4 = true,
                                    .tcp = true,
                                    .ipChecked = true,
                                    .ipChecksumOk = true,
                                    .l4ChecksumOk = true,
                                    .ipId = 0x1234,
                                    .l4Offset = 34};
    using Change = void (*)(Frame*, NetPktRxInfo*);
    const struct {
        const char* name;
        TestDatagram datagram;
        Change change;
    } cases[] = {
        {"padded", {}, [](Frame* f, NetPktRxInfo*) { f->resize(f->size() + 5, 0xEE); }},
        {"tagged", {.vlan = 1}, [](Frame*, NetPktRxInfo* i) { i->l4Offset = 38; }},
        {"bad header", {}, [](Frame* f, NetPktRxInfo* i) { (*f)[22]++, i->ipChecksumOk = false; }},
        {"bad payload",
         {},
         [](Frame* f, NetPktRxInfo* i) { f->back()++, i->l4ChecksumOk = false; }},
        {"UDP without a checksum",
         {.tcp = false},
         [](Frame* f, NetPktRxInfo* i) { (*f)[40] = (*f)[41] = 0, std::swap(i->tcp, i->udp); }},
        {"first fragment",
         {.fragmentWord = 0x2000},
         [](Frame*, NetPktRxInfo* i) {
             i->fragment = i->firstFragment = true, i->l4ChecksumOk = false;
         }},
        {"IPv6",
         {.ipv6 = true},
         [](Frame*, NetPktRxInfo* i) {
             *i = {.ipv6 = true,
                   .tcp = true,
                   .ipChecked = true,
                   .l4ChecksumOk = true,
                   .l4Offset = 54};
         }},
        {"IPv6 fragment",
         {.ipv6 = true},
         [](Frame* f, NetPktRxInfo* i) {
             (*f)[20] = 44,
             *i = {.ipv6 = true, .fragment = true, .ipChecked = true, .l4Offset = 54};
         }},
        {"header beyond the frame",
         {},
         [](Frame* f, NetPktRxInfo* i) { (*f)[14] = 0x4F, *i = {}; }},
        {"wrong version", {}, [](Frame* f, NetPktRxInfo* i) { (*f)[14] = 0x55, *i = {}; }},
    };
    for (auto [name, datagram, change] : cases) {
        datagram.payload = TestFrame_Pattern(15);
        Frame frame = datagram.Build();
        NetPktRxInfo expected = kGood;
        change(&frame, &expected);
        EXPECT_EQ(NetPkt_ProcessRxOffload(frame), expected) << name;
    }
}

// Finds most in builds with the address sanitizer.
TEST(NetPkt, StaysWithinDamagedFrames) {
    std::mt19937 random(1);
    for (int round = 0; round < 20000; round++) {
        Frame frame = TestDatagram{.vlan = round % 3 - 1,
                                   .ipv6 = round % 2 == 0,
                                   .tcp = round % 5 != 0,
                                   .payload = Frame(random() % 200)}
                          .Build();
        for (int i = 0; i < 3; i++) {
            frame[12 + random() % 30] = random() % 2 == 0 ? 0 : random();
        }
        frame = Frame(frame.begin(), frame.end() - random() % 2 * (random() % frame.size()));
        NetPkt_ProcessRxOffload(frame);
        NetPktOffload offload = {.tucEnable = true, .mss = static_cast<uint16_t>(random() % 100)};
        if (NetPkt_ParseTxHeaders(&kAdapter, Split(frame), &offload)) {
            reinterpret_cast<uint8_t*>(&offload)[2 + random() % 18] = random();
            for (const Frame& segment : Offload(frame, offload)) {
                ASSERT_LE(segment.size(), kMACMaxFrameSize);
            }
        }
    }
}

}  // namespace
