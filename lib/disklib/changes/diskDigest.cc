// Making, removing and asking digests.
#include "lib/disklib/changes/diskDigest.h"

#include <bit>

#include "lib/disklib/changes/digestLink.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/diskHandle.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/jobs/rename.h"
#include "lib/disklib/upkeep/allocation.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

using Handle = std::unique_ptr<DiskLibHandle>;

// Both limits apply to powers of two only: DiskLibVerifyDigestOptions refuses any other value, as
// well as a block size above the coverage.
constexpr uint32_t kMinCoverage = 1 << 20;
constexpr uint32_t kMinBlockSize = 4096;
constexpr uint32_t kSha1BlocksPerSectorRun = 128;  // so many entries end at a sector's end

// kKeepExisting spares the top link's digest, which Enable otherwise removes so that it is made
// anew. kNoHashes still creates, initializes and records a digest, but skips the hashing in
// DiskLibDigestDiskProcess.
enum EnableFlags : uint32_t {
    kKeepExisting = 0x1,
    kNoHashes = 0x2,
};

// One request, handed unchanged from the public calls down to the work on each link. The ring is
// borrowed, so it must outlive the call.
struct Enabling {
    const KeySafeUserRing* ring;
    DiskLibProgressCallback progress;
    // Without a value the digest library gets a null pointer for the options, both when it sizes
    // the base digest and when it initializes one.
    std::optional<DigestOptions> options = std::nullopt;
    uint32_t flags = 0;
};

// What is known of a disk that is closed again.
struct Survey {
    // linkFileNames runs from the top link at index 0 down to the base at numLinks - 1, so the
    // parent of link i is link i + 1. The index arithmetic below depends on this order.
    DiskLibInfo info;
    DiskLibAdapterType adapter = DISKLIB_ADAPTER_IDE;
    // True only if the digest was really opened. A disk can name one in info.digestFileName while
    // this is false.
    bool hasDigest = false;
};

// Hands the error back unchanged, so that it can wrap a call inside DISKLIB_TRY. Success logs
// nothing.
DiskLibError Logged(DiskLibError error, const char* function, const char* what) {
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_DIGEST   : %s: %s %s (%d).\n", function, what, DiskLib_Err2String(error),
            error);
    }
    return error;
}

// Logs the digest library's own code first and converts afterwards, so callers get a DiskLibError
// while the log keeps the original text.
DiskLibError Logged(DigestLibError error, const char* function, const char* what) {
    if (error != DIGEST_SUCCESS) {
        Log("DISKLIB-LIB_DIGEST   : %s: %s %s (%d).\n", function, what, DigestLib_Err2String(error),
            error);
    }
    return DiskLib_MakeErrorFromDigest(error);
}

// Turns a missing digest into an error that DISKLIB_TRY can pass on. The caller picks the code:
// the in-place recompute asks for DISKLIB_DIGEST, the others take INVAL.
DiskLibError RequireDigest(const char* function, bool hasDigest,
                           DiskLibError error = DISKLIB_INVAL) {
    if (hasDigest) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_DIGEST   : %s: no digest disk associated.\n", function);
    return error;
}

// Opens the whole chain without I/O, so that info lists every link. The handle ends with this
// function, which lets the callers open the same disk again under a lock.
DiskLibError TakeSurvey(const std::string& path, const KeySafeUserRing* ring, Survey* survey) {
    Handle disk;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_NOIO | OPEN_PARENT, ring, &disk));
    // An unknown adapter type doesn't fail the survey. The value is set again here because the
    // failed call may have written to it.
    if (DiskLib_Failed(DiskLib_GetAdapterType(disk.get(), &survey->adapter))) {
        survey->adapter = DISKLIB_ADAPTER_IDE;
    }
    survey->hasDigest = disk->digest != nullptr;
    return DiskLib_GetInfo(disk.get(), &survey->info);
}

// ---- Removing --------------------------------------------------------------------------------

// The entries go first, so that a disk never names a digest which is half deleted.
DiskLibError RemoveDigest(Handle link, DiskLibDigestForce force) {
    // The file to delete is found from the data disk's own name, not from the database entry. The
    // name is taken now because the link is moved away at the end.
    const std::string digestPath = DiskLib_DigestFileName(link->Top()->Path());
    bool deletable = true;
    // Force skips the question altogether and leaves deletable at true.
    if (force == DiskLibDigestForce::No) {
        DISKLIB_TRY(DiskLib_IsDeletable(link.get(), &deletable));
    }
    if (!deletable) {
        Log("DISKLIB-LIB_DIGEST   :%s : Disk is not deletable! : %s\n", "DiskLibDigestDisableInt",
            link->Top()->Path().c_str());
        return DISKLIB_INVAL;
    }
    // The link's own digest is let go before the entries that name it are removed and its file is
    // deleted.
    link->digest.reset();
    const std::string names[] = {DDB_DIGEST_FILENAME, DDB_DIGEST_TYPE};
    DISKLIB_TRY(DiskLibDBEntriesRemove(link.get(), names));
    const DiskLibError error = DiskLibDigestDelete(digestPath);
    // A failed deletion doesn't return at once: the link still has to be closed, and the error
    // goes along to DiskLibCloseAfter. The entries are gone by then, so the disk no longer names
    // the digest that stayed behind.
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_DIGEST   : %s: unlink failed for '%s': %s (%d).\n",
            "DiskLibDigestDisableInt", digestPath.c_str(), DiskLib_Err2String(error), error);
    }
    return DiskLibCloseAfter(std::move(link), error);
}

// Unless forced, of the top link only. A parent that is in use keeps its digest.
DiskLibError DiskLibDigestDisableInt(const Survey& survey, const KeySafeUserRing* ring,
                                     DiskLibDigestForce force) {
    const std::vector<std::string>& paths = survey.info.linkFileNames;
    // With three links, Yes goes through indices 0, 1 and 2, and No through index 0 alone. Each
    // link is opened without its parents, so a lock on one doesn't involve the others.
    for (size_t i = 0; i < (force == DiskLibDigestForce::Yes ? paths.size() : 1); i++) {
        Handle link;
        const DiskLibError error = DiskLibOpenInt(paths[i], OPEN_NOIO | OPEN_LOCK, ring, &link);
        if (!DiskLib_Failed(error)) {
            // An error in removing ends the loop at any link, and the links above it have lost
            // their digests by then. An error in opening counts for the top link only; a parent
            // that can't be opened is passed over.
            DISKLIB_TRY(RemoveDigest(std::move(link), force));
        } else if (i == 0) {
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// ---- Making ----------------------------------------------------------------------------------

bool DiskLibVerifyDigestOptions(const DigestOptions& options) {
    // The order of the checks matters: the block size is known to be at least 4096 before the last
    // one divides by it. The smallest pair, coverage 1048576 with block size 4096, gives 256
    // entries, which is two runs of 128, and passes for SHA-1.
    const uint32_t coverage = options.journalCoverage;
    const uint32_t block = options.blockSize;
    if (options.algorithm != DIGEST_SHA1 && options.algorithm != DIGEST_SHA256) {
        Log("DISKLIB-LIB_DIGEST   : %s: invalid algorithm (%d).\n", __func__, options.algorithm);
    } else if (coverage < kMinCoverage || !std::has_single_bit(coverage)) {
        Log("DISKLIB-LIB_DIGEST   : %s: invalid journal coverage (%d).\n", __func__, coverage);
    } else if (block < kMinBlockSize || !std::has_single_bit(block) || block > coverage) {
        Log("DISKLIB-LIB_DIGEST   : %s: invalid block size (%d).\n", __func__, block);
    } else if (options.algorithm == DIGEST_SHA1 &&
               coverage / block % kSha1BlocksPerSectorRun != 0) {
        // SHA-1 with coverage 1048576 and block size 16384 ends here: that gives 64 entries, not a
        // multiple of 128. SHA-256 with the same numbers passes.
        Log("DISKLIB-LIB_DIGEST   : %s: invalid block size (%d) with journal (%d).\n", __func__,
            block, coverage);
    } else {
        return true;
    }
    return false;
}

// Works from the survey alone, so a disk is refused before any digest is removed or created. One
// encrypted part is enough to refuse it, be it the data or the descriptor.
DiskLibError CheckEligible(const Survey& survey) {
    constexpr char kFunction[] = "DiskLibDigestEnableInt";
    const DiskLibInfo& info = survey.info;
    // The hashes would tell which blocks are equal, and what the well-known ones hold.
    if (info.hasDataKeys || info.encryptedDescriptor) {
        Log("DISKLIB-LIB_DIGEST   : %s: Cannot enable digest for an encrypted disk %s.\n",
            kFunction, info.linkFileNames.front().c_str());
        return DISKLIB_NOTSUPPORTED;
    }
    if (!DiskLib_CreateTypeHas(info.createType, DISKLIB_MAY_HAVE_DIGEST)) {
        Log("DISKLIB-LIB_DIGEST   : %s: cannot enable digest for this type of disk (%s).\n",
            kFunction, DiskLib_CreateTypeName(info.createType));
        return DISKLIB_INVAL;
    }
    return DiskLib_IsValidAdapterType(survey.adapter) ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

// Makes the still empty disk that will hold the digest of link `index`. The digests form a chain
// that mirrors the data disks: the base link's digest stands alone, and every other one is a child
// of the digest one link below.
DiskLibError CreateDigestDisk(const Enabling& how, const Survey& survey, size_t index,
                              const std::string& digestPath) {
    const DiskLibInfo& info = survey.info;
    DiskLibCreateParam param = {.path = digestPath, .layout = DiskLibMonolithicSparse{}};
    // The data disk's object type goes in, so that the digest's own type can be derived from it.
    DISKLIB_TRY(DiskLib_CreateDigestObjExtParams(digestPath, DISKLIB_TYPE_MONOLITHIC_SPARSE,
                                                 info.objParams->type, std::nullopt,
                                                 &param.objParams.emplace()));
    Handle parent;
    // With numLinks 3, index 2 is the base. Only there do the capacity and the options decide the
    // size; indices 1 and 0 become children of the digests at 2 and 1.
    if (index + 1 == info.numLinks) {
        param.adapterType = survey.adapter;
        DISKLIB_TRY(DiskLib_MakeErrorFromDigest(DigestLib_FileGetCreateSize(
            info.capacity, how.options ? &*how.options : nullptr, &param.capacity)));
    } else {
        Log("DISKLIB-LIB_DIGEST   : %s: creating child '%s'.\n", __func__, digestPath.c_str());
        // The digest of the link below must exist already, which is why CreateMissing works from
        // the base upwards. It is opened read-only, since it only serves as the parent.
        DISKLIB_TRY(DiskLibOpenInt(DiskLib_DigestFileName(info.linkFileNames[index + 1]),
                                   OPEN_NOIO | OPEN_RDONLY | OPEN_PARENT, nullptr, &parent));
    }
    // Comes after the steps that size the digest or open its parent, so that a failure in those
    // leaves an older file at this path untouched. Creating then finds the path free.
    DISKLIB_TRY(
        Logged(DiskLibDigestDelete(digestPath), __func__, "could not delete pre-existing disk:"));
    DISKLIB_TRY(parent == nullptr ? DiskLib_Create(param)
                                  : DiskLib_CreateChild(parent.get(), param));
    return DiskLibDigestMark(digestPath);
}

// Fills the digest disk that CreateDigestDisk made: first its metadata, then the hashes unless the
// flags say otherwise. The link must be open with its parents, since its place in the chain is
// counted from them.
DiskLibError DiskLibDigestDiskProcess(const Enabling& how, DiskLibHandle* link,
                                      const std::string& digestPath, uint32_t numLinks) {
    const uint64_t capacity = link->chain->Capacity();
    // The chain includes the link itself, hence the minus one: 0 for the base, 2 for the top of
    // three links.
    const auto linksBelow = static_cast<uint32_t>(link->chain->links.size() - 1);
    std::unique_ptr<DigestLibFile> digest;
    // The digest takes over the content id of the data link, by which it is later recognized as
    // belonging to it. Only the base link's digest starts as New.
    DISKLIB_TRY(
        Logged(DigestLib_FileInit(digestPath, how.options ? &*how.options : nullptr, capacity,
                                  linksBelow == 0 ? DigestOrigin::New : DigestOrigin::Inherited,
                                  DiskLinkGetCID(*link->Top()), link, &digest),
               __func__, "could not initialize digest meta data:"));
    if (!(how.flags & kNoHashes)) {
        // The unit of work is the stretch of sectors that one journal covers. The number of
        // regions is rounded up so that a partial last one counts: with region 2048 and capacity
        // 5000, (5000 + 2047) / 2048 gives 3.
        const uint64_t region = DigestLib_GetJournalCoverageSectors(digest.get());
        std::unique_ptr<BitVector> regions;
        DISKLIB_TRY(DiskLib_GetAllocatedSectorChunks(link, 0, 1, region, 0,
                                                     (capacity + region - 1) / region, &regions));
        // linksBelow and numLinks tell the digest library where this link stands: in a chain of
        // three the base is 0 of 3 and the top 2 of 3. The allocation map limits the work to
        // regions that can matter for this link.
        DISKLIB_TRY(
            Logged(DigestLib_FileProcessLink(digest.get(), how.progress,
                                             linksBelow == 0 ? DigestLink::Base : DigestLink::Child,
                                             linksBelow, numLinks, regions.get()),
                   __func__, "could not compute hashes:"));
    }
    // Closed by hand rather than by the unique_ptr, whose destructor couldn't return an error.
    // Without this a digest that failed to close would be recorded as finished.
    return Logged(DigestLib_FileClose(digest.release()), __func__, "could not close digest disk:");
}

// Holds the data link locked from before its digest is created until the digest is recorded, so
// the hashes and the content id belong to the same state of the disk.
DiskLibError DiskLibDigestDiskCreateAndProcess(const Enabling& how, const Survey& survey,
                                               size_t index) {
    const std::string& path = survey.info.linkFileNames[index];
    Handle link;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_PARENT | OPEN_LOCK | OPEN_NOFILTERS, how.ring, &link));
    const std::string digestPath = DiskLib_DigestFileName(path);
    DISKLIB_TRY(CreateDigestDisk(how, survey, index, digestPath));
    DiskLibError error =
        DiskLibDigestDiskProcess(how, link.get(), digestPath, survey.info.numLinks);
    if (!DiskLib_Failed(error)) {
        // Recording comes last, so that the disk never names a digest whose hashing failed.
        error = DiskLibDigestRecord(link.get());
    }
    if (DiskLib_Failed(error)) {
        // The result is dropped on purpose: the caller should learn why the making failed, not how
        // the cleanup went.
        static_cast<void>(DiskLibDigestDelete(digestPath));
    } else {
        Log("%s: '%s' Digest disk created successfully\n", __func__, path.c_str());
    }
    return DiskLibCloseAfter(std::move(link), error);
}

// From the lowest link without a digest upwards: what is above it built on one that is gone.
DiskLibError CreateMissing(const Enabling& how, const Survey& survey) {
    // A count, not an index: after the search, links 0 to missing - 1 need a digest. Say only the
    // base of three links has one: index 2 passes, index 1 stops the search with missing at 2, and
    // the second loop makes index 1, then index 0. If all have one, it reaches 0 and nothing is
    // made.
    size_t missing = survey.info.numLinks;
    for (; missing > 0; missing--) {
        // Without the lock, since other disks may be using a parent that has its digest.
        Handle link;
        DISKLIB_TRY(DiskLibOpenInt(survey.info.linkFileNames[missing - 1], OPEN_NOIO | OPEN_RDONLY,
                                   how.ring, &link));
        // A digest that is named but didn't open counts as missing too, and is replaced.
        if (link->digest == nullptr) {
            break;
        }
    }
    while (missing > 0) {
        // The decrement comes first and turns the count into the index of the lowest link still to
        // do. An error stops here, because the links above would need this digest as their parent.
        DISKLIB_TRY(DiskLibDigestDiskCreateAndProcess(how, survey, --missing));
    }
    return DISKLIB_SUCCESS;
}

// Unless kKeepExisting is set, the top link's digest is removed first, and CreateMissing then
// finds the top without one and makes it anew. Digests of the parents stay in use if nothing below
// them is missing.
DiskLibError Enable(const std::string& path, const Enabling& how) {
    constexpr char kFunction[] = "DiskLibDigestEnableInt";
    Survey survey;
    DISKLIB_TRY(TakeSurvey(path, how.ring, &survey));
    DISKLIB_TRY(CheckEligible(survey));
    if (survey.hasDigest && !(how.flags & kKeepExisting)) {
        // Checked before the old digest is removed, so that invalid options leave it in place.
        if (how.options && !DiskLibVerifyDigestOptions(*how.options)) {
            Log("DISKLIB-LIB_DIGEST   : %s: invalid configuration found.\n", kFunction);
            return DISKLIB_INVAL;
        }
        Log("DISKLIB-LIB_DIGEST   : %s: disk '%s' is associated with a digest disk '%s'.\n",
            kFunction, path.c_str(), survey.info.digestFileName.c_str());
        // Not forced, so it touches the top link only and stops if that disk isn't deletable.
        DISKLIB_TRY(Logged(DiskLibDigestDisableInt(survey, how.ring, DiskLibDigestForce::No),
                           kFunction, "could not disable digest:"));
    }
    return CreateMissing(how, survey);
}

DiskLibError DiskLibDigestEnableInt(const std::string& path, const Enabling& how) {
    return Logged(Enable(path, how), __func__, "error");
}

// The survey only answers whether there is a digest to replace; Enable takes its own. `how` must
// come without kKeepExisting, or the existing digest would stay.
DiskLibError DiskLibDigestRecomputeFull(const std::string& path, const Enabling& how) {
    Survey survey;
    DISKLIB_TRY(TakeSurvey(path, how.ring, &survey));
    DISKLIB_TRY(RequireDigest(__func__, survey.hasDigest));
    return DiskLibDigestEnableInt(path, how);
}

// Updates the open digest in place, unlike the full variant, which deletes the file and builds a
// new one. The disk stays locked throughout, and is closed even if the recompute fails.
DiskLibError DiskLibDigestRecomputeInt(const std::string& path, const KeySafeUserRing* ring,
                                       DiskLibProgressCallback progress) {
    Handle disk;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_PARENT | OPEN_LOCK, ring, &disk));
    DISKLIB_TRY(RequireDigest(__func__, disk->digest != nullptr, DISKLIB_DIGEST));
    const DiskLibError error = Logged(DigestLib_FileHashRecompute(disk->digest.get(), progress),
                                      __func__, "could not recompute hash codes for digest disk:");
    return DiskLibCloseAfter(std::move(disk), error);
}

// ---- Attaching -------------------------------------------------------------------------------

constexpr char kAttach[] = "DiskLib_DigestDiskAttach";

// Everything that can rule out the given disk is checked here, before Adopt renames or changes it.
// A digest is opened without a key ring, as encrypted disks have none.
DiskLibError CheckGivenDigest(const std::string& digestPath, const Survey& survey) {
    Handle digest;
    if (DiskLib_Failed(DiskLibOpenInt(digestPath, OPEN_NOIO | OPEN_RDONLY, nullptr, &digest))) {
        Log("DISKLIB-LIB_DIGEST   :%s: could not open the digest disk '%s'.\n", kAttach,
            digestPath.c_str());
        return DISKLIB_INVAL;
    }
    // The library's own digests are of one type, whatever their disks are.
    const DiskLibCreateType type = digest->Top()->Contents().createType;
    if (type != survey.info.createType && type != DISKLIB_TYPE_MONOLITHIC_SPARSE) {
        Log("DISKLIB-LIB_DIGEST   :%s: digest disk '%s' type does not match disk type.\n", kAttach,
            digestPath.c_str());
        return DISKLIB_INVAL;
    }
    // The next open would write a digest's header over the data.
    for (const std::string& link : survey.info.linkFileNames) {
        // All links are compared, not just the top, since a parent's data would be lost just the
        // same.
        if (link == digest->Top()->Path()) {
            return DISKLIB_INVAL;
        }
    }
    return DISKLIB_SUCCESS;
}

// Makes it the child of the digest of the disk's parent.
DiskLibError FollowParent(DiskLibHandle* digest, const DiskLink& link,
                          const std::string& parentPath) {
    // Fails if the parent has no digest under its standard name, and with it the attaching fails.
    Handle parent;
    DiskLibInfo info;
    DISKLIB_TRY(DiskLibOpenInt(DiskLib_DigestFileName(parentPath), OPEN_NOIO | OPEN_RDONLY, nullptr,
                               &parent));
    // The present info is read first, so that writing it back changes nothing but the two parent
    // fields.
    DISKLIB_TRY(DiskLib_GetInfo(digest, &info));
    // Derived from the disk's own hint and not from the parent's opened path, so it keeps the form
    // of that hint: base.vmdk becomes base-digest.vmdk.
    info.parentFileNameHint = DiskLib_DigestFileName(link.Contents().parentFileNameHint);
    // The id is that of the parent's digest, not of the parent disk, because the digest's parent
    // is itself a digest.
    info.parentContentID = DiskLinkGetCID(*parent->Top());
    return DiskLib_SetInfo(digest, info);
}

// Turns the given disk into the top link's digest: rename, link to the parent's digest, mark,
// close, and only then record. The data disk is locked first and stays so until the end.
DiskLibError Adopt(const std::string& givenPath, const Survey& survey,
                   const KeySafeUserRing* ring) {
    const std::vector<std::string>& links = survey.info.linkFileNames;
    const std::string digestPath = DiskLib_DigestFileName(links.front());
    Handle disk;
    DISKLIB_TRY(DiskLibOpenInt(links.front(), OPEN_NOIO | OPEN_LOCK, ring, &disk));
    // The given path is made absolute to compare it with the standard name. A disk that already
    // has that name isn't renamed.
    if (File_FullPath(givenPath) != digestPath) {
        DISKLIB_TRY(
            Logged(DiskLib_Rename(givenPath, digestPath, nullptr), kAttach, "rename failed:"));
    }
    Handle digest;
    DISKLIB_TRY(DiskLibOpenInt(digestPath, OPEN_NOIO | OPEN_LOCK, nullptr, &digest));
    if (links.size() > 1 && DiskLib_Failed(FollowParent(digest.get(), *disk->Top(), links[1]))) {
        Log("DISKLIB-LIB_DIGEST   :%s: could not set info for the digest disk '%s'.\n", kAttach,
            digestPath.c_str());
        return DISKLIB_INVAL;
    }
    DISKLIB_TRY(DiskLib_DBSet(digest.get(), DDB_IS_DIGEST, "true"));
    DISKLIB_TRY(DiskLib_Close(digest.release()));
    // Comes after the digest was closed without an error, so that the disk names it only once its
    // changes are complete.
    const DiskLibError error = DiskLibDigestRecord(disk.get());
    return DiskLibCloseAfter(std::move(disk), error);
}

}  // namespace

std::string DiskLib_DigestFileName(const std::string& diskPath) {
    return DiskLibExtentName(diskPath, DISKLIB_TAG_DIGEST);
}

DiskLibError DiskLib_MakeErrorFromDigest(DigestLibError error) {
    // Success needs its own case, since packing a zero detail under DISKLIB_DIGEST would still
    // carry the error class. Otherwise the digest library's code travels along as the detail.
    return error == DIGEST_SUCCESS ? DISKLIB_SUCCESS : DiskLib_MakeError(DISKLIB_DIGEST, error);
}

DiskLibError DiskLib_DigestEnableWithOptions(const std::string& path, const KeySafeUserRing* ring,
                                             const DigestOptions& options,
                                             DiskLibProgressCallback progress) {
    // No flags, so a digest of the top link is replaced and hashes are computed.
    return DiskLibDigestEnableInt(path, {ring, progress, options});
}

DiskLibError DiskLib_DigestEnable(const std::string& path, const KeySafeUserRing* ring,
                                  DiskLibProgressCallback progress) {
    return DiskLibDigestEnableInt(path, {ring, progress});
}

DiskLibError DiskLib_DigestCreateEmpty(const std::string& path, const KeySafeUserRing* ring,
                                       DiskLibProgressCallback progress) {
    return DiskLibDigestEnableInt(path, {ring, progress, std::nullopt, kKeepExisting | kNoHashes});
}

DiskLibError DiskLib_DigestRecompute(const std::string& path, const KeySafeUserRing* ring,
                                     DiskLibDigestRecompute how, DiskLibProgressCallback progress) {
    return how == DiskLibDigestRecompute::Full ? DiskLibDigestRecomputeFull(path, {ring, progress})
                                               : DiskLibDigestRecomputeInt(path, ring, progress);
}

DiskLibError DiskLib_DigestRecomputeWithOptions(const std::string& path,
                                                const KeySafeUserRing* ring,
                                                const std::optional<DigestOptions>& options,
                                                DiskLibProgressCallback progress) {
    // New options can't be applied by the in-place update, so their presence selects the full
    // rebuild.
    return options ? DiskLibDigestRecomputeFull(path, {ring, progress, options})
                   : DiskLibDigestRecomputeInt(path, ring, progress);
}

DiskLibError DiskLib_DigestDisable(const std::string& path, const KeySafeUserRing* ring,
                                   DiskLibDigestForce force) {
    Survey survey;
    DISKLIB_TRY(TakeSurvey(path, ring, &survey));
    // Also one that doesn't open, which keeps the disk from growing and from having children.
    DISKLIB_TRY(RequireDigest(__func__, !survey.info.digestFileName.empty()));
    // An unforced call on a chain of several links returns success with every digest still there,
    // so success alone doesn't mean that they are gone.
    return force == DiskLibDigestForce::Yes || survey.info.numLinks == 1
               ? DiskLibDigestDisableInt(survey, ring, force)
               : DISKLIB_SUCCESS;
}

// Three ways lead on from the checks: ATTACH alone adopts the given disk, CREATE makes what is
// missing, and FORCE first removes the top link's digest and then does the same.
DiskLibError DiskLib_DigestDiskAttach(const std::string& path, const std::string& digestPath,
                                      const KeySafeUserRing* ring, uint32_t options,
                                      DiskLibProgressCallback progress) {
    constexpr uint32_t kMakes = DISKLIB_DIGEST_CREATE | DISKLIB_DIGEST_FORCE;
    // Without a path the options must be exactly FORCE, so 0x6 is refused. With a path, at least
    // one of the three known bits must be set: 0x2 passes and 0x8 doesn't.
    if (digestPath.empty() ? options != DISKLIB_DIGEST_FORCE
                           : !(options & (DISKLIB_DIGEST_ATTACH | kMakes))) {
        Log("DISKLIB-LIB_DIGEST   :%s: invalid option 0x%x\n", __func__, options);
        return DISKLIB_INVAL;
    }
    Survey survey;
    DISKLIB_TRY(TakeSurvey(path, ring, &survey));
    DISKLIB_TRY(CheckEligible(survey));
    // FORCE alone makes no use of a given path, which may be empty. In every other combination the
    // path is checked, even if digests are then created instead.
    if (options != DISKLIB_DIGEST_FORCE) {
        DISKLIB_TRY(CheckGivenDigest(digestPath, survey));
    }
    // Only ATTACH objects to an existing digest. With CREATE alone, links that have one keep it if
    // nothing below them is missing.
    if ((options & DISKLIB_DIGEST_ATTACH) && survey.hasDigest) {
        Log("DISKLIB-LIB_DIGEST   :%s: a digest disk is already attached '%s'.\n", __func__,
            survey.info.digestFileName.c_str());
        return DISKLIB_INVAL;
    }
    if (!(options & kMakes)) {
        return Adopt(digestPath, survey, ring);
    }
    if (options & DISKLIB_DIGEST_FORCE) {
        Handle top;
        // Opened without parents, so only the top link loses its digest. The handle is moved into
        // RemoveDigest, which closes it before CreateMissing opens the link again.
        DISKLIB_TRY(DiskLibOpenInt(path, OPEN_NOIO | OPEN_LOCK, ring, &top));
        DISKLIB_TRY(RemoveDigest(std::move(top), DiskLibDigestForce::Yes));
    }
    // The survey is older than the removal, but CreateMissing opens each link to look for its
    // digest and takes only lasting facts, such as names and capacity, from the survey.
    return CreateMissing({ring, progress, DigestOptions{}}, survey);
}

DiskLibError DiskLib_DigestNeedRecompute(const std::string& path, const KeySafeUserRing* ring,
                                         bool* needed) {
    *needed = false;
    Handle disk;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_PARENT | OPEN_LOCK | OPEN_RDONLY, ring, &disk));
    DISKLIB_TRY(RequireDigest(__func__, disk->digest != nullptr));
    *needed = DigestLib_FileNeedRecompute(disk->digest.get());
    // Closing by hand lets its error reach the caller. `needed` is already set then, so it counts
    // only together with success.
    return DiskLib_Close(disk.release());
}

DiskLibError DiskLib_DigestCheck(const std::string& path, const KeySafeUserRing* ring,
                                 DiskLibProgressCallback progress,
                                 std::vector<DigestMismatch>* mismatches) {
    // Cleared before anything can fail, so that no results of an earlier check remain after an
    // error.
    mismatches->clear();
    Handle disk;
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_PARENT | OPEN_LOCK, ring, &disk));
    DISKLIB_TRY(RequireDigest(__func__, disk->digest != nullptr));
    if (DigestLib_DiskCheck(disk->digest.get(), progress, mismatches) != DIGEST_SUCCESS) {
        Log("DISKLIB-LIB_DIGEST   : %s: failed to check digest disk.\n", __func__);
        return DISKLIB_DIGEST;
    }
    return DiskLib_Close(disk.release());
}

DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle* handle, std::span<uint64_t> sectors,
                                           BitVector* found, std::span<uint8_t> entries) {
    // The handle is validated before its digest is looked at.
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    DISKLIB_TRY(RequireDigest(__func__, handle->digest != nullptr));
    if (found == nullptr) {
        return DISKLIB_INVAL;
    }
    if (DigestLib_FileGetHashByOffset(handle->digest.get(), sectors, found, entries) !=
        DIGEST_SUCCESS) {
        Log("DISKLIB-LIB_DIGEST   : %s: could not retrieve crypto-hash codes.\n", __func__);
        return DISKLIB_DIGEST;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_DigestGetInfo(DiskLibHandle* handle, DiskLibInfo* diskInfo,
                                   std::optional<DigestInfo>* info) {
    info->reset();
    DiskLibInfo own;
    // The digest library needs the disk's info in any case, so a local one stands in when the
    // caller doesn't want it.
    DiskLibInfo* wanted = diskInfo != nullptr ? diskInfo : &own;
    DISKLIB_TRY(DiskLib_GetInfo(handle, wanted));
    // The && keeps emplace from running for a disk without a digest, which then succeeds with an
    // empty `info`.
    if (handle->digest != nullptr && DigestLib_DigestGetInfo(handle->digest.get(), *wanted,
                                                             &info->emplace()) != DIGEST_SUCCESS) {
        // Emplace has already given `info` a value, so it is emptied again: it holds one only
        // after success.
        info->reset();
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_HasDigestAndOpened(DiskLibHandle* handle, bool* hasDigest) {
    *hasDigest = false;
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const std::string name = handle->Top()->DB().GetText(DDB_DIGEST_FILENAME);
    // Tells apart three cases: no name and no digest is success with false, an open digest is
    // success with true, and a name without an open digest is an error.
    if (!name.empty() && handle->digest == nullptr) {
        Log("DISKLIB-LIB_DIGEST   : %s: could not open digest %s for disk  ...exiting.\n", __func__,
            name.c_str());
        return DISKLIB_INVAL;
    }
    *hasDigest = handle->digest != nullptr;
    return DISKLIB_SUCCESS;
}

DiskLibHandle* DiskLib_DigestGetDisk(const DiskLibHandle* handle) {
    // A null handle is allowed and gives null, like a handle without a digest.
    return handle != nullptr && handle->digest != nullptr
               ? DigestLib_GetDigestDisk(handle->digest.get())
               : nullptr;
}

DiskLibError DiskLib_CreateDigestObjExtParams(const std::string& digestPath, DiskLibCreateType type,
                                              ObjLibType objType,
                                              const std::optional<std::string>& policy,
                                              ObjLibExtParams* params) {
    // objType was passed by value, so the default found here replaces only the local copy.
    if (!ObjLib_IsValidObjType(objType)) {
        Log("DISKLIB-LIB_DIGEST   : %s: Figuring out the most suitable backing type for digest "
            "disk "
            "'%s'\n",
            __func__, digestPath.c_str());
        DISKLIB_TRY(DiskLib_GetDefaultObjType(digestPath, type, &objType));
    }
    // A digest is backed by one of two types: KEMB stays KEMB, and every other type of data disk
    // gets a plain file.
    const ObjLibType chosen = objType == OBJTYPE_KEMB ? OBJTYPE_KEMB : OBJTYPE_FILE;
    DISKLIB_TRY(DiskLib_CreateObjExtParams(digestPath, type, chosen, policy, params));
    // Set after the parameters are filled in, and only where the chosen backing supports the
    // class; otherwise the class stays as DiskLib_CreateObjExtParams left it.
    if (ObjLib_IsObjClassSupported(OBJCLASS_DIGEST, chosen)) {
        params->objClass = OBJCLASS_DIGEST;
    }
    return DISKLIB_SUCCESS;
}

// The handle is dereferenced without a check, so it must not be null. Its own open flags are
// passed along with the disk and its digest.
DiskLibError DiskLibDigestInitMultiWriter(DiskLibHandle* handle) {
    return DiskLib_MakeErrorFromDigest(
        DigestLib_InitAsMultiWriter(handle, handle->digest.get(), handle->flags));
}
