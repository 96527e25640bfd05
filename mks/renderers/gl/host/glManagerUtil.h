// Small services for the GL renderer's modules.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/svga/svga3dSurface.h"
#include "mks/renderers/gl/host/vmgl.h"

// True when there were errors.
bool GLManagerUtil_DrainErrors();

// Tells GL how the rows of an image lie in memory.
enum class GLTransfer { Upload, Download };
void GLManagerUtil_SetupImagePixelPacking(const Svga3dImageView& image, GLTransfer direction);

// The log of a shader or program that the driver refused, line by line.
enum class GLLogKind { Shader, Program };
void GLManagerUtil_LogInfoLog(GLuint name, GLLogKind kind, const char* label, const char* message);

// Clear values in a format's channels of that many bits. Not a number gives 0.
int32_t GLManagerUtil_FloatToSInt(uint32_t bits, float value);
uint32_t GLManagerUtil_FloatToUInt(uint32_t bits, float value);
int32_t GLManagerUtil_FloatToSnorm(uint32_t bits, float value);
uint32_t GLManagerUtil_FloatToUnorm(uint32_t bits, float value);
float GLManagerUtil_ClampToHalfRange(float value);  // infinities stay
float GLManagerUtil_LinearToSRGB(float value);
