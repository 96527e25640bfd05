/*
 * Builds a complete set of disk library options and then replaces the live one with it. Each
 * member starts with the library's default, which is also what the configuration is asked to
 * return when the key is missing. Because a call begins from the defaults and not from the live
 * options, a key that has been removed since the last call falls back to its default.
 */
#include "qev/main/config/diskLibOptions.h"

#include <strings.h>

#include <optional>
#include <string>

#include "lib/config/configDB.h"
#include "lib/disklib/diskLib.h"
#include "lib/log/log.h"

namespace {

// The member is default and destination in one, so it must hold its default before the call.
void Read(const char* key, bool* member) { *member = ConfigDB_GetBool(*member, "%s", key); }
void Read(const char* key, int32_t* member) { *member = ConfigDB_GetInt32(*member, "%s", key); }
// The value passes through a signed number and back. A default above the signed range survives
// that unchanged, and a configured -1 becomes 4294967295.
void Read(const char* key, uint32_t* member) {
    *member = static_cast<uint32_t>(ConfigDB_GetInt32(static_cast<int32_t>(*member), "%s", key));
}
void Read(const char* key, int64_t* member) { *member = ConfigDB_GetInt32(*member, "%s", key); }
void Read(const char* key, std::string* member) {
    *member = ConfigDB_GetString(member->c_str(), "%s", key).value();
}

// A missing key gives the caller's default, but an unknown word gives "noDelay", whatever that
// default is. So "PERIODIC" is taken as periodic, as case doesn't count, while "weekly" is logged
// and ends as "noDelay". `tables` serves the log message alone.
uint32_t WritePolicy(const char* key, const char* tables, uint32_t defaultPolicy) {
    const std::optional<std::string> text = ConfigDB_GetString(nullptr, "%s", key);
    if (!text) {
        return defaultPolicy;
    }
    constexpr struct {
        const char* name;
        DiskLibWritePolicy policy;
    } kPolicies[] = {
        {"noDelay", DISKLIB_WRITE_NO_DELAY},
        {"delayToFlush", DISKLIB_WRITE_DELAY_TO_FLUSH},
        {"periodic", DISKLIB_WRITE_PERIODIC},
    };
    for (const auto& [name, policy] : kPolicies) {
        if (strcasecmp(text->c_str(), name) == 0) {
            return policy;
        }
    }
    Log("QEV Config: %s metadata write policy '%s' unknown, assume 'noDelay'\n", tables,
        text->c_str());
    return DISKLIB_WRITE_NO_DELAY;
}

// The second key is asked only when the first is missing; an unknown word in the first doesn't
// lead on to it. Unlike the write policies, these words must match in case, and an unknown one
// quietly gives the default. So does an empty optional, which equals none of the words.
uint32_t CreateFunction(uint32_t defaultFunction) {
    std::optional<std::string> text = ConfigDB_GetString(nullptr, "diskLib.createObjFunc");
    if (!text) {
        text = ConfigDB_GetString(nullptr, "diskLib.createFileFunc");
    }
    return text == "legacy"        ? DISKLIB_CREATE_LEGACY
           : text == "posix-umask" ? DISKLIB_CREATE_POSIX_UMASK
           : text == "posix-clone" ? DISKLIB_CREATE_POSIX_CLONE
                                   : defaultFunction;
}

}  // namespace

void MainLoadDiskLibOptions() {
    DiskLibMiscOptions options = defaultDiskLibMiscOptions;
    // The hook has no key. It is carried over from the live options, or the assignment at the end
    // would reset it to the default.
    options.memoryHook = diskLibMiscOptions.memoryHook;
    Read("diskLib.flatAllocWriteSize", &options.flatAllocWriteSize);
    Read("diskLib.createSpaceSafetyMargin", &options.createSpaceSafetyMargin);
    Read("diskLib.defaultEmbeddedDescSize", &options.defaultEmbeddedDescSize);
    Read("diskLib.defaultGTEsPerGT", &options.defaultGTEsPerGT);
    Read("diskLib.gtCacheSizeKB", &options.gtCacheSizeKB);
    options.gtWritePolicy =
        WritePolicy("disklib.sparse.gtWritePolicy", "GT", options.gtWritePolicy);
    options.rgtWritePolicy =
        WritePolicy("disklib.sparse.rgtWritePolicy", "RGT", options.rgtWritePolicy);
    options.bigJobGTWritePolicy =
        WritePolicy("disklib.sparse.bigJobGTWritePolicy", "bigJobGT", options.bigJobGTWritePolicy);
    options.bigJobRGTWritePolicy = WritePolicy("disklib.sparse.bigJobRGTWritePolicy", "bigJobRGT",
                                               options.bigJobRGTWritePolicy);
    Read("diskLib.tmpShrinkDefragExtension", &options.tmpShrinkDefragExtension);
    Read("disk.locking", &options.locking);
    Read("diskLib.redundantGrainMetadata", &options.redundantGrainMetadata);
    Read("diskLib.disableSparseChecker", &options.disableSparseChecker);
    Read("diskLib.ignorePermissions", &options.ignorePermissions);
    Read("diskLib.traceLevel", &options.traceLevel);
    Read("diskLib.grainCoalescing", &options.grainCoalescing);
    Read("diskLib.maxNumGrainsCoalesced", &options.maxNumGrainsCoalesced);
    Read("diskLib.sparseRFPWriteSizeThreshold", &options.sparseRFPWriteSizeThreshold);
    Read("diskLib.sparseSplitStress", &options.sparseSplitStress);
    Read("diskLib.legacyCheckerTolerateHoles", &options.legacyCheckerTolerateHoles);
    Read("diskLib.redoGrainSize", &options.redoGrainSize);
    Read("diskLib.sparseOpenForceCheck", &options.sparseOpenForceCheck);
    Read("diskLib.sparseMaxFileSizeCheck", &options.sparseMaxFileSizeCheck);
    Read("diskLib.combineSize", &options.combineSize);
    Read("diskLib.sparsePreallocSectors", &options.sparsePreallocSectors);
    Read("diskLib.sparsePreallocMode", &options.sparsePreallocMode);
    Read("diskLib.sparseDoSyncPrealloc", &options.sparseDoSyncPrealloc);
    options.createFileFunc = CreateFunction(options.createFileFunc);
    Read("diskLib.openRetries", &options.openRetries);
    // The live options stay untouched up to here, so nothing called while reading sees them half
    // filled.
    diskLibMiscOptions = options;
}
