// What the adapter's thread calls in svga_qev.cc.
#pragma once

// Does what a processor waits for, having written a register, and lets it go on. With the user lock
// held.
void SVGAServeCall();
