// Trees that go to a guest and back, where the shared-folder server plays the guest; and a guest
// that lists what should lead outside.
#include "lib/hgFileCopy/hgFileCopy.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <tuple>

#include "lib/hgfsServer/hgfsPack.h"
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/user/msg.h"

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

// The temporary stream flushes and closes at the end of the statement, so the file is complete
// when the function returns. Opening truncates, so a second call replaces the old text.
void WriteFile(const fs::path& path, const std::string& text) { std::ofstream(path) << text; }

// A missing file and an empty one both give "", so an existence check has to be made separately.
std::string ReadFile(const fs::path& path) {
    return (std::stringstream() << std::ifstream(path).rdbuf()).str();
}

// The whole file system of a guest: names from its top begin with "root".
class Guest : public HgfsShareSource {
  public:
    explicit Guest(const std::string& path) : root_{"root", path, true, true, 0} {}
    // The guest has the one share, so a name reaches its directory only when its first component
    // is "root".
    std::optional<HgfsShare> Find(std::string_view name) const override {
        return name == root_.name ? std::optional(root_) : std::nullopt;
    }
    std::vector<std::string> Names() const override { return {root_.name}; }

  private:
    HgfsShare root_;
};

enum class GuestAge { Current, Old };
enum class Delivery { AtOnce, Later, Twice };  // Twice: writes, as after a checkpoint

class HGFileCopyTest : public testing::Test {
  protected:
    // "guest" is the guest's file system, "host" holds what is sent, and "back" takes what is
    // fetched.
    void SetUp() override {
        for (const char* name : {"guest", "host", "back"}) {
            fs::create_directory(directory.Path(name));
        }
    }

    // The transport hands each request straight to the server's channel and the completion records
    // the outcome in `status`. Both hold `this`, so the caller must not outlive the fixture; age
    // and delivery are captured by value because this function returns before they are used.
    HGFileCopyCaller Caller(GuestAge age = GuestAge::Current,
                            Delivery delivery = Delivery::AtOnce) {
        HGFileCopyCaller caller;
        caller.transport = [=, this](std::span<const uint8_t> bytes, HGFileCopyReplyHandler done) {
            std::vector<uint8_t> reply(65536);
            const std::vector<uint8_t> request(bytes.begin(), bytes.end());
            // A request begins with a four-byte id, followed by its operation. Under the V4 marker
            // the real operation stands further on, at byte 20, which is read below to recognise
            // writes in both forms.
            const auto operation = LoadLittleEndian<uint32_t>(&request[4]);
            // A guest from before the second version has only the first 14 operations.
            if (age == GuestAge::Old && operation > HGFS_OP_QUERY_VOLUME_INFO &&
                operation != HGFS_OP_CREATE_SYMLINK) {
                // The refusal carries the id of the request and then the status, eight bytes in
                // all. The copier has to fall back to older operations for the Old case to end
                // with status 0.
                reply.assign(request.begin(), request.begin() + 4);
                HgfsWriter(&reply).Put<uint32_t>(HGFS_STATUS_PROTOCOL_ERROR);
            } else {
                const uint32_t inner = operation == HGFS_V4_MARKER
                                           ? LoadLittleEndian<uint32_t>(&request[20])
                                           : operation;
                const bool isWrite = inner == HGFS_OP_WRITE || inner == HGFS_OP_WRITE_V3;
                HgfsPacket packet = {.request = request, .reply = reply, .data = {}};
                // Both deliveries share one reply buffer, so the copier sees only the second
                // answer. The test passes only if repeating a write leaves the file as one write
                // would.
                if (delivery == Delivery::Twice && isWrite) {
                    std::ignore = channel->Receive(&packet);
                }
                // The server fills the full-size buffer and returns the length it used; without
                // the cut the copier would get trailing zeros as part of the reply.
                reply.resize(channel->Receive(&packet));
            }
            if (delivery != Delivery::Later) {
                done(0, reply);
            } else {
                // The callback and the reply are copied, as both locals are gone when Deliver
                // runs. One slot is enough while the copier waits for each reply before it sends
                // the next request.
                pending = [=] { done(0, reply); };
            }
        };
        // Success becomes 0 and a failure its HGFS status. Returning true accepts the result;
        // AFailedGetLeavesNothing returns false instead.
        caller.completion = [this](bool success, uint32_t result) {
            status = success ? 0 : static_cast<int>(result);
            return true;
        };
        return caller;
    }
    // The slot is emptied before the call, because the reply usually makes the copier send its
    // next request, which fills the slot again. Clearing it afterwards would drop that request and
    // end the copy halfway. With the other deliveries the slot is empty and nothing happens.
    void Deliver() {
        while (pending) {
            std::exchange(pending, nullptr)();
        }
    }
    // Equal trees give "", so a failed expectation prints what diff found. Links are compared by
    // their targets, not followed. Modes are not compared, hence the separate stat in the round
    // trip test.
    std::string Diff(const std::string& a, const std::string& b) {
        const std::string out = directory.Path("diff");
        const std::string command = "diff -r --no-dereference " + directory.Path(a) + " " +
                                    directory.Path(b) + " > " + out + " 2>&1";
        return system(command.c_str()) == 0 ? "" : "different: " + ReadFile(out);
    }

    // The order of these members matters: the guest takes its path from the directory, the server
    // points to the guest and the channel comes from the server. They are destroyed in reverse.
    TestDirectory directory;
    Guest guest{directory.Path("guest")};
    HgfsServer server{&guest};
    std::unique_ptr<HgfsTransport> channel = server.Connect(0, 63488);
    std::function<void()> pending;
    // -1 means that no completion has come yet; tests that set it back before a copy notice one
    // that never ends.
    int status = -1;
};

TEST_F(HGFileCopyTest, TreesGoToTheGuestAndBack) {
    const fs::path tree = directory.Path("host") + "/tree";
    fs::create_directories(tree / "a/b/empty");
    WriteFile(tree / "a/none", "");
    WriteFile(tree / "a/text", "text");
    // "!%" is how a slash within a component is written in a host file name. The name must come
    // out the same after it is unescaped for the wire and escaped again on arrival.
    WriteFile(tree / "a/b/slash!%name", "slash");
    // At 200,003 bytes the file needs at least four replies of 65,536 bytes when it is read, and
    // the different ending shows a lost or misplaced tail.
    WriteFile(tree / "big", std::string(200'000, 'x') + "end");
    WriteFile(tree / "chunk", std::string(61440, 'y'));
    // The target doesn't exist, so the copy succeeds only if the link itself is taken and not
    // followed.
    fs::create_symlink("../nowhere", tree / "a/link");
    // The copy ends up unwritable even for its owner, yet its contents have to get there first.
    fs::permissions(tree / "a/text", fs::perms::owner_read);
    const struct {
        GuestAge age;
        Delivery delivery;
    } cases[] = {
        {GuestAge::Current, Delivery::AtOnce},
        {GuestAge::Current, Delivery::Later},
        {GuestAge::Current, Delivery::Twice},
        {GuestAge::Old, Delivery::AtOnce},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        // Remains of the case before would let the comparison pass without a copy.
        fs::remove_all(directory.Path("guest/tree"));
        fs::remove_all(directory.Path("back/tree"));
        status = -1;
        HGFileCopy_SendFile(tree, "/tree", Caller(each.age, each.delivery), HGFILECOPY_SILENT);
        Deliver();
        ASSERT_EQ(status, 0);
        EXPECT_EQ(Diff("host/tree", "guest/tree"), "");
        if (each.age == GuestAge::Old) {
            fs::remove(directory.Path("guest/tree/a/link"));  // its attributes know no links
            // In this case alone the fetch meets an existing directory, which HGFILECOPY_OVERWRITE
            // lets it go into without a question.
            fs::create_directory(directory.Path("back/tree"));
        }
        status = -1;
        // The suffix `s` keeps the NUL between the components; as a plain literal the name would
        // end after "root".
        HGFileCopy_GetFiles(directory.Path("back/"), {"root\0tree"s},
                            Caller(each.age, each.delivery),
                            HGFILECOPY_SILENT | HGFILECOPY_OVERWRITE);
        Deliver();
        ASSERT_EQ(status, 0);
        EXPECT_EQ(Diff("guest/tree", "back/tree"), "");
        struct stat file;
        ASSERT_EQ(stat(directory.Path("back/tree/a/text").c_str(), &file), 0);
        EXPECT_EQ(file.st_mode & 0700, 0400u);
    }
}

// What can't be copied doesn't keep the rest of a directory from it. What the user names himself is
// refused.
TEST_F(HGFileCopyTest, LeavesOutWhatIsNoFile) {
    const std::string tree = directory.Path("host/tree");
    fs::create_directory(tree);
    WriteFile(tree + "/a", "a");
    WriteFile(tree + "/z", "z");
    ASSERT_EQ(mkfifo((tree + "/pipe").c_str(), 0600), 0);
    // Static, so that the callback can reach it without a capture.
    static std::string told;
    Msg_SetThreadCallbacks(
        {.post = [](MsgSeverity, const char*, const std::string& text) { told += text; }});
    HGFileCopyCaller caller = Caller();
    // False lets the copy go on: the tree below is still copied to its end.
    caller.progress = [](int, const std::string&) { return false; };
    HGFileCopy_SendFile(tree, "/tree", caller, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(told, "Sockets, pipes and devices can't be copied. Left out: \"pipe\" (1 in all).\n");
    // The guest never got the pipe, so the trees are equal only once it is gone here too.
    fs::remove(tree + "/pipe");
    EXPECT_EQ(Diff("host/tree", "guest/tree"), "");

    ASSERT_EQ(mkfifo((tree + "/pipe").c_str(), 0600), 0);
    HGFileCopy_SendFile(tree + "/pipe", "/pipe", caller, 0);
    EXPECT_EQ(status, HGFS_STATUS_ACCESS_DENIED);
    // The callbacks belong to the thread and would otherwise stay for the tests that run after
    // this one.
    Msg_SetThreadCallbacks({});
}

TEST_F(HGFileCopyTest, ExistingItemsAreAskedFor) {
    fs::create_directory(directory.Path("guest/dir"));
    WriteFile(directory.Path("guest/dir/file"), "new");
    fs::create_directory(directory.Path("back/dir"));
    const struct {
        HGFileCopyAnswer answer;
        int status;
        const char* text;
    } cases[] = {
        {HGFileCopyAnswer::No, 0, "old"},
        {HGFileCopyAnswer::Stop, HGFS_STATUS_FILE_EXISTS, "old"},
        {HGFileCopyAnswer::Yes, 0, "new"},
    };
    for (const auto& each : cases) {
        WriteFile(directory.Path("back/dir/file"), "old");
        int questions = 0;
        HGFileCopyCaller caller = Caller();
        caller.progress = [](int, const std::string&) { return false; };
        caller.overwriteQuestion = [&](const std::string& name, auto answer) {
            // The question names the item the user asked for, not the file inside it, and comes
            // once for the whole directory. Capturing by reference works because replies come at
            // once, so the copy is over before the round ends.
            EXPECT_EQ(name, "dir");
            questions++;
            answer(each.answer);
        };
        HGFileCopy_GetFiles(directory.Path("back/"), {"root\0dir"s}, caller, 0);
        EXPECT_EQ(status, each.status);
        EXPECT_EQ(questions, 1);
        EXPECT_EQ(ReadFile(directory.Path("back/dir/file")), each.text);
    }
    // A silent copy has nobody to ask, and without HGFILECOPY_OVERWRITE an existing item is an
    // error.
    HGFileCopy_GetFiles(directory.Path("back/"), {"root\0dir"s}, Caller(), HGFILECOPY_SILENT);
    EXPECT_EQ(status, HGFS_STATUS_FILE_EXISTS);
}

// An existing link to a directory is replaced; the directory keeps what it holds.
TEST_F(HGFileCopyTest, ReplacingALinkLeavesItsTarget) {
    fs::create_symlink("anywhere", directory.Path("guest/link"));
    WriteFile(directory.Path("host/precious"), "precious");
    fs::create_directory_symlink(directory.Path("host"), directory.Path("back/link"));
    HGFileCopy_GetFile(directory.Path("back/link"), "/link", Caller(),
                       HGFILECOPY_SILENT | HGFILECOPY_OVERWRITE);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(fs::read_symlink(directory.Path("back/link")), "anywhere");
    EXPECT_EQ(ReadFile(directory.Path("host/precious")), "precious");
}

TEST_F(HGFileCopyTest, AFunctionCanBeTheOtherEnd) {
    std::string text(100'000, 'z');
    HGFileCopyReader reader;
    // The copier asks by offset, and `copy` returns fewer bytes near the end and 0 at offset
    // 100,000. A larger offset would make it throw.
    reader.transfer = [&](std::span<uint8_t> data, uint64_t offset, uint32_t* count) {
        *count = static_cast<uint32_t>(
            text.copy(reinterpret_cast<char*>(data.data()), data.size(), offset));
        return 0;
    };
    HGFileCopy_TransferFileUsingReader(reader, "/f", Caller(), HGFILECOPY_SILENT, {},
                                       HGFileCopyDirection::ToGuest);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(ReadFile(directory.Path("guest/f")), text);
    std::string received;
    bool hasEnded = false;
    // In this direction the same callback receives the data. It ignores the offset, so the pieces
    // must arrive in order, and an empty piece marks the end.
    reader.transfer = [&](std::span<uint8_t> data, uint64_t, uint32_t*) {
        received.append(data.begin(), data.end());
        hasEnded = data.empty();
        return 0;
    };
    HGFileCopy_TransferFileUsingReader(reader, "/f", Caller(), HGFILECOPY_SILENT, {},
                                       HGFileCopyDirection::FromGuest);
    EXPECT_EQ(received, text);
    EXPECT_TRUE(hasEnded);
}

// A guest without V4 whose directories list what it is told to: names with their types.
class LyingGuest {
  public:
    using Entry = std::pair<std::string, uint32_t>;
    std::map<std::string, std::vector<Entry>> directories;  // by cross-platform name
    // Given for every name except "root\0d", which alone is reported as a directory.
    std::string linkTarget;

    void operator()(std::span<const uint8_t> request, const HGFileCopyReplyHandler& done) {
        HgfsReader reader(request);
        const auto id = reader.Take<uint32_t>();
        const auto operation = reader.Take<uint32_t>();
        std::vector<uint8_t> reply;
        HgfsWriter writer(&reply);
        // A V4 request gets a failure status, which sends the copier to the older operations
        // answered below.
        writer.Put(id).Put<uint32_t>(operation == HGFS_V4_MARKER ? 7 : 0);
        HgfsAttr attr;
        attr.mask = HGFS_ATTR_TYPE | HGFS_ATTR_SIZE;
        if (operation == HGFS_OP_GETATTR_V2) {
            reader.Skip(12);
            const std::string name(reader.ShortName().name);
            const bool isDirectory = name == "root\0d"s;
            attr.type = isDirectory ? HGFS_TYPE_DIRECTORY : HGFS_TYPE_SYMLINK;
            writer.AttrV2(attr).ShortName(isDirectory ? "" : linkTarget);
        } else if (operation == HGFS_OP_SEARCH_OPEN) {
            // The handle is the index of the name in `searches_`. Names are never removed, so
            // handles stay valid.
            searches_.emplace_back(reader.ShortName().name);
            writer.Put(static_cast<uint32_t>(searches_.size() - 1));
        } else if (operation == HGFS_OP_SEARCH_READ_V2) {
            const auto& entries = directories[searches_[reader.Take<uint32_t>()]];
            const auto index = reader.Take<uint32_t>();
            // Past the last entry the name is empty, which ends the listing. A directory without
            // an entry in the map is listed as empty.
            attr.type = index < entries.size() ? entries[index].second : 0;
            writer.AttrV2(attr).ShortName(index < entries.size() ? entries[index].first : "");
        } else if (operation == HGFS_OP_READ_V3) {
            // Every read gives the same four bytes, so "evil" in a file shows that the copier
            // wrote it.
            writer.Put<uint32_t>(4).Zeros(8).Text("evil").Zeros(1);
        } else {
            writer.Zeros(8);  // a handle, or nothing
        }
        done(0, reply);
    }

  private:
    std::vector<std::string> searches_;
};

TEST_F(HGFileCopyTest, NothingIsWrittenOutsideTheStagingDirectory) {
    WriteFile(directory.Path("host/file"), "host");
    LyingGuest liar;
    liar.linkTarget = directory.Path("host");
    // The first entry tries to climb out by its name. The other two give "l" first as a link to
    // the host directory and then as a directory with a "file" in it; writing through the link
    // would change host/file.
    liar.directories = {
        {"root\0d"s,
         {{"../../host/file", 0}, {"l", HGFS_TYPE_SYMLINK}, {"l", HGFS_TYPE_DIRECTORY}}},
        {"root\0d\0l"s, {{"file", 0}}},
    };
    HGFileCopyCaller caller = Caller();
    // By reference, so that the change to `directories` below reaches the transport; a copy would
    // keep the old listing.
    caller.transport = std::ref(liar);
    HGFileCopy_GetFiles(directory.Path("back/"), {"root\0d"s}, caller,
                        HGFILECOPY_SILENT | HGFILECOPY_OVERWRITE);
    // The second "l" meets the link already staged, and HGFILECOPY_OVERWRITE doesn't cover that.
    // What came before it is still delivered, with each slash escaped so that the name stays one
    // component.
    EXPECT_EQ(status, HGFS_STATUS_FILE_EXISTS);
    EXPECT_EQ(ReadFile(directory.Path("back/d/..!%..!%host!%file")), "evil");
    EXPECT_EQ(ReadFile(directory.Path("host/file")), "host");

    // A NUL inside an entry would split it into two components, so it is refused and not escaped.
    liar.directories["root\0d"s] = {{"a\0b"s, 0}};
    HGFileCopy_GetFiles(directory.Path("back/"), {"root\0d"s}, caller,
                        HGFILECOPY_SILENT | HGFILECOPY_OVERWRITE);
    EXPECT_EQ(status, HGFS_STATUS_INVALID_NAME);
    HGFileCopy_GetFiles(directory.Path("back/"), {"root\0.."s}, caller, HGFILECOPY_SILENT);
    EXPECT_EQ(status, HGFS_STATUS_INVALID_NAME);
}

TEST_F(HGFileCopyTest, AFailedGetLeavesNothing) {
    fs::create_directory(directory.Path("guest/dir"));
    WriteFile(directory.Path("guest/dir/file"), "text");
    HGFileCopyCaller caller = Caller();
    int calls = 0;
    // The first call reports success while the file is in place. Returning false rejects the
    // result, and the second call reports failure after HGFILECOPY_DELETE_ALL has had the files
    // removed.
    caller.completion = [&](bool success, uint32_t) {
        calls++;
        EXPECT_EQ(success, calls == 1);
        EXPECT_EQ(fs::exists(directory.Path("back/dir/file")), calls == 1);
        return false;
    };
    HGFileCopy_GetFiles(directory.Path("back/"), {"root\0dir"s}, caller,
                        HGFILECOPY_SILENT | HGFILECOPY_DELETE_ALL);
    EXPECT_EQ(calls, 2);
    EXPECT_FALSE(fs::exists(directory.Path("back/dir")));
}

}  // namespace
