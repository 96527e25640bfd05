// The gigabit copper PHY of an e1000 adapter, behind the MDIC register.
//
// It takes no time: negotiation ends at once, with a partner that can do everything.
#include <utility>

#include "devices/e1000/e1000Int.h"
#include "lib/log/log.h"

namespace {

enum MDICBits : uint32_t {
    MDIC_DATA = 0x0000FFFF,
    MDIC_REGISTER = 0x001F0000,
    MDIC_PHY = 0x03E00000,
    MDIC_OPCODE = 0x0C000000,
    MDIC_WRITE = 0x04000000,
    MDIC_READ = 0x08000000,
    MDIC_READY = 0x10000000,
};
constexpr uint32_t kPhyAddress = 1;

enum PhyRegister : uint32_t {
    PHY_CONTROL = 0,
    PHY_STATUS = 1,
    PHY_ID1 = 2,
    PHY_ID2 = 3,
    PHY_ADVERTISEMENT = 4,
    PHY_PARTNER_ABILITY = 5,
    PHY_EXPANSION = 6,
    PHY_NEXT_PAGE = 7,
    PHY_PARTNER_NEXT_PAGE = 8,
    PHY_1000T_CONTROL = 9,
    PHY_1000T_STATUS = 10,
    PHY_EXTENDED_STATUS = 15,
    PHY_SPECIFIC_CONTROL = 16,
    PHY_SPECIFIC_STATUS = 17,
    PHY_INTERRUPT_ENABLE = 18,
    PHY_INTERRUPT_STATUS = 19,
    PHY_EXTENDED_CONTROL = 20,
    PHY_RECEIVE_ERRORS = 21,
    PHY_PAGE = 22,  // 82574
    PHY_GLOBAL_STATUS = 23,
    PHY_LED_CONTROL = 24,
    PHY_OEM_BITS = 25,  // 82574
    PHY_EXTENDED_CONTROL2 = 26,
    PHY_EXTENDED_STATUS2 = 27,
    PHY_CABLE_TEST = 28,
    PHY_EXTENDED_ADDRESS = 29,
    PHY_EXTENDED_DATA = 30,
    PHY_RESERVED31 = 31,
};
constexpr uint32_t kLastPage = 6;

enum PhyBits : uint16_t {
    CONTROL_SPEED_1000 = 0x0040,
    CONTROL_FULL_DUPLEX = 0x0100,
    CONTROL_RESTART = 0x0200,
    CONTROL_ISOLATE = 0x0400,
    CONTROL_POWER_DOWN = 0x0800,
    CONTROL_NEGOTIATE = 0x1000,
    CONTROL_SPEED_100 = 0x2000,
    CONTROL_RESET = 0x8000,

    STATUS_JABBER = 0x0002,
    STATUS_LINK = 0x0004,
    STATUS_REMOTE_FAULT = 0x0010,
    STATUS_NEGOTIATED = 0x0020,

    ADVERTISE_10_HALF = 0x0020,
    ADVERTISE_10_FULL = 0x0040,
    ADVERTISE_100_HALF = 0x0080,
    ADVERTISE_100_FULL = 0x0100,
    ADVERTISE_1000_HALF = 0x0100,
    ADVERTISE_1000_FULL = 0x0200,
    PARTNER_CAN_DO_ALL = 0x41E1,
    EXPANSION_NEGOTIATED = 0x0007,
    GIGABIT_IDLE = 0x6000,
    GIGABIT_LINKED = 0x7C00,
    GIGABIT_STATUS_KEPT = 0x7F00,  // the rest is cleared by a read

    SPECIFIC_POWER_DOWN = 0x0004,
    SPECIFIC_GLOBAL_LINK = 0x0008,
    SPECIFIC_LINK = 0x0400,
    SPECIFIC_RESOLVED = 0x0800,
    SPECIFIC_PAGE_RECEIVED = 0x1000,
    SPECIFIC_FULL_DUPLEX = 0x2000,
    SPECIFIC_SPEED_100 = 0x4000,
    SPECIFIC_SPEED_1000 = 0x8000,
};

constexpr uint16_t kAll = UINT16_MAX;

constexpr struct {
    PhyRegister number;
    uint16_t values[2];  // by model
} kPowerOnValues[] = {
    {PHY_CONTROL, {0x1140, 0x1140}},
    {PHY_STATUS, {0x7949, 0x7949}},
    {PHY_ID1, {0x0141, 0x0141}},
    {PHY_ID2, {0x0C23, 0x0CB1}},
    {PHY_ADVERTISEMENT, {0x01E1, 0x01E1}},
    {PHY_1000T_CONTROL, {0x0300, 0x0300}},
    {PHY_SPECIFIC_CONTROL, {0x0368, 0x3360}},
    {PHY_SPECIFIC_STATUS, {0, 0x8040}},
    {PHY_EXTENDED_CONTROL, {0x0C60, 0}},
    {PHY_EXTENDED_CONTROL2, {0x000C, 0}},
};
constexpr uint16_t kEvenPageControlAtPowerOn = 0x0088;

constexpr struct {
    PhyRegister number;
    uint16_t kept[2];  // by model
    uint16_t set;
} kSoftReset[] = {
    {PHY_CONTROL, {0xB37F, 0xBB7F}},
    {PHY_STATUS, {0xFFC9, 0xFFC9}},
    {PHY_ADVERTISEMENT, {0xBDFF, 0xBDFF}},
    {PHY_PARTNER_ABILITY, {0, 0}},
    {PHY_EXPANSION, {0, 0}, 0x0004},
    {PHY_NEXT_PAGE, {0, 0}, 0x2001},
    {PHY_PARTNER_NEXT_PAGE, {0, 0}},
    {PHY_1000T_CONTROL, {0x1F00, 0x1F00}},
    {PHY_1000T_STATUS, {0, 0}},
    {PHY_EXTENDED_STATUS, {0, 0}, 0x3000},
    {PHY_SPECIFIC_STATUS, {0xE001, 0xE040}},
    {PHY_INTERRUPT_STATUS, {0, 0}},
    {PHY_RECEIVE_ERRORS, {0, kAll}},
    {PHY_GLOBAL_STATUS, {0, kAll}},
    {PHY_EXTENDED_ADDRESS, {0, kAll}},
    {PHY_EXTENDED_DATA, {0, kAll}},
};
constexpr uint16_t kEvenPageErrorsKept = 0x307F;

// The registers that only hold what is written; the rest can't be written, or have a case below.
constexpr struct {
    PhyRegister number;
    uint16_t bits[2];  // by model
} kWriteable[] = {
    {PHY_ADVERTISEMENT, {0xBDE0, 0xBDE0}},
    {PHY_NEXT_PAGE, {0xB7FF, 0xB7FF}},
    {PHY_1000T_CONTROL, {0xFF00, 0xFF00}},
    {PHY_SPECIFIC_CONTROL, {kAll, kAll}},
    {PHY_INTERRUPT_ENABLE, {kAll, kAll}},
    {PHY_EXTENDED_CONTROL, {0x8F70, 0x000F}},
    {PHY_PAGE, {0, 0x00FF}},
    {PHY_OEM_BITS, {0, 0x0044}},
    {PHY_EXTENDED_CONTROL2, {kAll, 0}},
    {PHY_EXTENDED_ADDRESS, {kAll, kAll}},
    {PHY_EXTENDED_DATA, {kAll, kAll}},
};

// The same on the 82574's other pages.
constexpr struct {
    uint32_t page;
    PhyRegister number;
    uint16_t bits;
    uint16_t set;
} kWriteableOnPages[] = {
    {2, PHY_SPECIFIC_CONTROL, 0xC308, 0x0080}, {2, PHY_INTERRUPT_ENABLE, 0x00FC},
    {2, PHY_RECEIVE_ERRORS, 0x001F, 0x1040},   {3, PHY_SPECIFIC_CONTROL, kAll},
    {3, PHY_INTERRUPT_ENABLE, 0xFF0F},         {3, PHY_INTERRUPT_STATUS, 0x0FFF},
    {5, PHY_RECEIVE_ERRORS, 0x007F},
};

uint32_t complaints = 0;  // a guest can repeat them without end

bool IsUnknown(const E1000Adapter& adapter, uint32_t number) {
    return (number > PHY_1000T_STATUS && number < PHY_EXTENDED_STATUS) ||
           number == PHY_CABLE_TEST ||
           (!adapter.IsExpress() && (number == PHY_PAGE || number == PHY_OEM_BITS));
}

// Always 0 for the 82545EM.
uint32_t PageOf(const E1000Adapter& adapter) { return adapter.phy.registers[PHY_PAGE]; }

// ---- The link ----------------------------------------------------------------------------------

// The result has the bits of PHY_SPECIFIC_STATUS.
uint16_t ResolveSpeedAndDuplex(const E1000Phy& phy, bool forced) {
    const auto has = [&phy](PhyRegister number, uint16_t bits) {
        return (phy.registers[number] & bits) != 0;
    };
    if (forced) {
        return has(PHY_CONTROL, CONTROL_SPEED_1000) * SPECIFIC_SPEED_1000 |
               has(PHY_CONTROL, CONTROL_SPEED_100) * SPECIFIC_SPEED_100 |
               has(PHY_CONTROL, CONTROL_FULL_DUPLEX) * SPECIFIC_FULL_DUPLEX;
    }
    constexpr struct {
        PhyRegister number;
        uint16_t half, full, speed;
    } kModes[] = {
        {PHY_1000T_CONTROL, ADVERTISE_1000_HALF, ADVERTISE_1000_FULL, SPECIFIC_SPEED_1000},
        {PHY_ADVERTISEMENT, ADVERTISE_100_HALF, ADVERTISE_100_FULL, SPECIFIC_SPEED_100},
        {PHY_ADVERTISEMENT, ADVERTISE_10_HALF, ADVERTISE_10_FULL, 0},
    };
    for (const auto& mode : kModes) {
        if (has(mode.number, mode.half | mode.full)) {
            return mode.speed | has(mode.number, mode.full) * SPECIFIC_FULL_DUPLEX;
        }
    }
    return SPECIFIC_SPEED_1000 | SPECIFIC_FULL_DUPLEX;
}

void E1000PhySoftReset(E1000Adapter* adapter) {
    for (const auto& row : kSoftReset) {
        uint16_t& value = adapter->phy.registers[row.number];
        value = (value & row.kept[adapter->IsExpress()]) | row.set;
    }
    adapter->phy.paged[0][PHY_RECEIVE_ERRORS] &= kEvenPageErrorsKept;
    if (adapter->HasLink()) {
        E1000RaiseIntr(adapter, E1000_ICR_LSC);
    }
    E1000PhyUpdateStatus(adapter);
}

// ---- Accesses ----------------------------------------------------------------------------------

uint16_t ReadPHY(E1000Adapter* adapter, uint32_t number) {
    E1000Phy& phy = adapter->phy;
    const uint32_t page = PageOf(*adapter);
    if (page > kLastPage || (page != 0 && number == PHY_OEM_BITS)) {
        return 0;
    }
    if (page != 0 && number >= PHY_SPECIFIC_CONTROL && number < PHY_PAGE) {
        uint16_t& value = phy.paged[page % 2][number];
        return page == 2 && number == PHY_INTERRUPT_STATUS ? std::exchange(value, 0) : value;
    }
    if (IsUnknown(*adapter, number)) {
        LogThrottled(&complaints, "E1000: ReadPHY: got unknown reg: %u\n", number);
        return 0;
    }
    uint16_t& value = phy.registers[number];
    switch (number) {
        case PHY_STATUS:  // a lost link stays lost until it has been read
            return std::exchange(value,
                                 (value & ~(STATUS_JABBER | STATUS_REMOTE_FAULT | STATUS_LINK)) |
                                     adapter->HasLink() * STATUS_LINK);
        case PHY_1000T_STATUS:
            return std::exchange(value, value & GIGABIT_STATUS_KEPT);
        case PHY_SPECIFIC_STATUS:
            return std::exchange(value, value & ~SPECIFIC_PAGE_RECEIVED);
        case PHY_INTERRUPT_STATUS:
        case PHY_RECEIVE_ERRORS:
            return std::exchange(value, 0);
        case PHY_GLOBAL_STATUS:
        case PHY_LED_CONTROL:
        case PHY_EXTENDED_STATUS2:
        case PHY_EXTENDED_ADDRESS:
        case PHY_RESERVED31:
            return 0;
        default:
            return value;
    }
}

void WriteControl(E1000Adapter* adapter, uint16_t value) {
    constexpr uint16_t kBits[] = {0xFFC0, 0xFB40};  // by model
    uint16_t& control = adapter->phy.registers[PHY_CONTROL];
    const bool powersDown = (value & ~control & CONTROL_POWER_DOWN) != 0;
    control = value & kBits[adapter->IsExpress()] & ~(CONTROL_RESTART | CONTROL_RESET);
    if ((value & CONTROL_RESET) != 0) {
        E1000PhySoftReset(adapter);
    } else if ((value & CONTROL_RESTART) != 0 || powersDown) {
        E1000PhyUpdateStatus(adapter);
    }
}

void WritePHY(E1000Adapter* adapter, uint32_t number, uint16_t value) {
    E1000Phy& phy = adapter->phy;
    const uint32_t page = PageOf(*adapter);
    if (IsUnknown(*adapter, number)) {
        LogThrottled(&complaints, "E1000: WritePHY: got unknown reg: %u value 0x%04x\n", number,
                     value);
    } else if (page != 0 && number >= PHY_SPECIFIC_CONTROL && number != PHY_PAGE) {
        for (const auto& row : kWriteableOnPages) {
            if (row.page == page && row.number == number) {
                phy.paged[page % 2][number] = (value & row.bits) | row.set;
            }
        }
    } else if (number == PHY_CONTROL) {
        WriteControl(adapter, value);
    } else {
        for (const auto& row : kWriteable) {
            const uint16_t bits = row.number == number ? row.bits[adapter->IsExpress()] : 0;
            phy.registers[number] = (phy.registers[number] & ~bits) | (value & bits);
        }
    }
}

}  // namespace

void E1000WriteMDIC(E1000Adapter* adapter, uint32_t offset, uint32_t value) {
    const uint32_t opcode = value & MDIC_OPCODE;
    const uint32_t number = E1000_Field(value, MDIC_REGISTER);
    const bool addressed = E1000_Field(value, MDIC_PHY) == kPhyAddress;
    if (opcode == MDIC_READ) {
        value = (value & ~MDIC_DATA) | (addressed ? ReadPHY(adapter, number) : 0);
    } else if (opcode != MDIC_WRITE) {
        return;
    } else if (addressed) {
        const bool passedFrames = E1000PhyPassesFrames(*adapter);
        WritePHY(adapter, number, static_cast<uint16_t>(value));
        if (E1000PhyPassesFrames(*adapter) != passedFrames) {
            E1000UpdateRxFilter(adapter);
        }
    }
    adapter->Reg(offset) = value | MDIC_READY;
}

void E1000PhyReset(E1000Adapter* adapter) {
    adapter->phy = {};
    for (const auto& row : kPowerOnValues) {
        adapter->phy.registers[row.number] = row.values[adapter->IsExpress()];
    }
    adapter->phy.paged[0][PHY_SPECIFIC_CONTROL] = kEvenPageControlAtPowerOn;
    E1000PhySoftReset(adapter);
}

void E1000PhyUpdateStatus(E1000Adapter* adapter) {
    auto& registers = adapter->phy.registers;
    // A gigabit link can't be forced.
    const uint16_t speed = registers[PHY_CONTROL] & (CONTROL_SPEED_1000 | CONTROL_SPEED_100);
    const bool forced =
        (registers[PHY_CONTROL] & CONTROL_NEGOTIATE) == 0 && speed != CONTROL_SPEED_1000;
    registers[PHY_STATUS] &= ~STATUS_NEGOTIATED;
    if (adapter->HasLink()) {
        registers[PHY_STATUS] |= !forced * STATUS_NEGOTIATED;
        registers[PHY_PARTNER_ABILITY] |= PARTNER_CAN_DO_ALL;
        registers[PHY_EXPANSION] = !forced * EXPANSION_NEGOTIATED;
        registers[PHY_1000T_STATUS] |= GIGABIT_LINKED;
        registers[PHY_SPECIFIC_STATUS] =
            SPECIFIC_PAGE_RECEIVED | SPECIFIC_LINK | adapter->useGlobalLink * SPECIFIC_GLOBAL_LINK;
    } else {
        registers[PHY_STATUS] &= ~STATUS_LINK;
        registers[PHY_1000T_STATUS] |= GIGABIT_IDLE;
        registers[PHY_PARTNER_ABILITY] = registers[PHY_EXPANSION] = 0;
        registers[PHY_SPECIFIC_STATUS] = 0;
    }
    if (adapter->HasLink() || forced) {
        registers[PHY_SPECIFIC_STATUS] |=
            SPECIFIC_RESOLVED | ResolveSpeedAndDuplex(adapter->phy, forced);
    }
}

bool E1000PhyPassesFrames(const E1000Adapter& adapter) {
    const auto& registers = adapter.phy.registers;
    return (registers[PHY_CONTROL] & (CONTROL_POWER_DOWN | CONTROL_ISOLATE)) == 0 &&
           !(adapter.IsExpress() && (registers[PHY_SPECIFIC_CONTROL] & SPECIFIC_POWER_DOWN) != 0);
}

bool E1000PhyHasInterrupt(const E1000Adapter& adapter) {
    const auto& registers = adapter.phy.registers;
    return (registers[PHY_INTERRUPT_ENABLE] & registers[PHY_INTERRUPT_STATUS]) != 0;
}
