// What the sources of this directory share.
#pragma once

#include <string>

// The password under which keys are written into locator and cache texts.
std::string KeyLocatorExportPassword();
