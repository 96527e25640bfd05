// The GL context: there is none.
#include "mks/renderers/gl/glHost.h"
#include "qev/pending/pending.h"

PENDING void GLHost_MakeCurrent() {}
PENDING void GLHost_ReleaseCurrent() {}
