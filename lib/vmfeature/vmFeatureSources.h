// Which features there are, and where each is found in a host's or a guest's state.
//
//     cpuid.*               bits of CPUID, and which processor it is
//     hv.*, vt.*, misc.*    bits of model-specific registers
//     vpmc.*                performance counters
//     svga.*                limits of 3D graphics
//
// A `version` is one of the virtual hardware; features that came later are left out.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lib/cpuid/cpuidSet.h"
#include "lib/hwversion/guestOS.h"
#include "lib/msrCache/msrCache.h"
#include "lib/svgaFeature/svgaFeature.h"
#include "lib/vmfeature/vmFeatureMasks.h"
#include "lib/vmfeature/vmFeatureReqs.h"

// ---- All sources together ----------------------------------------------------------------------

struct VMFeatureState {
    const CPUIDSet* cpuid;
    const MSRCache* msrs = nullptr;  // its first row; null: no features of these
    uint64_t counters = 0;           // general ones in bits 0 to 31, fixed ones above
    const SVGAFeatureList* graphics = nullptr;
};

// The version whose features count as capabilities.
uint32_t VMFeature_CapsVersion();

void VMFeature_GetCaps(const VMFeatureState& host, VMFeatureCaps* caps);
void VMFeature_GetReqs(const VMFeatureState& guest, uint32_t version, VMFeatureReqs* reqs);

// The masks that the configuration sets for known features. Those that don't parse are skipped.
VMFeatureMasks VMFeature_ReadMasks(CfgView* view, const std::string& prefix, uint32_t version);

// Adds what follows from the configuration alone: features that masks promise, and those that the
// guest system can't do without.
void VMFeature_AddMaskAndGuestReqs(CfgView* view, VMFeatureReqs* reqs, GuestOSId guest,
                                   const VMFeatureMasks& masks);

// ---- CPUID -------------------------------------------------------------------------------------

void VMFeature_CPUIDCaps(const CPUIDSet* set, uint32_t version, VMFeatureCaps* caps);
void VMFeature_CPUIDReqs(const CPUIDSet* set, uint32_t version, VMFeatureReqs* reqs);
void VMFeature_CPUIDApplyMasks(CPUIDSet* set, const VMFeatureMasks& masks);
// Takes away what `other` lacks, and takes over its identity.
void VMFeature_CPUIDRestrictTo(CPUIDSet* set, const CPUIDSet* other);

// The feature tells which processor it is, such as "cpuid.MODEL". Masks set it, but it is neither
// a capability nor a requirement.
bool VMFeature_IsIdentity(const std::string& name);

// ---- Model-specific registers ------------------------------------------------------------------

std::span<const uint32_t> VMFeature_GetMSRList();

// Reads those, and logs them. The result has one row: what all processors have in common.
MSRCache VMFeature_ReadHostMSRs(size_t numCPUs, const MSRCacheReader& reader);

enum class VMFeatureVT { Without, With };
void VMFeature_MSRApplyMasks(MSRCache* msrs, const VMFeatureMasks& masks, VMFeatureVT vt);
// A processor that can't tell whether it has the flaw RSBA is taken to have it.
void VMFeature_MSRFixRSBA(MSRCache* msrs, const CPUIDSet* set);

// ---- Performance counters and graphics ---------------------------------------------------------

// Processors of one number count the same events under the same codes. 0: unknown to us.
int VMFeature_GetMicroarch(const CPUIDSet* set);

// The counters that are left. A mask never adds one.
uint64_t VMFeature_VPMCApplyMasks(uint64_t counters, const VMFeatureMasks& masks);

void VMFeature_SVGAApplyMasks(SVGAFeatureList* records, const VMFeatureMasks& masks);
