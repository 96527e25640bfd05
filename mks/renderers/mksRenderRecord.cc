#include "mks/renderers/mksRenderRecord.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <vector>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/svga/svga3dCaps.h"
#include "mks/main/mks.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/mksRenderRecordInt.h"
#include "mks/role/local/mksRoleLocal.h"
#include "mks/swb/swbScreen.h"

namespace {

constexpr uint32_t kMagic = 0x27373842;
constexpr uint32_t kVersion = 8;
constexpr unsigned kBufferSize = 128 << 10;
constexpr int kOldRecordings = 8;
constexpr int64_t kFirstReport = 1 << 20;
constexpr int64_t kMaxReportStep = 512 << 20;

struct CloseFile {
    void operator()(gzFile file) const {
        if (const int error = gzclose(file); error != Z_OK) {
            Warning("MKSRenderRecord: Error closing stream: %d\n", error);
        }
    }
};

std::atomic<MKSRecordRequest> requested = MKSRecordRequest::Close;
std::atomic<MKSRecordRequest> applied = MKSRecordRequest::Close;  // written under the MKS lock

// Under the MKS lock.
struct Recorder {
    std::unique_ptr<std::remove_pointer_t<gzFile>, CloseFile> file;
    bool hasFailed = false;
    int64_t startUs = 0;
    int64_t nextReport = kFirstReport;  // bytes in the file
};
Recorder recorder;

void Write(std::span<const uint8_t> bytes) {
    if (recorder.file == nullptr || bytes.empty()) {
        return;
    }
    if (gzfwrite(bytes.data(), 1, bytes.size(), recorder.file.get()) != bytes.size()) {
        if (!recorder.hasFailed) {
            Warning("MKSRenderRecord: Error writing mks replay file.\n");
        }
        recorder.hasFailed = true;
    }
    if (const int64_t size = gzoffset(recorder.file.get()); size >= recorder.nextReport) {
        Log("MKSRenderRecord: Recorded %u MB to disk.\n", static_cast<unsigned>(size >> 20));
        recorder.nextReport += std::min(recorder.nextReport, kMaxReportStep);
    }
}

template <typename T>
std::span<const uint8_t> AsBytes(const T& values) {
    return {reinterpret_cast<const uint8_t*>(std::data(values)),
            std::size(values) * sizeof(*std::data(values))};
}

void WriteWords(std::initializer_list<uint32_t> words) { Write(AsBytes(words)); }

void WriteCapabilities() {
    SVGA3dCaps caps;
    if (!MKSRole_GetSVGACaps(&caps)) {
        caps = {};
    }
    std::vector<uint32_t> body = {kSVGA3dCaps};
    for (uint32_t i = 0; i < kSVGA3dCaps; i++) {
        body.insert(body.end(), {i, caps.values[i]});
    }
    MKSRenderRecordWriteKind(MKSRecordKind::Capabilities, AsBytes(body));
}

void WriteScreens() {
    std::vector<uint32_t> body = {0};
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        body.insert(body.end(),
                    {static_cast<uint32_t>(screen->id), screen->width, screen->height,
                     static_cast<uint32_t>(screen->x), static_cast<uint32_t>(screen->y)});
    }
    body[0] = static_cast<uint32_t>(body.size() - 1);
    MKSRenderRecordWriteKind(MKSRecordKind::Screens, AsBytes(body));
}

// ---- States ------------------------------------------------------------------------------------

bool Open() {
    const bool usesGzip = mks.config.replayUseGzip;
    const std::string path = usesGzip ? "mks-replay.gz" : "mks-replay";
    (void)File_Rotate(path, kOldRecordings, FileRotation::Shift);
    recorder.file.reset(gzopen(path.c_str(), usesGzip ? "wbe" : "wbeT"));
    if (recorder.file == nullptr) {
        Warning("MKSRenderRecord: Can't create %s; nothing is recorded.\n", path.c_str());
        return false;
    }
    gzbuffer(recorder.file.get(), kBufferSize);
    recorder.hasFailed = false;
    recorder.startUs = MKS_NowUs();
    recorder.nextReport = kFirstReport;
    MKSRenderRecordOps_Reset();
    WriteWords({kMagic, kVersion});
    WriteCapabilities();
    Log("MKSRenderRecord: Opening RenderOps recording...\n");
    return true;
}

void Close() {
    recorder.file.reset();
    Log("MKSRenderRecord: Closing RenderOps recording...\n");
}

void Start() {
    MKSRenderOps_SetRecording(&MKSRenderOpsRecord);
    WriteScreens();
    MKSFrame_SetWatching(MKSFrameWatcher::Recording, true);
    Log("MKSRenderRecord: Starting RenderOps recording...\n");
}

void Stop() {
    MKSRenderOps_SetRecording(nullptr);
    const std::array<uint64_t, 1> elapsedMs = {
        static_cast<uint64_t>(MKS_NowUs() - recorder.startUs) / 1000};
    MKSRenderRecordWriteKind(MKSRecordKind::End, AsBytes(elapsedMs));
    MKSFrame_SetWatching(MKSFrameWatcher::Recording, false);
    Log("MKSRenderRecord: Stopping RenderOps recording...\n");
}

}  // namespace

void MKSRenderRecordWriteKind(MKSRecordKind kind, std::span<const uint8_t> body) {
    WriteWords({0, static_cast<uint32_t>(kind)});
    Write(body);
}

void MKSRenderRecordWriteCommand(uint32_t command, std::span<const uint8_t> body) {
    WriteWords({command, static_cast<uint32_t>(body.size() / sizeof(uint32_t))});
    Write(body);
}

void MKSRenderRecord_Request(MKSRecordRequest request) {
    if (requested.exchange(request) != request) {
        MKS_PostAction(MKSAction::Recording);
    }
}

bool MKSRenderRecord_IsChangePending() { return requested != applied; }

void MKSRenderRecord_Apply() {
    const MKSLockScope lock;
    const MKSRecordRequest wanted = requested;
    if (applied == MKSRecordRequest::Start && wanted != MKSRecordRequest::Start) {
        Stop();
        applied = MKSRecordRequest::Open;
    }
    if (applied == MKSRecordRequest::Open && wanted == MKSRecordRequest::Close) {
        Close();
        applied = MKSRecordRequest::Close;
    }
    if (applied == MKSRecordRequest::Close && wanted != MKSRecordRequest::Close) {
        if (!Open()) {
            requested = MKSRecordRequest::Close;
            return;
        }
        applied = MKSRecordRequest::Open;
    }
    if (applied == MKSRecordRequest::Open && wanted == MKSRecordRequest::Start) {
        Start();
        applied = MKSRecordRequest::Start;
    }
}

void MKSRenderRecord_ScreensChanged(const SWBScreen&, uint32_t) {
    if (applied == MKSRecordRequest::Start) {
        WriteScreens();
    }
}
