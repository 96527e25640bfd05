// What the files of the object library share among themselves.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/objlib/objLibBackend.h"

// The built-in back-ends.
extern const ObjLibBackend objLibFileBackend;
extern const ObjLibBackend objLibEncFileBackend;
extern const ObjLibBackend objLibEncObjBackend;

bool ObjLibIsInitialized();
// As ObjLib_GetObjTypeFromPath, for callers that know the library to be initialised.
ObjLibType ObjLibTypeOfPath(std::string_view path);

// Whether the type exists, and whether it accepts the class. A refusal is logged under the caller's
// name.
bool ObjLibCheckType(const char* caller, ObjLibType type);
bool ObjLibCheckClass(const char* caller, ObjLibClass objClass, ObjLibType type);

// The error class of a registered type, and the type that has an error class (or OBJTYPE_INVALID).
uint8_t ObjLibErrorClassOfType(ObjLibType type);
ObjLibType ObjLibTypeOfErrorClass(uint8_t errorClass);

// The handle map lives from the first ObjLib_Init to the last ObjLib_Exit, which calls this.
void ObjLibCloseAllHandles();
