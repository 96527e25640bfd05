// The zero extent has no file: it reads as zeros and drops what is written.
#include "lib/disklib/common/extentFormats.h"
#include "lib/log/log.h"

namespace {

struct ZeroExtent : DiskExtent {
    using DiskExtent::DiskExtent;

    std::string fileName;  // only for information; may be empty
};

DiskLibError ZeroExtentOpen(const DiskExtentOpenParams& params, std::string_view line,
                            const std::string&, std::unique_ptr<DiskExtent>* extent) {
    auto zero = std::make_unique<ZeroExtent>(&zeroExtentInterface, params);
    const size_t first = line.find('"');
    const size_t last = line.rfind('"');
    // Opening can't fail over the line. Without a quote both searches give npos, and with a single
    // one the same position, so the name stays empty in both cases.
    if (first != last) {
        zero->fileName = line.substr(first + 1, last - first - 1);
    }
    *extent = std::move(zero);
    return DISKLIB_SUCCESS;
}

void ZeroExtentRWv(DiskExtent*, const DiskRoute&, const IOVector& request,
                   DiskLibIOCounter* counter) {
    if (request.read) {
        IOV_Zero(&request);
    } else {
        // A guest can repeat this without end.
        static uint32_t logged;
        LogThrottled(&logged, "DISKLIB-ZERO  : Writing to Zero extent!\n");
    }
    // Reads and dropped writes alike are complete before this function returns, and both report
    // success for the full length.
    DiskLibIOCounter_Done(counter, request.numBytes, DISKLIB_SUCCESS);
}

// The name isn't written back, so a line made here has none to show when it is opened again.
std::string ZeroExtentCreateExtentLine(const DiskLibExtentCreateParam&, const std::string&) {
    return "ZERO\n";
}

DiskLibError ZeroExtentGetInfo(DiskExtent* extent, DiskExtentInfo* info) {
    info->fileName = static_cast<ZeroExtent*>(extent)->fileName;
    info->capacity = extent->numSectors;
    info->kind = EXTENT_ZERO;
    // The other fields are filled in first, so they are set even if the type of the name can't be
    // found and that error is returned.
    return DiskLib_MakeErrorFromObjLib(
        ObjLib_GetObjTypeFromPath(info->fileName, &info->objParams.type));
}

}  // namespace

// With no file behind the extent there is nothing to close or sync, so those entries keep their
// defaults.
const DiskExtentInterface zeroExtentInterface = {
    .name = "Zero",
    .open = ZeroExtentOpen,
    .rwv = ZeroExtentRWv,
    .createExtentLine = ZeroExtentCreateExtentLine,
    .getInfo = ZeroExtentGetInfo,
};
