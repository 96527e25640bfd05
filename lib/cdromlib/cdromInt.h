// Between the CD-ROM library's front, its emulator and its back-ends.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "lib/aiomgr/aioMgr.h"
#include "lib/cdromlib/cdrom.h"

extern CDROMOptions cdromOpt;

// A place on an audio disc: minutes, seconds and frames. Block 0 lies two seconds in.
struct CDROMAddress {
    uint8_t minute;
    uint8_t second;
    uint8_t frame;

    bool operator==(const CDROMAddress&) const = default;
};
inline constexpr uint32_t kCDROMFramesPerSecond = 75;
inline constexpr uint32_t kCDROMSecondsPerMinute = 60;
CDROMAddress CDROMBlockToAddress(uint32_t block);
uint32_t CDROMAddressToBlock(const CDROMAddress& address);

// What the emulator needs of a backing. Calls that take a command end it, now or later.
class CDROMBackend {
  public:
    virtual ~CDROMBackend() = default;  // drained

    // Makes the medium ready to be read, if there is one, and goes on with `next`.
    using Continuation = void (*)(CDROMCommand* command, CDROMResult medium);
    virtual void EnsureMedia(CDROMCommand* command, Continuation next) = 0;
    virtual void Drain() = 0;

    // Into the command's buffer, which has room for them; goes on with `next`.
    virtual void ReadSectors(CDROMCommand* command, uint32_t first, uint32_t count,
                             Continuation next) = 0;
    virtual void ReadCD(CDROMCommand* command, uint32_t first, uint32_t count) = 0;
    virtual void ReadTOC(CDROMCommand* command) = 0;
    virtual void ReadSubchannel(CDROMCommand* command) = 0;
    virtual std::optional<uint32_t> ReadCapacity() = 0;  // blocks
    virtual uint8_t MediumType() = 0;                    // of the mode parameter header

    virtual void StopPlay() = 0;
    virtual void PauseResume(CDROMCommand* command, bool resume) = 0;
    virtual void PlayMSF(CDROMCommand* command, const CDROMAddress& start,
                         const CDROMAddress& end) = 0;
    virtual void StartStopUnit(CDROMCommand* command, bool loadOrEject, bool start) = 0;
    virtual void PreventAllow(bool prevent) = 0;
};

enum CDROMAudioStatus : uint8_t {
    CDROM_AUDIO_INVALID = 0,
    CDROM_AUDIO_PLAYING = 0x11,
    CDROM_AUDIO_PAUSED = 0x12,
    CDROM_AUDIO_NO_STATUS = 0x15,
};

// What the library has last learnt of the medium. The numbers are in logs.
enum CDROMPhysState : uint32_t {
    CDROM_PHYS_PRESENT = 1,
    CDROM_PHYS_ABSENT = 4,
    CDROM_PHYS_UNKNOWN = 6,
};

struct CDROMHandle {
    std::string name;
    CDROMKind kind;
    char logLetter;
    std::unique_ptr<CDROMBackend> backend;

    bool guestLocked = false;
    CDROMAudioStatus audioStatus = CDROM_AUDIO_NO_STATUS;
    CDROMPhysState physState = CDROM_PHYS_UNKNOWN;
    CDROMMediaEvent pendingMediaEvent = CDROM_EVENT_NONE;  // found, and not yet polled for
    bool beyondEndWarned = false;
    bool disconnectRequested = false;
    int32_t commandCount = 0;

    bool probeInFlight = false;
    CDROMCommand probe;
};

// cdrom.cc
// Finds out, in the background, whether there is a medium.
void CDROMProbeMedia(CDROMHandle* handle);
// Takes note of what TEST UNIT READY has found, and returns what the guest is to hear of it.
SCSISense CDROMUpdatePhysStateFromSense(CDROMHandle* handle, SCSISense sense);
// Fails the command, and tells the user once for each operation.
void CDROMNotImplemented(CDROMCommand* command);

// cdromEmulate.cc
void CDROMEmulateCommand(CDROMCommand* command, CDROMResult medium);
void CDROMEmulateTestUnitReady(CDROMCommand* command);

// The back-ends: null, with a pending message, on failure.
std::unique_ptr<CDROMBackend> CDROMImage_Open(CDROMHandle* handle, CDROMVerification verification);
std::unique_ptr<CDROMBackend> CDROMHost_Open(CDROMHandle* handle);
