// The host's locale, until it is built.
#include "lib/misc/util.h"

#include "qev/pending/pending.h"

PENDING std::string Locale_Errno2LocalString(int) { return {}; }
