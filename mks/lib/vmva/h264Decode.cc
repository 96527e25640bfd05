/*
 * Checks the H.264 pictures that a guest submits and gets them decoded, through the renderer's own
 * callbacks, through a parser context, or both. DecodeFrame copies the guest's buffers, brings the
 * second layout into DXVA form, and checks that slices lie inside their bitstream before a decoder
 * sees them. DecodeFrameFromPtr checks sizes and positions in memory that the caller holds, and
 * knows only the callbacks. Decoders must be defined before they are used; they share one renderer
 * context with the processors, which lives as long as there is at least one of either.
 */
#include "mks/lib/vmva/h264Decode.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <vector>

#include "lib/log/log.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/lib/vmva/h264Context.h"
#include "mks/lib/vmva/h264Convert.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

constexpr uint32_t kH264Profile = 2;  // of the guest's table entries
constexpr size_t kMaxBuffers = 7;     // of a picture
// Of a decoder's pictures, as guests count them.
constexpr uint8_t kMaxPictureIndex = 16;

struct Decoder {
    bool isDefined = false;
    VMVAH264DecodeContext* context = nullptr;
};

// Indexed by the ids from videoDecoderIds.
std::array<Decoder, VMVA_MAX_OBJECTS> decoders;
uint32_t numProcessors = 0;

// Renderers that have contexts get one, as long as there are video objects.
uint32_t numContextUsers = 0;
// Stays MKS_RENDER_NO_ID with a renderer that has no CreateContext.
uint32_t contextId = MKS_RENDER_NO_ID;

// Called once for each decoder and processor, before the renderer creates it, so that the context
// is there by then.
void ReferenceContext() {
    if (numContextUsers++ == 0 && mksRenderOps.active.CreateContext) {
        contextId = mksRenderOps.active.CreateContext();
    }
}

// The counterpart, called after the renderer has destroyed the object, which may still need the
// context.
void UnreferenceContext() {
    if (--numContextUsers == 0 && contextId != MKS_RENDER_NO_ID) {
        mksRenderOps.active.DestroyContext(contextId);
        contextId = MKS_RENDER_NO_ID;
    }
}

// ---- A picture's buffers ----------------------------------------------------------------------

struct Buffer {
    uint32_t type;
    std::vector<uint8_t> data;
};
using Buffers = std::vector<Buffer>;

bool HasType(const Buffers& buffers, uint32_t type) {
    return std::ranges::find(buffers, type, &Buffer::type) != buffers.end();
}

// Copies, so the records are aligned whatever the bytes were. A rest shorter than a record is
// dropped.
template <typename Record>
std::vector<Record> GetRecords(std::span<const uint8_t> data) {
    std::vector<Record> records(data.size() / sizeof(Record));
    memcpy(records.data(), data.data(), records.size() * sizeof(Record));
    return records;
}

template <typename Record>
std::vector<uint8_t> GetBytes(const std::vector<Record>& records) {
    std::vector<uint8_t> bytes(records.size() * sizeof(Record));
    memcpy(bytes.data(), records.data(), bytes.size());
    return bytes;
}

// The flags are the guest's word for which of four records the slice buffers hold.
size_t GetSliceSize(uint32_t flags) {
    const bool isLong = (flags & MKS_VIDEO_LONG_SLICES) != 0;
    if (flags & MKS_VIDEO_ALTERNATE_FORMAT) {
        return isLong ? sizeof(AltSliceLong) : sizeof(AltSliceShort);
    }
    return isLong ? sizeof(DXVA_Slice_H264_Long) : sizeof(DXVA_Slice_H264_Short);
}

// The later code reads and casts records without looking at sizes again, so this must be passed
// first. Types other than these four are refused.
bool HasValidSize(uint32_t type, std::span<const uint8_t> data, uint32_t flags) {
    const bool isAlternate = (flags & MKS_VIDEO_ALTERNATE_FORMAT) != 0;
    switch (type) {
        case VIDEO_BUFFER_PICTURE: {
            if (!isAlternate) {
                // A longer buffer is let through with its tail.
                return data.size() >= sizeof(DXVA_PicParams_H264);
            }
            AltPicture picture;
            if (data.size() < sizeof picture) {
                return false;
            }
            memcpy(&picture, data.data(), sizeof picture);
            // Exactly the map and no more: with 100 units, 786 + 100 = 886 bytes.
            // VMVAH264_ConvertPicParams relies on it when it cuts out the map.
            return data.size() == sizeof picture + picture.mapSize;
        }
        case VIDEO_BUFFER_MATRICES:
            // The second layout has its lists inside the picture record.
            return !isAlternate && data.size() == sizeof(DXVA_Qmatrix_H264);
        case VIDEO_BUFFER_SLICES:
            return !data.empty() && data.size() % GetSliceSize(flags) == 0;
        case VIDEO_BUFFER_BITSTREAM:
            return !data.empty();
        default:
            return false;
    }
}

// Copies a guest's buffer, which may change at any time. Nothing when there is no such.
std::optional<std::vector<uint8_t>> ReadBuffer(const MKSRenderOpsTable& ops,
                                               const MKSRenderVideoBuffer& buffer) {
    const MKSRenderSurface* const surface = MKSRenderOps_GetSurface(buffer.surface);
    // The offset is tested before it is subtracted, so the difference can't wrap, and offset +
    // size, which could, isn't formed. With 4096 bytes and offset 4000, a size of 96 passes and 97
    // doesn't.
    if (!surface || surface->format != SVGA3D_BUFFER || buffer.size == 0 ||
        buffer.offset >= surface->extent.width ||
        buffer.size > surface->extent.width - buffer.offset) {
        return std::nullopt;
    }
    MKSRenderImageMap map = {};
    ops.MapImage({buffer.surface, 0, 0}, MKS_MAP_READ, &map);
    if (!map.data) {
        return std::nullopt;
    }
    const auto* const bytes = static_cast<const uint8_t*>(map.data) + buffer.offset;
    // Must be done before the unmapping; what is checked later is this copy, not the guest's
    // memory.
    std::vector<uint8_t> data(bytes, bytes + buffer.size);
    ops.UnmapImage(&map);
    return data;
}

std::optional<Buffers> ReadBuffers(const MKSRenderOpsTable& ops,
                                   std::span<const MKSRenderVideoBuffer> list, uint32_t flags) {
    Buffers buffers;
    if (list.size() > kMaxBuffers) {
        return std::nullopt;
    }
    for (const MKSRenderVideoBuffer& buffer : list) {
        std::optional<std::vector<uint8_t>> data = ReadBuffer(ops, buffer);
        // One bad buffer is enough to refuse the whole picture.
        if (!data || !HasValidSize(buffer.type, *data, flags)) {
            return std::nullopt;
        }
        // Buffers keep the guest's order, because alternate slices name theirs by its place in the
        // list.
        buffers.push_back({buffer.type, std::move(*data)});
    }
    const bool isAlternate = (flags & MKS_VIDEO_ALTERNATE_FORMAT) != 0;
    // The last test asks for matrices in the first layout and for none in the second.
    const bool isComplete = HasType(buffers, VIDEO_BUFFER_PICTURE) &&
                            HasType(buffers, VIDEO_BUFFER_SLICES) &&
                            HasType(buffers, VIDEO_BUFFER_BITSTREAM) &&
                            HasType(buffers, VIDEO_BUFFER_MATRICES) != isAlternate;
    return isComplete ? std::optional(std::move(buffers)) : std::nullopt;
}

// The views point into `buffers`, which must outlive them and not change meanwhile.
std::vector<MKSRenderVideoData> GetViews(const Buffers& buffers) {
    std::vector<MKSRenderVideoData> views;
    for (const Buffer& buffer : buffers) {
        views.push_back(
            {buffer.type, buffer.data.data(), static_cast<uint32_t>(buffer.data.size()), 0});
    }
    return views;
}

// Works in place on a record that HasValidSize has passed. A target of 20 becomes 16 with its flag
// kept, while a reference to 20 is dropped, since clamping it would make it name some other
// picture.
void LimitPictures(std::vector<uint8_t>* data) {
    static uint32_t numClamped, numInvalid;
    auto* const picture = reinterpret_cast<DXVA_PicParams_H264*>(data->data());
    const uint32_t index = picture->CurrPic & DXVA_PICTURE_INDEX;
    if (index > kMaxPictureIndex) {
        LogThrottled(&numClamped,
                     "VMVAH264DecodeOnMKS_DecodeFrame: DPS target %d beyond DPS size 16, "
                     "clamping...\n",
                     index);
        picture->CurrPic =
            static_cast<uint8_t>((picture->CurrPic & DXVA_PICTURE_FLAG) | kMaxPictureIndex);
    }
    for (DXVA_PicEntry_H264& entry : picture->RefFrameList) {
        if (entry != DXVA_NO_PICTURE && (entry & DXVA_PICTURE_INDEX) > kMaxPictureIndex) {
            LogThrottled(&numInvalid,
                         "VMVAH264DecodeOnMKS_DecodeFrame: DPS reference frame %d beyond DPS size "
                         "16, invalidating reference...\n",
                         entry & DXVA_PICTURE_INDEX);
            entry = DXVA_NO_PICTURE;
        }
    }
}

// ---- The second layout ------------------------------------------------------------------------

// Joins the slices of all bitstream buffers. Long records become long ones, short ones short.
class SliceJoiner {
  public:
    // Keeps a reference to `buffers`, so they must outlive the joiner.
    SliceJoiner(const Buffers& buffers, bool isField) : buffers_(buffers), isField_(isField) {
        for (const Buffer& buffer : buffers) {
            left_ += buffer.type == VIDEO_BUFFER_BITSTREAM ? buffer.data.size() : 0;
        }
    }

    // Copies the slice's bytes to the end of the joined bitstream and, once the slice is complete,
    // writes its record. Takes the record by value because the offset is rewritten. A slice that
    // names a wrong buffer or reaches outside it is skipped without failing the call.
    template <typename Record>
    void Add(Record slice) {
        if (slice.buffer >= buffers_.size() ||
            buffers_[slice.buffer].type != VIDEO_BUFFER_BITSTREAM) {
            return;
        }
        const std::vector<uint8_t>& data = buffers_[slice.buffer].data;
        // Slices don't overlap, so together they are no longer than the buffers.
        if (slice.offset > data.size() || slice.size > data.size() - slice.offset ||
            slice.size > left_) {
            return;
        }
        // With 1000 bytes in total, a slice of 600 leaves 400, and a second one of 600 is skipped.
        left_ -= slice.size;
        const auto begin = data.begin() + slice.offset;
        // From here on the offset counts from the start of the joined bitstream.
        slice.offset = static_cast<uint32_t>(bitstream.size());
        bitstream.insert(bitstream.end(), begin, begin + slice.size);
        switch (slice.chopping) {
            // Pieces end up back to back, as long as they come in a row: 100 bytes at 500, 50 at
            // 600 and 30 at 650 give one record with offset 500 and size 180. Its other fields are
            // those of the last piece.
            case ALT_FIRST:
                firstOffset_ = slice.offset;
                size_ = slice.size;
                break;
            case ALT_MIDDLE:
                size_ += slice.size;
                break;
            case ALT_LAST:
                slice.offset = firstOffset_;
                slice.size += size_;
                Put(slice);
                break;
            case ALT_WHOLE:
                Put(slice);
                break;
            default:
                break;
        }
    }

    std::vector<uint8_t> bitstream;
    std::vector<uint8_t> records;

  private:
    // Chosen when compiled, as the two records convert to different types.
    template <typename Record>
    void Put(const Record& slice) {
        if constexpr (std::is_same_v<Record, AltSliceLong>) {
            Append(VMVAH264_ConvertSliceLong(slice, isField_));
        } else {
            Append(VMVAH264_ConvertSliceShort(slice));
        }
    }
    template <typename Record>
    void Append(const Record& record) {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(&record);
        records.insert(records.end(), bytes, bytes + sizeof record);
    }

    const Buffers& buffers_;
    const bool isField_;
    // Bytes that slices may still take.
    size_t left_ = 0;
    // Where the slice that is being joined began, and below it the size so far.
    uint32_t firstOffset_ = 0;
    uint32_t size_ = 0;
};

// The picture is converted in a pass of its own, because the slices need to know whether it is a
// field and may stand before it in the list.
std::optional<Buffers> ConvertAlternate(const Buffers& buffers, uint32_t flags) {
    Buffer picture = {VIDEO_BUFFER_PICTURE, {}};
    Buffer matrices = {VIDEO_BUFFER_MATRICES, {}};
    bool isField = false;
    for (const Buffer& buffer : buffers) {
        if (buffer.type == VIDEO_BUFFER_PICTURE) {
            if (!VMVAH264_ConvertPicParams(buffer.data, &picture.data, &matrices.data)) {
                return std::nullopt;
            }
            DXVA_PicParams_H264 converted;
            // The bytes may go on with the map; the front is enough for the flags.
            memcpy(&converted, picture.data.data(), sizeof converted);
            isField = (converted.wBitFields & DXVA_FIELD_PIC) != 0;
        }
    }
    SliceJoiner joiner(buffers, isField);
    for (const Buffer& buffer : buffers) {
        if (buffer.type != VIDEO_BUFFER_SLICES) {
            continue;
        }
        if (flags & MKS_VIDEO_LONG_SLICES) {
            for (const AltSliceLong& slice : GetRecords<AltSliceLong>(buffer.data)) {
                joiner.Add(slice);
            }
        } else {
            for (const AltSliceShort& slice : GetRecords<AltSliceShort>(buffer.data)) {
                joiner.Add(slice);
            }
        }
    }
    // The joiner skips bad slices silently, so this is where a picture with none left is refused.
    if (joiner.records.empty()) {
        return std::nullopt;
    }
    Buffers converted;
    converted.push_back(std::move(picture));
    converted.push_back(std::move(matrices));
    // The bitstream goes right before the slices, the first place where VideoBuffer_FindBitstream
    // looks.
    converted.push_back({VIDEO_BUFFER_BITSTREAM, std::move(joiner.bitstream)});
    converted.push_back({VIDEO_BUFFER_SLICES, std::move(joiner.records)});
    return converted;
}

// ---- Slices -----------------------------------------------------------------------------------

template <typename Record>
bool AreInside(std::span<const uint8_t> slices, size_t bitstreamSize) {
    const std::vector<Record> records = GetRecords<Record>(slices);
    return std::ranges::all_of(records, [&](const Record& slice) {
        // Compared in this order so that the subtraction can't wrap: in 100 bytes, offset 90 with
        // size 10 passes, size 11 fails.
        return slice.BSNALunitDataLocation <= bitstreamSize &&
               slice.SliceBytesInBuffer <= bitstreamSize - slice.BSNALunitDataLocation;
    });
}

// Decoders take the positions as they are.
bool AreSlicesInside(std::span<const MKSRenderVideoData> data, uint32_t flags) {
    for (size_t i = 0; i < data.size(); i++) {
        if (data[i].type != VIDEO_BUFFER_SLICES) {
            continue;
        }
        // Positions are relative to the bitstream that belongs to this slice buffer, which needn't
        // be the first.
        const MKSRenderVideoData* const bitstream = VideoBuffer_FindBitstream(data, i);
        const std::span slices(static_cast<const uint8_t*>(data[i].data), data[i].size);
        if (!bitstream || !(flags & MKS_VIDEO_LONG_SLICES
                                ? AreInside<DXVA_Slice_H264_Long>(slices, bitstream->size)
                                : AreInside<DXVA_Slice_H264_Short>(slices, bitstream->size))) {
            return false;
        }
    }
    return true;
}

// Keeps position, size and chopping, which is what the short record consists of.
std::vector<uint8_t> Shorten(std::span<const uint8_t> slices) {
    std::vector<DXVA_Slice_H264_Short> records;
    for (const DXVA_Slice_H264_Long& slice : GetRecords<DXVA_Slice_H264_Long>(slices)) {
        records.push_back(
            {slice.BSNALunitDataLocation, slice.SliceBytesInBuffer, slice.wBadSliceChopping});
    }
    return GetBytes(records);
}

// ---- Frames -----------------------------------------------------------------------------------

// Hands a started frame to the decoder, in the form that it wants.
void Render(const VMVAVideoCallbacks& renderer, uint32_t decoder, VMVADecodeMode mode,
            std::vector<MKSRenderVideoData> data, uint32_t flags) {
    // Owns the shortened records that the entries point to, so it has to live until the renderer's
    // Render returns.
    std::vector<std::vector<uint8_t>> converted;
    // Long records serve a decoder that wants short ones, but not the other way round; callers
    // must sort that case out beforehand.
    if ((flags & MKS_VIDEO_LONG_SLICES) && mode == VMVADecodeMode::ShortSlices) {
        converted.reserve(data.size());
        for (MKSRenderVideoData& entry : data) {
            if (entry.type == VIDEO_BUFFER_SLICES) {
                const auto& slices = converted.emplace_back(
                    Shorten({static_cast<const uint8_t*>(entry.data), entry.size}));
                entry.data = slices.data();
                entry.size = static_cast<uint32_t>(slices.size());
            }
        }
    }
    renderer.Render(decoder, data);
}

// Parses the guest's slices behind headers that say what its records do.
bool Parse(uint32_t decoder, const MKSRenderImageId& target, VMVADecodeRoad road,
           const Buffers& buffers) {
    // Doesn't check for a miss: both types must be there, which ReadBuffers and ConvertAlternate
    // see to. The first of several counts.
    const auto find = [&](uint32_t type) -> const std::vector<uint8_t>& {
        return std::ranges::find(buffers, type, &Buffer::type)->data;
    };
    DXVA_PicParams_H264 picture;
    memcpy(&picture, find(VIDEO_BUFFER_PICTURE).data(), sizeof picture);
    std::optional<std::vector<uint8_t>> stream =
        VMVAH264_WriteStreamHeader(picture, find(VIDEO_BUFFER_MATRICES));
    if (!stream) {
        return false;
    }
    // The slice records aren't used; the parser finds the units in the bytes themselves, so the
    // bitstream follows whole and in order.
    for (const Buffer& buffer : buffers) {
        if (buffer.type == VIDEO_BUFFER_BITSTREAM) {
            stream->insert(stream->end(), buffer.data.begin(), buffer.data.end());
        }
    }
    VMVAH264Target to = {.slice = target.face};
    // On the Direct road the picture has gone to the renderer already, and without a surface the
    // context only parses.
    if (road == VMVADecodeRoad::Parse) {
        to.sid = target.surfaceId;
    }
    return VMVAH264Decode_DecodeBuffer(decoders[decoder].context, to, *stream);
}

}  // namespace

const MKSRenderVideoData* VideoBuffer_FindBitstream(std::span<const MKSRenderVideoData> buffers,
                                                    size_t slices) {
    const auto isBitstream = [](const MKSRenderVideoData& buffer) {
        return buffer.type == VIDEO_BUFFER_BITSTREAM && buffer.size != 0;
    };
    // Directly before wins, then the nearest behind, then the nearest before. In bitstream A,
    // slices, slices, bitstream B the first slices get A and the second B; without B both get A.
    if (slices > 0 && isBitstream(buffers[slices - 1])) {
        return &buffers[slices - 1];
    }
    const auto behind = buffers.subspan(slices);
    if (const auto next = std::ranges::find_if(behind, isBitstream); next != behind.end()) {
        return &*next;
    }
    const auto before = buffers.first(slices);
    const auto last = std::find_if(before.rbegin(), before.rend(), isBitstream);
    return last == before.rend() ? nullptr : &*last;
}

VideoItem VideoItem_FromStream(const MKSRenderVideoStream& stream, const MKSRenderImageId& image) {
    // The fields lie at fixed byte offsets; 30 isn't a multiple of 4, so they are copied out and
    // not read through a pointer.
    constexpr size_t kSrcRect = 30;
    constexpr size_t kDstRect = 46;
    VideoItem item = {.image = image};
    memcpy(&item.frameFormat, stream.bytes, sizeof item.frameFormat);
    memcpy(&item.srcRect, stream.bytes + kSrcRect, sizeof item.srcRect);
    memcpy(&item.dstRect, stream.bytes + kDstRect, sizeof item.dstRect);
    return item;
}

// ---- Decoders and processors ------------------------------------------------------------------

uint32_t VMVAOnMKSVideo_DefineDecoderFallback(const VMVAVideoCallbacks& renderer, uint32_t profile,
                                              uint32_t width, uint32_t height,
                                              uint32_t outputFormat, uint32_t numRenderTargets) {
    static uint32_t numLogged;
    // Comes before the allocation, so a refusal leaves nothing to undo.
    if (profile != kH264Profile || std::ranges::all_of(decoders, &Decoder::isDefined)) {
        return MKS_RENDER_NO_ID;
    }
    const uint32_t id = MKSRenderOpsIDPool_Alloc(&mksRenderOps.videoDecoderIds);
    LogThrottled(&numLogged,
                 "VMVAOnMKSVideo_DefineDecoderFallback: did=%d, codecProfile=%d, WxH=%dx%d, "
                 "outputFormat=%d, hintNumRenderTargets=%d\n",
                 id, profile, width, height, outputFormat, numRenderTargets);
    // First the shared context, then the renderer's decoder, then the parser's context under the
    // same id.
    ReferenceContext();
    renderer.CreateDecoder(
        id, {.width = width, .height = height, .numRenderTargets = numRenderTargets});
    // The parser context is made even if the parser is switched off, as the setting is read anew
    // for each frame.
    decoders[id] = {.isDefined = true, .context = VMVAH264Decode_CreateContext(id)};
    return id;
}

void VMVAOnMKSVideo_DestroyDecoderFallback(const VMVAVideoCallbacks& renderer, uint32_t decoder) {
    static uint32_t numLogged;
    // An unknown id, or one destroyed already, is ignored, so the count of context users stays
    // right.
    if (decoder >= decoders.size() || !decoders[decoder].isDefined) {
        return;
    }
    LogThrottled(&numLogged, "VMVAOnMKSVideo_DestroyDecoderFallback: did=%d\n", decoder);
    VMVAH264Decode_DestroyContext(decoders[decoder].context);
    decoders[decoder] = {};
    renderer.DestroyDecoder(decoder);
    // The id is given back after the renderer has let go of it, or a new decoder could get it too
    // early.
    MKSRenderOpsIDPool_Free(&mksRenderOps.videoDecoderIds, decoder);
    UnreferenceContext();
}

uint32_t VMVAOnMKSVideo_DefineProcessorFallback(const VMVAVideoCallbacks& renderer, uint32_t width,
                                                uint32_t height, uint32_t framesPerSecond,
                                                uint32_t outputFormat) {
    static uint32_t numLogged;
    // What the operation calls a rate is the frame format in the guest's table.
    if (framesPerSecond != VIDEO_FRAME_PROGRESSIVE || numProcessors == VMVA_MAX_OBJECTS ||
        (outputFormat != SVGA3D_X8R8G8B8 && outputFormat != SVGA3D_A8R8G8B8)) {
        return MKS_RENDER_NO_ID;
    }
    const uint32_t id = MKSRenderOpsIDPool_Alloc(&mksRenderOps.videoProcessorIds);
    numProcessors++;
    LogThrottled(&numLogged,
                 "VMVAOnMKSVideo_DefineProcessorFallback: vpid=%d, WxH @ FPS=%dx%d, "
                 "outputFormat=%d\n",
                 id, width, height, outputFormat);
    ReferenceContext();
    renderer.CreateProcessor(id);
    return id;
}

void VMVAOnMKSVideo_DestroyProcessorFallback(const VMVAVideoCallbacks& renderer,
                                             uint32_t processor) {
    static uint32_t numLogged;
    const MKSRenderOpsIDPool& pool = mksRenderOps.videoProcessorIds;
    // Processors have no table here; the pool's bits tell which ids are in use. The size is tested
    // first, because the bit can't be read beyond it.
    if (processor >= pool.size || !BitVector_IsSet(pool.used.get(), processor)) {
        return;
    }
    LogThrottled(&numLogged, "VMVAOnMKSVideo_DestroyProcessorFallback: vpid=%d\n", processor);
    renderer.DestroyProcessor(processor);
    MKSRenderOpsIDPool_Free(&mksRenderOps.videoProcessorIds, processor);
    numProcessors--;
    UnreferenceContext();
}

bool VMVAOnMKSVideo_ProcessFrameFallback(const VMVAVideoCallbacks& renderer, uint32_t processor,
                                         const MKSRenderImageId& dst,
                                         std::span<const MKSRenderVideoStream> streams,
                                         std::span<const MKSRenderImageId> images) {
    std::vector<VideoItem> items;
    // Streams and images are matched by position, as far as both go and the limit allows: 3
    // streams and 2 images make at most 2 items.
    const size_t count = std::min({streams.size(), images.size(), VIDEO_MAX_ITEMS});
    for (size_t i = 0; i < count; i++) {
        items.push_back(VideoItem_FromStream(streams[i], images[i]));
    }
    renderer.ProcessFrame(processor, dst, items);
    return true;
}

// ---- Decoding ---------------------------------------------------------------------------------

bool VMVAH264DecodeOnMKS_DecodeFrame(const MKSRenderOpsTable& ops,
                                     const VMVAVideoCallbacks& renderer, VMVADecodeRoad road,
                                     uint32_t decoder, const MKSRenderImageId& target,
                                     std::span<const MKSRenderVideoBuffer> list, uint32_t flags) {
    static uint32_t numInvalid, numIncompatible, numFailed;
    if (decoder >= decoders.size() || !decoders[decoder].isDefined || target.mipLevel != 0) {
        return false;
    }
    std::optional<Buffers> buffers = ReadBuffers(ops, list, flags);
    if (buffers && (flags & MKS_VIDEO_ALTERNATE_FORMAT)) {
        buffers = ConvertAlternate(*buffers, flags);
    } else if (buffers) {
        for (Buffer& buffer : *buffers) {
            if (buffer.type == VIDEO_BUFFER_PICTURE) {
                LimitPictures(&buffer.data);
            }
        }
    }
    // Done after the conversion, so both layouts pass the same test. Slice records are by now DXVA
    // ones, long or short as the flags say.
    if (!buffers || !AreSlicesInside(GetViews(*buffers), flags)) {
        WarningThrottled(&numInvalid,
                         "VMVAH264DecodeOnMKS_DecodeFrame: Invalid compressed buffer "
                         "submitted.\n");
        return false;
    }

    if (road == VMVADecodeRoad::Direct) {
        const VMVADecodeMode mode = renderer.StartFrame(decoder, target);
        // A decoder for short slices can take both kinds, as Render shortens long ones; one for
        // long slices needs what short records lack.
        const bool isCompatible =
            mode == VMVADecodeMode::ShortSlices ||
            (mode == VMVADecodeMode::LongSlices && (flags & MKS_VIDEO_LONG_SLICES) != 0);
        if (isCompatible) {
            Render(renderer, decoder, mode, GetViews(*buffers), flags);
        } else {
            WarningThrottled(&numIncompatible,
                             "VMVAH264DecodeOnMKS_DecodeFrame: No compatible "
                             "decoder found.\n");
        }
        // A frame that was started has to be ended, even when nothing was rendered.
        if (mode != VMVADecodeMode::None) {
            renderer.EndFrame(decoder);
        }
        if (!isCompatible) {
            return false;
        }
    }
    // Runs on both roads: after Direct it only parses, with Parse it decodes. A failure is logged
    // but doesn't change the result.
    if (mks.config.vmvaEnableParserContext) {
        if (!Parse(decoder, target, road, *buffers)) {
            WarningThrottled(&numFailed,
                             "VMVAH264DecodeOnMKS_DecodeFrame: "
                             "VMVAH264Decode_DecodeBuffer failed\n");
        }
    } else if (road == VMVADecodeRoad::Parse) {
        static bool isReported;
        // Reported once, as it would recur with each frame.
        if (!isReported) {
            isReported = true;
            Log("VMVAH264DecodeOnMKS_DecodeFrame: ERROR: Unable to perform decode operation, "
                "VMVAH264Decode_DecodeBuffer unsupported\n");
        }
    }
    return true;
}

namespace {

// The size of the slice records when the first is a piece of a slice, else 0.
uint32_t FindSplitSlice(std::span<const MKSRenderVideoData> data) {
    // Looks at the first record of a slice buffer only. Its size has been checked, so there is at
    // least one record to copy.
    for (const MKSRenderVideoData& entry : data) {
        if (entry.type == VIDEO_BUFFER_SLICES) {
            DXVA_Slice_H264_Short first;  // long records begin with it, too
            memcpy(&first, entry.data, sizeof first);
            if (first.wBadSliceChopping != 0) {
                return entry.size;
            }
        }
    }
    return 0;
}

}  // namespace

bool VMVAH264DecodeOnMKS_DecodeFrameFromPtr(const VMVAVideoCallbacks& renderer, uint32_t decoder,
                                            const MKSRenderImageId& target,
                                            std::span<const MKSRenderVideoData> data,
                                            uint32_t flags) {
    static uint32_t numIncompatible, numShort, numSplit;
    // Nothing is copied here, so the caller's memory must stay unchanged until Render is done.
    const bool isValid = std::ranges::all_of(data, [&](const MKSRenderVideoData& entry) {
        return HasValidSize(entry.type, {static_cast<const uint8_t*>(entry.data), entry.size},
                            flags);
    });
    // The second layout is refused, since there is no conversion on this way.
    if (target.mipLevel != 0 || (flags & MKS_VIDEO_ALTERNATE_FORMAT) || !isValid ||
        !AreSlicesInside(data, flags)) {
        return false;
    }
    const VMVADecodeMode mode = renderer.StartFrame(decoder, target);
    // No frame was started, so there is none to end.
    if (mode == VMVADecodeMode::None) {
        WarningThrottled(&numIncompatible,
                         "VMVAH264DecodeOnMKS_DecodeFrameFromPtr: No compatible "
                         "decoder found.\n");
        return false;
    }
    const bool isLong = (flags & MKS_VIDEO_LONG_SLICES) != 0;
    const uint32_t splitSize = FindSplitSlice(data);
    const bool isTooShort = !isLong && mode == VMVADecodeMode::LongSlices;
    // From here on the branches lead to EndFrame; the two unsupported cases render nothing and
    // return false.
    if (isTooShort) {
        WarningThrottled(&numShort,
                         "VMVAH264DecodeOnMKS_DecodeFrameFromPtr: Short slice to long "
                         "slice conversion unsupported.\n");
    } else if (splitSize != 0) {
        WarningThrottled(&numSplit,
                         "VMVAH264DecodeOnMKS_DecodeFrameFromPtr: Split %s slices unsupported "
                         "using MKSVideo, size=%d.\n",
                         isLong ? "long" : "short", splitSize);
    } else {
        Render(renderer, decoder, mode, {data.begin(), data.end()}, flags);
    }
    renderer.EndFrame(decoder);
    return !isTooShort && splitSize == 0;
}
