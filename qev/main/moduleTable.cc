// The walks over the init table and the power-on table.
#include "qev/main/moduleTable.h"

#include <iterator>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"

// The tables refer to their rows weakly: a row that no module claims is null. With QEV_ALL_ROWS
// such a gap fails the link instead.
#ifdef QEV_ALL_ROWS
#define ROW_REFERENCE
#else
#define ROW_REFERENCE __attribute__((weak))
#endif

extern "C" {
#define INIT_MODULE(index, name, starts, stops) \
    extern const ModuleInitEntry initRow##index ROW_REFERENCE;
#include "lib/moduleTable/initTable.def"
#undef INIT_MODULE
}

namespace {

const ModuleInitEntry* const initTable[] = {
#define INIT_MODULE(index, name, starts, stops) &initRow##index,
#include "lib/moduleTable/initTable.def"
#undef INIT_MODULE
};

bool initDone[std::size(initTable)];

}  // namespace

bool ModuleTable_Init() {
    for (size_t row = 0; row < std::size(initTable); row++) {
        const ModuleInitEntry* entry = initTable[row];
        if (entry == nullptr) {
            continue;
        }
        if (entry->init != nullptr && !entry->init()) {
            Log("Module '%s' initialization failed.\n", entry->name);
            ModuleTable_Exit();
            return false;
        }
        initDone[row] = true;
    }
    return true;
}

void ModuleTable_Exit() {
    for (size_t row = std::size(initTable); row-- > 0;) {
        if (initDone[row] && initTable[row]->exit != nullptr) {
            initTable[row]->exit();
        }
        initDone[row] = false;
    }
}
