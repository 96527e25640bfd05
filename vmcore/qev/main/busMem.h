// What guest memory and the memory scheduler share.
#pragma once

void BusMem_LogBalloon();  // the state of the guest's balloon
