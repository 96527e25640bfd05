// Model-specific registers: what the host's hold, and what the guest sees of them.
//
// The caches have one row, and list the registers of VMFeature_GetMSRList. They are empty until the
// process has started the module "MSR". Main thread; any thread once the machine has powered on.
#pragma once

#include <cstdint>
#include <span>

#include "lib/msrCache/msrCache.h"
#include "lib/msrCache/msrNumbers.h"

struct MSRQuery;

// ---- The host ----

const MSRCache* MSR_GetHostCache();  // what all its processors have in common
uint64_t MSR_GetHost(uint32_t msr);  // 0 for a register that the cache doesn't list
const MSRCache* MSR_GetKPLMSRs();    // the same, under the host's feature masks

// Asks all processors for any register. They are in the same order in every answer. False when
// one of them is missing.
[[nodiscard]] bool MSR_GetOnAllCPUs(MSRQuery* query);
// The same; `values` has room for each processor.
[[nodiscard]] bool MSR_ReadAllCPUs(uint32_t msr, std::span<uint64_t> values);
// The bits that are set on every processor; none when the register can't be read.
uint64_t MSR_GetCommonBits(uint32_t msr);

// ---- The guest, from the power-on of "MSR" on ----

const MSRCache* MSR_GetGuestMSRs();
uint64_t MSR_GetGuest(uint32_t msr);

// Decides what the guest sees, by its CPUID. Returns its kMSRArchCapabilities.
uint64_t MSR_BuildGuestMSRs();
// Takes the shared variable "vvtMSRs" over, which a checkpoint has brought.
void MSR_RestoreVVTMSRs();
