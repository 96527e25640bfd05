// Object descriptors: small text files that take the place of a machine's file whose data is in an
// object store, and name that object.
//
//     # Object DescriptorFile
//     version = "1"
//
//     objectID = "TYPE://..."
//     object.class = "vmswap"
//
//     swapObj.lock = "/vm/vm.vswp.lck"
//
// Any further keys may follow. Swap and replication objects have an empty lock file beside their
// descriptor. A file that is no descriptor is OBJLIB_INVALID. Any thread; the calls block.
//
// For programs that manage machines in an object store. This program doesn't link it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/misc/ddb.h"
#include "lib/objlib/objLib.h"

// By the end of the name: ".vswp" or ".vswp.N", ".vmem", ".vmfd", ".psf"; else OBJCLASS_GENERIC.
ObjLibClass ObjDescLib_GetObjClassFromPath(std::string_view path);

// Whether a file of that name is kept as an object: in its directory, or in any store at all.
enum class ObjDescJudge { ByStorage, ByName };
bool ObjDescLib_IsObjectBacked(const std::string& path,
                               ObjDescJudge judge = ObjDescJudge::ByStorage);

// ---- Making and deleting ------------------------------------------------------------------------
//
// These two leave nothing behind when they fail.

// The object and its descriptor. OBJLIB_UNSUPPORTED in a directory of plain files.
ObjLibError ObjDescLib_Create(const std::string& path, const std::optional<std::string>& policy,
                              ObjLibClass objClass, uint32_t creationArgument, uint64_t size,
                              const KeySafeUserRing* ring = nullptr);
// The last two are the back-end's.
ObjLibError ObjDescLib_Clone(const std::string& path, const std::string& newPath,
                             const std::optional<std::string>& policy, uint32_t argument,
                             const std::array<uint64_t, 5>& options = {});

// The object, the descriptor and the lock file. The descriptor stays when its object does, unless
// that is forced; one that is invalid goes. `keys`, which may be null, gets the further keys, or
// null when there are none. `flags` are ObjLibUnlinkFlags.
enum class ObjDescForce { No, Yes };
ObjLibError ObjDescLib_Unlink(const std::string& path, ObjDescForce force,
                              std::unique_ptr<DDB>* keys = nullptr, uint32_t flags = 0);
ObjLibError ObjDescLib_UnlinkIgnoreMissing(const std::string& path, ObjDescForce force,
                                           std::unique_ptr<DDB>* keys = nullptr);

// ---- The object's id ----------------------------------------------------------------------------

ObjLibError ObjDescLib_GetObjectID(const std::string& path, std::string* id);
// Readers see the old descriptor or the new. When the store refuses to give the object the new
// identity, the old id is back.
enum class ObjDescIdentity { Leave, Set };
ObjLibError ObjDescLib_SetObjectURI(const std::string& path, const std::string& id,
                                    ObjDescIdentity identity);

// ---- The object library's calls, by way of a descriptor -----------------------------------------

ObjLibError ObjDescLib_Open(const std::string& path, uint32_t flags, ObjLibHandle* handle,
                            const KeySafeUserRing* ring = nullptr);
ObjLibError ObjDescLib_ProbeObject(const std::string& path);  // whether the object answers
ObjLibError ObjDescLib_GetSize(const std::string& path, uint64_t* size);
ObjLibError ObjDescLib_Truncate(const std::string& path, uint64_t size);  // never a host file
ObjLibError ObjDescLib_GetUniqueId(const std::string& path, std::string* id);
ObjLibError ObjDescLib_GetPolicy(const std::string& path, std::optional<std::string>* policy);
ObjLibError ObjDescLib_SetPolicy(const std::string& path, const std::optional<std::string>& policy);

// For a caller that asks for the keys, a lock file that is missing is made and named in them.
ObjLibError ObjDescLib_CreateIODevice(const std::string& path, ObjLibClass objClass,
                                      std::string* devicePath,
                                      std::unique_ptr<DDB>* keys = nullptr);
ObjLibError ObjDescLib_DestroyIODevice(const std::string& path);

ObjLibError ObjDescLib_SkelpHintBegin(const std::string& path,
                                      const std::string& destinationHostId);
ObjLibError ObjDescLib_SkelpHintCancel(const std::string& path);
ObjLibError ObjDescLib_SkelpHintComplete(const std::string& path);
