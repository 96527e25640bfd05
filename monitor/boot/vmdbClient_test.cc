// A management client drives a real machine through the tree database.
#include "monitor/boot/testing/vmdbClient.h"

#include <gmock/gmock.h>

#include <fstream>

#include "lib/poll/poll.h"
#include "monitor/boot/testing/realMachine.h"

namespace {

using testing::HasSubstr;
using testing::Not;

std::string ReadFile(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(VmdbClient, DrivesTheWholePowerCycle) {
    RealMachine machine(R"(memsize = "64"
displayName = "Tree"
)");
    ASSERT_TRUE(machine.Start());
    VmdbClient client;
    ASSERT_TRUE(client.Connect(machine.Path("vm.qev")));
    ASSERT_TRUE(client.Await("qev/execState/val", "poweredOn"));
    ASSERT_TRUE(machine.Expect("No drive can boot."));
    EXPECT_EQ(client.Get("cfgPath"), machine.Path("vm.qev"));
    EXPECT_EQ(client.Get("qev/pid"), std::to_string(machine.Pid()));
    EXPECT_EQ(client.Get("qev/cfgState/val/name"), "Tree");
    EXPECT_EQ(client.Get("qev/cfgState/val/dev/#_memory/class/memory/sizeMb"), "64");
    EXPECT_EQ(client.Get("qev/runtimeState/dev/#_memory/class/memory/sizeMb"), "64");

    EXPECT_EQ(client.Request("qev/execState", {{"val", "poweredOn"}}), "done");
    EXPECT_EQ(
        client.Request("qev/execState",
                       {{"val", "poweredOn"}, {"param/reset", "1"}, {"param/softOption", "hard"}}),
        "done");
    ASSERT_TRUE(machine.Expect("No drive can boot."));

    // Suspends, and resumes in a new process.
    EXPECT_EQ(Vmdb_Set(client.Ctx(), "qev/execState/req/#1/val", "suspended"), 0);
    EXPECT_EQ(Vmdb_Set(client.Ctx(), "qev/execState/req/#1/param/softOption", "hard"), 0);
    EXPECT_EQ(Vmdb_Set(client.Ctx(), "qev/execState/new", "/far/m/qev/execState/req/#1"), 0);
    // The process ends so soon that the last change may not be seen.
    EXPECT_EQ(machine.Wait(), 0) << machine.Log();
    EXPECT_THAT(machine.Log(), HasSubstr("Transitioned qev/execState/val to suspended\n"));

    ASSERT_TRUE(machine.Start());
    VmdbClient next;
    ASSERT_TRUE(next.Connect(machine.Path("vm.qev")));
    ASSERT_TRUE(next.Await("qev/execState/val", "poweredOn"));
    EXPECT_EQ(Vmdb_Set(next.Ctx(), "qev/execState/req/#1/val", "poweredOff"), 0);
    EXPECT_EQ(Vmdb_Set(next.Ctx(), "qev/execState/new", "/far/m/qev/execState/req/#1"), 0);
    EXPECT_EQ(machine.Wait(), 0) << machine.Log();
    EXPECT_THAT(machine.Log(), HasSubstr("Transitioned qev/execState/val to poweredOff\n"));
}

TEST(VmdbClient, ChangesTheConfiguration) {
    RealMachine machine(R"(memsize = "64"
displayName = "Old"
RemoteDisplay.vnc.password = "secret"
)");
    ASSERT_TRUE(machine.Start());
    VmdbClient client;
    ASSERT_TRUE(client.Connect(machine.Path("vm.qev")));
    ASSERT_TRUE(client.Await("qev/execState/val", "poweredOn"));

    // The whole tree, based on the generation that the client has seen.
    const auto change = [&](const std::string& generation, const std::string& name) {
        std::string request;
        EXPECT_GE(Vmdb_NewArrayIndex(client.Ctx(), "qev/cfgState/req/#", &request), 0);
        EXPECT_EQ(Vmdb_CopyTree(client.Ctx(), "qev/cfgState/val", request + "val"), 0);
        EXPECT_EQ(Vmdb_Set(client.Ctx(), request + "val/name", name), 0);
        EXPECT_EQ(Vmdb_Set(client.Ctx(), request + "val/generationNo", generation), 0);
        EXPECT_EQ(Vmdb_Set(client.Ctx(), "qev/cfgState/new", "/far/m/" + request), 0);
        EXPECT_TRUE(client.Await("qev/cfgState/new", ""));
        return client.Get(request + "status");
    };
    const std::string generation = client.Get("qev/cfgState/val/generationNo");
    EXPECT_EQ(change("7", "Stale"), "error");
    EXPECT_EQ(client.Get("qev/cfgState/val/name"), "Old");
    EXPECT_EQ(change(generation, "New"), "done");
    EXPECT_EQ(client.Get("qev/cfgState/val/name"), "New");
    EXPECT_THAT(ReadFile(machine.Path("vm.qev")), HasSubstr("displayName = \"New\""));

    // Single keys.
    EXPECT_EQ(client.Request("qev/rawCfgState",
                             {{"val/all/#0/key", "annotation"}, {"val/all/#0/value", "Mine"}}),
              "done");
    const std::string file = ReadFile(machine.Path("vm.qev"));
    EXPECT_THAT(file, HasSubstr("annotation = \"Mine\""));
    EXPECT_THAT(file, HasSubstr("RemoteDisplay.vnc.password = \"secret\""));
    std::string all;
    std::string element = "qev/rawCfgState/val/all/#";
    while (Vmdb_GetNextSibling(client.Ctx(), element, &element) == 0) {
        all += client.Get(element + "key") + "=" + client.Get(element + "value") + "\n";
    }
    EXPECT_THAT(all, HasSubstr("annotation=Mine\n"));
    EXPECT_THAT(all, Not(HasSubstr("secret")));
}

}  // namespace
