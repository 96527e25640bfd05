// The checkpoint of a migration: a file whose bytes go to the destination, or have come from the
// source. Small writes are gathered, and reads go ahead.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <vector>

#include "lib/checkpointdumper/dumper.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "management/migrate/migrateHosted.h"
#include "management/migrate/migrateInt.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"

namespace {

constexpr size_t kBufferBytes = 32 << 10;
constexpr size_t kPieceBytes = 16 << 10;

// While the buffer isn't empty, its bytes are contiguous in the stream from `offset` on, and there
// are at most kBufferBytes of them.
struct Stream {
    bool sends = false;
    std::vector<uint8_t> buffer;  // to be sent
    uint64_t offset = 0;          // of the buffer's first byte in the stream
};

Stream* StreamOf(const Dumper* dumper) {
    return static_cast<Stream*>(Dumper_GetStorageHandle(dumper));
}

// Sends 40000 bytes as pieces of 16384, 16384 and 7232, each with its own offset. A length of 0
// sends nothing and succeeds, so an empty buffer can be flushed. After a failure the earlier
// pieces have already gone out.
bool MigrateWrite(uint64_t offset, const uint8_t* data, size_t length) {
    for (size_t done = 0; done < length;) {
        const size_t piece = std::min(kPieceBytes, length - done);
        if (!MigrateHosted_WriteData(offset + done, data + done, piece)) {
            return false;
        }
        done += piece;
    }
    return true;
}

// The buffer is emptied after a failure too, so that closing doesn't send the same bytes again.
// The caller has to record the result.
bool Flush(Stream* stream) {
    const bool ok = MigrateWrite(stream->offset, stream->buffer.data(), stream->buffer.size());
    stream->buffer.clear();
    return ok;
}

bool Recorded(Dumper* dumper, const char* what, bool ok) {
    if (!ok) {
        Log("%s: %s failed\n", "MigrateDumperWrite", what);
        Dumper_SetError(dumper, EIO);
    }
    return ok;
}

bool MigrateDumperWrite(Dumper* dumper, const void* data, size_t count) {
    Stream* const stream = StreamOf(dumper);
    if (!stream->sends) {  // the mark of a state that has been used: the stream is used up anyway
        return true;
    }
    const uint64_t position = Dumper_GetPosition(dumper);
    const auto* const bytes = static_cast<const uint8_t*>(data);
    // Gathered bytes go out first when the new ones don't follow them directly or don't fit. With
    // 30000 bytes from offset 0, 2000 more at 30000 are added, while 3000 exceed the 2768 left:
    // the buffer is sent and starts again at 30000. The subtraction can't wrap, as the buffer
    // never exceeds its limit.
    if (!stream->buffer.empty() && (position != stream->offset + stream->buffer.size() ||
                                    count > kBufferBytes - stream->buffer.size())) {
        if (!Recorded(dumper, "MigrateDataFlush", Flush(stream))) {
            return false;
        }
    }
    // What can't fit even an empty buffer is sent directly. The step above has flushed by now, so
    // the bytes still leave in the order of the writes.
    if (count > kBufferBytes) {
        return Recorded(dumper, "MigrateWrite", MigrateWrite(position, bytes, count));
    }
    if (stream->buffer.empty()) {
        stream->offset = position;
    }
    stream->buffer.insert(stream->buffer.end(), bytes, bytes + count);
    return true;
}

bool MigrateDumperRead(Dumper* dumper, void* buffer, size_t count) {
    const uint64_t position = Dumper_GetPosition(dumper);
    // Fewer bytes than asked for count as an error, so a checkpoint that ends early isn't taken
    // for a complete one.
    if (MigrateHosted_ReadData(position, buffer, count) != count) {
        Log("%s: read error %d\n", __func__, EIO);
        Dumper_SetError(dumper, EIO);
        return false;
    }
    return true;
}

// Takes back the Stream that Migrate_Open allocated and frees it even when the flush fails. The
// last gathered bytes leave only here, so a save has succeeded only if its close has.
bool MigrateDumperClose(Dumper* dumper) {
    const std::unique_ptr<Stream> stream(StreamOf(dumper));
    return !stream->sends || Recorded(dumper, "MigrateDataFlush", Flush(stream.get()));
}

constexpr DumperStorageOps kStreamOps = {
    .close = MigrateDumperClose,
    .read = MigrateDumperRead,
    .write = MigrateDumperWrite,
    .errorText = [](uint64_t code) -> std::string {
        return Err_ErrnoToString(static_cast<int>(code));
    },
};

}  // namespace

// The returned Stream is the storage handle that StreamOf gets back. Only Create makes a stream
// that sends; any other access reads.
void* Migrate_Open(Dumper* dumper, const std::string&, DumperAccess access, void*) {
    if (!Migrate_InProgress()) {
        Log("%s: migration ID not set\n", __func__);
        return nullptr;
    }
    const bool sends = access == DumperAccess::Create;
    Log("%s: %s\n", __func__, sends ? "Migrating to" : "Restoring from");
    Dumper_SetStorageOps(dumper, &kStreamOps);
    return new Stream{.sends = sends};
}

// Has work only at the source. At the destination the connection has put the guest's memory in its
// place as it came in, so this step is done at once.
int32_t Checkpoint_TransferMemoryMigrate(CheckpointState*) {
    const bool ok = !Checkpoint_IsSaving() || MigrateHosted_SendMemory(Migrate_ShowProgress);
    return ok ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}
