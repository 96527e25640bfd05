// The device "CMOS": the process's half of the CMOS RAM and real-time clock (cmosShared.h). It
// answers for the calendar (rtc.h), runs the alarm, serves the second bank of RAM, and keeps both
// banks and the clock's offset in the NVRAM.
//
// Settings:
//     rtc.startTime    the clock starts at this time at every power-on
//     rtc.diffFromUTC  or this many seconds ahead of the host's
//     rtc.startInUTC   else, in a new machine, in UTC rather than in the host's local time
#include <sys/time.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "devices/legacy/cmosShared.h"
#include "devices/legacy/rtc.h"
#include "devices/legacy/timerClient.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "qev/main/nvram/nvman.h"
#include "qev/main/qev.h"
#include "vmcore/channel.h"
#include "vmcore/intr/intr.h"
#include "vmcore/monitorAction.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint16_t kExtendedIndexPort = 0x72;
constexpr uint16_t kExtendedDataPort = 0x73;
constexpr uint8_t kIndexMask = kCMOSBankSize - 1;
constexpr int64_t kUsPerSecond = 1'000'000;

// Entries of the NVRAM.
constexpr char kLegacyEntry[] = "CMOS";
constexpr char kBankEntry[] = "CMOS440";
constexpr char kExtendedEntry[] = "CMOS440x";
constexpr char kVersionEntry[] = "CMOS440v";
constexpr char kOffsetEntry[] = "CMOStimB";
constexpr char kOffset32Entry[] = "CMOStimA";  // for older readers
constexpr char kHaltTimeEntry[] = "CMOShalt";
constexpr char kHaltedDateEntry[] = "CMOShlt2";
constexpr char kHaltedDateTimeEntry[] = "CMOShlt3";  // the halt time that the date belongs to
constexpr uint32_t kVersion = 4;
constexpr int32_t kNoOffset = INT32_MIN;  // in both entries of a new machine's NVRAM

using Bank = std::array<uint8_t, kCMOSBankSize>;

// ---- State -------------------------------------------------------------------------------------

// Guarded by the default device lock.
struct CMOS : Device {
    using Device::Device;

    CMOSShared* const shared = kSharedCMOS.Get();
    RTC rtc = {.ram = shared->ram};
    Bank extended = {};
    uint8_t extendedIndex = 0;
    Bank legacy = {};  // of an older chipset; only passed on

    std::optional<int64_t> alarm;  // on the guest's clock, while its timer is set

    // What the NVRAM has yet to get.
    Bank storedBank = {};
    int64_t storedOffset = 0;
    bool bankWriteNeeded = false;
    bool extendedModified = false;
    bool offsetWriteNeeded = false;
    bool offsetWriteScheduled = false;
};
CMOS* cmos = nullptr;

int64_t HostTimeUs() {
    timeval now;
    gettimeofday(&now, nullptr);
    return now.tv_sec * kUsPerSecond + now.tv_usec;
}
int64_t HostTime() { return HostTimeUs() / kUsPerSecond; }

bool IsHalted() { return (cmos->shared->ram[CMOS_B] & CMOS_B_SET) != 0; }

// ---- The NVRAM ---------------------------------------------------------------------------------

template <typename Value>
std::optional<Value> ReadEntry(const char* name) {
    Value value;
    if (!Nvman_ReadEntry(name, {reinterpret_cast<uint8_t*>(&value), sizeof value},
                         NvmanOnFailure::Fail)) {
        return {};
    }
    return value;
}

template <typename Value>
bool WriteEntry(const char* name, const Value& value) {
    return Nvman_WriteEntry(name, {reinterpret_cast<const uint8_t*>(&value), sizeof value});
}

// What can't be written stays due.
void FlushOffset() {
    const int64_t offset = cmos->rtc.offset;
    if (cmos->offsetWriteNeeded || offset != cmos->storedOffset) {
        cmos->offsetWriteNeeded = !WriteEntry(kOffsetEntry, offset) ||
                                  !WriteEntry(kOffset32Entry, static_cast<int32_t>(offset));
        cmos->storedOffset = offset;
    }
}

void Flush() {
    Bank bank;
    std::ranges::copy(cmos->rtc.ram, bank.begin());
    bank[CMOS_C] = 0;  // its flags come with the passing of time, and don't outlast a power-off
    if (cmos->bankWriteNeeded || bank != cmos->storedBank) {
        cmos->storedBank = bank;
        cmos->bankWriteNeeded = !WriteEntry(kBankEntry, cmos->storedBank);
    }
    if (cmos->extendedModified) {
        cmos->extendedModified = !WriteEntry(kExtendedEntry, cmos->extended);
    }
    FlushOffset();
}

void FlushOffsetLater(void*) {
    cmos->offsetWriteScheduled = false;
    FlushOffset();
}

// Version 3 had the same entries with other meanings of their bits, which only its firmware knew.
void CheckVersion() {
    if (ReadEntry<uint32_t>(kVersionEntry) != kVersion) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.cmos.incompatibleVersion)The CMOS of this virtual machine is "
            "incompatible with the current version of %s.\nA new CMOS with default "
            "values will be used.\n",
            QEV_GetProductInfo().name.c_str());
        (void)Nvman_ResetToDefaults();  // else the banks are made anew
    }
}

enum class BankKind { WithClock, Plain };
bool LoadBank(const char* name, BankKind kind, std::span<uint8_t, kCMOSBankSize> bank) {
    constexpr uint8_t kStandardRate = 0x26;  // 1,024 Hz of 32,768
    if (Nvman_ReadEntry(name, bank, NvmanOnFailure::ResetToDefaults)) {
        return true;
    }
    Log("Could not read CMOS NVRAM image %s. Creating one.\n", name);
    std::ranges::fill(bank, 0);
    if (kind == BankKind::WithClock) {
        bank[CMOS_A] = kStandardRate;
        bank[CMOS_B] = CMOS_B_24_HOURS;
        bank[CMOS_D] = CMOS_D_VALID;
    }
    return Nvman_WriteEntry(name, bank);
}

// The offset with which the clock shows `time` now.
int64_t OffsetFor(int64_t time, int64_t now) {
    tm local = {};
    if (!GuestOS_ConfigGetBool("rtc.startInUTC") && localtime_r(&time, &local) != nullptr) {
        time = timegm(&local);
    }
    return time - now;
}

void LoadOffset() {
    const int64_t now = HostTime();
    const std::optional<int64_t> stored = ReadEntry<int64_t>(kOffsetEntry);
    int64_t offset;
    if (const int64_t start = ConfigDB_GetInt64(-1, "rtc.startTime"); start != -1) {
        Warning("RTC: Starting at time %ld\n", start);
        offset = OffsetFor(RTC_Limit(start), now);
    } else if (!ConfigDB_NotSet("rtc.diffFromUTC")) {
        offset = ConfigDB_GetInt64(0, "rtc.diffFromUTC");
    } else {
        offset = stored ? *stored : ReadEntry<int32_t>(kOffset32Entry).value_or(kNoOffset);
        offset = offset != kNoOffset ? offset : OffsetFor(now, now);
    }
    cmos->rtc.offset = cmos->storedOffset = RTC_Limit(offset);
    cmos->offsetWriteNeeded = stored != cmos->rtc.offset;
    FlushOffset();
}

// Older versions kept the halt time in the clock's own bytes of the RAM, as binary numbers.
constexpr std::pair<CMOSRegister, int tm::*> kHaltTimeBytes[] = {
    {CMOS_SECONDS, &tm::tm_sec}, {CMOS_MINUTES, &tm::tm_min}, {CMOS_HOURS, &tm::tm_hour},
    {CMOS_DAY, &tm::tm_mday},    {CMOS_MONTH, &tm::tm_mon},   {CMOS_YEAR, &tm::tm_year},
};

void LoadHalt() {
    RTC& rtc = cmos->rtc;
    tm date = {};
    for (const auto& [reg, field] : kHaltTimeBytes) {
        date.*field = rtc.ram[reg];
    }
    rtc.haltTime = RTC_Limit(ReadEntry<int64_t>(kHaltTimeEntry).value_or(timegm(&date)));
    if (ReadEntry<int64_t>(kHaltedDateTimeEntry) == rtc.haltTime) {
        rtc.haltedDate = ReadEntry<RTCHaltedDate>(kHaltedDateEntry);
    }
}

void StoreHalt() {
    const RTC& rtc = cmos->rtc;
    if (rtc.haltedDate) {
        WriteEntry(kHaltedDateTimeEntry, rtc.haltTime);
        WriteEntry(kHaltedDateEntry, *rtc.haltedDate);
    }
    WriteEntry(kHaltTimeEntry, rtc.haltTime);
    const tm date = RTC_BreakDown(rtc.haltTime);
    for (const auto& [reg, field] : kHaltTimeBytes) {
        rtc.ram[reg] = static_cast<uint8_t>(date.*field);
    }
}

// ---- The alarm ---------------------------------------------------------------------------------

void OnAlarmTimer(void*);

void CancelAlarm() {
    if (std::exchange(cmos->alarm, std::nullopt)) {
        Poll_CallbackRemoveRTime(OnAlarmTimer, nullptr, false);
    }
}

void ProgramAlarm() {
    CancelAlarm();
    if (!RTC_IsAlarmEnabled(cmos->rtc)) {
        return;
    }
    const int64_t nowUs = HostTimeUs();
    cmos->alarm = RTC_FindAlarm(cmos->rtc, nowUs / kUsPerSecond);
    if (cmos->alarm) {
        const int64_t delayUs = (*cmos->alarm - cmos->rtc.offset) * kUsPerSecond - nowUs;
        Poll_CallbackRTime(OnAlarmTimer, nullptr, std::min<int64_t>(delayUs, INT32_MAX), false,
                           cmos->lock);
    }
}

// It comes early when the alarm is far away, or the host's clock has been set.
void OnAlarmTimer(void*) {
    if (cmos->alarm && HostTime() + cmos->rtc.offset >= *cmos->alarm) {
        MonitorAction_PostMsg(cmos->shared->channel, 0, nullptr, 0, false);
    }
    ProgramAlarm();
}

// ---- Accesses ----------------------------------------------------------------------------------

void WriteClock(CMOSRegister reg, uint8_t value) {
    const int64_t offset = cmos->rtc.offset;
    const bool keepsAlarm =
        reg == CMOS_B && ((cmos->rtc.ram[CMOS_B] ^ value) & (CMOS_ALARM | CMOS_B_SET)) == 0;
    RTC_Write(&cmos->rtc, reg, value, HostTime());
    if (!keepsAlarm) {
        ProgramAlarm();
    }
    if (cmos->rtc.offset != offset && !std::exchange(cmos->offsetWriteScheduled, true)) {
        Poll_CallbackRTime(FlushOffsetLater, nullptr, 0, false, cmos->lock);
    }
}

// The monitor holds the device's lock.
void ServeMonitor(UserCallBlock* block) {
    auto* const request = block->As<CMOSRequest>();
    if (request->command == CMOS_READ) {
        request->data = RTC_Read(cmos->rtc, request->reg, HostTime());
    } else if (request->command == CMOS_WRITE) {
        WriteClock(request->reg, request->data);
    } else {
        Log("invalid cmos command (%d), ignoring\n", request->command);
    }
}

uint32_t AccessExtendedBank(void*, uint16_t port, uint32_t, uint32_t size, uint32_t direction,
                            void* buffer) {
    auto* const byte = static_cast<uint8_t*>(buffer);
    uint8_t& cell = cmos->extended[cmos->extendedIndex];
    if (direction == IOSPACE_IN) {
        memset(buffer, 0, size);
        *byte = port == kExtendedIndexPort ? cmos->extendedIndex : cell;
    } else if (port == kExtendedIndexPort) {
        cmos->extendedIndex = *byte & kIndexMask;
    } else {
        cmos->extendedModified |= std::exchange(cell, *byte) != *byte;
    }
    return 1;
}

// ---- Checkpoints, power ------------------------------------------------------------------------

// Older versions only know the narrow item.
void MoveSeconds(CheckpointState* state, const char* narrowItem, const char* item,
                 int64_t* seconds) {
    auto narrow = static_cast<int32_t>(*seconds);
    Checkpoint_Int32(state, narrowItem, &narrow);
    if (!Checkpoint_Int64(state, item, seconds)) {
        *seconds = narrow;
    }
    *seconds = RTC_Limit(*seconds);
}

void MoveHalt(CheckpointState* state, RTC* rtc) {
    constexpr uint8_t kDecember = 11;
    RTCHaltedDate date = rtc->haltedDate.value_or(RTCHaltedDate{});
    if ((rtc->haltedDate || !Checkpoint_IsSaving()) &&
        Checkpoint_Block(state, "cmosHaltDate", &date, sizeof date)) {
        date.month = date.month > kDecember ? 0 : date.month;
        rtc->haltedDate = date;
    }
    MoveSeconds(state, "CMOShaltTime", "CMOShaltTime64", &rtc->haltTime);
}

int32_t Checkpoint(CheckpointState* state, void*) {
    CMOSShared* const shared = cmos->shared;
    const bool saving = Checkpoint_IsSaving();
    if (!saving) {
        shared->periodStart = 0;
        cmos->rtc.haltTime = 0;
        cmos->rtc.haltedDate.reset();
    }
    auto index = static_cast<uint8_t>(shared->index);
    Checkpoint_Uint8(state, "CMOSAddr", &index);
    shared->index = index & kIndexMask;
    Checkpoint_Uint8(state, "CMOSExtAddr", &cmos->extendedIndex);
    cmos->extendedIndex &= kIndexMask;
    Checkpoint_Uint8(state, "CMOSDoUIP", &shared->showsUpdates);
    if (saving) {
        Checkpoint_Block(state, "CMOS430Data", cmos->legacy.data(), kCMOSBankSize);
    }
    Checkpoint_Block(state, "CMOS440Data", shared->ram, kCMOSBankSize);
    Checkpoint_Block(state, "CMOSExtData", cmos->extended.data(), kCMOSBankSize);
    Checkpoint_Bool(state, "CMOS440DataWriteNeeded", &cmos->bankWriteNeeded);
    Checkpoint_Bool(state, "CMOSExtDataModified", &cmos->extendedModified);
    Checkpoint_Bool(state, "CMOSDiffWriteNeeded", &cmos->offsetWriteNeeded);
    MoveSeconds(state, "CMOSDiff", "CMOSDiff64", &cmos->rtc.offset);
    Checkpoint_Uint64(state, "CMOSLastTS", &shared->lastUpdate);
    Checkpoint_Uint64(state, "CMOSPeriodicIntrStartTS", &shared->periodStart);
    uint32_t version = kVersion;
    Checkpoint_Uint32(state, "CMOSVersion", &version);
    if (IsHalted()) {
        MoveHalt(state, &cmos->rtc);
    }
    Intr_CheckpointLine(state, kCMOSLine, "levelState", &shared->level);
    if (!saving) {
        ProgramAlarm();
        if (!Checkpoint_IsResume(state)) {  // the NVRAM is newer than a snapshot
            cmos->bankWriteNeeded = cmos->extendedModified = cmos->offsetWriteNeeded = true;
            Flush();
        }
    }
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState*, void*) {
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_STUNNING) {
        Flush();
    }
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    CancelAlarm();
    Poll_CallbackRemoveRTime(FlushOffsetLater, nullptr, false);
    if (IsHalted()) {
        StoreHalt();
    }
    Flush();
    cmos = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint, .sync = Sync};

void RegisterPorts() {
    const auto port = [](uint16_t number, const char* name, uint16_t flags) {
        return IOSpacePort{.port = number,
                           .name = name,
                           .owner = kIOSpacePlatform,
                           .flags = flags,
                           .lock = cmos->lock};
    };
    IOSpace_RegisterPortRangeSCB(port(kCMOSIndexPort, "CMOS", 0), 2,
                                 SCB_GetHandle("CMOSPortHandler"), cmos->shared);
    IOSpace_RegisterPort(port(kExtendedIndexPort, "Extended CMOS addr", IOSPACE_VM_LOCK),
                         AccessExtendedBank, nullptr);
    IOSpace_RegisterPort(port(kExtendedDataPort, "Extended CMOS data", IOSPACE_VM_LOCK),
                         AccessExtendedBank, nullptr);
}

bool PowerOn() {
    constexpr uint16_t kPortKind = 0x0839;
    constexpr uint64_t kUpdateClientFlags = 16;
    constexpr uint64_t kPeriodicClientFlags = 64;
    auto device = std::make_unique<CMOS>("CMOS", &kDeviceOps);
    CMOSShared* const shared = device->shared;
    *shared = {.indexMask = kIndexMask,
               .portKind = kPortKind,
               .showsUpdates = GuestOS_ConfigGetBool("rtc.doUIP"),
               .conservativeRateSwitch = ConfigDB_GetBool(false, "rtc.conservativeRateSwitch")};
    if (!Checkpoint_IsRestoring()) {
        CheckVersion();
    }
    if (!LoadBank(kLegacyEntry, BankKind::WithClock, device->legacy) ||
        !LoadBank(kBankEntry, BankKind::WithClock, shared->ram) ||
        !LoadBank(kExtendedEntry, BankKind::Plain, device->extended)) {
        return false;
    }
    cmos = device.release();
    cmos->lock = Device_GetDefaultLock();
    cmos->checkpointOps = &kCheckpointOps;
    shared->ram[CMOS_C] = 0;  // nothing is pending
    std::ranges::copy(shared->ram, cmos->storedBank.begin());
    LoadOffset();
    if (IsHalted()) {
        LoadHalt();
    }
    RegisterPorts();
    shared->lock = SharedArea_GetRef(MXUser_GetRecLockVmmLock(cmos->lock));
    shared->channel = Channel_Register(kCMOSAlarmChannel, 0);
    Device_Register(cmos);
    TimerClient_Init(&shared->updateClient, "CMOS-U", "rtc.minProgressUsec", kUpdateClientFlags);
    TimerClient_Init(&shared->periodicClient, "CMOS-P", "rtc.minProgressUsec",
                     kPeriodicClientFlags);
    return true;
}

}  // namespace

USER_CALL(USERCALL_CMOS, UserCallVMLock::Free, ServeMonitor);
POWERON_ROW(132, "CMOS", PowerOn, nullptr);
