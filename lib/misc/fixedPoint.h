// Logarithms without floating point, for histograms.
//
// A result is the fraction numerator / denominator.
#pragma once

#include <cstdint>

void FixedPoint_Log2(uint64_t value, int32_t* numerator, int32_t* denominator);
void FixedPoint_Log10(uint64_t value, int32_t* numerator, int32_t* denominator);
