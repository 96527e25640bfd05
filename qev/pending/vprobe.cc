// Probes: none fires without the module.
#include "lib/vprobe/environment.h"
#include "qev/pending/pending.h"

PENDING VpThreadCtx* VpCurrentCtx() { return nullptr; }
PENDING std::optional<VpDomSyms::Symbol> VpEnvSymbol(VpDomain, uint64_t) { return {}; }
PENDING void VpEnvRequestUnload() {}
