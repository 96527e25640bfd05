#include "lib/zorad/zoradResult.h"

ZoradResult* ZoradResult_Init(ZoradResult* result) {
    *result = {};
    return result;
}

void ZoradResult_Clear(ZoradResult* result) {
    result->messages.messages.clear();
    if (result->status == 2) {
        result->errorText.reset();
    } else if (result->status == 1) {
        result->text.reset();
    }
    result->status = 0;
}
