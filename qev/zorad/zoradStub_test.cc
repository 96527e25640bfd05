// The runtime of the management modules: with the real tree database and server, the module
// "ZoradSample", which has a field and an operation of every kind, and protoc as the client's side.
#include <bit>
#include <filesystem>
#include <set>

#include "lib/moduleTable/moduleRows.h"
#include "qev/main/config/configParams.h"
#include "qev/main/powerCycle.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/main/testing/ownTree.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradMessage.h"
#include "qev/zorad/zoradStub.h"
#include "qev/zorad/zoradTransport.h"
#include "qev/zorad/zoradValues.h"
#include "zorad/modules/MiscOpts.h"
#include "zorad/modules/Snapshot.h"
#include "zorad/modules/SnapshotTree.h"
#include "zorad/modules/ZoradSample.h"

using testing::HasSubstr;

namespace {

// ZoradTransport_ServerSendResponse below writes this and `sent`; Call clears only `answer`, so
// `sent` keeps its content until the next reply.
std::string answer;         // to a request of the socket: its messages, or "done"
std::vector<uint8_t> sent;  // the fields that came with it
int snapshots = 0;          // in the tree; negative: it can't be read
int cancelled = 0;
// PowerCycle_IsRestarting below returns this, so a test has to set it back.
bool restarts = false;  // the machine

// Runs protoc on a file in `directory` or of a module, with `input` on its standard input.
std::string Protoc(const std::string& option, const std::string& file, const std::string& input,
                   const TestDirectory& directory = {}) {
    const std::string in = directory.Path("in");
    const std::string out = directory.Path("out");
    // The stream is a temporary: it is closed at the end of the statement, so the input is
    // complete on disk before protoc starts.
    std::ofstream(in) << input;
    // The generated files are found from the program's place: for "/b/bin/qev" the directory is
    // "/b/generated/zorad/modules".
    static const std::string generated =
        std::filesystem::path(QEV_BINARY).parent_path().parent_path() / "generated/zorad/modules";
    const std::string command = "protoc " + option + " -I" QEV_SOURCE_DIR "/zorad -I" + generated +
                                " -I" + directory.Path() + " " + file + ".proto <" + in + " >" +
                                out;
    // A failure is recorded and the function goes on, so the caller gets whatever protoc wrote.
    EXPECT_EQ(system(command.c_str()), 0) << command << "\n" << input;
    std::ostringstream text;
    text << std::ifstream(out).rdbuf();
    return text.str();
}

// One message that holds others, so that protoc encodes or decodes them all at once: member 1 is of
// the first type, and so on.
class Envelope {
  public:
    // The set keeps one import for a module that is added once for each of its operations. Members
    // are numbered from 1 in the order of the calls, so the first line reads "optional T m1 = 1;"
    // for a type T.
    void Add(const std::string& module, const std::string& type) {
        imports_.insert(module);
        const std::string number = std::to_string(++count_);
        members_ += "  optional " + type + " m" + number + " = " + number + ";\n";
    }
    std::string Run(const std::string& option, const std::string& input) const {
        const TestDirectory directory;
        std::ofstream file(directory.Path("envelope.proto"));
        file << "syntax = \"proto2\";\n";
        for (const std::string& module : imports_) {
            file << "import \"" << module << ".proto\";\n";
        }
        file << "message Envelope {\n" << members_ << "}\n";
        // Closed by hand, as protoc reads the file while the stream is still in scope.
        file.close();
        return Protoc(option + "=Envelope", "envelope", input, directory);
    }

    static void PutVarint(std::string* out, uint64_t value) {
        // Seven bits go out at a time, the lowest first, with the top bit set on each byte but the
        // last. 300 gives AC 02: 0x2C with the top bit set, then 300 >> 7 = 2.
        for (; value >= 0x80; value >>= 7) {
            *out += static_cast<char>(value | 0x80);
        }
        *out += static_cast<char>(value);
    }
    // The reverse of PutVarint, which also drops the bytes it has read from the view: AC 02 gives
    // 0x2C + (2 << 7) = 44 + 256 = 300. Input that ends within a number makes at() throw.
    static uint64_t TakeVarint(std::string_view* in) {
        uint64_t value = 0;
        for (int shift = 0;; shift += 7) {
            const auto byte = static_cast<uint8_t>(in->at(0));
            in->remove_prefix(1);
            value |= uint64_t{byte & 0x7Fu} << shift;
            if (byte < 0x80) {
                return value;
            }
        }
    }
    // Member 1 has tag 1 * 8 + 2 = 10. Member 200 has 1602, which no longer fits in one byte, so
    // tags too are written and read as varints.
    static constexpr uint64_t Tag(size_t member) { return member << 3 | 2; }  // with a length

  private:
    std::set<std::string> imports_;
    std::string members_;
    size_t count_ = 0;
};

class ManagementModules : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        // Operations that need a machine are refused unless it starts or runs, so the state is set
        // before a test sends its first one.
        theCurrentVM->runState = VM_RUNNING;
        ASSERT_TRUE(PowerOnModule("ZoradSample"));
        context_ = QEVVmdb_AllocCtx();
        // Get, Field and Command use paths relative to this place. A test that moves the context
        // must count its paths from the new one.
        EXPECT_GE(Vmdb_SetCurrentPath(context_.get(), "qev/zorad"), 0);
    }

    std::string Get(const std::string& path) {
        std::string value;
        EXPECT_GE(Vmdb_Get(context_.get(), path, &value), 0) << path;
        return value;
    }
    std::string Field(const std::string& path) { return Get("fields/ZoradSample/" + path); }

    // "done", or the messages of the failure.
    std::string Command(const std::string& name,
                        const std::vector<std::pair<std::string, std::string>>& arguments = {}) {
        // The request is laid out in the tree as the dispatcher reads it: the name in "op" and the
        // arguments below "op/<name>/in/".
        EXPECT_GE(Vmdb_Set(context_.get(), "cmd/##1/op", name), 0) << name;
        for (const auto& [argument, value] : arguments) {
            EXPECT_GE(Vmdb_Set(context_.get(), "cmd/##1/op/" + name + "/in/" + argument, value), 0)
                << argument;
        }
        // The update that would report the new "op" is built by hand and passed straight to the
        // callback, so the test doesn't wait for the tree to deliver it.
        VmdbUpdate update{.action = VmdbAction::Set};
        EXPECT_GE(Vmdb_GetAbsPath(context_.get(), "cmd/##1/op", &update.path), 0);
        Zorad_CmdCb(nullptr, {&update, 1});
        // The operation is queued for the poll loop, so there is no status to read until the
        // timers have run.
        RunTimers();
        const std::string status = Get("cmd/##1/status");
        const std::string result = status == "error" ? Get("cmd/##1/status/error/errMsg") : status;
        // The next command uses the same entry and must not find the arguments of this one.
        EXPECT_GE(Vmdb_Unset(context_.get(), "cmd/##1"), 0);
        return result;
    }

    static std::string Call(const char* module, const char* operation,
                            const std::string& payload = "") {
        // An empty result therefore means that no answer has come yet.
        answer.clear();
        // Only the address matters, as a client that isn't null; nothing here looks behind it. The
        // pointer made from it owns nothing, and being static the object outlives a request that
        // stays open after this call.
        static int client;
        Zorad_ClientRequestCb(
            {std::shared_ptr<int>(), reinterpret_cast<ZoradTransportClient*>(&client)},
            {.opcode = ZORAD_CALL,
             .sequence = 1,
             .device = module,
             .operation = operation,
             .data = {reinterpret_cast<const uint8_t*>(payload.data()), payload.size()}});
        RunTimers();
        return answer;
    }
    // Takes the arguments in protobuf's text format and lets protoc encode them, so the payload
    // doesn't come from the code under test.
    static std::string CallSample(const char* operation, const std::string& arguments) {
        return Call(
            "ZoradSample", operation,
            Protoc("--encode=ZoradSample_" + std::string(operation), "ZoradSample", arguments));
    }

    std::unique_ptr<VmdbCtx> context_;
};

}  // namespace

// Stands in for the power cycle's own function, so that a test can announce a restart without
// making one.
bool PowerCycle_IsRestarting() { return restarts; }

bool ZoradTransport_ServerSendResponse(const std::shared_ptr<ZoradTransportClient>&,
                                       const ZoradReply& reply) {
    // A reply with another status leaves the answer as it was.
    answer = reply.status == ZoradReplyStatus::Done    ? "done"
             : reply.status == ZoradReplyStatus::Error ? MsgList_ToString(*reply.messages)
                                                       : answer;
    sent.assign(reply.data.begin(), reply.data.end());
    return true;
}
// So that the answers to commands stay in the tree.
VmdbError Vmdb_LocalArrayUnset(VmdbCtx*, std::string_view, VmdbCommands) { return VMDB_SUCCESS; }

// Two modules with operations of the rarer kinds.
const ZoradVTable_SnapshotTree _zoradvtable_SnapshotTree = {
    .Query = {nullptr,
              [](Device*, SnapshotTreeFields* fields, MsgList* messages) {
                  // The null entry before this one checks that empty query slots are passed over.
                  // Returning false ends the run, and the message becomes the answer to the
                  // request.
                  if (snapshots < 0) {
                      MsgList_Append(messages, "@&!*@*@(msg.test)No tree.");
                      return false;
                  }
                  // Assigning replaces the former list, so the record holds exactly `snapshots`
                  // entries.
                  fields->snapshots.assign(snapshots, {.displayName = "one", .files = {"a", "b"}});
                  return true;
              }},
};
const ZoradVTable_Snapshot _zoradvtable_Snapshot = {
    .TakeCancel = {.sync =
                       [](Device*) {
                           // Counted because "done" alone wouldn't show that the handler ran.
                           cancelled++;
                           return true;
                       }},
};

TEST_F(ManagementModules, CarriesOutCommandsOfTheTree) {
    EXPECT_EQ(Get("fields/ZoradSample/_attached"), "1");
    // The cases run in order on one module and build on each other: the refused values 3 and -1
    // must leave the enum at the 2 set before them, and the counter still stands at 1 in the last
    // case. A new case can change what later ones find.
    const struct {
        const char* operation;
        std::vector<std::pair<std::string, std::string>> arguments;
        const char* result;
        const char* field;
        const char* value;
    } kCases[] = {
        {"SetStringValue", {{"newStringValue", "é"}}, "done", "stringValue", "é"},
        {"SetStringValue", {}, "done", "stringValue", ""},
        {"IncCounter", {}, "done", "counter", "1"},
        {"SetInt64Value", {{"newInt64Value", "-5000000000"}}, "done", "int64Value", "-5000000000"},
        {"SetDoubleValue",
         {{"newDoubleValue", "4609434218613702656"}},
         "done",
         "doubleValue",
         "4609434218613702656"},
        {"SetBlobValue", {{"blobValue", "AP8="}}, "done", "blobValue", "AP8="},
        {"SetEnumValue", {{"newEnumValue", "2"}}, "done", "enumValue", "2"},
        {"SetEnumValue", {{"newEnumValue", "3"}}, "(3) is not within range 0-2.", "enumValue", "2"},
        {"SetEnumValue", {}, "(-1) is not within range 0-2.", "enumValue", "2"},
        {"SetStringValue",
         {{"newStringValue", "a\xFF"}},
         "not encoded in UTF-8",
         "stringValue",
         ""},
        {"StrArrayFill", {{"str", "x"}, {"count", "3"}}, "done", "strArray/#2/val", "x"},
        {"StrArrayFill",
         {{"str", "y"}, {"count", "-1"}},
         "invalid arguments",
         "strArray/#0/val",
         "x"},
        {"StrArrayFill",
         {{"str", "y"}, {"count", "2147483647"}},
         "invalid arguments",
         "strArray/#0/val",
         "x"},
        {"StrArrayFill", {{"str", "y"}, {"count", "1"}}, "done", "strArray/#0/val", "y"},
        {"Int64ArrayFill", {{"val", "7"}, {"count", "2"}}, "done", "int64Array/#1/val", "7"},
        {"AddItem",
         {{"name", "n"}, {"size", "4"}, {"isInteresting", "1"}},
         "done",
         "sampleSet/items/#0/val/size",
         "4"},
        {"SetItemStrOpt",
         {{"index", "0"}, {"strOpt", "s"}},
         "done",
         "sampleSet/items/#0/val/option",
         "strOpt"},
        {"SetItemStrOpt",
         {{"index", "1"}, {"strOpt", "t"}},
         "index = 1, count = 1",
         "sampleSet/items/#0/val/option/strOpt",
         "s"},
        {"CommandReturnsError", {}, "always returns an error", "counter", "1"},
    };
    for (const auto& c : kCases) {
        // A part of the text is enough, since failures come with more words around it. The field
        // is read after a failure too, to see that it kept its value.
        EXPECT_THAT(Command("ZoradSample_" + std::string(c.operation), c.arguments),
                    HasSubstr(c.result))
            << c.operation;
        EXPECT_EQ(Field(c.field), c.value) << c.operation;
    }
    // The list was filled with three entries and later with one, so publishing the shorter list
    // must have removed the other two.
    EXPECT_EQ(Vmdb_IsSet(context_.get(), "fields/ZoradSample/strArray/#1"), VMDB_FALSE);
    EXPECT_EQ(Vmdb_IsSet(context_.get(), "fields/ZoradSample/strArray/#2"), VMDB_FALSE);
}

TEST_F(ManagementModules, CarriesOutCallsOfTheSocket) {
    EXPECT_EQ(CallSample("SetStringValue", "newStringValue: 'text'"), "done");
    EXPECT_EQ(CallSample("SetDoubleValue", "newDoubleValue: -1.5"), "done");
    EXPECT_EQ(CallSample("SetBlobValue", "blobValue: '\\000\\377'"), "done");
    EXPECT_EQ(CallSample("StrArrayFill", "str: 'x' count: 2"), "done");
    EXPECT_EQ(CallSample("AddItem", "name: 'plain' size: -4 isInteresting: true"), "done");
    EXPECT_EQ(CallSample("AddItem", "size: 5 isInteresting: false"), "done");
    // Index 1 is the item added just above, the one without a name.
    EXPECT_EQ(CallSample("SetItemStrOpt", "index: 1 strOpt: 's'"), "done");
    EXPECT_THAT(CallSample("SetEnumValue", "newEnumValue: 3"), HasSubstr("range 0-2."));
    EXPECT_EQ(Call("ZoradSample", "SetEnumValue"), "done");  // no arguments stand for zeros
    EXPECT_EQ(Call("ZoradSample", "IncCounter", "ignored"), "done");
    // The single byte 0xFF announces more bytes that don't follow, so the payload can't be parsed.
    // That gives the general error, as there is no message to pass on.
    EXPECT_EQ(Call("ZoradSample", "SetInt64Value", "\xFF"), "Unknown error.\n");
    EXPECT_THAT(Call("ZoradSample", "Nothing"),
                HasSubstr("Unrecognized command 'ZoradSample::Nothing'."));

    auto* const fields = ZoradSample_GetFields(Device_Lookup("ZoradSample"));
    // With the time unset, protoc prints no line for it and the expected text can be exact.
    fields->sampleSet.modTime.reset();
    EXPECT_EQ(Call("ZoradSample", "queryFields"), "done");
    // The text sums up the calls above: one IncCounter makes the counter 1, the payload that
    // couldn't be parsed left int64Value at 0, and the call without arguments set enumValue to 0.
    EXPECT_EQ(Protoc("--decode=ZoradSample", "ZoradSample", {sent.begin(), sent.end()}),
              R"(stringValue: "text"
counter: 1
int64Value: 0
trueValue: false
doubleValue: -1.5
enumValue: 0
blobValue: "\000\377"
strArray: "x"
strArray: "x"
sampleSet {
  items {
    name: "plain"
    size: -4
    isInteresting: true
    option {
      unionUnset: true
    }
  }
  items {
    size: 5
    isInteresting: false
    option {
      strOpt: "s"
    }
  }
}
)");
}

TEST_F(ManagementModules, TellsClientsOnlyOfChanges) {
    // Bytes and a list are filled first, so that the comparison covers more than empty values.
    EXPECT_EQ(Command("ZoradSample_SetBlobValue", {{"blobValue", "AP8="}}), "done");
    EXPECT_EQ(Command("ZoradSample_StrArrayFill", {{"str", "x"}, {"count", "2"}}), "done");
    // The callback does nothing: the updates that are still undelivered are collected when it is
    // unregistered, with the same callback as the key.
    const auto ignore = [](void*, std::span<const VmdbUpdate>) {};
    EXPECT_EQ(Vmdb_RegisterCallback(context_.get(), "fields/ZoradSample",
                                    VMDB_CB_SUBTREE | VMDB_CB_UPDATES, ignore),
              0);
    // Puts the values that the tree already has, so no update may arise.
    ZoradSample_Put(Device_Lookup("ZoradSample"));
    std::vector<VmdbUpdate> updates;
    EXPECT_EQ(Vmdb_UnregisterCallback(context_.get(), "fields/ZoradSample", ignore, &updates), 0);
    // The text after << is evaluated only when the check fails, and then the list has a first
    // element.
    EXPECT_EQ(updates.size(), 0U) << updates.front().path;
}

TEST_F(ManagementModules, RefusesWhileTheMachineStops) {
    auto* const device = new Device("Snapshot", &Device_DefaultOps);
    device->zoradClass = Snapshot_GetZoradClass();
    Device_Register(device);
    theCurrentVM->runState = VM_STOPPED;
    EXPECT_THAT(Command("ZoradSample_IncCounter"), HasSubstr("is powering off."));
    EXPECT_THAT(Call("ZoradSample", "IncCounter"), HasSubstr("is powering off."));
    // Reading fields doesn't pass through the check of the machine's state.
    EXPECT_EQ(Call("ZoradSample", "queryFields"), "done");
    // TakeCancel gets through in the state in which IncCounter was refused, once from the tree and
    // once from the socket. That makes the two calls counted below.
    EXPECT_EQ(Command("Snapshot_TakeCancel"), "done");
    EXPECT_EQ(Call("Snapshot", "TakeCancel"), "done");
    EXPECT_EQ(cancelled, 2);
    // The machine runs again, so the refusal that follows comes from the missing handler: the
    // table above fills only TakeCancel.
    theCurrentVM->runState = VM_RUNNING;
    EXPECT_THAT(Command("Snapshot_Take"), HasSubstr("Unrecognized command 'Snapshot::Take'."));
}

TEST_F(ManagementModules, WaitForAMachineThatRestarts) {
    theCurrentVM->runState = VM_RESET_REQUESTED;  // the main loop has yet to see it
    // No answer yet, neither "done" nor a refusal: the request has to stay open.
    EXPECT_EQ(Call("ZoradSample", "IncCounter"), "");
    // Set before the power-off, so that the machine goes down as one that will be followed by
    // another.
    restarts = true;
    PowerOff();
    EXPECT_EQ(answer, "");
    theCurrentVM = new VM;
    theCurrentVM->runState = VM_RUNNING;
    // The new machine needs the module attached again before the old request can find its device.
    ASSERT_TRUE(PowerOnModule("ZoradSample"));
    // Cleared before the timers run, as the request would otherwise go on waiting.
    restarts = false;
    RunTimers();
    EXPECT_EQ(answer, "done");
}

TEST_F(ManagementModules, FillsFieldsForAQuery) {
    auto* const device = new Device("SnapshotTree", &Device_DefaultOps);
    device->zoradClass = SnapshotTree_GetZoradClass();
    Device_Register(device);
    snapshots = 2;
    EXPECT_EQ(Command("SnapshotTree_Query"), "done");
    EXPECT_EQ(Get("fields/SnapshotTree/snapshots/#1/val/files/#1/val"), "b");
    // The tree still holds the result, but the record was cleared once it had been published.
    EXPECT_TRUE(SnapshotTree_GetFields(device)->snapshots.empty());
    // One entry fewer than before, to see that the second query takes the surplus entry out of the
    // tree.
    snapshots = 1;
    EXPECT_EQ(Command("SnapshotTree_Query"), "done");
    EXPECT_EQ(Vmdb_IsSet(context_.get(), "fields/SnapshotTree/snapshots/#1"), VMDB_FALSE);
    // The record is empty at this point, so the snapshot in the answer must come from a query run
    // for this request.
    EXPECT_EQ(Call("SnapshotTree", "queryFields"), "done");
    EXPECT_THAT(Protoc("--decode=SnapshotTree", "SnapshotTree", {sent.begin(), sent.end()}),
                HasSubstr("displayName: \"one\""));
    // A query can be called by name from the tree only.
    EXPECT_THAT(Call("SnapshotTree", "Query"), HasSubstr("Unrecognized command"));
    snapshots = -1;
    EXPECT_THAT(Command("SnapshotTree_Query"), HasSubstr("No tree."));
    EXPECT_THAT(Call("SnapshotTree", "queryFields"), HasSubstr("No tree."));
}

TEST_F(ManagementModules, ReadsTheConfigurationWhenAsked) {
    ConfigParams_Register();
    // Set directly before the request, so the answer shows whether the configuration is read at
    // that moment.
    ConfigDB_SetString("changed", "annotation");
    EXPECT_EQ(Call("ConfigParams", "queryFields"), "done");
    EXPECT_THAT(std::string(sent.begin(), sent.end()), HasSubstr("changed"));

    RunTimers();
    EXPECT_TRUE(ConfigDB_SetAny("b", "a"));  // now also for those who read the tree
    EXPECT_TRUE(ConfigDB_SetAny("d", "c"));
    // Two changes in a row must lead to one timer, not to one for each.
    EXPECT_EQ(RunTimers().size(), 1u);
    EXPECT_GE(Vmdb_SetCurrentPath(context_.get(), "fields/ConfigParams/volatileValues"), 0);
    EXPECT_EQ(Vmdb_IsSet(context_.get(), "#3"), VMDB_SUCCESS);
}

TEST_F(ManagementModules, KeepsHiddenFields) {
    // The module's description is taken from its class, so the test needs no device for it.
    const ZoradModule& module = *static_cast<const ZoradStub&>(*MiscOpts_GetZoradClass()).module;
    const MiscOptsFields fields = {.dataFileKey = "hidden", .deploymentPlatform = "shown"};
    const std::vector<uint8_t> packed = ZoradMessage_PackFields(module, &fields);
    const std::string bytes(packed.begin(), packed.end());
    // The visible field is checked as well: without it, an empty message would pass the check for
    // the hidden one.
    EXPECT_THAT(bytes, HasSubstr("shown"));
    EXPECT_THAT(bytes, testing::Not(HasSubstr("hidden")));
    // From here on, Get counts its paths from this module's fields.
    EXPECT_GE(Vmdb_SetCurrentPath(context_.get(), "fields/MiscOpts"), 0);
    EXPECT_GE(Zorad_VmdbSetFields(context_.get(), module.fields, &fields), 0);
    EXPECT_EQ(Get("deploymentPlatform"), "shown");
    EXPECT_EQ(Get("dataFileKey"), "");
}

// ---- All modules -----------------------------------------------------------------------------

namespace {

// A value that differs from that of an unset argument, as protoc and as the tree take it.
std::pair<std::string, std::string> SampleOf(const ZoradMember& member) {
    switch (member.type) {
        case ZoradType::String:
            return {"'" + std::string(member.name) + "'", member.name};
        case ZoradType::Bytes:
            return {"'\\000\\377'", "AP8="};
        case ZoradType::Bool:
            return {"true", "1"};
        case ZoradType::Enum:
            // The last value of the enum, so 2 for one with three values. It is the highest that
            // the range check lets through.
            return {std::to_string(member.numValues - 1), std::to_string(member.numValues - 1)};
        case ZoradType::Int32:
            return {"-70000", "-70000"};
        case ZoradType::Int64:
            // Too large for 32 bits, so a conversion to a narrower type on either way would show.
            return {"-5000000000", "-5000000000"};
        case ZoradType::Double:
            // The tree takes a double as the integer with the same bits: 1.5 is passed as
            // 4609434218613702656.
            return {"1.5", std::to_string(std::bit_cast<int64_t>(1.5))};
        default:
            // An argument of another type fails the test until it gets a sample here.
            ADD_FAILURE() << member.name;
            return {};
    }
}

// Writes out every member whatever the argument's type, so a value that landed in the wrong one
// shows as a difference. Unset text appears as "-"; of bytes only the number is compared.
std::string Describe(const std::vector<ZoradArgument>& arguments) {
    std::string text;
    for (const ZoradArgument& argument : arguments) {
        text += argument.text.value_or("-") + " " + std::to_string(argument.number) + " " +
                std::to_string(argument.real) + " " + std::to_string(argument.bytes.size()) + "\n";
    }
    return text;
}

}  // namespace

TEST_F(ManagementModules, TakesTheArgumentsOfEveryOperationBothWays) {
    std::vector<std::pair<std::string, const ZoradOperation*>> all;
    Envelope envelope;
    std::string input;
    for (const ZoradModule* const module : Zorad_GetModules()) {
        for (const ZoradOperation& operation : module->operations) {
            // Without a message there is no protobuf type to encode.
            if (operation.message == nullptr) {
                continue;
            }
            // Added to the list before its size is used, so the number in "m1", "m2" and so on
            // agrees with the one that the envelope gives the member.
            all.emplace_back(std::string(module->name) + "_" + operation.name, &operation);
            envelope.Add(module->name, all.back().first);
            input += "m" + std::to_string(all.size()) + " {\n";
            for (const ZoradMember& member : operation.arguments) {
                input += std::string(member.name) + ": " + SampleOf(member).first + "\n";
            }
            input += "}\n";
        }
    }
    // Guards against a test that passes because it found hardly anything to check.
    ASSERT_GT(all.size(), 200u);
    // One run of protoc encodes the samples of all operations, where a run for each would start it
    // hundreds of times.
    const std::string packed = envelope.Run("--encode", input);
    std::string_view rest = packed;
    for (size_t i = 0; i < all.size(); ++i) {
        const auto& [name, operation] = all[i];
        // The members are expected in the order of their numbers, with index 0 as member 1. A
        // wrong tag ends the test, since what follows could no longer be read.
        ASSERT_EQ(Envelope::TakeVarint(&rest), Envelope::Tag(i + 1)) << name;
        const size_t length = Envelope::TakeVarint(&rest);
        MsgList messages;
        const auto unpacked = ZoradMessage_UnpackArguments(
            *operation, {reinterpret_cast<const uint8_t*>(rest.data()), length}, &messages);
        // Moves past the message before the checks, so that `rest` stands at the next tag when a
        // new round begins.
        rest.remove_prefix(length);
        ASSERT_TRUE(unpacked) << name;
        EXPECT_FALSE(MsgList_HasMsg(messages)) << name;

        const std::string in = "cmd/##1/op/" + name + "/in/";
        EXPECT_GE(Vmdb_Set(context_.get(), "cmd/##1/op", name), 0);
        for (const ZoradMember& member : operation->arguments) {
            EXPECT_GE(Vmdb_Set(context_.get(), in + member.name, SampleOf(member).second), 0);
        }
        std::vector<ZoradArgument> read;
        EXPECT_GE(Zorad_VmdbGetArguments(context_.get(), in, operation->arguments, &read), 0);
        // What the socket's side unpacked and what the tree's side read must agree, as both go to
        // the same handlers.
        EXPECT_EQ(Describe(*unpacked), Describe(read)) << name;
    }
}

// Weak, so that the program links without a class for the module; its address is then null.
#define ZORAD_MODULE(name) extern const ZoradStub _zoradclass_##name __attribute__((weak));
#include "zorad/modules.def"
#undef ZORAD_MODULE

TEST_F(ManagementModules, PublishesTheFieldsOfEveryModule) {
    const ZoradStub* const kClasses[] = {
#define ZORAD_MODULE(name) &_zoradclass_##name,
#include "zorad/modules.def"
#undef ZORAD_MODULE
    };
    Envelope envelope;
    std::string packed;
    size_t count = 0;
    for (const ZoradStub* const stub : kClasses) {
        if (stub == nullptr) {
            continue;  // a module of the tree alone
        }
        // The record has its defaults, so this covers modules whose fields nobody has set.
        void* const fields = stub->createFields();
        const std::vector<uint8_t> message = ZoradMessage_PackFields(*stub->module, fields);
        envelope.Add(stub->name, stub->name);
        // Builds by hand the envelope that protoc is to decode: the tag, the length, then the
        // message. The count must go up together with the call to Add.
        Envelope::PutVarint(&packed, Envelope::Tag(++count));
        Envelope::PutVarint(&packed, message.size());
        packed.append(message.begin(), message.end());

        // The path is absolute because the context was moved to another module in the round
        // before.
        const std::string path = "/vm/#_QEV/qev/zorad/fields/" + std::string(stub->name);
        EXPECT_GE(Vmdb_SetCurrentPath(context_.get(), path), 0);
        EXPECT_GE(Zorad_VmdbSetFields(context_.get(), stub->module->fields, fields), 0) << path;
        stub->destroyFields(fields);
    }
    // Finding the last member shows that protoc read through to the end; a message it couldn't
    // decode would also fail the check of its exit status.
    EXPECT_THAT(envelope.Run("--decode", packed), HasSubstr("m" + std::to_string(count) + " {"));
}
