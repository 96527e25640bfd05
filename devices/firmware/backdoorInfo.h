// The backdoor's commands that tell the guest about its machine and keep no state.
#pragma once

// For the backdoor's power-on.
void BackdoorInfo_RegisterCommands();
