/*
 * Fills the table of XvBA's functions with simple answers that count contexts, sessions, surfaces
 * and buffers in the live FakeXvba, reached through a file-wide pointer. Starting a picture notes
 * its surface, decoding stores the first byte of the slices' data in it, and reading the surface
 * back spreads that byte over a whole NV12 picture. A test picks a function to fail by its name,
 * and creation then changes no count.
 */
#include "mks/renderers/video/testing/fakeXvba.h"

#include <cstring>
#include <vector>

namespace {

FakeXvba* fake;

struct Surface {
    uint8_t value = 0;
};
struct Buffer {
    // This must stay the first member: the library's callers hold a pointer to the record, and
    // destroying the buffer casts it back to the whole Buffer.
    XVBABuffer record;
    std::vector<uint8_t> data;
};
// Set when a picture is started and written through by Decode, so the start has to come first.
Surface* target;

int Answer(const char* function) { return fake->failing == function ? 1 : XVBA_SUCCESS; }

// Makes an object of the library's, which is only a number here unless it is given.
int Make(const char* function, int* count, XVBAHandleOutput* output, void* object = nullptr) {
    // The count and the handle change only on success, so a failed creation needs no matching
    // destruction.
    const int answer = Answer(function);
    if (answer == XVBA_SUCCESS) {
        ++*count;
        // Contexts and sessions share one number that isn't null; nothing here dereferences it.
        output->handle = object ? object : reinterpret_cast<void*>(uintptr_t{0x10});
    }
    return answer;
}

// The surface is allocated only when the call is going to succeed, since Make would drop the
// pointer on failure and leak it.
int MakeSurface(const char* function, XVBAHandleOutput* output) {
    return Make(function, &fake->numSurfaces, output,
                fake->failing == function ? nullptr : new Surface);
}

int CreateBuffer(XVBACreateBuffersInput* input, XVBAHandleOutput* output) {
    constexpr size_t kCapacity = 1 << 20;
    // Checked before allocating, for the same reason as in MakeSurface; Make then comes to the
    // same answer.
    if (Answer("CreateDecodeBuffers") != XVBA_SUCCESS) {
        return 1;
    }
    auto* const buffer = new Buffer{{}, std::vector<uint8_t>(kCapacity)};
    // The record points into the vector's storage, so the vector must not be resized while the
    // buffer lives.
    buffer->record = {sizeof buffer->record, input->type, kCapacity, buffer->data.data(), 0, 0};
    return Make("CreateDecodeBuffers", &fake->numBuffers, output, buffer);
}

int Decode(XVBABuffersInput* input) {
    for (uint32_t i = 0; i < input->count; i++) {
        const XVBABuffer& buffer = *input->buffers[i];
        // Buffers of other types are passed over. With several data buffers the last one decides
        // both the value and the size.
        if (buffer.type == XVBA_BUFFER_DATA) {
            target->value = *static_cast<const uint8_t*>(buffer.data);
            fake->dataSize = buffer.dataSize;
        }
    }
    return Answer("DecodePicture");
}

int GetPixels(XVBAGetSurfaceInput* input) {
    // Luma takes pitch times height bytes and chroma half as many: a pitch of 256 and a height of
    // 144 make 55296 bytes.
    memset(input->pixels, static_cast<Surface*>(input->surface)->value,
           size_t{input->pitch} * input->height * 3 / 2);
    return Answer("GetSurface");
}

}  // namespace

FakeXvba::FakeXvba() {
    fake = this;
    xvba_funcs = {
        .XVBAQueryExtension =
            [](Display*, int* found) {
                *found = fake->version;
                return 1;
            },
        .XVBACreateContext =
            [](XVBACreateContextInput*, XVBAHandleOutput* output) {
                return Make("CreateContext", &fake->numContexts, output);
            },
        .XVBADestroyContext =
            [](void*) {
                fake->numContexts--;
                return XVBA_SUCCESS;
            },
        .XVBAGetSessionInfo =
            [](XVBAHandleInput*, XVBASessionInfo* info) {
                // This must match what XVBAGetCapDecode writes below, a list head and one
                // capability, because the caller sizes its memory by it.
                info->capabilitiesSize = sizeof(XVBACapabilityList) + sizeof(XVBADecodeCapability);
                return Answer("GetSessionInfo");
            },
        .XVBACreateSurface =
            [](XVBACreateSurfaceInput*, XVBAHandleOutput* output) {
                return MakeSurface("CreateSurface", output);
            },
        .XVBADestroySurface =
            [](void* surface) {
                fake->numSurfaces--;
                delete static_cast<Surface*>(surface);
                return XVBA_SUCCESS;
            },
        .XVBASyncSurface =
            [](XVBASyncSurfaceInput*, XVBASyncSurfaceOutput* output) {
                // Each question uses up one pending answer: with numPending at 2, two calls say
                // pending and the third says done.
                output->status = fake->numPending != 0 ? XVBA_PENDING : 0;
                fake->numPending -= fake->numPending != 0 ? 1 : 0;
                return Answer("SyncSurface");
            },
        .XVBAGetSurface = GetPixels,
        .XVBATransferSurface =
            [](XVBATransferSurfaceInput*) {
                fake->numCopied++;
                return Answer("TransferSurface");
            },
        .XVBACreateDecodeBuffers = CreateBuffer,
        .XVBADestroyDecodeBuffers =
            [](XVBABuffersInput* input) {
                fake->numBuffers--;
                // Only the first buffer of the list is freed and counted, so buffers are to be
                // destroyed one per call.
                delete reinterpret_cast<Buffer*>(input->buffers[0]);
                return XVBA_SUCCESS;
            },
        .XVBAGetCapDecode =
            [](XVBAHandleInput*, void* list) {
                const XVBACapabilityList head = {sizeof head, 1};
                const XVBADecodeCapability high = {sizeof high, XVBA_H264, XVBA_H264_HIGH,
                                                   XVBA_NV12};
                memcpy(list, &head, sizeof head);
                // The capability follows the head directly, and the head's count of 1 announces
                // it.
                memcpy(static_cast<uint8_t*>(list) + sizeof head, &high, sizeof high);
                return Answer("GetCapDecode");
            },
        .XVBACreateDecode =
            [](XVBACreateDecodeInput*, XVBAHandleOutput* output) {
                return Make("CreateDecode", &fake->numSessions, output);
            },
        .XVBADestroyDecode =
            [](void*) {
                fake->numSessions--;
                return XVBA_SUCCESS;
            },
        .XVBAStartDecodePicture =
            [](XVBAStartPictureInput* input) {
                target = static_cast<Surface*>(input->surface);
                return Answer("StartDecodePicture");
            },
        .XVBADecodePicture = Decode,
        .XVBAEndDecodePicture = [](XVBAHandleInput*) { return Answer("EndDecodePicture"); },
        .XVBACreateGLSharedSurface =
            [](XVBASharedSurfaceInput*, XVBAHandleOutput* output) {
                return MakeSurface("CreateGLSharedSurface", output);
            },
        .isLoaded = true,
    };
}

FakeXvba::~FakeXvba() {
    // The table's entries read the pointer that is cleared next, so they go first.
    xvba_funcs = {};
    fake = nullptr;
}
