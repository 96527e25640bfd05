// The device "FlashRam": loads the firmware into the chipset's ROM, keeps an image that the guest
// has updated in the NVRAM, and plays the small flash chip in which a BIOS keeps its Extended
// System Configuration Data.
#include "devices/firmware/flashRam.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <optional>
#include <vector>

#include "devices/chipset/chipset.h"
#include "devices/firmware/backdoor.h"
#include "devices/firmware/flashRamShared.h"
#include "devices/firmware/oprom.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/main/nvram/nvman.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/userCalls.h"

namespace {

// ---- The chip ----------------------------------------------------------------------------------

constexpr size_t kBIOSSize = 0x80000;
constexpr size_t kBIOSHalf = kBIOSSize / 2;  // the chip has 256 KB and is seen twice
constexpr size_t kESCDOffset = 0x7A000;
constexpr size_t kESCDSize = 0x2000;
constexpr size_t kESCDSavedSize = kESCDSize + 1;  // in checkpoints

// Commands; the last one is the chip's mode.
enum FlashMode : uint8_t {
    FLASH_ERASE_SETUP = 0x20,
    FLASH_ERASED = 0x21,  // no command: reads give the status
    FLASH_PROGRAM = 0x40,
    FLASH_CLEAR_STATUS = 0x50,
    FLASH_READ_STATUS = 0x70,
    FLASH_READ_ID = 0x90,
    FLASH_ERASE_CONFIRM = 0xD0,
    FLASH_READ_ARRAY = 0xFF,
};
constexpr uint8_t kStatusReady = 0x80;
constexpr uint8_t kStatusEraseError = 0x20;
constexpr uint8_t kStatusErrors = 0x38;
constexpr uint32_t kFlashId = 0x44700089;  // device and manufacturer

constexpr char kESCDEntry[] = "ESCD";
constexpr char kFirmwareEntry[] = "firmware";

}  // namespace

// Guarded by the VM lock.
struct FlashRam : Device {
    explicit FlashRam(const DeviceOps* deviceOps) : Device("FlashRam", deviceOps) {}

    std::span<uint8_t> ESCD() { return {escd.data(), kESCDSize}; }

    const bool isBIOS = Firmware_IsBIOS();  // only a BIOS has an ESCD
    std::string romName;
    std::span<uint8_t> image;
    uint32_t region = kPhysMemNoRegion;

    std::array<uint8_t, kESCDSavedSize> escd = {};
    bool escdModified = false;
    uint8_t status = 0;
    uint8_t mode = FLASH_READ_ARRAY;

    bool persistent = false;  // the NVRAM keeps the image
    bool locked = false;      // against updates, until the next reset
    bool updatePending = false;
    std::optional<uint32_t> version;
    bool needsSave = true;
};

namespace {

// The guest reads the ESCD's pages as memory, so they hold what the chip would answer.
void RefreshWindow(FlashRam* flash) {
    uint8_t* const window = flash->image.data() + kESCDOffset;
    if (flash->mode == FLASH_READ_ARRAY) {
        std::ranges::copy(flash->ESCD(), window);
    } else if (flash->mode == FLASH_READ_ID) {
        for (size_t offset = 0; offset < kESCDSize; offset += sizeof kFlashId) {
            StoreLittleEndian(window + offset, kFlashId);
        }
    } else {
        memset(window, flash->status, kESCDSize);
    }
}

void ResetChip(FlashRam* flash) {
    flash->status = 0;
    flash->mode = FLASH_READ_ARRAY;
    RefreshWindow(flash);
}

void WriteByte(FlashRam* flash, size_t offset, uint8_t value) {
    if (flash->mode == FLASH_PROGRAM) {
        flash->escdModified |= std::exchange(flash->escd[offset], value) != value;
        flash->status |= kStatusReady;
        flash->mode = FLASH_READ_STATUS;
    } else if (flash->mode == FLASH_ERASE_SETUP) {
        if (value == FLASH_ERASE_CONFIRM) {
            std::ranges::fill(flash->ESCD(), 0xFF);
            flash->escdModified = true;
        } else {
            flash->status |= kStatusEraseError;
        }
        flash->status |= kStatusReady;
        flash->mode = FLASH_ERASED;
    } else if (value == FLASH_ERASE_SETUP || value == FLASH_PROGRAM || value == FLASH_READ_STATUS ||
               value == FLASH_READ_ID) {
        flash->mode = value;
    } else {
        if (value == FLASH_CLEAR_STATUS) {
            flash->status &= static_cast<uint8_t>(~kStatusErrors);
        }
        flash->mode = FLASH_READ_ARRAY;
    }
}

void ServeMonitor(UserCallBlock* block) {
    FlashRam* const flash = theCurrentVM->flashRam;
    auto* const request = block->As<FlashRamRequest>();
    const bool hasESCD = flash != nullptr && flash->isBIOS;
    if (request->kind == FLASH_RAM_QUERY) {
        request->region = hasESCD ? flash->region : kPhysMemNoRegion;
        request->firstPage = kESCDOffset / kPageSize;
        request->numPages = hasESCD ? kESCDSize / kPageSize : 0;
        return;
    }
    const size_t offset = request->address - kESCDOffset;
    VERIFY(hasESCD && offset < kESCDSize);
    flash->needsSave = true;
    if (request->size == 1) {
        WriteByte(flash, offset, static_cast<uint8_t>(request->value));
    } else {
        flash->mode = FLASH_READ_ARRAY;
    }
    RefreshWindow(flash);
}

void SaveESCD(FlashRam* flash) {
    if (flash->escdModified && Nvman_WriteEntry(kESCDEntry, flash->ESCD())) {
        flash->escdModified = false;
    }
}

// A machine that has none begins with that of the image.
bool LoadESCD(FlashRam* flash) {
    std::copy_n(flash->image.data() + kESCDOffset, flash->escd.size(), flash->escd.begin());
    uint32_t size;
    return Nvman_GetEntrySize(kESCDEntry, &size)
               ? Nvman_ReadEntry(kESCDEntry, flash->ESCD(), NvmanOnFailure::ResetToDefaults)
               : Nvman_WriteEntry(kESCDEntry, flash->ESCD());
}

// ---- The image ---------------------------------------------------------------------------------

bool ReadImageFile(const FlashRam& flash, std::span<uint8_t> image) {
    const std::optional<size_t> length = ROMImage_Load(flash.romName, image);
    if (length && *length != image.size()) {
        Msg_AppendFormatted("@&!*@*@(msg.loader.biossz2)BIOS %s has unexpected file size 0x%zx.\n",
                            flash.romName.c_str(), *length);
    }
    return length == image.size();
}

bool FlashRam_LoadImage(FlashRam* flash) {
    uint32_t size;
    const bool stored = Nvman_GetEntrySize(kFirmwareEntry, &size);
    if (flash->persistent && stored && size == flash->image.size() &&
        Nvman_ReadEntry(kFirmwareEntry, flash->image, NvmanOnFailure::Fail)) {
        return true;
    }
    if (!flash->persistent && stored) {
        Nvman_DeleteEntry(kFirmwareEntry);
    }
    if (!ReadImageFile(*flash, flash->image)) {
        return false;
    }
    if (flash->persistent) {
        (void)Nvman_WriteEntry(kFirmwareEntry, flash->image);  // the user is told of a failure
        flash->version = FlashRam_GetImageVersion(flash->image);
    }
    return true;
}

void MirrorUpperHalf(FlashRam* flash) {
    std::ranges::copy(flash->image.subspan(kBIOSHalf), flash->image.begin());
}

// The installation's image replaces the machine's own when the firmware asks for it.
uint32_t ServeUpdate(void* data) {
    enum Action : uint32_t { GET_VERSION = 0, UPDATE = 1, LOCK = 2 };
    enum Result : uint32_t { DONE = 0, LOCKED = 1, NOT_LOADED = 2, NOT_STORED = 3 };
    auto* const flash = static_cast<FlashRam*>(data);
    switch (Backdoor_GetSubcommand()) {
        case GET_VERSION:
            if (!flash->version) {
                std::vector<uint8_t> image(flash->image.size());
                flash->version = ReadImageFile(*flash, image) ? FlashRam_GetImageVersion(image) : 0;
            }
            return *flash->version;
        case UPDATE: {
            if (flash->locked) {
                return LOCKED;
            }
            std::vector<uint8_t> image(flash->image.size());
            if (!ReadImageFile(*flash, image)) {
                return NOT_LOADED;
            }
            if (!Nvman_WriteEntry(kFirmwareEntry, image)) {
                return NOT_STORED;
            }
            flash->updatePending = flash->needsSave = true;
            return DONE;
        }
        case LOCK:
            flash->locked = flash->needsSave = true;
            return DONE;
        default:
            return kBackdoorUnavailable;
    }
}

// ---- Versions of EFI images --------------------------------------------------------------------
//
// The image is a firmware volume, which holds files, which hold sections. The raw section of one
// file holds records {type: 2 bytes, length: 2 bytes, data}.

using Bytes = std::span<const uint8_t>;

constexpr size_t kVolumeLength = 32;
constexpr size_t kVolumeSignature = 40;
constexpr size_t kVolumeHeaderLength = 48;
constexpr size_t kVolumeHeaderSize = 56;

// How the elements of a list begin. Their sizes count the header in.
struct ListFormat {
    size_t headerSize;
    size_t sizeOffset;
    size_t sizeBytes;
    size_t alignment;
};
constexpr ListFormat kFiles = {.headerSize = 24, .sizeOffset = 20, .sizeBytes = 3, .alignment = 8};
constexpr ListFormat kSections = {.headerSize = 4, .sizeOffset = 0, .sizeBytes = 3, .alignment = 4};
constexpr ListFormat kRecords = {.headerSize = 4, .sizeOffset = 2, .sizeBytes = 2, .alignment = 1};
constexpr size_t kSectionType = 3;
constexpr uint8_t kRawSection = 0x19;
constexpr uint16_t kVersionRecord = 1;
// 8b6e1f4a-52c7-4d39-a1e0-7c94d2b35f68
constexpr uint8_t kVersionFileGuid[] = {0x4A, 0x1F, 0x6E, 0x8B, 0xC7, 0x52, 0x39, 0x4D,
                                        0xA1, 0xE0, 0x7C, 0x94, 0xD2, 0xB3, 0x5F, 0x68};

// The contents of the first element whose header matches; none when the list is damaged before.
Bytes FindElement(Bytes list, size_t offset, const ListFormat& format,
                  bool (*matches)(const uint8_t* header)) {
    for (;;) {
        offset = (offset + format.alignment - 1) / format.alignment * format.alignment;
        if (offset + format.headerSize > list.size()) {
            return {};
        }
        size_t size = 0;
        memcpy(&size, &list[offset + format.sizeOffset], format.sizeBytes);
        if (size < format.headerSize || size > list.size() - offset) {
            return {};
        }
        if (matches(&list[offset])) {
            return list.subspan(offset + format.headerSize, size - format.headerSize);
        }
        offset += size;
    }
}

// ---- Reset, checkpoints, power -----------------------------------------------------------------

void Reset(Device* device) {
    auto* const flash = static_cast<FlashRam*>(device);
    flash->needsSave = true;
    flash->locked = false;
    const bool updated = std::exchange(flash->updatePending, false);
    if (updated && !FlashRam_LoadImage(flash)) {
        Panic("Could not read firmware image.\n");
    }
    if (flash->isBIOS) {
        ResetChip(flash);
        if (updated) {
            MirrorUpperHalf(flash);
        }
    }
}

int32_t Checkpoint(CheckpointState* state, void*) {
    FlashRam* const flash = theCurrentVM->flashRam;
    const bool saving = Checkpoint_IsSaving();
    const bool mirrored = flash->image.size() <= kBIOSSize;
    const std::span<uint8_t> saved = flash->image.subspan(mirrored ? kBIOSHalf : 0);
    auto size = static_cast<int32_t>(saved.size());
    Checkpoint_Int32(state, "biosRomSize", &size);
    if (size != static_cast<int32_t>(saved.size())) {
        return CHECKPOINT_FAILED;
    }
    if (!Checkpoint_Block(state, "romImage", saved.data(), saved.size())) {
        if (saving || !mirrored) {
            return CHECKPOINT_FAILED;
        }
        // Older checkpoints have the image with the host bridge only, which has restored it into
        // the lower half.
        std::ranges::copy(flash->image.first(kBIOSHalf), saved.begin());
    }
    Checkpoint_Uint8(state, "status", &flash->status);
    Checkpoint_Uint8(state, "mode", &flash->mode);
    if (flash->isBIOS) {
        Checkpoint_Block(state, "ESCD", flash->escd.data(), kESCDSavedSize);
    }
    Checkpoint_Bool(state, "locked", &flash->locked);
    Checkpoint_Bool(state, "escdDataModified", &flash->escdModified);
    flash->needsSave = false;
    if (!saving && flash->isBIOS) {
        RefreshWindow(flash);
        if (!Nvman_FlushAfterFTFailover(state, kESCDEntry, flash->ESCD())) {
            return CHECKPOINT_FAILED;
        }
    }
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState*, void*) {
    SaveESCD(theCurrentVM->flashRam);
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    SaveESCD(static_cast<FlashRam*>(device));
    theCurrentVM->flashRam = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .sync = Sync,
    .saveNeeded = [](void*) { return theCurrentVM->flashRam->needsSave; },
};

std::string GetEFIImage() { return GuestOS_ConfigGetBool("efi.use64") ? "efi64" : "efi32"; }

std::string ChooseImage() {
    if (Firmware_IsBIOS()) {
        return "bios440";
    }
    std::string image = GetEFIImage();
    Log(image == "efi64" ? "The EFI ROM is 64-bit.\n" : "The EFI ROM is 32-bit.\n");
    return image;
}

// What a TPM has sealed to the firmware's measurement must survive an update of the installation.
// With secure boot, guests seal to its keys instead.
bool IsPersistent() {
    const int32_t configured = ConfigDB_GetTriState(-1, "flashram.persistent");
    return configured != -1 ? configured != 0
                            : !Firmware_IsBIOS() && ConfigDB_GetBool(false, "vtpm.present") &&
                                  !ConfigDB_GetBool(false, "uefi.secureBoot.enabled");
}

bool PowerOn() {
    auto flash = std::make_unique<FlashRam>(&kDeviceOps);
    const ChipsetBiosRom* const rom = Chipset_GetBiosRomRegion();
    flash->image = {rom->bytes, rom->size};
    flash->region = rom->region;
    flash->romName = ChooseImage();
    if (!Firmware_IsBIOS() && !FlashRam_HasEFIImage()) {
        return false;
    }
    flash->persistent = IsPersistent();
    if (!FlashRam_LoadImage(flash.get())) {
        return false;
    }
    if (flash->isBIOS) {
        if (!LoadESCD(flash.get())) {
            Msg_AppendFormatted("@&!*@*@(msg.fram.wback)Could not create an ESCD region.\n");
            return false;
        }
        ResetChip(flash.get());
        MirrorUpperHalf(flash.get());
    }
    flash->lock = Device_GetDefaultLock();
    flash->checkpointOps = &kCheckpointOps;
    if (flash->persistent) {
        Backdoor_RegisterCommand(BACKDOOR_CMD_FIRMWARE_UPDATE, "firmwareUpdateDisable", ServeUpdate,
                                 flash.get(), flash->lock, BACKDOOR_VM_LOCK);
    }
    theCurrentVM->flashRam = flash.get();
    Device_Register(flash.release());
    return true;
}

}  // namespace

bool Firmware_IsBIOS() {
    static std::atomic<bool> warned = false;
    const std::optional<std::string> firmware = ConfigDB_GetString("bios", "firmware");
    if (firmware == "efi") {
        return false;
    }
    if (firmware != "bios" && !warned.exchange(true)) {
        if (firmware) {
            Warning("Invalid firmware = \"%s\". Using \"bios\" instead.\n", firmware->c_str());
        } else {
            Warning("Invalid NULL firmware. Using \"bios\" instead.\n");
        }
    }
    return true;
}

bool FlashRam_HasEFIImage() {
    const std::string image = GetEFIImage();
    if (!ConfigDB_NotSet("%s.filename", image.c_str()) || ROMImage_IsInstalled(image)) {
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.fram.noEFI)%s has no UEFI firmware. Remove 'firmware = \"efi\"' from the "
        "virtual machine's configuration, so that it starts with the BIOS, or name a file with "
        "UEFI firmware in '%s.filename'.\n",
        ProductState_GetName(), image.c_str());
    return false;
}

int FlashRam_HashImage(FlashRamHashFn hash, void* data) {
    constexpr size_t kBehindESCD = 0x7C004;  // measurements that exist begin here
    const FlashRam& flash = *theCurrentVM->flashRam;
    if (!flash.isBIOS) {
        return hash(flash.image, data);
    }
    const int result = hash(flash.image.first(kESCDOffset), data);
    return result != 0 ? result : hash(flash.image.subspan(kBehindESCD), data);
}

uint32_t FlashRam_GetImageVersion(Bytes image) {
    if (image.size() < kVolumeHeaderSize || memcmp(&image[kVolumeSignature], "_FVH", 4) != 0) {
        return 0;
    }
    const auto length = LoadLittleEndian<uint64_t>(&image[kVolumeLength]);
    const auto headerLength = LoadLittleEndian<uint16_t>(&image[kVolumeHeaderLength]);
    if (length > image.size() || headerLength < kVolumeHeaderSize) {
        return 0;
    }
    const Bytes file =
        FindElement(image.first(length), headerLength, kFiles, [](const uint8_t* header) {
            return memcmp(header, kVersionFileGuid, sizeof kVersionFileGuid) == 0;
        });
    const Bytes section = FindElement(file, 0, kSections, [](const uint8_t* header) {
        return header[kSectionType] == kRawSection;
    });
    const Bytes record = FindElement(section, 0, kRecords, [](const uint8_t* header) {
        return LoadLittleEndian<uint16_t>(header) == kVersionRecord;
    });
    return record.size() < sizeof(uint32_t) ? 0 : LoadLittleEndian<uint32_t>(record.data());
}

USER_CALL(USERCALL_ESCD_WRITE, UserCallVMLock::Held, ServeMonitor);
POWERON_ROW(133, "FlashRam", PowerOn, nullptr);
