// The fixture of tests on whole disks.
#include "lib/disklib/testing/testDisks.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "lib/disklib/create/childDisk.h"
#include "lib/misc/testing/testShell.h"

// GoogleTest makes a new fixture for each test, so the library runs for the length of one test.
DiskTest::DiskTest(const std::filesystem::path& parent) : directory_(parent) {
    EXPECT_TRUE(DiskLib_Init());
}
// Members are destroyed after this body, so the library stops while the directory still exists.
DiskTest::~DiskTest() { DiskLib_Exit(); }

// The ring as it stands at this call decides on encryption, so `UseKey` has to come first.
void DiskTest::Create(const std::string& name, const DiskLibLayout& layout, uint64_t capacity) {
    EXPECT_EQ(DiskLib_Create({.path = Path(name),
                              .capacity = capacity,
                              .layout = layout,
                              .adapterType = DISKLIB_ADAPTER_BUSLOGIC,
                              .crypto = {.enabled = !ring_.entries.empty(), .keyRing = ring_}}),
              DISKLIB_SUCCESS)
        << name;
}

void DiskTest::CreateChild(const std::string& parent, const std::string& name) {
    // The parent stays open until the end of the method, because both calls below work on its
    // handle.
    const TestDisk disk = Open(parent, kReadOnly);
    DiskLibCreateParam param;
    EXPECT_EQ(DiskLib_InitChildCreateParam(disk.get(), Path(name), &param), DISKLIB_SUCCESS);
    // Set after the call that fills the parameters, so that the child's encryption follows
    // `ring_`.
    param.crypto = {.enabled = !ring_.entries.empty(), .keyRing = ring_};
    EXPECT_EQ(DiskLib_CreateChild(disk.get(), param), DISKLIB_SUCCESS) << name;
}

TestDisk DiskTest::Open(const std::string& name, uint32_t flags) {
    DiskLibHandle* disk;
    EXPECT_EQ(DiskLib_Open(Path(name), flags, &ring_, &disk), DISKLIB_SUCCESS) << name;
    return TestDisk(disk);
}

// A disk that opens is closed at once, so success means that both the opening and the closing
// worked.
DiskLibError DiskTest::OpenResult(const std::string& name, uint32_t flags) {
    DiskLibHandle* disk;
    const DiskLibError error = DiskLib_Open(Path(name), flags, &ring_, &disk);
    return DiskLib_Failed(error) ? error : DiskLib_Close(disk);
}

void DiskTest::Scribble(DiskLibHandle* disk, DiskImage* image, uint32_t seed, int writes) {
    constexpr uint64_t kLongestRun = 200;
    DiskLibInfo info;
    ASSERT_EQ(DiskLib_GetInfo(disk, &info), DISKLIB_SUCCESS);
    // Earlier contents are kept and new bytes are zero, so several calls can build up one image,
    // and sectors not yet written are expected to read as zeros.
    image->resize(info.capacity * DISKLIB_SECTOR_SIZE);
    std::mt19937 random(seed);
    for (int i = 0; i < writes; i++) {
        const uint64_t start = random() % info.capacity;
        // The run stays on the disk: with 2048 sectors and a start of 2000 it has 1 to 48 sectors.
        const uint64_t count = 1 + random() % std::min(kLongestRun, info.capacity - start);
        uint8_t* data = image->data() + start * DISKLIB_SECTOR_SIZE;
        // Runs 3, 7 and so on start from zero, which multiplying leaves at zero. The others start
        // from an odd number, which an odd multiplier keeps odd, so the state never falls to zero.
        uint32_t state = i % 4 == 3 ? 0 : random() | 1;
        for (uint8_t* byte = data; byte < data + count * DISKLIB_SECTOR_SIZE; byte++) {
            state *= 69069;
            *byte = static_cast<uint8_t>(state >> 24);
        }
        ASSERT_EQ(DiskLib_Write(disk, start, count, data), DISKLIB_SUCCESS);
    }
}

void DiskTest::Scribble(const std::string& name, DiskImage* image, uint32_t seed, int writes) {
    TestDisk disk = Open(name);
    Scribble(disk.get(), image, seed, writes);
    // Closing by hand lets the result be checked; `release` keeps the deleter from getting the
    // same handle.
    EXPECT_EQ(DiskLib_Close(disk.release()), DISKLIB_SUCCESS);
}

testing::AssertionResult DiskTest::Holds(DiskLibHandle* disk, const DiskImage& image) {
    DiskLibInfo info;
    // The sizes must agree before the read below, as its buffer has the size of the image but is
    // filled with the disk's whole capacity.
    if (DiskLib_Failed(DiskLib_GetInfo(disk, &info)) ||
        info.capacity * DISKLIB_SECTOR_SIZE != image.size()) {
        return testing::AssertionFailure() << "the capacity is " << info.capacity;
    }
    DiskImage read(image.size());
    const DiskLibError error = DiskLib_Read(disk, 0, info.capacity, read.data());
    if (DiskLib_Failed(error)) {
        return testing::AssertionFailure() << "read: " << DiskLib_Err2String(error);
    }
    // The offset of the first differing byte gives the sector: with sectors of 512 bytes, byte
    // 1030 is in sector 2.
    if (read != image) {
        return testing::AssertionFailure()
               << "differs in sector "
               << (std::ranges::mismatch(read, image).in1 - read.begin()) / DISKLIB_SECTOR_SIZE;
    }
    return testing::AssertionSuccess();
}

testing::AssertionResult DiskTest::Holds(const std::string& name, const DiskImage& image) {
    DiskLibHandle* disk;
    const DiskLibError error = DiskLib_Open(Path(name), kReadOnly | OPEN_REPAIR, &ring_, &disk);
    if (DiskLib_Failed(error)) {
        return testing::AssertionFailure() << name << ": " << DiskLib_Err2String(error);
    }
    // The temporary `TestDisk` lives until the end of the statement, so the disk is open during
    // the comparison.
    return Holds(TestDisk(disk).get(), image) << " of " << name;
}

KeySafeUserRing DiskTest::NewRing(const char* cipherName) {
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> key;
    EXPECT_EQ(CryptoCipher_FromString(cipherName, &cipher), CryptoError::Success);
    EXPECT_EQ(CryptoKey_Generate(cipher, &key), CryptoError::Success);
    KeySafeUserRing ring;
    KeySafeUserRing_AddKey(&ring, std::move(key));
    return ring;
}

// Replaces the whole ring, so later calls on disks no longer offer a key that was used before.
void DiskTest::UseKey(const char* cipher) { ring_ = NewRing(cipher); }

// A missing file gives an empty string, just as an empty one does.
std::string DiskTest::ReadFile(const std::string& name) const {
    std::ostringstream bytes;
    bytes << std::ifstream(Path(name)).rdbuf();
    return bytes.str();
}

void DiskTest::WriteFile(const std::string& name, std::string_view bytes) const {
    // Names may have subdirectories, which `Restore` has deleted by the time it writes the files
    // again.
    std::filesystem::create_directories(std::filesystem::path(Path(name)).parent_path());
    std::ofstream(Path(name)) << bytes;
}

std::set<std::string> DiskTest::Files() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory_.Path())) {
        // A lock that a failed call has left is no part of any disk.
        if (entry.is_regular_file() && entry.path().parent_path().extension() != ".lck") {
            // The names are relative to the directory, so they fit `Path`, `ReadFile` and
            // `WriteFile`.
            names.insert(entry.path().lexically_relative(directory_.Path()));
        }
    }
    return names;
}

DiskTest::Snapshot DiskTest::TakeSnapshot() const {
    Snapshot snapshot;
    for (const std::string& name : Files()) {
        snapshot[name] = ReadFile(name);
    }
    return snapshot;
}

// Starts from an empty directory, so files made since the snapshot vanish, as do the locks that
// `Files` passes over.
void DiskTest::Restore(const Snapshot& snapshot) const {
    std::filesystem::remove_all(directory_.Path());
    std::filesystem::create_directory(directory_.Path());
    for (const auto& [name, bytes] : snapshot) {
        WriteFile(name, bytes);
    }
}

std::string DiskTest::Shell(const std::string& command) const {
    // The parentheses make the redirection cover the whole command, even one with several parts. A
    // `cd` that fails also ends in "FAILED".
    const std::string line = "cd " + directory_.Path() + " && PATH=$PATH:/usr/sbin && (" + command +
                             ") 2>&1 || echo FAILED";
    return TestShell_Run(line).output;
}

// A program that is found gives its full path. Neither "FAILED" nor the bare name of a shell
// builtin starts with a slash.
bool DiskTest::HasProgram(const std::string& name) const {
    return Shell("command -v " + name).starts_with('/');
}
