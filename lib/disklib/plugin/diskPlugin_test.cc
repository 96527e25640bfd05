// Disks that a plug-in serves. The library that is loaded only has the entry point, which the test
// points at records of its own.
#include "lib/disklib/plugin/diskPlugin.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cstring>
#include <thread>

#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/diskPath.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/mirraneMsg/jolError.h"

namespace {

// One disk in memory.
struct Served {
    DiskLibPluginDiskInfo info = {.capacity = 2048, .contentID = 7};
    DiskImage data = DiskImage(2048 * 512);
    std::map<std::string, std::string> db;
    uint64_t answer = JOL_OK;  // of requests; JOL_ASYNC completes them on another thread
    int inits = 0, exits = 0, opens = 0;
    std::vector<std::jthread> threads;
} served;

uint64_t Tell(const std::string& bytes, char* buffer, size_t* needed) {
    if (buffer == nullptr) {
        *needed = bytes.size() + 1;
        return JOL_E_BUFFER_TOOSMALL;
    }
    memcpy(buffer, bytes.c_str(), bytes.size() + 1);
    return JOL_OK;
}

uint64_t Transfer(DiskLibPluginDiskInfo*, uint8_t read, uint64_t start, uint64_t count,
                  void* buffer, DiskLibPluginDoneFn done, void* data) {
    const auto move = [=] {
        uint8_t* const sectors = &served.data[start * 512];
        memcpy(read ? buffer : sectors, read ? sectors : buffer, count * 512);
    };
    if (served.answer == JOL_ASYNC) {
        served.threads.emplace_back([=] {
            move();
            done(data, JOL_OK);
        });
    } else if (served.answer == JOL_OK) {
        move();
    }
    return served.answer;
}

const DiskLibPlugin kMemory = {
    .version = 1,
    .name = "memory",
    .init = [](DiskLibPluginLogFn, DiskLibPluginLogFn, DiskLibPluginLogFn) -> uint64_t {
        return served.inits++;
    },
    .exit = [] { served.exits++; },
    .open = [](const char* rest, uint32_t, DiskLibPluginDiskInfo** handle) -> uint64_t {
        *handle = &served.info;
        served.opens += rest[0] != '\0';
        return rest[0] != '\0' ? JOL_OK : JOL_E_FILE_NOT_FOUND;
    },
    .close = [](DiskLibPluginDiskInfo*) -> uint64_t { return --served.opens; },
    .io = Transfer,
    .describe = [](const char*, char* buffer, size_t,
                   size_t* needed) { return Tell("hidden", buffer, needed); },
    .listNames =
        [](DiskLibPluginDiskInfo*, char* buffer, size_t, size_t* needed) {
            std::string names;
            for (const auto& entry : served.db) {
                names += entry.first + '\0';
            }
            return Tell(names, buffer, needed);
        },
    .dbGet = [](DiskLibPluginDiskInfo*, const char* name, char* buffer, size_t,
                size_t* needed) -> uint64_t {
        return served.db.contains(name) ? Tell(served.db[name], buffer, needed)
                                        : JOL_E_DISK_KEY_NOTFOUND;
    },
    .dbSet = [](DiskLibPluginDiskInfo*, const char* name, const char* value) -> uint64_t {
        served.db[name] = value;
        return JOL_OK;
    },
    .setGeometry = [](DiskLibPluginDiskInfo*, uint32_t, DiskLibPluginGeometry geometry,
                      DiskLibPluginGeometry) -> uint64_t {
        return geometry.heads <= 16 ? JOL_OK : JOL_E_INVALID_ARG;
    },
};

DiskLibPlugin Variant(const char* name, uint32_t version, int32_t enable, uint32_t type) {
    return {version, enable,       type,          name,       nullptr,
            nullptr, kMemory.open, kMemory.close, kMemory.io, kMemory.describe};
}

class DiskPluginTest : public DiskTest {
  protected:
    void SetUp() override {
        served = {};
        if (geteuid() != 0) {
            GTEST_SKIP() << "only root's libraries are loaded";
        }
        WriteFile("entry.c", "void* " DISKLIB_PLUGIN_ENTRY_POINT ";");
        if (Shell("cc -shared -fPIC -o entry.so entry.c") != "") {
            GTEST_SKIP() << "no C compiler to build the library with";
        }
        library_ = dlopen(Path("entry.so").c_str(), RTLD_NOW);
        *static_cast<const void**>(dlsym(library_, DISKLIB_PLUGIN_ENTRY_POINT)) = records_;
        ASSERT_EQ(DiskLib_LoadPlugins(directory_.Path()), DISKLIB_SUCCESS);
    }
    void TearDown() override {
        DiskLibPlugin_Exit();
        if (library_ != nullptr) {
            dlclose(library_);
            EXPECT_EQ(std::tie(served.inits, served.exits, served.opens), std::tuple(1, 1, 0));
            EXPECT_EQ(dlopen(Path("entry.so").c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
        }
    }

    static TestDisk OpenServed() {
        DiskLibHandle* disk;
        EXPECT_EQ(DiskLib_Open("memory://user@host:secret", kReadWrite, nullptr, &disk),
                  DISKLIB_SUCCESS);
        return TestDisk(disk);
    }

    void* library_ = nullptr;
    const DiskLibPlugin others_[5] = {Variant("newer", 2, 0, 0), Variant("off", 1, -1, 0),
                                      Variant("odd", 1, 0, 3), Variant("nas", 1, 0, 1),
                                      Variant(nullptr, 1, 0, 0)};
    const DiskLibPlugin* const records_[8] = {others_,     others_ + 1, others_ + 2, others_ + 3,
                                              others_ + 4, &kMemory,    &kMemory};
};

TEST_F(DiskPluginTest, OnlyFitRecordsServePaths) {
    EXPECT_EQ(DiskLib_ListTransportModes(), "file:nbdssl:nbd:memory");
    EXPECT_EQ(DiskLib_LoadPlugins(Path("entry.c")), DISKLIB_INVAL);
    EXPECT_EQ(DiskLibPathForLog("memory://secret"), "memory://hidden");
    DiskLibHandle* disk;
    EXPECT_EQ(DiskLib_Open("nas://x", kReadWrite, nullptr, &disk), DISKLIB_FILENOTFOUND);
    EXPECT_EQ(DiskLib_Open("memory://", kReadWrite, nullptr, &disk),
              DiskLib_MakeErrorFromPlugin(JOL_E_FILE_NOT_FOUND));
}

TEST_F(DiskPluginTest, RequestsCompleteNowOrLater) {
    const TestDisk disk = OpenServed();
    DiskImage image = served.data;
    for (const uint64_t answer : {JOL_OK, JOL_ASYNC}) {
        served.answer = answer;
        Scribble(disk.get(), &image, answer);
        EXPECT_EQ(served.data, image);
        DiskImage halves(1024);
        iovec entries[] = {{&halves[512], 512}, {&halves[0], 512}};
        const IOVector request = {10, 2, 1024, 2, true, entries};
        served.data[11 * 512] = image[11 * 512] = 'x';
        EXPECT_EQ(DiskLib_RWv(disk.get(), &request), DISKLIB_SUCCESS);
        EXPECT_EQ(halves[0], 'x');
    }
    served.answer = JOL_E_OUT_OF_MEMORY;
    EXPECT_EQ(DiskLib_Read(disk.get(), 0, 1, image.data()),
              DiskLib_MakeErrorFromPlugin(JOL_E_OUT_OF_MEMORY));
}

TEST_F(DiskPluginTest, TheDatabaseIsSharedWithThePlugin) {
    const TestDisk disk = OpenServed();
    const auto get = [&](const char* name) {
        std::optional<std::string> value;
        EXPECT_EQ(DiskLib_DBGetStrict(disk.get(), name, &value), DISKLIB_SUCCESS);
        return value;
    };
    EXPECT_EQ(get("geometry.biosCylinders"), "4");
    EXPECT_EQ(get("colour"), std::nullopt);
    EXPECT_EQ(DiskLib_DBSet(disk.get(), "colour", "red"), DISKLIB_SUCCESS);
    EXPECT_EQ(get("colour"), "red");
    EXPECT_EQ(DiskLib_DBListNames(disk.get()).back(), "colour");
    EXPECT_EQ(DiskLib_DBSet(disk.get(), "geometry.heads", "4"), DISKLIB_SUCCESS);
    EXPECT_EQ(DiskLib_DBSet(disk.get(), "geometry.heads", "99"),
              DiskLib_MakeErrorFromPlugin(JOL_E_INVALID_ARG));
    EXPECT_EQ(get("geometry.heads"), "4");
}

}  // namespace
