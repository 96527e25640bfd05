// Reads CPUID on all processors of the host, and works out what of it a guest can have.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "lib/cpuid/cpuidSet.h"

struct CPUIDGetRequest;
struct MSRCache;

// Answers one leaf for all processors, in any order; false when it can't.
using CPUIDRequestFn = std::function<bool(CPUIDGetRequest* request)>;

// A set for each processor, in the order of the first answer. Features that lack the leaf which
// describes them are taken out. Empty when a request fails, or the processors aren't the same ones
// in every answer.
std::optional<std::vector<CPUIDSet>> CPUID_CollectAllCPUs(size_t count, const CPUIDRequestFn& ask);

// The oldest of the processors, with only the features that all have. There is at least one.
CPUIDSet CPUID_Consolidate(std::span<const CPUIDSet> cpus);

void CPUID_RemoveUnvirtualizable(CPUIDSet* set, const MSRCache* msrs);
// Adds what the monitor provides on any host.
CPUIDSet CPUID_AddSyntheticFeatures(CPUIDSet set);

// Leaves XSAVE only the components whose features the set has, and which checkpoints can hold.
void CPUID_ComputeXSAVELeaf(CPUIDSet* set);
