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

// A backing. Calls that take a command end it, now or later.
class CDROMBackend {
  public:
    virtual ~CDROMBackend() = default;  // drained

    virtual void Process(CDROMCommand* command) = 0;
    virtual void PreventAllow(CDROMCommand* command, bool prevent) = 0;
    virtual void Drain() = 0;
};

// What the emulator needs of one that can't answer packets by itself.
class CDROMEmulatedBackend : public CDROMBackend {
  public:
    void Process(CDROMCommand* command) override;

    // Makes the medium ready to be read, if there is one, and goes on with `next`.
    using Continuation = void (*)(CDROMCommand* command, CDROMResult medium);
    virtual void EnsureMedia(CDROMCommand* command, Continuation next) = 0;
    // Ends with CDROMFinishTestUnitReady.
    virtual void TestUnitReady(CDROMCommand* command);

    // Into the command's buffer, which has room for them; goes on with `next`.
    virtual void ReadSectors(CDROMCommand* command, uint32_t first, uint32_t count,
                             Continuation next) = 0;
    virtual void ReadCD(CDROMCommand* command, uint32_t first, uint32_t count) = 0;
    virtual void ReadTOC(CDROMCommand* command) = 0;
    virtual void ReadSubchannel(CDROMCommand* command) = 0;
    // Of a medium that is ready: the blocks, and the type for the mode parameter header.
    virtual std::optional<uint32_t> ReadCapacity() = 0;
    virtual uint8_t MediumType() = 0;

    virtual void StopPlay(CDROMCommand* command, void (*next)(CDROMCommand* command)) = 0;
    virtual void PauseResume(CDROMCommand* command, bool resume) = 0;
    virtual void PlayMSF(CDROMCommand* command, const CDROMAddress& start,
                         const CDROMAddress& end) = 0;
    virtual void StartStopUnit(CDROMCommand* command, bool loadOrEject, bool start) = 0;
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
// The same for a drive's own answer to GET EVENT STATUS NOTIFICATION. True when the state changed.
bool CDROMUpdatePhysStateFromGESN(CDROMHandle* handle, std::span<const uint8_t, 8> answer);
// Fails the command, and tells the user once for each operation.
void CDROMNotImplemented(CDROMCommand* command);

// cdromEmulate.cc. The handle may be null.
void CDROMEmulate(CDROMCommand* command);
void CDROMEmulateCommand(CDROMCommand* command, CDROMResult medium);
void CDROMEmulateTestUnitReady(CDROMCommand* command);
void CDROMFinishTestUnitReady(CDROMCommand* command, SCSISense sense);

// cdromHost.cc
void CDROMReportOpenFailure(const std::string& name, AIOMgrError error);

// The back-ends: null, with a pending message, on failure.
std::unique_ptr<CDROMBackend> CDROMImage_Open(CDROMHandle* handle, CDROMVerification verification);
std::unique_ptr<CDROMBackend> CDROMHost_Open(CDROMHandle* handle);
std::unique_ptr<CDROMBackend> CDROMGeneric_Open(CDROMHandle* handle);
