// Nobody knows a machine's undo points.
#include "lib/undopoint/undopoint.h"
#include "qev/pending/pending.h"

// Undopoint_Init hands out a default-constructed object rather than null, so callers have
// something to pass on. The lookups ignore it and come back empty, and a migration is refused with
// false.
PENDING std::unique_ptr<UndopointInfo> Undopoint_Init(const std::string&, Dictionary*) {
    LOG_PENDING_ONCE();
    return std::make_unique<UndopointInfo>();
}
PENDING UndopointFileNames Undopoint_GetFileNames(const UndopointInfo&) { return {}; }
PENDING std::optional<UndopointDisk> UndopointGetDataFileKey(const UndopointInfo&,
                                                             const std::string&) {
    return {};
}
PENDING bool Undopoint_MigrateLegacy(const std::string&, Dictionary*) {
    LOG_PENDING_ONCE();
    return false;
}
