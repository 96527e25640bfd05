// What the recorder's control and its operations share. Under the MKS lock.
//
// The file is a stream of 32-bit little-endian words, compressed with gzip unless
// "mksReplay.useGzip" is off:
//
//     0x27373842, 8          magic and version
//     records, of which the first has the device's capabilities
//
// A record begins with two words. Those of the guest's command set are {command, number of words
// that follow} and go on like the guest's own command. Others are {0, MKSRecordKind}. Surfaces,
// contexts and objects have the ids that they had in the recording process.
#pragma once

#include <cstdint>
#include <span>

#include "mks/renderers/mksRenderOpsTable.h"

// What follows the two words; an image id is {surface, face, mip level}.
enum class MKSRecordKind : uint32_t {
    Screens = 0,            // number of words, {id, width, height, x, y} of each screen
    Capabilities = 3,       // 250, {index, value} of each
    WriteImage = 4,         // image id, flags, copy box, pitch, number of bytes, pixels
    End = 5,                // u64 milliseconds since the file was opened
    CreateFence = 11,       // fence's number, from 1
    DestroyFence = 12,      // fence's number
    DXDefineShader = 13,    // u32 id, u32 type + 1, u16 zero, u32 number of bytes, bytecode
    DXDestroyShader = 14,   // id
    DXContext = 15,         // of the DX records that follow
    DXCreateQuery = 16,     // context, id, type, flags, result
    DXDestroyQuery = 17,    // id
    StreamOutState = 18,    // surface, MKSRenderStreamOutState
    DebugMarker = 19,       // number of bytes, text
    ReadMap = 20,           // image id, box
    PaletteBlit = 21,       // source, palette, destination, rectangle, source point
    StreamOutTargets = 22,  // 4 surfaces
    WriteImages = 23,       // image id, pitch, number of bytes, pixels
    ReadbackImage = 24,     // image id
    VideoData = 25,         // decoder, image id, flags, number of entries, entries
    FillRect = 26,          // image id, colour, rectangle
    BasicBitBlt = 27,       // source, destination, operation, copy box
    BasicAlphaBlend = 28,   // source, destination, alpha, both boxes
    ColorKeyBlit = 29,      // destination, key image, source, key, source point, rectangle
};

// The operations while a recording runs: they have the installed renderer do the work, and write
// down what it was.
extern const MKSRenderOpsTable MKSRenderOpsRecord;

// A new file: numbers begin again.
void MKSRenderRecordOps_Reset();

void MKSRenderRecordWriteKind(MKSRecordKind kind, std::span<const uint8_t> body);
void MKSRenderRecordWriteCommand(uint32_t command, std::span<const uint8_t> body);
