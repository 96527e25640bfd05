#include "devices/usb/usbPointer.h"

#include <string_view>

#include "devices/pci/pciRegs.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint16_t kProductId = 0x0001;
constexpr uint8_t kReportIntervalMs = 4;
constexpr uint8_t kReportPacket = 8;

enum Descriptor : uint8_t {
    DESCRIPTOR_DEVICE = 1,
    DESCRIPTOR_CONFIGURATION = 2,
    DESCRIPTOR_STRING = 3,
    DESCRIPTOR_INTERFACE = 4,
    DESCRIPTOR_ENDPOINT = 5,
    DESCRIPTOR_HID = 0x21,
    DESCRIPTOR_REPORT = 0x22,
};

// Type and recipient above the number of the request.
constexpr uint16_t Request(uint8_t type, uint8_t request) {
    return static_cast<uint16_t>(type << 8 | request);
}
enum : uint16_t {
    GET_DEVICE_STATUS = Request(0x80, 0),
    GET_INTERFACE_STATUS = Request(0x81, 0),
    GET_ENDPOINT_STATUS = Request(0x82, 0),
    CLEAR_ENDPOINT_FEATURE = Request(0x02, 1),
    GET_DESCRIPTOR = Request(0x80, 6),
    GET_INTERFACE_DESCRIPTOR = Request(0x81, 6),
    GET_CONFIGURATION = Request(0x80, 8),
    SET_CONFIGURATION = Request(0x00, 9),
    GET_INTERFACE = Request(0x81, 10),
    SET_INTERFACE = Request(0x01, 11),
    GET_REPORT = Request(0xA1, 1),
    GET_IDLE = Request(0xA1, 2),
    SET_IDLE = Request(0x21, 10),
};
constexpr uint16_t kEndpointHalt = 0;  // a feature
constexpr uint8_t kInputReport = 1;

// clang-format off
constexpr uint8_t kReportDescriptor[] = {
    0x05, 0x01,        // Usage Page (Generic Desktop)
    0x09, 0x02,        // Usage (Mouse)
    0xA1, 0x01,        // Collection (Application)
    0x09, 0x01,        //   Usage (Pointer)
    0xA1, 0x00,        //   Collection (Physical)
    0x05, 0x09,        //     Usage Page (Button)
    0x19, 0x01,        //     Usage Minimum (1)
    0x29, 0x05,        //     Usage Maximum (5)
    0x15, 0x00,        //     Logical Minimum (0)
    0x25, 0x01,        //     Logical Maximum (1)
    0x75, 0x01,        //     Report Size (1)
    0x95, 0x05,        //     Report Count (5)
    0x81, 0x02,        //     Input (Variable)
    0x95, 0x03,        //     Report Count (3)
    0x81, 0x03,        //     Input (Constant)
    0x05, 0x01,        //     Usage Page (Generic Desktop)
    0x09, 0x30,        //     Usage (X)
    0x09, 0x31,        //     Usage (Y)
    0x26, 0xFF, 0x7F,  //     Logical Maximum (32767)
    0x75, 0x10,        //     Report Size (16)
    0x95, 0x02,        //     Report Count (2)
    0x81, 0x02,        //     Input (Variable)
    0x09, 0x38,        //     Usage (Wheel)
    0x15, 0x81,        //     Logical Minimum (-127)
    0x25, 0x7F,        //     Logical Maximum (127)
    0x75, 0x08,        //     Report Size (8)
    0x95, 0x01,        //     Report Count (1)
    0x81, 0x06,        //     Input (Variable, Relative)
    0x05, 0x0C,        //     Usage Page (Consumer)
    0x0A, 0x38, 0x02,  //     Usage (AC Pan)
    0x81, 0x06,        //     Input (Variable, Relative)
    0xC0,              //   End Collection
    0xC0,              // End Collection
};

constexpr uint8_t kDeviceDescriptor[] = {
    18, DESCRIPTOR_DEVICE,
    0x00, 0x02,                                  // USB 2.0
    0, 0, 0,                                     // class: its interface's
    kUSBPointerControlPacket,
    kPCIVendorSystem & 0xFF, kPCIVendorSystem >> 8,
    kProductId & 0xFF, kProductId >> 8,
    0x00, 0x01,                                  // release 1.0
    1, 2, 0,                                     // strings: manufacturer, product, no serial number
    1,                                           // configurations
};

constexpr uint8_t kHIDDescriptor[] = {
    9, DESCRIPTOR_HID, 0x11, 0x01, 0, 1, DESCRIPTOR_REPORT, sizeof kReportDescriptor, 0,
};

constexpr uint8_t kConfiguration[] = {
    9, DESCRIPTOR_CONFIGURATION, 34, 0, 1, 1, 0, 0x80, 50,  // 100 mA from the bus
    // No boot protocol: it has no positions.
    9, DESCRIPTOR_INTERFACE, 0, 0, 1, 3, 0, 0, 0,
    9, DESCRIPTOR_HID, 0x11, 0x01, 0, 1, DESCRIPTOR_REPORT, sizeof kReportDescriptor, 0,
    7, DESCRIPTOR_ENDPOINT, 0x81, 3, kReportPacket, 0, kReportIntervalMs,
};
static_assert(sizeof kConfiguration == 34);
// clang-format on

constexpr std::string_view kStrings[] = {"Zorvan", "Virtual USB Pointer"};
constexpr uint16_t kUSEnglish = 0x0409;

template <size_t kLength>
Bytes ToBytes(const uint8_t (&descriptor)[kLength]) {
    return {descriptor, descriptor + kLength};
}

std::optional<Bytes> GetString(uint8_t index) {
    Bytes bytes = {0, DESCRIPTOR_STRING};
    if (index == 0) {
        bytes.insert(bytes.end(), {kUSEnglish & 0xFF, kUSEnglish >> 8});
    } else if (index <= std::size(kStrings)) {
        for (const char c : kStrings[index - 1]) {
            bytes.insert(bytes.end(), {static_cast<uint8_t>(c), 0});
        }
    } else {
        return {};
    }
    bytes[0] = static_cast<uint8_t>(bytes.size());
    return bytes;
}

std::optional<Bytes> GetDescriptor(uint16_t typeAndIndex) {
    switch (typeAndIndex >> 8) {
        case DESCRIPTOR_DEVICE:
            return ToBytes(kDeviceDescriptor);
        case DESCRIPTOR_CONFIGURATION:
            return (typeAndIndex & 0xFF) == 0 ? std::optional(ToBytes(kConfiguration))
                                              : std::nullopt;
        case DESCRIPTOR_STRING:
            return GetString(static_cast<uint8_t>(typeAndIndex));
        case DESCRIPTOR_HID:
            return ToBytes(kHIDDescriptor);
        case DESCRIPTOR_REPORT:
            return ToBytes(kReportDescriptor);
        default:
            return {};
    }
}

}  // namespace

std::array<uint8_t, USBPointerReport::kSize> USBPointerReport::Encode() const {
    return {buttons,
            static_cast<uint8_t>(x),
            static_cast<uint8_t>(x >> 8),
            static_cast<uint8_t>(y),
            static_cast<uint8_t>(y >> 8),
            static_cast<uint8_t>(wheel),
            static_cast<uint8_t>(pan)};
}

std::optional<std::vector<uint8_t>> USBPointer::Control(const USBSetup& setup) {
    const auto acceptIf = [](bool accept) {
        return accept ? std::optional<Bytes>(std::in_place) : std::nullopt;
    };
    switch (Request(setup.requestType, setup.request)) {
        case GET_DEVICE_STATUS:
        case GET_INTERFACE_STATUS:
        case GET_ENDPOINT_STATUS:
            return Bytes{0, 0};
        case CLEAR_ENDPOINT_FEATURE:
            return acceptIf(setup.value == kEndpointHalt);
        case GET_DESCRIPTOR:
        case GET_INTERFACE_DESCRIPTOR:
            return GetDescriptor(setup.value);
        case GET_CONFIGURATION:
            return Bytes{configuration};
        case SET_CONFIGURATION:
            if (setup.value > 1) {
                return {};
            }
            configuration = static_cast<uint8_t>(setup.value);
            return Bytes{};
        case GET_INTERFACE:
        case GET_IDLE:  // it reports changes only
            return Bytes{0};
        case SET_INTERFACE:
            return acceptIf(setup.value == 0 && setup.index == 0);
        case SET_IDLE:
            return acceptIf(setup.value >> 8 == 0);
        case GET_REPORT: {
            if (setup.value >> 8 != kInputReport) {
                return {};
            }
            USBPointerReport report = last;
            report.wheel = report.pan = 0;
            const auto bytes = report.Encode();
            return Bytes(bytes.begin(), bytes.end());
        }
        default:
            return {};
    }
}
