// Encrypted object I/O. Every request goes through a buffer of whole sectors, so that the caller's
// memory never holds cipher text and is never changed by a write.
#include "lib/disklib/encryptedIO.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <vector>

#include "lib/crypto/cryptoDataKey.h"
#include "lib/disklib/sectorBuffer.h"
#include "lib/misc/containers/ioVector.h"

namespace {

constexpr size_t kSector = CRYPTO_SECTOR_SIZE;

struct Request {
    Request(const std::shared_ptr<CryptoDataKey>& dataKey, ObjLibHandle object,
            const ObjLibIORequest& request, uint64_t sector)
        : key(dataKey),
          handle(object),
          firstSector(sector),
          caller(request),
          entries(request.entries.begin(), request.entries.end()),
          paddedSize((request.size + kSector - 1) / kSector * kSector),
          buffer(paddedSize) {}

    const std::shared_ptr<CryptoDataKey> key;
    const ObjLibHandle handle;
    const uint64_t firstSector;
    const ObjLibIORequest caller;  // its list of entries is gone; `entries` is the copy
    const std::vector<iovec> entries;
    const uint64_t paddedSize;
    const DiskLibSectorBuffer buffer;
};

// In place, from byte `begin` of the buffer to its end.
ObjLibError Crypt(const Request& request, CryptoDirection direction, uint64_t begin) {
    for (uint64_t at = begin; at < request.paddedSize; at += kSector) {
        uint8_t* sector = request.buffer.Data() + at;
        if (CryptoDataKey_CryptSector(direction, request.key.get(),
                                      request.firstSector + at / kSector, sector,
                                      sector) != CryptoError::Success) {
            return ObjLib_MakeErrnoError(EIO);
        }
    }
    return OBJLIB_SUCCESS;
}

// From byte `begin` of the buffer to its end. Blocks when `done` is null.
ObjLibError Transfer(Request* request, bool write, uint64_t begin, ObjLibDoneFn done) {
    const iovec entry = {request->buffer.Data() + begin, request->paddedSize - begin};
    return ObjLib_Queue(request->handle, {.entries = {&entry, 1},
                                          .write = write,
                                          .offset = request->caller.offset + begin,
                                          .size = entry.iov_len,
                                          .id = request->caller.id,
                                          .done = done,
                                          .clientData = request});
}

bool EndsInsideSector(const Request& request) { return request.caller.size != request.paddedSize; }
uint64_t LastSector(const Request& request) { return request.paddedSize - kSector; }

// A last sector that the write covers only in part has been read into the buffer before.
ObjLibError EncryptForWrite(const Request& request) {
    if (EndsInsideSector(request)) {
        const ObjLibError error = Crypt(request, CryptoDirection::Decrypt, LastSector(request));
        if (ObjLib_Failed(error)) {
            return error;
        }
    }
    IOV_GatherToBuffer(request.entries, request.buffer.Data(), request.caller.size);
    return Crypt(request, CryptoDirection::Encrypt, 0);
}

ObjLibError DeliverRead(const Request& request) {
    const ObjLibError error = Crypt(request, CryptoDirection::Decrypt, 0);
    if (!ObjLib_Failed(error)) {
        IOV_ScatterFromBuffer(request.buffer.Data(), request.caller.size, request.entries);
    }
    return error;
}

// Beyond the end of the object there are no stored bytes to keep.
ObjLibError AcceptMissingTail(const Request& request, ObjLibError readResult) {
    uint64_t size = 0;
    if (!ObjLib_Failed(readResult) || ObjLib_Failed(ObjLib_GetSize(request.handle, &size)) ||
        size > request.caller.offset + LastSector(request)) {
        return readResult;
    }
    memset(request.buffer.Data() + LastSector(request), 0, kSector);
    return Crypt(request, CryptoDirection::Encrypt, LastSector(request));
}

void Done(void* clientData, uint32_t id, uint64_t bytes, ObjLibError error) {
    std::unique_ptr<Request> request(static_cast<Request*>(clientData));
    const ObjLibIORequest caller = request->caller;
    if (!caller.write && !ObjLib_Failed(error)) {
        error = DeliverRead(*request);
    }
    request.reset();
    caller.done(caller.clientData, id, std::min(bytes, caller.size), error);
}

void StartWrite(Request* request, ObjLibError error) {
    if (!ObjLib_Failed(error)) {
        error = EncryptForWrite(*request);
    }
    if (ObjLib_Failed(error)) {
        Done(request, request->caller.id, 0, error);
    } else {
        static_cast<void>(Transfer(request, true, 0, Done));
    }
}

void TailDone(void* clientData, uint32_t, uint64_t, ObjLibError error) {
    auto* request = static_cast<Request*>(clientData);
    StartWrite(request, AcceptMissingTail(*request, error));
}

ObjLibError RunBlocking(Request* request) {
    ObjLibError error = OBJLIB_SUCCESS;
    if (!request->caller.write) {
        error = Transfer(request, false, 0, nullptr);
        return ObjLib_Failed(error) ? error : DeliverRead(*request);
    }
    if (EndsInsideSector(*request)) {
        error =
            AcceptMissingTail(*request, Transfer(request, false, LastSector(*request), nullptr));
    }
    if (!ObjLib_Failed(error)) {
        error = EncryptForWrite(*request);
    }
    return ObjLib_Failed(error) ? error : Transfer(request, true, 0, nullptr);
}

}  // namespace

ObjLibError DiskLibEncryptedQueue(const std::shared_ptr<CryptoDataKey>& dataKey,
                                  ObjLibHandle handle, const ObjLibIORequest& request,
                                  uint64_t firstSector) {
    if (dataKey == nullptr) {
        return ObjLib_Queue(handle, request);
    }
    if (request.done == nullptr) {
        Request blocking(dataKey, handle, request, firstSector);
        return RunBlocking(&blocking);
    }
    auto* queued = new Request(dataKey, handle, request, firstSector);  // freed by Done
    if (!request.write) {
        static_cast<void>(Transfer(queued, false, 0, Done));
    } else if (EndsInsideSector(*queued)) {
        static_cast<void>(Transfer(queued, false, LastSector(*queued), TailDone));
    } else {
        StartWrite(queued, OBJLIB_SUCCESS);
    }
    return OBJLIB_PENDING;
}
