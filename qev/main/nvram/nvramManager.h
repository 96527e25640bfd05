// The NVRAM file: the named memories of a machine's platform that outlive its power cycles (CMOS
// RAM, firmware variables, the TPM's storage).
//
// All integers are little-endian:
//
//     offset  length
//     0       4       0x4E56524D
//     4       4       version: 1
//     8               entries, back to back, to the end of the file
//
//     entry   length
//     0       8       name, filled with NULs; a NUL and "FREESPC" for unused space
//     8       4       length of the data
//     12              data
//
// An entry that changes moves: its new copy gets its name when the data is complete, and only then
// the old copy becomes unused. Of two copies that a dead process has left the first counts. An
// entry of unchanged length is written in place if it lies in one page, which the host stores as a
// whole.
//
// Names have up to 8 bytes; what is longer is cut. A manager has no lock: one thread at a time uses
// it.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "lib/crypto/cryptoKey.h"
#include "lib/objlib/objLibError.h"
#include "lib/objlib/objLibParams.h"

class CfgView;

inline constexpr int64_t NVRAM_MAX_FILE_SIZE = 10 << 20;

enum class NvramMode : int {
    Persistent = 0,
    NonPersistent = 1,  // the file is only read
};

struct NvramManager;
void Nvrammgr_Close(NvramManager* manager);
template <>
struct std::default_delete<NvramManager> {
    void operator()(NvramManager* manager) const { Nvrammgr_Close(manager); }
};

// The key of the machine's files whenever the file is opened; empty for a plain file.
using NvramGetKeyFn = std::shared_ptr<const CryptoKey> (*)();

// What goes wrong is mostly the file's failure. A change in non-persistent mode is
// OBJLIB_READ_ONLY.
inline constexpr ObjLibError NVRAM_NO_ENTRY = ObjLib_MakeError(OBJLIB_ERR_FILEIO, FIO_NOT_FOUND);
inline constexpr ObjLibError NVRAM_TOO_BIG = ObjLib_MakeError(OBJLIB_ERR_FILEIO, FIO_FILE_TOO_BIG);
// Not an NVRAM file, or one of another version.
inline constexpr ObjLibError NVRAM_BAD_VERSION =
    ObjLib_MakeError(OBJLIB_ERR_UNSUPPORTED_VERSION, 0);

// Opens the file, or creates it with the default entries. A file that can only be read makes the
// manager non-persistent. One that can't be used is kept under a numbered name ("vm-1.nvram") and
// replaced if its name is "nvram" or ends in ".nvram"; any other file stays as it is. One that is
// damaged loses what can't be read, and is copied ("vm.nvram.damaged") before; without the copy
// every change fails. `config` ("nvram_default") must outlive the manager.
//
// Nothing replaces the entry `precious` (may be empty): where the file exists and can't be used, or
// is damaged and lacks this entry, it stays as it is, and isn't opened.
ObjLibError Nvrammgr_Open(const std::string& path, NvramMode mode, NvramGetKeyFn getKey,
                          CfgView* config, std::string_view precious,
                          std::unique_ptr<NvramManager>* manager);

// Of a shorter entry the rest of the buffer is zeros.
ObjLibError Nvrammgr_ReadEntry(NvramManager* manager, std::string_view name,
                               std::span<uint8_t> buffer);
// After a failure the file holds the entry as it was or as it should be, whole, unless both have
// the same length.
ObjLibError Nvrammgr_WriteEntry(NvramManager* manager, std::string_view name,
                                std::span<const uint8_t> data);
ObjLibError Nvrammgr_DeleteEntry(NvramManager* manager, std::string_view name);
ObjLibError Nvrammgr_GetEntrySize(NvramManager* manager, std::string_view name, uint32_t* size);

// Writes the default entries: those of the file that "nvram_default" names, or the built-in ones.
// Other entries stay.
ObjLibError Nvrammgr_CreateDefault(NvramManager* manager);

// While the machine's files may be somebody else's (a checkpoint, a migration). The next access to
// an entry, or Reopen, opens the file again and looks for its entries.
enum class NvramHandle { Keep, Close };
void Nvrammgr_MarkClosed(NvramManager* manager, NvramHandle handle);
ObjLibError NvmanReopen(NvramManager* manager);
bool Nvrammgr_IsClosed(const NvramManager* manager);

const std::string& Nvrammgr_GetPath(const NvramManager* manager);
ObjLibHandle Nvrammgr_GetHandle(const NvramManager* manager);  // borrowed; 0 while it isn't open
NvramMode Nvrammgr_GetMode(const NvramManager* manager);
void Nvrammgr_SetMode(NvramManager* manager, NvramMode mode);

// Whether the file has a size that a manager would take.
bool Nvrammgr_IsFileValid(const std::string& path);
