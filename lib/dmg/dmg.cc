// The map of extents, reads, and the cache of extents that have been decompressed.
#include "lib/dmg/dmg.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/cdromlib/adc.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/panic/panic.h"
#include "lib/plist/propertyList.h"

namespace {

constexpr uint64_t kSectorBytes = 512;
constexpr uint64_t kTrailerBytes = 512;
// Also the limit on extents being decompressed at once; further parts queue in DMGImage::waiting.
// With ReadMap's limit of 7,456,540 bytes an extent, the eight data buffers take at most
// 59,652,320 bytes.
constexpr size_t kCachedExtents = 8;

// Values as they stand in the file. AppendExtent casts the raw number and refuses other values,
// unless the piece has no sectors.
enum class DMGExtentKind : uint32_t {
    Zero = 0x00000000,
    Stored = 0x00000001,
    Unused = 0x00000002,  // reads as zeros too
    ADC = 0x80000004,
    Zlib = 0x80000005,
};

bool IsCompressed(DMGExtentKind kind) {
    return kind == DMGExtentKind::ADC || kind == DMGExtentKind::Zlib;
}

// A piece of the disc, in bytes. Its size on the disc isn't stored: BytesOf takes it from the
// start of the next extent. `fileOffset` counts from the start of the file, not of the data fork.
struct Extent {
    DMGExtentKind kind;
    uint64_t discOffset;
    uint64_t fileOffset;
    uint64_t fileBytes;
};

// One DMG_Read call, shared by its parts. It is allocated there and deleted by the Finish that
// brings `pending` to 0. An error in one part stays in `status` whatever the others return.
struct Request {
    uint32_t pending = 1;  // parts, and the call itself
    DMGStatus status = DMG_OK;
    DMGDoneFn done;
    void* data;
};

// What a request wants of one extent.
struct Part {
    Request* request;
    const Extent* extent;
    uint64_t offset;  // into the extent
    std::span<uint8_t> buffer;
};

// Drops one count. A read over two extents counts 1, 2, 3 and needs three calls: one for each part
// and one from DMG_Read itself.
void Finish(Request* request, DMGStatus status) {
    if (status != DMG_OK) {
        request->status = status;
    }
    if (--request->pending == 0) {
        // Copied and deleted before the callback, which may start another read, so nothing here
        // touches the request afterwards.
        const Request finished = *request;
        delete request;
        finished.done(finished.data, finished.status);
    }
}

}  // namespace

struct DMGImage {
    // In one of three states: empty (`extent` is null), loading (`busy`, with parts in `waiting`),
    // or filled (`extent` set and not busy). Its address is the client data of the file read, from
    // which `image` leads back, so entries must not move.
    struct CacheEntry {
        DMGImage* image;
        const Extent* extent = nullptr;
        bool busy = false;  // being decompressed; else it has the extent's data
        uint64_t lastUse = 0;
        std::vector<Part> waiting;
        std::unique_ptr<uint8_t[]> compressed;
        std::unique_ptr<uint8_t[]> data;  // of the largest extent's size
    };

    AIOHandle* file;
    // By offset, without gaps. The last one has no bytes and ends the disc.
    std::vector<Extent> extents;
    // Fixed once the map is read. Each entry's data buffer has this size, so an entry can take any
    // compressed extent.
    uint64_t largestBytes = 0;  // of a compressed extent, before or after
    // A clock for the cache: each use of an entry stamps it with the next number, and the lowest
    // number is replaced first.
    uint64_t useCount = 0;
    // Raised before a read is queued and lowered in its completion. DMG_Drain waits for it to
    // reach 0.
    uint32_t numReads = 0;  // from the file, in flight
    std::array<CacheEntry, kCachedExtents> cache;
    std::deque<Part> waiting;  // while all of the cache is busy
};

namespace {

// Looks at the next element of the vector, so it must get a reference into `extents`, not a copy,
// and not the closing one.
uint64_t BytesOf(const Extent& extent) { return (&extent + 1)->discOffset - extent.discOffset; }

// ---- Opening -----------------------------------------------------------------------------------

bool ReadNow(AIOHandle* file, uint64_t offset, std::span<uint8_t> data) {
    const iovec entry = {data.data(), data.size()};
    return AIOMgr_Queue(
               file,
               {.entries = {&entry, 1}, .write = false, .offset = offset, .size = data.size()}) ==
           AIOMGR_SUCCESS;
}

struct Fork {
    uint64_t offset;
    uint64_t bytes;

    // Compares by subtraction, since at + length could wrap around. With 100 bytes, 10 at 90 fit
    // and 20 at 90 don't, because 20 > 100 - 90.
    bool Holds(uint64_t at, uint64_t length) const { return at <= bytes && length <= bytes - at; }
};

// The last extent is a placeholder that marks where the disc ends so far, and a piece must begin
// exactly there. The piece takes its place and a new placeholder follows. After 8 sectors at 0 it
// stands at 4096, so the next piece must start at sector 8.
bool AppendExtent(DMGImage* image, const uint8_t* chunk, uint64_t firstSector, uint64_t dataOffset,
                  const Fork& dataFork) {
    constexpr const char* kName = "DMGAppendPartition";
    constexpr uint64_t kMostSectors = INT64_MAX / kSectorBytes;
    const auto field = [&](size_t offset) { return LoadBigEndian<uint64_t>(chunk + offset); };
    const uint64_t first = firstSector + field(8), sectors = field(16);
    uint64_t& size = image->extents.back().discOffset;
    // The first test catches a sum that wrapped around, the second keeps the multiplication by 512
    // from overflowing, and the third refuses gaps and overlaps.
    if (first < firstSector || first > kMostSectors || first * kSectorBytes != size) {
        Log("%s: Inconsistent extent offset in disk (mapped %lu extent %lu).\n", kName, size,
            first * kSectorBytes);
        return false;
    }
    // A piece without sectors adds nothing, so its kind and its place in the file aren't looked
    // at.
    if (sectors == 0) {
        return true;
    }
    const auto kind = static_cast<DMGExtentKind>(LoadBigEndian<uint32_t>(chunk));
    if (!IsCompressed(kind) && kind != DMGExtentKind::Zero && kind != DMGExtentKind::Stored &&
        kind != DMGExtentKind::Unused) {
        Log("%s: Unhandled extent type 0x%08X.\n", kName, static_cast<uint32_t>(kind));
        return false;
    }
    const uint64_t offset = dataOffset + field(24), length = field(32);
    // Again a test for a wrapped sum first. The range must lie in the data fork even for kinds
    // that read as zeros.
    if (offset < dataOffset || !dataFork.Holds(offset, length)) {
        Log("%s: Extent %lu+%lu outside of extent size %lu\n", kName, offset, length,
            dataFork.bytes);
        return false;
    }
    // `first` is at most kMostSectors by now, so the subtraction can't wrap, and the end of the
    // disc stays within INT64_MAX.
    if (sectors > kMostSectors - first) {
        Log("%s: Extent size in partition %lu too large.\n", kName, sectors);
        return false;
    }
    // Takes both the compressed and the decompressed size, so that the one limit in ReadMap bounds
    // both buffers.
    if (IsCompressed(kind)) {
        image->largestBytes = std::max({image->largestBytes, length, sectors * kSectorBytes});
    }
    // Worked out before push_back, which may move the vector and leave the reference `size`
    // dangling.
    const uint64_t end = size + sectors * kSectorBytes;
    image->extents.back() = {kind, size, dataFork.offset + offset, length};
    image->extents.push_back({DMGExtentKind::Zero, end, 0, 0});
    return true;
}

bool AppendPartition(DMGImage* image, const CFData& table, const Fork& dataFork) {
    constexpr const char* kName = "DMGAppendPartition";
    constexpr size_t kHeaderBytes = 204, kChunkBytes = 40;
    // The fixed fields read below end at byte 204, so this must come before them.
    if (table.size() < kHeaderBytes) {
        Log("%s: Partition allocated size %lu too small for its header.\n", kName, table.size());
        return false;
    }
    if (memcmp(table.data(), "mish", 4) != 0) {
        Log("%s: Invalid partition header signature 0x%08X.\n", kName,
            LoadBigEndian<uint32_t>(table.data()));
        return false;
    }
    const auto count = LoadBigEndian<uint32_t>(&table[200]);
    // Divides instead of multiplying the count from the file. A table of 284 bytes has room for
    // (284 - 204) / 40 = 2 pieces.
    if (count > (table.size() - kHeaderBytes) / kChunkBytes) {
        Log("%s: Partition allocated size %lu too small for its extents.\n", kName, table.size());
        return false;
    }
    for (uint32_t i = 0; i < count; i++) {
        if (!AppendExtent(image, &table[kHeaderBytes + i * kChunkBytes],
                          LoadBigEndian<uint64_t>(&table[8]), LoadBigEndian<uint64_t>(&table[24]),
                          dataFork)) {
            return false;
        }
    }
    return true;
}

// Appends the tables in the order of the array, which must also be their order on the disc, as
// AppendExtent accepts no gap. An empty array is no error and gives a disc of 0 bytes.
bool ReadPartitions(DMGImage* image, std::string_view xml, const Fork& dataFork) {
    constexpr const char* kName = "DMGReadPartitions";
    const std::optional<CFType> list = CFPropertyListCreateFromXMLData(xml, nullptr);
    if (!list) {
        Log("%s: Unable to create the property list.\n", kName);
        return false;
    }
    const auto* const tables = CFType_Get<CFArray>(
        CFDictionaryGetValue(CFDictionaryGetValue(&*list, "resource-fork"), "blkx"));
    if (tables == nullptr) {
        Log("%s: Unable to locate the partition array.\n", kName);
        return false;
    }
    for (const CFType& entry : *tables) {
        const auto* const table = CFType_Get<CFData>(CFDictionaryGetValue(&entry, "Data"));
        if (table == nullptr) {
            Log("%s: Unable to locate a partition.\n", kName);
            return false;
        }
        if (!AppendPartition(image, *table, dataFork)) {
            return false;
        }
    }
    return true;
}

// Goes from the trailer at the file's end to the property list and on to the tables. Offsets and
// lengths come from the file, so each is checked against the file or its fork before use.
bool ReadMap(DMGImage* image) {
    constexpr const char* kName = "DMG_Open";
    // The XML library takes 35 times the list's size. This much describes more than any disc
    // holds.
    constexpr uint64_t kLargestList = 8 << 20, kLargestExtent = 7'456'540;
    uint8_t trailer[kTrailerBytes];
    uint64_t size;
    if (AIOMgr_GetSize(image->file, &size) != AIOMGR_SUCCESS) {
        Log("%s: Unable to determine the size of the .dmg file.\n", kName);
        return false;
    }
    // Keeps the subtraction for the trailer's offset from wrapping.
    if (size < sizeof trailer) {
        Log("%s: .dmg file size %lu too small for its footer.\n", kName, size);
        return false;
    }
    if (!ReadNow(image->file, size - sizeof trailer, trailer)) {
        Log("%s: Unable to read the footer.\n", kName);
        return false;
    }
    if (memcmp(trailer, "koly", 4) != 0) {
        Log("%s: Not an unencrypted .dmg file (footer signature 0x%08X).\n", kName,
            LoadBigEndian<uint32_t>(trailer));
        return false;
    }
    const auto fork = [&](size_t offset) -> Fork {
        return {LoadBigEndian<uint64_t>(trailer + offset),
                LoadBigEndian<uint64_t>(trailer + offset + 8)};
    };
    const Fork file = {0, size}, dataFork = fork(24), list = fork(216);
    if (!file.Holds(dataFork.offset, dataFork.bytes)) {
        Log("%s: extentsInImage out of range.\n", kName);
        return false;
    }
    // Comes before the buffer is allocated, because the length is whatever the file says.
    if (list.bytes > kLargestList) {
        Log("%s: The property list size %lu is too large.\n", "DMGReadPlist", list.bytes);
        return false;
    }
    // A list outside the file becomes an empty buffer, so the test below reports it together with
    // an empty list and a failed read.
    std::vector<uint8_t> xml(file.Holds(list.offset, list.bytes) ? list.bytes : 0);
    if (xml.empty() || !ReadNow(image->file, list.offset, xml)) {
        Log("%s: Unable to read the property list bytes.\n", "DMGReadPlist");
        return false;
    }
    if (!ReadPartitions(image, {reinterpret_cast<const char*>(xml.data()), xml.size()}, dataFork)) {
        return false;
    }
    // Data buffers are first allocated by ReadCompressed, so refusing here is early enough to keep
    // them small. The limit also lets the sizes fit zlib's 32-bit counters.
    if (image->largestBytes > kLargestExtent) {
        Log("%s: The decompression size %lu is too large.\n", kName, image->largestBytes);
        return false;
    }
    return true;
}

// ---- Decompression -----------------------------------------------------------------------------

bool DMGDecompressExtentZlib(std::span<uint8_t> from, std::span<uint8_t> to) {
    z_stream stream = {};
    if (const int error = inflateInit(&stream); error != Z_OK) {
        Log("%s: Unable to initialize the zlib state: %d.\n", __func__, error);
        return false;
    }
    stream.next_in = from.data();
    stream.avail_in = static_cast<uInt>(from.size());
    stream.next_out = to.data();
    stream.avail_out = static_cast<uInt>(to.size());
    const int result = inflate(&stream, Z_FINISH);
    const bool whole = result == Z_STREAM_END && stream.avail_in == 0 && stream.avail_out == 0;
    if (!whole) {
        GUEST_LOG("%s: Failed to decompress a zlib extent: %d %u %u: %s.\n", __func__, result,
                  stream.avail_in, stream.avail_out, stream.msg == nullptr ? "" : stream.msg);
    }
    inflateEnd(&stream);
    return whole;
}

bool DMGDecompressExtentADC(std::span<uint8_t> from, std::span<uint8_t> to) {
    ADCStream stream = {from.data(), from.size(), to.data(), to.size()};
    const ADCResult result = ADC_Decompress(&stream);
    // As with zlib, both buffers must be used up exactly.
    if (result != ADC_DONE || stream.inLeft != 0 || stream.outLeft != 0) {
        GUEST_LOG("%s: Failed to decompress an ADC extent: %d %u %u.\n", __func__, result,
                  static_cast<unsigned>(stream.inLeft), static_cast<unsigned>(stream.outLeft));
        return false;
    }
    return true;
}

// Declared early because DecompressionDone calls it for queued parts, while it can itself end up
// in DecompressionDone when a read fails at once.
void ReadCompressed(DMGImage* image, const Part& part);

// DMG_Read has cut the part to its extent, so the copy stays within the entry's data.
void CopyFromCache(const DMGImage::CacheEntry& entry, const Part& part) {
    std::copy_n(entry.data.get() + part.offset, part.buffer.size(), part.buffer.begin());
}

// Ends a load, good or bad. The waiting parts are copied out first, because once the entry is free
// a queued part may take it over for another extent. Their requests are finished last, from the
// local list.
void DecompressionDone(DMGImage::CacheEntry* entry, bool success) {
    DMGImage* const image = entry->image;
    const std::vector<Part> parts = std::exchange(entry->waiting, {});
    if (success) {
        for (const Part& part : parts) {
            CopyFromCache(*entry, part);
        }
    } else {
        // Forgets the extent, so that a later read tries the file again, and makes the entry the
        // first to be reused.
        entry->extent = nullptr;
        entry->lastUse = 0;
    }
    entry->compressed.reset();
    // Must precede the retries below, which otherwise would find this entry still taken.
    entry->busy = false;
    // A completion may read again, so those that have waited go first.
    const std::deque<Part> next = std::exchange(image->waiting, {});
    for (const Part& part : next) {
        ReadCompressed(image, part);
    }
    for (const Part& part : parts) {
        Finish(part.request, success ? DMG_OK : DMG_FAILED);
    }
}

// The entry's extent is still the one requested, as busy entries aren't given away. A short read
// counts as a failure and isn't decompressed.
void CompressedReadDone(void* data, uint32_t, uint64_t bytes, AIOMgrError error) {
    auto* const entry = static_cast<DMGImage::CacheEntry*>(data);
    const Extent& extent = *entry->extent;
    const std::span<uint8_t> from(entry->compressed.get(), extent.fileBytes);
    const std::span<uint8_t> to(entry->data.get(), BytesOf(extent));
    entry->image->numReads--;
    DecompressionDone(entry,
                      error == AIOMGR_SUCCESS && bytes == from.size() &&
                          (extent.kind == DMGExtentKind::Zlib ? DMGDecompressExtentZlib(from, to)
                                                              : DMGDecompressExtentADC(from, to)));
}

// Serves a part from the cache, joins a load under way, starts a load, or queues the part when all
// entries are busy. Extents are compared by address, which works because the vector doesn't change
// after opening.
void ReadCompressed(DMGImage* image, const Part& part) {
    auto& cache = image->cache;
    auto* entry = std::ranges::find(cache, part.extent, &DMGImage::CacheEntry::extent);
    if (entry == cache.end()) {
        // Busy entries rank last, so one is chosen just when all are busy. With stamps 5 and 3 and
        // the rest busy, the entry with 3 goes. Unused entries have 0 and go first.
        entry = std::ranges::min_element(cache, {}, [](const DMGImage::CacheEntry& candidate) {
            return candidate.busy ? UINT64_MAX : candidate.lastUse;
        });
        if (entry->busy) {
            image->waiting.push_back(part);
            return;
        }
        // Marks the entry as a miss for the tests below; its data buffer is kept for reuse.
        entry->extent = nullptr;
    }
    entry->lastUse = ++image->useCount;
    if (entry->extent != nullptr && !entry->busy) {
        CopyFromCache(*entry, part);
        return Finish(part.request, DMG_OK);
    }
    // Added before the read is queued, since a read that fails at once completes inside this call
    // and must find the part.
    entry->waiting.push_back(part);
    // Another part has already started this load, and its completion will serve this one too.
    if (entry->busy) {
        return;
    }
    entry->extent = part.extent;
    entry->busy = true;
    if (entry->data == nullptr) {
        entry->data = std::make_unique_for_overwrite<uint8_t[]>(image->largestBytes);
    }
    entry->compressed = std::make_unique_for_overwrite<uint8_t[]>(part.extent->fileBytes);
    image->numReads++;
    const iovec to = {entry->compressed.get(), part.extent->fileBytes};
    const AIOMgrError error = AIOMgr_Queue(image->file, {.entries = {&to, 1},
                                                         .write = false,
                                                         .offset = part.extent->fileOffset,
                                                         .size = to.iov_len,
                                                         .done = CompressedReadDone,
                                                         .clientData = entry});
    // Any result but pending is completed here. Zero bytes are passed, and the same path lowers
    // `numReads` and fails the waiting parts.
    if (error != AIOMGR_PENDING) {
        CompressedReadDone(entry, 0, 0, error);
    }
}

// ---- Reading -----------------------------------------------------------------------------------

struct StoredRead {
    DMGImage* image;
    Request* request;
    size_t bytes;
};

void StoredReadDone(void* data, uint32_t, uint64_t bytes, AIOMgrError error) {
    const std::unique_ptr<StoredRead> read(static_cast<StoredRead*>(data));
    read->image->numReads--;
    Finish(read->request, error == AIOMGR_SUCCESS && bytes == read->bytes ? DMG_OK : DMG_FAILED);
}

// Reads straight into the caller's buffer, past the cache, which is why that buffer must live
// until `done` runs.
void ReadStored(DMGImage* image, const Part& part) {
    auto* const read = new StoredRead{image, part.request, part.buffer.size()};
    image->numReads++;
    const iovec to = {part.buffer.data(), part.buffer.size()};
    const AIOMgrError error =
        AIOMgr_Queue(image->file, {.entries = {&to, 1},
                                   .write = false,
                                   .offset = part.extent->fileOffset + part.offset,
                                   .size = to.iov_len,
                                   .done = StoredReadDone,
                                   .clientData = read});
    if (error != AIOMGR_PENDING) {
        StoredReadDone(read, 0, 0, error);
    }
}

}  // namespace

std::unique_ptr<DMGImage> DMG_Open(AIOHandle* file) {
    std::unique_ptr<DMGImage> image(new DMGImage{.file = file});
    // Set once the image is at its final address on the heap, as completions find the image
    // through it.
    for (DMGImage::CacheEntry& entry : image->cache) {
        entry.image = image.get();
    }
    // The first placeholder, at offset 0. AppendExtent looks at the last extent, so it must exist
    // before the map is read.
    image->extents.push_back({DMGExtentKind::Zero, 0, 0, 0});
    return ReadMap(image.get()) ? std::move(image) : nullptr;
}

void DMG_Close(DMGImage* image) {
    if (image != nullptr) {
        // Completions of reads in flight use the image and its entries, so they must have run
        // before it is deleted.
        DMG_Drain(image);
        delete image;
    }
}

uint64_t DMG_GetSize(const DMGImage* image) { return image->extents.back().discOffset; }

// Relies on AIOMgr_Wait to run completions. Queued parts need no test of their own: they wait
// while all entries are busy, so a read is then in flight, and its completion tries them again.
void DMG_Drain(DMGImage* image) {
    while (image->numReads != 0) {
        VERIFY(AIOMgr_Wait(image->file));
    }
}

// Splits the range at extent borders. With extents at 0 and 4096, 2000 bytes from 3000 become 1096
// bytes at 3000 of the first and 904 at 0 of the second.
void DMG_Read(DMGImage* image, std::span<uint8_t> buffer, uint64_t offset, DMGDoneFn done,
              void* data) {
    const uint64_t size = DMG_GetSize(image);
    // Comes before the range check, so an empty read succeeds at any offset.
    if (buffer.empty()) {
        return done(data, DMG_OK);
    }
    if (offset >= size || buffer.size() > size - offset) {
        GUEST_LOG("%s: Last byte offset %lu is past the disk's end.\n", __func__,
                  offset + buffer.size() - 1);
        return done(data, DMG_OUT_OF_RANGE);
    }
    // Finds the first extent that starts after the offset and steps back one. The closing extent
    // starts at the disc's size, which is greater than the offset, so the search can't run off the
    // end.
    const Extent* extent =
        &*std::ranges::upper_bound(image->extents, offset, {}, &Extent::discOffset) - 1;
    auto* const request = new Request{.done = done, .data = data};
    for (; !buffer.empty(); extent++) {
        const uint64_t start = offset - extent->discOffset;
        const auto length =
            static_cast<size_t>(std::min<uint64_t>(buffer.size(), BytesOf(*extent) - start));
        const Part part = {request, extent, start, buffer.first(length)};
        // Counted before the part is started, as a cached or failed part may finish inside the
        // call.
        request->pending++;
        if (extent->kind == DMGExtentKind::Stored) {
            ReadStored(image, part);
        } else if (IsCompressed(extent->kind)) {
            ReadCompressed(image, part);
        } else {
            std::ranges::fill(part.buffer, 0);
            Finish(request, DMG_OK);
        }
        buffer = buffer.subspan(length);
        offset += length;
    }
    // Gives up the call's own count, which has kept the request alive during the loop. If all
    // parts are finished by now, `done` runs here.
    Finish(request, DMG_OK);
}
