// What the adapter tells the guest that it can do: words of bits, fixed at power-on by the
// machine's virtual hardware version and settings. A setting "svga.noNAME" takes a feature away and
// "svga.enableNAME", which wins, adds it.
#pragma once

#include <cstdint>

// The most that the adapter ever offers. Restored machines may have less.
inline constexpr uint32_t kSVGACapabilities = 0xFDFFC3E2;
inline constexpr uint32_t kSVGACapabilities2 = 0x7;
inline constexpr uint32_t kSVGADevelCapabilities = 0;
inline constexpr uint32_t kSVGAFifoCapabilities = 0x7FF;

void SVGACaps();                  // the registers CAPABILITIES and CAP2
void SVGACaps_SetDevel();         // DEVEL_CAP
void SVGACaps_LogDevel();         // if there are any
uint32_t SVGACaps_FIFO();         // SVGAFifoCapability
uint32_t SVGACaps_3DHWVersion();  // 0 without 3D
uint32_t SVGAFifo_GetMemSize();   // bytes for MEM_SIZE; a multiple of the page size

// Lets the guest's drivers ask for the words before they know where the adapter's registers are.
void SVGACaps_RegisterBackdoor();
