/*
 * Checks feature masks, requirements and capabilities from their text forms to the processor,
 * register, counter and graphics state behind them. The fixture turns settings into masks and
 * requirements into one line of text, so that a test can compare a whole result at once. Tables
 * hold inputs beside the outcome they must give. The last test draws requirements and capabilities
 * from one made-up machine and compares the two.
 */
#include <gmock/gmock.h>

#include "lib/config/cfgView.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/msrCache/msrNumbers.h"
#include "lib/vmfeature/vmFeatureSources.h"
#include "qev/main/testing/machineTest.h"

namespace {

class VMFeature : public machineTest::Machine {
  protected:
    // Entries come in the container's order with a space behind each, so expected strings fix that
    // order and end in a space.
    std::string Text(const VMFeatureReqs& reqs) {
        std::string text;
        for (const auto& [name, req] : reqs.entries) {
            text +=
                VMFeature_ReqNameToString(names_, name) + "=" + VMFeature_ReqToString(req) + " ";
        }
        return text;
    }
    VMFeatureMasks Masks(const std::string& settings, uint32_t version = 16) {
        Configure(settings + "\n");
        return VMFeature_ReadMasks(ConfigDB_GetCfgView(), "vm.", version);
    }

    // Requirements and capabilities in a test point to this one table, which also turns the names
    // of entries back into text.
    VMFeatNames names_;
};

// Words match in either case, ':' and '=' both separate, and numbers may be octal: "Min:020" is 16
// and raises 12 to 16. "Max:16x" fails for what follows its number.
TEST_F(VMFeature, MasksParseAndApply) {
    const struct {
        const char* text;
        const char* canonical;  // null: it doesn't parse
        // What 12 becomes under the mask; a mask that doesn't parse leaves it alone.
        uint64_t fromTwelve = 12;
    } kCases[] = {
        {"max:0x10", "Max:0x10"}, {"MAX=9", "Max:9", 9}, {"Min:020", "Min:0x10", 16},
        {"Val:5", "Val:5", 5},    {"Max:16x", nullptr},  {"Max:", nullptr},
        {"Max", nullptr},         {"5", nullptr},
    };
    for (const auto& c : kCases) {
        const auto mask = VMFeature_MaskParse(c.text);
        EXPECT_EQ(mask ? VMFeature_MaskToString(*mask) : "none",
                  c.canonical ? c.canonical : "none");
        const VMFeatureMasks masks =
            Masks(std::string("featMask.vm.cpuid.model = \"") + c.text + "\"");
        EXPECT_EQ(VMFeature_MaskApply("CPUID.Model", 12, masks), c.fromTwelve) << c.text;
    }
    // With completeMasks set, a feature that has no mask gets 0 instead of keeping its value.
    EXPECT_EQ(VMFeature_MaskApply("x", 12, Masks("featureCompat.vm.completeMasks = TRUE")), 0u);
    const char* const later =
        "featMask.vm.cpuid.SSE2 = Max:0\nfeatMask.vm.cpuid.SMX = Max:0\nfeatMask.vm.svga.lineAA = "
        "Max:0";
    // Version 16 accepts none of the three masks, version 17 two of them.
    EXPECT_EQ(Masks(later, 16).entries.size(), 0u);
    EXPECT_EQ(Masks(later, 17).entries.size(), 2u);
}

// The steps build on each other. A null text removes a mask: that fails in the fourth step, as the
// refused ones before it stored nothing, and succeeds in the last, after the fifth has set one. An
// empty error means a refusal without a message.
TEST_F(VMFeature, SetsMasksThatParse) {
    const struct {
        const char* prefix;
        const char* name;
        const char* text;
        const char* error;  // null: done
    } kSteps[] = {
        {"kpl.", "cpuid.AVX", "Max:0", ""},
        {"vm.", "cpuid.\xC3\xA4", "Max:0", "msg.featureCompat.notAscii"},
        {"vm.", "cpuid.AVX", "Most:0", "msg.featureCompat.parseError"},
        {"vm.", "cpuid.AVX", nullptr, "msg.featureCompat.notfound"},
        {"VM.", "cpuid.AVX", "Max:0", nullptr},
        {"vm.", "cpuid.AVX", nullptr, nullptr},
    };
    for (const auto& step : kSteps) {
        MsgList errors;
        EXPECT_EQ(
            VMFeature_SetVMMask(ConfigDB_GetCfgView(), step.prefix, step.name, step.text, &errors),
            step.error == nullptr);
        EXPECT_EQ(errors.messages.empty() ? "" : errors.messages.front().id,
                  step.error ? step.error : "");
    }
}

// Match:0x30 outlasts Min:2 because it implies it. Where two contradict, as Match:3 and Match:4,
// the first stays and the second is filed under a name with "bad_requirement". Text that doesn't
// parse goes there too, with the value 0xbad0.
TEST_F(VMFeature, TheStricterRequirementStays) {
    const struct {
        std::vector<const char*> added;
        const char* result;
    } kCases[] = {
        {{"Min:2", "Min:4"}, "q*f=Num:Min:4 "},
        {{"Min:4", "min:2"}, "q*f=Num:Min:4 "},
        {{"Match:0x30", "Min:2"}, "q*f=Num:Match:0x30 "},
        {{"Bool:Min:1", "Num:Min:1"}, "q*f=Bool:Min:1 "},
        {{"Match:1", "Bool:Min:1"}, "q*f=Bool:Min:1 "},
        {{"Match:3", "Match:4"}, "q*f=Num:Match:3 q*bad_requirement:q*f=Num:Match:4 "},
        {{"Min:4", "Match:0"}, "q*f=Num:Min:4 q*bad_requirement:q*f=Num:Match:0xbad0 "},
        {{"Bool:Most:1"}, "q*bad_requirement:q*f=Bool:Match:0xbad0 "},
    };
    for (const auto& c : kCases) {
        VMFeatureReqs reqs = {&names_};
        for (const char* text : c.added) {
            VMFeature_ReqsParse(&reqs, "Q*F", text);
        }
        EXPECT_EQ(Text(reqs), c.result);
    }
}

TEST_F(VMFeature, ReportsWhatIsUnmet) {
    VMFeatureCaps caps = {&names_};
    VMFeature_CapsAddNamed(&caps, "vpmc.genWidth", 0x28);
    // The smaller value doesn't replace 0x28, as the messages below show.
    VMFeature_CapsAddNamed(&caps, "vpmc.genWidth", 1);
    const struct {
        const char* name;
        const char* req;
        const char* message;
    } kCases[] = {
        {"vpmc.genWidth", "Min:0x28", ""},
        {"cpuid.AVX", "Bool:Match:0", ""},
        {"cpuid.AVX", "Bool:Min:1", "Feature 'cpuid.avx' was absent, but must be present."},
        {"vpmc.genWidth", "Bool:Match:0",
         "Feature 'vpmc.genwidth' was present, but must be absent."},
        {"vpmc.genWidth", "Match:0x20", "Feature 'vpmc.genwidth' was 0x28, but must be 0x20."},
        {"q*vpmc.genWidth", "Min:0x30",
         "Feature 'q*vpmc.genwidth' was 0x28, but must be at least 0x30."},
    };
    for (const auto& c : kCases) {
        VMFeatureReqs reqs = {&names_};
        ASSERT_TRUE(VMFeature_ReqsParse(&reqs, c.name, c.req));
        // An empty message stands for a requirement that is met; an absent feature meets Match:0.
        EXPECT_EQ(VMFeature_ReqsSatisfied(reqs, caps), *c.message == 0) << c.req;
        for (const auto& [name, req] : VMFeature_ReqsUnmet(reqs, caps).entries) {
            VMFeature_ReportUnmet(caps, name, req);
        }
        EXPECT_THAT(Msg_TakeText(), testing::StartsWith(c.message));
    }
}

TEST_F(VMFeature, MasksWriteCPUID) {
    CPUIDSet set = {.vendor = CPUID_VENDOR_AMD};
    // 0x600F12 is family 0xF + 6 = 0x15, model 1, stepping 2.
    CPUID_SetLeaf(&set, 1, 0, {0x600F12, 0, CPUID_XSAVE.Mask() | CPUID_AVX.Mask()});
    CPUID_SetLeaf(&set, 0xD, 2, {256, 576});
    const CPUIDSet before = set;
    VMFeature_CPUIDApplyMasks(&set, {});
    EXPECT_EQ(set, before);
    // Family 0x17 is 0xF + 8, and model 0x31 splits into 3 and 1, hence 0x830F12. Leaf 0x80000001
    // gets the same but keeps its own stepping, 0. Without XSAVE, the state sizes in leaf 0xD go
    // as well.
    VMFeature_CPUIDApplyMasks(
        &set, Masks("featMask.vm.cpuid.family = Val:0x17\nfeatMask.vm.cpuid.model = Val:0x31\n"
                    "featMask.vm.cpuid.xsave = Max:0\nfeatMask.vm.cpuid.ibpb = Min:1"));
    EXPECT_EQ(CPUID_GetRegs(&set, 1), (CPUIDRegs{0x830F12, 0, CPUID_AVX.Mask()}));
    EXPECT_EQ(CPUID_GetRegs(&set, 0x80000001).eax, 0x830F10u);
    EXPECT_EQ(CPUID_GetRegs(&set, 0xD, 2), CPUIDRegs{});
    EXPECT_TRUE(CPUID_Has(&set, CPUID_LEAF88_IBPB));
    // The old identity comes back, but XSAVE doesn't: restricting takes features away and adds
    // none.
    VMFeature_CPUIDRestrictTo(&set, &before);
    EXPECT_EQ(CPUID_GetRegs(&set, 1), (CPUIDRegs{0x600F12, 0, CPUID_AVX.Mask()}));
    EXPECT_FALSE(CPUID_Has(&set, CPUID_LEAF88_IBPB));
}

TEST_F(VMFeature, EverySourceGivesRequirements) {
    CPUIDSet set = {.vendor = CPUID_VENDOR_INTEL};
    CPUID_SetLeaf(&set, 1, 0, {0x306C3});
    // Version 3, two general counters and one fixed one, both 0x30 bits wide: 0x601 is 0x30 << 5 |
    // 1.
    CPUID_SetLeaf(&set, 0xA, 0, {0x300203, 0, 0, 0x601});
    CPUID_SetField(&set, CPUID_XSAVEOPT);
    // The two processors share MDS_NO alone. RSBA and SSB_NO, which one of them has, give no
    // requirement.
    const MSRCache msrs = VMFeature_ReadHostMSRs(2, [](uint32_t msr, std::span<uint64_t> values) {
        values[0] = kArchCapMDSNo | kArchCapRSBA;
        values[1] = kArchCapMDSNo | kArchCapSSBNo;
        return msr == kMSRArchCapabilities;
    });
    const SVGAFeatureList graphics = {{1, 0, 0, 4096}};
    // Masking counter 0 removes its own requirement, while the number of counters stays 2 as CPUID
    // says.
    const uint64_t counters =
        VMFeature_VPMCApplyMasks(UINT64_MAX, Masks("featMask.vm.vpmc.genctr.0 = Max:0"));
    VMFeatureReqs reqs = {&names_};
    VMFeature_GetReqs({&set, &msrs, counters, &graphics}, 17, &reqs);
    EXPECT_EQ(
        Text(reqs),
        "cpuid.xsaveopt=Bool:Min:1 cpuid.intel=Bool:Min:1 misc.mds_no=Bool:Min:1 "
        "vpmc.microarchitecture.haswell=Bool:Match:1 vpmc.numgenctrs=Num:Min:2 "
        "vpmc.numfixedctrs=Num:Min:1 vpmc.genwidth=Num:Match:0x30 vpmc.fixedwidth=Num:Match:0x30 "
        "vpmc.version=Num:Match:3 vpmc.genctr.1=Bool:Min:1 vpmc.fixctr.0=Bool:Min:1 "
        "svga.supports3d=Bool:Min:1 svga.maxtexturesize=Num:Min:0x1000 ");
    VMFeatureCaps caps = {&names_};
    VMFeature_GetCaps({&set, &msrs, UINT64_MAX, &graphics}, &caps);
    // The host has the same graphics list, yet the graphics requirements stay unmet: capabilities
    // are taken at a version of their own, not at 17.
    EXPECT_EQ(Text(VMFeature_ReqsUnmet(reqs, caps)),
              "svga.supports3d=Bool:Min:1 svga.maxtexturesize=Num:Min:0x1000 ");

    VMFeatureReqs older = {&names_};
    CPUID_SetField(&set, CPUID_PMC_VERSION, 2);
    VMFeature_GetReqs({&set, nullptr, counters, &graphics}, 10, &older);
    EXPECT_EQ(Text(older), "cpuid.intel=Bool:Min:1 ");
    // The larger set implies the smaller, whose one entry it contains, but not the other way
    // round.
    EXPECT_TRUE(VMFeature_ReqsImplies(reqs, older));
    EXPECT_FALSE(VMFeature_ReqsImplies(older, reqs));
}

}  // namespace
