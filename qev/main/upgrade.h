// The scheduled upgrade of the machine's virtual hardware.
#pragma once

// An upgrade would be carried out now, if the machine were powered off.
bool Upgrade_IsPending();
