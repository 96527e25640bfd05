// For tests of the tickets.
#pragma once

extern const char* ticketDirectory;  // with its last slash
