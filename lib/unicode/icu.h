// ICU's functions, under their own names.
//
//     ICU_Get()->u_foldCase(codePoint, U_FOLD_CASE_DEFAULT)
//
// The library is loaded by the first call: few processes have text that asks for it, and loading it
// takes as long as much of the rest of a start. A host may lack it, or have another version. A
// guest brings about calls, too, so that is no reason to end.
#pragma once

#include <unicode/putil.h>
#include <unicode/uchar.h>
#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>

#define ICU_FUNCTIONS(FUNCTION)               \
    FUNCTION(u_foldCase)                      \
    FUNCTION(u_setDataDirectory)              \
    FUNCTION(ucnv_close)                      \
    FUNCTION(ucnv_convertEx)                  \
    FUNCTION(ucnv_open)                       \
    FUNCTION(ucnv_setFromUCallBack)           \
    FUNCTION(ucnv_setToUCallBack)             \
    FUNCTION(ucnv_toUChars)                   \
    FUNCTION(UCNV_FROM_U_CALLBACK_SKIP)       \
    FUNCTION(UCNV_FROM_U_CALLBACK_STOP)       \
    FUNCTION(UCNV_FROM_U_CALLBACK_SUBSTITUTE) \
    FUNCTION(UCNV_TO_U_CALLBACK_SKIP)         \
    FUNCTION(UCNV_TO_U_CALLBACK_STOP)         \
    FUNCTION(UCNV_TO_U_CALLBACK_SUBSTITUTE)

struct ICUFunctions {
#define ICU_FUNCTION(name) decltype(&::name) name;
    ICU_FUNCTIONS(ICU_FUNCTION)
#undef ICU_FUNCTION
};

// Null on a host without the library. Any thread.
const ICUFunctions* ICU_Get();
