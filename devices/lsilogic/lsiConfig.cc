// The configuration pages of an LSI Logic adapter, and the SAS devices that they describe.
//
// A page is filled field by field at the offsets that MPI gives; the comments name the fields.
#include <algorithm>
#include <bit>
#include <string_view>
#include <utility>

#include "devices/lsilogic/lsiInt.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/log/guestLog.h"
#include "vmcore/memory/physMem.h"

namespace {

enum Action : uint8_t { READ_HEADER = 0, READ_CURRENT = 1, WRITE_CURRENT = 2, READ_NVRAM = 6 };

// Those from 0x10 on are extended types.
enum PageType : uint8_t {
    IO_UNIT = 0x00,
    IOC = 0x01,
    SCSI_PORT = 0x03,
    SCSI_DEVICE = 0x04,
    MANUFACTURING = 0x09,
    VENDOR = 0x0E,
    EXTENDED = 0x0F,
    SAS_IO_UNIT = 0x10,
    SAS_EXPANDER = 0x11,
    SAS_DEVICE = 0x12,
    SAS_PHY = 0x13,
};
constexpr uint8_t kChangeable = 0x10, kPersistent = 0x20;  // beside the type

constexpr std::pair<PageType, const char*> kNamesInLog[] = {
    {IO_UNIT, "ProcessIOUnitPageRequest"},         {IOC, "ProcessIOCPageRequest"},
    {SCSI_PORT, "ProcessSCSIPortPageRequest"},     {SCSI_DEVICE, "ProcessSCSIDevicePageRequest"},
    {MANUFACTURING, "ProcessManuPageRequest"},     {VENDOR, "ProcessZorvanPageRequest"},
    {SAS_IO_UNIT, "LSILogicSASIOUnitPageRequest"}, {SAS_EXPANDER, "LSILogicSASExpanderPageRequest"},
    {SAS_DEVICE, "LSILogicSASDevicePageRequest"},  {SAS_PHY, "LSILogicSASPhyPageRequest"},
};
// Null for what is no type.
const char* NameInLog(uint8_t type) {
    const auto* const row = std::ranges::find(kNamesInLog, type, [](auto& r) { return r.first; });
    return row == std::end(kNamesInLog) ? nullptr : row->second;
}

struct PageHeader {
    uint8_t version;
    uint8_t length;  // in dwords; 0 for an extended page
    uint8_t number;
    uint8_t type;
};
constexpr size_t kHeaderOffset = 20, kAddressOffset = 24, kElementOffset = 28;  // of the request
constexpr size_t kExtendedLengthOffset = 4;  // of the request and of the page

struct Page {
    LSIAdapter* adapter;
    uint32_t address;  // which of its kind
    std::vector<uint8_t> bytes;

    uint32_t Form() const { return address >> 28; }
    template <typename Number>
    void Put(size_t offset, uint64_t value) {
        memcpy(&bytes[offset], &value, sizeof(Number));
    }
    void PutText(size_t offset, std::string_view text) { std::ranges::copy(text, &bytes[offset]); }
    uint32_t Get32(size_t offset) const {
        uint32_t value;
        memcpy(&value, &bytes[offset], sizeof value);
        return value;
    }
};

// ---- The SAS topology --------------------------------------------------------------------------

constexpr uint32_t kInfoExpander = 0x1902, kInfoTarget = 0x1C01;
constexpr uint32_t kNoHandle = 0xFFFF;
constexpr uint8_t kRate3G = 0x09, kRateRange = 0x98;

uint32_t AdapterInfo(const LSITopology& sas) { return sas.numExpanders != 0 ? 0x51 : 0x41; }

bool IsInWidePort(const LSITopology& sas, uint32_t phy) {
    return phy < sas.numExpanders * sas.portWidth;
}

struct Phy {
    uint32_t port;
    uint32_t owner;  // a handle
    std::optional<LSISASDevice> attached;
};
Phy DescribePhy(const LSIAdapter& adapter, uint32_t phy) {
    const LSITopology& sas = adapter.sas;
    if (IsInWidePort(sas, phy)) {
        const uint32_t port = phy / sas.portWidth;
        return {port, kLSIPhyHandles + port * sas.portWidth,
                LSILogicFindSASDevice(adapter, kLSIExpanderHandles + port)};
    }
    if (sas.numExpanders != 0) {
        return {phy - sas.numExpanders * (sas.portWidth - 1), kLSIPhyHandles + phy};
    }
    return {phy, kLSIPhyHandles + phy, LSILogicFindSASDevice(adapter, kLSITargetHandles + phy)};
}

uint32_t NextHandle(const LSIAdapter& adapter, uint32_t handle) {
    const uint32_t end = kLSITargetHandles + static_cast<uint32_t>(adapter.bus->targets.size());
    if (handle == kNoHandle) {
        return kLSIPhyHandles;
    }
    while (handle >= kLSIPhyHandles && ++handle < end) {
        if (LSILogicFindSASDevice(adapter, handle)) {
            return handle;
        }
    }
    return kNoHandle;
}

std::optional<LSISASDevice> FindAddressedDevice(const Page& page) {
    enum Form : uint32_t { NEXT_HANDLE, BUS_AND_TARGET, HANDLE };
    const uint32_t value = page.address & 0xFFFF;
    const uint32_t form = page.Form();
    return LSILogicFindSASDevice(
        *page.adapter, form == NEXT_HANDLE                       ? NextHandle(*page.adapter, value)
                       : form == HANDLE                          ? value
                       : form == BUS_AND_TARGET && value <= 0xFF ? kLSITargetHandles + value
                                                                 : kNoHandle);
}

// ---- Contents ----------------------------------------------------------------------------------
//
// False when the page's address names nothing.

bool FillNothing(Page*) { return true; }

bool FillIOUnit0(Page* page) {
    page->Put<uint64_t>(4, 0xDEADBEEFDEADBEEF);  // UniqueValue
    return true;
}
bool FillIOUnit1(Page* page) {
    page->Put<uint32_t>(4, 0xC1);  // Flags
    return true;
}
bool FillIOUnit2(Page* page) {
    page->Put<uint32_t>(4, 4);                         // Flags
    page->Put<uint32_t>(8, 0x05020000);                // BiosVersion
    page->Put<uint8_t>(13, page->adapter->index * 8);  // PciDeviceFunctionNumber
    return true;
}

bool FillIOC0(Page* page) {
    const PCIConfigHeader& header = page->adapter->header;
    page->Put<uint32_t>(4, 1);  // TotalNVStore
    page->Put<uint32_t>(12, PCI_ReadImage(header, PCI_REG_IDS));
    page->Put<uint8_t>(16, header.classRevision);
    page->Put<uint32_t>(20, header.classRevision);
    page->Put<uint32_t>(24, PCI_ReadImage(header, PCI_REG_SUBSYSTEM));
    return true;
}
bool FillIOC1(Page* page) {
    page->Put<uint8_t>(13, 0xFF);  // PCISlotNum: unknown
    return true;
}

bool FillPort0(Page* page) {
    page->Put<uint32_t>(4, 0xA07F0807);  // Capabilities
    page->Put<uint32_t>(8, 3);           // PhysicalInterface: low-voltage differential
    return true;
}
bool FillPort1(Page* page) {
    const uint32_t id = page->adapter->ownId % 16;
    page->Put<uint32_t>(4, 0x10000u << id | id);  // Configuration
    return true;
}
void TakePort1(const Page& page) {
    if (const uint32_t ids = page.Get32(4) >> 16) {  // PortResponseIDsMask
        page.adapter->ownId = static_cast<uint8_t>(std::countr_zero(ids));
    }
}
bool FillPort2(Page* page) {
    page->Put<uint32_t>(8, 0x200 | page->adapter->ownId % 16);  // PortSettings
    for (size_t offset = 12; offset < page->bytes.size(); offset += 4) {
        page->Put<uint32_t>(offset, 0x000F080A);  // DeviceFlags, SyncFactor and Timeout
    }
    return true;
}

bool FillDevice0(Page* page) {
    if (page->adapter->shared->negotiated != 0) {
        page->Put<uint32_t>(4, page->adapter->requestedParameters);  // NegotiatedParameters
        page->Put<uint32_t>(8, 1);                                   // Information
    }
    return true;
}
bool FillDevice1(Page* page) {
    page->Put<uint32_t>(4, page->adapter->requestedParameters);
    page->Put<uint32_t>(12, page->adapter->configuration);
    return true;
}
void TakeDevice1(const Page& page) {
    page.adapter->requestedParameters = page.Get32(4);
    page.adapter->configuration = page.Get32(12);
    page.adapter->shared->negotiated = 1;
}
void TakeNothing(const Page&) {}

bool FillManufacturing0(Page* page) {
    constexpr struct {
        size_t offset;
        std::string_view parallel, sas;
    } kTexts[] = {{4, "C1030", "C1068E"},  // the chip and its revision
                  {20, "0", "UNUSED"},
                  {28, "0", "SAS3444"},  // the board, its assembly and its tracer number
                  {44, "0", ""},
                  {60, "0", ""}};
    for (const auto& text : kTexts) {
        page->PutText(text.offset, page->adapter->IsSAS() ? text.sas : text.parallel);
    }
    return true;
}
bool FillManufacturing5(Page* page) {
    page->Put<uint64_t>(4, page->adapter->sas.wwid);  // BaseWWID
    return true;
}

bool FillTargetPresence(Page* page) {
    page->Put<uint32_t>(4, 1);
    return page->adapter->HasTarget(page->address & 0xFF);
}

bool FillSASUnit0(Page* page) {
    const LSITopology& sas = page->adapter->sas;
    page->Put<uint16_t>(8, 0x2503);  // NVdataVersionDefault
    page->Put<uint8_t>(12, sas.adapterPhys);
    for (uint32_t number = 0, at = 16; number < sas.adapterPhys; number++, at += 16) {
        const Phy phy = DescribePhy(*page->adapter, number);
        page->Put<uint8_t>(at, phy.port);
        page->Put<uint8_t>(at + 1, 1);  // PortFlags: configured by itself
        page->Put<uint8_t>(at + 3, phy.attached ? kRate3G : 0);
        page->Put<uint32_t>(at + 4, AdapterInfo(sas));
        page->Put<uint16_t>(at + 8, phy.attached ? phy.attached->handle : 0);
        page->Put<uint16_t>(at + 10, phy.owner);
    }
    return true;
}
bool FillSASUnit1(Page* page) {
    const LSITopology& sas = page->adapter->sas;
    page->Put<uint16_t>(8, 0x0202);  // ControlFlags
    page->Put<uint8_t>(16, sas.adapterPhys);
    for (uint32_t number = 0, at = 20; number < sas.adapterPhys; number++, at += 12) {
        page->Put<uint8_t>(at, DescribePhy(*page->adapter, number).port);
        page->Put<uint8_t>(at + 1, 1);  // PortFlags
        page->Put<uint8_t>(at + 3, kRateRange);
        page->Put<uint32_t>(at + 4, AdapterInfo(sas));
    }
    return true;
}
bool FillSASUnit2(Page* page) {
    page->Put<uint8_t>(8, page->adapter->sas.adapterPhys);  // NumDevsPerEnclosure
    page->Put<uint8_t>(16, 2);                              // Status
    page->Put<uint8_t>(17, 1);                              // Flags
    return true;
}

std::optional<LSISASDevice> FindExpander(const LSIAdapter& adapter, uint32_t handle) {
    return handle - kLSIExpanderHandles < adapter.sas.numExpanders
               ? LSILogicFindSASDevice(adapter, handle)
               : std::nullopt;
}
enum ExpanderForm : uint32_t { NEXT_EXPANDER, EXPANDER_AND_PHY, EXPANDER };

bool FillExpander0(Page* page) {
    const uint32_t value = page->address & 0xFFFF;
    const uint32_t next = value == kNoHandle             ? kLSIExpanderHandles
                          : value >= kLSIExpanderHandles ? value + 1
                                                         : kNoHandle;
    const auto expander = FindExpander(*page->adapter, page->Form() == EXPANDER        ? value
                                                       : page->Form() == NEXT_EXPANDER ? next
                                                                                       : kNoHandle);
    if (!expander) {
        return false;
    }
    page->Put<uint8_t>(8, expander->physicalPort);
    page->Put<uint64_t>(12, expander->address);
    page->Put<uint16_t>(24, expander->handle);
    page->Put<uint16_t>(26, expander->parent);
    page->Put<uint8_t>(32, page->adapter->sas.expanderPhys);
    page->Put<uint8_t>(33, 1);  // SASLevel
    return true;
}
bool FillExpander1(Page* page) {
    const LSITopology& sas = page->adapter->sas;
    const auto expander = FindExpander(*page->adapter, page->address & 0xFFFF);
    const uint32_t phy = page->address >> 16 & 0xFF, perExpander = sas.TargetsPerExpander();
    if (!expander || page->Form() != EXPANDER_AND_PHY || phy >= sas.expanderPhys) {
        return false;
    }
    page->Put<uint8_t>(8, expander->physicalPort);
    page->Put<uint8_t>(12, sas.expanderPhys);
    page->Put<uint8_t>(13, phy);
    page->Put<uint8_t>(16, kRateRange);
    page->Put<uint8_t>(17, kRateRange);
    page->Put<uint16_t>(28, expander->handle);
    page->Put<uint8_t>(32, phy);
    const uint32_t target = expander->physicalPort * perExpander + phy;
    if (const auto attached = LSILogicFindSASDevice(
            *page->adapter, phy < perExpander ? kLSITargetHandles + target : expander->parent)) {
        page->Put<uint16_t>(18, attached->handle);
        page->Put<uint32_t>(24, attached->info);
        page->Put<uint8_t>(31, kRate3G);
        page->Put<uint8_t>(33, phy < perExpander ? 0 : expander->parentPhy + phy - perExpander);
    }
    return true;
}

bool FillSASDevice1(Page* page) {
    const std::optional<LSISASDevice> device = FindAddressedDevice(*page);
    if (device) {
        page->Put<uint64_t>(12, device->address);
        page->Put<uint16_t>(24, device->handle);
        page->Put<uint8_t>(26, device->target);
    }
    return device.has_value();
}
bool FillSASDevice0(Page* page) {
    if (const std::optional<LSISASDevice> device = FindAddressedDevice(*page)) {
        page->Put<uint16_t>(20, device->parent);
        page->Put<uint8_t>(22, device->parentPhy);
        page->Put<uint32_t>(28, device->info);
        page->Put<uint16_t>(32, device->flags);
        page->Put<uint8_t>(34, device->physicalPort);
    }
    return FillSASDevice1(page);
}

bool FillPhy1(Page* page) { return (page->address & 0xFF) < page->adapter->sas.adapterPhys; }
bool FillPhy0(Page* page) {
    if (!FillPhy1(page)) {
        return false;
    }
    const LSITopology& sas = page->adapter->sas;
    const uint32_t number = page->address & 0xFF;
    const Phy phy = DescribePhy(*page->adapter, number);
    page->Put<uint16_t>(8, phy.owner);
    if (phy.attached) {
        page->Put<uint64_t>(12, phy.attached->address);
        page->Put<uint16_t>(20, phy.attached->handle);
        page->Put<uint32_t>(24, phy.attached->info);
    }
    if (IsInWidePort(sas, number)) {  // AttachedPhyIdentifier
        page->Put<uint8_t>(22, number % sas.portWidth + sas.TargetsPerExpander());
    }
    page->Put<uint8_t>(28, kRateRange);
    page->Put<uint8_t>(29, kRateRange);
    return true;
}

// ---- The pages ---------------------------------------------------------------------------------

struct PageRow {
    PageType type;
    uint8_t number;
    uint8_t attributes;
    uint8_t versions[2];  // parallel, SAS
    uint8_t lengths[2];   // 0: the model hasn't this page
    bool inNVRAM;
    bool (*fill)(Page* page) = FillNothing;
    void (*take)(const Page& page) = nullptr;
    uint8_t bytesPerPhy = 0;
};

// clang-format off
constexpr PageRow kPages[] = {
    {IO_UNIT,       0,   0,           {0, 0}, {12, 12}, true,  FillIOUnit0},
    {IO_UNIT,       1,   kChangeable, {0, 2}, {8, 8},   true,  FillIOUnit1},
    {IO_UNIT,       2,   kPersistent, {0, 2}, {28, 32}, true,  FillIOUnit2},
    {IO_UNIT,       3,   kChangeable, {1, 1}, {8, 8},   true},
    {IOC,           0,   0,           {1, 1}, {28, 28}, true,  FillIOC0},
    {IOC,           1,   kChangeable, {1, 3}, {16, 16}, false, FillIOC1, TakeNothing},
    {IOC,           2,   0,           {2, 4}, {20, 20}, false},
    {IOC,           3,   0,           {0, 0}, {12, 12}, false},
    {IOC,           4,   kChangeable, {0, 0}, {12, 12}, false},
    {SCSI_PORT,     0,   0,           {1, 2}, {12, 12}, false, FillPort0},
    {SCSI_PORT,     1,   kPersistent, {2, 3}, {12, 16}, false, FillPort1, TakePort1},
    {SCSI_PORT,     2,   kPersistent, {1, 2}, {76, 76}, true,  FillPort2},
    {SCSI_DEVICE,   0,   0,           {3, 4}, {12, 12}, false, FillDevice0},
    {SCSI_DEVICE,   1,   kChangeable, {4, 5}, {16, 16}, false, FillDevice1, TakeDevice1},
    {SCSI_DEVICE,   3,   kChangeable, {0, 0}, {12, 12}, false, FillNothing, TakeNothing},
    {MANUFACTURING, 0,   0,           {0, 0}, {76, 76}, true,  FillManufacturing0},
    {MANUFACTURING, 5,   0,           {0, 1}, {0, 16},  true,  FillManufacturing5},
    {VENDOR,        221, 0,           {0, 0}, {8, 8},   false, FillTargetPresence},
    {SAS_IO_UNIT,   0,   0,           {0, 4}, {0, 16},  true,  FillSASUnit0, nullptr, 16},
    {SAS_IO_UNIT,   1,   0,           {0, 6}, {0, 20},  true,  FillSASUnit1, nullptr, 12},
    {SAS_IO_UNIT,   2,   0,           {0, 5}, {0, 20},  true,  FillSASUnit2},
    {SAS_IO_UNIT,   3,   0,           {0, 0}, {0, 44},  true},
    {SAS_EXPANDER,  0,   0,           {0, 3}, {0, 36},  true,  FillExpander0},
    {SAS_EXPANDER,  1,   0,           {0, 1}, {0, 40},  true,  FillExpander1},
    {SAS_DEVICE,    0,   0,           {0, 4}, {0, 36},  true,  FillSASDevice0},
    {SAS_DEVICE,    1,   0,           {0, 0}, {0, 48},  true,  FillSASDevice1},
    {SAS_PHY,       0,   0,           {0, 1}, {0, 36},  true,  FillPhy0},
    {SAS_PHY,       1,   0,           {0, 0}, {0, 28},  true,  FillPhy1},
};
// clang-format on

MPIStatus Transfer(const MPIMessage& request, bool write, Page* page) {
    const auto header = request.Get<PageHeader>(kHeaderOffset);
    const auto element = request.Get<MPIElement>(kElementOffset);
    const size_t dwords = (header.type & EXTENDED) == EXTENDED
                              ? request.Get<uint16_t>(kExtendedLengthOffset)
                              : header.length;
    const size_t length = std::min({size_t{element.Length()}, page->bytes.size(), dwords * 4});
    const uint32_t requester = page->adapter->shared->requester;
    if ((element.flagsLength & MPIElement::kTypeMask) == MPIElement::kChain ||
        ((element.flagsLength & MPIElement::kToAdapter) != 0) != write ||
        (length != 0 && !PhysMem_IsValidRange(element.Address(), length))) {
        return MPI_INVALID_SGL;
    }
    if (length != 0 && write) {
        Hba_PhysMemRead(element.Address(), page->bytes.data(), length, requester);
    } else if (length != 0) {
        Hba_PhysMemWrite(element.Address(), page->bytes.data(), length, requester);
    }
    return MPI_SUCCESS;
}

MPIStatus Act(const PageRow& row, const MPIMessage& request, Page* page) {
    const uint8_t action = request.byte0;
    if (action == READ_HEADER) {
        return MPI_SUCCESS;
    }
    if (action == READ_CURRENT || (action == READ_NVRAM && row.inNVRAM)) {
        return row.fill(page) ? Transfer(request, false, page) : MPI_INVALID_PAGE;
    }
    if (action == WRITE_CURRENT && row.take != nullptr) {
        const MPIStatus status = Transfer(request, true, page);
        if (status == MPI_SUCCESS) {
            row.take(*page);
        }
        return status;
    }
    GUEST_WARNING("LSI: %s: Unsupported Action %d on Page %d\n", NameInLog(row.type), action,
                  row.number);
    return MPI_INVALID_ACTION;
}

MPIStatus Serve(LSIAdapter* adapter, const MPIMessage& request, MPIMessage* reply) {
    const auto asked = request.Get<PageHeader>(kHeaderOffset);
    const bool extended = (asked.type & EXTENDED) == EXTENDED;
    const uint8_t type = extended ? request.byte6 : asked.type & EXTENDED;
    const bool sas = adapter->IsSAS();
    if (extended != (type >= SAS_IO_UNIT) || (extended && !sas) || NameInLog(type) == nullptr) {
        GUEST_LOG("LSI: Invalid PageType [%d] pageNo %d Action %d\n", type, asked.number,
                  request.byte0);
        return MPI_INVALID_TYPE;
    }
    const PageRow* const row = std::ranges::find_if(kPages, [&](const PageRow& candidate) {
        return candidate.type == type && candidate.number == asked.number &&
               candidate.lengths[sas] != 0;
    });
    if (row == std::end(kPages)) {
        GUEST_LOG("LSI: %s: Unsupported Page %d Action %d\n", NameInLog(type), asked.number,
                  request.byte0);
        return MPI_INVALID_PAGE;
    }

    const uint32_t length = row->lengths[sas] + row->bytesPerPhy * adapter->sas.adapterPhys;
    const PageHeader header = {row->versions[sas], static_cast<uint8_t>(extended ? 0 : length / 4),
                               row->number,
                               static_cast<uint8_t>(extended ? EXTENDED : type | row->attributes)};
    Page page = {adapter, request.Get<uint32_t>(kAddressOffset), std::vector<uint8_t>(length)};
    page.Put<uint32_t>(0, std::bit_cast<uint32_t>(header));
    if (extended) {
        page.Put<uint32_t>(kExtendedLengthOffset, uint32_t{type} << 16 | length / 4);
    }
    const MPIStatus status = Act(*row, request, &page);
    if (status == MPI_SUCCESS) {
        reply->Put(kHeaderOffset, header);
        if (extended) {
            reply->Put(kExtendedLengthOffset, static_cast<uint16_t>(length / 4));
        }
    }
    return status;
}

}  // namespace

MPIMessage LSILogicProcessConfig(LSIAdapter* adapter, const MPIMessage& request) {
    MPIMessage reply = request;
    reply.length = kAddressOffset / 4;
    reply.logInfo = 0;
    reply.status = Serve(adapter, request, &reply);
    return reply;
}

std::optional<LSISASDevice> LSILogicFindSASDevice(const LSIAdapter& adapter, uint32_t handle) {
    // Addresses count from the adapter's own.
    constexpr uint64_t kFirstPhy = 1, kFirstTarget = 257, kFirstExpander = 513;
    constexpr uint16_t kPresent = 0x1, kPresentAndMapped = 0x7;
    const LSITopology& sas = adapter.sas;
    LSISASDevice device = {.handle = static_cast<uint16_t>(handle),
                           .flags = kPresent,
                           .physicalPort = static_cast<uint8_t>(handle)};
    if (const uint32_t phy = handle - kLSIPhyHandles;
        phy < sas.adapterPhys && (!IsInWidePort(sas, phy) || phy % sas.portWidth == 0)) {
        device.address = sas.wwid + kFirstPhy + phy;
        device.info = AdapterInfo(sas);
        return device;
    }
    if (const uint32_t expander = handle - kLSIExpanderHandles; expander < sas.numExpanders) {
        device.address = sas.wwid + kFirstExpander + expander;
        device.info = kInfoExpander;
        device.parentPhy = static_cast<uint8_t>(expander * sas.portWidth);
        device.parent = static_cast<uint16_t>(kLSIPhyHandles + device.parentPhy);
        return device;
    }
    const uint32_t target = handle - kLSITargetHandles;
    const SCSIDevice* const disk = SCSI_GetDevice(adapter.bus, target);
    if (disk == nullptr) {
        return {};
    }
    const bool direct = sas.numExpanders == 0;
    device.address = Disk_GetWWN(disk->name).value_or(sas.wwid + kFirstTarget + target);
    device.info = kInfoTarget;
    device.flags = kPresentAndMapped;
    device.physicalPort = static_cast<uint8_t>(target + sas.numExpanders);
    device.parent = static_cast<uint16_t>(
        direct ? kLSIPhyHandles + target : kLSIExpanderHandles + target / sas.TargetsPerExpander());
    device.parentPhy = static_cast<uint8_t>(direct ? target : target % sas.TargetsPerExpander());
    device.target = static_cast<uint8_t>(target);
    return device;
}
