// A driver for libva that decodes H.264 in software, for tests on hosts without a GPU.
//
// With QEV_VIDEO_LOG=FILE it writes down what it is told about each picture. References are written
// by their order in the stream, so that two programs that decode the same stream write the same.
// With QEV_VIDEO_NO_IMAGES pictures can't be read into memory, and with QEV_VIDEO_NO_DERIVE not
// without a copy.
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <va/va.h>
#include <va/va_backend.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "mks/renderers/video/testing/driver/locked.h"
#include "mks/renderers/video/testing/driver/softDecoder.h"

namespace {

struct Buffer {
    VABufferType type;
    size_t elementSize;
    uint32_t count;
    std::vector<uint8_t> data;
    // Not owned: it points into the surface's nv12 and holds only as long as that surface does.
    uint8_t* shared = nullptr;  // a surface's pixels, in place of the data
};

struct Surface {
    SoftPicture picture;
    // Set by EndPicture, and -1 until a picture has been submitted for the surface. The log names
    // references by it.
    int32_t order = -1;
};

// One counter gives out the ids of configurations, contexts, surfaces, buffers and images, so
// objects of different kinds don't share an id. It starts at 1, which leaves 0 unused.
struct Driver {
    std::map<uint32_t, Buffer> buffers;
    std::map<uint32_t, Surface> surfaces;
    std::map<uint32_t, VAImage> images;
    uint32_t nextId = 1;
    SoftDecoder decoder;
    FILE* log = nullptr;

    // The picture that is being decoded.
    VASurfaceID target = VA_INVALID_SURFACE;
    // BeginPicture leaves this record and the matrices as they are, so a picture that sends no new
    // ones is decoded with those of the picture before.
    VAPictureParameterBufferH264 params = {};
    VAIQMatrixBufferH264 matrices = {};
    std::vector<VASliceParameterBufferH264> slices;
    std::vector<uint8_t> units;
};

Driver& Get(VADriverContextP context) { return *static_cast<Driver*>(context->pDriverData); }

// DeriveImage takes the first entry for NV12, so the order matters. The masks of the second fit
// the 0xFFRRGGBB values of SoftPicture_ToRGB, which a little-endian host stores as the bytes B, G,
// R, FF.
constexpr VAImageFormat kFormats[] = {
    {.fourcc = VA_FOURCC_NV12, .byte_order = VA_LSB_FIRST, .bits_per_pixel = 12},
    {.fourcc = VA_FOURCC_BGRX,
     .byte_order = VA_LSB_FIRST,
     .bits_per_pixel = 32,
     .depth = 24,
     .red_mask = 0xFF0000,
     .green_mask = 0xFF00,
     .blue_mask = 0xFF},
};

// The parameter types are deduced from the table entry that this is assigned to, so one template
// fits entries of different signatures.
template <typename... Args>
VAStatus Unimplemented(Args...) {
    return VA_STATUS_ERROR_UNIMPLEMENTED;
}
// For calls that have nothing to undo: configurations and contexts leave no record behind, and
// mapped memory stays where it is.
template <typename... Args>
VAStatus Nothing(Args...) {
    return VA_STATUS_SUCCESS;
}

// Some callers don't count a stream's pictures from 0.
int32_t GetOrder(const VAPictureH264& picture) {
    // Just the low 16 bits count. In a stream that starts at 65536, the order 65540 becomes 4, the
    // same as in a stream that starts at 0.
    return static_cast<int16_t>(picture.TopFieldOrderCnt);
}

// ---- The log -----------------------------------------------------------------------------------

std::string Describe(Driver& driver, const VAPictureH264& picture) {
    const auto found = driver.surfaces.find(picture.picture_id);
    // A dash stands for an empty entry or a surface that isn't there any more. Otherwise the text
    // is the surface's order and not its id, since ids depend on what else a program has created.
    // A long-term reference with order 8 reads 8L.
    if ((picture.flags & VA_PICTURE_H264_INVALID) || found == driver.surfaces.end()) {
        return "-";
    }
    const bool isLong = (picture.flags & VA_PICTURE_H264_LONG_TERM_REFERENCE) != 0;
    return std::to_string(found->second.order) + (isLong ? "L" : "");
}

void LogWeights(FILE* log, const char* name, bool isUsed, const int16_t* weights,
                const int16_t* offsets, int count) {
    for (int i = 0; isUsed && i < count; i++) {
        // The offset is printed with its sign, which also separates it from the weight: weight 32
        // with offset -3 for entry 0 reads luma0=32-3.
        fprintf(log, " %s%d=%d%+d", name, i, weights[i], offsets[i]);
    }
}

void Log(Driver& driver) {
    FILE* const log = driver.log;
    // A copy, because EndPicture makes the stream header from driver.params after this. Clearing
    // the fields there would change what is decoded, not just what is written down.
    VAPictureParameterBufferH264 p = driver.params;
    p.seq_fields.bits.MinLumaBiPredSize8x8 = 0;  // a hint, on which callers differ
    if (p.seq_fields.bits.pic_order_cnt_type != 0) {
        p.seq_fields.bits.log2_max_pic_order_cnt_lsb_minus4 = 0;  // isn't in the stream
    }
    std::vector<std::string> references;
    for (const VAPictureH264& reference : p.ReferenceFrames) {
        if (const std::string text = Describe(driver, reference); text != "-") {
            references.push_back(text + "/" + std::to_string(reference.frame_idx));
        }
    }
    // Callers may list the same references in different orders. They are sorted as text, so 10
    // comes before 2, but all that matters is that equal sets give equal lines.
    std::sort(references.begin(), references.end());
    // The size is written as the record has it, in macroblocks less one: 1920x1088 reads 119x67.
    fprintf(log, "picture %d frame %d size %dx%d depth %d,%d refs %d seq %x pic %x qp %d,%d %d,%d:",
            GetOrder(p.CurrPic), p.frame_num, p.picture_width_in_mbs_minus1,
            p.picture_height_in_mbs_minus1, p.bit_depth_luma_minus8, p.bit_depth_chroma_minus8,
            p.num_ref_frames, p.seq_fields.value, p.pic_fields.value, p.pic_init_qp_minus26,
            p.pic_init_qs_minus26, p.chroma_qp_index_offset, p.second_chroma_qp_index_offset);
    for (const std::string& reference : references) {
        fprintf(log, " %s", reference.c_str());
    }
    fprintf(log, "\nmatrices");
    for (const auto& list : driver.matrices.ScalingList4x4) {
        for (const uint8_t value : list) {
            fprintf(log, " %d", value);
        }
    }
    for (const auto& list : driver.matrices.ScalingList8x8) {
        for (const uint8_t value : list) {
            fprintf(log, " %d", value);
        }
    }
    fprintf(log, "\n");
    for (const VASliceParameterBufferH264& s : driver.slices) {
        fprintf(log, "slice %d type %d size %u bit %d direct %d cabac %d qp %d filter %d,%d,%d",
                s.first_mb_in_slice, s.slice_type, s.slice_data_size, s.slice_data_bit_offset,
                s.direct_spatial_mv_pred_flag, s.cabac_init_idc, s.slice_qp_delta,
                s.disable_deblocking_filter_idc, s.slice_alpha_c0_offset_div2,
                s.slice_beta_offset_div2);
        const int counts[] = {s.slice_type == 2 ? 0 : s.num_ref_idx_l0_active_minus1 + 1,
                              s.slice_type == 1 ? s.num_ref_idx_l1_active_minus1 + 1 : 0};
        for (int list = 0; list < 2; list++) {
            fprintf(log, " list%d", list);
            for (int i = 0; i < counts[list]; i++) {
                const auto& entry = list == 0 ? s.RefPicList0[i] : s.RefPicList1[i];
                fprintf(log, " %s", Describe(driver, entry).c_str());
            }
        }
        LogWeights(log, "luma", s.luma_weight_l0_flag, s.luma_weight_l0, s.luma_offset_l0,
                   counts[0]);
        // The chroma weights are stored in pairs and walked here as one flat array, hence twice
        // the count. The entry chroma3 is the second component of reference 1.
        LogWeights(log, "chroma", s.chroma_weight_l0_flag, s.chroma_weight_l0[0],
                   s.chroma_offset_l0[0], counts[0] * 2);
        fprintf(log, "\n");
    }
    // Flushed after each picture, so the log is complete up to here even if the program ends
    // without vaTerminate.
    fflush(log);
}

// ---- Configurations ----------------------------------------------------------------------------

VAStatus QueryProfiles(VADriverContextP, VAProfile* profiles, int* count) {
    // The caller's array has room for as many entries as max_profiles says, which the init
    // function sets to 2. Another profile has to raise that number too.
    profiles[0] = VAProfileH264High;
    profiles[1] = VAProfileH264Main;
    *count = 2;
    return VA_STATUS_SUCCESS;
}

VAStatus QueryEntrypoints(VADriverContextP, VAProfile, VAEntrypoint* entrypoints, int* count) {
    entrypoints[0] = VAEntrypointVLD;
    *count = 1;
    return VA_STATUS_SUCCESS;
}

VAStatus GetAttributes(VADriverContextP, VAProfile, VAEntrypoint, VAConfigAttrib* attributes,
                       int count) {
    for (int i = 0; i < count; i++) {
        // An attribute that the driver doesn't know is marked in its own value while the call
        // succeeds, so a caller can ask about several at once and still get the pixel format.
        attributes[i].value = attributes[i].type == VAConfigAttribRTFormat
                                  ? uint32_t{VA_RT_FORMAT_YUV420}
                                  : uint32_t{VA_ATTRIB_NOT_SUPPORTED};
    }
    return VA_STATUS_SUCCESS;
}

// Any profile and entrypoint are taken, and nothing is recorded. The id only has to be unique,
// since no later call looks at it; the same goes for contexts.
VAStatus CreateConfig(VADriverContextP context, VAProfile, VAEntrypoint, VAConfigAttrib*, int,
                      VAConfigID* id) {
    *id = Get(context).nextId++;
    return VA_STATUS_SUCCESS;
}

VAStatus CreateContext(VADriverContextP context, VAConfigID, int, int, int, VASurfaceID*, int,
                       VAContextID* id) {
    *id = Get(context).nextId++;
    return VA_STATUS_SUCCESS;
}

// ---- Surfaces ----------------------------------------------------------------------------------

VAStatus CreateSurfaces(VADriverContextP context, unsigned, unsigned width, unsigned height,
                        VASurfaceID* ids, unsigned count, VASurfaceAttrib*, unsigned) {
    Driver& driver = Get(context);
    for (unsigned i = 0; i < count; i++) {
        ids[i] = driver.nextId++;
        SoftPicture& picture = driver.surfaces[ids[i]].picture;
        // Chroma has half the size in both directions, so odd sizes are rounded up. A surface of
        // 853x480 becomes 854x480, with 409920 bytes of luma and 204960 of interleaved chroma.
        picture.width = (width + 1) & ~1U;
        picture.height = (height + 1) & ~1U;
        picture.nv12.resize(size_t{picture.width} * picture.height * 3 / 2);
    }
    return VA_STATUS_SUCCESS;
}

VAStatus DestroySurfaces(VADriverContextP context, VASurfaceID* ids, int count) {
    for (int i = 0; i < count; i++) {
        // The packet stays in the decoder, so later pictures that refer to this one can still be
        // decoded. Ids that aren't known are passed over.
        Get(context).surfaces.erase(ids[i]);
    }
    return VA_STATUS_SUCCESS;
}

VAStatus QuerySurfaceAttributes(VADriverContextP, VAConfigID, VASurfaceAttrib* list,
                                unsigned* count) {
    VASurfaceAttrib format = {VASurfaceAttribPixelFormat,
                              VA_SURFACE_ATTRIB_GETTABLE | VA_SURFACE_ATTRIB_SETTABLE,
                              {VAGenericValueTypeInteger, {}}};
    format.value.value.i = VA_FOURCC_NV12;
    // Without a list the caller wants just the count, to allocate one.
    if (list) {
        list[0] = format;
    }
    *count = 1;
    return VA_STATUS_SUCCESS;
}

// Pixels come into being here, not in EndPicture. PutSurface, DeriveImage and GetImage call this
// function directly and not its kLocked form: they already hold driverLock, and a std::mutex can't
// be taken twice by one thread.
VAStatus SyncSurface(VADriverContextP context, VASurfaceID id) {
    Driver& driver = Get(context);
    const auto found = driver.surfaces.find(id);
    if (found == driver.surfaces.end()) {
        return VA_STATUS_ERROR_INVALID_SURFACE;
    }
    driver.decoder.Finish(&found->second.picture);
    return VA_STATUS_SUCCESS;
}

// Decoding runs inside the calls that need the pixels and never in the background, so a caller
// that polls has nothing to wait for.
VAStatus QueryStatus(VADriverContextP, VASurfaceID, VASurfaceStatus* status) {
    *status = VASurfaceReady;
    return VA_STATUS_SUCCESS;
}

VAStatus PutSurface(VADriverContextP context, VASurfaceID id, void* drawable, short srcX,
                    short srcY, unsigned short srcWidth, unsigned short srcHeight, short dstX,
                    short dstY, unsigned short dstWidth, unsigned short dstHeight, VARectangle*,
                    unsigned, unsigned) {
    // This also proves that the surface exists. Without that, the lookup with [] below would add
    // an empty one.
    if (SyncSurface(context, id) != VA_STATUS_SUCCESS) {
        return VA_STATUS_ERROR_INVALID_SURFACE;
    }
    const SoftPicture& picture = Get(context).surfaces[id].picture;
    auto* const display = static_cast<Display*>(context->native_dpy);
    // The X11 drawable's id is the value of the pointer itself; there is nothing behind it to
    // read.
    const auto target = reinterpret_cast<uintptr_t>(drawable);
    std::vector<uint32_t> pixels(size_t{dstWidth} * dstHeight);
    for (uint32_t y = 0; y < dstHeight; y++) {
        for (uint32_t x = 0; x < dstWidth; x++) {
            // Takes the nearest source pixel. When 1280 columns are shown in 640, x = 100 reads
            // column 100 * 1280 / 640 = 200. The multiplication has to come first, since srcWidth
            // / dstWidth alone would be cut to a whole number.
            pixels[size_t{y} * dstWidth + x] =
                SoftPicture_ToRGB(picture, static_cast<uint32_t>(srcX) + x * srcWidth / dstWidth,
                                  static_cast<uint32_t>(srcY) + y * srcHeight / dstHeight);
        }
    }
    Window root;
    int left, top;
    unsigned width, height, border, depth;
    // Only the depth is used. The server refuses an image whose depth isn't that of the drawable.
    XGetGeometry(display, target, &root, &left, &top, &width, &height, &border, &depth);
    XImage* const image =
        XCreateImage(display, DefaultVisual(display, 0), depth, ZPixmap, 0,
                     reinterpret_cast<char*>(pixels.data()), dstWidth, dstHeight, 32, dstWidth * 4);
    GC gc = XCreateGC(display, target, 0, nullptr);
    XPutImage(display, target, gc, image, 0, 0, dstX, dstY, dstWidth, dstHeight);
    // Waits until the server has drawn the image, so a test that reads the window right after this
    // call finds the picture there.
    XSync(display, False);
    XFreeGC(display, gc);
    // XDestroyImage frees the memory that data points to, but these pixels belong to the vector,
    // which frees them itself.
    image->data = nullptr;
    XDestroyImage(image);
    return VA_STATUS_SUCCESS;
}

// ---- Buffers -----------------------------------------------------------------------------------

VAStatus CreateBuffer(VADriverContextP context, VAContextID, VABufferType type, unsigned size,
                      unsigned count, void* data, VABufferID* id) {
    Driver& driver = Get(context);
    *id = driver.nextId++;
    Buffer& buffer = driver.buffers[*id];
    // Without data from the caller the bytes are zero. The cast makes the product a size_t, so it
    // doesn't wrap at 32 bits, and `shared` gets its default, null.
    buffer = {type, size, count, std::vector<uint8_t>(size_t{size} * count)};
    if (data) {
        memcpy(buffer.data.data(), data, buffer.data.size());
    }
    return VA_STATUS_SUCCESS;
}

VAStatus MapBuffer(VADriverContextP context, VABufferID id, void** data) {
    // The address holds until the buffer is destroyed, since entries of a std::map don't move and
    // the vector isn't resized after CreateBuffer. That is why unmapping has nothing to do.
    Buffer& buffer = Get(context).buffers[id];
    *data = buffer.shared ? buffer.shared : buffer.data.data();
    return VA_STATUS_SUCCESS;
}

// What a kernel's driver would know by this handle.
VAStatus AcquireBuffer(VADriverContextP context, VABufferID id, VABufferInfo* info) {
    void* data = nullptr;
    MapBuffer(context, id, &data);
    // The handle is an address in this process, so it means nothing to another one.
    info->handle = reinterpret_cast<uintptr_t>(data);
    return VA_STATUS_SUCCESS;
}

VAStatus DestroyBuffer(VADriverContextP context, VABufferID id) {
    Get(context).buffers.erase(id);
    return VA_STATUS_SUCCESS;
}

// ---- Decoding ----------------------------------------------------------------------------------

VAStatus BeginPicture(VADriverContextP context, VAContextID, VASurfaceID target) {
    Driver& driver = Get(context);
    // Set even if the surface is unknown and the call fails, so EndPicture checks it again.
    driver.target = target;
    // What was collected for a picture that never reached EndPicture must not end up in this one.
    driver.slices.clear();
    driver.units.clear();
    return driver.surfaces.contains(target) ? VA_STATUS_SUCCESS : VA_STATUS_ERROR_INVALID_SURFACE;
}

// The slices that were announced before, or are by the next buffer.
VAStatus RenderPicture(VADriverContextP context, VAContextID, VABufferID* ids, int count) {
    Driver& driver = Get(context);
    // These two are local, so the parameters of slices and their data have to arrive in the same
    // call. Which comes first doesn't matter.
    std::vector<VASliceParameterBufferH264> slices;
    const Buffer* data = nullptr;
    for (int i = 0; i < count; i++) {
        const Buffer& buffer = driver.buffers[ids[i]];
        if (buffer.type == VAPictureParameterBufferType) {
            memcpy(&driver.params, buffer.data.data(), sizeof driver.params);
        } else if (buffer.type == VAIQMatrixBufferType) {
            memcpy(&driver.matrices, buffer.data.data(), sizeof driver.matrices);
        } else if (buffer.type == VASliceParameterBufferType) {
            // One parameter buffer can describe several slices, all within the one data buffer
            // that it is paired with.
            slices.resize(buffer.count);
            memcpy(slices.data(), buffer.data.data(), slices.size() * sizeof slices[0]);
        } else if (buffer.type == VASliceDataBufferType) {
            data = &buffer;
        }
        // Half of a pair: the other buffer is still to come.
        if (!data || slices.empty()) {
            continue;
        }
        for (const VASliceParameterBufferH264& slice : slices) {
            // The sum is made in size_t, so two large 32-bit values can't wrap to a small one.
            // Offset 100 with size 50 is refused in a buffer of 140 bytes.
            if (size_t{slice.slice_data_offset} + slice.slice_data_size > data->data.size()) {
                return VA_STATUS_ERROR_INVALID_BUFFER;
            }
            const uint8_t* const unit = &data->data[slice.slice_data_offset];
            // Slices come from libva's callers without start codes, but the decoder needs them to
            // tell the units in a packet apart.
            driver.units.insert(driver.units.end(), {0, 0, 1});
            driver.units.insert(driver.units.end(), unit, unit + slice.slice_data_size);
            driver.slices.push_back(slice);
        }
        // Both halves are used up. If the data stayed, the next parameter buffer would be paired
        // with it at once, before its own data came.
        slices.clear();
        data = nullptr;
    }
    return VA_STATUS_SUCCESS;
}

// Brings libva's record into the form that SoftDecoder::Add makes its header from. Fields that
// aren't copied stay 0, and EndPicture fills in the reference counts afterwards. The frame number
// and the picture's order are left out, since the slice headers in the stream carry them.
DXVA_PicParams_H264 ToDXVA(const VAPictureParameterBufferH264& v) {
    const auto& s = v.seq_fields.bits;
    const auto& f = v.pic_fields.bits;
    DXVA_PicParams_H264 p = {};
    p.wFrameWidthInMbsMinus1 = v.picture_width_in_mbs_minus1;
    p.wFrameHeightInMbsMinus1 = v.picture_height_in_mbs_minus1;
    p.num_ref_frames = v.num_ref_frames;
    p.wBitFields =
        static_cast<uint16_t>(s.chroma_format_idc << DXVA_CHROMA_FORMAT_SHIFT |
                              f.weighted_bipred_idc << DXVA_WEIGHTED_BIPRED_SHIFT |
                              (f.weighted_pred_flag ? DXVA_WEIGHTED_PRED : 0) |
                              (s.frame_mbs_only_flag ? DXVA_FRAME_MBS_ONLY : 0) |
                              (f.transform_8x8_mode_flag ? DXVA_TRANSFORM_8X8 : 0) |
                              (f.constrained_intra_pred_flag ? DXVA_CONSTRAINED_INTRA_PRED : 0));
    p.pic_init_qp_minus26 = v.pic_init_qp_minus26;
    p.pic_init_qs_minus26 = v.pic_init_qs_minus26;
    p.chroma_qp_index_offset = v.chroma_qp_index_offset;
    p.second_chroma_qp_index_offset = v.second_chroma_qp_index_offset;
    p.log2_max_frame_num_minus4 = s.log2_max_frame_num_minus4;
    p.pic_order_cnt_type = s.pic_order_cnt_type;
    p.log2_max_pic_order_cnt_lsb_minus4 = s.log2_max_pic_order_cnt_lsb_minus4;
    p.delta_pic_order_always_zero_flag = s.delta_pic_order_always_zero_flag;
    p.direct_8x8_inference_flag = s.direct_8x8_inference_flag;
    p.entropy_coding_mode_flag = f.entropy_coding_mode_flag;
    p.pic_order_present_flag = f.pic_order_present_flag;
    p.deblocking_filter_control_present_flag = f.deblocking_filter_control_present_flag;
    p.redundant_pic_cnt_present_flag = f.redundant_pic_cnt_present_flag;
    return p;
}

VAStatus EndPicture(VADriverContextP context, VAContextID) {
    Driver& driver = Get(context);
    // BeginPicture may have failed, or no slices came. This is checked before the order is set and
    // a packet is added, so a refused picture leaves no trace in the stream.
    if (!driver.surfaces.contains(driver.target) || driver.slices.empty()) {
        return VA_STATUS_ERROR_INVALID_SURFACE;
    }
    Surface& surface = driver.surfaces[driver.target];
    surface.order = GetOrder(driver.params.CurrPic);
    if (driver.log) {
        Log(driver);
    }
    // The records of a slice have the counts that its header overrides, or the defaults.
    DXVA_PicParams_H264 picture = ToDXVA(driver.params);
    picture.num_ref_idx_l0_active_minus1 = driver.slices[0].num_ref_idx_l0_active_minus1;
    picture.num_ref_idx_l1_active_minus1 = driver.slices[0].num_ref_idx_l1_active_minus1;
    // Has no values until SoftDecoder_ToZigZag has filled the six small and two large lists. That
    // has to happen before Add, which reads the record as raw bytes.
    DXVA_Qmatrix_H264 matrices;
    SoftDecoder_ToZigZag(driver.matrices.ScalingList4x4, driver.matrices.ScalingList8x8, &matrices);
    // Only queues the picture; SyncSurface decodes it later. Add copies the slices into its
    // packet, so the next BeginPicture can clear the units.
    driver.decoder.Add(picture, matrices, driver.units, &surface.picture);
    return VA_STATUS_SUCCESS;
}

// ---- Images ------------------------------------------------------------------------------------

VAStatus QueryImageFormats(VADriverContextP, VAImageFormat* formats, int* count) {
    // The caller's array needs room for max_image_formats entries, which the init function takes
    // from the same table.
    std::copy(std::begin(kFormats), std::end(kFormats), formats);
    *count = std::size(kFormats);
    return VA_STATUS_SUCCESS;
}

VAStatus CreateImage(VADriverContextP context, VAImageFormat* format, int width, int height,
                     VAImage* image) {
    Driver& driver = Get(context);
    const auto w = static_cast<uint32_t>(width), h = static_cast<uint32_t>(height);
    // A width of 1280 gives a pitch of 1312 for NV12 and 5184 for BGRX, so a caller that takes the
    // width for the pitch gets skewed pictures. With 720 rows of NV12, the chroma starts at 1312 *
    // 720 = 944640, which is also in the offsets.
    const bool isNV12 = format->fourcc == VA_FOURCC_NV12;
    // Other pitches than the callers'.
    const uint32_t pitch = isNV12 ? w + 32 : w * 4 + 64;
    *image = {.image_id = driver.nextId++,
              .format = *format,
              .width = static_cast<uint16_t>(w),
              .height = static_cast<uint16_t>(h),
              .data_size = isNV12 ? pitch * h * 3 / 2 : pitch * h,
              .num_planes = isNV12 ? 2U : 1U,
              .pitches = {pitch, isNV12 ? pitch : 0, 0},
              .offsets = {0, isNV12 ? pitch * h : 0, 0}};
    CreateBuffer(context, 0, VAImageBufferType, image->data_size, 1, nullptr, &image->buf);
    // Stored only now that CreateBuffer has filled in buf, since GetImage and DestroyImage find
    // the buffer through this copy.
    driver.images[image->image_id] = *image;
    return VA_STATUS_SUCCESS;
}

VAStatus DeriveImage(VADriverContextP context, VASurfaceID id, VAImage* image) {
    Driver& driver = Get(context);
    // The variable is read at each call, so a test can change it while the driver runs. The
    // surface is decoded before its memory is handed out.
    if (getenv("QEV_VIDEO_NO_DERIVE") || SyncSurface(context, id) != VA_STATUS_SUCCESS) {
        return VA_STATUS_ERROR_OPERATION_FAILED;
    }
    SoftPicture& picture = driver.surfaces[id].picture;
    *image = {.image_id = driver.nextId++,
              .format = kFormats[0],
              .width = static_cast<uint16_t>(picture.width),
              .height = static_cast<uint16_t>(picture.height),
              .data_size = static_cast<uint32_t>(picture.nv12.size()),
              .num_planes = 2,
              .pitches = {picture.width, picture.width, 0},
              .offsets = {0, picture.width * picture.height, 0}};
    CreateBuffer(context, 0, VAImageBufferType, 0, 0, nullptr, &image->buf);
    // The buffer itself has no bytes; mapping it gives the surface's own memory, with the
    // surface's tight pitch. A picture that is decoded into the surface later shows up there too,
    // and the surface has to outlive the use of the image.
    driver.buffers[image->buf].shared = picture.nv12.data();
    driver.images[image->image_id] = *image;
    return VA_STATUS_SUCCESS;
}

VAStatus DestroyImage(VADriverContextP context, VAImageID id) {
    Driver& driver = Get(context);
    // The buffer goes first, because its id is in the image's record. For a derived image that
    // drops only the pointer, and the surface keeps its pixels.
    driver.buffers.erase(driver.images[id].buf);
    driver.images.erase(id);
    return VA_STATUS_SUCCESS;
}

VAStatus GetImage(VADriverContextP context, VASurfaceID id, int x0, int y0, unsigned width,
                  unsigned height, VAImageID imageId) {
    Driver& driver = Get(context);
    if (getenv("QEV_VIDEO_NO_IMAGES") || SyncSurface(context, id) != VA_STATUS_SUCCESS) {
        return VA_STATUS_ERROR_INVALID_SURFACE;
    }
    const SoftPicture& picture = driver.surfaces[id].picture;
    const VAImage& image = driver.images[imageId];
    uint8_t* const data = driver.buffers[image.buf].data.data();
    const auto left = static_cast<uint32_t>(x0), top = static_cast<uint32_t>(y0);
    if (left + width > picture.width || top + height > picture.height) {
        return VA_STATUS_ERROR_INVALID_PARAMETER;
    }
    // The region lands in the top left corner of the image, wherever it was in the surface. Rows
    // are placed by the image's pitch on one side and the surface's width on the other.
    for (uint32_t y = 0; y < height; y++) {
        if (image.format.fourcc == VA_FOURCC_NV12) {
            memcpy(data + size_t{y} * image.pitches[0],
                   &picture.nv12[size_t{picture.width} * (top + y) + left], width);
            // One row of chroma serves two of luma: with top 0, y = 6 fills chroma row 3. It is
            // `width` bytes long as well, since a pair of U and V covers two pixels.
            if (y % 2 == 0) {
                memcpy(
                    data + image.offsets[1] + size_t{y / 2} * image.pitches[1],
                    &picture.nv12[size_t{picture.width} * (picture.height + (top + y) / 2) + left],
                    width);
            }
        } else {
            for (uint32_t x = 0; x < width; x++) {
                const uint32_t pixel = SoftPicture_ToRGB(picture, left + x, top + y);
                memcpy(data + size_t{y} * image.pitches[0] + size_t{x} * 4, &pixel, 4);
            }
        }
    }
    return VA_STATUS_SUCCESS;
}

VAStatus Terminate(VADriverContextP context) {
    // The lock that is held during this call isn't part of the driver, so it outlives the delete.
    Driver* const driver = &Get(context);
    if (driver->log) {
        fclose(driver->log);
    }
    delete driver;
    return VA_STATUS_SUCCESS;
}

}  // namespace

// Two steps, because ## pastes its operands without expanding them. With one macro the name would
// contain the words VA_MAJOR_VERSION and not the number.
#define INIT_NAME_OF(major, minor) __vaDriverInit_##major##_##minor
#define INIT_NAME(major, minor) INIT_NAME_OF(major, minor)

// libva loads the driver and looks this function up by its name, which contains the version of the
// headers. The context and its table come from libva; the function fills them in and hangs the
// driver's state on them for Get.
extern "C" VAStatus INIT_NAME(VA_MAJOR_VERSION, VA_MINOR_VERSION)(VADriverContextP context) {
    auto* const driver = new Driver;
    if (const char* const path = getenv("QEV_VIDEO_LOG")) {
        // The file is emptied at each start. If it can't be opened, log stays null and the driver
        // works without one.
        driver->log = fopen(path, "w");
    }
    context->pDriverData = driver;
    context->version_major = VA_MAJOR_VERSION;
    context->version_minor = VA_MINOR_VERSION;
    // Callers allocate their arrays by these maximums, so they have to cover what the query
    // functions write.
    context->max_profiles = 2;
    context->max_entrypoints = 1;
    context->max_attributes = 1;
    context->max_image_formats = std::size(kFormats);
    // libva turns down a driver with 0 here, so it is 1 although the subpicture calls are
    // unimplemented.
    context->max_subpic_formats = 1;
    context->max_display_attributes = 1;
    context->str_vendor = "a driver for tests";
    VADriverVTable& table = *context->vtable;
    // Functions that use the driver's records go into the table with the lock around them.
    // Unimplemented and Nothing touch no shared state and go in bare.
    table.vaTerminate = kLocked<Terminate>;
    table.vaQueryConfigProfiles = kLocked<QueryProfiles>;
    table.vaQueryConfigEntrypoints = kLocked<QueryEntrypoints>;
    table.vaQueryConfigAttributes = Unimplemented;
    table.vaCreateConfig = kLocked<CreateConfig>;
    table.vaDestroyConfig = Nothing;
    table.vaGetConfigAttributes = kLocked<GetAttributes>;
    // libva sends the older call to vaCreateSurfaces2 when a driver has that, so one
    // implementation is enough.
    table.vaCreateSurfaces = Unimplemented;
    table.vaCreateSurfaces2 = kLocked<CreateSurfaces>;
    table.vaQuerySurfaceAttributes = kLocked<QuerySurfaceAttributes>;
    table.vaDestroySurfaces = kLocked<DestroySurfaces>;
    table.vaCreateContext = kLocked<CreateContext>;
    table.vaDestroyContext = Nothing;
    table.vaCreateBuffer = kLocked<CreateBuffer>;
    table.vaBufferSetNumElements = Unimplemented;
    table.vaMapBuffer = kLocked<MapBuffer>;
    table.vaUnmapBuffer = Nothing;
    table.vaDestroyBuffer = kLocked<DestroyBuffer>;
    table.vaAcquireBufferHandle = kLocked<AcquireBuffer>;
    table.vaReleaseBufferHandle = Nothing;
    table.vaBeginPicture = kLocked<BeginPicture>;
    table.vaRenderPicture = kLocked<RenderPicture>;
    table.vaEndPicture = kLocked<EndPicture>;
    table.vaSyncSurface = kLocked<SyncSurface>;
    table.vaQuerySurfaceStatus = kLocked<QueryStatus>;
    table.vaPutSurface = kLocked<PutSurface>;
    table.vaQueryImageFormats = kLocked<QueryImageFormats>;
    table.vaCreateImage = kLocked<CreateImage>;
    table.vaDeriveImage = kLocked<DeriveImage>;
    table.vaDestroyImage = kLocked<DestroyImage>;
    table.vaSetImagePalette = Unimplemented;
    table.vaGetImage = kLocked<GetImage>;
    table.vaPutImage = Unimplemented;
    table.vaQuerySubpictureFormats = Unimplemented;
    table.vaCreateSubpicture = Unimplemented;
    table.vaDestroySubpicture = Unimplemented;
    table.vaSetSubpictureImage = Unimplemented;
    table.vaSetSubpictureChromakey = Unimplemented;
    table.vaSetSubpictureGlobalAlpha = Unimplemented;
    table.vaAssociateSubpicture = Unimplemented;
    table.vaDeassociateSubpicture = Unimplemented;
    table.vaQueryDisplayAttributes = Unimplemented;
    table.vaGetDisplayAttributes = Unimplemented;
    table.vaSetDisplayAttributes = Unimplemented;
    return VA_STATUS_SUCCESS;
}
