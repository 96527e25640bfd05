// The check and the repair of sparse files with the current header.
//
// A quick check looks at the header, the file's length and the directories. A full one also
// compares every entry with its redundant copy, each being in one of five states:
//
//     G  names a grain of the file      E  names a place beyond the file's end
//     Z  names none                     D  names a grain that another entry names too
//     X  names no place where a grain can begin
//
// and resolves each pair to the value that can be trusted, if there is one.
#include <algorithm>
#include <bit>
#include <cstring>

#include "lib/disklib/sparse/sparseExtent.h"
#include "lib/log/log.h"

namespace {

// Tables read at a time from each copy; the two buffers of the walk are sized by it. With 70
// tables the batches are 32, 32 and 6.
constexpr uint32_t kBatchTables = 32;

// What a check may take, whatever a small file with holes pretends to be: it keeps two bits for
// each slot, and a repair 4 bytes for each grain. Grains of the usual 64 KiB never come near the
// limit.
constexpr uint64_t kMostGrainSlots = 1 << 26;
// A stream has no grain grid, so each sector is a slot and the count runs far higher for the same
// length. At this limit the two bitmaps take 128 MiB each.
constexpr uint64_t kMostStreamSlots = 1 << 30;
// Bounds the pairs kept in memory for contests, over all grains together. One more makes the file
// unrepairable, since a contest can't be decided without all its claims.
constexpr size_t kMostClaims = 1 << 20;

// The order is that of the rows and columns of kClasses, which is indexed with these values;
// change both together.
enum State : uint32_t { G, Z, E, D, X };

// What Judge does with a pair. The Take actions and Clear settle it at once with one value for
// both copies, while a claim waits until every pair has been seen.
enum class Action {
    None,
    TakeGT,
    TakeRGT,
    Clear,
    ClaimGT,  // that entry competes for its grain
    ClaimRGT,
    GiveUp,
};

// The verdict on one combination of states. The rank counts only for the two Claim actions: DD
// comes first with 0, then D beside X with 1, beside E with 2 and beside Z with 3, so a grain goes
// to the entry whose copy backs it best.
struct PairClass {
    const char* name;
    Action action;
    bool followsCrash = false;  // an allocation that was cut short leaves it
    uint32_t rank = 0;          // of a claim; the lowest wins
};

// By the state of the main entry, then by that of the redundant one. The last column is for equal
// states with different values.
constexpr size_t kDiffer = 5;
// "GZ" keeps the main entry's grain and "EE" clears both copies. "GG2" is given up because two
// different grains are equally plausible, but Z with Z is no fault even if the values differ, as
// each of them names no grain. Every row needs its sixth column, or Class() would pick a wrong
// verdict for differing values.
constexpr PairClass kClasses[5][6] = {
    {{"GG", Action::None},
     {"GZ", Action::TakeGT, true},
     {"GE", Action::TakeGT},
     {"GD", Action::TakeGT},
     {"GX", Action::TakeGT},
     {"GG2", Action::GiveUp}},
    {{"ZG", Action::TakeRGT, true},
     {"ZZ", Action::None},
     {"ZE", Action::TakeGT, true},
     {"ZD", Action::ClaimRGT, false, 3},
     {"ZX", Action::TakeGT},
     {"ZZ", Action::None}},
    {{"EG", Action::TakeRGT},
     {"EZ", Action::TakeRGT, true},
     {"EE", Action::Clear, true},
     {"ED", Action::ClaimRGT, false, 2},
     {"EX", Action::GiveUp},
     {"EE2", Action::GiveUp}},
    {{"DG", Action::TakeRGT},
     {"DZ", Action::ClaimGT, false, 3},
     {"DE", Action::ClaimGT, false, 2},
     {"DD", Action::ClaimGT, false, 0},
     {"DX", Action::ClaimGT, false, 1},
     {"DD2", Action::GiveUp}},
    {{"XG", Action::TakeRGT},
     {"XZ", Action::TakeRGT},
     {"XE", Action::GiveUp},
     {"XD", Action::ClaimRGT, false, 1},
     {"XX", Action::GiveUp},
     {"XX2", Action::GiveUp}},
};

// One entry with its redundant copy, and the states they had at the moment of the visit. It holds
// values and no pointers into the table buffers, so claims_ can keep it after the next batch has
// overwritten them.
struct Pair {
    const PairClass& Class() const {
        return kClasses[state]
                       [state == redundantState && gte != rgte ? kDiffer : size_t{redundantState}];
    }
    // Settles a contest: the entries that were D become G or X.
    void Decide(State outcome) {
        // A winning DZ becomes GZ and keeps its grain; a losing one becomes XZ and takes the
        // redundant value, which names none. A losing DD becomes XX, which is given up. No D is
        // left after this, so judging the pair again can't raise a new claim.
        state = state == D ? outcome : state;
        redundantState = redundantState == D ? outcome : redundantState;
    }

    uint32_t table;
    uint32_t entry;
    uint32_t gte;
    uint32_t rgte;
    State state = Z;
    State redundantState = Z;
};

// What a check has found, in the terms of its repair.
struct Findings {
    // Checker holds a reference to this member, so what it assigns to its summary_ lands here.
    DiskCheckSummary summary;
    uint64_t excessBytes = 0;
    bool falselyCompressed = false;
    bool directoriesWrong = false;
    bool staleRGTs = false;
    // Keyed by the entry's index over the whole extent. Apply writes the same values to the
    // redundant and the main tables, which makes the copies agree.
    SparseEntryChanges resolutions;
};

// Runs one check over an extent and leaves the outcome in the caller's Findings. It writes nothing
// to the file. The extent and the Findings must outlive it, as it holds references to both and a
// pointer into the extent's path.
class Checker {
  public:
    Checker(SparseExtent* extent, Findings* findings)
        : extent_(*extent),
          header_(*extent->header),
          path_(extent->path.c_str()),
          findings_(*findings),
          summary_(findings->summary),
          unit_(extent->HasGrainGrid() ? header_.grainSize : 1) {}

    // Returns an error only if the check itself couldn't be carried out; a ruined file is a
    // success with a summary that says so. The order matters: the geometry comes from the header,
    // and slots_ from the length check, before anything uses them.
    DiskLibError Run(DiskCheckDepth depth) {
        const std::optional<SparseGeometry> geometry = SparseChecker_CheckHeader(extent_);
        if (!geometry) {
            summary_ = {.needsRepair = true, .unrepairable = true, .mayLoseData = true};
            return DISKLIB_SUCCESS;
        }
        geometry_ = *geometry;
        DiskLibError error = CheckLengthAndFlags();
        if (!DiskLib_Failed(error)) {
            error = CheckDirectories();
        }
        // This has to come before CheckTables, which sizes its bitmaps by slots_. A quick check
        // keeps no bitmaps and so has no limit.
        if (!DiskLib_Failed(error) && depth != DiskCheckDepth::Quick &&
            slots_ > (extent_.HasGrainGrid() ? kMostGrainSlots : kMostStreamSlots)) {
            Log("DISKLIB-SPARSECHK: [%s] Too long for a check: %lu places for grains\n", path_,
                slots_);
            summary_ = {.needsRepair = true, .unrepairable = true, .mayLoseData = true};
            return DISKLIB_SUCCESS;
        }
        return DiskLib_Failed(error) || depth == DiskCheckDepth::Quick ? error : CheckTables();
    }

  private:
    bool AfterCrash() const { return header_.uncleanShutdown != 0; }
    // Findings only add up: once a fault that may lose data is noted, later harmless ones don't
    // take that back.
    void Note(bool losesData) {
        summary_.needsRepair = true;
        summary_.mayLoseData |= losesData;
    }

    DiskLibError CheckLengthAndFlags() {
        uint64_t bytes;
        if (const DiskLibError error = ExtentFile_GetSize(extent_.object.Get(), &bytes);
            DiskLib_Failed(error)) {
            return error;
        }
        // With grains of 64 KiB, a file of 200000 bytes has three whole units and 3392 bytes in
        // excess, which the repair cuts off.
        findings_.excessBytes = bytes % SectorsToBytes(unit_);
        if (findings_.excessBytes != 0) {
            Log("DISKLIB-SPARSECHK: [%s] %lu excess bytes at end of file\n", path_,
                findings_.excessBytes);
            Note(false);
        }
        const uint64_t end =
            std::min({bytes / DISKLIB_SECTOR_SIZE, extent_.endSector, SPARSE_MAX_SECTORS});
        // Only whole units behind the metadata count: with overHead 128, a unit of 128 and an end
        // at 1000, (1000 - 128) / 128 gives 6 slots. The inner min keeps the unsigned subtraction
        // from wrapping when the file ends before overHead.
        slots_ = (end - std::min(end, header_.overHead)) / unit_;
        // The mark alone calls for a repair, even if nothing else is found, because only a repair
        // that runs to its end clears it here.
        if (AfterCrash()) {
            Note(false);
        }
        if ((header_.flags & ~SPARSE_KNOWN_FLAGS) != 0) {
            Log("DISKLIB-SPARSECHK: [%s] Unknown flags: %08x -ok\n", path_,
                header_.flags & ~SPARSE_KNOWN_FLAGS);
        }
        if (extent_.HasFlag(FLAG_COMPRESSED) && !extent_.IsCompressed()) {
            Log("DISKLIB-SPARSECHK: [%s] Compressed flag set but extent not compressed\n", path_);
            findings_.falselyCompressed = true;
            Note(false);
        }
        return DISKLIB_SUCCESS;
    }

    DiskLibError Read(const char* what, uint64_t sector, uint64_t sectors, void* buffer) const {
        const DiskLibError error = ExtentFile_Read(extent_.object.Get(), buffer,
                                                   SectorsToBytes(sectors), SectorsToBytes(sector));
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSECHK: [%s] Couldn't read %s\n", path_, what);
        }
        return error;
    }

    // Outside streams the place of every table follows from the geometry, so each directory entry
    // has exactly one right value and can be regenerated without reading the old one.
    DiskLibError CheckDirectories() {
        // A stream's tables have no fixed places to compare the directory with.
        if (extent_.HasFlag(FLAG_MARKERS)) {
            return DISKLIB_SUCCESS;
        }
        std::vector<uint8_t> main(SectorsToBytes(geometry_.gdSectors));
        std::vector<uint8_t> redundant(main.size());
        DiskLibError error = Read("GD", header_.gdOffset, geometry_.gdSectors, main.data());
        if (!DiskLib_Failed(error)) {
            error = Read("RGD", header_.rgdOffset, geometry_.gdSectors, redundant.data());
        }
        for (uint32_t i = 0; i < geometry_.numGTs && !DiskLib_Failed(error); i++) {
            const uint32_t gde = SparseGetGTE(main.data(), i);
            const uint32_t rgde = SparseGetGTE(redundant.data(), i);
            const uint32_t expected = geometry_.TableSector(header_.gdOffset, i);
            const uint32_t expectedRedundant = geometry_.TableSector(header_.rgdOffset, i);
            if (gde != expected || rgde != expectedRedundant) {
                LogThrottled(&logged_,
                             "DISKLIB-SPARSECHK: [%s] Invalid GD or RGD [%d]: %u,%u vs. %u,%u\n",
                             path_, i, gde, rgde, expected, expectedRedundant);
                findings_.directoriesWrong = true;
                Note(true);
            }
        }
        return error;
    }

    // ---- Entries ----

    uint64_t SlotOf(uint32_t value) const { return (value - header_.overHead) / unit_; }

    // The answer depends on how much of contested_ is filled. During the first walk a grain's
    // first namer still looks like G; only the second walk sees every D.
    State StateOf(uint32_t value) const {
        if (value <= MAGIC_GTE) {
            return Z;
        }
        // X is ruled out before SlotOf is used, and E before contested_ is indexed, so neither the
        // subtraction nor the index can go out of range.
        if (value % unit_ != 0 || value < header_.overHead) {
            return X;
        }
        return SlotOf(value) >= slots_ ? E : contested_[SlotOf(value)] ? D : G;
    }

    // Shows the pairs in which an entry isn't 0. Without redundancy the main entry stands for both.
    template <typename Visitor>
    void VisitTable(uint32_t table, const uint8_t* main, const uint8_t* redundant, Visitor& visit) {
        for (uint32_t i = 0; i < geometry_.numGTEsPerGT; i++) {
            const uint32_t gte = SparseGetGTE(main, i);
            const uint32_t stored = SparseGetGTE(redundant, i);
            // A pair with only the redundant value set is shown too, even without redundancy,
            // since the visitor must see stored values that shouldn't be there.
            if ((gte | stored) != 0) {
                // With equal values only the classes GG, ZZ, EE, DD and XX can arise. An extent
                // without redundancy thus goes through the same table as the others.
                const uint32_t rgte = extent_.IsRedundant() ? stored : gte;
                visit(Pair{table, i, gte, rgte, StateOf(gte), StateOf(rgte)}, stored);
            }
        }
    }

    // A small stream could name one table thousands of times, and each of its grains with it.
    bool HasSharedTables() const {
        if (DiskLib_Failed(SparseExtentInitMetadata(&extent_))) {
            return false;  // the walk reports it
        }
        std::vector<uint32_t> tables = extent_.md->directory;
        std::ranges::sort(tables);
        const auto isShared = [](uint32_t a, uint32_t b) { return a != 0 && a == b; };
        const bool found = std::ranges::adjacent_find(tables, isShared) != tables.end();
        if (found) {
            Log("DISKLIB-SPARSECHK: [%s] The directory names a table more than once\n", path_);
        }
        return found;
    }

    // The tables are taken from where they belong, whatever the directories say. Only a stream has
    // no such places, and no redundant tables.
    template <typename Visitor>
    DiskLibError WalkPairs(Visitor visit) {
        if (extent_.HasFlag(FLAG_MARKERS)) {
            if (HasSharedTables()) {
                // SparseChecker_Check turns this code into an unrepairable summary;
                // SparseChecker_Repair passes it on as its refusal.
                return DISKLIB_NEEDSREPAIR;
            }
            return SparseExtentWalkTables(
                &extent_, 0, header_.capacity, [&](uint32_t table, const uint8_t* main) {
                    // A buffer of zeros stands in for the redundant table, so the stored redundant
                    // value is 0 for every entry of a stream.
                    VisitTable(table, main, static_cast<const uint8_t*>(DiskLibZeroBuffer()),
                               visit);
                });
        }
        const size_t tableBytes = SectorsToBytes(geometry_.gtSectors);
        const DiskLibSectorBuffer main(kBatchTables * tableBytes);
        const DiskLibSectorBuffer redundant(kBatchTables * tableBytes);
        for (uint32_t first = 0; first < geometry_.numGTs; first += kBatchTables) {
            const uint32_t batch = std::min(kBatchTables, geometry_.numGTs - first);
            const uint64_t sectors = batch * geometry_.gtSectors;
            DiskLibError error =
                Read("GT", geometry_.TableSector(header_.gdOffset, first), sectors, main.Data());
            if (!DiskLib_Failed(error)) {
                error = Read("RGT", geometry_.TableSector(header_.rgdOffset, first), sectors,
                             redundant.Data());
            }
            if (DiskLib_Failed(error)) {
                return error;
            }
            for (uint32_t i = 0; i < batch; i++) {
                VisitTable(first + i, main.Data() + i * tableBytes,
                           redundant.Data() + i * tableBytes, visit);
            }
        }
        return DISKLIB_SUCCESS;
    }

    void MarkNamed(uint32_t value, State state) {
        // Z names nothing, and E and X have no slot in the bitmaps. D must be let through as well
        // as G, because from the third naming on the grain already counts as contested.
        if (state != G && state != D) {
            return;
        }
        const uint64_t slot = SlotOf(value);
        if (named_[slot]) {
            LogThrottled(&logged_,
                         "DISKLIB-SPARSECHK: [%s] Grain #%u @%u is pointed to by multiple GTEs\n",
                         path_, static_cast<uint32_t>(slot), value);
            contested_[slot] = true;
        }
        named_[slot] = true;
    }

    void Resolve(const Pair& pair, uint32_t value) {
        LogThrottled(&logged_, "DISKLIB-SPARSECHK: [%s] Resolving      GT[%d][%d] = %u\n", path_,
                     pair.table, pair.entry, value);
        // The index is computed in 64 bits: with 512 entries to a table, entry 5 of table 2 gets 2
        // * 512 + 5 = 1029.
        findings_.resolutions[uint64_t{pair.table} * geometry_.numGTEsPerGT + pair.entry] = value;
    }

    // Pairs are gathered under the grain they want. A DG pair never gets here, since it is settled
    // with its redundant value, so a DD pair naming the same grain may turn out to be the only
    // claimant.
    void Claim(const Pair& pair, uint32_t sector) {
        if (numClaims_++ < kMostClaims) {
            claims_[sector].push_back(pair);
        } else {
            summary_.unrepairable = true;
        }
    }

    // Called for every pair of the second walk, and again from DecideContests once the D states
    // are gone.
    void Judge(const Pair& pair) {
        const PairClass& pairClass = pair.Class();
        if (pairClass.action == Action::None) {
            return;
        }
        LogThrottled(&logged_, "DISKLIB-SPARSECHK: [%s] GT Error (%s): GT[%d][%d] = %u / %u\n",
                     path_, pairClass.name, pair.table, pair.entry, pair.gte, pair.rgte);
        // A class that an interrupted allocation explains costs no data, but only if the file
        // bears the unclean mark. The same GZ pair in a cleanly closed file counts as a possible
        // loss.
        Note(!(AfterCrash() && pairClass.followsCrash));
        switch (pairClass.action) {
            case Action::TakeGT:
                return Resolve(pair, pair.gte);
            case Action::TakeRGT:
                return Resolve(pair, pair.rgte);
            case Action::Clear:
                return Resolve(pair, UNALLOCATED_GTE);
            case Action::ClaimGT:
                return Claim(pair, pair.gte);
            case Action::ClaimRGT:
                return Claim(pair, pair.rgte);
            default:
                // No value of the pair can be trusted.
                summary_.unrepairable = true;
        }
    }

    // Must run after the second walk, when all claims are known. If a DD and a DZ pair want one
    // grain, ranks 0 and 3 give it to the DD pair and the other is left without a grain.
    void DecideContests() {
        for (auto& [sector, claims] : claims_) {
            std::ranges::stable_sort(claims, {},
                                     [](const Pair& pair) { return pair.Class().rank; });
            // Two claims of the same best rank leave nothing to choose by, so the grain isn't
            // given to either. Ranks are compared before Decide, which changes the class of a
            // pair.
            if (claims.size() > 1 && claims[0].Class().rank == claims[1].Class().rank) {
                summary_.unrepairable = true;
                continue;
            }
            for (Pair& pair : claims) {
                pair.Decide(&pair == &claims.front() ? G : X);
                Judge(pair);
            }
        }
    }

    // Relies on named_ as the first walk left it. A slot counts as orphaned if no entry of either
    // copy names it, and the whole lot is noted once.
    void FindOrphans() {
        uint32_t orphans = 0;
        for (uint64_t slot = 0; slot < slots_; slot++) {
            if (!named_[slot]) {
                LogThrottled(&logged_, "DISKLIB-SPARSECHK: [%s] Grain #%u @%lu is orphaned.\n",
                             path_, static_cast<uint32_t>(slot), header_.overHead + slot * unit_);
                orphans++;
            }
        }
        if (orphans == 0) {
            return;
        }
        // After a crash, grains without an entry are expected leftovers; in a file that was closed
        // cleanly they suggest that entries were lost.
        Note(!AfterCrash());
        if (summary_.unrepairable) {
            Log("DISKLIB-SPARSECHK:  uncleanShutdown: %d\n", header_.uncleanShutdown);
        } else {
            Log("DISKLIB-SPARSECHK: [%s] %u orphan(s) detected\n", path_, orphans);
        }
    }

    // Takes two walks, because whether a grain is contested is known only after every entry has
    // been seen. Judging in the first walk would pass the first namer as G and blame the later
    // ones alone.
    DiskLibError CheckTables() {
        named_.resize(slots_);
        contested_.resize(slots_);
        DiskLibError error = WalkPairs([this](const Pair& pair, uint32_t) {
            MarkNamed(pair.gte, pair.state);
            // A sound pair names its grain in both copies. Marking it twice would make every such
            // grain contested.
            if (pair.rgte != pair.gte) {
                MarkNamed(pair.rgte, pair.redundantState);
            }
        });
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSECHK: [%s] Unable to generate bitmaps and classify\n", path_);
            return error;
        }
        error = WalkPairs([this](const Pair& pair, uint32_t storedRGTE) {
            // Without redundancy the redundant tables should name nothing; values that do are
            // cleared by rewriting those tables as empty.
            if (!extent_.IsRedundant() && storedRGTE > MAGIC_GTE) {
                LogThrottled(&logged_, "DISKLIB-SPARSECHK: [%s] Non-zero RGTE[%d][%d] = %u\n",
                             path_, pair.table, pair.entry, storedRGTE);
                findings_.staleRGTs = true;
                Note(true);
            }
            Judge(pair);
        });
        if (DiskLib_Failed(error)) {
            return error;
        }
        DecideContests();
        // In an extent without a grid a slot is a single sector, and entries name only the sector
        // where a grain begins, so the rest of each grain would look orphaned.
        if (extent_.HasGrainGrid()) {
            FindOrphans();
        }
        if (summary_.unrepairable) {
            Log("DISKLIB-SPARSECHK:  This is bug 34624.\n");
        }
        return DISKLIB_SUCCESS;
    }

    // Not const, because HasSharedTables may load the extent's metadata through it, although that
    // method is const itself.
    SparseExtent& extent_;
    const SparseExtentHeader& header_;
    const char* const path_;
    Findings& findings_;
    DiskCheckSummary& summary_;
    const uint64_t
        unit_;  // the sectors of a slot: a place behind the metadata where a grain can begin
    SparseGeometry geometry_;
    uint64_t slots_ = 0;
    std::vector<bool> named_;  // by slot: at least once, and more than once
    std::vector<bool> contested_;
    std::map<uint32_t, std::vector<Pair>> claims_;  // by the grain's sector
    size_t numClaims_ = 0;
    // Shared by all throttled messages of this check, so many faults of one kind also use up the
    // room for others.
    uint32_t logged_ = 0;  // a ruined file has millions of faults
};

// Needs extent->md to be loaded, since the geometry comes from there.
DiskLibError RewriteDirectories(SparseExtent* extent) {
    const char* const path = extent->path.c_str();
    Log("DISKLIB-SPARSECHK: [%s] Rewriting GD/RGD to pregenerated values\n", path);
    const std::pair<const char*, uint64_t> directories[] = {{"GD", extent->header->gdOffset},
                                                            {"RGD", extent->header->rgdOffset}};
    for (const auto& [name, sector] : directories) {
        const DiskLibError error =
            SparseExtentWriteDirectory(extent->object.Get(), extent->md->geometry, sector);
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-SPARSECHK: [%s] Unable to write out corrected %s\n", path, name);
            return error;
        }
    }
    // The loaded metadata was built while the old directories were in the file. It is dropped and
    // loaded anew so that the later steps, which patch the tables, don't work from it.
    extent->md.reset();
    return SparseExtentInitMetadata(extent);
}

DiskLibError CutExcess(SparseExtent* extent, uint64_t excessBytes) {
    uint64_t bytes;
    DiskLibError error = ExtentFile_GetSize(extent->object.Get(), &bytes);
    if (!DiskLib_Failed(error)) {
        // The size is read again, but the excess is that of the check just made; the file mustn't
        // change its length in between.
        bytes -= excessBytes;
        Log("DISKLIB-SPARSECHK: [%s] Truncating %lu bytes from EOF (newsize: %lu)\n",
            extent->path.c_str(), excessBytes, bytes);
        error = ExtentFile_Truncate(extent->object.Get(), bytes);
    }
    if (!DiskLib_Failed(error)) {
        // The known end is only ever lowered, so it never points past the shortened file.
        extent->endSector = std::min(extent->endSector, bytes / DISKLIB_SECTOR_SIZE);
    }
    return error;
}

// The mark stays set throughout, so that a repair that is cut short is taken up again.
DiskLibError Apply(SparseExtent* extent, const Findings& findings) {
    // Done before the steps, so that they see the corrected flags. The version is derived from the
    // flags and has to follow them.
    if (findings.falselyCompressed) {
        extent->header->flags &= ~FLAG_COMPRESSED;
        extent->header->version = SparseFormat_VersionOfFlags(extent->header->flags);
    }
    // The order carries the repair: metadata is loaded before it is used, directories are right
    // before tables are patched, and tables are patched and synced before orphans are removed,
    // since what is an orphan depends on the entries. The conditions are evaluated here, as the
    // list is built, not when a step runs.
    const std::pair<bool, std::function<DiskLibError()>> steps[] = {
        {true, [&] { return SparseExtentInitMetadata(extent); }},
        {true, [&] { return SparseExtentMarkUnclean(extent); }},
        {findings.excessBytes != 0, [&] { return CutExcess(extent, findings.excessBytes); }},
        {findings.directoriesWrong, [&] { return RewriteDirectories(extent); }},
        {findings.staleRGTs,
         [&] { return SparseExtentRewriteRGTs(extent, SparseRedundancy::Empty); }},
        {true, [&] { return SparseExtentPatchTables(extent, SPARSE_RGT, findings.resolutions); }},
        {true, [&] { return SparseExtentPatchTables(extent, SPARSE_GT, findings.resolutions); }},
        {true,
         [&] {
             extent->md->cache.Clear();
             return SparseExtentSyncFile(extent);
         }},
        {extent->HasGrainGrid(), [&] { return SparseExtentRemoveOrphans(extent); }},
        {extent->HasFlag(FLAG_MARKERS), [&] { return SparseExtentWriteEOS(extent); }},
        {true, [&] { return SparseExtentMarkClean(extent); }},
    };
    for (const auto& [needed, step] : steps) {
        // The first failure ends the repair before SparseExtentMarkClean is reached, and
        // needsCheck records in memory that the extent is still in doubt.
        if (const DiskLibError error = needed ? step() : DISKLIB_SUCCESS; DiskLib_Failed(error)) {
            extent->needsCheck = true;
            return error;
        }
    }
    extent->needsCheck = false;
    return DISKLIB_SUCCESS;
}

// Ranges that only touch don't overlap: sectors 0 to 3 and 4 to 7 give 4 < 4, which is false. A
// missing descriptor, with offset and size 0, overlaps nothing.
bool Overlap(uint64_t a, uint64_t aLength, uint64_t b, uint64_t bLength) {
    return a < b + bLength && b < a + aLength;
}

}  // namespace

// Returns the geometry only if the header's values fit together and the metadata fits into the
// file; everything later computes offsets and buffer sizes from them unchecked. Each test may rely
// on those before it.
std::optional<SparseGeometry> SparseChecker_CheckHeader(const SparseExtent& extent) {
    const SparseExtentHeader& header = *extent.header;
    const char* const path = extent.path.c_str();
    if (extent.HasFlag(FLAG_NL_CHECK) && header.newlineBytes != SPARSE_NEWLINE_BYTES) {
        Log("DISKLIB-SPARSECHK: [%s] The file appears to have been copied in text mode, with "
            "newline "
            "conversion.\n",
            path);
        return std::nullopt;
    }
    if (header.capacity > SPARSE_MAX_SECTORS) {
        Log("DISKLIB-SPARSECHK: [%s] Invalid capacity: %lu\n", path, header.capacity);
        return std::nullopt;
    }
    // The grain size must be a power of two within the limits, which also rules out 0, by which
    // later code would divide.
    if (header.grainSize < SPARSE_MIN_GRAIN_SECTORS ||
        header.grainSize > SPARSE_MAX_GRAIN_SECTORS || !std::has_single_bit(header.grainSize)) {
        Log("DISKLIB-SPARSECHK: [%s] Invalid grainsize: %lu\n", path, header.grainSize);
        return std::nullopt;
    }
    const auto geometry =
        SparseFormat_Geometry(header.capacity, header.grainSize, header.numGTEsPerGT);
    if (!geometry) {
        Log("DISKLIB-SPARSECHK: [%s] Invalid numGTEsPerGT %d\n", path, header.numGTEsPerGT);
        return std::nullopt;
    }
    // All fixed metadata lies before the grains, or a grain could be moved over it.
    const uint64_t end = header.overHead;
    // With a grid, overHead must be a multiple of the grain size. Slots are counted from there,
    // and StateOf takes any value that isn't such a multiple for X.
    if (end == 0 || end > std::min(extent.endSector, SPARSE_MAX_SECTORS) ||
        (extent.HasGrainGrid() && end % header.grainSize != 0)) {
        Log("DISKLIB-SPARSECHK: [%s] Invalid overHead %lu\n", path, end);
        return std::nullopt;
    }
    // Offset and size are either both 0 or both set, so a descriptor is wholly there or wholly
    // absent.
    if ((header.descriptorOffset == 0) != (header.descriptorSize == 0) ||
        !RangeLiesWithin(header.descriptorOffset, header.descriptorSize, end)) {
        Log("DISKLIB-SPARSECHK: [%s] Invalid descriptor offset (%lu) or size (%lu)\n", path,
            header.descriptorOffset, header.descriptorSize);
        return std::nullopt;
    }
    const bool isStream = extent.HasFlag(FLAG_MARKERS);
    // For a stream only the directory has a known length, and it may lie anywhere up to the file's
    // end. Otherwise the range covers the directory with its tables and must end before the
    // grains.
    const uint64_t sectors = isStream ? geometry->gdSectors : geometry->MetaSectors();
    const auto fits = [&](uint64_t offset) {
        return offset != 0 && RangeLiesWithin(offset, sectors, isStream ? extent.endSector : end) &&
               !Overlap(offset, sectors, header.descriptorOffset, header.descriptorSize);
    };
    // Tested before gdOffset, so that the overlap test below works with a range already known to
    // be valid.
    if (!isStream && !fits(header.rgdOffset)) {
        Log("DISKLIB-SPARSECHK: [%s] Invalid rgdOffset %lu\n", path, header.rgdOffset);
        return std::nullopt;
    }
    if (!fits(header.gdOffset) ||
        (!isStream && Overlap(header.gdOffset, sectors, header.rgdOffset, sectors))) {
        Log("DISKLIB-SPARSECHK: [%s] Invalid gdOffset %lu\n", path, header.gdOffset);
        return std::nullopt;
    }
    return geometry;
}

DiskLibError SparseChecker_Check(SparseExtent* extent, DiskCheckDepth depth,
                                 DiskCheckSummary* found) {
    // Nothing is written to *found in this case; it keeps what the caller put there.
    if (diskLibMiscOptions.disableSparseChecker) {
        Log("DISKLIB-SPARSECHK:  Sparse checker has been disabled\n");
        return DISKLIB_SUCCESS;
    }
    Findings findings;
    const DiskLibError error =
        extent->object ? Checker(extent, &findings).Run(depth) : DISKLIB_INVAL;
    *found = findings.summary;
    if (error == DISKLIB_NEEDSREPAIR) {  // a stream's directory names a table that can't be one
        *found = {.needsRepair = true, .unrepairable = true, .mayLoseData = true};
        return DISKLIB_SUCCESS;
    }
    return error;
}

// Checks again in full instead of relying on the earlier result, because a summary doesn't hold
// the resolutions that Apply needs, and the earlier check may have been a quick one.
DiskLibError SparseChecker_Repair(SparseExtent* extent, const DiskCheckSummary& found) {
    Findings findings;
    const DiskLibError error = Checker(extent, &findings).Run(DiskCheckDepth::Full);
    const DiskCheckSummary& summary = findings.summary;
    if (DiskLib_Failed(error) || !summary.needsRepair) {
        return error;
    }
    // A repair that may lose data goes ahead only if the summary handed in already said so; a loss
    // that shows up only now is refused and the file stays as it is. A bad header is unrepairable
    // too, so Apply never runs without a valid geometry.
    if (summary.unrepairable || (summary.RepairLosesData() && !found.RepairLosesData())) {
        return DISKLIB_NEEDSREPAIR;
    }
    return Apply(extent, findings);
}
