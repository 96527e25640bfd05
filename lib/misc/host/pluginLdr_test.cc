/*
 * Compiles a small plug-in with the host's compiler and loads it through the public functions from
 * a temporary installation directory. The plug-in appends each event to the environment variable
 * PLUGIN_NOTES, which can still be read after its library is closed and so shows the order of
 * start and clean-ups. Tests that load it need root, while the one for names runs for any user.
 */
#include "lib/misc/host/pluginLdr.h"

#include "lib/config/preference.h"
#include "lib/misc/host/pluginLdrApi.h"
#include "lib/user/msgList.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

// The temporary installation directory. SetUpTestSuite has to set it before the loader asks for a
// path.
std::string library;

// Tells the test through the environment what happens to it.
constexpr char PLUGIN[] = R"(
#include <stdlib.h>
#include <string.h>
#include "lib/misc/host/pluginLdrApi.h"

static const void* loaderApi;
static const void* hostTable;
static const void* LookUp(const char* id) {
    return strcmp(id, "api") == 0 ? loaderApi : strcmp(id, "host") == 0 ? hostTable : nullptr;
}
static void Note(const char* what) {
    char text[64];
    strcpy(text, getenv("PLUGIN_NOTES"));
    setenv("PLUGIN_NOTES", strcat(text, what), 1);
}
static void First() { Note(" first"); }
static void Second() { Note(" second"); }

static void Connect(PluginLdr* loader, PluginLdr_HostLookupFn lookup) {
    loaderApi = lookup(loader, PLUGIN_LDR_API_ID);
    hostTable = lookup(loader, PLUGIN_LDR_API_ID "1");
    const PluginLdrApi* api = static_cast<const PluginLdrApi*>(loaderApi);
    api->registerCleanup(loader, First);
    api->registerCleanup(loader, Second);
    if (api->dlsym(loader, "Start") != nullptr) {
        Note("started");
    }
}
extern "C" const void* (*Start(PluginLdr* loader, PluginLdr_HostLookupFn lookup))(const char*) {
    Connect(loader, lookup);
    return LookUp;
}
extern "C" const void* (*Refuse(PluginLdr* loader, PluginLdr_HostLookupFn lookup))(const char*) {
    Connect(loader, lookup);
    return nullptr;
}
)";

}  // namespace

// Sends the loader to the temporary directory. It stands outside the unnamed namespace because the
// loader has to link to it.
std::optional<std::string> Preference_GetPathName(const char*, const char*) { return library; }

namespace {

class PluginLdrTest : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        // The process id keeps test runs at the same time out of each other's files.
        library = testing::TempDir() + "pluginLdr_test." + std::to_string(getpid());
        std::filesystem::create_directories(library + "/plugin64/sub");
        const std::string source = library + "/plugin.cc";
        std::ofstream(source) << PLUGIN;
        // The name has a slash, an underscore and a digit, so loading it also tries those
        // permitted characters.
        const std::string compile = "c++ -shared -fPIC -I " QEV_SOURCE_DIR " -o " + library +
                                    "/plugin64/sub/good_1.so " + source;
        ASSERT_EQ(system(compile.c_str()), 0);
        // Its name resolves because the file exists, but opening it as a library fails.
        std::ofstream(library + "/plugin64/bad.so") << "no library";
    }
    static void TearDownTestSuite() { std::filesystem::remove_all(library); }
    void SetUp() override { setenv("PLUGIN_NOTES", "", 1); }
};

TEST_F(PluginLdrTest, PluginAndProcessFindEachOthersTables) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root's libraries are loaded";
    }
    // Static, so that the lambda can use it without a capture: only such a lambda converts to the
    // plain function pointer that PluginLdr_Load takes.
    static const int table = 0;
    MsgList messages;
    PluginLdr_Ptr loader = PluginLdr_Load(
        "sub/good_1.so", "Start",
        [](const char* id) -> const void* {
            // The added "1" makes the identifier differ from the loader's own, so the lookup gets
            // as far as this function.
            return std::string(id) == PLUGIN_LDR_API_ID "1" ? &table : nullptr;
        },
        &messages);
    ASSERT_NE(loader, nullptr) << MsgList_ToString(messages);
    EXPECT_NE(PluginLdr_GetInterface(loader.get(), "api"), nullptr);
    EXPECT_EQ(PluginLdr_GetInterface(loader.get(), "host"), &table);
    EXPECT_EQ(PluginLdr_GetInterface(loader.get(), "other"), nullptr);
    EXPECT_EQ(PluginLdr_GetInterface(loader.get(), nullptr), nullptr);
    EXPECT_EQ(PluginLdr_GetInterface(nullptr, "api"), nullptr);
    // The note is written only if the plug-in found its own "Start" through the loader's table, so
    // symbols can be looked up while the entry point still runs.
    EXPECT_STREQ(getenv("PLUGIN_NOTES"), "started");
    loader.reset();
    EXPECT_STREQ(getenv("PLUGIN_NOTES"), "started second first");
}

TEST_F(PluginLdrTest, FailuresAreExplainedAndCleanedUp) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root's libraries are loaded";
    }
    const struct {
        const char* name;
        const char* entry;
        const char* message;
        const char* notes;
    } cases[] = {
        {"sub/good_1.so", "Refuse",
         "Unable to initialize plugin 'sub/good_1.so' with entry point 'Refuse'.\n",
         "started second first"},
        {"sub/good_1.so", "Missing", "Plugin 'sub/good_1.so' does not export symbol 'Missing'.\n",
         ""},
        {"missing.so", "Start", "Unable to load plugin 'missing.so' from '<null>'.\n", ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.message);
        // Clears the notes of the row before, since the fixture calls this only once for the whole
        // test.
        SetUp();
        MsgList messages;
        EXPECT_EQ(PluginLdr_LoadShared(row.name, row.entry, nullptr, &messages), nullptr);
        EXPECT_EQ(MsgList_ToString(messages), row.message);
        EXPECT_STREQ(getenv("PLUGIN_NOTES"), row.notes);
        // The same failure without a message list, which has to be accepted too.
        EXPECT_EQ(PluginLdr_Load(row.name, row.entry, nullptr, nullptr), nullptr);
    }
    EXPECT_EQ(PluginLdr_Load("bad.so", "Start", nullptr, nullptr), nullptr);
}

TEST_F(PluginLdrTest, NamesStayInsideTheDirectory) {
    // Both files exist, so an empty result for them comes from the check of the name and not from
    // a missing file.
    std::ofstream(library + "/outside.so");
    std::ofstream(library + "/plugin64/bad.so.1");
    // The first name fails as an absolute path, the second and fourth at the first dot of "..",
    // the third at its second dot and the last at the space.
    for (const char* name : {"/bin/sh", "../outside.so", "bad.so.1", "sub/../bad.so", "bad so"}) {
        EXPECT_EQ(PluginLdr_GetPluginPath(name), std::nullopt) << name;
    }
    // Finding the path needs only an existing file, not a library that can be loaded.
    EXPECT_TRUE(PluginLdr_GetPluginPath("bad.so"));
}

}  // namespace
