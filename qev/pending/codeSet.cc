// The host's encoding, until encodings are built.
#include "lib/unicode/codeSet.h"

#include "qev/pending/pending.h"

PENDING const char* CodeSet_CurrentCodeSetName() { return "UTF-8"; }
