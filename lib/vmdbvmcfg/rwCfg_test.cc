/*
 * Publishes configurations into a tree, edits the tree as a client would, writes it back and
 * compares keys and nodes. A Machine joins a recording view, which holds the settings, with a
 * context on one database that all tests share. The broad tests go over every published node, or
 * over random settings built from the keys that a read asks for, while a table of cases and some
 * single tests pin down particular rules. The usual order is Read, edits, Write, and then a look
 * at the view or a second Read. Since the tree is shared, making a Machine empties it.
 */
#include "lib/vmdbvmcfg/rwCfg.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

#include "lib/crypto/des.h"
#include "lib/dict/dictionary.h"
#include "lib/dict/typedCfgView.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/testing/testShell.h"
#include "lib/vmdb/vmdbPath.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbschema/vmSchema.h"

namespace {

using Texts = std::map<std::string, std::string>;

// A configuration of its own, which knows what it has been asked for.
class RecordingView : public TypedCfgView {
  public:
    // The dictionary is a member and exists before this body runs. The call reaches this class's
    // own SetText, as the object already is a RecordingView here.
    explicit RecordingView(const Texts& settings) {
        for (const auto& [key, text] : settings) {
            SetText(text, key);
        }
    }

    // A copy of what is set, without the keys that only have a default. Tests compare two such
    // copies to see what a write has done.
    Texts Settings() {
        Texts settings;
        const auto add = [&](const std::string& name, const std::string& text, int) {
            return settings.emplace(name, text).second;
        };
        Iterate(add, false);
        return settings;
    }

    std::optional<std::string> GetEnumWord(const char* defaultValue, const char* const* words,
                                           const std::string& key) override {
        return DictionaryGetEnum(dict_.get(), defaultValue, words, key, nullptr);
    }
    bool SetText(const std::string& value, const std::string& key) override {
        Set(DictionaryValue::Text(value.c_str()), key, CfgSection::Current);
        return true;
    }
    bool NotSet(const std::string& key) override { return Dictionary_NotSet(dict_.get(), key); }
    bool IsDefined(const std::string& key) override { return !NotSet(key); }
    bool Unset(const std::string& key) override { return Dictionary_Unset(dict_.get(), key); }
    bool UnsetByPrefix(const std::string& prefix) override {
        return Dictionary_UnsetByPrefix(dict_.get(), prefix);
    }
    int Iterate(const Visitor& visitor, bool includeDefaults) override {
        return Dictionary_Iterate(dict_.get(), visitor, includeDefaults);
    }
    bool IsDirty() override { return false; }

    // The type of the default with which a key was last asked for through Get. The generated
    // configurations are made from these keys, so they set what the reading code looks at, with
    // values of a fitting kind.
    std::map<std::string, DictionaryValueType> asked;

  protected:
    DictionaryValue Get(const DictionaryValue& defaultValue, const std::string& key,
                        CfgSection section) override {
        asked[key] = defaultValue.type;
        return DictionaryGetEx(dict_.get(), defaultValue, section, key, nullptr);
    }
    void Set(const DictionaryValue& value, const std::string& key, CfgSection section) override {
        Dictionary_Set(dict_.get(), value, section, key);
    }

  private:
    const DictionaryPtr dict_ = Dictionary_Create();
};

const std::string kRoot = "/vm/#_QEV/qev/cfgState/val/";

// Created and declared on the first call and then kept, because declaring the whole schema for
// each machine would be repeated work. A schema that failed to declare is reported in each test
// that comes here.
VmdbDb* Db() {
    static const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    static const VmdbError declared = VmdbSchema_Run(db.get(), VmSchema_Declare);
    EXPECT_GE(declared, 0);
    return db.get();
}

struct Machine {
    explicit Machine(const Texts& settings, int32_t config = 8, int32_t hw = 16)
        : view(settings), configVersion(config), hwVersion(hw) {
        EXPECT_GE(Vmdb_AllocCtx(Db(), std::nullopt, &context), 0);
        // Removes what an earlier machine has left in the shared database. This also holds within
        // a test: making a second Machine takes away the tree of the first, though not its view.
        EXPECT_GE(Vmdb_Unset(context.get(), "/vm/#_QEV"), 0);
        EXPECT_GE(Vmdb_SetCurrentPath(context.get(), kRoot), 0);
    }

    // The log is cleared first, so that it holds the lines of this call alone, for the tests that
    // compare it and for the messages of failed assertions. The transaction is committed even when
    // the read fails; the caller gets the read's result.
    VmdbError Read() {
        capturedLog.clear();
        EXPECT_GE(Vmdb_BeginTransaction(context.get()), 0);
        const VmdbError result = VmdbVmCfg_CfgRead(context.get(), "/vms/vm.qev", &view,
                                                   configVersion, hwVersion, &devicesChanged);
        EXPECT_GE(Vmdb_EndTransaction(context.get(), VmdbEnd::Commit), 0);
        // Checked after failed reads as well: the current path has to come back on every way out.
        EXPECT_EQ(Vmdb_GetCurrentPath(context.get()), kRoot);
        return result;
    }
    // `changed` has to start as false, because the write sets it to true or leaves it alone. There
    // is no transaction here, since the write changes the view and not the tree's published nodes.
    VmdbError Write(bool* changed) {
        capturedLog.clear();
        *changed = false;
        return VmdbVmCfg_CfgWrite(context.get(), &view, configVersion, hwVersion, unchanged,
                                  changed);
    }
    // From here on, only what is changed in the tree is written.
    void NoteUnchanged() {
        // Emptied first, so that settings noted by an earlier call can't hold back an edit made
        // since.
        unchanged.clear();
        EXPECT_GE(VmdbVmCfg_CfgRehearse(context.get(), &view, configVersion, hwVersion, &unchanged),
                  0);
    }

    // A failure becomes a text that no expected value equals, so a comparison fails and shows it
    // instead of ending the test.
    std::string Get(const std::string& path) {
        std::string value;
        return Vmdb_Get(context.get(), path, &value) < 0 ? "(failure)" : value;
    }
    bool Has(const std::string& element) {
        return Vmdb_IsSet(context.get(), element) == VMDB_SUCCESS;
    }
    void Set(const std::string& path, const std::string& value) {
        EXPECT_GE(Vmdb_Set(context.get(), path, value), 0) << path;
    }
    // All nodes with a value, by relative path.
    Texts Nodes() {
        // Returns a copy, which lets the callers set nodes while they go through it. The walk
        // gives full paths, and cutting off the length of kRoot, with its closing slash, makes
        // them fit for Get and Set.
        Texts nodes;
        const auto visit = [&](const std::string& path) {
            VmdbSchemaInfo schema;
            VMDB_TRY(VmdbDb_GetSchemaInfo(Db(), path, &schema));
            if (schema.type != VmdbType::None) {
                nodes[path.substr(kRoot.size())] = Get(path);
            }
            return VMDB_SUCCESS;
        };
        EXPECT_GE(Vmdb_Walk(context.get(), kRoot, visit, VmdbOrder::ParentsFirst), 0);
        return nodes;
    }

    RecordingView view;
    VmdbVmCfgSettings unchanged;
    int32_t configVersion;
    int32_t hwVersion;
    bool devicesChanged = false;
    std::unique_ptr<VmdbCtx> context;
};

// ---- Every node ------------------------------------------------------------------------------

// Every device and every backing.
const Texts kEverything = {
    {"vmi.present", "TRUE"},
    {"scsi0.present", "TRUE"},
    {"nvme0.present", "TRUE"},
    {"sata0.present", "TRUE"},
    {"ide0:0.present", "TRUE"},
    {"ide0:1.present", "TRUE"},
    {"ide0:1.deviceType", "cdrom-image"},
    {"ide1:0.present", "TRUE"},
    {"ide1:0.deviceType", "atapi-cdrom"},
    {"ide1:0.fileName", "/dev/sr0"},
    {"scsi0:0.present", "TRUE"},
    {"scsi0:1.present", "TRUE"},
    {"scsi0:1.deviceType", "rawDisk"},
    {"scsi0:2.present", "TRUE"},
    {"scsi0:2.deviceType", "scsi-passthru"},
    {"nvme0:0.present", "TRUE"},
    {"sata0:0.present", "TRUE"},
    {"floppy0.fileType", "file"},
    {"floppy1.present", "TRUE"},
    {"ethernet0.present", "TRUE"},
    {"ethernet0.addressType", "static"},
    {"ethernet0.connectionType", "custom"},
    {"ethernet1.present", "TRUE"},
    {"ethernet1.connectionType", "pvn"},
    {"ethernet2.present", "TRUE"},
    {"ethernet2.dvs.switchId", "switch"},
    {"ethernet3.present", "TRUE"},
    {"ethernet3.networkName", "network"},
    {"usb.present", "TRUE"},
    {"usb_xhci.present", "TRUE"},
    {"sound.present", "TRUE"},
    {"sound.fileName", "/dev/dsp1"},
    {"svga.autodetect", "FALSE"},
    {"serial0.present", "TRUE"},
    {"serial1.present", "TRUE"},
    {"serial1.fileType", "file"},
    {"serial2.present", "TRUE"},
    {"serial2.fileType", "pipe"},
    {"serial3.present", "TRUE"},
    {"serial3.fileType", "network"},
    {"serial4.present", "TRUE"},
    {"serial4.fileType", "thinprint"},
    {"parallel0.present", "TRUE"},
    {"parallel1.present", "TRUE"},
    {"parallel1.fileType", "file"},
    {"pciBridge0.present", "TRUE"},
    {"pciPassthru0.present", "TRUE"},
    {"vmci0.present", "TRUE"},
    {"sharedFolder.maxNum", "1"},
    {"sharedFolder0.present", "TRUE"},
    {"hgfs.redirectShellFolder.maxNum", "1"},
    {"notificationArea.numItems", "1"},
    {"readme.numFiles", "1"},
    {"readme0.fileName", "readme.txt"},
    {"snapshot.numRollingTiers", "1"},
};

// Another value that the node takes; the same one when there is none.
std::string OtherValue(const VmdbSchemaInfo& schema, const std::string& value) {
    switch (schema.type) {
        case VmdbType::Bool:
            // A second call brings the first value back, so over several steps a switch changes
            // only when their number is odd.
            return value == "1" ? "0" : "1";
        case VmdbType::Int:
            // Any number becomes 7 and then alternates: 5, 7, 8, 7. Both values are small enough
            // to be plausible for many kinds of settings.
            return value == "7" ? "8" : "7";
        case VmdbType::Str:
            return "virtual";  // which "sharedBus" knows
        case VmdbType::Bin:
            return "b3RoZXI=";
        // Takes the next choice and goes round at the end: with the choices a, b and c, b gives c
        // and c gives a. Repeated calls thus visit the whole list.
        case VmdbType::Enum: {
            const auto next = std::ranges::find(schema.choices, value) + 1;
            return next < schema.choices.end() ? *next : schema.choices.front();
        }
        default:
            return value;
    }
}

// What the process publishes in other ways, what follows from other nodes, and what clients may
// only see.
constexpr const char* kNotWritten =
    "cfgVersion/\n"
    "configUpdateNo/\n"
    "cryptoState/\n"
    "dataFileKey/\n"
    "dev/#/class/ideDev/subclass/disk/hostif/file/mono/\n"
    "dev/#/class/ideDev/subclass/disk/hostif/file/size/\n"
    "dev/#/class/memory/changeOnRestart/\n"
    "dev/#/class/nic/connectionType/\n"
    "dev/#/class/nic/devName/\n"
    "dev/#/class/nic/portID/\n"
    "dev/#/class/nvmeDev/subclass/disk/hostif/file/mono/\n"
    "dev/#/class/nvmeDev/subclass/disk/hostif/file/size/\n"
    "dev/#/class/nvmeDev/subclass/disk/hwVersion/\n"
    "dev/#/class/sataDev/subclass/disk/hostif/file/flat/\n"
    "dev/#/class/sataDev/subclass/disk/hostif/file/mono/\n"
    "dev/#/class/sataDev/subclass/disk/hostif/file/size/\n"
    "dev/#/class/sataDev/subclass/disk/hwVersion/\n"
    "dev/#/class/scsiDev/subclass/disk/hostif/file/mono/\n"
    "dev/#/class/scsiDev/subclass/disk/hostif/file/size/\n"
    "dev/#/class/scsiDev/subclass/disk/hwVersion/\n"
    "dev/#/class/svga/bpp/\n"
    "dev/#/class/svga/depth/\n"
    "dev/#/class/svga/vramSize/\n"
    "dev/#/class/usbCtlr/uhci/\n"
    "dev/#/key/\n"
    "dev/#/name/\n"
    "dev/#/slotNum/\n"
    "executionMode/\n"
    "ft/lockFile/\n"
    "ft/metadataFile/\n"
    "ft/uuid/\n"
    "ftcpt/enabled/\n"
    "generationNo/\n"
    "hotAddDeviceEnabled/\n"
    "hwVersion/\n"
    "opt/kvmDirectKey/\n"
    "parentDataFileKeys/\n"
    "readme/#/fileName/\n"
    "remindBootcamp/\n"
    "sched/cpu/affinity/\n"
    "sched/cpu/htsharing/\n"
    "sched/cpu/latencySensitivity/\n"
    "sched/cpu/max/\n"
    "sched/cpu/min/\n"
    "sched/cpu/shares/\n"
    "sched/cpu/units/\n"
    "sched/mem/affinity/\n"
    "sched/mem/max/\n"
    "sched/mem/min/\n"
    "sched/mem/pin/\n"
    "sched/mem/prealloc/\n"
    "sched/mem/reliable/\n"
    "sched/mem/shares/\n"
    "sched/swap/qevSwapDir/\n"
    "sched/swap/qevSwapEnabled/\n"
    "stderrfile/\n"
    "stdinfile/\n"
    "stdoutfile/\n"
    "undopoint/disabled/\n"
    "unity/showTaskbar/\n"
    "updateAgent/installed/\n"
    "useToe/\n"
    "virtualMouseUSB/\n";

// Changes nearly every node at once, writes, and reads the resulting settings into an empty tree.
// A node passes if its new value comes back in at least one round. One round isn't enough, since a
// changed choice, such as another backing, can make the nodes beside it meaningless.
TEST(RwCfg, BringsBackWhatClientsChange) {
    std::set<std::string> all;
    std::set<std::string> kept;
    for (int round = 0; round < 6; round++) {  // the longest list of choices
        // Alternates between 7 and 8, because some keys have another name or are written
        // differently before version 8.
        const int32_t configVersion = 7 + round % 2;
        Machine machine(kEverything, configVersion);
        ASSERT_GE(machine.Read(), 0) << capturedLog;
        Texts wanted;
        for (const auto& [path, value] : machine.Nodes()) {
            VmdbSchemaInfo schema;
            ASSERT_GE(VmdbDb_GetSchemaInfo(Db(), kRoot + path, &schema), 0);
            std::string other = value;
            // Round 0 goes one value on, round 1 two, and so on, so that different rounds try
            // different choices. When this leads back to the old value, the node is left alone in
            // that round.
            for (int step = 0; step <= round; step++) {
                other = OtherValue(schema, other);
            }
            const std::string_view name = VmdbUtil_GetLastComponent(path);
            // These nodes say which device or element it is, whether it is there, or how many
            // there are. Changing them would move or remove the nodes that the test looks for
            // afterwards.
            const bool isIdentity = name == "ix" || name == "ctlrIx" || name == "present" ||
                                    name == "index" || name == "autodetect" || name == "numItems" ||
                                    name == "numRollingTiers";
            if (other != value && !isIdentity) {
                wanted[path] = other;
                machine.Set(path, other);
            }
        }
        bool changed;
        ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
        EXPECT_TRUE(changed);
        // The constructor empties the shared tree and the reader gets nothing but the written
        // settings. A value found there must therefore have gone through the configuration, and
        // can't be left over from the edits.
        Machine reader(machine.view.Settings(), configVersion);
        ASSERT_GE(reader.Read(), 0) << capturedLog;
        for (const auto& [path, value] : wanted) {
            // The schema path drops the names of elements: "dev/#_nic0/class/nic/devName" becomes
            // "dev/#/class/nic/devName/". All adapters thus count as one node, and one of them
            // coming back is enough.
            all.insert(VmdbUtil_SchemaPath(path));
            if (reader.Get(path) == value) {
                kept.insert(VmdbUtil_SchemaPath(path));
            }
        }
    }
    std::string lost;
    for (const std::string& path : all) {
        lost += kept.contains(path) ? "" : path + "\n";
    }
    // The set is sorted and so is the expected list, hence plain texts can be compared. The list
    // works both ways: a node that stops being written fails the test, and so does one that is
    // newly written until it is taken out of the list.
    EXPECT_EQ(lost, kNotWritten);
}

// Each node by itself: the file gets the keys of that node, and no others.
TEST(RwCfg, WritesOnlyWhatAClientChanges) {
    Texts settings = kEverything;
    settings["ethernet0.generatedAddress"] = "02:00:00:00:00:01";  // a leftover
    Machine machine(settings);
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    // From here the write knows what the untouched tree would set, so the first write below has to
    // leave the settings exactly as they were, even where the tree shows defaults.
    machine.NoteUnchanged();
    bool changed;
    ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
    EXPECT_FALSE(changed);
    EXPECT_EQ(machine.view.Settings(), settings);
    size_t written = 0;
    for (const auto& [path, value] : machine.Nodes()) {
        VmdbSchemaInfo schema;
        ASSERT_GE(VmdbDb_GetSchemaInfo(Db(), kRoot + path, &schema), 0);
        const std::string_view name = VmdbUtil_GetLastComponent(path);
        if (name == "ix" || name == "ctlrIx" || name == "class" || name == "numRollingTiers") {
            continue;  // another device
        }
        machine.Set(path, OtherValue(schema, value));
        // The result isn't asserted, as a device may refuse the other value. The check below then
        // asks for one of three things: a failure, a reported change, or settings that are the
        // same as before.
        const VmdbError result = machine.Write(&changed);
        const Texts after = machine.view.Settings();
        std::string keys;
        size_t count = 0;
        for (const auto& [key, text] : after) {
            // Counts keys that are new or have another text. A key that the write has removed
            // isn't counted, but the loop after this one puts it back.
            if (!settings.contains(key) || settings[key] != text) {
                keys += key + " ";
                count++;
                // New keys have to be unset by hand, because setting the old texts again wouldn't
                // remove them and they would be counted for the next node too.
                machine.view.Unset(key);
            }
        }
        for (const auto& [key, text] : settings) {
            machine.view.SetText(text, key);
        }
        // Two keys are allowed since one node can stand for two: "policy/vm/mvmtid" also sets
        // "policy.vm.sourcevmid" when that isn't there.
        EXPECT_LE(count, 2U) << path << ": " << keys;
        EXPECT_TRUE(result < 0 || changed || after == settings) << path;
        written += count;
        // Puts the node back, so that the next round of the loop again has a single difference to
        // the noted settings.
        machine.Set(path, value);
    }
    // Makes sure that the loop has tested something: if writes were held back altogether, the
    // limits above would hold with nothing written.
    EXPECT_GT(written, 300U);
}

// ---- Generated configurations ----------------------------------------------------------------

TEST(RwCfg, ChangesNothingAfterOneWriteBack) {
    // Looks for a fixed point. After one read and write the settings may differ, because words and
    // old keys are brought to their present form; a second read and write must then change neither
    // the settings nor the tree.
    Machine all(kEverything);
    for (const bool isFirst : {true, false}) {
        ASSERT_GE(all.Read(), 0) << capturedLog;
        // The first read fills an empty tree, so the devices have changed; the second finds the
        // same ones.
        EXPECT_EQ(all.devicesChanged, isFirst);
    }
    // Taken after reading a machine that has every kind of device, so that the keys of all of them
    // have been asked for.
    const auto keys = all.view.asked;
    const std::vector<std::string> words = {
        "",
        "TRUE",
        "none",
        "default",
        "Static",
        "generated",
        "jyp",
        "E1000",
        "nat",
        "HostOnly",
        "custom",
        "pvn",
        "monitor_dev",
        "vmnic0",
        "named",
        "client",
        "plainDisk",
        "rawDisk",
        "cdrom-raw",
        "cdrom-image",
        "scsi-hardDisk",
        "scsi-passthru-rdm",
        "auto detect",
        "-1",
        "/dev/dsp",
        "hdaudio",
        "sb16",
        "100M",
        "0",
        "12X",
        "off",
        "3000G",
        "network",
        "file",
        "winxp",
        "independent-persistent",
        "soft",
        "nonsense",
    };
    // The seed is the loop's number, so a failing configuration can be made again, and the trace
    // names it.
    for (unsigned seed = 0; seed < 15; seed++) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto below = [&](size_t limit) { return random() % limit; };
        Texts settings;
        for (const auto& [key, type] : keys) {
            // Three of four devices are present, far more than an even choice would give, since
            // the other keys of a device matter little while it is absent.
            if (key.ends_with(".present")) {
                // The branches below leave two of three other keys unset, so that defaults get
                // mixed with odd values.
                settings[key] = below(4) == 0 ? "FALSE" : "TRUE";
            } else if (below(3) != 0) {
                continue;
            } else if (type == DictionaryValueType::Bool) {
                settings[key] = below(2) == 0 ? "FALSE" : "TRUE";
            } else if (type == DictionaryValueType::String) {
                settings[key] = words[below(words.size())];
            } else {
                // Numbers run from -2 to 17, which takes in negative ones, zero and values beyond
                // many small ranges.
                settings[key] = std::to_string(static_cast<int>(below(20)) - 2);
            }
            // Replaces the word chosen above, because an unsuitable type makes the read fail, as
            // RefusesWhatADeviceCannotBe shows, and the rest of the configuration would go
            // untested.
            if (key.starts_with("nvme") && key.ends_with(".deviceType")) {
                settings[key] = below(2) == 0 ? "disk" : "rawDisk";  // others are refused
            }
        }
        Machine machine(settings, below(2) == 0 ? 7 : 8, static_cast<int32_t>(1 + below(16)));
        bool changed;
        ASSERT_GE(machine.Read(), 0) << capturedLog;
        ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
        // The comparison starts from these settings and not from the generated ones, which the
        // first write may have put into another form.
        const Texts written = machine.view.Settings();
        ASSERT_GE(machine.Read(), 0) << capturedLog;
        const Texts published = machine.Nodes();

        ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
        EXPECT_FALSE(changed);
        EXPECT_EQ(machine.view.Settings(), written);
        ASSERT_GE(machine.Read(), 0) << capturedLog;
        EXPECT_EQ(machine.Nodes(), published);
        // Stops at the first bad seed, as the later ones would likely repeat the same failure at
        // length.
        if (HasFailure()) {
            break;
        }
    }
}

// ---- Rules of their own ----------------------------------------------------------------------

constexpr const char* kAbsent = "(absent)";

// One configuration's way there and back: `settings` are read into the tree, `published` is
// checked, `edits` are made, the tree is written and `written` is checked. Just the listed paths
// and keys are compared, so an empty map checks nothing, and a case without edits tests what a
// plain write does.
struct Case {
    const char* name;
    Texts settings;
    Texts published;  // after a read; kAbsent: no such element
    Texts edits;      // by a client; kAbsent removes the element
    Texts written;    // after a write; kAbsent: no such key
    int32_t configVersion = 8;
    int32_t hwVersion = 16;
};

TEST(RwCfg, KeepsTheRulesOfEachDevice) {
    const std::string ide = "dev/#_ideDev0:0/class/ideDev/subclass/";
    const std::string scsi = "dev/#_scsiDev0:0/class/scsiDev/subclass/";
    const std::string nic = "dev/#_nic0/class/nic/";
    const std::string audio = "dev/#_audio/class/audio/emulation";
    const Texts disk = {{"scsi0.present", "TRUE"}, {"scsi0:0.present", "TRUE"}};
    const auto with = [](Texts more, const Texts& base) {
        // Inserting into a map keeps the entries that are there, so a case's own settings win over
        // those of `base` when both have a key.
        more.insert(base.begin(), base.end());
        return more;
    };
    // Numbers in two cases need working out. With scsi1 and scsi3 present, the "ix" of scsi3 ends
    // in 2, being the second present, while its name keeps the 3. A bandwidth in the tree is in
    // units of 1024: "100M" is 100 * 1024 = 102400, and 2097152 = 2 * 1024 * 1024 goes back as
    // "2G". 1536 is no whole number of M, so it is written as "1536k". The tree's -2 is written as
    // "off".
    const Case cases[] = {
        {"an empty configuration",
         {},
         {{"dev/#_floppy0/class/floppy/hostif/device/hostdev", "/dev/fd0"},
          {"dev/#_floppy1", kAbsent},
          {"dev/#_svga/ix", "120001"},
          {"dev/#_scsiCtlr0", kAbsent},
          {"name", "/vms/vm.qev"},
          {"productCompatibility", "hosted"},
          {"undopoint/action", "default"},
          {"powerType/reset", "soft"},
          {"guestIsolation/hgfsDisable", "1"}},
         {},
         {{"displayName", "/vms/vm.qev"},
          {"floppy0.present", kAbsent},
          {"floppy0.fileName", kAbsent},
          {"memsize", kAbsent},
          {"snapshot.action", kAbsent},
          {"svga.autodetect", kAbsent},
          {"tools.setInfo.sizeLimit", kAbsent},
          {"isolation.tools.hgfs.disable", kAbsent}}},
        {"only present devices are counted",
         {{"scsi1.present", "TRUE"},
          {"scsi3.present", "TRUE"},
          {"ethernet3.present", "TRUE"},
          {"serial2.present", "TRUE"},
          {"pciBridge0.present", "TRUE"},
          {"pciBridge5.present", "TRUE"}},
         {{"dev/#_scsiCtlr3/ix", "150002"},
          {"dev/#_scsiCtlr3/name", "SCSI Controller 3"},
          {"dev/#_nic3/ix", "50001"},
          {"dev/#_nic3/name", "Ethernet 4"},
          {"dev/#_nic3/class/nic/ix", "3"},
          {"dev/#_serial2/name", "Serial 3"},
          {"dev/#_pciBridge5/ix", "160002"},
          {"dev/#_pciBridge5/name", "PCI Bridge 5"}}},
        {"removed devices",
         {{"floppy0.present", "TRUE"},
          {"ethernet0.present", "TRUE"},
          {"ethernet1.present", "TRUE"},
          {"usb.present", "TRUE"},
          {"ehci.present", "TRUE"}},
         {},
         {{"dev/#_floppy0", kAbsent},
          {"dev/#_nic0", kAbsent},
          {"dev/#_nic1/present", "0"},
          {"dev/#_usbCtlr", kAbsent}},
         {{"floppy0.present", "FALSE"},
          {"ethernet0.present", "FALSE"},
          {"ethernet1.present", "FALSE"},
          {"ethernet2.present", kAbsent},
          {"usb.present", "FALSE"},
          {"ehci.present", "FALSE"}}},

        {"disks are counted over all buses",
         with({{"ide0:0.present", "TRUE"}}, disk),
         {{"dev/#_ideDev0:0/name", "Hard Disk 1"},
          {"dev/#_scsiDev0:0/name", "Hard Disk 2"},
          {"dev/#_scsiDev0:0/ix", "20002"},
          {scsi + "disk/hostif/file/flat", "0"}},
         {},
         {{"scsi0:0.deviceType", kAbsent}}},
        {"disk types before version 8",
         with({{"scsi0:1.present", "TRUE"},
               {"scsi0:1.deviceType", "plaindisk"},
               {"nvme0.present", "TRUE"},
               {"nvme0:0.present", "TRUE"}},
              disk),
         {},
         {},
         {{"scsi0:0.deviceType", "scsi-hardDisk"},
          {"scsi0:1.deviceType", "plainDisk"},
          {"nvme0:0.deviceType", kAbsent}},
         7},
        {"a passed-through disk",
         with({{"scsi0:0.deviceType", "SCSI-passthru-rdm"}, {"scsi0:0.mode", "append"}}, disk),
         {{scsi + "disk/hostif/device/type", "scsi-passthru-rdm"}},
         {},
         {{"scsi0:0.deviceType", "scsi-passthru-rdm"}, {"scsi0:0.mode", "persistent"}}},
        {"a cache that the tree doesn't show",
         {{"ide0:0.present", "TRUE"}, {"ide0:0.deviceType", "Glisk"}},
         {{"dev/#_ideDev0:0", kAbsent}},
         {},
         {{"ide0:0.present", "TRUE"}}},
        {"a disk on an absent controller",
         {{"scsi0.present", "TRUE"}, {"scsi0.virtualDev", "lsilogic"}},
         {},
         {{"dev/#new/class", "scsiDev"},
          {"dev/#new/class/scsiDev/ctlrIx", "1"},
          {"dev/#new/class/scsiDev/ix", "2"},
          {"dev/#new/class/scsiDev/subclass", "disk"},
          {"dev/#new/class/scsiDev/subclass/disk/file", "new.disk"},
          {"dev/#new/class/scsiDev/subclass/disk/hostif", "file"}},
         {{"scsi1.present", "TRUE"},
          {"scsi1.virtualDev", "lsilogic"},
          {"scsi1:2.present", "TRUE"},
          {"scsi1:2.fileName", "new.disk"}}},
        {"capacities",
         with({{"sched.scsi0:0.bandwidthCap", "100M"}, {"sched.scsi0:0.throughputCap", "12X"}},
              disk),
         {{scsi + "disk/sched/bandwidthCap", "102400"}, {scsi + "disk/sched/limit", "12"}},
         {{scsi + "disk/sched/bandwidthCap", "2097152"}, {scsi + "disk/sched/limit", "1000"}},
         {{"sched.scsi0:0.bandwidthCap", "2G"}, {"sched.scsi0:0.throughputCap", "1000"}}},
        {"odd capacities",
         with({{"sched.scsi0:0.bandwidthCap", "0"}, {"sched.scsi0:0.throughputCap", "9E"}}, disk),
         {{scsi + "disk/sched/bandwidthCap", "-2"},
          {scsi + "disk/sched/limit", "9223372036854775807"}},
         {{scsi + "disk/sched/bandwidthCap", "1536"}, {scsi + "disk/sched/limit", "-2"}},
         {{"sched.scsi0:0.bandwidthCap", "1536k"}, {"sched.scsi0:0.throughputCap", "off"}}},
        {"a drive of the host",
         {{"ide0:0.present", "TRUE"},
          {"ide0:0.deviceType", "atapi-cdrom"},
          {"ide0:0.fileName", "/dev/sr0"}},
         {{"dev/#_ideDev0:0/name", "CD-ROM 1"}, {ide + "cdrom/hostif/device/autodetect", "0"}},
         {{ide + "cdrom/hostif/device/autodetect", "1"}},
         {{"ide0:0.fileName", "auto detect"}, {"ide0:0.autodetect", "TRUE"}}},
        {"a drive of the client",
         {{"ide0:0.present", "TRUE"},
          {"ide0:0.deviceType", "atapi-cdrom"},
          {"ide0:0.clientDevice", "TRUE"},
          {"ide0:0.fileName", "auto detect"}},
         {{ide + "cdrom/hostif/device/autodetect", "0"}},
         {{ide + "cdrom/hostif", "image"}, {ide + "cdrom/hostif/image/filePath", "cd.iso"}},
         {{"ide0:0.deviceType", "cdrom-image"},
          {"ide0:0.clientDevice", "FALSE"},
          {"ide0:0.fileName", "cd.iso"}}},

        {"an adapter without an address type keeps its addresses",
         {{"ethernet0.present", "TRUE"},
          {"ethernet0.address", "00:50:56:00:00:01"},
          {"ethernet0.generatedAddress", "00:0c:29:00:00:01"}},
         {{nic + "addressType", "none"}, {nic + "address", ""}},
         {{nic + "isolation", "1"}},
         {{"ethernet0.address", "00:50:56:00:00:01"},
          {"ethernet0.generatedAddress", "00:0c:29:00:00:01"},
          {"ethernet0.addressType", kAbsent}}},
        {"words in other spellings",
         {{"ethernet0.present", "TRUE"},
          {"ethernet0.virtualDev", "E1000"},
          {"ethernet0.addressType", "Static"},
          {"ethernet0.address", "00:50:56:00:00:01"},
          {"ethernet0.generatedAddress", "00:0c:29:00:00:01"},
          {"ethernet0.connectionType", "HostOnly"},
          {"ethernet1.present", "TRUE"},
          {"ethernet1.virtualDev", "ne2000"},
          {"serial0.present", "TRUE"},
          {"serial0.fileType", "network"},
          {"serial0.network.endPoint", "named"}},
         {{nic + "emulation", "e1000"},
          {nic + "addressType", "static"},
          {nic + "address", "00:50:56:00:00:01"},
          {nic + "hostif", "hostOnly"},
          {"dev/#_nic1/class/nic/emulation", "vlance"},
          {"dev/#_serial0/class/serial/hostif/network/endPoint", "server"}},
         {},
         {{"ethernet0.connectionType", "hostonly"}, {"ethernet0.generatedAddress", kAbsent}}},
        {"the names of other backings go",
         {{"ethernet0.present", "TRUE"},
          {"ethernet0.dvs.switchId", "switch"},
          {"ethernet0.dvs.connectionId", "5"},
          {"ethernet0.networkName", "network"},
          {"ethernet0.devName", "eth0"}},
         {{nic + "hostif", "dvs"}, {nic + "devName", ""}},
         {},
         {{"ethernet0.dvs.switchId", "switch"},
          {"ethernet0.dvs.connectionId", "5"},
          {"ethernet0.networkName", ""},
          {"ethernet0.devName", ""},
          {"ethernet0.connectionType", kAbsent}}},
        {"a device of the host",
         {{"ethernet0.present", "TRUE"},
          {"ethernet0.connectionType", "monitor_dev"},
          {"ethernet0.devName", "vmnic0"}},
         {{nic + "hostif", "monitor_dev"}, {nic + "devName", "vmnic0"}},
         {{nic + "devName", "vmnic1"}},
         {{"ethernet0.connectionType", "monitor_dev"}, {"ethernet0.devName", "vmnic1"}}},
        {"a backing without its name",
         {{"ethernet0.present", "TRUE"}, {"ethernet0.connectionType", "nat"}},
         {{nic + "backingName", "/dev/vmnet8"}},
         {{nic + "hostif", "dvs"}},
         {{"ethernet0.connectionType", "bridged"}}},

        {"the old USB controller",
         {},
         {{"dev/#_usbCtlr/ix", "60001"}},
         {},
         {{"usb.present", "TRUE"}},
         8,
         3},
        {"the usual sound card",
         {{"sound.present", "TRUE"}, {"sound.fileName", "/dev/dsp1"}},
         {{audio, "es1371"}},
         {{audio + "/es1371/hostdev", "/dev/dsp"}},
         {{"sound.fileName", kAbsent}, {"sound.virtualDev", kAbsent}}},
        {"any sound card of the host",
         {{"sound.present", "TRUE"}, {"sound.fileName", "-1"}},
         {{audio + "/es1371/hostdev", "-1"}, {audio + "/es1371/autodetect", "1"}},
         {},
         {{"sound.fileName", "-1"}}},
        {"the old sound card",
         {{"sound.present", "TRUE"}},
         {{audio, "sb16"}, {audio + "/sb16/hostdev", "/dev/dsp"}},
         {},
         {{"sound.virtualDev", "sb16"}},
         8,
         2},
        {"the size of a detected display",
         {},
         {},
         {{"dev/#_svga/class/svga/maxWidth", "800"}},
         {{"svga.maxWidth", kAbsent}}},
        {"a floppy image",
         {{"floppy0.clientDevice", "TRUE"}},
         {},
         {{"dev/#_floppy0/class/floppy/hostif", "image"},
          {"dev/#_floppy0/class/floppy/hostif/image/filePath", "a.flp"}},
         {{"floppy0.fileType", "file"},
          {"floppy0.fileName", "a.flp"},
          {"floppy0.clientDevice", "FALSE"}}},
        {"a floppy of an unknown type",
         {{"floppy0.fileType", "tape"}},
         {{"dev/#_floppy0/class/floppy/hostif", ""}},
         {},
         {{"floppy0.fileType", "tape"}}},

        {"guest systems get their new names",
         {{"guestOS", "WinXP"}, {"policy.vm.managedVM", "true"}, {"mirraneFile", "old.file"}},
         {{"guestOS", "winxphome"}, {"policy/vm/managedVM", "TRUE"}},
         {{"policy/vm/mvmtid", "source"}},
         {{"guestOS", "winxphome"},
          {"extendedConfigFile", "old.file"},
          {"policy.vm.mvmtid", "source"},
          {"policy.vm.sourcevmid", "source"}}},
        {"one switch for both batteries",
         {{"chipset.useApmBattery", "TRUE"}, {"inVMTeam", "FALSE"}},
         {{"virtualBattery", "1"}},
         {},
         {{"chipset.useAcpiBattery", "TRUE"}, {"inVMTeam", kAbsent}}},
        {"priorities and power operations",
         {{"priority.grabbed", "idle"}, {"powerType.reset", "default"}},
         {{"priority/grabbed", "low"}, {"priority/ungrabbed", "default"}},
         {{"priority/grabbed", "default"}},
         {{"priority.grabbed", ""}, {"priority.ungrabbed", kAbsent}, {"powerType.reset", "soft"}}},
        {"keys before version 8",
         {{"redoLogDir", "redo"}, {"workingDir", "work"}, {"undopoint.protected", "TRUE"}},
         {{"opt/redoLogDir", "redo"}, {"undopoint/protected", "1"}},
         {{"undopoint/action", "prompt"}},
         {{"undopoint.action", "prompt"}, {"snapshot.action", kAbsent}},
         7},
        {"isolation switches",
         {{"isolation.tools.ghi.trayicon.disable", "TRUE"}},
         {{"guestIsolation/trayIconDisable", "1"}},
         {{"guestIsolation/copyDisable", "1"},
          {"guestIsolation/biosIsGOSDarwin", "1"},
          {"guestIsolation/hgfsDisable", "0"}},
         {{"isolation.tools.copy.disable", "TRUE"},
          {"isolation.bios.IsGOS.Darwin", "TRUE"},
          {"isolation.tools.hgfs.disable", "FALSE"}}},

        {"shared folders keep their numbers",
         {{"sharedFolder.maxNum", "12"},
          {"sharedFolder0.present", "TRUE"},
          {"sharedFolder10.present", "TRUE"},
          {"sharedFolder11.present", "TRUE"},
          {"hgfs.redirectShellFolder.maxNum", "2"}},
         {{"sharedFolder/#a/present", "1"}, {"sharedFolder/#1", kAbsent}},
         {{"sharedFolder/#0", kAbsent},
          {"sharedFolder/#b", kAbsent},
          {"hgfsUsability/redirectShellFolder/#0", kAbsent}},
         {{"sharedFolder0.present", "FALSE"},
          {"sharedFolder10.present", "TRUE"},
          {"sharedFolder11.present", "FALSE"},
          {"sharedFolder.maxNum", "11"},
          {"hgfs.redirectShellFolder0.present", "FALSE"},
          {"hgfs.redirectShellFolder.maxNum", "2"}}},
        {"notification items are numbered in their order",
         {},
         {},
         {{"notificationArea/numItems", "2"},
          {"notificationArea/item/#10/id", "sixteen"},
          {"notificationArea/item/#2/id", "two"}},
         {{"notificationArea.item0.id", "two"}, {"notificationArea.item1.id", "sixteen"}}},
        {"readme files",
         {{"readme.numFiles", "4"},
          {"readme0.fileName", "A.TXT"},
          {"readme1.fileName", "a.exe"},
          {"readme2.fileName", "\xff.txt"}},
         {{"readme/#0/fileName", "A.TXT"}, {"readme/#1", kAbsent}, {"readme/#2", kAbsent}}},
        {"rolling snapshots",
         {{"snapshot.numRollingTiers", "12"}, {"rollingTier11.uid", "7"}},
         {{"snapshot/rollingTier/#b/uid", "7"}, {"snapshot/rollingTier/#b/index", "11"}},
         {{"snapshot/numRollingTiers", "3"}, {"snapshot/rollingTier/#b/uid", "8"}},
         {{"snapshot.numRollingTiers", "3"}, {"rollingTier11.uid", "7"}}},
        {"counts that nobody can mean",
         {{"snapshot.numRollingTiers", "-1"}, {"sharedFolder.maxNum", "2147483647"}},
         {{"snapshot/rollingTier/#0", kAbsent}}},
    };
    // No machine calls NoteUnchanged here, so a write also sets what the tree shows on its own,
    // such as the file's path as "displayName" for an empty configuration.
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        Machine machine(row.settings, row.configVersion, row.hwVersion);
        ASSERT_GE(machine.Read(), 0) << capturedLog;
        for (const auto& [path, value] : row.published) {
            // An element expected to be absent passes when it isn't there. If it is there after
            // all, its value is compared with kAbsent, which fails and prints what was found.
            EXPECT_EQ(value == kAbsent && !machine.Has(path) ? kAbsent : machine.Get(path), value)
                << path;
        }
        // The map is sorted by path, so a node is set before those below it: "dev/#new/class"
        // comes first, and then "dev/#new/class/scsiDev/ix".
        for (const auto& [path, value] : row.edits) {
            if (value == kAbsent) {
                EXPECT_GE(Vmdb_Unset(machine.context.get(), path), 0);
            } else {
                machine.Set(path, value);
            }
        }
        const Texts before = machine.view.Settings();
        bool changed;
        ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
        Texts after = machine.view.Settings();
        // The reported flag has to agree with a real comparison in both directions: no change may
        // go unreported, and none may be reported for a write that sets nothing new.
        EXPECT_EQ(changed, after != before);
        for (const auto& [key, value] : row.written) {
            // The key is looked up with contains first, because after[key] alone would add a
            // missing key as an empty text, which is something else than an absent one.
            EXPECT_EQ(after.contains(key) ? after[key] : kAbsent, value) << key;
        }
    }
}

TEST(RwCfg, RemovesWhatTheConfigurationHasLost) {
    Machine machine({{"ethernet0.present", "TRUE"},
                     {"ethernet0.features", "5"},
                     {"snapshot.numRollingTiers", "12"}});
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    // An element of a device that the configuration doesn't know. The next read has to remove it
    // like any other leftover, whoever set it.
    machine.Set("dev/#_mine/name", "nobody's");
    // The count falls from 12 to 2, so tiers 0 and 1 stay and those from 2 on have to go.
    machine.view.SetInt32(2, "snapshot.numRollingTiers");
    machine.view.Unset("ethernet0.features");
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    EXPECT_FALSE(machine.Has("dev/#_mine"));
    EXPECT_FALSE(machine.Has("snapshot/rollingTier/#2"));
    EXPECT_TRUE(machine.Has("snapshot/rollingTier/#1"));
    // The adapter is still there, so its node isn't removed but gets the default, in place of the
    // 5 from the first read.
    EXPECT_EQ(machine.Get("dev/#_nic0/class/nic/features"), "0");
    machine.view.Unset("ethernet0.present");
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    EXPECT_FALSE(machine.Has("dev/#_nic0"));
}

// A client writes only what it wants to change, into a copy of the tree that shows all the rest.
TEST(RwCfg, WritesTheRequestOfAClient) {
    Machine machine({{"ethernet0.present", "TRUE"},
                     {"ethernet1.present", "TRUE"},
                     {"ide0:0.present", "TRUE"},
                     {"ide0:0.fileName", "old.disk"},
                     {"displayName", "machine"}});
    bool changed;
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    // A write without edits can already add or respell keys. It is done before `wanted` is taken,
    // so that the comparison at the end shows the client's changes alone.
    ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
    Texts wanted = machine.view.Settings();

    // From here on the machine's current path is that of a request. Get, Set and Write use
    // relative paths and so work on the request without further changes.
    ASSERT_GE(Vmdb_SetCurrentPath(machine.context.get(), "/vm/#_QEV/qev/cfgState/req/#1/val"), 0);
    ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
    EXPECT_FALSE(changed);
    // Taking a device away sets its key to FALSE and doesn't remove it, as `wanted` expects below.
    machine.Set("dev/#_nic0/present", "0");
    machine.Set("dev/#_ideDev0:0/class/ideDev/subclass/disk/file", "new.disk");
    // A new device is named by its class and its backing alone. The write still has to set
    // "serial0.present", although the client hasn't given that node.
    machine.Set("dev/#_serial0/class", "serial");
    machine.Set("dev/#_serial0/class/serial/hostif", "thinprint");
    ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
    EXPECT_TRUE(changed);
    wanted["ethernet0.present"] = "FALSE";
    wanted["ide0:0.fileName"] = "new.disk";
    wanted["serial0.present"] = "TRUE";
    wanted["serial0.fileType"] = "thinprint";
    // Compares the whole configuration, so a key set beyond the four expected ones fails the test
    // as well.
    EXPECT_EQ(machine.view.Settings(), wanted);
}

// VNC clients encrypt the server's challenge with the password, the bits of each byte reversed.
TEST(RwCfg, PublishesTheKeyThatVNCClientsUse) {
    // Eight characters, the last one a space, which is exactly the length of a DES key.
    const std::string password = "correct ";
    std::string key;
    for (const char letter : password) {
        unsigned reversed = 0;
        for (int bit = 0; bit < 8; bit++) {
            // Bit 0 goes to place 7, bit 1 to place 6, and so on. The letter "c" is 0x63, or
            // 01100011, and becomes 11000110, so its part of the key is "c6".
            reversed |= (static_cast<unsigned>(letter) >> bit & 1) << (7 - bit);
        }
        key += Str_AsprintfOrPanic("%02x", reversed);
    }
    // An independent implementation gives the expected answer. The text has eight bytes, one DES
    // block, and without -nopad the tool would add a second block of padding.
    const std::string command =
        "printf 'a chance' | "
        "openssl enc -des-ecb -nopad -provider legacy -provider default -K " +
        key;
    DesBlock answer{};
    // The copy returns the number of bytes it took; none means that the command gave no output,
    // and the test is skipped rather than failed.
    if (TestShell_Run(command).output.copy(reinterpret_cast<char*>(answer.data()), answer.size()) ==
        0) {
        GTEST_SKIP() << "The host's openssl has no DES";
    }

    Machine machine(Texts{{"RemoteDisplay.vnc.password", password}});
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    // The published node holds a prepared key schedule in base64 and not the password's bytes. It
    // can't be compared with `key` directly, so the test compares what both make of the same
    // challenge.
    const auto schedule = Des_UseKeySchedule(Base64_EasyDecode(machine.Get("vnc/key")).value());
    ASSERT_TRUE(schedule);
    constexpr DesBlock kChallenge = {'a', ' ', 'c', 'h', 'a', 'n', 'c', 'e'};
    EXPECT_EQ(Des_CryptBlock(*schedule, kChallenge), answer);
}

TEST(RwCfg, HidesThePasswordOfVNC) {
    Machine machine(Texts{{"RemoteDisplay.vnc.password", "correct horse"}});
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    const std::string key = machine.Get("vnc/key");
    // 172 characters of base64 stand for 127 to 129 bytes. That is far more than the password has,
    // as the node holds the expanded schedule.
    EXPECT_EQ(key.size(), 172);
    // Reading has also stored the key in the configuration, so a read isn't without effect on the
    // view here.
    EXPECT_EQ(machine.view.Settings()["RemoteDisplay.vnc.key"], key);
    // Only the first eight characters count, so "correct horse" and "correct " give the same key.
    // Making this machine also empties the shared tree, and its read fills it again: the writes of
    // `machine` below use that tree.
    Machine shorter(Texts{{"RemoteDisplay.vnc.password", "correct "}});
    ASSERT_GE(shorter.Read(), 0) << capturedLog;
    EXPECT_EQ(shorter.Get("vnc/key"), key);

    // A client's key replaces the password.
    bool changed;
    ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
    // The tree still has the key that belongs to the password, so writing it back must not drop
    // the password.
    EXPECT_TRUE(machine.view.IsDefined("RemoteDisplay.vnc.password"));
    machine.Set("vnc/key", "b3RoZXI=");
    ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
    EXPECT_TRUE(changed);
    // Reading again shows that the client's key stays, and isn't replaced by one made from the
    // earlier password.
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    EXPECT_EQ(machine.Get("vnc/key"), "b3RoZXI=");
}

TEST(RwCfg, WarnsOfWordsThatItDoesNotKnow) {
    Machine machine({{"ethernet0.present", "TRUE"},
                     {"ethernet0.virtualDev", "ne2000"},
                     {"ethernet0.addressType", "Static"}});
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    // One line is expected in all. "Static" differs from a known word just in case and is taken
    // without a warning, while "ne2000" is no known word.
    EXPECT_EQ(capturedLog, "Value `ne2000' for variable `ethernet0.virtualDev' is not valid.\n");
}

// Modules note their defaults as they come to need them.
TEST(RwCfg, LeavesDefaultsOutThatAreNotedLater) {
    Machine machine({});
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    CfgView& view = machine.view;
    // Asking with a default after the read makes the view answer "zorvan.log", while the tree was
    // filled before that. The write must not take this difference for a client's edit and set the
    // key.
    EXPECT_EQ(view.GetString("zorvan.log", "log.fileName"), "zorvan.log");
    bool changed;
    ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
    EXPECT_EQ(machine.view.Settings().count("log.fileName"), 0U);
    // The empty name comes second, when the view already has "my.log". An empty text is then a
    // real edit, and has to be written as such instead of being taken for a node without a value.
    for (const char* const name : {"my.log", ""}) {
        machine.Set("logFileName", name);
        ASSERT_GE(machine.Write(&changed), 0) << capturedLog;
        EXPECT_EQ(machine.view.Settings()["log.fileName"], name);
    }
}

TEST(RwCfg, RefusesWhatADeviceCannotBe) {
    Machine machine({{"nvme0.present", "TRUE"}, {"nvme0:0.present", "TRUE"}});
    ASSERT_GE(machine.Read(), 0) << capturedLog;
    const std::string disk = "dev/#_nvmeDev0:0/class/nvmeDev/subclass/disk/";
    bool changed;
    // The type alone would have no effect, as it belongs to the "device" backing; the disk has to
    // be switched to that backing first.
    machine.Set(disk + "hostif", "device");
    machine.Set(disk + "hostif/device/type", "tape");
    EXPECT_EQ(machine.Write(&changed), VMDB_BAD_ARGUMENT);
    // The steps work at paths below the root, so a failure in the middle of one must still bring
    // the current path back.
    EXPECT_EQ(Vmdb_GetCurrentPath(machine.context.get()), kRoot);
    // The same word refused from the other side: in the configuration it makes the read fail, and
    // with another code than the write.
    machine.view.SetText("tape", "nvme0:0.deviceType");
    EXPECT_EQ(machine.Read(), VMDB_NOT_IMPLEMENTED);
}

}  // namespace
