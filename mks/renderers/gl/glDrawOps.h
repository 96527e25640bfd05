// Draws, clears and copies of the guest's contexts: slots of the shared part's table, which says
// what they do (shimTypes.h).
#pragma once

#include "mks/renderers/shim/shimTypes.h"

#define GL_DRAW_OP(slot) std::remove_pointer_t<decltype(Shim3DOps::slot)> GLDraw_##slot
GL_DRAW_OP(PredCopyRegion);
GL_DRAW_OP(PredCopy);
GL_DRAW_OP(PredConvertRegion);
GL_DRAW_OP(PredConvert);
GL_DRAW_OP(PredResolveCopy);
GL_DRAW_OP(GenMips);
GL_DRAW_OP(Clear);
GL_DRAW_OP(ClearRenderTargetView);
GL_DRAW_OP(ClearDepthStencilView);
GL_DRAW_OP(Draw);
GL_DRAW_OP(DrawIndexed);
GL_DRAW_OP(DrawInstanced);
GL_DRAW_OP(DrawIndexedInstanced);
GL_DRAW_OP(DrawAuto);
GL_DRAW_OP(PredTransferFromBuffer);
#undef GL_DRAW_OP

void GLDraw_ExitPolylines();  // with the renderer
