// Queries of DX contexts: what was drawn, how long it took, and whether anything was seen.
//
// A query counts from its begin command to its end command, in the renderer while there is a
// renderer's query, and its record keeps what was counted before. When the renderer has done the
// work, the guest finds the result in its memory (SVGADXQueryEntry).
//
// On the adapter's thread with the user lock held, or while the thread is stopped. The MKS lock is
// taken here, around calls of the renderer.
#pragma once

#include <array>
#include <cstdint>

#include "devices/svga/dx/svgaDXContext.h"
#include "mks/renderers/mksRenderTypes.h"

enum class SVGADXHostQuery : uint8_t { None, Defined, Begun, Ended, Fetched };

struct SVGADXQuery {
    uint32_t cid;
    uint32_t id;
    uint32_t hostId = kSVGA3dNoId;
    SVGADXHostQuery host = SVGADXHostQuery::None;
    SVGADXQueryEntry entry;  // as the guest's, with the present state
    std::array<uint8_t, MKS_RENDER_QUERY_RESULT_SIZE> result = {};

    bool IsPredicate() const {
        return entry.type == SVGA3D_QUERY_OCCLUSION_PREDICATE ||
               entry.type == SVGA3D_QUERY_STREAM_OVERFLOW_PREDICATE;
    }
    // Draws may depend on it.
    bool IsReadyPredicate() const {
        return IsPredicate() &&
               (entry.state == SVGADX_QUERY_PENDING || entry.state == SVGADX_QUERY_FINISHED);
    }
};

void SVGADXQuery_Init();
void SVGADXQuery_Exit();

bool SVGADXQuery_Check(uint32_t id, const SVGADXQueryEntry& entry);

SVGADXQuery* SVGADXQuery_Lookup(uint32_t cid, uint32_t id);
// The same, and makes a record if the guest has defined the query.
SVGADXQuery* SVGADXQuery_Get(const SVGADXContext& context, uint32_t id);

// Brings the renderer's query to where the guest's is. False when the renderer can't.
[[nodiscard]] bool SVGADXQuery_Realize(SVGADXContext* context, SVGADXQuery* query);
// Takes it out of the renderer, with what it has counted.
void SVGADXQuery_Unload(SVGADXQuery* query);
// Writes the query's entry, and its result if that isn't there yet.
void SVGADXQuery_Readback(SVGADXQuery* query);

// Both drop the record; Remove reads the query back before. Destroy ends it for the
// guest, and unbinds it.
void SVGADXQuery_Remove(SVGADXQuery* query);
void SVGADXQuery_Destroy(SVGADXContext* context, uint32_t id);

// ---- Commands ----------------------------------------------------------------------------------

// False when as many are active as a context may have.
[[nodiscard]] bool SVGADXQuery_Begin(SVGADXContext* context, SVGADXQuery* query);
// The result follows when the renderer has done the work.
void SVGADXQuery_End(SVGADXContext* context, SVGADXQuery* query);
// The query has ended and the guest doesn't know yet. No command runs before it does.
bool SVGADXQuery_WaitIfPending(uint32_t cid, uint32_t id);
// Gives the result another place.
void SVGADXQuery_Move(SVGADXQuery* query, uint32_t mobid, uint32_t offset);
// Before a draw: lets the guest have results early.
void SVGADXQuery_DeliverEnded();

// ---- All of them -------------------------------------------------------------------------------

void SVGADXQuery_ReadbackAll();
void SVGADXQuery_ReadbackContext(uint32_t cid);
void SVGADXQuery_RemoveAll();
void SVGADXQuery_RemoveContext(uint32_t cid);
void SVGADXQuery_DropContext(uint32_t cid);  // the guest's memory stays as it is
void SVGADXQuery_UnloadContext(uint32_t cid);
void SVGADXQuery_Maintain();
