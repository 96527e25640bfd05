// For tests: a port 0xE9, whose bytes go to the log line by line, behind "Guest: ". A guest needs a
// single instruction for it, and no setup.
#pragma once

// All machines that this process or its children power on from now on have the port.
void TextPort_Enable();
