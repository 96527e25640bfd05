// The text screen of 80 by 25 characters (INT 10h), shown on a terminal at COM1.
#pragma once

#include "firmware/services.h"

void Console_Init();
void Console_Serve(Frame* frame);
// At the cursor. A line ends with "\r\n".
void Console_Print(const char* text);
// A byte from the terminal; -1 when there is none.
int Console_Receive();
