// The back-end "encobj": an object that is encrypted sector by sector inside another one, and can
// be read and written anywhere. Integers are little-endian.
//
//     offset        length
//     0             8        "ENCOBJBE"
//     8             4        version: 1
//     12            8        data offset: the key safe's end, rounded up to a block
//     20            8        size of the contents
//     28            8        size of the key safe, its NUL included
//     36            4        what the object holds: an index of kKindNames
//     4096                   the key safe, as text
//     data offset            the contents, in whole blocks
//
// A sector is encrypted under its number in the inner object. One that is stored as zeros was never
// written, and reads as zeros.
//
// A write reads and rewrites the blocks at its edges without a lock, so requests on one object must
// not overlap. They block, and have a single entry.
#include <algorithm>
#include <cstring>

#include "lib/crypto/cryptoDataKey.h"
#include "lib/crypto/cryptoRandom.h"
#include "lib/file/file.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/objlib/objLibInt.h"

namespace {

constexpr uint64_t kMagic = 0x45424a424f434e45;
constexpr uint32_t kVersion = 1;
constexpr uint64_t kBlockBytes = 4096;
constexpr uint64_t kKeySafeOffset = kBlockBytes;
constexpr uint64_t kMaxHeaderBytes = 10 << 20;
constexpr uint64_t kMaxSize = INT64_MAX - 2 * kMaxHeaderBytes;
constexpr uint32_t kUpdateFlags = FIO_READ | FIO_WRITE | FIO_SYNC;

enum HeaderOffset : size_t {
    kMagicAt = 0,
    kVersionAt = 8,
    kDataOffsetAt = 12,
    kSizeAt = 20,
    kKeySafeSizeAt = 28,
    kKindAt = 36,
};

// They are also the extensions of the files that hold such things.
constexpr std::string_view kKindNames[] = {"unknown", "generic", "vmem", "vmss",
                                           "vmsn",    "nvram",   "vmfd"};
constexpr uint32_t kGenericKind = 1;

struct Header {
    uint64_t dataOffset = 0;
    uint64_t size = 0;
    uint32_t kind = 0;
    std::vector<uint8_t> keySafe;
};

struct EncObject : ObjLibObject {
    OwnedObject inner;
    Header header;
    std::shared_ptr<CryptoDataKey> dataKey;
};

EncObject& AsEnc(ObjLibObject* object) { return *static_cast<EncObject*>(object); }
ObjLibHandle InnerOf(ObjLibObject* object) { return AsEnc(object).inner.Get(); }
std::string InnerPath(const std::string& uri) {
    return ObjLib_StripPrefix(objLibEncObjBackend, uri);
}

constexpr uint64_t RoundDown(uint64_t bytes) { return bytes / kBlockBytes * kBlockBytes; }
constexpr uint64_t RoundUp(uint64_t bytes) { return RoundDown(bytes + kBlockBytes - 1); }

// Logs a failure, with its text and number behind `what`, and passes the result on.
ObjLibError Report(ObjLibError error, const char* caller, const char* what) {
    if (ObjLib_Failed(error) && error != OBJLIB_PENDING && error != OBJLIB_ASYNC) {
        Log("OBJLIB-encObjBE : %s: %s: %s (%lu).\n", caller, what, ObjLib_Err2String(error), error);
    }
    return error;
}

// ---- The header ---------------------------------------------------------------------------------

ObjLibError EncObjReadHeader(ObjLibHandle inner, Header* header) {
    uint8_t block[kBlockBytes];
    ObjLibError error = ObjLib_Read(inner, block, sizeof block, 0);
    if (ObjLib_Failed(error)) {
        Log("%s: Failed to read from object.\n", __func__);
        return error;
    }
    const auto magic = LoadLittleEndian<uint64_t>(block + kMagicAt);
    const auto version = LoadLittleEndian<uint32_t>(block + kVersionAt);
    const auto keySafeSize = LoadLittleEndian<uint64_t>(block + kKeySafeSizeAt);
    header->dataOffset = LoadLittleEndian<uint64_t>(block + kDataOffsetAt);
    header->size = LoadLittleEndian<uint64_t>(block + kSizeAt);
    header->kind = LoadLittleEndian<uint32_t>(block + kKindAt);
    if (magic != kMagic) {
        Log("OBJLIB-encObjBE :%s: Wrong header magic number: (%lu). This does not look like an "
            "encrypted file.\n",
            __func__, magic);
    } else if (version != kVersion) {
        Log("OBJLIB-encObjBE :%s: EncObj version mismatch: (%d != %d).\n", __func__, version,
            kVersion);
    } else if (header->dataOffset < kKeySafeOffset + kBlockBytes ||
               header->dataOffset > kMaxHeaderBytes || header->dataOffset % kBlockBytes != 0) {
        Log("OBJLIB-encObjBE :%s: Invalid data start offset in the header: (%lu).\n", __func__,
            header->dataOffset);
    } else if (keySafeSize == 0 || keySafeSize > header->dataOffset - kKeySafeOffset) {
        Log("OBJLIB-encObjBE :%s: Invalid key safe size in the header: (%lu).\n", __func__,
            keySafeSize);
    } else if (header->size <= kMaxSize) {
        header->keySafe.resize(RoundUp(keySafeSize));
        error = ObjLib_Read(inner, header->keySafe.data(), header->keySafe.size(), kKeySafeOffset);
        header->keySafe.resize(keySafeSize);
        if (ObjLib_Failed(error)) {
            Log("%s: Failed to read keysafe blob.\n", __func__);
        }
        return error;
    }
    return OBJLIB_ENCOBJ_FAILED;
}

// The key safe is the only way to the data, so it isn't rewritten for a change of size.
enum class WithKeySafe { No, Yes };

ObjLibError EncObjWriteHeader(ObjLibHandle inner, const Header& header, WithKeySafe with) {
    std::vector<uint8_t> bytes(with == WithKeySafe::Yes ? header.dataOffset : kBlockBytes);
    StoreLittleEndian(&bytes[kMagicAt], kMagic);
    StoreLittleEndian(&bytes[kVersionAt], kVersion);
    StoreLittleEndian(&bytes[kDataOffsetAt], header.dataOffset);
    StoreLittleEndian(&bytes[kSizeAt], header.size);
    StoreLittleEndian<uint64_t>(&bytes[kKeySafeSizeAt], header.keySafe.size());
    StoreLittleEndian(&bytes[kKindAt], header.kind);
    if (with == WithKeySafe::Yes) {
        std::ranges::copy(header.keySafe, &bytes[kKeySafeOffset]);
    }
    const ObjLibError error = ObjLib_Write(inner, bytes.data(), bytes.size(), 0);
    if (ObjLib_Failed(error)) {
        Log("%s: Failed to write to object.\n", __func__);
    }
    return error;
}

ObjLibError SetSize(ObjLibHandle inner, Header* header, uint64_t size) {
    const uint64_t previous = std::exchange(header->size, size);
    const ObjLibError error = EncObjWriteHeader(inner, *header, WithKeySafe::No);
    if (ObjLib_Failed(error)) {
        header->size = previous;
    }
    return Report(error, __func__, "Could not write header");
}

// The header never claims more than the inner object holds.
ObjLibError EncObjResize(ObjLibHandle inner, Header* header, uint64_t size) {
    if (size > kMaxSize) {
        return OBJLIB_INVALID;
    }
    const bool shrinks = size < header->size;
    if (shrinks) {
        if (const ObjLibError error = SetSize(inner, header, size); ObjLib_Failed(error)) {
            return error;
        }
    }
    const ObjLibError error = ObjLib_Truncate(inner, header->dataOffset + RoundUp(size));
    if (ObjLib_Failed(error)) {
        Warning("OBJLIB-encObjBE :%s: Failed to truncate object: %s (%lu)\n", __func__,
                ObjLib_Err2String(error), error);
        return shrinks ? OBJLIB_SUCCESS : error;
    }
    return shrinks ? OBJLIB_SUCCESS : SetSize(inner, header, size);
}

ObjLibError OpenInner(const char* caller, const ObjLibOpenParams& params, OwnedObject* inner,
                      Header* header) {
    const ObjLibError error =
        Report(ObjLib_Open(params, inner->Out()), caller, "Failed to open object");
    return ObjLib_Failed(error)
               ? error
               : Report(EncObjReadHeader(inner->Get(), header), caller, "Could not read header");
}

// ---- The contents -------------------------------------------------------------------------------

// In place. `position` is that of the blocks in the contents.
ObjLibError EncObjCryptoBlock(const EncObject& object, CryptoDirection direction, uint64_t position,
                              std::span<uint8_t> blocks) {
    for (size_t done = 0; done < blocks.size(); done += CRYPTO_SECTOR_SIZE) {
        uint8_t* const sector = &blocks[done];
        if (direction == CryptoDirection::Decrypt &&
            std::all_of(sector, sector + CRYPTO_SECTOR_SIZE, [](uint8_t b) { return b == 0; })) {
            continue;
        }
        const uint64_t number = (object.header.dataOffset + position + done) / CRYPTO_SECTOR_SIZE;
        const CryptoError error =
            CryptoDataKey_CryptSector(direction, object.dataKey.get(), number, sector, sector);
        if (error != CryptoError::Success) {
            Log("%s: Failed to encrypt/decrypt block: %s.\n", __func__,
                CryptoError_ToString(error));
            return OBJLIB_ENCOBJ_FAILED;
        }
    }
    return OBJLIB_SUCCESS;
}

// Blocks behind the end of the contents are left as they are.
ObjLibError ReadBlocks(const EncObject& object, uint64_t position, std::span<uint8_t> blocks) {
    if (position >= object.header.size) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = Report(ObjLib_Read(object.inner.Get(), blocks.data(), blocks.size(),
                                                 object.header.dataOffset + position),
                                     __func__, "Failed to read object data");
    return ObjLib_Failed(error)
               ? error
               : EncObjCryptoBlock(object, CryptoDirection::Decrypt, position, blocks);
}

ObjLibError ReadContents(const EncObject& object, uint64_t offset, std::span<uint8_t> data) {
    const uint64_t start = RoundDown(offset);
    if (start == offset && data.size() % kBlockBytes == 0) {
        return ReadBlocks(object, offset, data);
    }
    std::vector<uint8_t> blocks(RoundUp(offset + data.size()) - start);
    const ObjLibError error = ReadBlocks(object, start, blocks);
    if (!ObjLib_Failed(error)) {
        std::copy_n(&blocks[offset - start], data.size(), data.begin());
    }
    return error;
}

ObjLibError WriteContents(const EncObject& object, uint64_t offset, std::span<const uint8_t> data) {
    const uint64_t start = RoundDown(offset);
    const uint64_t end = offset + data.size();
    std::vector<uint8_t> blocks(RoundUp(end) - start);
    ObjLibError error = OBJLIB_SUCCESS;
    if (start != offset) {
        error = ReadBlocks(object, start, std::span(blocks).first(kBlockBytes));
    }
    if (!ObjLib_Failed(error) && end % kBlockBytes != 0 && RoundDown(end) >= offset) {
        error = ReadBlocks(object, RoundDown(end), std::span(blocks).last(kBlockBytes));
    }
    if (!ObjLib_Failed(error)) {
        std::ranges::copy(data, &blocks[offset - start]);
        error = EncObjCryptoBlock(object, CryptoDirection::Encrypt, start, blocks);
    }
    return ObjLib_Failed(error)
               ? error
               : Report(ObjLib_Write(object.inner.Get(), blocks.data(), blocks.size(),
                                     object.header.dataOffset + start),
                        __func__, "Failed to write object");
}

// A truncation leaves old bytes behind the end, in the last block. They must not come back when the
// contents grow to `size`.
ObjLibError ClearTail(const EncObject& object, uint64_t size) {
    const uint64_t end = object.header.size;
    const std::vector<uint8_t> zeros(size > end ? std::min(size, RoundUp(end)) - end : 0);
    return zeros.empty() ? OBJLIB_SUCCESS : WriteContents(object, end, zeros);
}

// ---- Open objects -------------------------------------------------------------------------------

ObjLibError EncObjBEOpen(const ObjLibOpenParams& params, std::unique_ptr<ObjLibObject>* object) {
    ObjLibOpenParams innerParams = params;
    innerParams.path = InnerPath(params.path);
    innerParams.flags |= FIO_READ;
    innerParams.keyRing = nullptr;
    auto opened = std::make_unique<EncObject>();
    if (const ObjLibError error = OpenInner(__func__, innerParams, &opened->inner, &opened->header);
        ObjLib_Failed(error)) {
        return error;
    }
    const auto* const text = reinterpret_cast<const char*>(opened->header.keySafe.data());
    std::shared_ptr<const CryptoKey> key;
    const KeySafeError error =
        KeySafe_ImportAndUnlock(nullptr, {text, strnlen(text, opened->header.keySafe.size())},
                                params.keyRing, nullptr, &key);
    if (error != KeySafeError::Success) {
        Log("OBJLIB-encObjBE :%s: Failed to unseal keySafe: %s (%d).\n", __func__,
            KeySafe_Err2String(error), static_cast<int>(error));
        return OBJLIB_ENCOBJ_FAILED;
    }
    const std::vector<uint8_t> iv(CryptoCipher_GetBlockSize(CryptoKey_GetCipher(key.get())));
    opened->dataKey = CryptoDataKey_Create(key.get(), iv);
    if (opened->dataKey == nullptr) {
        return OBJLIB_ENCOBJ_FAILED;
    }
    *object = std::move(opened);
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEClose(ObjLibObject* object) {
    return Report(AsEnc(object).inner.Close(), __func__, "Could not close object handle");
}

ObjLibError EncObjBEQueue(ObjLibObject* object, const ObjLibIORequest& request) {
    if (request.done != nullptr || request.entries.size() != 1 ||
        request.entries[0].iov_len != request.size) {
        Log("OBJLIB-encObjBE : %s: EncObj backend does not support asynchronous operations\n",
            __func__);
        return OBJLIB_INVALID;
    }
    EncObject& enc = AsEnc(object);
    const uint64_t limit = request.write ? kMaxSize : enc.header.size;
    if (request.offset > limit || request.size > limit - request.offset) {
        return request.write ? OBJLIB_WRITE_EOF
                             : Report(OBJLIB_READ_EOF, __func__, "Failed to read");
    }
    const std::span data(static_cast<uint8_t*>(request.entries[0].iov_base), request.size);
    if (data.empty()) {
        return OBJLIB_SUCCESS;
    }
    if (!request.write) {
        return ReadContents(enc, request.offset, data);
    }
    ObjLibError error = ClearTail(enc, request.offset);
    if (!ObjLib_Failed(error)) {
        error = WriteContents(enc, request.offset, data);
    }
    const uint64_t end = request.offset + request.size;
    return !ObjLib_Failed(error) && end > enc.header.size
               ? SetSize(enc.inner.Get(), &enc.header, end)
               : error;
}

ObjLibError EncObjBETruncate(ObjLibObject* object, uint64_t size) {
    EncObject& enc = AsEnc(object);
    const ObjLibError error = ClearTail(enc, size);
    return Report(ObjLib_Failed(error) ? error : EncObjResize(enc.inner.Get(), &enc.header, size),
                  __func__, "Failed to truncate");
}

ObjLibError EncObjBEGetAllocSize(ObjLibObject* object, uint32_t flags, ObjLibSizeInfo* sizes) {
    const ObjLibError error = (flags & OBJLIB_SIZE_LOGICAL_ONLY) != 0
                                  ? OBJLIB_SUCCESS
                                  : ObjLib_GetAllocSize(InnerOf(object), flags, sizes);
    sizes->logicalBytes = AsEnc(object).header.size;
    return Report(error, __func__, "Failed to get object size");
}

ObjLibError EncObjBESetWrappedHandle(ObjLibObject* object, ObjLibHandle inner) {
    AsEnc(object).inner.Take();
    AsEnc(object).inner = OwnedObject(inner);
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEGetWrappedHandle(ObjLibObject* object, ObjLibHandle* inner) {
    *inner = InnerOf(object);
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEGetEncryptionKey(ObjLibObject* object, std::span<const uint8_t>* key,
                                     std::string_view* cipherName) {
    const CryptoDataKey* const dataKey = AsEnc(object).dataKey.get();
    *key = CryptoKey_GetKeyData(CryptoDataKey_GetKey(dataKey));
    *cipherName = CryptoCipher_GetName(CryptoDataKey_GetCipher(dataKey));
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEGetDataOffset(ObjLibObject* object, uint64_t* offset) {
    *offset = AsEnc(object).header.dataOffset;
    return OBJLIB_SUCCESS;
}

// Calls that are the inner object's business, with their arguments unchanged.
template <auto call, typename... Arguments>
ObjLibError PassOn(ObjLibObject* object, Arguments... arguments) {
    return call(InnerOf(object), arguments...);
}

// The same for requests that name the type which they are meant for.
template <auto call, typename Request>
ObjLibError PassOnRetyped(ObjLibObject* object, Request* request) {
    const ObjLibError error =
        ObjLib_GetObjTypeFromHandle(InnerOf(object), &request->extParams.type);
    return ObjLib_Failed(error) ? error : call(InnerOf(object), request);
}

ObjLibError EncObjBERevertSnapshot(ObjLibObject* object, ObjLibObject* snapshot,
                                   uint64_t argument) {
    return ObjLib_RevertSnapshot(InnerOf(object), InnerOf(snapshot), argument);
}

ObjLibError EncObjBEGetAllocatedBitmap(ObjLibObject* object, uint64_t offset, uint64_t length,
                                       uint64_t chunkSize, BitVector* bitmap) {
    return ObjLib_GetAllocatedBitmap(InnerOf(object), AsEnc(object).header.dataOffset + offset,
                                     length, chunkSize, bitmap);
}

// ---- Objects by name ----------------------------------------------------------------------------

ObjLibError SealNewKey(const KeySafeUserRing* ring, std::vector<uint8_t>* keySafe) {
    std::shared_ptr<const CryptoKey> key;
    KeySafe safe;
    SecretText text;
    // Nobody could ever open a safe that is sealed for an empty ring.
    KeySafeError error = ring != nullptr && !ring->entries.empty()
                             ? KeySafe_Seal(*ring, &key, &safe)
                             : KeySafeError::NeedKey;
    if (error == KeySafeError::Success) {
        error = KeySafe_Export(safe, &text);
    }
    if (error != KeySafeError::Success) {
        Log("OBJLIB-encObjBE :%s: Failed to seal keySafe: %s (%d).\n", "EncObjBECreate",
            KeySafe_Err2String(error), static_cast<int>(error));
        return OBJLIB_ENCOBJ_FAILED;
    }
    const std::string_view view = text;
    keySafe->assign(view.begin(), view.end());
    keySafe->push_back('\0');
    return OBJLIB_SUCCESS;
}

uint32_t KindOfPath(std::string_view path) {
    const auto found = std::ranges::find(kKindNames, path.substr(path.rfind('.') + 1));
    return found != std::end(kKindNames) ? found - kKindNames : kGenericKind;
}

ObjLibError Format(const ObjLibOpenParams& params, const Header& header) {
    OwnedObject inner;
    ObjLibError error =
        Report(ObjLib_Open(params, inner.Out()), "EncObjBECreate", "Failed to open object");
    // What a reused object held goes first: under the new key it would read as noise.
    if (!ObjLib_Failed(error)) {
        error = ObjLib_Truncate(inner.Get(), 0);
    }
    if (!ObjLib_Failed(error)) {
        error = ObjLib_Truncate(inner.Get(), header.dataOffset + RoundUp(header.size));
    }
    if (!ObjLib_Failed(error)) {
        error = Report(EncObjWriteHeader(inner.Get(), header, WithKeySafe::Yes), "EncObjBECreate",
                       "Failed to write EncObj header data");
    }
    return ObjLib_Failed(error) ? error : inner.Close();
}

ObjLibError EncObjBECreate(ObjLibCreateParams* params) {
    if (params->extParams.requestedId) {
        return OBJLIB_UNSUPPORTED;
    }
    ObjLibCreateParams inner = *params;
    inner.extParams.keyRing = nullptr;
    inner.extParams.type = ObjLibTypeOfPath(params->path);
    if (inner.extParams.type == OBJTYPE_ENCOBJ || params->size > kMaxSize) {
        return OBJLIB_INVALID;
    }
    const bool exists = ObjLib_Exists(params->path);
    if (exists && params->action == FIO_ACT_OPEN_CREATE) {
        return OBJLIB_SUCCESS;
    }
    Header header = {.size = params->size, .kind = KindOfPath(params->path)};
    ObjLibError error = SealNewKey(params->extParams.keyRing, &header.keySafe);
    if (ObjLib_Failed(error)) {
        return error;
    }
    header.dataOffset = kKeySafeOffset + RoundUp(header.keySafe.size());
    inner.size = header.dataOffset + RoundUp(header.size);
    if (!exists || params->action != FIO_ACT_CREATE_EMPTY) {
        error = Report(ObjLib_Create(&inner), __func__, "Cannot create the requested object");
        if (ObjLib_Failed(error)) {
            return error;
        }
    }
    ObjLibOpenParams open = {
        .path = inner.path, .flags = kUpdateFlags, .objClass = inner.extParams.objClass};
    File_GetPathName(params->path, &open.directory, nullptr);
    if (error = Format(open, header); !ObjLib_Failed(error)) {
        params->path = inner.path;
    } else if (!exists) {
        static_cast<void>(ObjLib_Unlink(inner.path, 0, open.directory));
    }
    return error;
}

// The key is destroyed first, so that what the host keeps of the object can't be decrypted.
ObjLibError EncObjBEUnlink(const std::string& uri, uint32_t flags, const std::string& directory) {
    const std::string path = InnerPath(uri);
    OwnedObject inner;
    Header header;
    ObjLibError error =
        OpenInner(__func__, {.path = path, .flags = kUpdateFlags, .objClass = OBJCLASS_GENERIC},
                  &inner, &header);
    if (ObjLib_Failed(error)) {
        return error;
    }
    if (const CryptoError shredded = CryptoRandom_GetBytes(header.keySafe);
        shredded != CryptoError::Success) {
        Log("%s: Failed to shred keySafeBlob: %s.\n", __func__, CryptoError_ToString(shredded));
        return OBJLIB_ENCOBJ_FAILED;
    }
    error = Report(EncObjWriteHeader(inner.Get(), header, WithKeySafe::Yes), __func__,
                   "Could not Write header");
    if (!ObjLib_Failed(error)) {
        error = Report(inner.Close(), __func__, "Could not close object handle");
    }
    return ObjLib_Failed(error)
               ? error
               : Report(ObjLib_Unlink(path, flags, directory), __func__, "Could not unlink object");
}

ObjLibError EncObjBETruncateByObjID(const std::string& uri, uint64_t size, ObjLibClass objClass) {
    OwnedObject inner;
    Header header;
    ObjLibError error =
        OpenInner(__func__, {.path = InnerPath(uri), .flags = kUpdateFlags, .objClass = objClass},
                  &inner, &header);
    if (!ObjLib_Failed(error)) {
        error = Report(EncObjResize(inner.Get(), &header, size), __func__, "Failed to truncate");
    }
    return ObjLib_Failed(error) ? error : inner.Close();
}

ObjLibError EncObjBEGenerateURI(const std::string&, const std::string& uuid, std::string* uri) {
    if (uuid.empty()) {
        Log("OBJLIB-encObjBE : %s: Failed to generate URI. Bad arguments.\n", __func__);
        return OBJLIB_INVALID;
    }
    *uri = ObjLib_GetURIPrefix(OBJTYPE_ENCOBJ) + uuid;
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEGetExtParams(const std::string& uri, const std::string& directory,
                                 ObjLibExtParams* params) {
    const std::string path = InnerPath(uri);
    OwnedObject inner;
    Header header;
    ObjLibError error =
        OpenInner(__func__, {.path = path, .objClass = params->objClass}, &inner, &header);
    if (ObjLib_Failed(error)) {
        return error;
    }
    if (header.kind >= std::size(kKindNames)) {
        Log("OBJLIB-encObjBE : %s: Invalid encobj type.\n", __func__);
        return OBJLIB_INVALID;
    }
    if (const auto add = ObjLib_GetOps(ObjLibTypeOfPath(path)).getExtParams) {
        if (error = add(path, directory, params); ObjLib_Failed(error)) {
            Log("OBJLIB-encObjBE :%s: Failed to GetExtParams '%s'\n", __func__, path.c_str());
            return error;
        }
    }
    params->extensions["encobj.objType"] = kKindNames[header.kind];
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBESetExtParams(const std::string& uri, uint32_t fields,
                                 const ObjLibExtParams& params,
                                 const ObjLibExtensions* backendParams,
                                 const ObjLibSetCompletion* completion, MsgList* messages) {
    return Report(
        ObjLib_SetExtParams(InnerPath(uri), fields, params, backendParams, completion, messages),
        __func__, "Could not SetExtParams");
}

constexpr ObjLibBEOps kOps = {
    .create = EncObjBECreate,
    .open = EncObjBEOpen,
    .close = EncObjBEClose,
    .queue = EncObjBEQueue,
    .ioctl = PassOn<ObjLib_Ioctl, const ObjLibIoctlRequest&>,
    .wait = [](ObjLibObject* object,
               std::span<const uint32_t> ids) { return ObjLib_Wait(InnerOf(object), ids); },
    .truncate = EncObjBETruncate,
    .getAllocSize = EncObjBEGetAllocSize,
    .isHandleAsync = PassOn<ObjLib_IsHandleAsync>,
    .sync = PassOn<ObjLib_Sync>,
    .startSync = PassOn<ObjLib_StartSync, ObjLibDoneFn, void*>,
    .countFailedSyncs = PassOn<ObjLib_CountFailedSyncs, uint64_t*>,
    .forceSyncMode = PassOn<ObjLib_ForceSyncMode>,
    .getBlockSizes = PassOn<ObjLib_GetBlockSizes>,
    .setOpenFlags = PassOn<ObjLib_SetOpenFlags>,
    .setWrappedHandle = EncObjBESetWrappedHandle,
    .getWrappedHandle = EncObjBEGetWrappedHandle,
    .getEncryptionKey = EncObjBEGetEncryptionKey,
    .getDataOffset = EncObjBEGetDataOffset,
    .clone = PassOnRetyped<ObjLib_Clone>,
    .prepareSnapshot = PassOnRetyped<ObjLib_PrepareSnapshot>,
    .snapshot = PassOnRetyped<ObjLib_Snapshot>,
    .revertSnapshot = EncObjBERevertSnapshot,
    .getAllocatedBitmap = EncObjBEGetAllocatedBitmap,
    .unlink = EncObjBEUnlink,
    .truncateByObjID = EncObjBETruncateByObjID,
    .supportsSize = [](const std::string&, uint64_t) { return OBJLIB_UNSUPPORTED; },
    .generateURI = EncObjBEGenerateURI,
    .getExtParams = EncObjBEGetExtParams,
    .setExtParams = EncObjBESetExtParams,
};

constexpr const char* kCapabilities[] = {"namespaceFileNeeded", "snapshotPrepare", "SMPFTCapable"};

}  // namespace

const ObjLibBackend objLibEncObjBackend = {
    .name = "encobj",
    .ops = &kOps,
    .capabilities = kCapabilities,
};
