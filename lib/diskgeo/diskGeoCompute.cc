// Geometries that follow from a capacity alone.
#include <algorithm>

#include "lib/diskgeo/diskGeo.h"
#include "lib/panic/panic.h"

namespace {

constexpr uint32_t kMaxSectors = 63;
constexpr uint32_t kShortTrackSectors = 56;
constexpr uint32_t kMaxHeads = 255;
constexpr uint32_t kMaxCylinders = 0x7FFFFFFF;
constexpr uint32_t kIdeHeads = 16;
constexpr uint32_t kIdeMaxCylinders = 16383;
constexpr uint32_t kScsiSectors = 32;
constexpr uint32_t kScsiHeads = 64;
constexpr uint32_t kBiosMaxCylinders = 1024;

DiskGeometry WholeCylinders(uint64_t capacity, uint32_t heads, uint32_t sectors,
                            uint32_t maxCylinders = kMaxCylinders) {
    return {static_cast<uint32_t>(std::min<uint64_t>(capacity / (heads * sectors), maxCylinders)),
            heads, sectors};
}

// A disk of less than one ordinary cylinder gets a smaller one.
DiskGeometry OneCylinder(uint64_t capacity, uint32_t sectors) {
    const auto count = static_cast<uint32_t>(capacity);
    return count < sectors ? DiskGeometry{1, 1, count} : DiskGeometry{1, count / sectors, sectors};
}

// The smallest of the usual cylinders that keeps their number below the BIOS's limit.
DiskGeometry ScsiCylinders(uint64_t capacity, DiskGeoTrack track) {
    for (const uint32_t heads : {kScsiHeads, 2 * kScsiHeads}) {
        if (capacity < uint64_t{kBiosMaxCylinders} * heads * kScsiSectors) {
            return WholeCylinders(capacity, heads, kScsiSectors);
        }
    }
    const bool shortTrack = track == DiskGeoTrack::Sectors56 &&
                            capacity / (kMaxHeads * kShortTrackSectors) <= kMaxCylinders;
    return WholeCylinders(capacity, kMaxHeads, shortTrack ? kShortTrackSectors : kMaxSectors);
}

DiskGeometry IdeCylinders(uint64_t capacity) {
    return WholeCylinders(capacity, kIdeHeads, kMaxSectors, kIdeMaxCylinders);
}

}  // namespace

bool DiskGeo_Compute(uint32_t adapter, uint64_t capacitySectors, DiskGeometry* geometry,
                     DiskGeoTrack track) {
    if (capacitySectors == 0) {
        *geometry = {0, 1, 1};
        return false;
    }
    const bool ide = adapter == DISKGEO_ADAPTER_IDE;
    *geometry = ide ? IdeCylinders(capacitySectors) : ScsiCylinders(capacitySectors, track);
    if (geometry->cylinders == 0) {
        *geometry = OneCylinder(capacitySectors, geometry->sectors);
    }
    return true;
}

void DiskGeo_ComputeBios(uint32_t adapter, uint64_t capacitySectors, DiskGeometry* geometry) {
    const auto fits = [&](uint32_t heads) {
        return capacitySectors <= uint64_t{kBiosMaxCylinders} * heads * kMaxSectors;
    };
    if (adapter != DISKGEO_ADAPTER_IDE || fits(kIdeHeads)) {
        DiskGeo_Compute(adapter, capacitySectors, geometry);
        return;
    }
    uint32_t heads = 2 * kIdeHeads;
    while (heads < kMaxHeads && !fits(heads)) {
        heads = std::min(2 * heads, kMaxHeads);
    }
    *geometry = WholeCylinders(capacitySectors, heads, kMaxSectors, kBiosMaxCylinders);
}

bool DiskGeo_ComputeForCreate(uint32_t adapter, uint64_t capacitySectors, uint64_t* roundedSectors,
                              DiskGeometry* geometry) {
    if (adapter != DISKGEO_ADAPTER_IDE && adapter != DISKGEO_ADAPTER_SCSI) {
        NOT_REACHED();
    }
    const bool ide = adapter == DISKGEO_ADAPTER_IDE;
    *geometry = ide ? IdeCylinders(capacitySectors)
                    : ScsiCylinders(capacitySectors, DiskGeoTrack::Sectors63);
    // An IDE disk may be larger than its geometry can say.
    *roundedSectors = ide && geometry->cylinders == kIdeMaxCylinders
                          ? capacitySectors
                          : uint64_t{geometry->cylinders} * geometry->heads * geometry->sectors;
    return geometry->cylinders != 0;
}
