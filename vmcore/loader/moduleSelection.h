// Which modules this machine's monitor is made of.
#pragma once

#include <string>
#include <vector>

// Asks every chooser, once. Empty when a kind of which every monitor has one module has none, or
// more; why is in the log. Main thread.
std::vector<std::string> MonitorModules_Select();
