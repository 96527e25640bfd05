// The texts of the tree database's results.
#include "lib/vmdb/vmdbError.h"

const char* Vmdb_GetErrorText(VmdbError error) {
    switch (error) {
#define VMDB_RESULT(name, number, text) \
    case name:                          \
        return text;
#include "lib/vmdb/vmdbError.def"
#undef VMDB_RESULT
        default:
            return "Unrecognized VMDB error code";
    }
}
