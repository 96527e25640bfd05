// The records that the object library's calls take, and the making of extended parameters.
#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>

#include "lib/file/fileIO.h"
#include "lib/objlib/objLibError.h"

struct KeySafeUserRing;
struct MsgList;

// Names an open object; 0 is none.
using ObjLibHandle = uint32_t;

// The back-end of an object. Further ones get the numbers from OBJTYPE_FIRST_DYNAMIC on.
enum ObjLibType : uint32_t {
    OBJTYPE_INVALID = 0,
    OBJTYPE_FILE = 1,
    OBJTYPE_KEMB = 2,
    OBJTYPE_ZELK = 3,
    OBJTYPE_ENCFILE = 4,
    OBJTYPE_VODA = 5,
    OBJTYPE_PMEM = 6,
    OBJTYPE_ENCOBJ = 7,
    OBJTYPE_FIRST_DYNAMIC = 8,
};

// What an object is for. Back-ends may add further ones.
enum ObjLibClass : uint32_t {
    OBJCLASS_INVALID = 0,
    OBJCLASS_VDISK = 1,
    OBJCLASS_SNAPSHOT = 2,
    OBJCLASS_VMNAMESPACE = 3,
    OBJCLASS_VMSWAP = 4,
    OBJCLASS_GENERIC = 5,
    OBJCLASS_VMEM = 6,
    OBJCLASS_DIGEST = 7,
    OBJCLASS_SIDECAR = 8,
    OBJCLASS_QTWPERSIST = 9,
    OBJCLASS_COREDUMP = 10,
    OBJCLASS_CONSISTENCYGROUP = 11,
    OBJCLASS_ZELKFS = 12,
};

// Open flags beside those of FileIOFlags. The first takes the place of FIO_APPEND.
inline constexpr uint32_t ObjLibOpenNoIO = 0x20000;           // the handle only names the object
inline constexpr uint32_t OBJ_OPEN_NO_LOCK = 0x800000;        // OBJTYPE_KEMB only
inline constexpr uint32_t OBJ_OPEN_SESSION_LOCK = 0x1000000;  // OBJTYPE_ZELK only

struct ObjLibOpenParams {
    std::string path;  // or a URI
    uint32_t flags = FIO_READ;
    FileIOAction action = FIO_ACT_OPEN;
    uint32_t lockRetries = 0;          // further attempts while the file is locked
    const char* aioMgrName = nullptr;  // "Simple" when null
    std::string directory;             // for back-ends that keep their objects by directory
    // With a ring, a plain path is opened as an encrypted file. Borrowed for the call.
    const KeySafeUserRing* keyRing = nullptr;
    ObjLibClass objClass = OBJCLASS_INVALID;
    // An encrypted file that was created with "encfile.nosha" opens only with this. Changes to the
    // file then go unnoticed, however it was created.
    bool allowUnauthenticated = false;
};

// Settings that only a back-end understands, such as "encfile.compressed".
using ObjLibExtensions = std::map<std::string, std::string, std::less<>>;

// How an object is stored, or is to be. A plain value.
struct ObjLibExtParams {
    std::optional<std::string> policy;
    ObjLibType type = OBJTYPE_FILE;
    ObjLibClass objClass = OBJCLASS_GENERIC;
    uint32_t creationArgument = 0;  // the back-end's, such as a provisioning type
    ObjLibExtensions extensions;
    // A name that the caller has chosen in an object store. Files refuse to be created with one.
    std::optional<std::string> requestedId;
    std::string containerPath;  // the directory or name space of the object
    // With a ring, an OBJTYPE_FILE is created as an encrypted file. Borrowed.
    const KeySafeUserRing* keyRing = nullptr;
};

struct ObjLibCreateParams {
    std::string path;   // a back-end may replace it with the name of what it has made
    uint64_t size = 0;  // bytes; a new file is empty whatever this says
    FileIOAction action = FIO_ACT_CREATE_NEW;
    uint32_t accessFlags = FIO_WRITE;
    mode_t mode = 0600;
    bool setMode = false;  // applies `mode` whatever the umask says
    ObjLibExtParams extParams;
};

// `bytes` is what was transferred.
using ObjLibDoneFn = void (*)(void* clientData, uint32_t id, uint64_t bytes, ObjLibError result);

struct ObjLibIORequest {
    // The list is copied; the memory that it names must live until the request is completed.
    std::span<const iovec> entries;
    bool write = false;
    uint64_t offset = 0;  // bytes
    uint64_t size = 0;    // bytes; the entries may hold more
    uint32_t id = 0;      // the caller's, for ObjLib_Wait and the completion
    ObjLibDoneFn done = nullptr;
    void* clientData = nullptr;
};

struct ObjLibIoctlRequest {
    uint32_t operation = 0;
    void* argument = nullptr;
    uint32_t id = 0;
    ObjLibDoneFn done = nullptr;
    void* clientData = nullptr;
};

inline constexpr uint32_t OBJLIB_SIZE_LOGICAL_ONLY = 0x1;  // the allocated bytes may be left 0

struct ObjLibSizeInfo {
    uint64_t logicalBytes = 0;
    uint64_t allocatedBytes = 0;
};

struct ObjLibBlockSizes {
    uint32_t logicalBytes = 0;
    uint32_t physicalBytes = 0;
};

// For clones and snapshots that an object store makes by itself. Files can do neither.
struct ObjLibCloneRequest {
    std::string newId;  // filled in by the back-end
    uint32_t objClass = OBJCLASS_INVALID;
    ObjLibExtParams extParams;
    std::array<uint64_t, 5> options = {};  // the back-end's
};
struct ObjLibSnapshotRequest {
    ObjLibExtParams extParams;
    std::array<uint64_t, 6> options = {};  // the back-end's
    void (*done)(ObjLibSnapshotRequest* request) = nullptr;
    void* clientData = nullptr;
    ObjLibError result = OBJLIB_SUCCESS;
};

// ---- Extended parameters ------------------------------------------------------------------------
//
// `backendParams` may be null. Outputs are default records on failure.

ObjLibError ObjLib_CreateExtParams(const std::string& containerPath, ObjLibType type,
                                   ObjLibClass objClass, uint32_t creationArgument,
                                   const std::optional<std::string>& policy,
                                   const ObjLibExtensions* backendParams, ObjLibExtParams* params);
// For another object of the same kind: without the container, the ring and the extensions, except
// those that the back-end carries over.
ObjLibError ObjLib_CopyExtParams(const ObjLibExtParams& source, ObjLibExtParams* copy);

inline constexpr uint32_t OBJLIB_CLONE_OBJECT_ONLY = 0x2;  // both paths are empty then
// For a clone. Without a policy it inherits that of its source, if both have one type and lie on
// one device.
ObjLibError ObjLib_CloneExtParams(const ObjLibExtParams& source, const std::string& sourcePath,
                                  const std::string& destinationPath, ObjLibType type,
                                  ObjLibClass objClass, const std::optional<std::string>& policy,
                                  const ObjLibExtensions* backendParams, uint32_t flags,
                                  ObjLibExtParams* clone);

// Those of an existing object. The first asks with OBJCLASS_GENERIC.
ObjLibError ObjLib_GetExtParams(const std::string& path, const std::string& directory,
                                ObjLibExtParams* params);
ObjLibError ObjLib_GetExtParamsEx(const std::string& path, const std::string& directory,
                                  ObjLibClass objClass, ObjLibExtParams* params);

// The fields that ObjLib_SetExtParams applies.
inline constexpr uint32_t OBJLIB_FIELD_POLICY = 0x1;
inline constexpr uint32_t OBJLIB_FIELD_EXTENSIONS = 0x800;

struct ObjLibSetCompletion {
    void (*done)(void* clientData, const MsgList& messages, ObjLibError result);
    void* clientData;
};
// With a completion, which runs exactly once, the answer is OBJLIB_ASYNC or OBJLIB_PENDING.
ObjLibError ObjLib_SetExtParams(const std::string& path, uint32_t fields,
                                const ObjLibExtParams& params,
                                const ObjLibExtensions* backendParams = nullptr,
                                const ObjLibSetCompletion* completion = nullptr,
                                MsgList* messages = nullptr);
ObjLibError ObjLib_SetPolicyEx(const std::string& path, const std::optional<std::string>& policy,
                               ObjLibClass objClass, const ObjLibExtensions* backendParams,
                               const ObjLibSetCompletion* completion, MsgList* messages);
ObjLibError ObjLib_SetPolicy(const std::string& path, const std::optional<std::string>& policy,
                             const ObjLibExtensions* backendParams = nullptr,
                             const ObjLibSetCompletion* completion = nullptr,
                             MsgList* messages = nullptr);

struct ObjLibSetEntry {
    std::string path;
    uint32_t fields = 0;
    ObjLibExtParams params;
    ObjLibError result = OBJLIB_SUCCESS;  // filled in
};
enum class ObjLibAtomicity { EachByItself, AllOrNothing };
// AllOrNothing is OBJLIB_INVALID unless one back-end has all the objects and can promise it.
ObjLibError ObjLibListSetExtParams(std::span<ObjLibSetEntry> entries, ObjLibAtomicity atomicity);

// Copies the id of the machine that owns one object to another.
ObjLibError ObjLib_UpdateVmId(const std::string& sourceId, const std::string& destinationId);
