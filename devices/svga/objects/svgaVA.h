// Video objects of the guest: decoders and processors, which it describes in object tables 6 and 7.
//
// The adapter keeps a record of each that is used, and asks the renderer for an object when it is
// needed. A renderer may have none to give: then the guest's object has none behind it, and does
// nothing. Only with "mks.enableHardwareVideo", and no command uses them: guests can have their
// tables, and drop objects.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstdint>

#include "lib/svga/svga3dSurface.h"

struct SVGAVADecoder {
    uint32_t id = kSVGA3dNoId;
    uint32_t hostId = kSVGA3dNoId;  // of the renderer's decoder, or none
    uint32_t profile = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t outputFormat = 0;  // SVGA3dFormat
    uint32_t numRenderTargets = 0;
};

struct SVGAVAProcessor {
    uint32_t id = kSVGA3dNoId;
    uint32_t hostId = kSVGA3dNoId;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t framesPerSecond = 0;
    uint32_t outputFormat = 0;
};

void SVGAVA_Init(bool isEnabled);
void SVGAVA_Exit();
bool SVGAVA_IsEnabled();

// With a renderer's object, if it gives one. Null when the table has no valid entry of that number.
SVGAVADecoder* SVGAVA_GetDecoder(uint32_t id);
SVGAVAProcessor* SVGAVA_GetProcessor(uint32_t id);

// Nothing happens for ids without a record.
void SVGAVA_DestroyDecoder(uint32_t id);
void SVGAVA_DestroyProcessor(uint32_t id);
void SVGAVA_DestroyAll();

void SVGAVA_DropRendererObjects();  // before the renderer changes; the records stay
void SVGAVA_Reclaim();              // SVGA_REQUEST_RECLAIM
