// The database of an open disk, and the properties that are kept in it.
#include "lib/disklib/diskDatabase.h"

#include <algorithm>
#include <charconv>

#include "lib/disklib/diskHandle.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/uuid/uuid.h"

namespace {

// Reads and writes the named texts in a disk's descriptors, and builds lists and typed properties
// such as geometry, adapter type and UUID on top of them. A read checks the handle and asks the
// chain for one name. A write is turned into a list of changes that goes down in a single call, to
// the chain for new values or to the top link for removals. Copying joins the two, with a filter
// between them for entries that must not follow the data. Nothing is cached here, so the property
// calls parse the stored text anew each time.
constexpr uint32_t kMaxHeads = 256;
constexpr uint32_t kMaxSectorsPerTrack = 63;
// Sixteen bytes of two hex digits each with one separator between neighbours: 32 + 15 = 47.
constexpr size_t kUUIDLength = 47;

// Entries that are copied only with their flag; those without one never.
struct FilteredEntry {
    const char* name;
    uint32_t flag;
};
constexpr FilteredEntry kFilteredEntries[] = {
    {DDB_THIN_PROVISIONED, DISKLIB_COPY_THIN},
    {DDB_UUID, DISKLIB_COPY_IDENTITY},
    {DDB_FCD_UUID, DISKLIB_COPY_IDENTITY},
    {"fcd.name", DISKLIB_COPY_IDENTITY},
    {"fcd.createTime", DISKLIB_COPY_IDENTITY},
    {DDB_DIGEST_FILENAME, DISKLIB_COPY_DIGEST},
    {DDB_DIGEST_TYPE, DISKLIB_COPY_DIGEST},
    {DDB_NATIVE_PARENT_HINT, DISKLIB_COPY_NATIVE_PARENT},
    {DDB_NATIVE_PARENT_CID, DISKLIB_COPY_NATIVE_PARENT},
    {DDB_NATIVE_DELTA_BYTES, DISKLIB_COPY_NATIVE_DELTA},
    {DDB_OBJECT_PARENT_URI, DISKLIB_COPY_OBJECT_PARENT},
    {DDB_NATIVE_LINKED_CLONE_FLAG, DISKLIB_COPY_LINKED_CLONE},
    {DDB_SIDECARS, DISKLIB_COPY_SIDECARS},
    {DDB_IOFILTERS, DISKLIB_COPY_FILTERS},
    {DDB_IOFILTERS_DIRTY, DISKLIB_COPY_DIRTY_FILTERS},
    {DDB_IOFILTERS_COPY, 0},
    {DDB_NATIVE_UNMANAGED_CLONE, 0},
};

// A name outside the table passes. One inside it is dropped unless its flag is among `copyFlags`:
// with 0x3 the identity entries (0x2) are copied, while the digest entries (0x4) stay behind. A
// flag of 0 shares no bit with whatever is asked for, so those entries are always dropped.
bool IsFilteredOut(const std::string& name, uint32_t copyFlags) {
    return std::ranges::any_of(kFilteredEntries, [&](const FilteredEntry& entry) {
        return !(entry.flag & copyFlags) && StrUtil_EqualsNoCase(name, entry.name);
    });
}

// Logs what is wrong and answers INVAL in both cases, whereas DiskLibCheckHandle gives NOINIT for
// a library that isn't started. Which of the two a function uses therefore decides the code that
// its callers see.
DiskLibError CheckCall(const DiskLibHandle* handle, const char* call) {
    if (!DiskLibIsInitialized()) {
        Warning("%s called on uninitialized DiskLib\n", call);
        return DISKLIB_INVAL;
    }
    if (handle == nullptr) {
        Log("DISKLIB-LIB_MISC   : DB: invalid handle\n");
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

const DiskLibGeometryNames& NamesOf(DiskLibGeometryKind kind) {
    return kind == DiskLibGeometryKind::Bios ? DDB_BIOS_GEOMETRY : DDB_GEOMETRY;
}

// The predicate holds a view and no copy, so the text behind `item` must outlive it. The uses
// below consume it within one statement.
auto SameItemAs(std::string_view item) {
    return [item](const std::string& other) { return StrUtil_EqualsNoCase(item, other); };
}

DiskLibError StoreUUID(DiskLibHandle* handle, const std::string& uuid,
                       DiskLibExistingUUID existing) {
    const DiskLink& link = *handle->Top();
    // A native parent hint marks a child just as an ordinary parent link does. The test comes
    // before the look at the present UUID, so a child is refused even if it has a valid one and
    // `existing` is Keep.
    if (!link.IsRoot() || !link.DB().GetText(DDB_NATIVE_PARENT_HINT).empty()) {
        Log("DISKLIB-LIB_MISC   : UUID can be added to base disks only\n");
        return DISKLIB_INVAL;
    }
    // Keep protects a well-formed UUID only; a missing or malformed one is replaced all the same.
    if (existing == DiskLibExistingUUID::Keep && DiskLib_IsValidUUID(link.DB().GetText(DDB_UUID))) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error =
        DiskLib_DBSet(handle, DDB_UUID, uuid.empty() ? DiskLib_GenerateUUID() : uuid);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_MISC   : Failed to set UUID in the DDB.\n");
    }
    return error;
}

}  // namespace

DiskLibError DiskLib_DBGet(DiskLibHandle* handle, const std::string& name, DiskLibDBRule rule,
                           std::optional<std::string>* value) {
    // Emptied before the checks, so a caller that goes on after a bad handle finds no stale text.
    // DiskLibIsDirty and DiskLibIsDirtyByFilter build on this.
    value->reset();
    DISKLIB_TRY(CheckCall(handle, __func__));
    return DiskChainDBGet(*handle->chain, name, rule, value);
}

DiskLibError DiskLib_DBGetStrict(DiskLibHandle* handle, const std::string& name,
                                 std::optional<std::string>* value) {
    return DiskLib_DBGet(handle, name, DiskLibDBRule::Strict, value);
}

// A failed read, a missing entry and a malformed one all give false, so callers can preset a
// default and ignore the result, as DiskLib_GetGeometry does with its zeros.
bool DiskLib_DBGetUint(DiskLibHandle* handle, const std::string& name, uint32_t* value) {
    std::optional<std::string> text;
    if (DiskLib_Failed(DiskLib_DBGetStrict(handle, name, &text)) || !text) {
        return false;
    }
    const char* end = text->data() + text->size();
    uint32_t number;
    const auto [stop, error] = std::from_chars(text->data(), end, number);
    // Both tests are needed: "4294967296" fails with an error because it exceeds 32 bits, while
    // "512 " parses as 512 but stops before the blank. `number` has no value after an error, so it
    // must not be copied out earlier.
    if (error != std::errc() || stop != end) {
        return false;
    }
    *value = number;
    return true;
}

// A bad handle gives an empty list, which looks the same as a disk without entries; callers that
// care check the handle first, as DiskLib_DBCopyAll does.
std::vector<std::string> DiskLib_DBListNames(DiskLibHandle* handle) {
    std::vector<std::string> names;
    if (!DiskLib_Failed(DiskLibCheckHandle(handle))) {
        const DiskChainLockScope scope(&handle->chain->lock);
        for (const std::unique_ptr<DiskLink>& link : handle->chain->links) {
            std::ranges::move(DiskLinkDBListNames(*link), std::back_inserter(names));
        }
    }
    return names;
}

DiskLibError DiskLibDBSet(DiskLibHandle* handle, const std::string& name, const std::string& value,
                          DiskLibDBRule rule, DiskLibDBWrite write) {
    DISKLIB_TRY(CheckCall(handle, __func__));
    return DiskChainDBChangeMany(handle->chain.get(), {{name, value}}, rule, write);
}

DiskLibError DiskLib_DBSet(DiskLibHandle* handle, const std::string& name,
                           const std::string& value) {
    return DiskLibDBSet(handle, name, value, DiskLibDBRule::Strict, DiskLibDBWrite::Now);
}

// Touches the top link alone and takes no rule. If a lower link holds the name too, a later read
// can find that value again.
DiskLibError DiskLibDBRemove(DiskLibHandle* handle, const std::string& name, DiskLibDBWrite write) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    return DiskLinkDBChangeMany(handle->Top(), {{name, std::nullopt}}, write);
}

DiskLibError DiskLib_DBRemove(DiskLibHandle* handle, const std::string& name) {
    return DiskLibDBRemove(handle, name, DiskLibDBWrite::Now);
}

// The changes are collected first and handed over together, because one call per entry could fail
// halfway and leave some of them stored.
DiskLibError DiskLibDBEntriesSet(DiskLibHandle* handle, std::span<const DiskLibDBEntry> entries) {
    DISKLIB_TRY(CheckCall(handle, __func__));
    std::vector<DiskLinkDBChange> changes;
    for (const DiskLibDBEntry& entry : entries) {
        changes.push_back({entry.name, entry.value});
    }
    return DiskChainDBChangeMany(handle->chain.get(), changes, DiskLibDBRule::Strict,
                                 DiskLibDBWrite::Now);
}

DiskLibError DiskLibDBEntriesRemove(DiskLibHandle* handle, std::span<const std::string> names) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    std::vector<DiskLinkDBChange> changes;
    for (const std::string& name : names) {
        changes.push_back({name, std::nullopt});
    }
    return DiskLinkDBChangeMany(handle->Top(), changes, DiskLibDBWrite::Now);
}

// ---- Copying ---------------------------------------------------------------------------------

DiskLibError DiskLibDBCopyEntry(DiskLibHandle* source, DiskLibHandle* destination,
                                const std::string& name, DiskLibDBRule rule, DiskLibDBWrite write) {
    std::optional<std::string> value;
    DISKLIB_TRY(DiskLib_DBGet(source, name, rule, &value));
    // A name that the source lacks is a success and leaves the destination's own value in place;
    // it isn't removed there.
    const DiskLibError error =
        value ? DiskLibDBSet(destination, name, *value, rule, write) : DISKLIB_SUCCESS;
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB_MISC   :%s: Failed to set DDB entry '%s' to destination disk: %s\n",
            __func__, name.c_str(), DiskLib_Err2String(error));
    }
    return error;
}

// Reads everything before it writes anything, so a failed read returns while the destination is
// still unchanged.
DiskLibError DiskLib_DBCopyAll(DiskLibHandle* source, DiskLibHandle* destination,
                               DiskLibDBWrite write, uint32_t copyFlags) {
    DISKLIB_TRY(DiskLibCheckHandle(source));
    DISKLIB_TRY(DiskLibCheckHandle(destination));
    std::vector<DiskLinkDBChange> changes;
    // A name held by several links comes up several times. Each time it is read through the whole
    // chain, so the repeats carry the same value and do no harm.
    for (const std::string& name : DiskLib_DBListNames(source)) {
        std::optional<std::string> value;
        std::optional<std::string> own;
        DISKLIB_TRY(DiskLib_DBGetStrict(source, name, &value));
        // A disk that can tell its own grain size keeps it.
        const bool keepsOwn = StrUtil_EqualsNoCase(name, DDB_GRAIN) &&
                              !DiskLib_Failed(DiskLib_DBGetStrict(destination, name, &own));
        // A listed name can still read as missing, since the list covers all links while some
        // names are looked up in one link only.
        if (value && !keepsOwn && !IsFilteredOut(name, copyFlags)) {
            changes.push_back({name, value});
        }
    }
    return DiskChainDBChangeMany(destination->chain.get(), changes, DiskLibDBRule::Strict, write);
}

DiskLibError DiskLib_DBCopy(DiskLibHandle* source, DiskLibHandle* destination, uint32_t copyFlags) {
    return DiskLib_DBCopyAll(source, destination, DiskLibDBWrite::Now, copyFlags);
}

DiskLibError DiskLib_CopySectorSizeKeys(DiskLibHandle* source, DiskLibHandle* destination) {
    // The keys are copied one after the other, so if the second fails the first is already changed
    // in the destination.
    for (const char* name : {DDB_LOGICAL_SECTOR_SIZE, DDB_PHYSICAL_SECTOR_SIZE}) {
        DISKLIB_TRY(DiskLibDBCopyEntry(source, destination, name, DiskLibDBRule::Lenient,
                                       DiskLibDBWrite::Deferred));
    }
    return DISKLIB_SUCCESS;
}

// ---- Lists in one entry ----------------------------------------------------------------------

std::vector<std::string> DiskLibDBSplitList(std::string_view list, char delimiter) {
    std::vector<std::string> items;
    size_t index = 0;
    // With ',' the list " a, B,,b" gives "a" and "B": the blanks are trimmed, the empty item is
    // skipped, and "b" is dropped because "B" came first. The first spelling and the order are
    // kept.
    while (const std::optional<std::string> token =
               StrUtil_NextToken(&index, list, {&delimiter, 1})) {
        std::string item = StrUtil_TrimWhitespace(*token);
        if (!item.empty() && std::ranges::none_of(items, SameItemAs(item))) {
            items.push_back(std::move(item));
        }
    }
    return items;
}

DiskLibError DiskLib_DBSetDelimited(DiskLibHandle* handle, DiskLibListChange change,
                                    const std::string& name, char delimiter,
                                    const std::string& item) {
    std::string joined;
    // An empty item skips the read and leaves `joined` empty, which makes the last line remove the
    // entry.
    if (!item.empty()) {
        std::optional<std::string> list;
        DISKLIB_TRY(DiskLib_DBGet(handle, name, DiskLibDBRule::Lenient, &list));
        std::vector<std::string> items = DiskLibDBSplitList(list.value_or(""), delimiter);
        // Done for Add as well, so an item can't appear twice. Adding "B" to "a,b,c" drops "b" and
        // appends the new spelling, giving "a,c,B". The stored items are trimmed but `item` is
        // compared as given, so it has to come without surrounding blanks and without the
        // delimiter.
        std::erase_if(items, SameItemAs(item));
        if (change == DiskLibListChange::Add) {
            items.push_back(item);
        }
        for (const std::string& kept : items) {
            joined += joined.empty() ? kept : delimiter + kept;
        }
    }
    return joined.empty() ? DiskLib_DBRemove(handle, name) : DiskLib_DBSet(handle, name, joined);
}

// ---- Properties ------------------------------------------------------------------------------

DiskLibError DiskLib_GetAdapterType(DiskLibHandle* handle, DiskLibAdapterType* type) {
    *type = DISKLIB_ADAPTER_UNKNOWN;
    std::optional<std::string> name;
    // A failed read leaves UNKNOWN in `*type`, while a disk without the entry gets NONE. The last
    // line then decides whether that type counts as a success.
    DISKLIB_TRY(DiskLib_DBGetStrict(handle, DDB_ADAPTER_TYPE, &name));
    *type = name ? DiskLib_AdapterTypeFromName(*name) : DISKLIB_ADAPTER_NONE;
    return DiskLib_IsValidAdapterType(*type) ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

DiskLibError DiskLib_GetGeometry(DiskLibHandle* handle, DiskLibGeometryKind kind,
                                 DiskGeometry* geometry) {
    *geometry = {};
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // The numbers go into a local first, so a disk with only some valid parts doesn't hand out a
    // mixed geometry. An entry that can't be read stays 0 and fails the test below.
    DiskGeometry stored = {};
    DiskLib_DBGetUint(handle, NamesOf(kind).cylinders, &stored.cylinders);
    DiskLib_DBGetUint(handle, NamesOf(kind).heads, &stored.heads);
    DiskLib_DBGetUint(handle, NamesOf(kind).sectors, &stored.sectors);
    // Heads must lie in 1 to 256 and sectors in 1 to 63; 64 sectors, for one, leave the result all
    // zeros. A large cylinder count is cut instead of refused: 3000000000 becomes 2147483647.
    if (stored.cylinders != 0 && stored.heads != 0 && stored.heads <= kMaxHeads &&
        stored.sectors != 0 && stored.sectors <= kMaxSectorsPerTrack) {
        *geometry = {std::min<uint32_t>(stored.cylinders, INT32_MAX), stored.heads, stored.sectors};
    }
    return DISKLIB_SUCCESS;
}

// The three numbers go in one change, so a failure can't leave parts of two geometries. They
// aren't checked against the limits that DiskLib_GetGeometry applies, so values outside them are
// stored but read back as zeros.
DiskLibError DiskLib_SetGeometry(DiskLibHandle* handle, DiskLibGeometryKind kind,
                                 const DiskGeometry& geometry, DiskLibDBRule rule,
                                 DiskLibDBWrite write) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskLibGeometryNames& names = NamesOf(kind);
    return DiskChainDBChangeMany(handle->chain.get(),
                                 {{names.cylinders, std::to_string(geometry.cylinders)},
                                  {names.heads, std::to_string(geometry.heads)},
                                  {names.sectors, std::to_string(geometry.sectors)}},
                                 rule, write);
}

DiskLibError DiskLib_IsDeletable(DiskLibHandle* handle, bool* deletable) {
    *deletable = true;
    std::optional<std::string> value;
    // On failure `*deletable` stays true, so the result has to be checked before the flag is used.
    DISKLIB_TRY(DiskLib_DBGetStrict(handle, DDB_DELETABLE_FLAG, &value));
    if (!value || StrUtil_EqualsNoCase(*value, "true")) {
        return DISKLIB_SUCCESS;
    }
    if (!StrUtil_EqualsNoCase(*value, "false")) {
        Log("DISKLIB-LIB_MISC   : %s: Invalid value of DDB_DELETABLE_FLAG entry: %s\n",
            "DiskLibIsDeletable", value->c_str());
        return DISKLIB_INVALIDDISK;
    }
    *deletable = false;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibIsDirty(DiskLibHandle* handle, bool* dirty) {
    std::optional<std::string> filters;
    // If the read fails, `filters` is empty and `*dirty` becomes false; the error is what tells
    // this apart from a clean disk.
    const DiskLibError error = DiskLib_DBGetStrict(handle, DDB_IOFILTERS_DIRTY, &filters);
    *dirty = filters && !filters->empty();
    return error;
}

// Compares whole items regardless of case: for "abc,Def" the filter "def" matches and "ab"
// doesn't.
DiskLibError DiskLibIsDirtyByFilter(DiskLibHandle* handle, std::string_view filter, bool* dirty) {
    std::optional<std::string> filters;
    const DiskLibError error = DiskLib_DBGetStrict(handle, DDB_IOFILTERS_DIRTY, &filters);
    *dirty = std::ranges::any_of(DiskLibDBSplitList(filters.value_or(""), ','), SameItemAs(filter));
    return error;
}

std::string DiskLib_GenerateUUID() {
    // As the name of a SCSI disk it begins with the maker's number.
    constexpr std::string_view kPrefix = "60 00 C2 9";
    // The prefix overwrites the first ten characters in place, so the length stays the same. It
    // covers seven hex digits; the second digit of the fourth byte and everything after it remain
    // as drawn.
    return UUID_CreateRandom().replace(0, kPrefix.size(), kPrefix);
}

bool DiskLib_IsValidUUID(const std::string& text) {
    return text.size() == kUUIDLength && UUID_ParseSpaced(text).has_value();
}

DiskLibError DiskLib_AddUUID(const std::string& path, const std::string& uuid,
                             DiskLibExistingUUID existing) {
    // Tested before the disk is opened, so a malformed UUID costs no access to it.
    if (!uuid.empty() && !DiskLib_IsValidUUID(uuid)) {
        Log("DISKLIB-LIB_MISC   : UUID is invalid\n");
        return DISKLIB_INVAL;
    }
    std::unique_ptr<DiskLibHandle> handle;
    // OPEN_NOIO lets the open succeed without OPEN_LOCK and skips the partition check and the
    // filters, as only the descriptor is needed.
    DISKLIB_TRY(DiskLibOpenInt(path, OPEN_NOIO, nullptr, &handle));
    const DiskLibError error = StoreUUID(handle.get(), uuid, existing);
    return DiskLibCloseAfter(std::move(handle), error);
}
