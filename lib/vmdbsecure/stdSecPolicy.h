// The standard security policy of the tree database. Its rules are nodes of that database.
//
// Every user and every path falls into a group. Below the root of a sub-policy:
//
// | node                | holds                                                                 |
// |---------------------|-----------------------------------------------------------------------|
// | secgroups/#n/rule   | a pattern: of paths if it begins with "/", else of whole user names   |
// | secgroups/#n/group  | the group of what it matches                                          |
// | rules/#s/group      | a group of users                                                      |
// | rules/#s/#o/group   | a group of paths                                                      |
// | rules/#s/#o/access  | what the one may do with the other: "R", "W" or "N" for nothing       |
//
// "#/" in a pattern matches any element. What no pattern matches, and a context without a user,
// falls into one last group. Without a rule everybody may read, and write within the own group.
// The process's own contexts are judged like all others.
//
// Any thread may call; the database's lock guards the policy. It must not outlive its database.
#pragma once

#include <cstdio>

#include "lib/vmdb/vmdbSecPolicy.h"

class VmdbStdSecPolicy : public VmdbSecPolicy {};

// The policy reads its rules as `user`. Install it with Vmdb_SetSecPolicy.
std::shared_ptr<VmdbStdSecPolicy> VmdbStdSecPolicy_Create(VmdbDb* db, std::string_view user);

// Paths are absolute and end with "/". VMDB_NO_SCHEMA for a sub-policy or mount that isn't there.
VmdbError VmdbStdSecPolicy_AddSubPolicy(VmdbStdSecPolicy* policy, const std::string& root);
VmdbError VmdbStdSecPolicy_RemoveSubPolicy(VmdbStdSecPolicy* policy, const std::string& root);
// The sub-policy judges the paths below `source` as if they were below `destination`. The longest
// source counts; a path under none is refused.
VmdbError VmdbStdSecPolicy_AddMount(VmdbStdSecPolicy* policy, const std::string& root,
                                    const std::string& source, const std::string& destination);
VmdbError VmdbStdSecPolicy_RemoveMount(VmdbStdSecPolicy* policy, const std::string& root,
                                       const std::string& source);

// Changed rules take force on the adaptor's thread (null: none), or at FireCallbacks. When they
// can't be read the old ones stay.
VmdbError VmdbStdSecPolicy_SetPoll(VmdbStdSecPolicy* policy, std::shared_ptr<VmdbOnPoll> poll);
void VmdbStdSecPolicy_FireCallbacks(VmdbStdSecPolicy* policy);

// Writes the rules of a file below `root`, in the caller's transaction, which must be aborted on
// failure. Lines are `allow = "users paths R"` and `group = "pattern"`.
VmdbError VmdbStdSecPolicyFile_ParseSecPolicyFile(VmdbCtx* context, FILE* file,
                                                  const std::string& root);
