// Keys (INT 16h), from the keyboard and from the terminal at COM1. Both are polled.
#pragma once

#include "firmware/services.h"

void Keyboard_Init();
ServiceResult Keyboard_Serve(Frame* frame);
// Takes a key away; false when none was pressed.
bool Keyboard_DropKey();
