// The device "vmci0" as its driver in the guest meets it.
#include <gmock/gmock.h>

#include <random>

#include "devices/crosstalk/vmciFilter.h"
#include "devices/crosstalk/vmciInt.h"
#include "devices/crosstalk/vmciQueuePair.h"
#include "devices/pci/testing/pciGuest.h"
#include "lib/misc/encoding/littleEndian.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

using testing::Each;
using testing::ElementsAre;

namespace {

using Bytes = std::vector<uint8_t>;
// The fixture plays the guest's driver: PowerOn sets up the PCI function, Send and Ask push
// datagrams through the output port and return the result register, and Read drains what
// SendToGuest has queued. Queue pairs are allocated by such a datagram too, after which the tests
// attach to them directly as the process, with the device lock held. A test calls PowerOn before
// the other helpers. The filter's test needs no machine.
constexpr uint16_t kPorts = 0x2000;
// Must equal vmci0.id in kSettings: 0x1234 is 4660.
constexpr uint32_t kContext = 0x1234;
constexpr uint64_t kFirstPage = 0x100;  // of the guest's queues
constexpr VMCIHandle kPair = {kContext, 77};
constexpr char kSettings[] = "vmci0.present = TRUE\nvmci0.id = 4660\n";

// Lays the values end to end in little-endian order without padding. The argument's type sets the
// width, so a plain 1 takes four bytes and a 64-bit field needs uint64_t{...}.
template <typename... Values>
Bytes Pack(Values... values) {
    Bytes bytes;
    const auto add = [&](auto value) {
        bytes.resize(bytes.size() + sizeof value);
        StoreLittleEndian(bytes.data() + bytes.size() - sizeof value, value);
    };
    (add(values), ...);
    return bytes;
}

class VMCI : public pciGuest::Guest {
  protected:
    [[nodiscard]] bool PowerOn(const std::string& settings = kSettings) {
        Start(settings);
        if (!PowerOnModule("DevicePowerOn")) {
            return false;
        }
        bdf_ = BdfOf("vmci0");
        // The base address goes in before the command register turns on I/O decoding, and the
        // device's own ports can be reached only after both.
        WriteConfig(bdf_, PCI_REG_BAR0, kPorts);
        WriteConfig(bdf_, PCI_REG_COMMAND, kPCICommandIO | kPCICommandBusMaster);
        Out(kPorts + VMCI_CAPABILITIES, 4, UINT32_MAX);
        return true;
    }
    int32_t Result() { return static_cast<int32_t>(In(kPorts + VMCI_RESULT_LOW, 4)); }
    // Writes the datagram piece by piece to the one output port. The size must divide the
    // datagram's length, since each piece is copied whole, and can't exceed the four bytes of
    // value.
    int32_t Send(const Bytes& datagram, uint32_t size = 4) {
        for (size_t i = 0; i < datagram.size(); i += size) {
            uint32_t value = 0;
            memcpy(&value, datagram.data() + i, size);
            Out(kPorts + VMCI_DATA_OUT, size, value);
        }
        return Result();
    }
    int32_t Ask(uint32_t resource, const Bytes& payload = {}) {
        return Send(VMCIEncode({{kVMCIHostContext, resource}, {kContext, 9}, payload}));
    }
    // As one string instruction reads it.
    static Bytes Read(size_t length) {
        Bytes buffer(length);
        // The device's hook is called directly here, not through In, so the lock is taken by hand.
        const RecLockScope lock(Device_GetDefaultLock());
        PCIDevice* const pci = &vmciCurrentDevice->pci;
        pci->ops.accessString(pci, VMCI_DATA_IN, false, static_cast<uint32_t>(length), 1,
                              buffer.data());
        return buffer;
    }
    static int32_t SendToGuest(const Bytes& payload, uint32_t source = 5) {
        return VMCIDevice_SendDatagram({{kContext, 9}, {kVMCIHostContext, source}, payload});
    }

    // The page count is written as given, even when it is absurd, but at most 64 page numbers
    // follow it. A larger count thus makes a request that is shorter than it claims.
    static Bytes AllocRequest(uint64_t produceSize, uint64_t consumeSize, uint64_t numPages,
                              VMCIHandle handle = kPair) {
        Bytes request =
            Pack(handle.Word(), uint32_t{0}, uint32_t{0}, produceSize, consumeSize, numPages);
        for (uint64_t i = 0; i < std::min<uint64_t>(numPages, 64); i++) {
            // Scatters the pages, so that neighbours in a queue aren't neighbours in memory:
            // 0x100, 0x105, 0x10A, 0x10F, 0x104 and so on. As 5 and 16 have no common factor, each
            // run of 16 uses its 16 pages once.
            const Bytes page = Pack(static_cast<uint32_t>(kFirstPage + (i * 5) % 16 + i / 16 * 16));
            request.insert(request.end(), page.begin(), page.end());
        }
        return request;
    }
    int32_t Alloc(const Bytes& request) { return Ask(VMCI_RESOURCE_QUEUE_PAIR_ALLOC, request); }

    uint16_t bdf_ = 0;
};

TEST_F(VMCI, TakesDatagramsInAnyPieces) {
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(ReadConfig(bdf_, PCI_REG_IDS), 0x07401C7Bu);
    EXPECT_EQ(Ask(VMCI_RESOURCE_CONTEXT_ID), static_cast<int32_t>(kContext));
    const Bytes query = VMCIEncode(
        {{0, VMCI_RESOURCE_QUERY}, {kContext, 9}, Pack(uint32_t{4}, uint32_t{0}, 1, 10, 13, 99)});
    // The query has 24 bytes of header and 24 of payload, which all three widths divide.
    for (const uint32_t size : {1, 2, 4}) {
        EXPECT_EQ(Send(query, size), 3) << size;
    }
    // The result stays until a header is whole.
    const Bytes header(query.begin(), query.begin() + 23);
    // 23 bytes are one short of a header, so the 3 is still the answer to the query before.
    EXPECT_EQ(Send(header, 1), 3);
    EXPECT_EQ(Send({query[23]}, 1), VMCI_ERROR_INCOMPLETE);
    EXPECT_EQ(Send(Bytes(query.begin() + 24, query.end())), 3);

    // Too long ones are taken to their end, and refused.
    Bytes longOne = VMCIEncode({{0, 1}, {kContext, 9}, Bytes(kVMCIMaxDatagram)});
    EXPECT_EQ(Send(longOne), VMCI_ERROR_INVALID_ARGS);
    // Shows that the device is back at the start of a datagram and takes no leftover bytes for a
    // header.
    EXPECT_EQ(Ask(VMCI_RESOURCE_CONTEXT_ID), static_cast<int32_t>(kContext));

    EXPECT_EQ(Ask(14), VMCI_ERROR_DST_UNREACHABLE);
    EXPECT_EQ(Ask(16), VMCI_ERROR_INVALID_RESOURCE);
    EXPECT_EQ(Send(VMCIEncode({{99, 1}, {kContext, 9}, {}})), VMCI_ERROR_DST_UNREACHABLE);

    // A size near the end of 64 bits is no small one. Only a reset ends it.
    EXPECT_EQ(Send(Pack(uint64_t{0}, uint64_t{0}, ~uint64_t{7})), VMCI_ERROR_INCOMPLETE);
    // The size sent above is 2^64 - 8. Adding the header's 24 in 64 bits would wrap to 16, and the
    // datagram would seem complete already.
    Out(kPorts + VMCI_CONTROL, 4, VMCI_CONTROL_RESET);
    EXPECT_EQ(Ask(VMCI_RESOURCE_CONTEXT_ID), static_cast<int32_t>(kContext));
}

TEST_F(VMCI, GivesDatagramsToTheGuest) {
    ASSERT_TRUE(PowerOn());
    Out(kPorts + VMCI_IMR, 4, VMCI_CAUSE_DATAGRAM);
    Out(kPorts + VMCI_CONTROL, 4, VMCI_CONTROL_INTR_ENABLE);
    const uint32_t line = PCI_GetIntxRoute(PCI_FindFunctionByDevice(vmciCurrentDevice));
    EXPECT_THAT(Read(64), Each(0xFF));
    ASSERT_EQ(SendToGuest(Bytes(6, 1)), VMCI_SUCCESS);
    EXPECT_EQ(LineCount(line), 1u);
    // Reading the cause register also clears it, which lowers the line; the second read therefore
    // gives 0.
    EXPECT_EQ(In(kPorts + VMCI_ICR, 4), VMCI_CAUSE_DATAGRAM);
    EXPECT_EQ(LineCount(line), 0u);
    EXPECT_EQ(In(kPorts + VMCI_ICR, 4), 0u);

    Bytes expected = VMCIEncode({{kContext, 9}, {0, 5}, Bytes(6, 1)});
    expected.resize(40, 0xFF);
    EXPECT_EQ(Read(40), expected);

    // Less than a header isn't begun; more is, and goes on with the next read.
    ASSERT_EQ(SendToGuest(Bytes(16, 2)), VMCI_SUCCESS);
    // The datagram has 24 + 16 = 40 bytes. A read of 20 leaves it in the queue, the next takes 32
    // bytes, and the last gets the remaining 8 and then filler.
    EXPECT_THAT(Read(20), Each(0xFF));
    Bytes whole = Read(32);
    const Bytes rest = Read(16);
    whole.insert(whole.end(), rest.begin(), rest.begin() + 8);
    EXPECT_EQ(whole, VMCIEncode({{kContext, 9}, {0, 5}, Bytes(16, 2)}));
    EXPECT_THAT(Bytes(rest.begin() + 8, rest.end()), Each(0xFF));

    // Room is kept for this process's events.
    while (SendToGuest(Bytes(10'000)) == VMCI_SUCCESS) {
    }
    // The loop ends on any error, so this pins down which one it is.
    EXPECT_EQ(SendToGuest(Bytes(10'000)), VMCI_ERROR_NO_RESOURCES);
    EXPECT_EQ(SendToGuest(Bytes(10'000), 0), VMCI_SUCCESS);
}

TEST_F(VMCI, ChecksQueuePairs) {
    ASSERT_TRUE(PowerOn());
    vmciCurrentDevice->capabilities = VMCI_CAPABILITY_DATAGRAM;
    // One data page and one header page for each queue make 4, not 5.
    EXPECT_EQ(Alloc(AllocRequest(4096, 4096, 5)), VMCI_ERROR_INVALID_ARGS);
    EXPECT_EQ(Alloc(AllocRequest(~uint64_t{0}, 4096, 4)), VMCI_ERROR_INVALID_ARGS);
    // Here the count is the right one for such a size, 2^52 + 1 pages and 2 for the other queue,
    // so the request fails for its size and not for a mismatch.
    EXPECT_EQ(Alloc(AllocRequest(~uint64_t{0}, 4096, (uint64_t{1} << 52) + 3)),
              VMCI_ERROR_NO_RESOURCES);
    // 91 + 2 = 93 is right as well, but only 64 page numbers are in the request.
    EXPECT_EQ(Alloc(AllocRequest(uint64_t{90} << 12, 4096, 93)), VMCI_ERROR_INVALID_ARGS);
    EXPECT_EQ(Alloc(AllocRequest(4096, 4096, 4, {kVMCINoId, 1})), VMCI_ERROR_INVALID_HANDLE);
    EXPECT_EQ(Alloc(AllocRequest(4096, 4096, 4)), VMCI_SUCCESS);
    EXPECT_EQ(Alloc(AllocRequest(4096, 4096, 4)), VMCI_ERROR_ALREADY_EXISTS);

    const RecLockScope lock(Device_GetDefaultLock());
    const VMCIQueuePairRef pair = VMCIQueuePair_Attach(kPair);
    ASSERT_NE(pair, nullptr);
    // A pair has one end in the process, and it is taken.
    EXPECT_EQ(VMCIQueuePair_Attach(kPair), nullptr);
    const Bytes data(5000, 7);
    // One byte stays free, so 4095 of the 5000 fit.
    EXPECT_EQ(VMCIQueuePair_Enqueue(pair.get(), data), 4095);
    EXPECT_EQ(VMCIQueuePair_Enqueue(pair.get(), data), VMCI_ERROR_QUEUE_FULL);
    Bytes buffer(10);
    // This is the other direction, into which the guest has put nothing.
    EXPECT_EQ(VMCIQueuePair_Dequeue(pair.get(), buffer), VMCI_ERROR_QUEUE_EMPTY);
    const uint64_t broken = 4096;  // the guest's tail
    // Offset 8 of the first page is the producer tail of the guest's produce queue. Indexes run
    // from 0 to 4095, so 4096 is just out of range.
    PhysMem_Write(pair->pages[0] * kPageSize + 8, &broken, 8, 0, PHYSMEM_REQUESTER_CPU);
    EXPECT_EQ(VMCIQueuePair_Dequeue(pair.get(), buffer), VMCI_ERROR_INVALID_SIZE);

    EXPECT_EQ(Ask(VMCI_RESOURCE_QUEUE_PAIR_DETACH, Pack(kPair.Word() + 1)),
              VMCI_ERROR_INVALID_HANDLE);
    EXPECT_EQ(Ask(VMCI_RESOURCE_QUEUE_PAIR_DETACH, Pack(kPair.Word())), VMCI_SUCCESS);
    // The reference keeps the structure alive after the guest has detached, so the call is still
    // valid and reports the state.
    EXPECT_EQ(VMCIQueuePair_Enqueue(pair.get(), data), VMCI_ERROR_DETACHED);
}

// Both directions, through scattered pages and round the end, beside a plain byte stream.
TEST_F(VMCI, QueuesKeepTheirBytesInOrder) {
    // Not a multiple of the page size, so the end of the queue falls inside a page. Three data
    // pages and a header make 4 for each queue, hence 8 in the request and the rotation by 4.
    constexpr uint64_t kSize = 10'000;
    ASSERT_TRUE(PowerOn());
    vmciCurrentDevice->capabilities = VMCI_CAPABILITY_DATAGRAM;
    ASSERT_EQ(Alloc(AllocRequest(kSize, kSize, 8)), VMCI_SUCCESS);
    const RecLockScope lock(Device_GetDefaultLock());
    const VMCIQueuePairRef pair = VMCIQueuePair_Attach(kPair);
    // The guest's end is the same pair, seen from the other side.
    VMCIQueuePair guest = *pair;
    std::rotate(guest.pages.begin(), guest.pages.begin() + 4, guest.pages.end());
    // A fixed seed, so that a failure comes back at the same step.
    std::mt19937 random(1);
    uint8_t sent[2] = {}, received[2] = {};
    for (int i = 0; i < 2000; i++) {
        const bool toGuest = random() % 2 == 0;
        VMCIQueuePair* const from = toGuest ? pair.get() : &guest;
        VMCIQueuePair* const to = toGuest ? &guest : pair.get();
        Bytes data(random() % kSize);
        for (size_t j = 0; j < data.size(); j++) {
            data[j] = static_cast<uint8_t>(sent[toGuest] + j);
        }
        const int64_t written = VMCIQueuePair_Enqueue(from, data);
        // Only what was accepted advances the stream, and an error counts as nothing. The counter
        // wraps like the bytes do: after 300 bytes from 0 the next one is 44.
        sent[toGuest] += static_cast<uint8_t>(std::max<int64_t>(written, 0));
        // Enqueue is done with data, so it serves as the buffer. The length is between 0 and
        // data.size(), also when data is empty, and often leaves bytes behind for later rounds.
        const int64_t read =
            VMCIQueuePair_Dequeue(to, std::span(data).first(random() % kSize % (data.size() + 1)));
        // A negative result, as from an empty queue, skips the loop.
        for (int64_t j = 0; j < read; j++) {
            ASSERT_EQ(data[j], received[toGuest]++) << i;
        }
    }
}

TEST_F(VMCI, SurvivesASuspend) {
    ASSERT_TRUE(PowerOn());
    vmciCurrentDevice->capabilities = VMCI_CAPABILITY_DATAGRAM;
    ASSERT_EQ(Alloc(AllocRequest(4096, 4096, 4)), VMCI_SUCCESS);
    const Bytes query = VMCIEncode({{0, 0}, {kContext, 9}, Pack(1u, 0u, 1u)});
    // Stops after the header and four bytes of payload, so the checkpoint has to carry half a
    // datagram.
    ASSERT_EQ(Send(Bytes(query.begin(), query.begin() + 28)), VMCI_ERROR_INCOMPLETE);
    ASSERT_EQ(SendToGuest(Bytes(16, 2)), VMCI_SUCCESS);
    ASSERT_EQ(SendToGuest(Bytes(16, 3)), VMCI_SUCCESS);
    // Takes only the header of the first datagram, which leaves one partly read and one whole.
    const Bytes start = Read(24);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("vmci0"), CHECKPOINT_DONE);

    ASSERT_TRUE(PowerOn());
    ASSERT_EQ(checkpoint.Restore("vmci0"), CHECKPOINT_DONE);
    TestCheckpoint again;
    // Saved before the sync, while the state must still be exactly what was restored.
    EXPECT_EQ(again.Save("vmci0"), CHECKPOINT_DONE);
    EXPECT_EQ(again, checkpoint);
    ASSERT_EQ(checkpoint.Sync("vmci0", CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
    EXPECT_EQ(Send(Bytes(query.begin() + 28, query.end())), 1);
    EXPECT_THAT(Read(16), Each(2));
    EXPECT_EQ(Read(40), VMCIEncode({{kContext, 9}, {0, 5}, Bytes(16, 3)}));
    // The restored device adds this one behind the two old datagrams. Its context id is at offset
    // 32, after 24 bytes of header and 8 of payload.
    const Bytes event = Read(48);
    EXPECT_EQ(LoadLittleEndian<uint32_t>(event.data() + 32), kContext);
    {
        const RecLockScope lock(Device_GetDefaultLock());
        EXPECT_NE(VMCIQueuePair_Attach(kPair), nullptr);
    }

    // Capabilities that the device doesn't accept make the whole restore fail.
    checkpoint.Set("CAPABILITIES", uint32_t{0x1000});
    EXPECT_EQ(checkpoint.Restore("vmci0"), CHECKPOINT_FAILED);
}

TEST_F(VMCI, RefusesReservedContexts) {
    EXPECT_FALSE(PowerOn("vmci0.present = TRUE\nvmci0.id = 5\n"));
    // The refusal stops the power-on and leaves no device behind.
    EXPECT_FALSE(VMCIDevice_IsPresent());
}

TEST(VMCIFilter, LetsThroughWhatNoRuleDenies) {
    const auto toHost = [](uint32_t resource) {
        return VMCIFilter_CheckToHost({{0, resource}, {}, {}});
    };
    const auto toOther = [](uint32_t resource, const Bytes& payload = {}) {
        return VMCIFilter_CheckToHost({{99, resource}, {}, payload});
    };
    Bytes request(32);
    request[1] = 1;
    // Port 1500 is outside the first rule's range and inside the second's.
    StoreLittleEndian<uint32_t>(request.data() + 8, 1500);

    ASSERT_TRUE(VMCIFilter_Install("action=d,protocol=*,direction=h,dstport=0-100"));
    // 11 passes although 0-100 covers it, while 12 is denied; 101 is just past the range.
    EXPECT_TRUE(toHost(11));
    EXPECT_FALSE(toHost(12));
    EXPECT_TRUE(toHost(101));
    EXPECT_FALSE(toOther(2));
    EXPECT_TRUE(toOther(kVSockGuestResource, request));
    ASSERT_TRUE(VMCIFilter_Install("action=d,protocol=s,direction=*,dstport=1000-2000"));
    EXPECT_FALSE(toOther(kVSockGuestResource, request));
    EXPECT_FALSE(VMCIFilter_Install("action=x"));
    // A rule that can't be parsed leaves the installed ones in force.
    EXPECT_FALSE(toOther(kVSockGuestResource, request));
    VMCIFilter_Uninstall();
    EXPECT_TRUE(toOther(kVSockGuestResource, request));
}

}  // namespace
