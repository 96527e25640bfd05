#include "lib/vmName/vmName.h"

#include <gtest/gtest.h>

namespace {

std::string Rename(const VMNameContextPtr& context, const std::string& path,
                   VMNameDelta delta = VMNameDelta::Keep) {
    std::string name;
    const VMNameError error = VMName_Rename(context.get(), path, delta, &name);
    return error == VMNameError::Success ? name : std::to_string(static_cast<int>(error));
}

void AddDisk(const VMNameContextPtr& context, const std::string& path) {
    EXPECT_EQ(VMName_AssignDiskIndex(context.get(), path), VMNameError::Success);
}

void AddDelta(const VMNameContextPtr& context, const std::string& path, const std::string& base) {
    EXPECT_EQ(VMName_CreateDeltaToBaseDiskMapping(context.get(), path, base), VMNameError::Success);
    EXPECT_EQ(VMName_AssignDeltaIndex(context.get(), path), VMNameError::Success);
}

}  // namespace

TEST(VMName, KeepsThePatternsOfFiles) {
    const struct {
        const char* machine;
        const char* file;
        const char* expected;  // digits: an error
    } kCases[] = {
        {"base", "/vm/base.qev", "new.qev"},
        {"base", "base_3.qev", "new_3.qev"},
        {"base-2", "base-2.qev", "new.qev"},
        {"base-2", "base-2_3.qev", "new_3.qev"},
        {"base", "base_1234567.qev", "new.qev"},
        {"base", "x.vmtx", "new.qev"},
        {"base", "base.vmsd", "new.vmsd"},
        {"base", "/a.b/base.nvram", "new.nvram"},
        {"base", "base.db", "new.db"},
        {"base", "a-Snapshot1-Snapshot12.vmsn", "new-Snapshot12.vmsn"},
        {"base", "a-Snapshot12.vmem", "new-Snapshot12.vmem"},
        {"base", "564d.vmem", "564d.vmem"},
        {"base", "base.vmsn", "5"},
        {"base", "base-aux.xml", "4"},
        {"base", "x.qevf", "4"},
        {"base", "noextension", "4"},
        {"base", "unknown.vuvu", "1"},
        {"base", "", "1"},
    };
    for (const auto& row : kCases) {
        const auto context = VMName_Create("new", row.machine, VMNameDisks::Renamed);
        EXPECT_EQ(Rename(context, row.file), row.expected) << row.machine << " " << row.file;
    }
    EXPECT_EQ(Rename(nullptr, "base.qev"), "5");
}

TEST(VMName, NeverGivesANameTwice) {
    const auto context = VMName_Create("new", "base", VMNameDisks::Renamed);
    EXPECT_EQ(Rename(context, "a/base.qev"), "new.qev");
    EXPECT_EQ(Rename(context, "b/base.qev"), "new_1.qev");
    EXPECT_EQ(Rename(context, "a/base.nvram"), "new.nvram");
    EXPECT_EQ(Rename(context, "b/base.nvram"), "1");
}

TEST(VMName, TiesDeltaDisksToTheirBase) {
    const auto context = VMName_Create("new", "base", VMNameDisks::Renamed);
    AddDisk(context, "base.vuvu");
    AddDisk(context, "base_3.vuvu");
    AddDelta(context, "base-000042.vuvu", "base.vuvu");
    AddDelta(context, "base_3-000001.vuvu", "base_3.vuvu");
    AddDelta(context, "base-8000001.vuvu", "base.vuvu");
    EXPECT_EQ(Rename(context, "base.vuvu"), "new.vuvu");
    EXPECT_EQ(Rename(context, "base_3.vuvu"), "new_3.vuvu");
    EXPECT_EQ(Rename(context, "base-000042.vuvu"), "new-000042.vuvu");
    EXPECT_EQ(Rename(context, "base_3-000001.vuvu"), "new_3-000001.vuvu");
    EXPECT_EQ(Rename(context, "base-8000001.vuvu"), "new-000000.vuvu");
    EXPECT_EQ(VMName_CreateDeltaToBaseDiskMapping(context.get(), "base-000042.vuvu", "base_3.vuvu"),
              VMNameError::DeltaDiskMapping);
    EXPECT_EQ(VMName_AssignDeltaIndex(context.get(), "other-000001.vuvu"),
              VMNameError::MissingBaseDisk);
}

// Neither keeps a number that two claim; delta disks follow their base.
TEST(VMName, MovesDisksThatClaimOneNumber) {
    const auto context = VMName_Create("new", "base", VMNameDisks::Renamed);
    AddDisk(context, "a/base_3.vuvu");
    AddDelta(context, "a/base_3-000001.vuvu", "a/base_3.vuvu");
    AddDisk(context, "b/base_3.vuvu");
    AddDisk(context, "c/base_3.vuvu");
    EXPECT_EQ(Rename(context, "a/base_3.vuvu"), "new_5.vuvu");
    EXPECT_EQ(Rename(context, "a/base_3-000001.vuvu"), "new_5-000001.vuvu");
    EXPECT_EQ(Rename(context, "b/base_3.vuvu"), "new_4.vuvu");
    EXPECT_EQ(Rename(context, "c/base_3.vuvu"), "new_6.vuvu");
}

TEST(VMName, RunsOutOfDeltaNumbers) {
    const auto context = VMName_Create("new", "base", VMNameDisks::Renamed);
    AddDisk(context, "base.vuvu");
    AddDelta(context, "a/base-999999.vuvu", "base.vuvu");
    EXPECT_EQ(Rename(context, "a/base-999999.vuvu"), "new-999999.vuvu");
    AddDelta(context, "b/base-999999.vuvu", "base.vuvu");
    EXPECT_EQ(Rename(context, "b/base-999999.vuvu"), "2");
}

TEST(VMName, TurnsDeltaDisksIntoBaseDisks) {
    const auto context = VMName_Create("new", "base", VMNameDisks::Renamed);
    AddDisk(context, "base.vuvu");
    AddDelta(context, "base-000001.vuvu", "base.vuvu");
    AddDelta(context, "base-000002.vuvu", "base.vuvu");
    EXPECT_EQ(Rename(context, "base-000001.vuvu", VMNameDelta::Collapse), "new.vuvu");
    EXPECT_EQ(Rename(context, "base-000002.vuvu", VMNameDelta::Collapse), "new_1.vuvu");
}

TEST(VMName, NamesCreatedDisks) {
    const auto context = VMName_Create("new", "base", VMNameDisks::Created);
    const auto reserve = [&](const char* path) {
        return VMName_ReserveDiskName(context.get(), path);
    };
    EXPECT_EQ(reserve("/vm/new.vuvu"), VMNameError::Success);
    EXPECT_EQ(reserve("new.vuvu"), VMNameError::DuplicateDiskName);
    EXPECT_EQ(Rename(context, "/vm/new.vuvu"), "new.vuvu");
    EXPECT_EQ(Rename(context, "/vm/.vuvu"), "new_1.vuvu");
    EXPECT_EQ(Rename(context, "/vm/.vuvu"), "new_2.vuvu");
    EXPECT_EQ(Rename(context, "/vm/other.vuvu"), "1");
}

TEST(VMName, StaysAboveExistingNumbers) {
    const struct {
        const char* existing;
        VMNameDiskKind kind;
        const char* expected;
    } kCases[] = {
        {"new_7.vuvu", VMNameDiskKind::Base, "new_8.vuvu"},
        {"new_7-000001.vuvu", VMNameDiskKind::Delta, "new_8.vuvu"},
        {"new.vuvu", VMNameDiskKind::Base, "new_1.vuvu"},
    };
    for (const auto& row : kCases) {
        const auto context = VMName_Create("new", "base", VMNameDisks::Created);
        VMName_AdjustMaxDiskIndex(context.get(), row.existing, row.kind);
        EXPECT_EQ(Rename(context, ".vuvu"), row.expected) << row.existing;
    }
}

TEST(VMName, NamesCompanions) {
    const struct {
        const char* source;
        const char* config;
        const char* expected;
    } kCases[] = {
        {"a.qevf", "/vm/new.qev", "/vm/new.qevf"},
        {"a.vmsd", "/vm/new.qev", "/vm/new.vmsd"},
        {"a.nvram", "new.qev", "new.nvram"},
        {"a-aux.xml", "new.qev", "new-aux.xml"},
        {"a.vuvu", "new.qev", "4"},
        {"a.nvram", "/v.m/new", "4"},
    };
    for (const auto& row : kCases) {
        std::string name;
        const VMNameError error = VMName_GetCompanionName(row.source, row.config, &name);
        EXPECT_EQ(error == VMNameError::Success ? name : std::to_string(static_cast<int>(error)),
                  row.expected)
            << row.source << " " << row.config;
    }
    EXPECT_STREQ(VMName_GetErrorText(VMNameError::NoIndex),
                 "Could not find suitable index for a virtual machine file");
    EXPECT_STREQ(VMName_GetErrorText(VMNameError{99}),
                 "Unknown virtual machine naming library error");
}
