/*
 * Puts figures about the machine, and its identity, into the tree for clients to read. Each public
 * function makes at most one call of QEVVmdb_Publish, so its values appear together or not at all,
 * and a stale transaction is run again. The lambdas therefore write through their context alone,
 * with paths relative to the machine's root. Failures are logged there; functions that return
 * nothing drop them, the others pass them on as false.
 */
#include "qev/vmdb/statistics.h"

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// The default is true, so without the setting there are no monitor statistics, and the functions
// that ask here do nothing.
bool HasMonitorStatistics() { return !ConfigDB_GetBool(true, "plm.disableStats"); }
// Ends in a slash so that callers can append directly: group 3 gives "qev/plm/#vmm/#3/".
std::string GroupPath(int32_t group) { return Str_AsprintfOrPanic("qev/plm/#vmm/#%d/", group); }

}  // namespace

void QEVVmdb_UpdateMHz2(std::span<const uint32_t> mhz) {
    QEVVmdb_Publish(__func__, [mhz](VmdbCtx* context) -> VmdbError {
        for (size_t i = 0; i < mhz.size(); i++) {
            const auto index = static_cast<unsigned>(i);
            // The key is hexadecimal while the id is a plain number: the eleventh processor has
            // the key "#a" and the id 10.
            const std::string cpu = Str_AsprintfOrPanic("led/cpu/#%x/", index);
            // Values that haven't changed aren't written again, so frequent calls with the same
            // speeds cause no needless updates.
            VMDB_TRY(
                Vmdb_SetIntIfModified(context, cpu + "id", static_cast<int32_t>(index), nullptr));
            VMDB_TRY(Vmdb_SetLongIfModified(context, cpu + "mhz", mhz[i], nullptr));
        }
        return VMDB_SUCCESS;
    });
}

bool QEVVmdb_UpdateMStat(const std::string& group, const std::string& name,
                         const std::string& value) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
        return Vmdb_Set(context, "qev/mstat/#" + group + "/#" + name + "/value", value);
    });
}

void QEVVmdb_InitVmmPlmStat(int32_t group, int32_t number, const std::string& name,
                            const std::string& description) {
    if (HasMonitorStatistics()) {
        QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
            const std::string meta = GroupPath(group) + "meta/#" + name;
            VMDB_TRY(Vmdb_Set(context, meta + "/desc", description));
            // The number is stored as text, as is the count below.
            return Vmdb_Set(context, meta + "/snum", std::to_string(number));
        });
    }
}

void QEVVmdb_InitVmmPlmStatCount(int32_t group, int32_t count) {
    if (HasMonitorStatistics()) {
        QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
            return Vmdb_Set(context, GroupPath(group) + "values/count", std::to_string(count));
        });
    }
}

void QEVVmdb_UpdateVmmPlmStats(int32_t group, std::span<const uint8_t> values) {
    if (HasMonitorStatistics()) {
        QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
            // The values are replaced as one block of bytes, not one node for each.
            return Vmdb_SetBinary(context, GroupPath(group) + "values/valarray", values);
        });
    }
}

void QEVVmdb_RecordNextRollingTake(int64_t time) {
    QEVVmdb_Publish(__func__, [time](VmdbCtx* context) {
        return Vmdb_SetLongIfModified(context, "qev/snapshot/nextRollingTakeTime", time, nullptr);
    });
}

bool QEVVmdb_ShowWirelessConfig() {
    return QEVVmdb_Publish(__func__, [](VmdbCtx* context) -> VmdbError {
        constexpr char kClicks[] = "qev/wirelessIcon/iconClicked";
        int32_t clicks;
        // Read and raised in the same transaction: if another thread comes between, the next
        // attempt reads the new count, and no click is lost.
        VMDB_TRY(Vmdb_GetInt(context, kClicks, &clicks));
        return Vmdb_SetInt(context, kClicks, clicks + 1);
    });
}

bool QEVVmdb_SetStreamInfo(int32_t sizeMB, int32_t downloadRate) {
    return QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetInt(context, "qev/stream/rcSize", sizeMB));
        return Vmdb_SetInt(context, "qev/stream/rcDownloadRate", downloadRate);
    });
}

// ---- The machine's identity --------------------------------------------------------------------

namespace {

// A client that has copied the configuration before would take the identity back.
bool SetUUID(const char* name, const char* path, const std::string& uuid) {
    // The name comes from the caller, so that a failure is logged under the public function and
    // not under this helper.
    return QEVVmdb_Publish(name, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_Set(context, path, uuid));
        // Counted in the same transaction, so the new identity never appears without the new
        // generation number.
        return QEVVmdb_CountConfigChange(context);
    });
}

}  // namespace

bool QEVVmdb_SetUUIDLocation(const std::string& uuid) {
    return SetUUID(__func__, "qev/cfgState/val/uuid/location", uuid);
}
bool QEVVmdb_SetUUIDBios(const std::string& uuid) {
    return SetUUID(__func__, "qev/cfgState/val/uuid/bios", uuid);
}

bool QEVVmdb_SetLogFileName(const std::string& path) {
    // The log's name lies outside the configuration's structure, so nothing is counted here.
    return QEVVmdb_Publish(
        __func__, [&](VmdbCtx* context) { return Vmdb_Set(context, "qev/logFilename", path); });
}
