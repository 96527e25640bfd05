// The back-end for a CD drive of the host, through the requests of Linux's driver for such drives.
//
// Two descriptors are open. One is for requests, whether there is a disc or not, and stays open.
// The other reads the disc: it is opened when there is one, and closed when that may change, since
// the driver keeps the tray shut while somebody reads. While the drive is in use, its driver's own
// locking and closing of the tray is switched off.
//
// Both are opened with the user's rights: the path is his, and can lead elsewhere at the next open.
#include "lib/cdromlib/cdromInt.h"

#include <linux/cdrom.h>
#include <linux/fs.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <utility>
#include <vector>

#include "lib/aiomgr/aioTask.h"
#include "lib/file/file.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/sg/sg.h"
#include "lib/user/msg.h"

// The kernel's header has macros of the same names as the library's own constants.
constexpr uint64_t kAskMediaChanged = CDROM_MEDIA_CHANGED;
#undef CDROM_MEDIA_CHANGED
#undef CDROM_AUDIO_INVALID
#undef CDROM_AUDIO_PAUSED
#undef CDROM_AUDIO_NO_STATUS

namespace {

constexpr SCSISense kSenseNotReady = {SCSI_KEY_NOT_READY, 0, 0};
constexpr SCSISense kSenseIllegalMode = {SCSI_KEY_ILLEGAL_REQUEST, 0x64, 0};
constexpr SCSISense kSenseLoadEjectFailed = {SCSI_KEY_HARDWARE_ERROR, 0xB6, 0};
constexpr SCSISense kSensePauseFailed = {SCSI_KEY_ABORTED_COMMAND, 0xB9, 0};

constexpr uint32_t kAudioFrameBytes = 2352;

// The driver's records have the two nibbles the other way round.
uint8_t AdrAndControl(unsigned adr, unsigned control) {
    return static_cast<uint8_t>(adr << 4 | control);
}

int64_t NowSeconds() { return Hostinfo_MonotonicTimeNS() / 1'000'000'000; }

class HostDrive : public CDROMEmulatedBackend {
  public:
    explicit HostDrive(CDROMHandle* handle) : handle_(handle) {}
    ~HostDrive() override;

    bool Connect();

    void EnsureMedia(CDROMCommand* command, Continuation next) override;
    void Drain() override;
    void TestUnitReady(CDROMCommand* command) override { Test(command); }
    void ReadSectors(CDROMCommand* command, uint32_t first, uint32_t count,
                     Continuation next) override {
        Read(command, first, count, next);
    }
    void ReadCD(CDROMCommand* command, uint32_t first, uint32_t count) override;
    void ReadTOC(CDROMCommand* command) override { SendTOC(command); }
    void ReadSubchannel(CDROMCommand* command) override { SendPosition(command); }
    std::optional<uint32_t> ReadCapacity() override;
    uint8_t MediumType() override { return mediumType_; }
    void StopPlay(CDROMCommand* command, void (*next)(CDROMCommand*)) override {
        Stop(command, next);
    }
    void PauseResume(CDROMCommand* command, bool resume) override { Pause(command, resume); }
    void PlayMSF(CDROMCommand* command, const CDROMAddress& start,
                 const CDROMAddress& end) override {
        Play(command, start, end);
    }
    void StartStopUnit(CDROMCommand* command, bool loadOrEject, bool start) override;
    void PreventAllow(CDROMCommand* command, bool prevent) override { Lock(command, prevent); }

  private:
    enum class Disc { Absent, Present, Unknown };

    AIOMgrError OpenRequests();
    void ReopenRequests();
    void CloseRequests();

    // Of the drive, whatever is in it, and of the disc.
    auto AskDrive(uint64_t request, uintptr_t value) {
        return AIO_IoctlValue(requests_.get(), request, value);
    }
    auto AskDisc(uint64_t request, void* argument) {
        return AIO_Ioctl(disc_.get(), request, argument);
    }
    bool IsKnownEmpty() const {
        return emptySince_ && NowSeconds() - *emptySince_ < cdromOpt.statusTtlSeconds;
    }
    void NoteEmpty() { emptySince_ = NowSeconds(); }

    AIOTask<Disc> FindDisc();
    AIOTask<bool> HasChanged();
    AIOTask<CDROMResult> OpenDisc();

    AIOAction PrepareDisc(CDROMCommand* command, Continuation next);
    AIOAction Test(CDROMCommand* command);
    AIOAction Read(CDROMCommand* command, uint32_t first, uint32_t count, Continuation next);
    AIOAction ReadAudio(CDROMCommand* command, uint32_t block, uint32_t count);
    AIOAction SendTOC(CDROMCommand* command);
    AIOAction SendPosition(CDROMCommand* command);
    AIOAction Stop(CDROMCommand* command, void (*next)(CDROMCommand*));
    AIOAction Pause(CDROMCommand* command, bool resume);
    AIOAction Play(CDROMCommand* command, CDROMAddress start, CDROMAddress end);
    AIOAction MoveTray(CDROMCommand* command, bool load);
    AIOAction Lock(CDROMCommand* command, bool lock);

    CDROMHandle* const handle_;
    std::string path_;
    std::unique_ptr<AIOHandle> requests_;
    std::unique_ptr<AIOHandle> disc_;
    uintptr_t savedOptions_ = 0;  // of the driver, switched off meanwhile
    uint8_t mediumType_ = 0;
    std::optional<int64_t> emptySince_;  // monotonic seconds
};

const char* Text(AIOMgrError error) { return AIOMgr_Err2String(error); }

// ---- Connecting --------------------------------------------------------------------------------

AIOMgrError HostDrive::OpenRequests() {
    AIOHandle* file;
    const AIOMgrError error = AIOMgr_Open(&file, path_, FIO_READ | FIO_NONBLOCK | AIO_ROOT_IOCTL,
                                          FIO_ACT_OPEN, cdromOpt.aioManager.c_str());
    requests_.reset(file);
    return error;
}

bool HostDrive::Connect() {
    path_ = SG_ResolveDeviceName(handle_->name);
    if (const AIOMgrError error = OpenRequests(); error != AIOMGR_SUCCESS) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cdromLin.badFileName)Unable to open host CD-ROM drive '%s': %s.\n",
            path_.c_str(), Text(error));
        Log("CDROM-LIN: Verify Open '%s' failed: '%s'\n", path_.c_str(), Text(error));
        return false;
    }
    const auto ask = [&](uint64_t request, uintptr_t value) {
        return AIOMgr_IoctlSync(requests_.get(), request, reinterpret_cast<void*>(value));
    };
    if (const AIOMgrError error = ask(CDROM_DRIVE_STATUS, CDSL_CURRENT); !AIOMgr_IsSuccess(error)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.cdromLin.badFileType)CD-ROM: '%s' exists but does not appear to be a "
            "CD-ROM device.\n",
            path_.c_str());
        Log("CDROM-LIN: Verify Ioctl '%s' failed: '%s'\n", path_.c_str(), Text(error));
        return false;
    }
    if (cdromOpt.reopenOnMediaChange) {
        Log("CDROM-LIN:  Implementing mediaChange workaround.\n");
    }
    const AIOMgrError options = ask(CDROM_SET_OPTIONS, 0);  // adds none, and returns them
    if (!AIOMgr_IsSuccess(options)) {
        Log("CDROM-LIN:  Ignoring non-Uniform device \"%s\".\n", path_.c_str());
        CDROMReportOpenFailure(path_, options);
        return false;
    }
    savedOptions_ = AIOMgr_SubError(options) & (CDO_LOCK | CDO_AUTO_CLOSE);
    // The options take effect at the next open.
    ReopenRequests();
    return requests_ != nullptr;
}

void HostDrive::ReopenRequests() {
    requests_.reset();
    if (const AIOMgrError error = OpenRequests(); error != AIOMGR_SUCCESS) {
        Log("CDROM-LIN:  Failed to reopen CDROM '%s' for ioctls: %s (%lx).\n", path_.c_str(),
            Text(error), uint64_t{error});
        return;
    }
    const AIOMgrError error = AIOMgr_IoctlSync(requests_.get(), CDROM_CLEAR_OPTIONS,
                                               reinterpret_cast<void*>(savedOptions_));
    if (!AIOMgr_IsSuccess(error)) {
        Log("CDROM-LIN:  Failed to clear flags: %#x: %s (%lx).\n",
            static_cast<unsigned>(savedOptions_), Text(error), uint64_t{error});
        requests_.reset();  // the path leads elsewhere now, where root sends no requests
    } else if (const AIOMgrError unlock =
                   AIOMgr_IoctlSync(requests_.get(), CDROM_LOCKDOOR, nullptr);
               !AIOMgr_IsSuccess(unlock)) {
        Log("CDROM-LIN:  LOCKDOOR failed: %s (%lx).\n", Text(unlock), uint64_t{unlock});
    }
}

void HostDrive::CloseRequests() {
    if (requests_ == nullptr) {
        return;
    }
    static_cast<void>(AIOMgr_IoctlSync(requests_.get(), CDROM_LOCKDOOR, nullptr));
    if (const AIOMgrError error = AIOMgr_IoctlSync(requests_.get(), CDROM_SET_OPTIONS,
                                                   reinterpret_cast<void*>(savedOptions_));
        !AIOMgr_IsSuccess(error)) {
        Log("CDROM-LIN:  Unable to restore flags %#x: %s (%lx).\n",
            static_cast<unsigned>(savedOptions_), Text(error), uint64_t{error});
    }
    requests_.reset();
}

HostDrive::~HostDrive() {
    disc_.reset();
    CloseRequests();
}

// One request leads to the next, on either descriptor.
void HostDrive::Drain() {
    while (AIOMgr_Wait(requests_.get()) || AIOMgr_Wait(disc_.get())) {
    }
}

// ---- The disc ----------------------------------------------------------------------------------

AIOTask<HostDrive::Disc> HostDrive::FindDisc() {
    const AIOMgrError status = co_await AskDrive(CDROM_DRIVE_STATUS, CDSL_CURRENT);
    if (!AIOMgr_IsSuccess(status)) {
        GUEST_LOG("CDROM-LIN: DRIVE_STATUS ioctl failed on host device: %s\n", Text(status));
        co_return Disc::Absent;
    }
    switch (AIOMgr_SubError(status)) {
        case CDS_NO_DISC:
        case CDS_TRAY_OPEN:
        case CDS_DRIVE_NOT_READY:
            co_return Disc::Absent;
        case CDS_DISC_OK:
            co_return Disc::Present;
        default:
            co_return Disc::Unknown;  // the drive can't tell
    }
}

// True once for each change. The guest also hears of it as an event, since not every command that
// finds it can tell: the library's own can't.
AIOTask<bool> HostDrive::HasChanged() {
    const AIOMgrError answer = co_await AskDrive(kAskMediaChanged, CDSL_CURRENT);
    const bool changed = AIOMgr_IsSuccess(answer) && AIOMgr_SubError(answer) != 0;
    if (changed) {
        handle_->pendingMediaEvent = CDROM_EVENT_NEW_MEDIUM;
    }
    co_return changed;
}

AIOTask<CDROMResult> HostDrive::OpenDisc() {
    enum Type : uint8_t { kOther = 0, kData = 1, kAudio = 2, kMixed = 3, kXA = 4 };
    if (disc_ != nullptr) {
        co_return CDROM_OK;
    }
    if (handle_->guestLocked) {
        GUEST_LOG("CDROM-LIN: Opening CDROM when already locked \n");
    }
    const Disc found = co_await FindDisc();
    if (found == Disc::Absent) {
        co_return CDROM_NO_MEDIA;
    }
    const bool changed = co_await HasChanged();
    if (changed) {
        co_return CDROM_MEDIA_CHANGED;
    }
    const AIOMgrError type = co_await AskDrive(CDROM_DISC_STATUS, CDSL_CURRENT);
    const uint64_t status = AIOMgr_IsSuccess(type) ? AIOMgr_SubError(type) : uint64_t{CDS_NO_INFO};
    mediumType_ = status == CDS_AUDIO                            ? kAudio
                  : status == CDS_DATA_1 || status == CDS_DATA_2 ? kData
                  : status == CDS_XA_2_1 || status == CDS_XA_2_2 ? kXA
                  : status == CDS_MIXED                          ? kMixed
                                                                 : kOther;
    if (disc_ == nullptr) {  // another command may have been faster
        AIOHandle* file;
        const AIOMgrError error =
            AIOMgr_Open(&file, path_, FIO_READ, FIO_ACT_OPEN, cdromOpt.aioManager.c_str());
        disc_.reset(file);
        if (error != AIOMGR_SUCCESS) {
            co_return CDROM_NO_MEDIA;
        }
    }
    co_return CDROM_OK;
}

AIOAction HostDrive::PrepareDisc(CDROMCommand* command, Continuation next) {
    const CDROMResult result = co_await OpenDisc();
    next(command, result);
}

void HostDrive::EnsureMedia(CDROMCommand* command, Continuation next) {
    PrepareDisc(command, next);
}

// The additional qualifier of a success is the state of the audio player.
AIOAction HostDrive::Test(CDROMCommand* command) {
    if (IsKnownEmpty()) {
        GUEST_LOG("CDROM-LIN: Status cached (ttl=%ld seconds)\n",
                  static_cast<long>(*emptySince_ + cdromOpt.statusTtlSeconds - NowSeconds()));
        CDROMFinishTestUnitReady(command, kSenseNoMedium);
        co_return;
    }
    if (requests_ == nullptr) {  // opening it again has failed
        ReopenRequests();
    }
    const Disc found = co_await FindDisc();
    if (found == Disc::Absent) {
        disc_.reset();
        NoteEmpty();
        CDROMFinishTestUnitReady(command, kSenseNoMedium);
        co_return;
    }
    const bool changed = co_await HasChanged();
    if (changed) {
        // Some drivers tell of a further change only to whoever opens them anew.
        disc_.reset();
        if (cdromOpt.reopenOnMediaChange) {
            CloseRequests();
            ReopenRequests();
        }
        emptySince_.reset();
        const CDROMResult reopened = co_await OpenDisc();
        if (reopened == CDROM_OK && handle_->guestLocked) {
            co_await AskDrive(CDROM_LOCKDOOR, 1);
        }
        CDROMFinishTestUnitReady(command, kSenseMediumChanged);
        co_return;
    }
    const CDROMResult opened = co_await OpenDisc();
    if (opened != CDROM_OK) {
        if (opened != CDROM_MEDIA_CHANGED) {
            NoteEmpty();
        }
        CDROMFinishTestUnitReady(command, CDROMResultToSense(opened));
        co_return;
    }
    cdrom_subchnl position = {};
    position.cdsc_format = CDROM_MSF;
    const AIOMgrError error = co_await AskDisc(CDROMSUBCHNL, &position);
    if (error != AIOMGR_SUCCESS && found != Disc::Present) {
        NoteEmpty();
        CDROMFinishTestUnitReady(command, kSenseNoMedium);
        co_return;
    }
    emptySince_.reset();
    const uint8_t audio = error == AIOMGR_SUCCESS ? position.cdsc_audiostatus : 0;
    CDROMFinishTestUnitReady(command, {SCSI_KEY_NO_SENSE, 0, audio});
}

std::optional<uint32_t> HostDrive::ReadCapacity() {
    constexpr uint32_t kUnknown = 4'173'332;  // more than a DVD of two layers has
    constexpr uint64_t kBlockSectors = kCDROMSectorSize / 512;
    unsigned long sectors = 0;
    if (AIOMgr_IoctlSync(requests_.get(), BLKGETSIZE, &sectors) != AIOMGR_SUCCESS) {
        return kUnknown;
    }
    return static_cast<uint32_t>(std::min<uint64_t>(sectors / kBlockSectors, UINT32_MAX));
}

// ---- Reading -----------------------------------------------------------------------------------

AIOAction HostDrive::Read(CDROMCommand* command, uint32_t first, uint32_t count,
                          Continuation next) {
    const std::span<uint8_t> buffer = command->buffer.first(size_t{count} * kCDROMSectorSize);
    const AIOMgrError error = co_await AIO_Transfer(disc_.get(), AIODirection::Read, buffer,
                                                    uint64_t{first} * kCDROMSectorSize);
    if (error == AIOMGR_SUCCESS) {
        next(command, CDROM_OK);
        co_return;
    }
    GUEST_LOG("CDROM-LIN:  readv(%s) failed: %s (%lx).\n", path_.c_str(), Text(error),
              uint64_t{error});
    const Disc found = co_await FindDisc();
    if (found == Disc::Absent) {
        NoteEmpty();
    }
    next(command, found == Disc::Absent         ? CDROM_NO_MEDIA
                  : error == AIOMGR_END_OF_FILE ? CDROM_LBA_OUT_OF_RANGE
                                                : CDROM_INCOMPATIBLE_MEDIA);
}

AIOAction HostDrive::ReadAudio(CDROMCommand* command, uint32_t block, uint32_t count) {
    for (uint32_t done = 0; done < count;) {
        cdrom_read_audio request = {};
        request.addr.lba = static_cast<int>(block + done);
        request.addr_format = CDROM_LBA;
        request.nframes = static_cast<int>(std::min<uint32_t>(count - done, CD_FRAMES));
        request.buf = &command->buffer[size_t{done} * kAudioFrameBytes];
        const AIOMgrError error = co_await AskDisc(CDROMREADAUDIO, &request);
        if (!AIOMgr_IsSuccess(error)) {
            GUEST_LOG("CDROM-LIN:  CDROMREADAUDIO Failed: %s (%lx).\n", Text(error),
                      uint64_t{error});
            CDROM_Finish(command, kSenseIllegalMode);
            co_return;
        }
        done += static_cast<uint32_t>(request.nframes);
    }
    command->numBytes = count * kAudioFrameBytes;
    CDROM_Finish(command);
}

void HostDrive::ReadCD(CDROMCommand* command, uint32_t first, uint32_t count) {
    enum Type { kAnyType, kAudio, kMode1, kMode2, kMode2Form1, kMode2Form2 };
    constexpr unsigned kUserData = 0x10, kWholeFrame = 0xF8, kErrorFlags = 0x06;
    const auto& cdb = command->cdb;
    const char* const name = cdb[0] == SCSI_READ_CD ? "READ_CD" : "READ_CD_MSF";
    const unsigned type = cdb[1] >> 2 & 7, fields = cdb[9] & 0xFE, subchannel = cdb[10] & 7;
    if (count == 0) {
        return CDROM_Finish(command);
    }
    if (subchannel != 0) {
        return CDROMNotImplemented(command);
    }
    if (type >= kMode2) {
        GUEST_WARNING("CDROM-LIN:  Received %s Type: %d Sector: %u Length: %u Flags %u-%02X-%u\n",
                      name, static_cast<int>(type), first, count, subchannel, fields >> 3,
                      (fields & kErrorFlags) >> 1);
        return type > kMode2Form2 ? CDROM_Finish(command, kSenseInvalidFieldInCdb)
                                  : CDROMNotImplemented(command);
    }
    const bool wantsAudio = type != kMode1 && fields == kWholeFrame;
    const bool wantsData = type != kAudio && fields == kUserData;
    if (!wantsAudio && !wantsData) {
        if (type == kAudio) {
            GUEST_LOG("CDROM-LIN:  Read CDDA with unexpected format %u-%02X-%u\n", subchannel,
                      fields >> 3, (fields & kErrorFlags) >> 1);
        }
        return CDROMNotImplemented(command);
    }
    const uint32_t sectorBytes = wantsAudio ? kAudioFrameBytes : kCDROMSectorSize;
    const auto numSectors =
        static_cast<uint32_t>(std::min<size_t>(count, command->buffer.size() / sectorBytes));
    if (numSectors == 0) {
        return CDROM_Finish(command, kSenseInvalidFieldInCdb);
    }
    if (wantsAudio) {
        ReadAudio(command, first, numSectors);
        return;
    }
    command->numBytes = numSectors * sectorBytes;
    Read(command, first, numSectors, [](CDROMCommand* read, CDROMResult result) {
        CDROM_Finish(read, CDROMResultToSense(result));
    });
}

// ---- The table of contents ---------------------------------------------------------------------

// Where a track begins, as an answer has it.
void StoreAddress(uint8_t* to, const cdrom_addr& address, uint8_t format) {
    if (format == CDROM_MSF) {
        to[0] = 0;
        to[1] = address.msf.minute;
        to[2] = address.msf.second;
        to[3] = address.msf.frame;
    } else {
        StoreBigEndian(to, static_cast<uint32_t>(address.lba));
    }
}

AIOAction HostDrive::SendTOC(CDROMCommand* command) {
    enum Format { kTracks, kSessions, kFull };
    constexpr int kLeadIn = 150;
    const auto& cdb = command->cdb;
    const int format = (cdb[2] & 7) != 0 ? cdb[2] & 7 : cdb[9] >> 6;
    const uint8_t addresses = (cdb[1] & 2) != 0 ? CDROM_MSF : CDROM_LBA;
    if (format >= kFull) {
        format == kFull ? CDROMNotImplemented(command)
                        : CDROM_Finish(command, kSenseInvalidFieldInCdb);
        co_return;
    }
    if (format == kSessions) {
        cdrom_multisession session = {};
        session.addr_format = addresses;
        const AIOMgrError error = co_await AskDisc(CDROMMULTISESSION, &session);
        if (!AIOMgr_IsSuccess(error)) {
            CDROM_Finish(command, kSenseNoMedium);
            co_return;
        }
        if (session.xa_flag != 0) {
            GUEST_LOG("CDROM-LIN:  Multisession disc present, but only reporting one session.\n");
        }
    }
    cdrom_tochdr header = {};
    const AIOMgrError error = co_await AskDisc(CDROMREADTOCHDR, &header);
    if (error != AIOMGR_SUCCESS) {
        CDROM_Finish(command, error == AIOMgr_ErrorFromErrno(EIO) ? kSenseInvalidFieldInCdb
                                                                  : kSenseNoMedium);
        co_return;
    }
    std::vector<uint8_t> tracks;
    if (format == kSessions) {
        tracks = {header.cdth_trk0};
    } else {
        for (int track = std::max(cdb[6], header.cdth_trk0); track <= header.cdth_trk1; track++) {
            tracks.push_back(static_cast<uint8_t>(track));
        }
        tracks.push_back(CDROM_LEADOUT);
    }
    std::vector<uint8_t> data = {0, 0, 1, 1};
    if (format == kTracks) {
        data[2] = header.cdth_trk0;
        data[3] = header.cdth_trk1;
    }
    for (const uint8_t track : tracks) {
        cdrom_tocentry entry = {};
        entry.cdte_track = track;
        entry.cdte_format = addresses;
        const AIOMgrError failure = co_await AskDisc(CDROMREADTOCENTRY, &entry);
        if (!AIOMgr_IsSuccess(failure)) {
            CDROM_Finish(command, kSenseNotReady);
            co_return;
        }
        // Some drives count the lead-in before the first track.
        if (track == 1 && addresses == CDROM_LBA && entry.cdte_addr.lba == -kLeadIn) {
            entry.cdte_addr.lba = 0;
        } else if (track == 1 && addresses == CDROM_MSF && entry.cdte_addr.msf.minute == 0 &&
                   entry.cdte_addr.msf.second == 0 && entry.cdte_addr.msf.frame == 0) {
            entry.cdte_addr.msf.second = 2;
        }
        const uint8_t row[8] = {0, AdrAndControl(entry.cdte_adr, entry.cdte_ctrl), track};
        data.insert(data.end(), row, row + sizeof row);
        StoreAddress(&data[data.size() - 4], entry.cdte_addr, addresses);
    }
    StoreBigEndian(data.data(), data.size() - 2, 2);
    CDROM_FinishWithData(command, data, LoadBigEndian<uint16_t>(&cdb[7]));
}

// ---- Audio -------------------------------------------------------------------------------------

AIOAction HostDrive::SendPosition(CDROMCommand* command) {
    constexpr uint8_t kCurrentPosition = 1, kWantsData = 0x40, kLargestAdr = 3;
    const auto& cdb = command->cdb;
    if (cdb[3] != kCurrentPosition) {
        GUEST_LOG("CDROM-LIN:  We don't do subchannel requests of type %#x\n", cdb[3]);
        CDROMNotImplemented(command);
        co_return;
    }
    cdrom_subchnl position = {};
    position.cdsc_adr = 1;  // newer drivers leave it alone
    position.cdsc_format = (cdb[1] & 2) != 0 ? CDROM_MSF : CDROM_LBA;
    const uint8_t addresses = position.cdsc_format;
    const AIOMgrError error = co_await AskDisc(CDROMSUBCHNL, &position);
    if (!AIOMgr_IsSuccess(error)) {
        CDROM_Finish(command, kSenseNoMedium);
        co_return;
    }
    handle_->audioStatus = static_cast<CDROMAudioStatus>(position.cdsc_audiostatus);
    const unsigned adr = position.cdsc_adr > kLargestAdr ? 1 : position.cdsc_adr;
    uint8_t data[16] = {0,
                        position.cdsc_audiostatus,
                        0,
                        0,
                        kCurrentPosition,
                        AdrAndControl(adr, position.cdsc_ctrl),
                        position.cdsc_trk,
                        position.cdsc_ind};
    StoreAddress(data + 8, position.cdsc_absaddr, addresses);
    StoreAddress(data + 12, position.cdsc_reladdr, addresses);
    const bool wantsData = (cdb[2] & kWantsData) != 0;
    data[3] = wantsData ? sizeof data - 4 : 0;
    CDROM_FinishWithData(command, std::span(data).first(wantsData ? sizeof data : 4),
                         LoadBigEndian<uint16_t>(&cdb[7]));
}

AIOAction HostDrive::Stop(CDROMCommand* command, void (*next)(CDROMCommand*)) {
    const AIOMgrError error = co_await AskDrive(CDROMSTOP, 0);
    if (AIOMgr_IsSuccess(error)) {
        handle_->audioStatus = CDROM_AUDIO_NO_STATUS;
    } else {
        GUEST_LOG("CDROM-LIN:  CDROMSTOP failed: %s (%lx).\n", Text(error), uint64_t{error});
    }
    next(command);
}

AIOAction HostDrive::Pause(CDROMCommand* command, bool resume) {
    const AIOMgrError error = co_await AskDisc(resume ? CDROMRESUME : CDROMPAUSE, nullptr);
    if (error != AIOMGR_SUCCESS) {
        GUEST_LOG("CDROM-LIN:  %s failed: %s (%lx).\n", resume ? "RESUME" : "PAUSE", Text(error),
                  uint64_t{error});
        CDROM_Finish(command, kSensePauseFailed);
        co_return;
    }
    handle_->audioStatus = resume ? CDROM_AUDIO_PLAYING : CDROM_AUDIO_PAUSED;
    CDROM_Finish(command);
}

AIOAction HostDrive::Play(CDROMCommand* command, CDROMAddress start, CDROMAddress end) {
    cdrom_msf range = {start.minute, start.second, start.frame, end.minute, end.second, end.frame};
    const AIOMgrError error = co_await AskDisc(CDROMPLAYMSF, &range);
    if (error != AIOMGR_SUCCESS) {
        GUEST_LOG("CDROM-LIN:  CDROMPLAYMSF failed: %s (%lx).\n", Text(error), uint64_t{error});
        CDROM_Finish(command, kSenseIllegalMode);
        co_return;
    }
    handle_->audioStatus = CDROM_AUDIO_PLAYING;
    CDROM_Finish(command);
}

// ---- The tray ----------------------------------------------------------------------------------

void ReportEjectFailure() {
    constexpr int64_t kPauseSeconds = 5;
    static std::optional<int64_t> reported;
    if (!reported || NowSeconds() - *reported >= kPauseSeconds) {
        reported = NowSeconds();
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.cdrom.ejectFailCode)The CD-ROM drive failed to eject the "
                          "disc. Make sure the CD-ROM is not being used by the host or attached to "
                          "any other virtual machines.\n");
    }
}

AIOAction HostDrive::MoveTray(CDROMCommand* command, bool load) {
    if (!load) {
        disc_.reset();
    }
    const AIOMgrError error = co_await AskDrive(load ? CDROMCLOSETRAY : CDROMEJECT, 0);
    emptySince_.reset();
    if (error != AIOMGR_SUCCESS) {
        if (!load) {
            ReportEjectFailure();
        }
        CDROM_Finish(command, kSenseLoadEjectFailed);
        co_return;
    }
    CDROM_Finish(command);
}

void HostDrive::StartStopUnit(CDROMCommand* command, bool loadOrEject, bool start) {
    if (!loadOrEject) {
        GUEST_LOG("CDROM-LIN:  Ignoring a Unit Start or Stop\n");
        return CDROMEmulateTestUnitReady(command);
    }
    if (!start && handle_->guestLocked) {
        GUEST_LOG("CDROM-LIN:  Eject requested while drive locked!\n");
        return CDROM_Finish(command, kSenseRemovalPrevented);
    }
    MoveTray(command, start);
}

// With the option set, the driver locks the tray when the disc is opened. It would unlock it when
// nobody has the drive open any more.
AIOAction HostDrive::Lock(CDROMCommand* command, bool lock) {
    const AIOMgrError error =
        co_await AskDrive(lock ? CDROM_SET_OPTIONS : CDROM_CLEAR_OPTIONS, CDO_LOCK);
    if (!AIOMgr_IsSuccess(error)) {
        GUEST_LOG("CDROM-LIN: %s door failed: %s (%lx).  Ignored.\n", lock ? "Lock" : "Unlock",
                  Text(error), uint64_t{error});
    }
    disc_.reset();
    handle_->guestLocked = false;
    if (lock) {
        CDROMResult opened = co_await OpenDisc();
        if (opened == CDROM_MEDIA_CHANGED) {
            opened = co_await OpenDisc();
        }
        handle_->guestLocked = opened != CDROM_NO_MEDIA;
    } else {
        co_await AskDrive(CDROM_LOCKDOOR, 0);
    }
    CDROM_Finish(command);
}

}  // namespace

void CDROMReportOpenFailure(const std::string& name, AIOMgrError error) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.cdromlib.couldntProcess)Unable to process CD-ROM device '%s': %s.",
        name.c_str(), Text(error));
    Log("CDROM:  Failed to process '%s' : %s (%lx)\n", name.c_str(), Text(error), uint64_t{error});
}

std::unique_ptr<CDROMBackend> CDROMHost_Open(CDROMHandle* handle) {
    auto drive = std::make_unique<HostDrive>(handle);
    return drive->Connect() ? std::move(drive) : nullptr;
}
