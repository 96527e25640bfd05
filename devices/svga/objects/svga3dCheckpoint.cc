/*
 * Moves the guest's 3D capabilities and object tables between the adapter and a checkpoint, and
 * settles afterwards whether a restored machine can go on with what this host offers.
 * SVGA3d_Checkpoint has two paths: with guest-backed objects, one item per capability and then the
 * tables; otherwise a capability record and, with 3D on, the contexts and surfaces themselves.
 * Restoring collects its findings in `restored`, which SVGA3dCheckpoint_Reconcile turns into
 * questions, so that has to run after SVGA3d_Checkpoint. Capabilities come first in both paths
 * because later steps depend on their values.
 */
#include "devices/svga/objects/svga3dCheckpoint.h"

#include <algorithm>
#include <array>
#include <vector>

#include "devices/svga/memory/svgaGart.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/svgaCheckpoint.h"
#include "devices/svga/svgaShared.h"
#include "lib/log/log.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "vmcore/cpu/guestCpuid.h"

namespace {

// What the guest of the restored machine was promised, and how this host falls short.
struct Restored {
    // This and hasDX are taken from the capabilities as saved, before they are lowered to those of
    // the host.
    bool has3D;
    bool hasDX;
    // Set when the checkpoint has more capabilities than are known here, or when values had to be
    // lowered to the host's. It leads to the second question in SVGA3dCheckpoint_Reconcile.
    bool isClamped;
    // Set when a capability record doesn't parse, when the screen target limits are lowered, or
    // when the host has no 3D or DX that the machine needs. It leads to the first question.
    bool missesFeatures;
};
Restored restored;

// The index isn't checked: callers pass known capabilities, or clamp their count to
// SVGA3dCaps_LevelCount first.
uint32_t& GuestCap(uint32_t index) { return svga3dGuestCaps.guest.values[index]; }
bool HostHas(uint32_t index) { return svga3dGuestCaps.host.values[index] != 0; }

// Marks exactly the capabilities below `count`; earlier marks don't survive.
void Cover(uint32_t count) {
    svga3dGuestCaps.covered.reset();
    for (uint32_t i = 0; i < count; i++) {
        svga3dGuestCaps.covered.set(i);
    }
}

// ---- Capabilities ------------------------------------------------------------------------------

bool MoveGuestBackedCaps(CheckpointState* state) {
    const uint32_t known = SVGA3dCaps_LevelCount();
    uint32_t count = known;
    if (!Checkpoint_Uint32(state, "svga3dNumDevCaps", &count)) {
        return false;
    }
    // A longer list loses its tail, which the user hears of later; a shorter one is accepted
    // silently. With 250 known, 254 saved ones drop 4 and set isClamped, while 240 leave the last
    // 10 as the reset below made them.
    if (count != known) {
        Log("SVGA: Unexpected number of devcaps seen in checkpoint (expected %d, actual %d)\n",
            known, count);
        restored.isClamped |= count > known;
        count = std::min(count, known);
    }
    // Cleared only once the count has been read, so a failure there leaves the capabilities as
    // they were.
    if (!Checkpoint_IsSaving()) {
        svga3dGuestCaps.guest = {};
        Cover(known);
    }
    for (uint32_t i = 0; i < count; i++) {
        uint32_t value = GuestCap(i);
        if (!Checkpoint_Uint32(state, {"svga3dDevCap", i}, &value)) {
            return false;
        }
        SVGA3dCaps_Set(&svga3dGuestCaps.guest, i, value);
    }
    return true;
}

// Older checkpoints have the capabilities only where the guest's driver found them.
std::vector<uint32_t> ReadFifoRecord() {
    // The words are copied, so the checks on the record's length and type see the same values as
    // the parser. Without an extended FIFO the record is empty, and RestoreCaps goes on to
    // generate the capabilities.
    std::vector<uint32_t> record;
    if (svgaUser.fifoExtended) {
        for (uint32_t i = SVGA_FIFO_3D_CAPS; i < SVGA_FIFO_3D_CAPS_END; i++) {
            record.push_back(svgaUser.fifo[i]);
        }
    }
    return record;
}

void LoadCaps(const std::vector<uint32_t>& record) {
    const bool isKnown =
        SVGA3dCaps_ParseBlock(&svga3dGuestCaps.guest, record, &svga3dGuestCaps.covered);
    // A record that isn't fully understood doesn't end the restore: the user decides later, in
    // SVGA3dCheckpoint_Reconcile.
    if (!isKnown) {
        Log("SVGA3dCheckpoint: Unexpected devcaps seen in checkpoint.\n");
        restored.missesFeatures = true;
    }
}

// Tries three sources in turn: the record in the checkpoint, the one in the guest's FIFO, and the
// compatibility level. Only an oversized record makes it fail.
bool RestoreCaps(CheckpointState* state) {
    std::array<uint32_t, kSVGA3dCapsRecordHeader> header = {};
    Checkpoint_Block(state, "svga3dCapabilitiesHeader", header.data(), sizeof header);
    // The first word counts the whole record, header included. It starts as 0, which selects one
    // of the later sources.
    const uint32_t words = header[0];
    // The count comes from the checkpoint, so it is bounded before it sizes an allocation.
    if (words > kSVGA3dCapsRecordMaxWords) {
        Log("SVGA3dCheckpoint: %u words of devcaps are too many.\n", words);
        return false;
    }
    if (words > kSVGA3dCapsRecordHeader) {
        // The parser wants one contiguous record, so header and body are joined again. A count of
        // header plus 40 words leaves 160 bytes to read.
        std::vector<uint32_t> record(words);
        std::ranges::copy(header, record.begin());
        Checkpoint_Block(state, "svga3dCapabilities", &record[kSVGA3dCapsRecordHeader],
                         (words - kSVGA3dCapsRecordHeader) * sizeof(uint32_t));
        LoadCaps(record);
    } else if (const std::vector<uint32_t> record = ReadFifoRecord();
               !record.empty() && record[1] >= kSVGA3dCapsRecord &&
               record[1] <= kSVGA3dCapsRecordLast) {
        if (record[0] > record.size()) {
            return true;
        }
        Log("SVGA3dCheckpoint: Loading 3d devcaps from the FIFO.\n");
        LoadCaps(record);
    } else {
        Log("SVGA3dCheckpoint: 3d devcaps not present in checkpoint, generating.\n");
        SVGA3dCaps_ApplyCompatLevel();
    }
    // `covered` tells which capabilities the source has supplied; the others get their defaults
    // here.
    SVGA3dCaps_FillDefaults(&svga3dGuestCaps.guest, svga3dGuestCaps.covered);
    return true;
}

// The header is an item of its own because RestoreCaps must know the length before it can make
// room for the rest.
void SaveCaps(CheckpointState* state) {
    std::vector<uint32_t> record = SVGA3dCaps_BuildRecord(&svga3dGuestCaps.covered);
    constexpr size_t kHeaderBytes = kSVGA3dCapsRecordHeader * sizeof(uint32_t);
    Checkpoint_Block(state, "svga3dCapabilitiesHeader", record.data(), kHeaderBytes);
    Checkpoint_Block(state, "svga3dCapabilities", record.data() + kSVGA3dCapsRecordHeader,
                     record.size() * sizeof(uint32_t) - kHeaderBytes);
}

// ---- Tables ------------------------------------------------------------------------------------

bool MoveTableCount(CheckpointState* state, uint32_t* count) {
    // The table of DX contexts is the last one counted, and only for adapters with DX.
    const uint32_t known =
        svgaUser.shared->Has(SVGA_CAP_DX) ? SVGA_OTABLE_DXCONTEXT + 1 : SVGA_OTABLE_DXCONTEXT;
    *count = Checkpoint_IsSaving() ? known : uint32_t{SVGA_OTABLE_DXCONTEXT};
    // The result isn't checked: if nothing is read, the count stays that of the tables without DX
    // contexts. A count below `known` is fine, and the remaining tables aren't touched.
    Checkpoint_Uint32(state, "svgaOTableMax", count);
    if (*count <= known) {
        return true;
    }
    // Machines of these versions were saved with tables that they never had.
    const uint32_t version = CPUID_GetHWVersion();
    // With one table too many, a machine of version 13 goes on with the known ones, while one of
    // version 15 is refused.
    if (version < 12 || version > 14 || *count > kSVGAOTables) {
        Log("SVGA: Invalid otableMax of %d seen in checkpoint.\n", *count);
        return false;
    }
    Log("SVGA: Clamping otableMax from %d to %d.\n", *count, known);
    *count = known;
    return true;
}

// Validates each table before setting it. A bad one fails the restore, although those before it
// are set already.
bool MoveTables(CheckpointState* state) {
    uint32_t count;
    if (!MoveTableCount(state, &count)) {
        return false;
    }
    for (uint32_t i = 0; i < count; i++) {
        const auto type = static_cast<SVGAOTableType>(i);
        // A copy: what is read into it takes effect only through SVGAOTable_Set.
        SVGAOTable table = SVGAOTable_Get(type);
        auto base = static_cast<uint32_t>(table.base);
        Checkpoint_Uint32(state, {"otableBase", i}, &base);
        Checkpoint_Uint64(state, {"otableSize", i}, &table.sizeInBytes);
        Checkpoint_Uint32(state, {"otablePTDepth", i}, &table.format);
        if (Checkpoint_IsSaving()) {
            continue;
        }
        if (!SVGAOTable_ValidateBase(type, base, table.sizeInBytes, table.format)) {
            return false;
        }
        SVGAOTable_Set(type, base, table.sizeInBytes, table.format);
    }
    if (!Checkpoint_IsSaving()) {
        // This flag in the shared state mirrors the table, so it has to follow what was just
        // restored.
        svgaUser.shared->screenTargetTable = SVGAOTable_Get(SVGA_OTABLE_SCREENTARGET).IsSet();
    }
    return true;
}

// Needs the capabilities already lowered to the host's. One limit holds for both directions, the
// smaller of the texture sizes: with a limit of 8192, registers of 16384 by 4096 become 8192 by
// 4096.
void ClampScreenTargets() {
    SVGAShared* const svga = svgaUser.shared;
    const uint32_t width = svga->Get(SVGA_REG_SCREENTARGET_MAX_WIDTH);
    const uint32_t height = svga->Get(SVGA_REG_SCREENTARGET_MAX_HEIGHT);
    const uint32_t limit =
        std::min(GuestCap(SVGA3D_CAP_MAX_TEXTURE_WIDTH), GuestCap(SVGA3D_CAP_MAX_TEXTURE_HEIGHT));
    if (width > limit || height > limit) {
        Log("SVGA: Clamping invalid ScreenTarget max width and height (width=%d, height=%d, "
            "maxTextureSize=%d)\n",
            width, height, limit);
        svga->Set(SVGA_REG_SCREENTARGET_MAX_WIDTH, std::min(width, limit));
        svga->Set(SVGA_REG_SCREENTARGET_MAX_HEIGHT, std::min(height, limit));
        restored.missesFeatures = true;
    }
}

}  // namespace

bool SVGA3dCheckpoint_Gart(CheckpointState* state) {
    if (!svgaUser.gbObjects) {
        return true;
    }
    // When restoring, it starts as no object, so nothing is left over from the running adapter.
    uint32_t mobid = Checkpoint_IsSaving() ? SVGAGart_GetMob() : kSVGA3dNoId;
    uint32_t offset = 0;
    Checkpoint_Uint32(state, "gartMobid", &mobid);
    Checkpoint_Uint32(state, "gartBarOffset", &offset);
    if (!Checkpoint_IsSaving()) {
        SVGAGart_SetMob(mobid);
    }
    // The offset is saved as 0, and no other value can be restored.
    return offset == 0;
}

bool SVGA3dCheckpoint_Caps(CheckpointState* state) {
    const bool has3D = svgaUser.shared->Has(SVGA_CAP_3D);
    // The flag is moved even without 3D, so a checkpoint says whether a record follows. When
    // restoring it starts as false.
    bool isSaved = has3D && Checkpoint_IsSaving();
    Checkpoint_Bool(state, "checkpoint3d", &isSaved);
    if (!has3D || !isSaved) {
        return true;
    }
    if (Checkpoint_IsSaving()) {
        SaveCaps(state);
        return true;
    }
    return RestoreCaps(state);
}

CheckpointResult SVGA3d_Checkpoint(CheckpointState* state) {
    const bool isSaving = Checkpoint_IsSaving();
    // Findings of an earlier restore must not reach the next questions.
    restored = {};
    const bool isMoved =
        svgaUser.gbObjects ? MoveGuestBackedCaps(state) : SVGA3dCheckpoint_Caps(state);
    if (!isMoved) {
        return CHECKPOINT_IO_ERROR;
    }
    if (!isSaving) {
        // Both have to be noted before the next step, which may lower these very capabilities.
        restored.has3D = GuestCap(SVGA3D_CAP_3D) != 0;
        restored.hasDX = GuestCap(SVGA3D_CAP_DXCONTEXT) != 0;
        restored.isClamped |= !SVGA3dCaps_ClampToHost();
    }
    if (!svgaUser.gbObjects) {
        if (restored.has3D && !HostHas(SVGA3D_CAP_3D)) {
            Log("SVGA3dCheckpoint: Skipping 3d checkpoint: host does not support 3d\n");
        }
        // When restoring, the capability is read after the clamp to the host, so contexts and
        // surfaces are left alone if the host has taken 3D away.
        return svgaUser.shared->Has(SVGA_CAP_3D) && GuestCap(SVGA3D_CAP_3D) != 0
                   ? SVGA3dCheckpoint_State(state)
                   : CHECKPOINT_DONE;
    }
    if (!MoveTables(state)) {
        return CHECKPOINT_IO_ERROR;
    }
    if (!isSaving) {
        ClampScreenTargets();
    }
    return CHECKPOINT_DONE;
}

bool SVGA3dCheckpoint_Reconcile() {
    SVGAShared* const svga = svgaUser.shared;
    // A lack of DX is reported only for machines without 3D; otherwise the lack of 3D is what
    // counts.
    if (svga->Has(SVGA_CAP_3D) || restored.has3D) {
        if (!HostHas(SVGA3D_CAP_3D)) {
            Warning("SVGA: 3d checkpoint is unsupported by this host\n");
            restored.missesFeatures = true;
        }
    } else if (restored.hasDX && !HostHas(SVGA3D_CAP_DXCONTEXT)) {
        Warning("SVGA: DX checkpoint is unsupported by this host\n");
        restored.missesFeatures = true;
    }
    // Both questions may come up, this one first. Any answer but to continue ends the restore.
    if (restored.missesFeatures &&
        MsgQuestion(kSVGACheckpointButtons, 0,
                    "@&!*@*@(msg.svga.compatFeatureCheckFailed)This virtual machine's snapshot is "
                    "expecting graphics features that %s is unable to provide on this host. "
                    "Restoring the VM might be possible, but could cause serious problems if the "
                    "guest OS is relying on any of the missing features.\n\nSelect one of the "
                    "following options:\n\n%s - Do not resume the VM.\n\n%s - Attempt to resume "
                    "the VM despite the missing graphics features. This might lead to problems "
                    "such as a VM failure.\n",
                    "Zorvan", "Cancel", "Continue") != kSVGACheckpointContinue) {
        return false;
    }
    if (restored.isClamped &&
        MsgQuestion(kSVGACheckpointButtons, 0,
                    "@&!*@*@(msg.svga.checkpoint.gpufeaturecheck.fail3)%s is unable to provide all "
                    "of the graphics features expected by this VM. The graphics hardware, graphics "
                    "drivers, or version of %s software might have changed since this VM was "
                    "booted. The VM will continue running but some graphics operations might "
                    "behave unpredictably until the VM is shut down.\n\nSelect one of the "
                    "following options:\n\n%s - Do not resume the VM.\n\n%s - Attempt to resume "
                    "the VM despite the graphics feature incompatibility. This might lead to "
                    "problems such as screen corruption or a VM failure.\n",
                    ProductState_GetName(), "Zorvan", "Cancel",
                    "Continue") != kSVGACheckpointContinue) {
        return false;
    }
    // Comes last, since the test above needs the capability bit as restored, and the user has
    // agreed by now to go on without 3D.
    if (!HostHas(SVGA3D_CAP_3D) && svga->Has(SVGA_CAP_3D)) {
        svga->Set(SVGA_REG_CAPABILITIES, svga->Get(SVGA_REG_CAPABILITIES) & ~SVGA_CAP_3D);
        Log("SVGA: Disabling 3d support\n");
    }
    return true;
}
