// The hook through which a tree database asks who may do what.
#pragma once

#include "lib/vmdb/vmdb.h"

enum class VmdbDenial { Reported, Silent };

class VmdbSecPolicy {
  public:
    virtual ~VmdbSecPolicy() = default;
    // Called under the database's lock, for every read and for every update of a commit. A
    // negative result refuses it; it is logged unless nobody asked for this very node.
    virtual VmdbError CheckAccess(const std::optional<std::string>& user, std::string_view path,
                                  VmdbAction action, VmdbDenial denial) = 0;
};

// At most once. The database keeps the policy until it is freed itself.
void Vmdb_SetSecPolicy(VmdbDb* db, std::shared_ptr<VmdbSecPolicy> policy);
