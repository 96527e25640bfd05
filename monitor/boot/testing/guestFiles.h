// For guestTools: serves the guest's files to the machine (lib/hgfsServer/hgfsServer.h).
#pragma once

#include <string>
#include <string_view>

// The answer to one request.
std::string ServeFiles(std::string_view request);
