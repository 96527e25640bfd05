// The host's GL: which of its contexts a thread draws with.
#pragma once

// Makes the renderer's context current on the calling thread, which holds the GL lock, or gives it
// up. Nothing happens while no GL is loaded.
void GLHost_MakeCurrent();
void GLHost_ReleaseCurrent();
