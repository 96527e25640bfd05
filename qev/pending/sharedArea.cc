// The area shared with the monitor until there is a monitor: memory of the process alone.
#include "vmcore/qev/main/sharedArea.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "lib/panic/panic.h"
#include "qev/pending/pending.h"

PENDING void* SharedArea_GetPerVM(const char* name, size_t size) {
    static std::mutex mutex;
    static auto* variables = new std::map<std::string, std::vector<uint64_t>>;
    std::lock_guard guard(mutex);
    const size_t words = (size + sizeof(uint64_t) - 1) / sizeof(uint64_t);
    std::vector<uint64_t>& variable = variables->try_emplace(name, words).first->second;
    VERIFY(variable.size() == words);
    return variable.data();
}
