// Encrypted files: a file's bytes, encrypted and authenticated block by block, with random access.
//
// With a key a container is opened or created; without one the same calls reach a plain file, and a
// container is refused. What was written is in the file after EncFile_Flush or EncFile_Close: a
// process that dies before leaves the blocks written so far, and the size of the last flush.
// Only EncFile_Sync syncs: when the power fails before it, a file that has just grown may be left
// shorter than its header says, and then doesn't open.
//
// The file is a sequence of blocks of D + V + M + P bytes (4096 in new files), all integers
// little-endian:
//
//     offset      length
//     0           D       data: the header in block 0, ciphertext (CBC) in the others
//     D           V       initialisation vector; zero in block 0
//     D + V       M       HMAC-SHA-1-128, with the key's bytes, of the block's number (8 bytes) and
//                         of everything before it in the block
//     D + V + M   P       padding
//
//     header      length
//     0           4       0x8943DD9E
//     4           4       version: 1, or 2 with any flag
//     8           4       D, a multiple of V
//     12          4       V, the cipher's block size
//     16          4       M
//     20          4       P
//     24          8       size of the contents; of the records in a compressed file
//     32          8       size before compression
//     40          4       EncFileFlags
//     44          4       zero
//
// The contents of a compressed file are records, one for each write: the data's length (8), its
// stored length (8), and the data, in the format of lib/encFile/lzBlock.h unless both are equal.
//
// A container has no lock: one thread at a time uses it.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "lib/crypto/cryptoKey.h"
#include "lib/file/fileIO.h"

// Numbers below 12 are those of FileIOResult, from which most failures come.
enum class [[nodiscard]] EncFileResult : int{
    Success = FIO_SUCCESS,
    Error = FIO_ERROR,
    Exists = FIO_EXISTS,
    EndOfFile = FIO_EOF,
    NotFound = FIO_NOT_FOUND,
    BadMagic = 12,  // not a container
    BadVersion = 13,
    BadMAC = 14,  // another key, or somebody changed the file
    NoMemory = 15,
    Corrupt = 16,
    CryptoFailed = 17,
    NeedKey = 18,
};
// A message string (lib/user/msg.h), and its English text alone.
const char* EncFile_MsgError(EncFileResult result);
const char* EncFile_ErrorEnglish(EncFileResult result);

enum EncFileFlags : uint32_t {
    ENCFILE_COMPRESSED = 0x1,  // for streams that are written and read from the start on
    ENCFILE_NO_MAC = 0x2,      // changes to the file go unnoticed
};

struct EncFile;

// Flushes, and tells whether everything reached the file. The file is closed all the same.
EncFileResult EncFile_Close(std::unique_ptr<EncFile> file);

template <>
struct std::default_delete<EncFile> {
    void operator()(EncFile* file) const;  // closes; failures are lost
};

// Flags and actions are those of FileIO_Create; reading is always allowed. `key` may be null, and
// is cloned. `newFileFlags` count for a file that is created or emptied. A file with
// ENCFILE_NO_MAC opens only when they have that flag too; else the answer is BadMAC.
EncFileResult EncFile_Open(const std::string& path, uint32_t flags, FileIOAction action,
                           const CryptoKey* key, std::unique_ptr<EncFile>* file);
EncFileResult EncFile_OpenEx(const std::string& path, uint32_t flags, FileIOAction action,
                             mode_t mode, uint32_t newFileFlags, const CryptoKey* key,
                             std::unique_ptr<EncFile>* file);

// At the file's position, which they advance. `moved` gets the bytes transferred, also on failure,
// and may be null. EndOfFile: the file ended before the buffer was full.
EncFileResult EncFile_Read(EncFile* file, void* buffer, size_t length, size_t* moved = nullptr);
EncFileResult EncFile_Write(EncFile* file, const void* data, size_t length,
                            size_t* moved = nullptr);
// The new position, or -1. A position below 0 becomes 0. A compressed file stays where it is: any
// other position gives -1, except that a negative one starts it again.
int64_t EncFile_Seek(EncFile* file, int64_t offset, FileIOSeekOrigin origin);
int64_t EncFile_GetSize(const EncFile* file);  // before compression; -1 on failure
// What a file gains is zeros. A compressed file can only be emptied. The space that an encrypted
// file no longer needs stays with it.
[[nodiscard]] bool EncFile_Truncate(EncFile* file, int64_t size);
EncFileResult EncFile_Flush(EncFile* file);
// Flushes onto stable storage. A power cut on the way leaves a file that opens.
EncFileResult EncFile_Sync(EncFile* file);

bool EncFile_IsEncrypted(const EncFile* file);
// The file underneath. Whoever moves its position says so.
FileIODescriptor* EncFile_GetFileIODescriptor(EncFile* file);
void EncFile_InvalidateFilePosition(EncFile* file);

// Whether the file is a container: Success or BadMagic, or why it can't be read.
EncFileResult EncFile_IsEncryptedFile(const std::string& path);

// From the position of one file to that of the other.
EncFileResult EncFile_CopyData(EncFile* source, EncFile* destination, uint64_t count);
// Null keys stand for plain files. The copy isn't compressed. On failure there is none.
enum class EncFileOverwrite { No, Yes };
EncFileResult EncFile_CopyFile(const std::string& source, const CryptoKey* sourceKey,
                               const std::string& destination, const CryptoKey* destinationKey,
                               EncFileOverwrite overwrite);

// Changing a file's key, in two steps: Begin makes a copy under the new key next to the file, which
// Commit puts in its place. At every moment the path holds one of the two, whole. Abort, or letting
// the record go, deletes the copy.
struct EncFileRekey {
    EncFileRekey() = default;
    EncFileRekey(EncFileRekey&& other) noexcept { *this = std::move(other); }
    EncFileRekey& operator=(EncFileRekey&& other) noexcept {
        path.swap(other.path);
        temporaryPath.swap(other.temporaryPath);
        return *this;
    }
    ~EncFileRekey();

    std::string path;
    std::string temporaryPath;  // empty when there is no copy
};
EncFileResult EncFile_RekeyBegin(const std::string& path, const CryptoKey* oldKey,
                                 const CryptoKey* newKey, EncFileRekey* rekey);
EncFileResult EncFile_RekeyCommit(EncFileRekey* rekey);
void EncFile_RekeyAbort(EncFileRekey* rekey);
