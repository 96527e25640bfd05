// The xHCI controller and its pointer as a driver meets them, with the test in the place of the
// guest's driver and of the MKS.
#include <gmock/gmock.h>

#include <bit>
#include <random>

#include "devices/pci/testing/pciGuest.h"
#include "devices/usb/usbPointer.h"
#include "devices/usb/xhciRegs.h"
#include "mks/input/mksGamingMouse.h"
#include "mks/input/mksInputState.h"
#include "mks/swb/swbScreen.h"
#include "qev/calls/keyboard.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "vmcore/intr/intrShared.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Plays the guest's driver against the xHCI controller: the fixture lays out contexts and rings in
// guest memory, writes registers and doorbells, and reads back the events that the controller
// posts. StartController resets the controller and the test's own ring positions together,
// Enumerate then brings the pointer to its configured state, and Listen offers a buffer for one
// report. Host input enters through Point, comes out when timers run or a doorbell is rung, and is
// decoded by TakeReport. The positions in commands_, control_, reports_ and events_ must stay in
// step with the controller's, so a reset without StartController needs care. Later tests cover
// interrupts, sleep, checkpoints, removal and malformed requests.
constexpr SWBScreenDef kScreens[] = {{0, SWB_SCREEN_PRIMARY, 1024, 768, 0, 0},
                                     {1, 0, 800, 600, 1024, 100}};
// How many entries of kScreens the two functions below admit to. SetUp puts it back to 1 because a
// test may leave it at 2.
int numScreens = 1;
int numModeChanges = 0;

}  // namespace

void MKSGamingMouse_DevicesChanged() { numModeChanges++; }
// An id from numScreens up has no screen: with numScreens at 1, id 1 gives nothing although
// kScreens has an entry for it.
std::optional<SWBScreenDef> SWBScreen_GetInfo(int32_t id) {
    return id < numScreens ? std::optional(kScreens[id]) : std::nullopt;
}
// The second screen begins at x = 1024 and is 800 wide, so both span 1824. It covers y from 100 to
// 700, which leaves the height at 768.
miBox SWBScreen_GetBoundingBox() {
    return numScreens == 1 ? miBox{0, 0, 1024, 768} : miBox{0, 0, 1824, 768};
}

namespace {

using Bytes = std::vector<uint8_t>;
// Lies below 4 GiB, so the low half of the 64-bit BAR, which is the half that PlaceRegisters
// writes, has room for the whole address.
constexpr uint64_t kBar = 0xE0000000;

// Where the driver keeps things.
constexpr uint64_t kContextTable = 0x10000, kInput = 0x11000, kOutput = 0x12000;
// A ring has 0x1000 bytes up to its neighbour, room for 256 requests of 16 bytes. There is no
// wrap, so a test that queues more between two calls of StartController would write into the next
// area.
constexpr uint64_t kCommands = 0x13000, kControl = 0x14000, kReports = 0x15000;
constexpr uint64_t kSegmentTable = 0x16000, kEvents = 0x17000, kBuffer = 0x18000;
// The smallest segment that xHCI permits. With two segments the event ring has 32 places, few
// enough for a test to fill it or go round it.
constexpr uint32_t kEventsPerSegment = 16;

// The driver's end of a ring. The position just counts up and no link leads back to the start, so
// the cycle bit of a new request can stay 1 until StartController begins afresh.
struct Ring {
    uint64_t start;
    uint32_t next = 0;
    uint64_t Next() { return start + next++ * sizeof(XHCITRB); }
};

class XHCI : public pciGuest::Guest {
  protected:
    static constexpr char kSettings[] =
        "usb_xhci.present = TRUE\nguestOS = debian10-64\npciBridge4.present = TRUE\n"
        "pciBridge4.virtualDev = pcieRootPort\n";

    void SetUp() override {
        numScreens = 1;
        PowerOn();
        StartController();
    }
    // Can be called again within a test to get a machine with other settings. It leaves the
    // registers reachable but the controller stopped, so a test that needs rings calls
    // StartController afterwards.
    void PowerOn(const std::string& settings = "") {
        Start(kSettings + settings);
        ASSERT_TRUE(PowerOnModule("DevicePowerOn"));
        PlaceRegisters();
    }
    void PlaceRegisters() {
        // Bus numbers come first, since a bridge passes config accesses on only for the buses in
        // its range. 0x030300 reads, from the low byte, as primary bus 0, secondary bus 3 and last
        // bus 3.
        WriteConfig(BdfOf("pciBridge4"), PCI_REG_BUS_NUMBERS, 0x030300);
        WriteConfig(BdfOf("usb_xhci"), PCI_REG_BAR0, kBar);
        // Memory decoding makes the registers answer at kBar. Bus mastering lets the controller
        // reach the rings in guest memory and send its messages.
        WriteConfig(BdfOf("usb_xhci"), PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
    }
    // Everything that the controller reads at its start must be in place before the run bit is
    // written at the end. Tests also call this in mid-course to recover from whatever state they
    // have caused.
    void StartController() {
        Set(XHCI_USBCMD, XHCI_CMD_RESET);
        // Clears 0x10000 to 0x17FFF, which is everything but kBuffer. An old request or event
        // whose cycle bit is still 1 would otherwise pass for a new one.
        Poke(kContextTable, Bytes(0x8000));
        commands_ = {kCommands};
        control_ = {kControl};
        reports_ = {kReports};
        events_ = 0;
        Set(XHCI_CONFIG, 8);
        Set64(XHCI_DCBAAP, kContextTable);
        Set64(XHCI_CRCR, kCommands | XHCI_CRCR_CYCLE);
        for (const uint64_t segment : {0, 1}) {
            // An entry of the table has 16 bytes, with the address at 0 and the number of events
            // at 8. Segment 1 begins at 0x17100, right behind segment 0, so TakeEvent can treat
            // the two as one array of 32.
            Poke(kSegmentTable + segment * 16, kEvents + segment * kEventsPerSegment * 16);
            Poke(kSegmentTable + segment * 16 + 8, uint64_t{kEventsPerSegment});
        }
        // The size precedes the address because writing ERSTBA is what makes an xHCI controller
        // start on the table.
        Set(XHCI_ERSTSZ, 2);
        Set64(XHCI_ERSTBA, kSegmentTable);
        Set64(XHCI_ERDP, kEvents);
        Set(XHCI_IMAN, XHCI_IMAN_ENABLE);
        Set(XHCI_USBCMD, XHCI_CMD_RUN | XHCI_CMD_INTERRUPTS);
    }

    uint32_t Get(uint32_t offset) { return static_cast<uint32_t>(Read(kBar + offset, 4)); }
    void Set(uint32_t offset, uint32_t value) { Write(kBar + offset, 4, value); }
    // The low half goes first, the order that xHCI asks of drivers for its 64-bit registers. The
    // high half is written even when it is 0.
    void Set64(uint32_t offset, uint64_t value) {
        Set(offset, static_cast<uint32_t>(value));
        Set(offset + 4, value >> 32);
    }
    uint32_t GetPort(uint32_t number) { return Get(kXHCIPorts + (number - 1) * kXHCIPortStride); }
    // Replaces the whole register. Change bits are cleared by writing 1 to them, and power has to
    // be repeated or the port would be switched off.
    void SetPort(uint32_t number, uint32_t value) {
        Set(kXHCIPorts + (number - 1) * kXHCIPortStride, value);
    }
    // Slot 0 with target 0 stands for the command ring; for a device slot the target is the
    // endpoint's id. This method hides the type of the same name, hence "struct Ring" elsewhere in
    // the class.
    void Ring(uint32_t slot, uint32_t target) { Set(kXHCIDoorbells + slot * 4, target); }

    // The next event, if there is one.
    std::optional<XHCITRB> TakeEvent() {
        const uint32_t total = 2 * kEventsPerSegment;
        const auto event = Peek<XHCITRB>(kEvents + events_ % total * 16);
        // The controller flips its cycle bit with each lap. In lap 0 an event is new if the bit is
        // 1; with events_ at 32 the test is back at place 0 in lap 1, where a 1 is left over from
        // lap 0 and a 0 marks a new event.
        if (event.Has(XHCI_TRB_CYCLE) == (events_ / total % 2 != 0)) {
            return {};
        }
        events_++;
        // Gives the place back to the controller by naming the next one to be read; after event 31
        // that is kEvents again. Writing 1 to the busy bit clears it, which allows another
        // interrupt.
        Set64(XHCI_ERDP, (kEvents + events_ % total * 16) | XHCI_ERDP_BUSY);
        return event;
    }
    std::vector<uint32_t> TakeEventTypes() {
        std::vector<uint32_t> types;
        while (const std::optional<XHCITRB> event = TakeEvent()) {
            types.push_back(event->Type());
        }
        return types;
    }

    // Makes the request valid at once through its cycle bit but rings no doorbell, so that several
    // can be put in place before the controller is told.
    static void Queue(struct Ring* ring, uint64_t parameter, uint32_t status, uint32_t control) {
        Poke(ring->Next(), XHCITRB{parameter, status, control | XHCI_TRB_CYCLE});
    }
    // Leaves the event in the ring, for tests that let events pile up or do not care about the
    // outcome. Command is the variant that waits for the result.
    void SubmitCommand(uint32_t type, uint32_t bits = 0, uint64_t parameter = kInput) {
        Queue(&commands_, parameter, 0, XHCITRB_OfType(type) | bits);
        Ring(0, 0);
    }
    // Its code.
    uint32_t Command(uint32_t type, uint32_t bits = 1 << 24, uint64_t parameter = kInput) {
        // The event ring must be empty before this, because the next event is taken for the
        // answer. The default bits name slot 1.
        SubmitCommand(type, bits, parameter);
        // A missing event turns into zeros, whose type 0 fails the check below. The event is kept
        // because Enumerate reads the new slot's number from it.
        last_ = TakeEvent().value_or(XHCITRB{});
        EXPECT_EQ(last_.Type(), XHCI_TRB_COMMAND_DONE);
        return last_.status >> 24;
    }
    // A control request that reads up to `length` bytes, or none; what it brings, or the code.
    std::variant<Bytes, uint32_t> Request(uint8_t type, uint8_t request, uint16_t value,
                                          uint16_t length) {
        // One byte more than was asked for is filled with 0xEE; if it has changed at the end, the
        // controller has written past the buffer.
        Poke(kBuffer, Bytes(length + 1, 0xEE));
        // The eight bytes of the setup packet travel in the parameter itself and not behind an
        // address, which is why the length is 8 whatever the request.
        Queue(&control_, std::bit_cast<uint64_t>(USBSetup{type, request, value, 0, length}), 8,
              XHCITRB_OfType(XHCI_TRB_SETUP));
        if (length != 0) {
            Queue(&control_, kBuffer, length, XHCITRB_OfType(XHCI_TRB_DATA) | XHCI_TRB_SHORT_EVENT);
        }
        Queue(&control_, 0, 0, XHCITRB_OfType(XHCI_TRB_STATUS) | XHCI_TRB_EVENT);
        Ring(1, kXHCIControlEndpoint);
        uint32_t missing = 0;
        // A short answer yields two events, first the short packet with the number of missing
        // bytes and then the success of the status stage. Asking 64 bytes of an 18-byte descriptor
        // gives 46 missing, and 64 - 46 = 18 are returned. Another code ends the loop, as does a
        // missing event, which counts as code 0.
        for (;;) {
            const XHCITRB event = TakeEvent().value_or(XHCITRB{});
            const uint32_t code = event.status >> 24;
            if (code == XHCI_SHORT_PACKET) {
                missing = event.status & 0xFFFFFF;
            } else if (code == XHCI_SUCCESS) {
                EXPECT_EQ(Peek<uint8_t>(kBuffer + length), 0xEE);
                return Peek(kBuffer, length - missing);
            } else {
                return code;
            }
        }
    }

    void PokeEndpoint(uint32_t id, uint32_t type, uint32_t packet, uint64_t ring) {
        // The input context starts with 32 bytes of flags and then the slot's context, so endpoint
        // 1 lies at kInput + 64. Besides packet size and type the value holds 3, the permitted
        // number of errors, from bit 1 on.
        Poke(kInput + (id + 1) * 32 + 4, packet << 16 | type << 3 | 3 << 1);
        // Bit 0 is the cycle state that the controller is to expect, 1 as in the requests that
        // Queue writes.
        Poke(kInput + (id + 1) * 32 + 8, ring | 1);
    }
    // Up to the pointer's configuration, as drivers do.
    void Enumerate() {
        // Expects the connection of the pointer as the one event so far, so this must follow
        // StartController directly. It leaves the event ring empty and the device in slot 1.
        ASSERT_THAT(TakeEventTypes(), ElementsAre(XHCI_TRB_PORT_CHANGED));
        SetPort(1, XHCI_PORT_POWER | XHCI_PORT_CONNECT_CHANGE | XHCI_PORT_RESET);
        ASSERT_THAT(TakeEventTypes(), ElementsAre(XHCI_TRB_PORT_CHANGED));
        // 0x603 is connected, enabled, powered and speed 1, which is full speed. The mask still
        // covers bit 17, so the connect change must be gone, but not bit 21, the reset change that
        // the next write clears.
        ASSERT_EQ(GetPort(1) & 0xFFFFF, 0x603u);
        SetPort(1, XHCI_PORT_POWER | XHCI_PORT_RESET_CHANGE);
        ASSERT_EQ(Command(XHCI_TRB_ENABLE_SLOT, 0), XHCI_SUCCESS);
        ASSERT_EQ(last_.control >> 24, 1u);
        // Entry 1 of the table, for slot 1. It must be there before the device is addressed, since
        // the controller writes its contexts to this place.
        Poke(kContextTable + 8, kOutput);
        // Flags for what the command is to take over: bit 0 is the slot's context and bit 1 that
        // of the control endpoint. The slot then gets one endpoint context, speed 1 and, in the
        // next word, root port 1.
        Poke(kInput + 4, 3u);
        Poke(kInput + 32, 1u << 27 | 1u << 20);
        Poke(kInput + 36, 1u << 16);
        PokeEndpoint(kXHCIControlEndpoint, XHCI_CONTROL, 64, kControl);
        ASSERT_EQ(Command(XHCI_TRB_ADDRESS_DEVICE), XHCI_SUCCESS);
        ASSERT_EQ(SlotState(), XHCISlotState::Addressed);
        Poke(kInput + 4, 1u | 1u << kXHCIReportEndpoint);
        // The number of the last context grows to 3, so that the report endpoint is within the
        // slot's range.
        Poke(kInput + 32, 3u << 27 | 1u << 20);
        PokeEndpoint(kXHCIReportEndpoint, XHCI_INTERRUPT_IN, 8, kReports);
        ASSERT_EQ(Command(XHCI_TRB_CONFIGURE_ENDPOINT), XHCI_SUCCESS);
        ASSERT_EQ(SlotState(), XHCISlotState::Configured);
        ASSERT_EQ(Request(0x00, 9, 1, 0), (std::variant<Bytes, uint32_t>(Bytes())));
    }
    static XHCISlotState SlotState() {
        return static_cast<XHCISlotState>(Peek<uint32_t>(kOutput + 12) >> 27);
    }
    // The output context has no flags in front, so an endpoint lies at id * 32 here and not at (id
    // + 1) * 32 as in the input.
    static XHCIEndpointState EndpointState(uint32_t id) {
        return static_cast<XHCIEndpointState>(Peek<uint32_t>(kOutput + id * 32) & 7);
    }

    // Asks for a report.
    void Listen() {
        // Request n gets its own 8 bytes at kBuffer + n * 8, though a report has just 7.
        // TakeReport relies on this to find the buffer again from the request's address.
        Queue(&reports_, kBuffer + reports_.next * 8, 7,
              XHCITRB_OfType(XHCI_TRB_NORMAL) | XHCI_TRB_EVENT | XHCI_TRB_SHORT_EVENT);
        Ring(1, kXHCIReportEndpoint);
    }
    std::optional<USBPointerReport> TakeReport() {
        const std::optional<XHCITRB> event = TakeEvent();
        if (!event) {
            return {};
        }
        EXPECT_EQ(event->Type(), XHCI_TRB_TRANSFER_DONE);
        // Compares the whole word: the low bits count missing bytes, so this also demands that all
        // 7 have come.
        EXPECT_EQ(event->status, XHCI_SUCCESS << 24);
        EXPECT_EQ(event->control >> 16, 1u << 8 | kXHCIReportEndpoint);
        // The event names its request, not the buffer. A request at kReports + 0x20 has index 2,
        // and its report lies at kBuffer + 16.
        const Bytes b = Peek(kBuffer + (event->parameter - kReports) / 16 * 8, 7);
        return USBPointerReport{b[0], static_cast<uint16_t>(b[1] | b[2] << 8),
                                static_cast<uint16_t>(b[3] | b[4] << 8), static_cast<int8_t>(b[5]),
                                static_cast<int8_t>(b[6])};
    }
    // What the guest reads when it listens until there is nothing more.
    std::vector<USBPointerReport> TakeReports() {
        std::vector<USBPointerReport> reports;
        for (;;) {
            // The last of these requests finds nothing to report and stays open, so the pointer is
            // still being listened to when this returns.
            Listen();
            const std::optional<USBPointerReport> report = TakeReport();
            if (!report) {
                return reports;
            }
            reports.push_back(*report);
        }
    }

    struct Ring commands_ = {kCommands}, control_ = {kControl}, reports_ = {kReports};
    // Counts on without wrapping, as TakeEvent derives both the place and the lap from it.
    uint32_t events_ = 0;
    XHCITRB last_ = {};
};

void Point(int x, int y, std::initializer_list<int> buttons = {}, int8_t wheel = 0,
           int screen = 0) {
    MKSInputEvent event = {.kind = MKSInputKind::Pointer,
                           .absolute = true,
                           .wheel = wheel,
                           .x = x,
                           .y = y,
                           .screen = screen};
    for (const int button : buttons) {
        MKSInputState_AddEntry(&event, {MKSUsage_Button(button), 0, 1});
    }
    EXPECT_TRUE(VUsbTablet_InsertEvent(event));
}
// Where a guest with a desktop of that size sees a position.
int PixelOf(uint16_t position, int size) { return position * size / 0x8000; }

TEST_F(XHCI, DescribesItself) {
    EXPECT_EQ(ReadConfig(BdfOf("usb_xhci"), PCI_REG_CLASS), 0x0C033000u);
    EXPECT_EQ(ReadConfig(BdfOf("usb_xhci"), 0x60, 1), 0x30u);
    EXPECT_EQ(Read(kBar, 1), 0x40u);
    EXPECT_EQ(Read(kBar + 2, 2), 0x0100u);
    EXPECT_EQ(Get(XHCI_HCSPARAMS1) >> 24, 8u);
    // The low byte is the first port of a protocol and the next byte the number of ports: 0x0401
    // is ports 1 to 4, and 0x0405 below is ports 5 to 8.
    EXPECT_EQ(Get(kXHCIProtocols + 8), 0x0401u);
    EXPECT_EQ(Get(kXHCIProtocols + 0x18), 0x0405u);
    // An older virtual hardware version keeps the older face of the controller, with interface
    // version 0.96 and 4 ports instead of 8.
    PowerOn("virtualHW.version = 10\n");
    EXPECT_EQ(Read(kBar + 2, 2), 0x0096u);
    EXPECT_EQ(Get(XHCI_HCSPARAMS1) >> 24, 4u);
    PowerOn("mouse.vusb.enable = FALSE\n");
    EXPECT_EQ(GetPort(1) & XHCI_PORT_CONNECTED, 0u);
}

TEST_F(XHCI, TakesAListedMouseForItsPointerAndHasNoOtherDevices) {
    const std::string child = "usb_xhci:4.present = TRUE\nusb_xhci:4.deviceType = ";
    PowerOn(child + "hid\n");
    EXPECT_THAT(TakePosted(), IsEmpty());
    PowerOn(child + "disk\n");
    // The disk is left out with a message, yet the machine powers on, which PowerOn itself checks.
    EXPECT_THAT(TakePosted(), ElementsAre("msg.devicePowerOn.leftOut"));
}

TEST_F(XHCI, AnswersControlRequests) {
    Enumerate();
    // A size is the number of bytes that must come, at most the length asked for: the 18-byte
    // device descriptor gives 18 for 64 but 8 for 8. A code means that the request must fail with
    // it.
    const struct {
        uint8_t type, request;
        uint16_t value, length;
        std::variant<size_t, XHCICode> result;
    } cases[] = {
        {0x80, 6, 0x0100, 64, size_t{18}},  {0x80, 6, 0x0100, 8, size_t{8}},
        {0x80, 6, 0x0200, 255, size_t{34}}, {0x80, 6, 0x0300, 255, size_t{4}},
        {0x80, 6, 0x0302, 255, size_t{40}}, {0x81, 6, 0x2200, 255, size_t{66}},
        {0x80, 6, 0x0600, 10, XHCI_STALL},  // of a device that can go faster
        {0x80, 6, 0x0303, 255, XHCI_STALL}, {0x80, 0, 0, 2, size_t{2}},
        {0x80, 8, 0, 1, size_t{1}},         {0x21, 10, 0, 0, size_t{0}},
        {0x21, 9, 0x0200, 8, XHCI_STALL},   {0xA1, 1, 0x0100, 8, size_t{7}},
        {0x00, 9, 2, 0, XHCI_STALL},
    };
    for (const auto& c : cases) {
        const auto answer = Request(c.type, c.request, c.value, c.length);
        if (const XHCICode* const code = std::get_if<XHCICode>(&c.result)) {
            EXPECT_EQ(answer, (std::variant<Bytes, uint32_t>(*code))) << &c - cases;
            EXPECT_EQ(EndpointState(1), XHCIEndpointState::Halted);
            // A stall halts the endpoint, and the next case could not run without both commands.
            // The reset ends the halt, and the new dequeue pointer skips what is left of the
            // failed request, its status stage for instance.
            EXPECT_EQ(Command(XHCI_TRB_RESET_ENDPOINT, 1 << 24 | 1 << 16), XHCI_SUCCESS);
            EXPECT_EQ(Command(XHCI_TRB_SET_DEQUEUE, 1 << 24 | 1 << 16,
                              (control_.start + control_.next * 16) | 1),
                      XHCI_SUCCESS);
        } else {
            ASSERT_TRUE(std::holds_alternative<Bytes>(answer)) << &c - cases;
            EXPECT_EQ(std::get<Bytes>(answer).size(), std::get<size_t>(c.result)) << &c - cases;
        }
    }
}

TEST_F(XHCI, TellsPositionsButtonsAndWheels) {
    Enumerate();
    EXPECT_FALSE(VUsbTablet_IsActive());
    // Forgets what power-on and enumeration may have counted, so that the check below sees just
    // the effect of the first request for a report.
    numModeChanges = 0;
    Listen();
    EXPECT_TRUE(VUsbTablet_IsActive());
    EXPECT_EQ(numModeChanges, 1);
    // The last pair lies off the screen and has to end at its edge, (1023, 0). Buttons 0, 2 and 4
    // give 1 + 4 + 16 = 0x15, while button 7 has no bit in the report. A wheel step of -128
    // becomes -127.
    for (const auto& [x, y] : {std::pair(0, 0), {1, 1}, {511, 383}, {1023, 767}, {5000, -3}}) {
        Point(x, y, {0, 2, 4, 7}, -128);
        RunTimers();
        const USBPointerReport report = TakeReport().value_or(USBPointerReport{});
        EXPECT_EQ(PixelOf(report.x, 1024), std::min(x, 1023));
        EXPECT_EQ(PixelOf(report.y, 768), std::max(y, 0));
        EXPECT_EQ(report.buttons, 0x15);
        EXPECT_EQ(report.wheel, -127);
        Listen();
    }
    VUsbTablet_ReleaseButtons();
    RunTimers();
    // The default has a button pressed, so a report that does not come fails the check instead of
    // passing for a release.
    const USBPointerReport released = TakeReport().value_or(USBPointerReport{.buttons = 1});
    EXPECT_EQ(released.buttons, 0);
    EXPECT_EQ(PixelOf(released.x, 1024), 1023);
    // Nothing is pressed any more, so a second release must not even start a timer.
    VUsbTablet_ReleaseButtons();
    EXPECT_THAT(RunTimers(), IsEmpty());
}

TEST_F(XHCI, SpreadsPositionsOverTheScreensThatTheGuestMeans) {
    for (const bool all : {true, false}) {
        PowerOn(all ? "" : "mouse.vusb.useBoundingBox = FALSE\n");
        StartController();
        Enumerate();
        Listen();
        numScreens = 2;
        Point(100, 200);
        // The button keeps this event from replacing the move before it, so two reports come. On
        // screen 1, (100, 200) is (1124, 300) on the desktop; without the bounding box x is cut to
        // 1023, the edge of the primary screen.
        Point(100, 200, {0}, 0, 1);
        const std::vector<USBPointerReport> reports = TakeReports();
        ASSERT_EQ(reports.size(), 2u);
        EXPECT_EQ(PixelOf(reports[0].x, all ? 1824 : 1024), 100);
        EXPECT_EQ(PixelOf(reports[1].x, all ? 1824 : 1024), all ? 1124 : 1023);
        EXPECT_EQ(PixelOf(reports[1].y, 768), 300);
    }
}

// Only positions may be left out: what is pressed is pressed in its place.
TEST_F(XHCI, KeepsWhatAGuestThatIsSlowMustNotMiss) {
    Enumerate();
    Listen();
    Point(1, 0);
    RunTimers();
    TakeReport();
    // No request is open now, so these ten moves have to wait, and just the last, 19, survives.
    for (int x = 10; x < 20; x++) {
        Point(x, 0);
    }
    Point(20, 0, {0});
    // Same buttons as before, so 40 may replace 30. The press at 20 keeps a report of its own, and
    // the two wheel steps at 40 must not become one.
    Point(30, 0, {0});
    Point(40, 0, {0});
    Point(40, 0, {0}, 1);
    Point(40, 0, {0}, 1);
    Point(50, 0);
    std::vector<std::pair<int, int>> seen;
    for (const USBPointerReport& report : TakeReports()) {
        // Puts buttons and wheel into one number: 11 is button 0 held with one step of the wheel.
        seen.emplace_back(PixelOf(report.x, 1024), report.buttons + 10 * report.wheel);
    }
    EXPECT_THAT(seen, ElementsAre(std::pair(19, 0), std::pair(20, 1), std::pair(40, 1),
                                  std::pair(40, 11), std::pair(40, 11), std::pair(50, 0)));
    // The buttons alternate, so no event here is a mere move. Of the 99 the guest gets 32, and the
    // last of these must still carry the newest position, 98.
    for (int i = 0; i < 99; i++) {
        Point(i, 0, {i % 2});
    }
    const std::vector<USBPointerReport> reports = TakeReports();
    EXPECT_EQ(reports.size(), 32u);
    EXPECT_EQ(PixelOf(reports.back().x, 1024), 98);
}

TEST_F(XHCI, WaitsWhileItsEventRingIsFull) {
    Enumerate();
    // More commands than the 32 places of the event ring. TakeEventTypes makes room as it reads,
    // and the controller has to go on from there until all 40 answers and the report have come.
    for (int i = 0; i < 40; i++) {
        SubmitCommand(XHCI_TRB_NO_OP_COMMAND);
    }
    Listen();
    Point(5, 5);
    RunTimers();
    const std::vector<uint32_t> types = TakeEventTypes();
    ASSERT_EQ(types.size(), 41u);
    EXPECT_EQ(std::ranges::count(types, XHCI_TRB_COMMAND_DONE), 40);
}

// After Linux has taken back what it asked for, the PS/2 mouse has all events.
TEST_F(XHCI, HasNoReportsForAStoppedEndpoint) {
    constexpr uint32_t kReportsOfSlot = 1 << 24 | kXHCIReportEndpoint << 16;
    Enumerate();
    Listen();
    // Still waiting when the endpoint is stopped, and it must not turn up in the reports further
    // down.
    Point(7, 7);
    EXPECT_EQ(Command(XHCI_TRB_STOP_ENDPOINT, kReportsOfSlot), XHCI_SUCCESS);
    EXPECT_FALSE(VUsbTablet_IsActive());
    EXPECT_EQ(EndpointState(kXHCIReportEndpoint), XHCIEndpointState::Stopped);
    // The controller leaves its position in the context. It is still the first request, as that
    // one was not answered, and the driver skips it with the dequeue pointer that it sets below.
    EXPECT_EQ(Peek<uint64_t>(kOutput + kXHCIReportEndpoint * 32 + 8), kReports | 1);
    EXPECT_EQ(Command(XHCI_TRB_STOP_ENDPOINT, kReportsOfSlot), XHCI_CONTEXT_STATE_ERROR);
    EXPECT_EQ(Command(XHCI_TRB_SET_DEQUEUE, kReportsOfSlot, (kReports + 16) | 1), XHCI_SUCCESS);
    Ring(1, kXHCIReportEndpoint);  // without asking for a report
    EXPECT_FALSE(VUsbTablet_IsActive());
    EXPECT_THAT(TakeReports(), IsEmpty());
    EXPECT_TRUE(VUsbTablet_IsActive());
    Set(XHCI_USBCMD, 0);
    EXPECT_FALSE(VUsbTablet_IsActive());
}

TEST_F(XHCI, SendsAMessageForEachGroupOfEvents) {
    const uint16_t bdf = BdfOf("usb_xhci");
    TakeEventTypes();
    WriteConfig(bdf, 0x4C, 0xFEE00000);
    WriteConfig(bdf, 0x54, 0x53);
    // The enable bit is written last, when address and data are in place. Bit 7 marks the 64-bit
    // layout, which is why the data lies at 0x54 and not at 0x50.
    WriteConfig(bdf, 0x4A, 0x81, 2);
    // Removes what it counts, so a call tells the messages since the call before.
    const auto count = [] {
        return std::erase_if(guestMemoryTest::messages, [](const MonitorActionMsg& msg) {
            return msg.Kind() == MONITOR_MSG_MSI && (msg.As<IntrMSIMsg>().data & 0xFF) == 0x53;
        });
    };
    count();
    SubmitCommand(XHCI_TRB_NO_OP_COMMAND);
    SubmitCommand(XHCI_TRB_NO_OP_COMMAND);
    EXPECT_EQ(count(), 1u);
    // The message has cleared the pending bit by itself, leaving the enable bit, while the event
    // bit in the status stays until the driver clears it.
    EXPECT_EQ(Get(XHCI_IMAN), XHCI_IMAN_ENABLE);
    EXPECT_EQ(Get(XHCI_USBSTS) & XHCI_STS_EVENT, XHCI_STS_EVENT);
    TakeEvent();  // the other one is still there
    EXPECT_EQ(count(), 1u);
    TakeEvent();
    EXPECT_EQ(count(), 0u);
}

// As Linux does around its sleep.
TEST_F(XHCI, GoesOnAfterTheGuestHasSavedAndRestoredIt) {
    Enumerate();
    // Enumerate takes six events, so the controller must go on at place 6. It has to remember this
    // over the save, as the driver rewrites the registers but not the ring.
    const uint32_t events = events_;
    Set(XHCI_USBCMD, 0);
    Set(XHCI_USBCMD, XHCI_CMD_SAVE);
    Set64(XHCI_ERSTBA, kSegmentTable);
    Set64(XHCI_ERDP, kEvents + events * 16);
    Set64(XHCI_CRCR, (kCommands + commands_.next * 16) | XHCI_CRCR_CYCLE);
    Set(XHCI_USBCMD, XHCI_CMD_RESTORE);
    EXPECT_EQ(Get(XHCI_USBSTS) & XHCI_STS_RESTORE_ERROR, 0u);
    Set(XHCI_USBCMD, XHCI_CMD_RUN | XHCI_CMD_INTERRUPTS);
    EXPECT_EQ(Command(XHCI_TRB_NO_OP_COMMAND), XHCI_SUCCESS);
    EXPECT_EQ(events_, events + 1);

    // A reset drops what was saved, so this restore has nothing to work from and must say so.
    Set(XHCI_USBCMD, XHCI_CMD_RESET);
    Set(XHCI_USBCMD, XHCI_CMD_RESTORE);
    EXPECT_NE(Get(XHCI_USBSTS) & XHCI_STS_RESTORE_ERROR, 0u);
}

TEST_F(XHCI, ComesBackFromACheckpointWithoutAHeldButton) {
    Enumerate();
    Listen();
    Point(100, 100, {0});
    RunTimers();
    EXPECT_EQ(TakeReport().value_or(USBPointerReport{}).buttons, 1);
    Listen();
    TestCheckpoint checkpoint;
    EXPECT_EQ(checkpoint.Sync("usb_xhci", CHECKPOINT_MODE_STUNNING), CHECKPOINT_DONE);
    // Arrives after the stun, so it must neither reach guest memory nor show up after the restore,
    // where the position is still 100.
    Point(200, 200, {0});
    RunTimers();  // guest memory is being saved
    EXPECT_EQ(TakeReport(), std::nullopt);
    EXPECT_EQ(checkpoint.Save("usb_xhci"), CHECKPOINT_DONE);
    // The device's checkpoint does not hold the rings and contexts, so the test carries guest
    // memory over itself. StartController is not called after the new power-on, as it would wipe
    // the state that is to be restored.
    const Bytes memory = Peek(kContextTable, 0x10000);

    PowerOn();
    Poke(kContextTable, memory);
    {
        const RecLockScope scope(theCurrentVM->vmLock);
        ASSERT_EQ(checkpoint.Restore("usb_xhci"), CHECKPOINT_DONE);
        ASSERT_EQ(checkpoint.Sync("usb_xhci", CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
    }
    EXPECT_TRUE(VUsbTablet_IsActive());
    RunTimers();
    const USBPointerReport report = TakeReport().value_or(USBPointerReport{.buttons = 1});
    EXPECT_EQ(report.buttons, 0);
    EXPECT_EQ(PixelOf(report.x, 1024), 100);

    const std::pair<const char*, uint32_t> kDamages[] = {
        {"event.segment", 2}, {"event.index", 9999}, {"pointer.slot", 9}, {"slot.state", 7}};
    for (const auto& [name, value] : kDamages) {
        // A fresh copy for each damage, so that one bad value alone has to make the restore fail.
        // pointer.slot has no index, hence the -1.
        TestCheckpoint damaged = checkpoint;
        damaged.Set({name, std::string_view(name) == "pointer.slot" ? -1 : 0}, value);
        EXPECT_EQ(damaged.Restore("usb_xhci"), CHECKPOINT_FAILED) << name;
    }
    EXPECT_EQ(TestCheckpoint().Restore("usb_xhci"), CHECKPOINT_DONE);  // of a machine without one
}

TEST_F(XHCI, IsResetAndRemoved) {
    Enumerate();
    Listen();
    Device* const device = Device_Lookup("usb_xhci");
    device->ops->reset(device);
    EXPECT_FALSE(VUsbTablet_IsActive());
    // The address is gone and just the type bits are left, so the registers must be placed again
    // before the controller can be started.
    EXPECT_EQ(ReadConfig(BdfOf("usb_xhci"), PCI_REG_BAR0), kPCIBarMemory64);
    PlaceRegisters();
    StartController();
    Enumerate();
    Listen();
    // Leaves work for a timer, which must be gone with the device: one that fired later would use
    // a device that no longer exists.
    Point(1, 1);
    {
        const RecLockScope scope(theCurrentVM->vmLock);
        Device_Remove(device);
    }
    EXPECT_FALSE(VUsbTablet_IsActive());
    EXPECT_THAT(RunTimers(), IsEmpty());
}

// All of these end, and the controller works again after its reset.
TEST_F(XHCI, SurvivesHostileGuests) {
    const auto link = [](uint64_t place, uint64_t target) {
        Poke(place, XHCITRB{target, 0, XHCITRB_OfType(XHCI_TRB_LINK) | XHCI_TRB_CYCLE});
    };
    const std::function<void()> kCases[] = {
        [&] {
            // A link to itself: the controller must give up after some number of steps, or the
            // doorbell write would not return.
            link(kCommands + commands_.next * 16, kCommands + commands_.next * 16);
            Ring(0, 0);
        },
        [&] {
            link(kControl + control_.next * 16, kControl + control_.next * 16);
            Ring(1, kXHCIControlEndpoint);
        },
        [&] {  // a request without an end
            Queue(&control_, 0, 0, XHCITRB_OfType(XHCI_TRB_SETUP));
            Queue(&control_, 0, 0, XHCITRB_OfType(XHCI_TRB_DATA) | XHCI_TRB_CHAIN);
            // Leads back to the data request, which is chained, so the transfer goes round without
            // reaching a status stage.
            link(kControl + control_.next * 16, kControl + (control_.next - 1) * 16);
            Ring(1, kXHCIControlEndpoint);
        },
        [&] {  // its contexts and buffers lie in the controller's own registers
            // Entry 2 of the table, for the second slot, as Enumerate has taken slot 1.
            Poke(kContextTable + 16, kBar);
            SubmitCommand(XHCI_TRB_ENABLE_SLOT);
            SetPort(1, XHCI_PORT_RESET);
            SubmitCommand(XHCI_TRB_ADDRESS_DEVICE, 2 << 24, kBar);
            // The address is 16 bytes below the end of the 64-bit range, so adding an offset to it
            // wraps round to 0.
            SubmitCommand(XHCI_TRB_ADDRESS_DEVICE, 2 << 24, UINT64_MAX << 4);
        },
        [&] { Set64(XHCI_ERSTBA, kBar); },
        [&] {
            // The report would land in the command register of the controller that is just
            // delivering it.
            Queue(&reports_, kBar + XHCI_USBCMD, 7, XHCITRB_OfType(XHCI_TRB_NORMAL));
            Ring(1, kXHCIReportEndpoint);
            Point(1, 1);
            RunTimers();
        },
    };
    // A full start before each case keeps one from affecting the next. The same start afterwards,
    // up to a delivered report, shows that the controller has recovered.
    for (const auto& attack : kCases) {
        StartController();
        Enumerate();
        attack();
        StartController();
        Enumerate();
        Listen();
        Point(3, 3);
        RunTimers();
        EXPECT_NE(TakeReport(), std::nullopt) << &attack - kCases;
    }
}

// Rings full of what could pass for requests, which point anywhere into the driver's memory.
TEST_F(XHCI, SurvivesRandomRequests) {
    // A fixed seed, so that a failure can be repeated.
    std::mt19937 random(1);
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    // An address from 0x10000 to 0x18FFF with up to 12 of its low bits cleared. This reaches
    // contexts, rings, segment table and buffer, at alignments from a byte to 4 KiB.
    const auto place = [&] { return kContextTable + (below(0x9000) & UINT32_MAX << below(13)); };
    for (int round = 0; round < 200; round++) {
        StartController();
        Enumerate();
        Listen();
        for (int i = 0; i < 200; i++) {
            struct Ring* const ring = std::array{&commands_, &control_, &reports_}[below(3)];
            // Transfer rings get types 1 to 8. The command ring mostly gets the three endpoint
            // commands, which keep the endpoints going after errors, and one time in 20 a type
            // from 9 to 23.
            const uint32_t type = ring != &commands_ ? 1 + below(8)
                                  : below(20) == 0   ? 9 + below(15)  // any command
                                                     : XHCI_TRB_RESET_ENDPOINT + below(3);
            // Slot 1 in 15 of 16 cases and otherwise slot 2, with endpoint 1 or 3.
            const uint32_t slotAndEndpoint = (1 + below(16) / 15) << 24 | (1 + 2 * below(2)) << 16;
            Queue(
                ring, place(), below(200),
                XHCITRB_OfType(type) | (ring == &commands_ ? slotAndEndpoint : below(0x40) & ~3u));
            if (below(4) == 0) {
                // Spoils one of the first 40 words of the input context: the flags, the slot and
                // three endpoints, 5 * 32 bytes in all.
                Poke(kInput + below(40) * 4, static_cast<uint32_t>(random()));
            }
            if (below(200) == 0) {
                // About once in a round of 200 requests, a register's low half is replaced while
                // the controller runs.
                Set(std::array<uint32_t, 6>{XHCI_CRCR, XHCI_ERSTBA, XHCI_ERSTSZ, XHCI_ERDP,
                                            XHCI_DCBAAP, kXHCIPorts}[below(6)],
                    static_cast<uint32_t>(place()));
            }
            Ring(0, 0);
            Ring(1, 1 + 2 * below(2));
            Point(below(1024), below(768), {static_cast<int>(below(5))});
            RunTimers();
            for (int event = 0; event < 100 && TakeEvent(); event++) {  // a circle has no last one
            }
        }
    }
    StartController();
    Enumerate();
}

}  // namespace
