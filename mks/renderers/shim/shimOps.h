// The 3D operations that all 3D renderers share.
//
//     Shim3D_Start(&shim3DOpsOfMine, &MKSRenderOpsMine);
//
// A 3D renderer fills its slots of the render operations with the functions below; they keep the
// contexts' state and reach the renderer's own objects through a table of 42 slots.
//
//     shimTypes.h         that table and its records
//     shimDrawState.h     the state that a draw gets
//     shimInt.h           the shared record, the ids and the contexts
//     shimSurfaceViews.h  caches of views, samplers and blend states
//     shimDx.cc           DX contexts: state, objects, draws and copies
//     shimLegacy.cc       legacy contexts: state, draws and clears
//     shimPrograms.h      their programs
//     shimQuadBlit.h      internal shaders, and the rectangle that they are drawn with
//     shimMS.cc           multisampled surfaces, sample by sample
//     testing/            a renderer that records its calls
//
// There is one instance, which takes no locks: see mksRenderOps.h.
#pragma once

#include <span>
#include <type_traits>

#include "mks/renderers/mksRenderOpsTable.h"
#include "mks/renderers/shim/shimTypes.h"

// Both tables must live until the stop. `renderOps` are the renderer's own.
void Shim3D_Start(const Shim3DOps* ops, const MKSRenderOpsTable* renderOps);
// Destroys all objects and contexts that are left.
void Shim3D_Stop();

// ---- Render operations ------------------------------------------------------------------------
//
// Each does what the slot of its name in MKSRenderOpsTable does, and has its arguments:
//
//     const MKSRenderOpsTable MKSRenderOpsMine = {
//         ...
//         .DXDraw = Shim3D_DXDraw,

#define SHIM3D_RENDER_OP(slot) \
    std::remove_pointer_t<decltype(MKSRenderOpsTable::slot)> Shim3D_##slot

SHIM3D_RENDER_OP(CreateContext);  // 2
SHIM3D_RENDER_OP(DestroyContext);
SHIM3D_RENDER_OP(DefineSurface);
SHIM3D_RENDER_OP(DestroySurface);  // 6
SHIM3D_RENDER_OP(SurfaceStretchBlt);
SHIM3D_RENDER_OP(GenerateMipmaps);
SHIM3D_RENDER_OP(DefineShader);
SHIM3D_RENDER_OP(DestroyShader);
SHIM3D_RENDER_OP(DrawPrimitives);
SHIM3D_RENDER_OP(ClearLegacy);
SHIM3D_RENDER_OP(LogicOpsColorFill);
SHIM3D_RENDER_OP(FillRect);

SHIM3D_RENDER_OP(DXDefineContext);  // 49
SHIM3D_RENDER_OP(DXDestroyContext);
SHIM3D_RENDER_OP(DXDraw);
SHIM3D_RENDER_OP(DXDrawIndexed);
SHIM3D_RENDER_OP(DXDrawInstanced);
SHIM3D_RENDER_OP(DXDrawIndexedInstanced);
SHIM3D_RENDER_OP(DXDrawAuto);
SHIM3D_RENDER_OP(DXClearRenderTargetView);
SHIM3D_RENDER_OP(DXClearDepthStencilView);
SHIM3D_RENDER_OP(DXClearUAViewUint);
SHIM3D_RENDER_OP(DXClearUAViewFloat);
SHIM3D_RENDER_OP(DXPredCopyRegion);
SHIM3D_RENDER_OP(DXPredCopy);
SHIM3D_RENDER_OP(DXPredConvertRegion);
SHIM3D_RENDER_OP(DXPredConvert);  // DXResolveCopy is the renderer's
SHIM3D_RENDER_OP(DXPredResolveCopy);
SHIM3D_RENDER_OP(DXPresentBlt);
SHIM3D_RENDER_OP(DXGenMips);
SHIM3D_RENDER_OP(DXTransferFromBuffer);
SHIM3D_RENDER_OP(DXPredTransferFromBuffer);

SHIM3D_RENDER_OP(DXDefineShaderResourceView);  // 70
SHIM3D_RENDER_OP(DXDestroyShaderResourceView);
SHIM3D_RENDER_OP(DXDefineRenderTargetView);
SHIM3D_RENDER_OP(DXDestroyRenderTargetView);
SHIM3D_RENDER_OP(DXDefineDepthStencilView);
SHIM3D_RENDER_OP(DXDestroyDepthStencilView);
SHIM3D_RENDER_OP(DXDefineUAView);
SHIM3D_RENDER_OP(DXDestroyUAView);
SHIM3D_RENDER_OP(DXDefineElementLayout);
SHIM3D_RENDER_OP(DXDestroyElementLayout);
SHIM3D_RENDER_OP(DXDefineBlendState);
SHIM3D_RENDER_OP(DXDestroyBlendState);
SHIM3D_RENDER_OP(DXDefineDepthStencilState);
SHIM3D_RENDER_OP(DXDestroyDepthStencilState);
SHIM3D_RENDER_OP(DXDefineRasterizerState);
SHIM3D_RENDER_OP(DXDestroyRasterizerState);
SHIM3D_RENDER_OP(DXDefineSamplerState);
SHIM3D_RENDER_OP(DXDestroySamplerState);
SHIM3D_RENDER_OP(DXDefineShader);
SHIM3D_RENDER_OP(DXDestroyShader);
SHIM3D_RENDER_OP(DXDefineStreamOutput);
SHIM3D_RENDER_OP(DXDestroyStreamOutput);
SHIM3D_RENDER_OP(SetBufferStreamOutState);
SHIM3D_RENDER_OP(GetBufferStreamOutState);  // 93

#undef SHIM3D_RENDER_OP

// The slots WriteImages and ReadbackImage: multisampled images, sample by sample. There are at most
// 16 samples.
void Shim3D_WriteMultisample(std::span<const MKSRenderImageMap> samples,
                             const MKSRenderImageId& dst);
void Shim3D_ReadMultisample(const MKSRenderImageId& src,
                            std::span<const MKSRenderImageMap> samples);
