// Object I/O through a disk's data key: sectors are encrypted on their way out, into a buffer of
// the request's own, and decrypted on their way in.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/objlib/objLib.h"

struct CryptoDataKey;

// Like ObjLib_Queue, to which a request goes unchanged when there is no key. `firstSector` is the
// number under which the request's first 512 bytes are encrypted. A write that ends inside a sector
// keeps the rest of that sector, and fails when it can't be read.
ObjLibError DiskLibEncryptedQueue(const std::shared_ptr<CryptoDataKey>& dataKey,
                                  ObjLibHandle handle, const ObjLibIORequest& request,
                                  uint64_t firstSector);
