// What else a DX context's views need: see svgaDX.h.
#pragma once

#include <cstdint>

struct SVGADXObject;
struct SVGASurface;

uint32_t SVGADXSurface_Dimension(const SVGASurface& surface);  // SVGADXDimension

// The renderer is told to write to what a render-target or depth-stencil view shows.
void SVGADXView_MarkWritten(const SVGADXObject& target);
