// The object library with its three back-ends, on real files.
#include "lib/objlib/objLib.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>
#include <random>

#include "lib/file/file.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/objlib/objDesc.h"
#include "lib/objlib/objLibBackend.h"

namespace {

using Bytes = std::vector<uint8_t>;
constexpr uint32_t kReadWrite = FIO_READ | FIO_WRITE;

// Each call generates a new key, so what was encrypted with one ring can't be opened with another.
// OpensThatAreRefused builds on that.
KeySafeUserRing NewRing() {
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> key;
    EXPECT_EQ(CryptoCipher_FromString("AES-256", &cipher), CryptoError::Success);
    EXPECT_EQ(CryptoKey_Generate(cipher, &key), CryptoError::Success);
    KeySafeUserRing ring;
    KeySafeUserRing_AddKey(&ring, std::move(key));
    return ring;
}

// Reads the file past the object library, so an encrypted one shows its stored bytes. A file that
// can't be opened gives an empty string.
std::string FileText(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Gives each test its own directory, key ring and library start. TearDown expects ObjLib_Exit to
// succeed, so a test that shuts the library down has to start it again before it ends.
class ObjLibTest : public testing::Test {
  protected:
    void SetUp() override { ASSERT_TRUE(ObjLib_Init()); }
    void TearDown() override { EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS); }

    // A ring would turn a plain file into an encrypted one, so OBJTYPE_FILE must go without. The
    // pointer is to the fixture's member and is good for the whole test.
    const KeySafeUserRing* RingFor(ObjLibType type) {
        return type == OBJTYPE_FILE ? nullptr : &ring;
    }
    ObjLibCreateParams Params(ObjLibType type, const std::string& name) {
        return {.path = directory.Path(name),
                .extParams = {.type = type, .keyRing = RingFor(type)}};
    }
    std::string Uri(ObjLibType type, const std::string& name) {
        return (type == OBJTYPE_FILE ? "" : ObjLib_GetURIPrefix(type)) + directory.Path(name);
    }
    OwnedObject Open(ObjLibType type, const std::string& name) {
        OwnedObject object;
        // EXPECT and not ASSERT, which can't be used in a function that returns a value. The test
        // goes on after a failure.
        EXPECT_EQ(
            ObjLib_Open({.path = Uri(type, name), .flags = kReadWrite, .keyRing = RingFor(type)},
                        object.Out()),
            OBJLIB_SUCCESS);
        return object;
    }
    // ObjLib_Create gives no handle, so the new object is opened in a second step.
    OwnedObject Create(ObjLibType type, const std::string& name) {
        ObjLibCreateParams params = Params(type, name);
        EXPECT_EQ(ObjLib_Create(&params), OBJLIB_SUCCESS);
        return Open(type, name);
    }
    static Bytes Contents(const OwnedObject& object) {
        uint64_t size;
        EXPECT_EQ(ObjLib_GetSize(object.Get(), &size), OBJLIB_SUCCESS);
        Bytes bytes(size);
        // An empty vector may have no memory to point at, so nothing is read from an empty object.
        EXPECT_EQ(size == 0 ? OBJLIB_SUCCESS : ObjLib_Read(object.Get(), bytes.data(), size, 0),
                  OBJLIB_SUCCESS);
        return bytes;
    }

    TestDirectory directory;
    KeySafeUserRing ring = NewRing();
};

// Runs the same kind of random writes, truncations and reopenings on an object and on a byte
// vector, and compares the two in full after each step. Then it looks at the end of the object,
// the bytes on disk and a copy.
TEST_F(ObjLibTest, EveryBackendKeepsWhatAnArrayKeeps) {
    for (const ObjLibType type : {OBJTYPE_FILE, OBJTYPE_ENCFILE, OBJTYPE_ENCOBJ}) {
        const std::string name = ObjLib_GetObjTypeName(type);
        SCOPED_TRACE(name);
        // The type is the seed, so a failing step comes back at the same place in the next run.
        std::mt19937 random(type);
        OwnedObject object = Create(type, name);
        Bytes model;
        for (int step = 0; step < 150; step++) {
            // Every third step starts on a multiple of 4096, the others anywhere below 20000. For
            // 10000, the division gives 2 and the offset becomes 8192.
            const size_t offset =
                random() % 20000 / (step % 3 == 0 ? 4096 : 1) * (step % 3 == 0 ? 4096 : 1);
            // The new size may lie above the old one; resize() then appends zeros, and the object
            // has to read the same.
            if (random() % 6 == 0) {
                ASSERT_EQ(ObjLib_Truncate(object.Get(), offset), OBJLIB_SUCCESS);
                model.resize(offset);
            } else if (random() % 10 == 0) {
                // Closing and opening again in the middle shows that contents and size don't
                // depend on the open handle.
                ASSERT_EQ(object.Close(), OBJLIB_SUCCESS);
                object = Open(type, name);
            } else {
                // Between 1 and 9000 bytes of one letter, which changes with the step, so that
                // leftovers of the step before stand out.
                const Bytes data(1 + random() % 9000, 'a' + step % 26);
                ASSERT_EQ(ObjLib_Write(object.Get(), data.data(), data.size(), offset),
                          OBJLIB_SUCCESS);
                // A write behind the end leaves a gap that reads as zeros: 10 bytes written at
                // offset 100 of an empty object make 110, the first 100 of them zero.
                model.resize(std::max(model.size(), offset + data.size()));
                std::ranges::copy(data, &model[offset]);
            }
            ASSERT_EQ(Contents(object), model) << "step " << step;
        }
        uint8_t beyond[2];
        // One byte is left at this offset and two are asked for. The subtraction needs a model
        // that isn't empty after the last step.
        EXPECT_EQ(ObjLib_Read(object.Get(), beyond, 2, model.size() - 1), OBJLIB_READ_EOF);

        const std::string secret = "nobody else is to read this";
        ASSERT_EQ(ObjLib_Write(object.Get(), secret.data(), secret.size(), 5), OBJLIB_SUCCESS);
        ASSERT_EQ(ObjLib_Sync(object.Get()), OBJLIB_SUCCESS);
        // Found in the plain file and in neither of the encrypted ones. The sync before it
        // matters, as FileText reads the file and not the object.
        EXPECT_EQ(FileText(directory.Path(name)).find(secret) != std::string::npos,
                  type == OBJTYPE_FILE);

        ObjLibCreateParams copy = Params(type, name + ".copy");
        ASSERT_EQ(ObjLib_Copy(object.Get(), &copy), OBJLIB_SUCCESS);
        // Compared with the object and not with the model, which lacks the secret written above.
        EXPECT_EQ(Contents(Open(type, name + ".copy")), Contents(object));
        EXPECT_EQ(ObjLib_Unlink(Uri(type, name + ".copy")), OBJLIB_SUCCESS);
        EXPECT_FALSE(File_Exists(directory.Path(name + ".copy")));
    }
}

// However a request ends, ObjLib_Queue answers OBJLIB_PENDING and the outcome reaches the
// completion alone, even for a handle that was never given out.
TEST_F(ObjLibTest, ACompletionRunsExactlyOnceWhoeverRefuses) {
    const OwnedObject file = Create(OBJTYPE_FILE, "file");
    const OwnedObject encrypted = Create(OBJTYPE_ENCFILE, "encrypted");
    // `result` is what the completion is to receive. The rows depend on their order: the read
    // finds the file empty only because it comes before the write of 4 bytes.
    const struct {
        ObjLibHandle handle;
        bool write;
        uint64_t size;
        ObjLibError result;
    } cases[] = {
        {file.Get(), false, 4, OBJLIB_READ_EOF},
        {file.Get(), true, 4, OBJLIB_SUCCESS},
        {file.Get(), true, AIO_MAX_SIZE + 1, ObjLib_MakeErrnoError(EINVAL)},
        {encrypted.Get(), true, 4, OBJLIB_INVALID},
        {999, true, 4, OBJLIB_INVALID},
    };
    for (const auto& row : cases) {
        using Seen = std::vector<std::tuple<uint32_t, uint64_t, ObjLibError>>;
        Seen seen;
        char data[4] = {};
        const iovec entry = {data, sizeof data};
        // It captures nothing, so that it converts to the plain function pointer ObjLibDoneFn; the
        // list travels as `clientData`.
        const auto done = [](void* list, uint32_t id, uint64_t bytes, ObjLibError result) {
            static_cast<Seen*>(list)->emplace_back(id, bytes, result);
        };
        EXPECT_EQ(ObjLib_Queue(row.handle, {{&entry, 1}, row.write, 0, row.size, 7, done, &seen}),
                  OBJLIB_PENDING);
        // Nothing waits for the request, so the completion has to have run by the time
        // ObjLib_Queue returned. Comparing the whole list also catches a second run. A failed
        // request reports 0 bytes.
        EXPECT_EQ(seen, (Seen{{7, ObjLib_Failed(row.result) ? 0 : 4, row.result}}));
    }
}

TEST_F(ObjLibTest, OpensThatAreRefused) {
    Create(OBJTYPE_FILE, "file");
    Create(OBJTYPE_ENCFILE, "encfile");
    Create(OBJTYPE_ENCOBJ, "encobj");
    const KeySafeUserRing other = NewRing();
    const std::string file = directory.Path("file");
    // Each open is paired with its exact error number, so a change in how errors are numbered
    // breaks this test too.
    const std::pair<ObjLibOpenParams, uint64_t> cases[] = {
        {{.path = directory.Path("missing")}, 0x60002},
        {{.path = "file://" + file}, 0x60002},
        {{.path = "kemb://x"}, 11},
        {{.path = file, .flags = OBJ_OPEN_NO_LOCK}, 11},
        {{.path = file, .flags = OBJ_OPEN_SESSION_LOCK}, 11},
        {{.path = file, .aioMgrName = "None"}, 0x50001},
        {{.path = Uri(OBJTYPE_ENCFILE, "encfile")}, 0x110003},
        {{.path = directory.Path("encfile"), .keyRing = &other}, 0xE0003},
        {{.path = Uri(OBJTYPE_ENCOBJ, "encobj"), .keyRing = &other}, 20},
        {{.path = Uri(OBJTYPE_ENCOBJ, "encfile"), .keyRing = &ring}, 20},
    };
    for (const auto& [params, error] : cases) {
        // Starts at 1 so that the check for 0 below proves that a failed open resets the handle.
        ObjLibHandle handle = 1;
        EXPECT_EQ(ObjLib_Open(params, &handle), error) << params.path;
        EXPECT_EQ(handle, 0u);
    }
}

TEST_F(ObjLibTest, ADamagedHeaderOfAnEncryptedObjectIsRefused) {
    // Pairs of a byte offset in the file and the value put there. Each pair gets an object of its
    // own, named after both numbers, such as "12.4096", so the damages don't add up.
    const std::pair<uint64_t, uint64_t> fields[] = {
        {8, 2},           {12, 4096}, {12, 11 << 20},  {12, 8200},
        {20, UINT64_MAX}, {28, 0},    {28, UINT64_MAX}};
    for (const auto& [offset, value] : fields) {
        const std::string name = std::to_string(offset) + "." + std::to_string(value);
        Create(OBJTYPE_ENCOBJ, name);
        // Opened as a plain file, the object lets its stored bytes be overwritten directly. The
        // field at offset 8 takes 4 bytes and the others 8; writing 8 there would run into the
        // field at 12.
        ASSERT_EQ(ObjLib_Write(Open(OBJTYPE_FILE, name).Get(), &value, offset == 8 ? 4 : 8, offset),
                  OBJLIB_SUCCESS);
        OwnedObject object;
        EXPECT_EQ(ObjLib_Open({.path = Uri(OBJTYPE_ENCOBJ, name), .keyRing = &ring}, object.Out()),
                  OBJLIB_ENCOBJ_FAILED)
            << name;
    }
}

TEST_F(ObjLibTest, UnlinkingAnEncryptedObjectDestroysItsKey) {
    Create(OBJTYPE_ENCOBJ, "a.vmem");
    ObjLibExtParams params;
    ASSERT_EQ(ObjLib_GetExtParams(Uri(OBJTYPE_ENCOBJ, "a.vmem"), "", &params), OBJLIB_SUCCESS);
    // The object was created with the default class, so "vmem" can only have come from its name.
    EXPECT_EQ(params.extensions["encobj.objType"], "vmem");
    // The second hard link keeps the file's data reachable after the first name is gone.
    ASSERT_EQ(link(directory.Path("a.vmem").c_str(), directory.Path("kept").c_str()), 0);
    ASSERT_EQ(ObjLib_Unlink(Uri(OBJTYPE_ENCOBJ, "a.vmem")), OBJLIB_SUCCESS);
    OwnedObject object;
    // The right ring no longer helps, so the unlink must have changed the file itself and not just
    // removed a name.
    EXPECT_EQ(ObjLib_Open({.path = Uri(OBJTYPE_ENCOBJ, "kept"), .keyRing = &ring}, object.Out()),
              OBJLIB_ENCOBJ_FAILED);
}

TEST_F(ObjLibTest, HandlesLiveUntilTheirLastReferenceOrTheLastExit) {
    // Take() hands the handle to the test, so that no OwnedObject closes it behind the explicit
    // calls below.
    ObjLibHandle handle = Create(OBJTYPE_FILE, "file").Take();
    const ObjLibHandle kept = Create(OBJTYPE_ENCOBJ, "kept").Take();
    ASSERT_EQ(ObjLib_AddRef(handle), OBJLIB_SUCCESS);
    // Two references are held here. This close drops one and leaves `handle` usable; the next
    // drops the last and sets it to 0.
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Sync(handle), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    EXPECT_EQ(handle, 0u);

    // Starts are counted: SetUp's and this one make two. The first exit leaves the library
    // running, the second ends it, and a third finds nothing to end.
    ASSERT_TRUE(ObjLib_Init());
    EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Sync(kept), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Sync(kept), OBJLIB_UNINITIALIZED);
    EXPECT_EQ(ObjLib_Exit(), OBJLIB_UNINITIALIZED);
    // Needed for TearDown's exit to succeed. It also shows that the old handle doesn't come back
    // to life with the library.
    ASSERT_TRUE(ObjLib_Init());
    EXPECT_EQ(ObjLib_Sync(kept), OBJLIB_INVALID);
}

TEST_F(ObjLibTest, ABackendBringsItsTypeClassesAndErrors) {
    // Static, like the two back-ends below, so that they outlive the test body; TearDown runs
    // after it.
    static constexpr ObjLibBEOps ops = {
        .err2MsgString = [](uint64_t) { return "@&!*@*@(msg.store.full)The store is full"; },
        .create = [](ObjLibCreateParams*) { return ObjLib_MakeBEError("store", 3); },
        .skelpHintCancel =
            [](std::span<const std::string>, ObjLibBatchResults* results) {
                *results = {OBJLIB_SUCCESS, OBJLIB_UNSUPPORTED};
                return OBJLIB_SUCCESS;
            },
    };
    static constexpr const char* classes[] = {"vdisk", "journal"};
    static const ObjLibBackend store = {.name = "store", .ops = &ops, .classNames = classes};
    // The name is that of a built-in type, so this back-end serves OBJTYPE_ZELK instead of getting
    // a new number. Looking it up as "zelk" works as well.
    static const ObjLibBackend zelk = {.name = "ZELK", .ops = &ops};
    ASSERT_TRUE(ObjLib_RegisterDynamicBE(&store));
    ASSERT_TRUE(ObjLib_RegisterDynamicBE(&zelk));
    EXPECT_FALSE(ObjLib_RegisterDynamicBE(&store));
    EXPECT_EQ(ObjLib_GetObjTypeFromName("zelk"), OBJTYPE_ZELK);

    ObjLibCreateParams params = {.extParams = {.type = OBJTYPE_FIRST_DYNAMIC}};
    // The record's default class is OBJCLASS_GENERIC, which isn't among the two that the store
    // lists, so its create isn't asked.
    EXPECT_EQ(ObjLib_Create(&params), OBJLIB_INVALID);
    // "journal" is no built-in class; registering the store has made it known.
    params.extParams.objClass = ObjLib_GetObjClassFromName("journal");
    const ObjLibError error = ObjLib_Create(&params);
    EXPECT_EQ(error, 0x3001Fu);
    EXPECT_EQ(ObjLib_GetErrorType(error), OBJLIB_ERR_BACKEND);
    // The text comes from the store's err2MsgString, without the message id in front of it.
    EXPECT_STREQ(ObjLib_Err2String(error), "The store is full");
    EXPECT_STREQ(ObjLib_Err2String(ObjLibError{32}), "Invalid object library error");
    // The store brings no operation for sizes, and the limit is then 2 TiB: 2199023255552 bytes
    // are accepted and one more is not.
    EXPECT_EQ(ObjLib_SupportsSize("store://a", 2ull << 40), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_SupportsSize("store://a", (2ull << 40) + 1), OBJLIB_UNSUPPORTED);

    std::string names[] = {"store://a", "store://b"};
    ObjLibBatchResults results;
    const ObjLibError overall = ObjLib_SkelpHintCancel(names, &results);
    const ObjLibError accepted[] = {OBJLIB_UNSUPPORTED};
    // The second object answered OBJLIB_UNSUPPORTED, so the batch counts as a success only while
    // that error is in the accepted list.
    EXPECT_TRUE(ObjLib_IsBatchResultSuccess(overall, accepted, names, results, "hint"));
    EXPECT_FALSE(ObjLib_IsBatchResultSuccess(overall, {}, names, results, "hint"));
    // Now one name is the store's and the other a plain file, and a set must belong to one
    // back-end.
    names[1] = "/b";
    EXPECT_EQ(ObjLib_SkelpHintCancel(names, &results), OBJLIB_INVALID);
}

// ---- Object descriptors -------------------------------------------------------------------------

TEST_F(ObjLibTest, DescriptorTexts) {
    // The first text is valid: comments, blank lines, an unquoted version, quoted keys, empty
    // values and a last line without a line break are all accepted, and the first of two objectID
    // lines counts. A null pointer marks the texts to be refused.
    const std::pair<std::string, const char*> cases[] = {
        {"# x\nversion = 1\n \t\nobjectID = \"a b\"\nobjectID = \"c\"\n\"k 1\" = \"\"", "a b"},
        {"version = \"2\"\nobjectID = \"a\"\n", nullptr},
        {"# x\nversion = \"1\"\n", nullptr},
        {"objectID = \"a\"\nk=\"v\"\n", nullptr},
        {"objectID = \"a\"\n\"k = \"\n", nullptr},
        {"objectID = \"" + std::string(8192, 'a') + "\"\n", nullptr},
    };
    for (const auto& [text, expected] : cases) {
        // The temporary stream is closed at the end of this statement, so the text is complete on
        // disk before it is read.
        std::ofstream(directory.Path("d")) << text;
        std::string id;
        EXPECT_EQ(ObjDescLib_GetObjectID(directory.Path("d"), &id),
                  expected != nullptr ? OBJLIB_SUCCESS : OBJLIB_INVALID)
            << text;
        EXPECT_EQ(id, expected != nullptr ? expected : "");
    }
    // Digits may follow ".vswp" and nothing else: "a.vswp.12" is still a swap file and "a.vswp.1a"
    // isn't. A name of digits alone has no ending to go by.
    const std::pair<const char*, ObjLibClass> names[] = {
        {"a.vswp", OBJCLASS_VMSWAP},     {"a.vswp.12", OBJCLASS_VMSWAP},
        {"a.vswp.1a", OBJCLASS_GENERIC}, {"a.vmem", OBJCLASS_VMEM},
        {"a.psf", OBJCLASS_QTWPERSIST},  {"7", OBJCLASS_GENERIC}};
    for (const auto& [name, objClass] : names) {
        EXPECT_EQ(ObjDescLib_GetObjClassFromPath(name), objClass) << name;
    }
}

TEST_F(ObjLibTest, DescriptorFollowsItsObjectToTheEnd) {
    const std::string path = directory.Path("a.vswp");
    const std::string data = directory.Path("data");
    EXPECT_EQ(ObjDescLib_Create(path, {}, OBJCLASS_VMSWAP, 0, 1), OBJLIB_UNSUPPORTED);
    // The refused creation must leave neither a descriptor nor an object behind.
    EXPECT_TRUE(File_IsEmptyDir(directory.Path("")));

    std::ofstream(data) << "hello";
    std::ofstream(path) << "z = \"1\"\nobjectID = \"old\"\n\"a b\" = \"2\"\n";
    // Written as it is, this id would close its quotes and add a second objectID line, so it must
    // be refused.
    EXPECT_EQ(ObjDescLib_SetObjectURI(path, "x\"\nobjectID = \"y", ObjDescIdentity::Set),
              OBJLIB_INVALID);
    ASSERT_EQ(ObjDescLib_SetObjectURI(path, data, ObjDescIdentity::Set), OBJLIB_SUCCESS);
    // The whole file is rewritten: the class is derived from ".vswp", and the extra keys survive
    // in sorted order, quoted where they contain a space.
    EXPECT_EQ(FileText(path), "# Object DescriptorFile\nversion = \"1\"\n\nobjectID = \"" + data +
                                  "\"\nobject.class = \"vmswap\"\n\n\"a b\" = \"2\"\nz = \"1\"\n");
    OwnedObject object;
    ASSERT_EQ(ObjDescLib_Open(path, FIO_READ, object.Out()), OBJLIB_SUCCESS);
    EXPECT_EQ(Contents(object).size(), 5u);
    // The descriptor leads to a plain file here, for which neither this nor the clone below is
    // available.
    EXPECT_EQ(ObjDescLib_Truncate(path, 0), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjDescLib_Clone(path, directory.Path("b.vswp"), {}, 0), OBJLIB_UNSUPPORTED);

    std::unique_ptr<DDB> keys;
    // Hands the descriptor's keys to the caller, who can still read them once the file is gone.
    EXPECT_EQ(ObjDescLib_Unlink(path, ObjDescForce::No, &keys), OBJLIB_SUCCESS);
    EXPECT_EQ(DDB_Get(keys.get(), "a b"), "2");
    // The data file has gone with its descriptor, and no helper file is left over.
    EXPECT_TRUE(File_IsEmptyDir(directory.Path("")));
    EXPECT_EQ(ObjDescLib_UnlinkIgnoreMissing(path, ObjDescForce::No), OBJLIB_SUCCESS);

    // The object can't be deleted, and the lock file is somebody's data.
    std::ofstream(data) << "hello";
    // `data` is a regular file, so nothing can exist at a path below it, and deleting that object
    // has to fail.
    std::ofstream(path) << "objectID = \"" << data << "/x\"\nswapObj.lock = \"" << data << "\"\n";
    EXPECT_TRUE(ObjLib_Failed(ObjDescLib_Unlink(path, ObjDescForce::No)));
    // Without force the descriptor stays when its object can't be deleted, so the object's name
    // isn't lost.
    EXPECT_TRUE(File_Exists(path));
    EXPECT_EQ(ObjDescLib_Unlink(path, ObjDescForce::Yes), OBJLIB_SUCCESS);
    EXPECT_FALSE(File_Exists(path));
    // Even the forced unlink must not delete a file just because the descriptor calls it its lock.
    EXPECT_EQ(FileText(data), "hello");
}

}  // namespace
