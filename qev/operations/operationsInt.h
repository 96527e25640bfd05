// Between the sources of this module.
#pragma once

#include "qev/operations/operations.h"

// Tells the thread's pending messages why another operation is refused beside this one.
void OperationsAppendReason(Operation underWay);
