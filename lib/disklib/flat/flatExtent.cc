// The flat extent: its sectors lie one after the other in a file or on a block device, from an
// offset on. Its line is
//
//     "NAME" OFFSET [partitionUUID ID]
//
// where a name with a line end in it stands without quotes, and with "|XX" for awkward bytes.
#include <algorithm>
#include <cerrno>
#include <charconv>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/common/extentFormats.h"
#include "lib/disklib/createFile.h"
#include "lib/disklib/encryptedIO.h"
#include "lib/disklib/host/hostDisk.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/escape.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"

namespace {

constexpr char kLogPrefix[] = "DISKLIB-FLAT  :";
constexpr char kEscape = '|';
constexpr char kBlanks[] = " \t";
// Offsets and extent ends are held under this, so that they still fit a signed 64-bit integer once
// they are turned into bytes.
constexpr uint64_t kMaxSectors = INT64_MAX / DISKLIB_SECTOR_SIZE;
// Caps a single write of ZeroFill at 131072 sectors, whatever size is configured. It also limits
// how much is written before a cancel is noticed.
constexpr uint64_t kMaxFillSectors = 1 << 17;
constexpr uint64_t kDigestAlignSectors = 2048;  // of digest objects in an object store

struct FlatExtent : FileExtent {
    using FileExtent::FileExtent;

    std::shared_ptr<CryptoDataKey> dataKey;
    // Where the extent's own sector 0 lies in the file. FlatExtentRWv adds it to the start of a
    // request.
    uint64_t fileOffset = 0;  // sectors
    // Filled by HostDisk_Claim in OpenBacking, and it lives as long as the extent.
    HostDiskClaims claims;    // of a device
};

// The cast isn't checked. It relies on FlatExtentOpen, which gives flatExtentInterface to a
// FlatExtent and nothing else.
FlatExtent& AsFlat(DiskExtent* extent) { return *static_cast<FlatExtent*>(extent); }

// A path whose facts can't be read counts as no device, so a file that is yet to be created is
// treated as a file.
bool IsBlockDevice(const std::string& path) {
    FileData data;
    return File_GetData(path, &data) == 0 && data.type == FileType::BlockDevice;
}

// ---- Lines --------------------------------------------------------------------------------------

std::string ComposeLine(const std::string& path, const std::string& descriptorDir,
                        uint64_t offset) {
    std::string name = ExtentFile_NameInLine(path, descriptorDir);
    // Quotes within the name need no escape here, because the parser takes what lies between the
    // first and the last quote of the line: a"b is written as "a"b" and read back whole.
    if (name.find('\n') == name.npos) {
        name = '"' + name + '"';
    } else {
        // Without quotes a blank would end the name early, a quote would send the parser into its
        // other branch, and a bare escape character would be decoded as the start of a code.
        EscapeTable awkward = {};
        for (const char c : std::string_view("\t\n \"|")) {
            awkward[c] = true;
        }
        name = Escape_Encode(kEscape, awkward, name);
    }
    return name + " " + std::to_string(offset);
}

// Needs numSectors, flags and descriptorDir to be set, and fills in fileOffset and path. The line
// "disk a.img" 128, with its quotes, gives the name disk a.img and the offset 128. The path is set
// last, so it is still unset after a failure.
ExtentOpenResult FlatExtentParseExtentLine(std::string_view line, FlatExtent* extent) {
    size_t position = 0;
    // A missing word comes back as an empty string, which the callers test for. Words are decoded
    // here, which is how a name without quotes gets its line ends back.
    const auto nextWord = [&] {
        return Escape_Decode(kEscape, StrUtil_NextToken(&position, line, kBlanks).value_or(""));
    };
    std::string name;
    if (const size_t first = line.find('"'); first == line.npos) {
        name = nextWord();
    } else if (const size_t last = line.rfind('"'); last == first) {
        return {DISKLIB_INVALIDDISK, "Missing double-quote after file path"};
    } else {
        // A quoted name is taken as it stands, without decoding, since ComposeLine doesn't escape
        // it either. A "|" in it is an ordinary character.
        name = line.substr(first + 1, last - first - 1);
        position = last + 1;
    }
    if (name.empty()) {
        return {DISKLIB_INVALIDDISK, "Missing file path"};
    }
    const std::string offset = nextWord();
    if (offset.empty()) {
        return {DISKLIB_INVALIDDISK, "Missing offset"};
    }
    // Letters and a minus sign fail as no number, and too many digits as out of range. The second
    // test takes the length into account too, so that a valid offset with an end beyond
    // kMaxSectors is also refused.
    if (std::from_chars(offset.data(), offset.data() + offset.size(), extent->fileOffset).ec !=
            std::errc() ||
        !RangeLiesWithin(extent->fileOffset, extent->numSectors, kMaxSectors)) {
        return {DISKLIB_INVALIDDISK, "Invalid offset"};
    }
    // The identifier is read even when the extent is opened for its metadata, so a missing one is
    // an error there as well. Such an open then goes on with the name.
    if (nextWord() == "partitionUUID") {
        const std::string id = nextWord();
        if (id.empty()) {
            return {DISKLIB_INVALIDDISK, "Missing partition UUID"};
        }
        // This host has no such identifiers, and the name alone may be another partition by now.
        if ((extent->flags & OPEN_METADATA_ONLY) == 0) {
            Log("DISKLIB-FLAT  : Failed to convert UUID %s to device path.\n", id.c_str());
            return {DiskLib_MakeErrorFromErrno(EAGAIN), "Failed to convert UUID to device path"};
        }
    }
    extent->path = ExtentFile_Resolve(name, extent->descriptorDir);
    return {};
}

std::string FlatExtentCreateExtentLine(const DiskLibExtentCreateParam& entry,
                                       const std::string& descriptorDir) {
    // createdPath is set by FlatCommonExtentCreate when the object ended up under another path
    // than the one asked for, so it has to win here.
    const std::string& path = entry.createdPath.empty() ? entry.path : entry.createdPath;
    return "FLAT " + ComposeLine(path, descriptorDir, entry.fileOffset) + "\n";
}

std::string KlfsExtentCreateExtentLine(const DiskLibExtentCreateParam& entry,
                                       const std::string& descriptorDir) {
    // The order is the reverse of that for flat extents: the requested path comes first, and
    // createdPath is used, unchanged, when there is none.
    const std::string name =
        entry.path.empty() ? entry.createdPath : ExtentFile_NameInLine(entry.path, descriptorDir);
    return Str_AsprintfOrPanic("KLFS \"%s\"\n", name.c_str());
}

// ---- Open extents -------------------------------------------------------------------------------

ExtentOpenResult OpenBacking(FlatExtent* extent) {
    // The order of the steps below matters. The object must be open before its size can be asked
    // for, and the size must be known before an open length is filled in and the range is claimed.
    const bool isDevice = IsBlockDevice(extent->path);
    // A device wanted for information alone isn't even opened. Its size goes unchecked and
    // numSectors stays as the caller gave it.
    if (isDevice && extent->IsForInfoOnly()) {
        return {};
    }
    if (const ExtentOpenResult result = ExtentFile_OpenObject(extent); result.Failed()) {
        return result;
    }
    uint64_t bytes = 0;
    const ObjLibError error = isDevice ? BlockDevice_GetCapacity(extent->object.Get(), &bytes)
                                       : ObjLib_GetSize(extent->object.Get(), &bytes);
    if (ObjLib_Failed(error)) {
        return {DiskLib_MakeErrorFromObjLib(error),
                isDevice ? "Couldn't get device facts" : "Failed to get file size"};
    }
    const uint64_t sectors = bytes / DISKLIB_SECTOR_SIZE;
    // A reported size of 0 isn't held against the extent. Otherwise an offset of 128 and a length
    // of 1000 need 1128 whole sectors; a partial one at the end was already rounded away.
    if ((extent->flags & OPEN_SKIP_SIZE_CHECK) == 0 && bytes != 0 &&
        !RangeLiesWithin(extent->fileOffset, extent->numSectors, sectors)) {
        return {DISKLIB_INVALIDDISK, "Size of extent in descriptor file larger than real size"};
    }
    // A length of 0 stands for the rest of the file: 2048 sectors with an offset of 128 give 1920.
    // With an offset behind the end the subtraction would wrap, so the length then stays 0.
    if (extent->numSectors == 0 && sectors >= extent->fileOffset) {
        extent->numSectors = sectors - extent->fileOffset;
    }
    // Readers, such as a machine whose snapshots build on the device, keep writers out, too. But
    // they may be several, of which only the first can claim it.
    if (isDevice && extent->access == ACCESS_RW && diskLibMiscOptions.locking &&
        !HostDisk_Claim(extent->path, extent->fileOffset, extent->numSectors, extent->lock,
                        &extent->claims) &&
        !extent->IsReadOnly()) {
        // A failed claim ends the open just for an extent that may be written. A read-only one
        // goes on without it.
        return {DISKLIB_RAWDISKINUSE, "The host or another machine uses the device"};
    }
    return {};
}

// The caller's pointer is set on success alone. After an error it still holds what it held before.
DiskLibError FlatExtentOpen(const DiskExtentOpenParams& params, std::string_view line,
                            const std::string& descriptorDir, std::unique_ptr<DiskExtent>* extent) {
    auto flat = std::make_unique<FlatExtent>(&flatExtentInterface, params);
    flat->descriptorDir = descriptorDir;
    flat->dataKey = params.dataKey;
    // The parser resolves the name against descriptorDir, so that must have been set by now.
    ExtentOpenResult result = FlatExtentParseExtentLine(line, flat.get());
    const bool parsed = !result.Failed();
    if (parsed) {
        result = OpenBacking(flat.get());
    } else {
        // The parser failed before it set a path, so the whole line takes its place and gives the
        // messages below something to name.
        flat->path = line;
        Log("DISKLIB-FLAT  : %s: FlatExtentParseExtentLine failed: extentLine \"%s\", descBasePath "
            "\"%s\": %s.\n",
            __func__, flat->path.c_str(), descriptorDir.c_str(), DiskLib_Err2String(result.error));
    }
    if (result.Failed()) {
        Log("DISKLIB-FLAT  : \"%s\" : failed to %s (%d): %s.\n", flat->path.c_str(),
            parsed ? "open" : "parse", result.error, result.reason);
        return result.error;
    }
    *extent = std::move(flat);
    return DISKLIB_SUCCESS;
}

DiskLibError FlatExtentClose(DiskExtent* extent) {
    const DiskLibError error = ExtentFile_Close(&AsFlat(extent), kLogPrefix, __func__);
    // OpenBacking leaves a device without an open object when it is wanted for information alone.
    // Closing such an extent is no failure, so a bad handle counts as success.
    return error == DiskLib_MakeErrorFromErrno(EBADF) ? DISKLIB_SUCCESS : error;
}

void FlatExtentRWv(DiskExtent* extent, const DiskRoute&, const IOVector& request,
                   DiskLibIOCounter* counter) {
    FlatExtent& flat = AsFlat(extent);
    // With an offset of 128, a request for sector 10 goes to sector 138 of the file.
    ExtentFile_Queue(&flat, flat.dataKey, request, flat.fileOffset + request.startSector, counter);
}

DiskLibError FlatExtentGetInfo(DiskExtent* extent, DiskExtentInfo* info) {
    return ExtentFile_GetInfo(AsFlat(extent), EXTENT_FLAT, info);
}

DiskLibError FlatExtentGetSizeInfo(DiskExtent* extent, DiskExtentSizeInfo* sizes) {
    // The three sizes are equal because they come from the extent's length. The file system isn't
    // asked, so holes in the file don't show.
    sizes->logicalBytes = sizes->allocatedBytes = sizes->uniqueBytes =
        SectorsToBytes(extent->numSectors);
    return DISKLIB_SUCCESS;
}

// Counts the extent's own sectors, without what the file holds in front of its offset.
DiskLibError FlatExtentGetSpaceUsedInfo(DiskExtent* extent, DiskExtentFileSpace* space) {
    *space = {AsFlat(extent).path, SectorsToBytes(extent->numSectors)};
    return DISKLIB_SUCCESS;
}

// ---- Creation -----------------------------------------------------------------------------------

DiskLibError FlatExtentCheckCreateParam(const DiskLibExtentCreateParam& entry) {
    // Zeroing in advance goes together with making the file. An existing one is refused with it,
    // since FillFile leaves old contents as they are.
    const bool zeroesAnothersFile =
        entry.allocType == DISKLIB_ALLOC_ZERO_PRE_ALLOCATE && !entry.create;
    // The conditional operator binds more loosely than "||", so either reason gives DISKLIB_INVAL.
    return zeroesAnothersFile || entry.length > kMaxSectors ? DISKLIB_INVAL : DISKLIB_SUCCESS;
}

bool FlatExtentSpaceNeededForCreate(const DiskLibExtentCreateParam& entry,
                                    DiskLibSpaceNeededList* tally) {
    // A device takes no space from a file system, so nothing is added to the tally.
    if (IsBlockDevice(entry.path)) {
        return true;
    }
    // A file that isn't zeroed in advance is tallied with a single sector, however long it is to
    // be.
    uint64_t sectors = 1;
    if (entry.allocType == DISKLIB_ALLOC_ZERO_PRE_ALLOCATE) {
        // A new file has nothing yet, and a negative size counts as nothing.
        const int64_t bytes =
            entry.create ? 0 : std::max<int64_t>(File_GetSizeByPath(entry.path), 0);
        // What the file already holds is taken off: 1000 sectors with 400 present need 600. The
        // minimum keeps a file that is longer than the entry from making the difference wrap.
        sectors = entry.length - std::min<uint64_t>(entry.length, bytes / DISKLIB_SECTOR_SIZE);
    }
    DiskLibAddSpaceNeeded(tally, entry.path, sectors);
    // The whole length is tested even if little space was tallied, because a sparse file must
    // still be able to reach its end.
    return DiskLibFSSupportsSize(entry.path, SectorsToBytes(entry.length));
}

// FlatCommonExtentCreate sends these types to SizeStoredObject, and the others to FillFile.
bool IsObjectStore(ObjLibType type) {
    return type == OBJTYPE_KEMB || type == OBJTYPE_ZELK || type == OBJTYPE_VODA ||
           type == OBJTYPE_PMEM;
}

// How an object store names the allocation types.
uint32_t ProvisioningType(DiskLibAllocType type) {
    // The numbers leave the program as the creation argument, so their values matter and mustn't
    // be renumbered.
    enum : uint32_t { kEagerZeroed = 1, kScrubbed = 2, kLazyZeroed = 3, kThin = 4 };
    switch (type) {
        case DISKLIB_ALLOC_ON_DEMAND:
            return kThin;
        case DISKLIB_ALLOC_EAGER_SCRUBBED:
            return kScrubbed;
        case DISKLIB_ALLOC_ZERO_PRE_ALLOCATE:
            return kEagerZeroed;
        // Allocation types without a name of their own at the store are lazily zeroed.
        default:
            return kLazyZeroed;
    }
}

// Writes zeros over the sectors from `sector` up to `end` of the file.
DiskLibError ZeroFill(ObjLibHandle object, const std::shared_ptr<CryptoDataKey>& dataKey,
                      uint64_t startSector, uint64_t sector, uint64_t end,
                      DiskLibProgress* progress) {
    // The clamp is signed, so a setting of 0 or less becomes 1. With a chunk of 0 the loop below
    // would never advance.
    const uint64_t chunk =
        std::clamp<int64_t>(diskLibMiscOptions.flatAllocWriteSize, 1, kMaxFillSectors);
    // The last write is cut to what is left: 300 sectors in chunks of 128 are written as 128, 128
    // and 44. A start at or behind the end writes nothing and succeeds.
    for (std::vector<iovec> zeros; sector < end; sector += chunk) {
        const uint64_t bytes = SectorsToBytes(std::min(chunk, end - sector));
        zeros.clear();
        ExtentFile_AppendZeros(bytes, &zeros);
        // Two positions go along: the byte offset counts from the start of the object, while the
        // sector number in the last argument has startSector added.
        const ObjLibError error = DiskLibEncryptedQueue(
            dataKey, object,
            {.entries = zeros, .write = true, .offset = SectorsToBytes(sector), .size = bytes},
            startSector + sector);
        if (ObjLib_Failed(error)) {
            return DiskLib_MakeErrorFromObjLib(error);
        }
        // A cancel takes effect between two chunks. What was written by then is left for the
        // caller to undo.
        if (!DiskLibProgress_Update(progress, bytes)) {
            return DISKLIB_CANCELLED;
        }
    }
    return DISKLIB_SUCCESS;
}

// Brings a file to the entry's length. What it held stays, and after a failure so does its size.
DiskLibError FillFile(const DiskLibExtentCreateParam& entry, const std::string& path,
                      const std::shared_ptr<CryptoDataKey>& dataKey, uint64_t startSector,
                      DiskLibProgress* progress) {
    OwnedObject object;
    DiskLibError error =
        DiskLib_MakeErrorFromObjLib(ObjLib_Open({.path = path,
                                                 .flags = FIO_READ | FIO_WRITE,
                                                 .lockRetries = diskLibMiscOptions.openRetries,
                                                 .directory = entry.basePath,
                                                 .objClass = OBJCLASS_VDISK},
                                                object.Out()));
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-FLAT  : Failed to open '%s'\n", path.c_str());
        return error;
    }
    // The old size serves twice: it shows where new sectors may begin, and it is what the file is
    // cut back to after a failure.
    uint64_t oldBytes;
    if (const ObjLibError sized = ObjLib_GetSize(object.Get(), &oldBytes); ObjLib_Failed(sized)) {
        Log("DISKLIB-FLAT  : Unable to get extent size: %s (%lu)\n", ObjLib_Err2String(sized),
            sized);
        return DiskLib_MakeErrorFromObjLib(sized);
    }
    // A partly used sector counts as used, so old data isn't overwritten: with sectors of 512
    // bytes, 1000 old bytes give sector 2, or the entry's offset if that is later.
    const uint64_t first =
        std::max(entry.fileOffset, DivideRoundingUp(oldBytes, DISKLIB_SECTOR_SIZE));
    // This depends on the order of the enumerators: each type from this one on gets its zeros
    // written. A new type must be put on the proper side of it.
    const bool fills = entry.allocType >= DISKLIB_ALLOC_SCRUBBED_PRE_ALLOCATE;
    if (fills) {
        error = ZeroFill(object.Get(), dataKey, startSector, first, entry.length, progress);
    } else if (first >= entry.length) {
        // The file is long enough already. It isn't cut to the entry's length, as that would lose
        // contents.
        error = DISKLIB_SUCCESS;
    } else if (entry.allocType == DISKLIB_ALLOC_ON_DEMAND && !entry.sizeOnly) {
        // Writing the last sector alone takes the file to its full length and leaves the gap
        // before it to the file system. It gets no progress object because the whole range is
        // reported below.
        error =
            ZeroFill(object.Get(), dataKey, startSector, entry.length - 1, entry.length, nullptr);
    } else {
        error = ExtentFile_Truncate(object.Get(), SectorsToBytes(entry.length));
    }
    // The progress must add up to the length less the offset, whichever branch ran. With offset 0,
    // first 400 and length 1000, ZeroFill has reported 600 sectors and this adds the other 400;
    // without a fill it reports all 1000.
    const uint64_t skipped = fills ? std::min(first, entry.length) : entry.length;
    if (!DiskLib_Failed(error) &&
        !DiskLibProgress_Update(progress,
                                SectorsToBytes(skipped - std::min(skipped, entry.fileOffset)))) {
        error = DISKLIB_CANCELLED;
    }
    // Success isn't reported before the new contents and size have been synced.
    if (!DiskLib_Failed(error)) {
        error = DiskLib_MakeErrorFromObjLib(ObjLib_Sync(object.Get()));
    }
    if (!DiskLib_Failed(error)) {
        // Closed explicitly, so that an error from closing reaches the caller.
        return DiskLib_MakeErrorFromObjLib(object.Close());
    }
    // Errors up to the sync, and a cancel too, end here. If cutting the file back fails as well,
    // that is just logged, and the caller gets the first error.
    if (const ObjLibError undone = ObjLib_Truncate(object.Get(), oldBytes); ObjLib_Failed(undone)) {
        Log("DISKLIB-FLAT  : Unable to truncate extent: %s (%lu)\n", ObjLib_Err2String(undone),
            undone);
    }
    return error;
}

// An object store makes its objects at their size, and resizes them by name.
DiskLibError SizeStoredObject(DiskLibExtentCreateParam* entry, const std::string& path,
                              DiskLibProgress* progress) {
    const ObjLibExtParams& params = entry->objParams;
    // A new object got its size when it was made. Existing ones of these two types are resized
    // here, and the rest go straight on to the progress.
    if (!entry->create && (params.type == OBJTYPE_KEMB || params.type == OBJTYPE_PMEM)) {
        if (params.objClass == OBJCLASS_DIGEST && entry->length % kDigestAlignSectors != 0) {
            // A length of 5000 leaves a remainder of 904, so 1144 sectors are added and the object
            // ends at 6144.
            const uint64_t padding = kDigestAlignSectors - entry->length % kDigestAlignSectors;
            Log("DISKLIB-FLAT  : %s: Adding %lu bytes of padding to resize of digest Kemb\n",
                "FlatCommonExtentCreate", SectorsToBytes(padding));
            // This changes the caller's entry, so the padded length also counts for the progress
            // below and for whoever uses the entry later.
            entry->length += padding;
        }
        const ObjLibError error =
            ObjLib_TruncateByObjID(path, SectorsToBytes(entry->length), params.objClass);
        if (ObjLib_Failed(error)) {
            Log("DISKLIB-FLAT  : ObjLib_TruncateByObjID failed: %s (%lu)\n",
                ObjLib_Err2String(error), error);
            return DiskLib_MakeErrorFromObjLib(error);
        }
    }
    // The minimum makes this 0, rather than a huge number, when the offset lies behind the length.
    const uint64_t sectors = entry->length - std::min(entry->length, entry->fileOffset);
    return DiskLibProgress_Update(progress, SectorsToBytes(sectors)) ? DISKLIB_SUCCESS
                                                                     : DISKLIB_CANCELLED;
}

// The entry's length is where the file is to end, and its offset where the new part begins.
DiskLibError FlatCommonExtentCreate(DiskLibExtentCreateParam* entry,
                                    const std::shared_ptr<CryptoDataKey>& dataKey,
                                    uint64_t startSector, DiskLibProgress* progress) {
    // A device has its size already, and an existing file with sizeOnly is left as it is. No
    // progress is reported for either.
    if (IsBlockDevice(entry->path) || (!entry->create && entry->sizeOnly)) {
        return DISKLIB_SUCCESS;
    }
    const bool stored = IsObjectStore(entry->objParams.type);
    ObjLibCreateParams params = {.path = entry->path, .extParams = entry->objParams};
    if (entry->create) {
        // A store needs the size and the provisioning at creation. An ordinary file gets its
        // length from FillFile afterwards.
        if (stored) {
            params.size = SectorsToBytes(entry->length);
            params.extParams.creationArgument = ProvisioningType(entry->allocType);
        }
        const DiskLibError error = DiskLibCreateObjectWithPerms(&params, entry->permissionHint);
        if (DiskLib_Failed(error)) {
            return error;
        }
        // The object may have been made under another path. The line of the extent needs that one,
        // and so do the steps below.
        if (params.path != entry->path) {
            entry->createdPath = params.path;
        }
    }
    const DiskLibError error = stored
                                   ? SizeStoredObject(entry, params.path, progress)
                                   : FillFile(*entry, params.path, dataKey, startSector, progress);
    // Only what this call has made is removed; an existing file has been cut back by FillFile. The
    // result of the removal is dropped, so that the error that led here is the one returned.
    if (DiskLib_Failed(error) && entry->create) {
        static_cast<void>(ObjLib_Unlink(params.path, 0, entry->basePath));
    }
    return error;
}

}  // namespace

const DiskExtentInterface flatExtentInterface = {
    .name = "flat",
    .open = FlatExtentOpen,
    .close = FlatExtentClose,
    .rwv = FlatExtentRWv,
    .checkCreateParam = FlatExtentCheckCreateParam,
    .spaceNeededForCreate = FlatExtentSpaceNeededForCreate,
    .create = FlatCommonExtentCreate,
    .createExtentLine = FlatExtentCreateExtentLine,
    .getInfo = FlatExtentGetInfo,
    .setInfo = ExtentFile_SetInfo,
    .poll = ExtentFile_Poll,
    .setIOMode = ExtentFile_SetIOMode,
    .sync = ExtentFile_Sync,
    .getSizeInfo = FlatExtentGetSizeInfo,
    .getSpaceUsedInfo = FlatExtentGetSpaceUsedInfo,
};

// Such extents are only created here. They are opened as flat ones with the offset 0.
const DiskExtentInterface klfsExtentInterface = {
    .name = "klfs",
    .create = FlatCommonExtentCreate,
    .createExtentLine = KlfsExtentCreateExtentLine,
};
