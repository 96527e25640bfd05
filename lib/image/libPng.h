// libpng's functions, under their own names.
//
// The library is loaded by the first call: few machines have pictures to read or write.
#pragma once

#include <png.h>

#define LIBPNG_FUNCTIONS(FUNCTION)      \
    FUNCTION(png_create_info_struct)    \
    FUNCTION(png_create_read_struct)    \
    FUNCTION(png_create_write_struct)   \
    FUNCTION(png_destroy_read_struct)   \
    FUNCTION(png_destroy_write_struct)  \
    FUNCTION(png_error)                 \
    FUNCTION(png_get_IHDR)              \
    FUNCTION(png_get_PLTE)              \
    FUNCTION(png_get_io_ptr)            \
    FUNCTION(png_longjmp)               \
    FUNCTION(png_read_end)              \
    FUNCTION(png_read_image)            \
    FUNCTION(png_read_info)             \
    FUNCTION(png_read_update_info)      \
    FUNCTION(png_set_IHDR)              \
    FUNCTION(png_set_PLTE)              \
    FUNCTION(png_set_bgr)               \
    FUNCTION(png_set_compression_level) \
    FUNCTION(png_set_filler)            \
    FUNCTION(png_set_filter)            \
    FUNCTION(png_set_longjmp_fn)        \
    FUNCTION(png_set_packing)           \
    FUNCTION(png_set_read_fn)           \
    FUNCTION(png_set_strip_16)          \
    FUNCTION(png_set_strip_alpha)       \
    FUNCTION(png_set_write_fn)          \
    FUNCTION(png_write_end)             \
    FUNCTION(png_write_info)            \
    FUNCTION(png_write_row)

struct LibPng {
#define LIBPNG_FUNCTION(name) decltype(&::name) name;
    LIBPNG_FUNCTIONS(LIBPNG_FUNCTION)
#undef LIBPNG_FUNCTION
};

// Null, with a warning in the log, on a host without the library. Any thread.
const LibPng* LibPng_Get();
