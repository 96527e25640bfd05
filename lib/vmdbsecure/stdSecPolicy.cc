// The standard security policy: its tables, its verdicts, and the reader of its file.
#include "lib/vmdbsecure/stdSecPolicy.h"

#include <syslog.h>

#include <algorithm>
#include <sstream>

#include "lib/dict/dictll.h"
#include "lib/log/log.h"
#include "lib/vmdb/vmdbInt.h"

namespace {

// The order matters: Judge compares with >=, so each value must include the rights of those before
// it.
enum class Access { None, Read, Write };
using Group = std::optional<std::string>;  // none for the last group

struct Pattern {
    std::string text;
    std::string group;
};

// The parsed form of one root's nodes. The users are searched in order and the first match counts,
// while the paths are compared with each other for the best match.
struct SubPolicy {
    std::vector<Pattern> users;
    std::vector<Pattern> paths;
    // Build enters named groups only, so a pair that involves the last group finds no rule and
    // gets the default.
    std::map<std::pair<Group, Group>, Access> rules;  // by the groups of user and path
};

struct Mount {
    std::string root;
    std::string destination;
};

// Owns the context through which it reads its rules and hears of their changes. Each mount's root
// must be a key of subPolicies, because Judge looks it up without a check.
struct Policy final : VmdbStdSecPolicy {
    VmdbError CheckAccess(const std::optional<std::string>& user, std::string_view path,
                          VmdbAction action, VmdbDenial denial) override;

    std::unique_ptr<VmdbCtx> context;
    std::map<std::string, SubPolicy> subPolicies;  // by root
    std::map<std::string, Mount> mounts;           // by source
};

// Holds because VmdbStdSecPolicy_Create makes a Policy; an object of another class must not be
// passed in.
Policy* Own(VmdbStdSecPolicy* policy) { return static_cast<Policy*>(policy); }

// Of two patterns that match a path, the one that names an element where the other has a wildcard
// wins, and otherwise the longer one.
bool TakesPrecedence(std::string_view a, std::string_view b) {
    // For "/vm/#/name/" and "/vm/#1/" the texts part after "/vm/#", at "/" against "1". The
    // character before is "#", so the second names an element and wins, although it is shorter. If
    // one text is the start of the other, the comparison runs to its end and length decides. Equal
    // lengths give false, which keeps the earlier pattern in GroupOfPath.
    const auto [inA, inB] = std::ranges::mismatch(a, b);
    if (inA != a.end() && inB != b.end() && inA != a.begin() && inA[-1] == '#' &&
        (*inA == '/' || *inB == '/')) {
        return *inB == '/';
    }
    return a.size() > b.size();
}

// A pattern also covers what lies below it, as "/vm/" does "/vm/#1/name/", so several may match
// and all must be looked at.
Group GroupOfPath(const SubPolicy& sub, std::string_view path) {
    const Pattern* best = nullptr;
    for (const Pattern& pattern : sub.paths) {
        if (VmdbUtil_PathMatches(path, pattern.text, nullptr) &&
            (best == nullptr || TakesPrecedence(pattern.text, best->text))) {
            best = &pattern;
        }
    }
    return best != nullptr ? Group(best->group) : std::nullopt;
}

Group GroupOfUser(const SubPolicy& sub, const std::optional<std::string>& user) {
    for (const Pattern& pattern : sub.users) {
        bool exact;
        // Without the demand for an exact match, "U:alice" would also take in "U:alice2". The flag
        // is read only after a match, so it needs no initial value.
        if (user && VmdbUtil_PathMatches(*user, pattern.text, &exact) && exact) {
            return pattern.group;
        }
    }
    return std::nullopt;
}

VmdbError Judge(const Policy& policy, const std::optional<std::string>& user, std::string_view path,
                VmdbAction action) {
    // A prefix sorts before its extensions, so going backwards meets "/vm/" before "/", and the
    // first hit is the longest source.
    for (const auto& [source, mount] : std::views::reverse(policy.mounts)) {
        if (!path.starts_with(source)) {
            continue;
        }
        const SubPolicy& sub = policy.subPolicies.at(mount.root);
        // The source is cut off and the destination put in its place: with "/vm/" mounted at
        // "/x/", the path "/vm/#1/" is judged as "/x/#1/".
        const std::pair groups(
            GroupOfUser(sub, user),
            GroupOfPath(sub, mount.destination + std::string(path.substr(source.size()))));
        // Two empty groups are equal too, so a user and a path that no pattern matches meet in the
        // last group, and writing is allowed unless a rule exists. A rule replaces this default
        // completely and may narrow even the own group.
        Access access = groups.first == groups.second ? Access::Write : Access::Read;
        if (const auto rule = sub.rules.find(groups); rule != sub.rules.end()) {
            access = rule->second;
        }
        // Unsetting needs the same right as writing.
        const Access needed = action == VmdbAction::Get ? Access::Read : Access::Write;
        return access >= needed ? VMDB_SUCCESS : VMDB_NO_PERMISSION;
    }
    return VMDB_NO_SCHEMA;
}

VmdbError Policy::CheckAccess(const std::optional<std::string>& user, std::string_view path,
                              VmdbAction action, VmdbDenial denial) {
    const VmdbError result = Judge(*this, user, path, action);
    if (result < 0 && denial == VmdbDenial::Reported) {
        // Indexed by the value of VmdbAction, so the words must keep the order of its enumerators.
        constexpr const char* kVerbs[] = {"read", "write", "unset"};
        const std::string text = std::string("VMDB: denied (") + kVerbs[static_cast<int>(action)] +
                                 ") user=" + user.value_or("(null)") +
                                 " path=" + std::string(path) + "\n";
        // The text goes through "%s" because user and path may contain percent signs.
        Warning("VmdbSPGetSecAccess: %s", text.c_str());
        // A path under no mount is noted in the program's own log but not in the system's.
        if (result == VMDB_NO_PERMISSION) {
            syslog(LOG_ERR, "%s", text.c_str());
        }
    }
    return result;
}

// Starts at the bare "#" and moves from sibling to sibling until the path is no longer an
// element's. A failing visit ends the walk, and its result is returned.
template <typename Visit>
VmdbError ForEachElement(VmdbCtx* context, const std::string& array, Visit visit) {
    for (std::string path = array + "#";;) {
        VMDB_TRY(Vmdb_GetNextSibling(context, path, &path));
        if (!VmdbUtil_IsElementPath(path)) {
            return VMDB_SUCCESS;
        }
        VMDB_TRY(visit(path));
    }
}

// Only adds to `sub`, so callers pass an empty one and put it in place after success.
VmdbError Build(VmdbCtx* context, const std::string& root, SubPolicy* sub) {
    VMDB_TRY(ForEachElement(context, root + "secgroups/", [&](const std::string& element) {
        Pattern pattern;
        VMDB_TRY(Vmdb_Get(context, element + "rule", &pattern.text));
        VMDB_TRY(Vmdb_Get(context, element + "group", &pattern.group));
        (pattern.text.starts_with('/') ? sub->paths : sub->users).push_back(pattern);
        return VMDB_SUCCESS;
    }));
    return ForEachElement(context, root + "rules/", [&](const std::string& subject) {
        std::string users;
        VMDB_TRY(Vmdb_Get(context, subject + "group", &users));
        return ForEachElement(context, subject, [&](const std::string& object) {
            std::string paths;
            std::string access;
            VMDB_TRY(Vmdb_Get(context, object + "group", &paths));
            VMDB_TRY(Vmdb_Get(context, object + "access", &access));
            // Any other text denies everything, including reading.
            sub->rules[{users, paths}] = access == "W"   ? Access::Write
                                         : access == "R" ? Access::Read
                                                         : Access::None;
            return VMDB_SUCCESS;
        });
    });
}

// Ignores which nodes changed and reads every sub-policy again. Each is built aside and moved in
// whole, so a failed read leaves that one as it was and doesn't hinder the others.
void Rebuild(void* clientData, std::span<const VmdbUpdate>) {
    Policy* const policy = static_cast<Policy*>(clientData);
    const VmdbLockScope locked(policy->context.get());
    for (auto& [root, sub] : policy->subPolicies) {
        if (SubPolicy fresh; Build(policy->context.get(), root, &fresh) >= 0) {
            sub = std::move(fresh);
        }
    }
}

VmdbError StoreRule(VmdbCtx* context, const std::string& root, std::string text) {
    Log("rules: '%s'\n", text.c_str());
    // Commas count as blanks, so "a,b,W" and "a b W" are the same rule.
    std::ranges::replace(text, ',', ' ');
    std::string users;
    std::string paths;
    std::string access;
    // A line with fewer than three words is skipped without an error; words after the third are
    // ignored.
    if (!(std::istringstream(text) >> users >> paths >> access)) {
        return VMDB_SUCCESS;
    }
    // The elements are named after the groups, so a later rule for the same pair overwrites the
    // earlier: "a b W" followed by "a b X" ends as "N".
    const std::string subject = root + "rules/#" + users + "/";
    const std::string object = subject + "#" + paths + "/";
    VMDB_TRY(Vmdb_Set(context, subject + "group", users));
    VMDB_TRY(Vmdb_Set(context, object + "group", paths));
    return Vmdb_Set(context, object + "access", access == "R" || access == "W" ? access : "N");
}

// Takes a new element each time, so one group can have many patterns.
VmdbError StorePattern(VmdbCtx* context, const std::string& root, const Pattern& pattern) {
    Log("secGroup: '%s', '%s'\n", pattern.group.c_str(), pattern.text.c_str());
    std::string element;
    VMDB_TRY(Vmdb_NewArrayIndex(context, root + "secgroups/#/", &element));
    VMDB_TRY(Vmdb_Set(context, element + "rule", pattern.text));
    return Vmdb_Set(context, element + "group", pattern.group);
}

}  // namespace

std::shared_ptr<VmdbStdSecPolicy> VmdbStdSecPolicy_Create(VmdbDb* db, std::string_view user) {
    auto policy = std::make_shared<Policy>();
    if (Vmdb_AllocCtx(db, user, &policy->context) < 0) {
        return nullptr;
    }
    policy->context->dbReference.reset();  // or the two would keep each other alive
    // Rebuild casts this pointer back to Policy. It stays valid because the policy owns the
    // context that carries it.
    Vmdb_SetCtxParam(policy->context.get(), {.clientData = policy.get()});
    return policy;
}

VmdbError VmdbStdSecPolicy_AddSubPolicy(VmdbStdSecPolicy* policy, const std::string& root) {
    VmdbCtx* const context = Own(policy)->context.get();
    // Held from the first read to the registration, so that no change slips in between unnoticed.
    // A root that is already there is left alone and counts as success.
    const VmdbLockScope locked(context);
    if (!Own(policy)->subPolicies.contains(root)) {
        SubPolicy sub;
        VMDB_TRY(Build(context, root, &sub));
        VMDB_TRY(Vmdb_RegisterCallback(context, root, VMDB_CB_SUBTREE, Rebuild));
        Own(policy)->subPolicies[root] = std::move(sub);
    }
    return VMDB_SUCCESS;
}

VmdbError VmdbStdSecPolicy_RemoveSubPolicy(VmdbStdSecPolicy* policy, const std::string& root) {
    VmdbCtx* const context = Own(policy)->context.get();
    const VmdbLockScope locked(context);
    if (Own(policy)->subPolicies.erase(root) == 0) {
        return VMDB_NO_SCHEMA;
    }
    // Mounts must go with their sub-policy, or Judge would look up a root that no longer exists.
    std::erase_if(Own(policy)->mounts, [&](const auto& row) { return row.second.root == root; });
    return Vmdb_UnregisterCallback(context, root, Rebuild);
}

VmdbError VmdbStdSecPolicy_AddMount(VmdbStdSecPolicy* policy, const std::string& root,
                                    const std::string& source, const std::string& destination) {
    const VmdbLockScope locked(Own(policy)->context.get());
    if (!Own(policy)->subPolicies.contains(root)) {
        return VMDB_NO_SCHEMA;
    }
    // A source has one mount; adding it again replaces the old one, even if that belonged to
    // another root.
    Own(policy)->mounts[source] = {root, destination};
    return VMDB_SUCCESS;
}

VmdbError VmdbStdSecPolicy_RemoveMount(VmdbStdSecPolicy* policy, const std::string& root,
                                       const std::string& source) {
    const VmdbLockScope locked(Own(policy)->context.get());
    return Own(policy)->subPolicies.contains(root) && Own(policy)->mounts.erase(source) != 0
               ? VMDB_SUCCESS
               : VMDB_NO_SCHEMA;
}

VmdbError VmdbStdSecPolicy_SetPoll(VmdbStdSecPolicy* policy, std::shared_ptr<VmdbOnPoll> poll) {
    return Vmdb_SetCtxPoll(Own(policy)->context.get(), std::move(poll));
}

void VmdbStdSecPolicy_FireCallbacks(VmdbStdSecPolicy* policy) {
    VmdbCtxFireCallbacks(Own(policy)->context.get());
}

VmdbError VmdbStdSecPolicyFile_ParseSecPolicyFile(VmdbCtx* context, FILE* file,
                                                  const std::string& root) {
    Warning("VmdbStdSecPolicyFile_ParseSecPolicyFile() using the security policy file\n");
    std::string contents;
    char block[BUFSIZ];
    // fread returns 0 both at the end and on an error, so ferror has to tell them apart before
    // anything is stored.
    while (const size_t length = fread(block, 1, sizeof block, file)) {
        contents.append(block, length);
    }
    if (ferror(file)) {
        return VMDB_ERROR;
    }
    std::string_view rest = contents;
    // Otherwise a byte order mark would become part of the first line's name.
    DictLL_ReadUTF8BOM(&rest);
    for (std::string_view line; DictLL_ReadLine(&rest, DictLineEnds::File, &line);) {
        std::string name;
        std::string value;
        if (DictLL_UnmarshalLine(line, &name, &value)) {
            // Every name but "allow" is taken as a group, so a file can't define a group of that
            // name. Lines that don't parse are passed over.
            VMDB_TRY(name == "allow" ? StoreRule(context, root, value)
                                     : StorePattern(context, root, {value, name}));
        }
    }
    return VMDB_SUCCESS;
}
