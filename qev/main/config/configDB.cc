// The layered configuration: layers, queries, changes, staging and iteration. The machine's own
// file is behind one of the layers (configFile.cc).
#include "qev/main/config/configLayers.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <utility>

#include "lib/dict/dictionarySeal.h"
#include "lib/dict/formattedName.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/snapshot/snapshot.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configDBFT.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configParams.h"

// Indexed by ConfigLayer, and the order is the precedence: a lower index answers first. The array
// owns its dictionaries, null stands for a layer that isn't there, and ConfigDBSetLayer replaces
// them.
Dictionary* Dictionaries[kConfigLayers];
// The file that each layer was read from, owned like the dictionaries. Null for a layer without a
// file.
const std::string* DictionaryFiles[kConfigLayers];

namespace {

using Type = DictionaryValueType;

constexpr int kConfigDBRank = static_cast<int>(0xf0007070);

// A reference to the slot and not a copy, so that ConfigDB_EndStaging can take the dictionary out
// through it.
Dictionary*& Layer(ConfigLayer layer) { return Dictionaries[static_cast<int>(layer)]; }

// Reads a layer's file; a missing one gives an empty layer, and its name goes to `missing`.
void LoadLayer(ConfigLayer layer, const std::string& file, std::string* missing) {
    // A layer that is there already is kept, file and all, which makes it possible to fill one
    // before the start-up gets here.
    if (Layer(layer) != nullptr) {
        return;
    }
    DictionaryPtr dict = Dictionary_Create();
    const std::optional<std::string> path = Util_ExpandString(file);
    MsgList messages;
    if (!path || !Dictionary_LoadAndUnlock(dict.get(), path->c_str(), ConfigDB_GetKeyLocator(),
                                           nullptr, &messages)) {
        // A file that doesn't exist is normal and is reported together with the others. One that
        // exists but can't be read, or a name that can't be expanded, is logged at once with its
        // reasons.
        if (path && !File_Exists(*path)) {
            *missing += " " + file;
        } else {
            MsgList_Log(messages);
            Log("ConfigDB: Failed to load %s\n", file.c_str());
        }
    }
    ConfigDBSetLayer(layer, std::move(dict), path.value_or(file));
}

void EmptyLayer(ConfigLayer layer) {
    if (Layer(layer) == nullptr) {
        ConfigDBSetLayer(layer, Dictionary_Create(), "");
    }
}

// Name programs and libraries that this process runs. A machine's file may come from anywhere, so
// it has no say in them.
constexpr std::string_view kCodeKeys[] = {"libdir", "vmgl.libEGL", "vmgl.libGL",
                                          "vmgl.tracingLibGL"};

bool NamesCode(const DictionaryName& key) {
    return std::ranges::any_of(kCodeKeys, [&key](std::string_view name) {
        // The sizes are compared first because the text is a view with a length: "libdirs" differs
        // from "libdir" there, and strncasecmp stays within both.
        return name.size() == key.text.size() &&
               strncasecmp(name.data(), key.text.data(), name.size()) == 0;
    });
}

// Whether the layer may answer for the key.
bool Answers(ConfigLayer layer, const DictionaryName& key) {
    const bool isMachines = layer == ConfigLayer::Staging || layer == ConfigLayer::Recording ||
                            layer == ConfigLayer::Config;
    // A code key in one of the machine's layers is passed over as if it weren't there, so that a
    // lower layer or the caller's default decides.
    return Layer(layer) != nullptr && !(isMachines && NamesCode(key));
}

// The first layer that holds the key, or null. With the lock held.
Dictionary* FindLayer(const DictionaryName& key) {
    // Goes from the highest precedence down. The result points into Dictionaries and is good while
    // the lock is held, since ConfigDBSetLayer frees what it replaces.
    for (int index = 0; index < kConfigLayers; index++) {
        if (Answers(ConfigLayer{index}, key) && Dictionary_IsDefined(Dictionaries[index], key)) {
            return Dictionaries[index];
        }
    }
    return nullptr;
}

void WarnOfCodeKeys(const DictionaryName& key) {
    const Dictionary* const config = Layer(ConfigLayer::Config);
    if (NamesCode(key) && config != nullptr && !Dictionary_NotSet(config, key)) {
        Warning("ConfigDB: Ignoring \"%s\" in the machine's file: it names code to run.\n",
                std::string(key.text).c_str());
    }
}

// Where the default of a key is recorded that no layer holds.
Dictionary* DefaultLayer(ConfigLayer layer) {
    // The staging thread gets the Staging layer whatever it asked for. May be null when that layer
    // isn't there.
    return Layer(ConfigDBIsStagingThread() ? ConfigLayer::Staging : layer);
}

// A few keys of an encrypted machine have a section of their own, whoever asks: its name can be
// read without its keys.
CfgSection SectionOf(Dictionary* dict, const DictionaryName& key, CfgSection asked) {
    // Redirects only a caller that left the section open; one that asked for Plain or Encrypted
    // gets just that. Without a key safe the question doesn't arise.
    return asked == CfgSection::Current && Dictionary_GetKeySafe(dict) != nullptr
               ? Snapshot_GetConfigKeySection(key.text)
               : asked;
}

// The same for a query, which also finds a readable key that a file has in its sealed section.
CfgSection SectionToRead(Dictionary* dict, const DictionaryName& key, CfgSection asked) {
    const CfgSection section = SectionOf(dict, key, asked);
    // Looks into the sealed section first when the key belongs in the plain one. A file that has a
    // readable key sealed thus still gives its value, while SectionOf alone, as used for changes,
    // puts the key into the plain section.
    const bool isSealed =
        section == CfgSection::Plain && Dictionary_GetAsStringEx(dict, CfgSection::Encrypted, key);
    return isSealed ? CfgSection::Encrypted : section;
}

// Callers that disagree with a default which the program has registered.
void WarnOfIgnoredDefault(const DictionaryName& key, const DictionaryValue& ignored,
                          const DictionaryValue& registered) {
    if (StrUtil_StartsWithNoCase(key.text, "policy.")) {
        return;
    }
    const std::string name(key.text);
    // Texts are compared as texts, and 32-bit numbers and truth values by number. Other types, and
    // texts of which either is null, pass without a warning.
    if (ignored.type == Type::String) {
        if (ignored.text && registered.text && *ignored.text != *registered.text) {
            Warning("%s:%d default config(%s)=%s ignored, != %s\n", __FILE__, __LINE__,
                    name.c_str(), ignored.text->c_str(), registered.text->c_str());
        }
    } else if ((ignored.type == Type::Int32 || ignored.type == Type::Bool) &&
               ignored.number != registered.number) {
        Warning("%s:%d default config(%s)=%d ignored, != %d\n", __FILE__, __LINE__, name.c_str(),
                static_cast<int>(ignored.number), static_cast<int>(registered.number));
    }
}

// Callers gather messages while they hold the lock and post them here after they have let go of
// it. An empty list posts nothing.
void Post(MsgSeverity severity, const MsgList& messages) {
    if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(severity, messages);
    }
}

// The rules of the installation, for changes of the machine's file. A refusal is logged and its
// reason left pending on the thread.
bool RulesAllow(const char* caller, const std::string& key, const std::string& value) {
    // What becomes of the pending reason is up to the caller: ConfigDB_Set and ConfigDB_SetAny
    // post it, while ConfigDB_SetAnyEx and ConfigDB_MergeStaged reset it.
    if (ConfigCheck_ValidateEntry(key, value)) {
        return true;
    }
    Warning("%s: Cannot make config edit %s=\"%s\"\n", caller, key.c_str(),
            Dictionary_IsSecretName(key) ? "<not printed>" : value.c_str());
    return false;
}

int SettingLogLevel() {
    // Takes the lock, so the functions that log a change have to be called after the lock is
    // released.
    const ExclLockScope lock(ConfigDBLock());
    return ConfigDBGetState().settingLogLevel;
}

// A guest can change some settings as often as it likes: it must not push all else out of the log.
bool MayLogSetting() {
    constexpr uint64_t kFree = 1'000;
    constexpr uint64_t kNSForOne = 1'000'000'000;
    // Initialized once, by the first caller, even when several threads arrive together. The two
    // variables below are changed under the lock.
    static const uint64_t startNS = Hostinfo_MonotonicTimeNS();
    static uint64_t logged = 0;
    static bool leavesOut = false;
    const ExclLockScope lock(ConfigDBLock());
    // The allowance is 1,000 lines plus one for each whole second since the first call. If 1,000
    // settings come at once, the next is left out until a second has passed; after ten quiet
    // seconds ten more may come together.
    const bool may = logged < kFree + (Hostinfo_MonotonicTimeNS() - startNS) / kNSForOne;
    logged += may ? 1 : 0;
    // The exchange lets this notice through once in the life of the process, however often the log
    // falls silent again.
    if (!may && !std::exchange(leavesOut, true)) {
        Log("ConfigDB: Settings change too often for the log, which gets one a second.\n");
    }
    return may;
}

void LogRemoval(const std::string& key, bool isPrefix) {
    if (MayLogSetting()) {
        Log_Level(SettingLogLevel(), "ConfigDB: Unsetting %s\"%s\"\n",
                  isPrefix ? "all entries with prefix " : "", key.c_str());
    }
    // Outside the condition: the configuration has changed whether or not the log has room for it.
    ConfigDBFT_MarkStale();
}

// What the layers say together; later ones replace earlier values.
DictionaryPtr CopyLayers(std::initializer_list<ConfigLayer> layers) {
    // Callers iterate over a copy, so that their visitors run without the lock and may query or
    // change the configuration themselves. One hold of the lock covers all the layers asked for,
    // which keeps them consistent with each other.
    DictionaryPtr copy = Dictionary_Create();
    const ExclLockScope lock(ConfigDBLock());
    for (const ConfigLayer layer : layers) {
        if (Layer(layer) != nullptr) {
            Dictionary_CopySet(Layer(layer), copy.get());
        }
    }
    return copy;
}

// The effective configuration.
constexpr std::initializer_list<ConfigLayer> kEffective = {
    ConfigLayer::Config, ConfigLayer::Staging, ConfigLayer::NonPersistent};

// ConfigDB_SetAny without the rules, with the lock held. True when the machine's file layer has
// changed.
bool SetWhereItBelongs(const std::string& value, const std::string& key, MsgList* messages) {
    // Chooses the layer by where the key is now. A key that is in both the run's layer and the
    // file is changed in both, and one that is in a single layer is changed there. A new key goes
    // to the file, except that a new "guestinfo." key goes to the run's layer: a first
    // "guestinfo.ip" stays out of the file, but one the file has already is updated there.
    Dictionary* config = Layer(ConfigLayer::Config);
    Dictionary* nonPersistent = Layer(ConfigLayer::NonPersistent);
    const DictionaryName name(key);
    const DictionaryValue text = DictionaryValue::Text(value.c_str());
    if (ConfigDBIsStagingThread()) {
        DictionarySetEx(Layer(ConfigLayer::Staging), text, Snapshot_GetConfigKeySection(key), name,
                        messages);
        // A staged change isn't in the file yet; ConfigDB_MergeStaged logs it when it gets there.
        return false;
    }
    const bool inRun = nonPersistent != nullptr && !Dictionary_NotSet(nonPersistent, name);
    bool inFile = config != nullptr && !Dictionary_NotSet(config, name);
    const bool toRun = inRun || (!inFile && key.starts_with("guestinfo."));
    inFile |= config != nullptr && !toRun;
    if (inFile) {
        DictionarySetEx(config, text, Snapshot_GetConfigKeySection(key), name, messages);
    }
    if (toRun && nonPersistent != nullptr) {
        DictionarySetEx(nonPersistent, text, CfgSection::Current, name, messages);
    }
    return inFile;
}

uint64_t GetBitmask(uint64_t defaultMask, const std::string& key, unsigned limit) {
    // Gives the mask for a list of bit numbers: "0,2,5" is 1 + 4 + 32 = 37. The words "default"
    // and "all" stand for the caller's mask and for every bit below the limit, and a key that
    // isn't set counts as "default".
    const std::string text =
        ConfigDB_Get(DictionaryValue::String("default"), ConfigLayer::Config, key)
            .text.value_or("default");
    if (text == "default") {
        return defaultMask;
    }
    if (text == "all") {
        // Shifting a 64-bit value by 64 is undefined, so the full mask has a case of its own. For
        // 32 the result is 2^32 - 1.
        return limit == 64 ? ~uint64_t{0} : (uint64_t{1} << limit) - 1;
    }
    uint64_t mask = 0;
    for (const char* item = text.c_str();; item++) {
        char* end = nullptr;
        // Base 0 also takes hexadecimal and octal numbers, so "0x10" is bit 16.
        const unsigned long bit = strtoul(item, &end, 0);
        // One bad item discards the whole list, not just itself. A negative number wraps to a huge
        // one and fails the limit as well, which also keeps the shift below in range.
        if (bit >= limit || (*end != ',' && *end != '\0')) {
            return defaultMask;
        }
        mask |= uint64_t{1} << bit;
        // Stands on the comma, and the loop's increment steps over it.
        item = end;
        if (*end == '\0') {
            return mask;
        }
    }
}

}  // namespace

MXUserExclLock* ConfigDBLock() {
    // Starts as null, and the first call creates the lock, so no start-up step has to come before
    // the first query.
    static MXUserExclLock* slot;
    return MXUser_GetOrCreateExclLock(&slot, "configDBLock", kConfigDBRank);
}

ConfigDBState& ConfigDBGetState() {
    // Never deleted, so that code which runs while the process exits can still use it.
    // ConfigDB_Exit resets the contents instead.
    static ConfigDBState& state = *new ConfigDBState;
    return state;
}

bool ConfigDBIsStagingThread() {
    const ConfigDBState& state = ConfigDBGetState();
    // Both parts count: the thread's id stays behind after staging has ended. Takes no lock of its
    // own; the callers here hold it.
    return state.staging && state.stagingThread == std::this_thread::get_id();
}

void ConfigDBSetLayer(ConfigLayer layer, DictionaryPtr dict, const std::string& file) {
    const int index = static_cast<int>(layer);
    // Takes over the new dictionary and frees the old one, so a pointer to the layer from before
    // the call is dead afterwards. A null dictionary removes the layer.
    Dictionary_Free(std::exchange(Dictionaries[index], dict.release()));
    // An empty name is kept as null, which is how ConfigDB_Log tells that there is no file to
    // print.
    delete std::exchange(DictionaryFiles[index], file.empty() ? nullptr : new std::string(file));
}

// --- Life cycle ---

void ConfigDB_InitDictionaries(ConfigManagedVM managed) {
    std::string missing;
    EmptyLayer(ConfigLayer::Code);
    // A machine's file that was loaded earlier stays, because only a layer that is absent is
    // filled here.
    EmptyLayer(ConfigLayer::Config);
    // Has to be there before libdir is asked for below, as the paths of the next two files are
    // built from the answer.
    LoadLayer(ConfigLayer::Host, "/etc/zorvan/config", &missing);
    // The host's file can move the installation.
    const std::string library =
        ConfigDB_GetPathName("/usr/lib/zorvan", "libdir").value_or("/usr/lib/zorvan");
    // With libdir = "/opt/z" in the host's file this reads "/opt/z/config", and "/opt/z/settings"
    // below. A libdir in one of the files loaded from here on comes too late to move them.
    LoadLayer(ConfigLayer::Site, library + "/config", &missing);
    if (managed == ConfigManagedVM::Yes) {
        EmptyLayer(ConfigLayer::Global);
    } else {
        LoadLayer(ConfigLayer::Global, library + "/settings", &missing);
    }
    LoadLayer(ConfigLayer::User, "~/.zorvan/config", &missing);
    if (!missing.empty()) {
        Log("ConfigDB: These optional files don't exist:%s\n", missing.c_str());
    }
    EmptyLayer(ConfigLayer::Recording);
    if (managed == ConfigManagedVM::Yes) {
        // Replaces a layer that exists, unlike EmptyLayer: a managed machine starts without values
        // from before.
        ConfigDBSetLayer(ConfigLayer::NonPersistent, Dictionary_Create(), "");
    } else {
        EmptyLayer(ConfigLayer::NonPersistent);
    }
}

void ConfigDB_Exit() {
    {
        const ExclLockScope lock(ConfigDBLock());
        for (int layer = 0; layer < kConfigLayers; layer++) {
            // Queries that come later find no layers and answer with their callers' defaults.
            ConfigDBSetLayer(ConfigLayer{layer}, nullptr, "");
        }
        // Also ends staging and drops the removals that were waiting for a merge.
        ConfigDBGetState() = {};
    }
    Msg_Reset(false);
}

void ConfigDB_Log() {
    constexpr struct {
        const char* heading;
        ConfigLayer layer;
    } kDumped[] = {
        {"DICT --- NONPERSISTENT", ConfigLayer::NonPersistent},
        {"DICT --- COMMAND LINE", ConfigLayer::Staging},
        {"DICT --- RECORDING", ConfigLayer::Recording},
        {"DICT --- CONFIGURATION", ConfigLayer::Config},
        {"DICT --- USER DEFAULTS", ConfigLayer::User},
        {"DICT --- HOST DEFAULTS", ConfigLayer::Host},
        {"DICT --- SITE DEFAULTS", ConfigLayer::Site},
        {"DICT --- GLOBAL SETTINGS", ConfigLayer::Global},
    };
    // Held for the whole dump, so that no layer is replaced between its heading and its entries.
    const ExclLockScope lock(ConfigDBLock());
    for (const auto& row : kDumped) {
        const std::string* file = DictionaryFiles[static_cast<int>(row.layer)];
        if (file != nullptr) {
            Log("%s %s \n", row.heading, file->c_str());
        } else {
            Log("%s\n", row.heading);
        }
        if (Layer(row.layer) != nullptr) {
            Dictionary_Log(Layer(row.layer));
        }
    }
}

INIT_ROW(8, "ConfigDB", nullptr, ConfigDB_Exit);

// --- Queries ---

DictionaryValue ConfigDB_Get(const DictionaryValue& defaultValue, ConfigLayer defaultLayer,
                             const DictionaryName& key, CfgSection section) {
    MsgList messages;
    DictionaryValue value = defaultValue;
    bool isCodeDefault = false;
    {
        const ExclLockScope lock(ConfigDBLock());
        WarnOfCodeKeys(key);
        Dictionary* dict = FindLayer(key);
        // Remembered under the lock, since a layer's pointer means nothing after it. A value from
        // the Code layer is a registered default, which the caller's own default is checked
        // against below.
        isCodeDefault = dict != nullptr && dict == Layer(ConfigLayer::Code);
        // FindLayer has passed over a code key in the machine's file. Going on to the Config layer
        // for the default would read that very entry after all, so such a key gets the caller's
        // default directly.
        if (dict == nullptr && Answers(defaultLayer, key)) {
            dict = DefaultLayer(defaultLayer);
        }
        if (dict != nullptr) {
            value = DictionaryGetEx(dict, defaultValue, SectionToRead(dict, key, section), key,
                                    &messages);
        }
    }
    if (isCodeDefault) {
        WarnOfIgnoredDefault(key, defaultValue, value);
    }
    Post(MsgSeverity::Warning, messages);
    return value;
}

std::optional<std::string> ConfigDB_GetEnum(const char* defaultValue, const char* const* words,
                                            const char* keyFormat, ...) {
    va_list args;
    va_start(args, keyFormat);
    const FormattedName key(keyFormat, args);
    va_end(args);
    MsgList messages;
    std::optional<std::string> word = DictionaryValue::Optional(defaultValue);
    {
        const ExclLockScope lock(ConfigDBLock());
        Dictionary* dict = FindLayer(key.Get());
        // Falls back to the layer that records defaults. With no layer at all the caller's word is
        // returned unchecked.
        if (dict == nullptr) {
            dict = DefaultLayer(ConfigLayer::Config);
        }
        if (dict != nullptr) {
            word = DictionaryGetEnum(dict, defaultValue, words, key.Get(), &messages);
        }
    }
    // An error here, where ConfigDB_Get posts a warning.
    Post(MsgSeverity::Error, messages);
    return word;
}

std::optional<std::string> ConfigDB_GetPathName(const char* defaultValue, const char* keyFormat,
                                                ...) {
    va_list args;
    va_start(args, keyFormat);
    const FormattedName key(keyFormat, args);
    va_end(args);
    const std::optional<std::string> path =
        ConfigDB_Get(DictionaryValue::String(defaultValue), ConfigLayer::Config, key.Get()).text;
    if (!path) {
        return std::nullopt;
    }
    std::optional<std::string> expanded = Util_ExpandString(*path);
    if (!expanded) {
        // Left pending on the thread and not posted, so a caller that gets no path decides whether
        // the user hears of it. A key without a value returns above with no message.
        Msg_AppendFormatted("@&!*@*@(msg.configdb.expandFailed)Cannot expand \"%s\".\n",
                            path->c_str());
    }
    return expanded;
}

bool ConfigDB_NotSet(const char* keyFormat, ...) {
    va_list args;
    va_start(args, keyFormat);
    const FormattedName key(keyFormat, args);
    va_end(args);
    const ExclLockScope lock(ConfigDBLock());
    for (int index = 0; index < kConfigLayers; index++) {
        // Asks Answers first, so a code key that is set only in the machine's own layers counts as
        // not set, in line with what a query would return.
        if (Answers(ConfigLayer{index}, key.Get()) &&
            !Dictionary_NotSet(Dictionaries[index], key.Get())) {
            return false;
        }
    }
    return true;
}

std::optional<std::string> ConfigDB_GetAsString(const char* keyFormat, ...) {
    va_list args;
    va_start(args, keyFormat);
    const FormattedName key(keyFormat, args);
    va_end(args);
    const ExclLockScope lock(ConfigDBLock());
    Dictionary* dict = FindLayer(key.Get());
    // Has no default to fall back on: a key that no layer holds gives no value, which callers can
    // tell from an empty text.
    return dict == nullptr
               ? std::nullopt
               : Dictionary_GetAsStringEx(dict, SectionToRead(dict, key.Get(), CfgSection::Current),
                                          key.Get());
}

std::optional<std::string> ConfigDB_GetAsStringInDictionary(ConfigLayer layer,
                                                            const DictionaryName& key,
                                                            CfgSection section) {
    const ExclLockScope lock(ConfigDBLock());
    Dictionary* dict = Layer(layer);
    // Looks at the one layer and the one section as asked. The precedence, the redirection of
    // sections and the exclusion of code keys don't apply here.
    return dict == nullptr ? std::nullopt : Dictionary_GetAsStringEx(dict, section, key);
}

bool ConfigDB_IsDefinedInDictionary(ConfigLayer layer, const DictionaryName& key) {
    const ExclLockScope lock(ConfigDBLock());
    return Layer(layer) != nullptr && Dictionary_IsDefined(Layer(layer), key);
}

uint32_t ConfigDB_GetBitmask32(uint32_t defaultMask, const std::string& key) {
    // Loses nothing: with a limit of 32 no higher bit gets set, and the default has 32 bits
    // itself.
    return static_cast<uint32_t>(GetBitmask(defaultMask, key, 32));
}

uint64_t ConfigDB_GetBitmask64(uint64_t defaultMask, const std::string& key) {
    return GetBitmask(defaultMask, key, 64);
}

int ConfigDB_CompareConfigVersion(int32_t version) {
    const int32_t current = ConfigDB_GetInt32(1, "config.version");
    // Gives -1, 0 or 1. In a file of version 8, asking about 9 gives -1, about 8 gives 0 and about
    // 7 gives 1; a file without a version counts as 1.
    return current < version ? -1 : current > version;
}

// --- Changes ---

namespace {

void LogSetting(const DictionaryName& key, const DictionaryValue& value) {
    const int level = SettingLogLevel();
    const std::string name(key.text);
    // An encrypted machine keeps every value out of the log, not just those with secret names, for
    // the log is readable without its keys.
    if (ConfigDB_IsEncrypted() || Dictionary_IsSecretName(key.text)) {
        Log_Level(level, "ConfigDB: Setting %s = <not printed>\n", name.c_str());
    } else {
        switch (value.type) {
            case Type::Text:
            case Type::String:
            case Type::Bool:
                Log_Level(level, "ConfigDB: Setting %s = \"%s\"\n", name.c_str(),
                          value.type != Type::Bool ? value.text.value_or("").c_str()
                          : value.number != 0      ? "TRUE"
                                                   : "FALSE");
                break;
            case Type::Double:
                Log_Level(level, "ConfigDB: Setting %s = \"%g\"\n", name.c_str(), value.real);
                break;
            case Type::Int64:
                Log_Level(level, "ConfigDB: Setting %s = \"%ld\"\n", name.c_str(),
                          long{value.number});
                break;
            case Type::Int32:
            case Type::TriState:
                Log_Level(level, "ConfigDB: Setting %s = \"%d\"\n", name.c_str(),
                          static_cast<int>(value.number));
                break;
            default:
                Log_Level(level, "ConfigDB: Setting %s = <unknown parameter type>\n", name.c_str());
        }
    }
}

}  // namespace

void ConfigDBLogSetting(const DictionaryName& key, const DictionaryValue& value) {
    if (MayLogSetting()) {
        LogSetting(key, value);
    }
    // Happens for settings that the log has no room for as well.
    ConfigDBFT_MarkStale();
}

void ConfigDB_Set(const DictionaryValue& value, ConfigLayer layer, const DictionaryName& key,
                  CfgSection section) {
    const std::string name(key.text);
    if (strcasecmp(name.c_str(), "libdir") == 0) {
        Warning("ConfigDB: Setting libdir\n");
    }
    const bool isText = value.type == Type::Text || value.type == Type::String;
    // Asked before the lock is taken. A refusal leaves the layers untouched and tells the user
    // why.
    if (layer == ConfigLayer::Config && isText &&
        !RulesAllow("ConfigDB_Set", name, value.text.value_or(""))) {
        Msg_Post(MsgSeverity::Warning);
        return;
    }
    MsgList messages;
    bool fixed = false;
    bool isInFile = false;  // rather than staged
    {
        const ExclLockScope lock(ConfigDBLock());
        Dictionary* global = Layer(ConfigLayer::Global);
        // What the Global layer defines is fixed for everyone, on the staging thread too. The
        // complaint waits until the lock is released.
        fixed = global != nullptr && Dictionary_IsDefined(global, key);
        Dictionary* dict = DefaultLayer(layer);
        if (!fixed && dict != nullptr) {
            DictionarySetEx(dict, value, SectionOf(dict, key, section), key, &messages);
            // On the staging thread the dictionary is the staged one, so nothing is logged until
            // the merge.
            isInFile = dict == Layer(ConfigLayer::Config);
        }
    }
    if (fixed) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.config.badset)The value of %s cannot be redefined.\n",
                          name.c_str());
        return;
    }
    if (isInFile) {
        ConfigDBLogSetting(key, value);
    }
    Post(MsgSeverity::Warning, messages);
}

void ConfigDB_SetFromString(ConfigLayer layer, const std::string& assignment,
                            ConfigReplace replace) {
    // Splits at the first equals sign: "a=1=2" gives "a" and "1=2". Without a sign the whole text
    // is the key and the value is empty, and the two minimums keep substr within the text. The
    // parts serve the rules and the log; the dictionary parses the assignment itself.
    const size_t equals = std::min(assignment.find('='), assignment.size());
    const std::string key = assignment.substr(0, equals);
    const std::string value = assignment.substr(std::min(equals + 1, assignment.size()));
    if (layer == ConfigLayer::Config && !RulesAllow("ConfigDB_SetFromString", key, value)) {
        Msg_Post(MsgSeverity::Warning);
        return;
    }
    MsgList messages;
    {
        const ExclLockScope lock(ConfigDBLock());
        Dictionary* dict = Layer(layer);
        if (dict == nullptr) {
            return;
        }
        if (replace == ConfigReplace::Yes) {
            Dictionary_SetFromString(dict, assignment, &messages);
        } else {
            Dictionary_AddFromString(dict, assignment, &messages);
        }
    }
    if (layer == ConfigLayer::Config) {
        ConfigDBLogSetting(key, DictionaryValue::Text(value.c_str()));
    }
    Post(MsgSeverity::Warning, messages);
}

bool ConfigDB_SetAnyEx(ConfigLayer layer, const std::string& value, const std::string& key) {
    // The rules apply to whichever layer is named. The value then goes straight into that layer,
    // without regard to staging or to what the Global layer fixes.
    if (!RulesAllow("ConfigDB_SetAnyEx", key, value)) {
        Msg_Reset(true);
        return false;
    }
    const DictionaryValue text = DictionaryValue::Text(value.c_str());
    {
        const ExclLockScope lock(ConfigDBLock());
        if (Dictionary* dict = Layer(layer)) {
            Dictionary_Set(dict, text, SectionOf(dict, key, CfgSection::Current), key);
        }
    }
    if (layer == ConfigLayer::Config) {
        ConfigDBLogSetting(key, text);
    }
    return true;
}

bool ConfigDB_SetAny(const std::string& value, const std::string& key) {
    if (!RulesAllow("ConfigDBSetAnyNoLock", key, value)) {
        Msg_Post(MsgSeverity::Warning);
        return false;
    }
    MsgList messages;
    bool changedFile;
    {
        const ExclLockScope lock(ConfigDBLock());
        // Tells whether the file's layer was changed, as a value kept for the run alone isn't
        // logged.
        changedFile = SetWhereItBelongs(value, key, &messages);
    }
    if (changedFile) {
        ConfigDBLogSetting(key, DictionaryValue::Text(value.c_str()));
    }
    // Runs after the lock is released and before the messages are posted, so the parameters are
    // renewed even when setting the value gave a warning.
    ConfigParams_Refresh();
    Post(MsgSeverity::Warning, messages);
    // A message makes this false even though a layer may have taken the value.
    return !MsgList_HasMsg(messages);
}

namespace {

bool UnsetIn(Dictionary* dict, const std::string& key, bool isPrefix) {
    return dict != nullptr && (isPrefix ? Dictionary_UnsetByPrefix(dict, key)
                                        : Dictionary_Unset(dict, DictionaryName(key)));
}

bool HoldsAny(Dictionary* dict, const std::string& key, bool isPrefix) {
    // A single key is looked up directly; a prefix needs a walk over the entries.
    if (dict == nullptr || !isPrefix) {
        return dict != nullptr && !Dictionary_NotSet(dict, DictionaryName(key));
    }
    bool found = false;
    Dictionary_Iterate(
        dict,
        [&](const std::string& name, const std::string&, int) {
            found = strncasecmp(name.c_str(), key.c_str(), key.size()) == 0;
            // Stops at the first match, which also keeps a later entry from overwriting the
            // result.
            return !found;
        },
        false);
    return found;
}

// With the lock held. True when the machine's file has lost an entry.
bool UnsetEverywhere(const std::string& key, bool isPrefix) {
    bool held = false;
    // Goes through all the layers without stopping at the first hit, because a value left in a
    // lower one would answer for the key from then on.
    for (Dictionary* dict : Dictionaries) {
        if (UnsetIn(dict, key, isPrefix)) {
            held |= dict == Layer(ConfigLayer::Config);
        }
    }
    return held;
}

// True when the machine's file loses an entry, or will when the staged changes are merged.
bool Remove(const std::string& key, bool isPrefix) {
    bool held;
    {
        const ExclLockScope lock(ConfigDBLock());
        if (ConfigDBIsStagingThread()) {
            // A value staged earlier for the key has to go as well, or the merge would set it
            // again right after the removal.
            UnsetIn(Layer(ConfigLayer::Staging), key, isPrefix);
            // A dictionary can't express that something is to be absent, so removals are listed
            // beside it and carried out by ConfigDB_MergeStaged.
            ConfigDBGetState().stagedRemovals.push_back({key, isPrefix});
            return HoldsAny(Layer(ConfigLayer::Config), key, isPrefix);
        }
        held = UnsetEverywhere(key, isPrefix);
    }
    if (held) {
        LogRemoval(key, isPrefix);
    }
    return held;
}

}  // namespace

bool ConfigDB_Unset(const char* keyFormat, ...) {
    va_list args;
    va_start(args, keyFormat);
    const FormattedName key(keyFormat, args);
    va_end(args);
    return Remove(std::string(key.Get().text), false);
}

bool ConfigDB_UnsetByPrefix(const char* prefixFormat, ...) {
    va_list args;
    va_start(args, prefixFormat);
    const FormattedName prefix(prefixFormat, args);
    va_end(args);
    return Remove(std::string(prefix.Get().text), true);
}

bool ConfigDB_UnsetInDictionary(ConfigLayer layer, const DictionaryName& key) {
    bool held;
    {
        const ExclLockScope lock(ConfigDBLock());
        held = Layer(layer) != nullptr && Dictionary_Unset(Layer(layer), key);
    }
    // A removal from another layer doesn't touch the machine's file and isn't logged.
    if (held && layer == ConfigLayer::Config) {
        LogRemoval(std::string(key.text), false);
    }
    return held;
}

void ConfigDB_ClearDictionary(ConfigLayer layer) {
    const ExclLockScope lock(ConfigDBLock());
    if (Layer(layer) != nullptr) {
        // The layer stays, now empty, and keeps the name of its file.
        Dictionary_Clear(Layer(layer));
    }
}

// --- Staging ---

void ConfigDB_BeginStaging() {
    const ExclLockScope lock(ConfigDBLock());
    ConfigDBState& state = ConfigDBGetState();
    // There is one Staging layer and one list of removals, so stagings can't be nested or overlap.
    VERIFY(!state.staging);
    state.staging = true;
    // Changes by other threads keep going to their usual layers meanwhile.
    state.stagingThread = std::this_thread::get_id();
    state.stagedRemovals.clear();
    ConfigDBSetLayer(ConfigLayer::Staging, Dictionary_Create(), "");
}

DictionaryPtr ConfigDB_EndStaging() {
    const ExclLockScope lock(ConfigDBLock());
    ConfigDBState& state = ConfigDBGetState();
    VERIFY(state.staging);
    state.staging = false;
    // The caller owns the staged values now and may merge or drop them. The removals stay in the
    // state until a merge takes them or the next staging clears them.
    return DictionaryPtr(std::exchange(Layer(ConfigLayer::Staging), nullptr));
}

bool ConfigDB_MergeStaged(Dictionary* staged, ConfigPersistent persistent) {
    // Everything is checked before anything is changed, so one refused entry leaves the
    // configuration as it was. The walk goes on after a refusal, and each refused entry gets its
    // line in the log.
    bool allowed = true;
    Dictionary_Iterate(
        staged,
        [&allowed](const std::string& name, const std::string& text, int) {
            allowed &= RulesAllow("ConfigDBValidateCB", name, text);
            return true;
        },
        false);
    if (!allowed) {
        Msg_Reset(true);
        return false;
    }
    const ConfigLayer layer =
        persistent == ConfigPersistent::Yes ? ConfigLayer::Config : ConfigLayer::Recording;
    std::vector<ConfigDBState::Removal> removals;
    {
        const ExclLockScope lock(ConfigDBLock());
        // Taken out of the state, so that another merge doesn't repeat them.
        removals = std::exchange(ConfigDBGetState().stagedRemovals, {});
        // The condition does the work: it carries out each removal and then drops from the list
        // those that the file didn't feel, which leaves the ones to log.
        std::erase_if(removals, [](const ConfigDBState::Removal& removal) {
            return !UnsetEverywhere(removal.key, removal.isPrefix);
        });
        if (Layer(layer) != nullptr) {
            // After the removals, so that a key which was unset and then set again ends up with
            // its new value. The lock is held across both, and no other thread sees the key
            // missing in between.
            Dictionary_CopySet(staged, Layer(layer));
        }
    }
    for (const auto& [key, isPrefix] : removals) {
        LogRemoval(key, isPrefix);
    }
    // Values merged into the Recording layer don't change the machine's file and aren't logged.
    if (layer == ConfigLayer::Config) {
        Dictionary_Iterate(
            staged,
            [](const std::string& name, const std::string& text, int) {
                ConfigDBLogSetting(name, DictionaryValue::Text(text.c_str()));
                return true;
            },
            false);
    }
    return true;
}

// --- Iteration ---

int ConfigDB_Iterate(const DictionaryVisitor& visitor) {
    return Dictionary_Iterate(CopyLayers(kEffective).get(), visitor, false);
}

int ConfigDB_IterateDictionary(const DictionaryVisitor& visitor, ConfigLayer layer) {
    {
        const ExclLockScope lock(ConfigDBLock());
        // The staging thread sees its staged values whatever layer it names. The lock is released
        // again before CopyLayers takes it.
        layer = ConfigDBIsStagingThread() ? ConfigLayer::Staging : layer;
    }
    return Dictionary_Iterate(CopyLayers({layer}).get(), visitor, false);
}

void ConfigDB_IterateLayers(const ConfigLayerVisitor& visitor) {
    bool goOn = true;
    for (int index = 0; index < kConfigLayers && goOn; index++) {
        // Each layer is copied when its turn comes, so a visitor's change to a later layer shows
        // up in the same walk.
        const DictionaryPtr copy = CopyLayers({ConfigLayer{index}});
        std::string file;
        {
            const ExclLockScope lock(ConfigDBLock());
            // Copied under the lock, because the string is deleted when the layer is replaced.
            file = DictionaryFiles[index] != nullptr ? *DictionaryFiles[index] : "";
        }
        Dictionary_Iterate(
            copy.get(),
            [&](const std::string& name, const std::string& text, int entry) {
                // Returning false ends the walk of this layer, and the outer loop reads the same
                // flag to leave out the remaining ones.
                goOn = visitor(name, text, file, entry);
                return goOn;
            },
            false);
    }
}

// --- Typed accessors: one definition for each type and section ---

#define GETTER(Name, Type, Default, section, make, result)                             \
    Type ConfigDB_Get##Name(Default defaultValue, const char* keyFormat, ...) {        \
        va_list args;                                                                  \
        va_start(args, keyFormat);                                                     \
        const FormattedName key(keyFormat, args);                                      \
        va_end(args);                                                                  \
        const DictionaryValue value =                                                  \
            ConfigDB_Get(make(defaultValue), ConfigLayer::Config, key.Get(), section); \
        return result;                                                                 \
    }
// The value comes first and the key's format after it, as the format has to be the last named
// parameter before its arguments. An empty make, as for Typed, leaves just the parenthesized
// value, which is a DictionaryValue already.
#define SETTER(Name, Type, section, make)                                      \
    void ConfigDB_Set##Name(Type newValue, const char* keyFormat, ...) {       \
        va_list args;                                                          \
        va_start(args, keyFormat);                                             \
        const FormattedName key(keyFormat, args);                              \
        va_end(args);                                                          \
        ConfigDB_Set(make(newValue), ConfigLayer::Config, key.Get(), section); \
    }
// Makes six functions from one row: for Bool these are GetBool, GetBoolPlain and GetBoolEncrypted,
// and the three setters to match. The setters take the type of the default, so a String is set
// from a const char* though its getter returns an optional string.
#define SECTIONED(Name, Type, Default, make, result)                            \
    GETTER(Name, Type, Default, CfgSection::Current, make, result)              \
    GETTER(Name##Plain, Type, Default, CfgSection::Plain, make, result)         \
    GETTER(Name##Encrypted, Type, Default, CfgSection::Encrypted, make, result) \
    SETTER(Name, Default, CfgSection::Current, make)                            \
    SETTER(Name##Plain, Default, CfgSection::Plain, make)                       \
    SETTER(Name##Encrypted, Default, CfgSection::Encrypted, make)

// The last argument is pasted into the getter and refers to its local variable named value.
SECTIONED(Bool, bool, bool, DictionaryValue::Bool, value.number != 0)
SECTIONED(Int32, int32_t, int32_t, DictionaryValue::Int32, static_cast<int32_t>(value.number))
SECTIONED(String, std::optional<std::string>, const char*, DictionaryValue::String, value.text)
GETTER(Int64, int64_t, int64_t, CfgSection::Current, DictionaryValue::Int64, value.number)
SETTER(Int64, int64_t, CfgSection::Current, DictionaryValue::Int64)
GETTER(Double, double, double, CfgSection::Current, DictionaryValue::Double, value.real)
SETTER(Double, double, CfgSection::Current, DictionaryValue::Double)
GETTER(TriState, int32_t, int32_t, CfgSection::Current, DictionaryValue::TriState,
       static_cast<int32_t>(value.number))
SETTER(Text, const char*, CfgSection::Current, DictionaryValue::Text)
SETTER(Typed, const DictionaryValue&, CfgSection::Current, )
