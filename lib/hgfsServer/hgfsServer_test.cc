// A guest's requests against real directories, with links and renames where they hurt.
#include "lib/hgfsServer/hgfsServer.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdio.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <map>
#include <random>
#include <sstream>
#include <thread>

#include "lib/hgfsServer/hgfsNodes.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

std::atomic<ino_t> fullFile = 0;  // loses what was written, as the last close tells

}  // namespace

// Replaces the C library's close for the whole test program, the server's calls included. It
// really closes the descriptor by the system call and only then reports ENOSPC for the chosen
// file, so nothing stays open because of the pretended error.
int close(int fd) {
    struct stat status;
    // Asked before the system call, after which the descriptor no longer names a file. While
    // fullFile is 0, the comparison ends there and costs other closes nothing.
    const bool isFull = fullFile != 0 && fstat(fd, &status) == 0 && status.st_ino == fullFile;
    const auto result = static_cast<int>(syscall(SYS_close, fd));
    errno = isFull ? ENOSPC : errno;
    return isFull ? -1 : result;
}

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

// Tests change `all` directly between requests, and the server sees it when it next asks. There is
// no lock, so no request may run during a change.
class Shares : public HgfsShareSource {
  public:
    std::optional<HgfsShare> Find(std::string_view name) const override {
        const auto share = all.find(std::string(name));
        return share == all.end() ? std::nullopt : std::optional(share->second);
    }
    std::vector<std::string> Names() const override {
        std::vector<std::string> names;
        for (const auto& [name, share] : all) {
            names.push_back(name);
        }
        return names;
    }
    void Add(const HgfsShare& share) { all[share.name] = share; }

    std::map<std::string, HgfsShare> all;
};

void WriteFile(const fs::path& path, const std::string& text) { std::ofstream(path) << text; }

std::string ReadFile(const fs::path& path) {
    // A file that is missing gives "", as an empty one does.
    return (std::stringstream() << std::ifstream(path).rdbuf()).str();
}

struct Reply {
    uint32_t status = ~0u;
    std::vector<uint8_t> payload;

    template <typename T>
    T At(size_t offset) const {
        // Beyond the end the answer is 0 instead of a bad read, so a test can take a handle from a
        // failed reply and fail at its next check. From a payload of 4 bytes, At<uint32_t>(0) is
        // read and At<uint32_t>(4) is 0.
        return offset + sizeof(T) <= payload.size() ? LoadLittleEndian<T>(&payload[offset]) : T{};
    }
};

class HgfsServerTest : public testing::Test {
  protected:
    void SetUp() override {
        // "public" is never shared, but its path begins with that of "pub". A server that only
        // compared the beginnings of paths would let the guest in.
        for (const char* name : {"pub", "public", "ro", "wo"}) {
            fs::create_directory(directory.Path(name));
        }
        WriteFile(Host("public/secret"), "secret");
        shares.Add({"pub", Host("pub"), true, true, 0});
        shares.Add({"ro", Host("ro"), true, false, 0});
        shares.Add({"wo", Host("wo"), false, true, 0});
        Start({});
    }
    void Start(const HgfsServerConfig& config) {
        // Ends the sessions of the former server first. The new server starts with no files, so
        // handles from before a call mean nothing to it.
        transport.reset();
        server = std::make_unique<HgfsServer>(&shares, config);
        transport = server->Connect(HGFS_CHANNEL_HAS_DATA, 1 << 20);
    }
    std::string Host(const std::string& name) const { return directory.Path(name); }

    // A V3 request for the default session.
    Reply Send(uint32_t operation, const std::vector<uint8_t>& payload, size_t replySize = 65536) {
        std::vector<uint8_t> request;
        // The header of a V3 request has 8 bytes: a number of the guest's choice and the
        // operation.
        HgfsWriter(&request).Put<uint32_t>(1).Put(operation);
        request.insert(request.end(), payload.begin(), payload.end());
        std::vector<uint8_t> reply(replySize);
        HgfsPacket packet = {.request = request, .reply = reply, .data = {}};
        reply.resize(transport->Receive(&packet));
        // The status stands at byte 4 and the payload begins at 8, so this works only for packets
        // that get a reply. One that Receive drops would leave nothing to read here.
        return {LoadLittleEndian<uint32_t>(&reply[4]), {reply.begin() + 8, reply.end()}};
    }
    Reply Open(const std::string& name, uint32_t mode, uint32_t flags, uint8_t special = 0,
               uint32_t caseType = 0, uint8_t owner = 6) {
        std::vector<uint8_t> payload;
        HgfsWriter writer(&payload);
        // These fields are 8 + 4 + 4 + 1 + 1 + 46 = 64 bytes, behind which the server expects the
        // name.
        writer.Put<uint64_t>(0x80F).Put(mode).Put(flags).Put(special).Put(owner).Zeros(46);
        writer.LongName({.name = name, .caseType = caseType});
        return Send(HGFS_OP_OPEN_V3, payload);
    }
    Reply Write(uint32_t handle, uint64_t offset, const std::string& text, uint8_t flags = 0) {
        std::vector<uint8_t> payload;
        HgfsWriter writer(&payload);
        // With the 8 zeros, 25 bytes stand before the text. Together with the header and a single
        // byte of text that makes 34, the least that the server's table takes for this operation.
        writer.Put(handle).Put(flags).Put(offset).Put(static_cast<uint32_t>(text.size()));
        writer.Zeros(8).Text(text);
        return Send(HGFS_OP_WRITE_V3, payload);
    }
    uint32_t Close(uint32_t handle) {
        std::vector<uint8_t> payload;
        HgfsWriter(&payload).Put(handle).Zeros(8);
        return Send(HGFS_OP_CLOSE_V3, payload).status;
    }
    // What was read, or the status in brackets.
    std::string Read(uint32_t handle, uint64_t offset = 0) {
        std::vector<uint8_t> payload;
        HgfsWriter(&payload).Put(handle).Put(offset).Put<uint32_t>(1000).Zeros(8);
        const Reply reply = Send(HGFS_OP_READ_V3, payload);
        if (reply.status != 0) {
            return "(" + std::to_string(reply.status) + ")";
        }
        // The reply has its count in the first 4 bytes and the data from byte 12.
        const auto data = reply.payload.begin() + 12;
        return {data, data + reply.At<uint32_t>(0)};
    }
    Reply ByName(uint32_t operation, const std::string& name) {
        std::vector<uint8_t> payload;
        HgfsWriter(&payload).Zeros(16).LongName({.name = name});
        return Send(operation, payload);
    }
    Reply TwoNames(uint32_t operation, const std::string& from, const std::string& to,
                   uint64_t hints = 0) {
        std::vector<uint8_t> payload;
        HgfsWriter writer(&payload);
        // A rename has 16 bytes before its names, the creation of a link only 8.
        writer.Put(hints).Zeros(operation == HGFS_OP_RENAME_V3 ? 8 : 0);
        writer.LongName({.name = from}).LongName({.name = to});
        return Send(operation, payload);
    }
    Reply CreateDir(const std::string& name) {
        std::vector<uint8_t> payload;
        HgfsWriter(&payload).Put<uint64_t>(0x10).Zeros(12).LongName({.name = name});
        return Send(HGFS_OP_CREATE_DIR_V3, payload);
    }

    // Members are destroyed from the last to the first: the transport and the server go while the
    // shares, to which the server has a bare pointer, and the directory still exist.
    TestDirectory directory;
    Shares shares;
    std::unique_ptr<HgfsServer> server;
    std::unique_ptr<HgfsTransport> transport;
};

TEST_F(HgfsServerTest, FilesAreWrittenReadMovedAndDeleted) {
    EXPECT_EQ(CreateDir("pub\0dir"s).status, 0u);
    EXPECT_EQ(CreateDir("pub").status, HGFS_STATUS_FILE_EXISTS);
    EXPECT_EQ(CreateDir("none").status, HGFS_STATUS_ACCESS_DENIED);
    // The NULs part the name into components, so the slash belongs to the file's own name. On the
    // host, where no name can have one, it is written as "a!%b".
    const Reply open = Open("pub\0dir\0a/b"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_CREATE_NEW);
    ASSERT_EQ(open.status, 0u);
    const uint32_t handle = open.At<uint32_t>(0);
    EXPECT_EQ(Write(handle, 0, "hello").At<uint32_t>(0), 5u);
    // The offset of 0 is ignored when appending; otherwise " world" would overwrite "hello".
    EXPECT_EQ(Write(handle, 0, " world", HGFS_WRITE_APPEND).status, 0u);
    EXPECT_EQ(Read(handle), "hello world");
    // Reading behind the end succeeds with no bytes, which is how a guest sees the end of the
    // file.
    EXPECT_EQ(Read(handle, 100), "");
    EXPECT_EQ(ReadFile(Host("pub/dir/a!%b")), "hello world");

    // The directory above an open file moves, and the file is opened again from there.
    EXPECT_EQ(TwoNames(HGFS_OP_RENAME_V3, "pub\0dir"s, "pub\0new"s).status, 0u);
    EXPECT_EQ(Write(handle, 0, "!", HGFS_WRITE_APPEND).status, 0u);
    EXPECT_EQ(Read(handle), "hello world!");

    WriteFile(Host("pub/other"), "");
    EXPECT_EQ(
        TwoNames(HGFS_OP_RENAME_V3, "pub\0new\0a/b"s, "pub\0other"s, HGFS_RENAME_HINT_NO_REPLACE)
            .status,
        HGFS_STATUS_FILE_EXISTS);
    // The file "a/b" is still in it, since the rename before was refused.
    EXPECT_EQ(ByName(HGFS_OP_DELETE_DIR_V3, "pub\0new"s).status, HGFS_STATUS_DIR_NOT_EMPTY);
    EXPECT_EQ(ByName(HGFS_OP_DELETE_FILE_V3, "pub\0new\0a/b"s).status, 0u);
    EXPECT_EQ(ByName(HGFS_OP_DELETE_DIR_V3, "pub\0new"s).status, 0u);
    // The file's name and its directory have gone, but the handle lasts until it is closed, and
    // only the second close finds none.
    EXPECT_EQ(Close(handle), 0u);
    EXPECT_EQ(Close(handle), HGFS_STATUS_INVALID_HANDLE);
}

TEST_F(HgfsServerTest, NoNameLeavesTheShare) {
    fs::create_directory(Host("pub/real"));
    WriteFile(Host("pub/real/file"), "inside");
    // The first two links stay within the share, by a relative and an absolute path, and are
    // followed. The next two lead to "public" and are refused, as is the link to a file.
    fs::create_directory_symlink("real", Host("pub/relative"));
    fs::create_directory_symlink(Host("pub/real"), Host("pub/absolute"));
    fs::create_directory_symlink(Host("public"), Host("pub/sibling"));
    fs::create_directory_symlink("../public", Host("pub/up"));
    fs::create_symlink(Host("public/secret"), Host("pub/link"));
    const struct {
        std::string name;
        uint32_t status;
    } cases[] = {
        {"pub\0real\0file"s, 0},
        {"pub\0relative\0file"s, 0},
        {"pub\0absolute\0file"s, 0},
        {"pub\0sibling\0secret"s, HGFS_STATUS_ACCESS_DENIED},
        {"pub\0up\0secret"s, HGFS_STATUS_ACCESS_DENIED},
        {"pub\0link"s, HGFS_STATUS_GENERIC_ERROR},
        {"pub\0..\0public\0secret"s, HGFS_STATUS_INVALID_NAME},
        {"pub\0../public/secret"s, HGFS_STATUS_NO_SUCH_FILE_OR_DIR},
        {"pub\0real\0none\0file"s, HGFS_STATUS_NO_SUCH_FILE_OR_DIR},
        {"pub\0real\0file\0x"s, HGFS_STATUS_NOT_DIRECTORY},
        {"none\0file"s, HGFS_STATUS_NO_SUCH_FILE_OR_DIR},
        {"", HGFS_STATUS_INVALID_NAME},
        {"\xFF", HGFS_STATUS_INVALID_NAME},
    };
    // A ".." as a component is an invalid name. "../public/secret" in one component is only a
    // strange file name whose slashes are escaped, so it is looked for in the share and not found.
    for (const auto& each : cases) {
        EXPECT_EQ(Open(each.name, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING).status, each.status)
            << std::quoted(each.name);
    }
    // Takes effect with the next request, without a new server or InvalidateObjects. With this
    // option the host's link out of the share is followed.
    shares.all["pub"].options = HGFS_SHARE_FOLLOW_SYMLINKS;
    EXPECT_EQ(Open("pub\0up\0secret"s, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING).status, 0u);
    // In a share that follows links the guest may not create any, or it could choose for itself
    // where they lead.
    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0l"s, "/").status,
              HGFS_STATUS_ACCESS_DENIED);
}

// Shares that lie in one another, or that links of the host connect, one of which follows links.
TEST_F(HgfsServerTest, NoLinkOfTheGuestIsFollowed) {
    for (const char* name : {"pub/inner/dir", "pub/sub", "pub/dir", "far"}) {
        fs::create_directories(Host(name));
    }
    fs::create_directory_symlink("../pub/dir", Host("far/host"));
    fs::create_directory_symlink("../../public", Host("pub/inner/host"));
    shares.Add({"inner", Host("pub/inner"), true, true, HGFS_SHARE_FOLLOW_SYMLINKS});
    shares.Add({"far", Host("far"), true, true, HGFS_SHARE_FOLLOW_SYMLINKS});
    shares.Add({"sub", Host("pub/sub"), true, true, 0});
    // The directory of this share doesn't exist yet. If the guest could put a link at pub/later,
    // the share's own path would lead through it.
    shares.Add({"later", Host("pub/later/sub"), true, true, 0});
    const uint32_t denied = HGFS_STATUS_ACCESS_DENIED;
    const uint32_t copies = HGFS_STATUS_NOT_SAME_DEVICE;  // as guests do then
    const struct {
        uint32_t operation;
        std::string from;
        std::string to;
        uint32_t status;
    } cases[] = {
        {HGFS_OP_CREATE_SYMLINK_V3, "pub\0dir\0link"s, Host("public"), 0},
        {HGFS_OP_CREATE_SYMLINK_V3, "pub\0inner\0link"s, Host("public"), denied},
        {HGFS_OP_CREATE_SYMLINK_V3, "pub\0inner\0dir\0link"s, Host("public"), denied},
        {HGFS_OP_CREATE_SYMLINK_V3, "far\0link"s, Host("public"), denied},
        {HGFS_OP_CREATE_SYMLINK_V3, "pub\0later"s, Host("public"), denied},
        {HGFS_OP_RENAME_V3, "pub\0dir\0link"s, "inner\0link"s, copies},
        {HGFS_OP_RENAME_V3, "pub\0dir\0link"s, "pub\0inner\0link"s, copies},
        {HGFS_OP_RENAME_V3, "pub\0dir\0link"s, "far\0link"s, copies},
        {HGFS_OP_RENAME_V3, "pub\0dir"s, "inner\0moved"s, copies},
        {HGFS_OP_RENAME_V3, "pub\0dir"s, "pub\0later"s, denied},
        {HGFS_OP_RENAME_V3, "pub\0inner"s, "pub\0moved"s, denied},
        // Copying would delete what the host's link leads to.
        {HGFS_OP_RENAME_V3, "inner\0host"s, "inner\0dir\0host"s, denied},
        {HGFS_OP_RENAME_V3, "inner\0host"s, "pub\0host"s, denied},
        {HGFS_OP_RENAME_V3, "inner\0dir"s, "pub\0moved"s, copies},
        {HGFS_OP_RENAME_V3, "inner\0host"s, "inner\0moved"s, 0},
        {HGFS_OP_DELETE_DIR_V3, "pub\0sub"s, "", 0},
        {HGFS_OP_CREATE_SYMLINK_V3, "pub\0sub"s, Host("public"), denied},
        {HGFS_OP_RENAME_V3, "pub\0dir\0link"s, "pub\0sub"s, denied},
        {HGFS_OP_RENAME_V3, "pub\0dir\0link"s, "pub\0link"s, 0},
        {HGFS_OP_RENAME_V3, "pub\0link"s, "pub\0dir\0link"s, 0},
    };
    // The rows build on one another, so their order matters. The first makes the link that later
    // ones try to move, "pub/sub" is deleted before a link is tried in its place, and the last row
    // puts the link back for the checks below.
    for (const auto& each : cases) {
        EXPECT_EQ(each.to.empty() ? ByName(each.operation, each.from).status
                                  : TwoNames(each.operation, each.from, each.to).status,
                  each.status)
            << each.operation << " " << std::quoted(each.from) << " " << std::quoted(each.to);
    }
    const auto open = [&](const std::string& name) {
        return Open(name, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING).status;
    };
    // The host made this link as inner/host and the guest has only renamed it within the share, so
    // it is still followed.
    EXPECT_EQ(open("inner\0moved\0secret"s), 0u);  // by the host's link
    // The link is the guest's own, made through "pub". It is reached here by way of the host's
    // link in "far", a share that follows links, and must be refused all the same.
    EXPECT_EQ(open("far\0host\0link\0secret"s), denied);
    EXPECT_EQ(ByName(HGFS_OP_GETATTR_V3, "far\0host\0link"s).status, denied);
}

// Two machines can share a directory, and one of them follow links.
TEST_F(HgfsServerTest, NoLinkOfAnotherMachinesGuestIsFollowed) {
    // Tries whether the file system takes extended attributes at all; without them this test can't
    // be expected to hold.
    if (setxattr(Host("ro").c_str(), "user.test", "", 0, 0) != 0) {
        GTEST_SKIP() << "this file system has no attributes";
    }
    fs::create_directories(Host("pub/dir"));
    fs::create_directories(Host("pub/other"));
    fs::create_directories(Host("pub/hosts"));
    fs::create_directory_symlink(Host("public"), Host("pub/hosts/link"));
    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0dir\0one"s, Host("public")).status, 0u);
    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0dir\0two"s, Host("public")).status, 0u);
    // A link that has been moved must be known as the guest's in its new directory too.
    EXPECT_EQ(TwoNames(HGFS_OP_RENAME_V3, "pub\0dir\0two"s, "pub\0other\0two"s).status, 0u);

    shares.all["pub"].options = HGFS_SHARE_FOLLOW_SYMLINKS;
    // A new server remembers nothing of the links that were made through the former one, as if it
    // ran for another machine. What it knows of them has to come from the file system.
    Start({});
    // The third link was made by the host in a directory without links of the guest, and is
    // followed. So the server doesn't simply refuse every link.
    const std::pair<std::string, uint32_t> cases[] = {
        {"pub\0dir\0one\0secret"s, HGFS_STATUS_ACCESS_DENIED},
        {"pub\0other\0two\0secret"s, HGFS_STATUS_ACCESS_DENIED},
        {"pub\0hosts\0link\0secret"s, 0},
    };
    for (const auto& [name, status] : cases) {
        EXPECT_EQ(Open(name, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING).status, status)
            << std::quoted(name);
    }
}

TEST_F(HgfsServerTest, NoLinkOfTheGuestIsFollowedByAnotherMount) {
    fs::create_directories(Host("home/project"));
    // From here on "pub" and "home/project" are one directory under two paths. Mounting takes
    // privileges that the user of a test often lacks.
    if (mount(Host("home/project").c_str(), Host("pub").c_str(), nullptr, MS_BIND, nullptr) != 0) {
        GTEST_SKIP() << "This user can't mount a directory.";
    }
    shares.Add({"home", Host("home"), true, true, HGFS_SHARE_FOLLOW_SYMLINKS});
    // Allowed, since "pub" itself doesn't follow links. The link also shows up as
    // home/project/link, in a share that does.
    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0link"s, Host("public")).status, 0u);
    EXPECT_EQ(Open("home\0project\0link\0secret"s, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING).status,
              HGFS_STATUS_ACCESS_DENIED);
    EXPECT_EQ(TwoNames(HGFS_OP_RENAME_V3, "home\0project\0link"s, "home\0link"s).status,
              HGFS_STATUS_NOT_SAME_DEVICE);
    // MNT_DETACH takes the mount away even while the server still has the directory open, where a
    // plain unmount would fail as busy.
    EXPECT_EQ(umount2(Host("pub").c_str(), MNT_DETACH), 0);
}

// The host shows a part of one share in the other, which the way up from there doesn't lead
// through.
TEST_F(HgfsServerTest, NoLinkOfTheGuestIsFollowedBelowAMount) {
    fs::create_directories(Host("pub/a/sub"));
    fs::create_directories(Host("home/own/deep"));
    fs::create_directories(Host("home/shown"));
    fs::create_directories(Host("pub/shown here"));
    fs::create_directory_symlink(Host("public"), Host("home/own/host"));
    // One mount in each direction: a part of "pub" appears in "home", and a part of "home" in
    // "pub". The space matters because the kernel writes it as \040 in its list of mounts.
    const std::vector<std::pair<std::string, std::string>> mounts = {
        {"pub/a/sub", "home/shown"}, {"home/own/deep", "pub/shown here"}};
    for (const auto& [from, to] : mounts) {
        if (mount(Host(from).c_str(), Host(to).c_str(), nullptr, MS_BIND, nullptr) != 0) {
            GTEST_SKIP() << "This user can't mount a directory.";
        }
    }
    shares.Add({"home", Host("home"), true, true, HGFS_SHARE_FOLLOW_SYMLINKS});
    const auto open = [&](const std::string& name) {
        return Open(name, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING).status;
    };

    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0a\0sub\0link"s, Host("public")).status, 0u);
    EXPECT_EQ(open("home\0shown\0link\0secret"s), HGFS_STATUS_ACCESS_DENIED);
    // By its path this directory lies in "pub", where links are allowed, but it really is
    // home/own/deep, in the share that follows them.
    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0shown here\0link"s, Host("public")).status,
              HGFS_STATUS_ACCESS_DENIED);
    // The host's own link keeps working beside the mounts.
    EXPECT_EQ(open("home\0own\0host\0secret"s), 0u);
    // Else a second request could be asking where the directory is.
    EXPECT_EQ(TwoNames(HGFS_OP_RENAME_V3, "pub\0a"s, "pub\0b"s).status, HGFS_STATUS_ACCESS_DENIED);
    for (const auto& [from, to] : mounts) {
        EXPECT_EQ(umount2(Host(to).c_str(), MNT_DETACH), 0);
    }
}

// While a directory and a link to the outside change places, nothing is written outside.
TEST_F(HgfsServerTest, ALinkPutInMeanwhileIsNotFollowed) {
    fs::create_directory(Host("pub/dir"));
    fs::create_directory_symlink(Host("public"), Host("pub/trap"));
    std::atomic<bool> isDone = false;
    std::thread other([&] {
        while (!isDone) {
            // Exchanges both names in one step, so pub/dir exists at every moment, either as the
            // directory or as the link to "public". It is the link that a check followed by a
            // separate open would fall for.
            renameat2(AT_FDCWD, Host("pub/dir").c_str(), AT_FDCWD, Host("pub/trap").c_str(),
                      RENAME_EXCHANGE);
        }
    });
    int opened = 0;
    for (int i = 0; i < 3000; i++) {
        opened += Open("pub\0dir\0new"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_OR_CREATE).status == 0;
        // In the real directory there is no "secret", so this could find one only by following the
        // link, and would then empty the file outside.
        opened += Open("pub\0dir\0secret"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_TRUNCATE).status == 0;
        ByName(HGFS_OP_DELETE_FILE_V3, "pub\0dir\0secret"s);
    }
    isDone = true;
    other.join();
    // Some requests must have met the real directory, or the checks below would prove nothing. How
    // many depends on the timing.
    EXPECT_GT(opened, 0);
    EXPECT_FALSE(fs::exists(Host("public/new")));
    EXPECT_EQ(ReadFile(Host("public/secret")), "secret");
}

TEST_F(HgfsServerTest, RightsOfTheShareDecide) {
    WriteFile(Host("ro/old"), "old");
    WriteFile(Host("wo/old"), "old");
    const struct {
        std::string name;
        uint32_t mode;
        uint32_t flags;
        uint32_t status;
    } cases[] = {
        {"ro\0old"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_EXISTING, 0},
        {"ro\0new"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_EXISTING, HGFS_STATUS_ACCESS_DENIED},
        {"ro\0old"s, HGFS_MODE_WRITE_ONLY, HGFS_OPEN_EXISTING, HGFS_STATUS_ACCESS_DENIED},
        {"ro\0old"s, HGFS_MODE_SEQUENTIAL, HGFS_OPEN_EXISTING, HGFS_STATUS_ACCESS_DENIED},
        {"ro\0old"s, HGFS_MODE_READ_ONLY, HGFS_OPEN_CREATE_NEW, HGFS_STATUS_FILE_EXISTS},
        {"ro\0old"s, HGFS_MODE_READ_ONLY, HGFS_OPEN_TRUNCATE, HGFS_STATUS_ACCESS_DENIED},
        {"ro\0new"s, HGFS_MODE_READ_ONLY, HGFS_OPEN_OR_CREATE, HGFS_STATUS_ACCESS_DENIED},
        {"wo\0old"s, HGFS_MODE_READ_ONLY, HGFS_OPEN_EXISTING, HGFS_STATUS_ACCESS_DENIED},
        {"wo\0new"s, HGFS_MODE_READ_ONLY, HGFS_OPEN_OR_CREATE, HGFS_STATUS_NO_SUCH_FILE_OR_DIR},
        {"pub\0x"s, HGFS_MODE_READ_ONLY, 5, HGFS_STATUS_PROTOCOL_ERROR},
        {"pub\0x"s, 3, HGFS_OPEN_EXISTING, HGFS_STATUS_PROTOCOL_ERROR},
    };
    // In a read-only share, opening for reading and writing succeeds for a file that exists, while
    // opening to write only, to truncate or to create is refused. Mode 3 and flags 5 are outside
    // the protocol's values and fail before any right counts.
    for (const auto& each : cases) {
        EXPECT_EQ(Open(each.name, each.mode, each.flags).status, each.status)
            << std::quoted(each.name) << " " << each.mode << " " << each.flags;
    }
    EXPECT_EQ(ByName(HGFS_OP_DELETE_FILE_V3, "ro\0old"s).status, HGFS_STATUS_ACCESS_DENIED);
    // A missing file is reported as missing even where deleting isn't allowed.
    EXPECT_EQ(ByName(HGFS_OP_DELETE_FILE_V3, "ro\0new"s).status, HGFS_STATUS_NO_SUCH_FILE_OR_DIR);
    EXPECT_EQ(ReadFile(Host("ro/old")), "old");
}

// The last close of a file's descriptor fails, as it does where a quota or a server has no space.
TEST_F(HgfsServerTest, LostWritesAreTold) {
    // With room for one descriptor, using either file closes that of the other. The test decides
    // in this way when the last close happens.
    Start({.maxCachedNodes = 1});
    const auto open = [&](const std::string& name) {
        return Open("pub\0"s + name, HGFS_MODE_READ_WRITE, HGFS_OPEN_OR_CREATE).At<uint32_t>(0);
    };
    const uint32_t file = open("file");
    EXPECT_EQ(Write(file, 0, "text").status, 0u);
    const auto lose = [&] {
        struct stat status;
        ASSERT_EQ(stat(Host("pub/file").c_str(), &status), 0);
        fullFile = status.st_ino;
    };
    lose();
    const uint32_t other = open("other");  // takes the file's descriptor
    // The error has already happened, in the close that made room for "other". Closes from here on
    // succeed again, so what the next write reports can only be the remembered error.
    fullFile = 0;
    // Reported by the next use of the handle, and only once: the write after it succeeds.
    EXPECT_EQ(Write(file, 0, "more").status, HGFS_STATUS_NO_SPACE);
    EXPECT_EQ(Write(file, 0, "more").status, 0u);
    lose();
    // Needs a descriptor for "other" and so closes that of "file" a second time with an error.
    // This time nobody writes to the file before its Close, which has to tell it.
    EXPECT_EQ(Write(other, 0, "text").status, 0u);
    fullFile = 0;
    EXPECT_EQ(Close(file), HGFS_STATUS_NO_SPACE);
    // The failed Close has ended the handle nevertheless, so the guest can't try again.
    EXPECT_EQ(Close(file), HGFS_STATUS_INVALID_HANDLE);
    const uint32_t again = open("file");
    lose();
    // Here the descriptor is still open when the guest closes the file, and the error comes from
    // that very close instead of an earlier one.
    EXPECT_EQ(Close(again), HGFS_STATUS_NO_SPACE);
    fullFile = 0;
    EXPECT_EQ(Close(other), 0u);
}

// A file system that is served by a program: this one, which fails and counts what it is asked.
class ServedVolume {
  public:
    explicit ServedVolume(const std::string& path) : path_(path) {
        const std::string options =
            "fd=" + std::to_string(device_.Get()) + ",rootmode=40000,user_id=0,group_id=0";
        // The kernel sends the volume's requests to the descriptor that the options name, so
        // device_ has to be open before the mount.
        isMounted =
            mount("test", path_.c_str(), "fuse", MS_NOSUID | MS_NODEV, options.c_str()) == 0;
        if (isMounted) {
            thread_ = std::thread([this] { Serve(); });
            hasStarted_.wait(false);  // an answer after the end of the mount would fail
        }
    }
    ~ServedVolume() {
        if (isMounted) {
            // Without its mount the volume ends, the read in Serve fails and the loop is left. The
            // thread has to be joined before device_ is closed, as it reads from there.
            umount2(path_.c_str(), MNT_DETACH);
            thread_.join();
        }
    }

    bool isMounted = false;
    std::atomic<int> asked = 0;

  private:
    // A request has its size, operation and number, a reply its size, error and the number.
    void Serve() {
        constexpr uint32_t start = 26;
        std::vector<uint8_t> request(1 << 17);
        // The device hands out one whole request with each read and refuses a buffer that is too
        // small for it.
        while (read(device_.Get(), request.data(), request.size()) > 0) {
            const bool isStart = LoadLittleEndian<uint32_t>(&request[4]) == start;
            const auto number = LoadLittleEndian<uint64_t>(&request[8]);
            std::vector<uint8_t> reply;
            HgfsWriter writer(&reply);
            if (isStart) {
                // The first request is the greeting of the kernel. The answer has 80 bytes, of
                // which 16 are the reply's header and 4 + 4 + 12 + 4 + 40 = 64 its content.
                writer.Put<uint32_t>(80).Put<int32_t>(0).Put(number);
                writer.Put<uint32_t>(7).Put<uint32_t>(31).Zeros(12).Put<uint32_t>(4096).Zeros(40);
            } else {
                asked++;
                // Anything else fails at once and has only the 16 bytes of the header. The caller
                // gets an error instead of waiting, and the count shows that it asked.
                writer.Put<uint32_t>(16).Put<int32_t>(-EIO).Put(number);
            }
            EXPECT_EQ(write(device_.Get(), reply.data(), reply.size()),
                      static_cast<ssize_t>(reply.size()));
            if (isStart) {
                // Set after the reply has been written, since the constructor goes on as soon as
                // it sees this and a test may unmount right away.
                hasStarted_ = true;
                hasStarted_.notify_one();
            }
        }
    }

    std::atomic<bool> hasStarted_ = false;
    const std::string path_;
    const Descriptor device_{open("/dev/fuse", O_RDWR | O_CLOEXEC)};
    std::thread thread_;
};

// The server of another share may have gone: it mustn't hold up what has nothing to do with it.
TEST_F(HgfsServerTest, OtherFileServersAreNotAsked) {
    fs::create_directory(Host("remote"));
    const ServedVolume volume(Host("remote"));
    if (!volume.isMounted) {
        GTEST_SKIP() << "This user can't mount a file system.";
    }
    shares.Add({"remote", Host("remote"), true, true, HGFS_SHARE_FOLLOW_SYMLINKS});
    // Merely finding out whether this path exists would already ask the volume.
    shares.Add({"below", Host("remote/a/b"), true, true, 0});
    EXPECT_EQ(Open("pub\0a"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_CREATE_NEW).status, 0u);
    EXPECT_EQ(TwoNames(HGFS_OP_RENAME_V3, "pub\0a"s, "pub\0b"s).status, 0u);
    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0c"s, "b").status, 0u);
    // Creating, renaming and linking in "pub" must not look up the directories of the other
    // shares, though the server has to know where those lie to judge links.
    EXPECT_EQ(volume.asked, 0);
}

// A read can wait for a file server that has gone: the guest can close the file all the same.
TEST_F(HgfsServerTest, ClosingDoesNotWaitForReads) {
    std::atomic<uint32_t> handles = 0;
    // Uses the table of open files without a server. The session is null throughout, which matches
    // the node that is added without one.
    HgfsNodes nodes(&handles, 1);
    const std::optional<uint32_t> handle =
        nodes.Add({.access = O_RDONLY}, Descriptor(open("/dev/null", O_RDONLY | O_CLOEXEC)));
    ASSERT_TRUE(handle);
    HgfsDescriptor reading;
    HgfsNode node;
    ASSERT_EQ(nodes.Open(nullptr, *handle, HgfsAppend::AsOpened, &reading, &node), 0);
    // The handle ends although `reading` still holds the descriptor. That is closed only with its
    // last holder, so the read that is under way keeps a valid one.
    EXPECT_EQ(nodes.Close(nullptr, *handle), 0);
    EXPECT_TRUE(*reading);
}

TEST_F(HgfsServerTest, FilesWithoutNameOrRightsTakeMore) {
    Start({.maxCachedNodes = 2});
    // The owner's permission is 4, to read only. This handle may write because it created the
    // file, but for an ordinary user the file couldn't be opened for writing again by its name.
    const uint32_t readOnly =
        Open("pub\0a"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_CREATE_NEW, 0, 0, 4).At<uint32_t>(0);
    const uint32_t deleted =
        Open("pub\0b"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_CREATE_NEW).At<uint32_t>(0);
    // The name is gone, so this file can't be opened again either. Both have to go on by the
    // descriptors that they have.
    EXPECT_EQ(ByName(HGFS_OP_DELETE_FILE_V3, "pub\0b"s).status, 0u);
    for (const uint32_t handle : {readOnly, deleted}) {
        EXPECT_EQ(Write(handle, 0, "one").status, 0u);
        EXPECT_EQ(Write(handle, 0, "two", HGFS_WRITE_APPEND).status, 0u);
        EXPECT_EQ(Read(handle), "onetwo");
    }
}

TEST_F(HgfsServerTest, FilesOutliveTheirDescriptors) {
    Start({.maxCachedNodes = 2});
    std::vector<uint32_t> handles;
    for (int i = 0; i < 5; i++) {
        WriteFile(Host("pub/" + std::to_string(i)), std::to_string(i));
        handles.push_back(
            Open("pub\0"s + std::to_string(i), HGFS_MODE_READ_ONLY, 0).At<uint32_t>(0));
    }
    // With 5 files and room for 2 descriptors, some have lost theirs and are opened again by name
    // for this read. The handles stay valid meanwhile.
    for (int i = 0; i < 5; i++) {
        EXPECT_EQ(Read(handles[static_cast<size_t>(i)]), std::to_string(i));
    }
    WriteFile(Host("pub/replacement"), "other");
    fs::rename(Host("pub/replacement"), Host("pub/0"));
    // The name pub/0 now belongs to another file. The handle must fail with status 1 and not read
    // "other" from a file that the guest never opened.
    EXPECT_EQ(Read(handles[0]), "(1)");
    EXPECT_EQ(Open("pub\0"s + "1", HGFS_MODE_SEQUENTIAL, 0).status, 0u);
    EXPECT_EQ(Open("pub\0"s + "2", HGFS_MODE_SEQUENTIAL, 0).status, 0u);
    EXPECT_EQ(Open("pub\0"s + "3", HGFS_MODE_READ_ONLY, 0).status, 0u);
    // At this point some files have a descriptor and others have none. Both kinds must end when no
    // share allows them any more.
    shares.all.clear();
    server->InvalidateObjects();
    EXPECT_EQ(Read(handles[1]), "(2)");
}

// A folder that was empty until its volume was mounted there, or that the user has replaced.
TEST_F(HgfsServerTest, AShareIsWhatIsAtItsPath) {
    EXPECT_EQ(CreateDir("pub\0old"s).status, 0u);
    // The first request may have left the server with the old directory open. The share means
    // whatever is at its path now, so "new" has to appear in the new directory and not in "moved".
    fs::rename(Host("pub"), Host("moved"));
    fs::create_directory(Host("pub"));
    EXPECT_EQ(CreateDir("pub\0new"s).status, 0u);
    EXPECT_TRUE(fs::exists(Host("pub/new")));
}

TEST_F(HgfsServerTest, AHandleDeletesNoOtherFile) {
    WriteFile(Host("pub/file"), "old");
    const uint32_t handle = Open("pub\0file"s, 0, 0).At<uint32_t>(0);
    const auto deleteFile = [&] {
        std::vector<uint8_t> payload;
        // Names the file by its handle in place of a path.
        HgfsWriter(&payload).Zeros(16).LongName({.handle = handle, .byHandle = true});
        return Send(HGFS_OP_DELETE_FILE_V3, payload).status;
    };
    WriteFile(Host("pub/replacement"), "new");
    fs::rename(Host("pub/file"), Host("pub/kept"));
    fs::rename(Host("pub/replacement"), Host("pub/file"));
    // The path of the handle now leads to another file, which must survive. Once the old file is
    // back under that name, the same request deletes it.
    EXPECT_EQ(deleteFile(), HGFS_STATUS_NO_SUCH_FILE_OR_DIR);
    EXPECT_EQ(ReadFile(Host("pub/file")), "new");
    fs::rename(Host("pub/kept"), Host("pub/file"));
    EXPECT_EQ(deleteFile(), 0u);
    EXPECT_FALSE(fs::exists(Host("pub/file")));
}

TEST_F(HgfsServerTest, OpenFilesFollowTheSharesRights) {
    Start({});
    WriteFile(Host("pub/file"), "text");
    const auto open = [&](uint32_t mode) { return Open("pub\0file"s, mode, 0).At<uint32_t>(0); };
    const uint32_t readOnly = open(HGFS_MODE_READ_ONLY);
    const uint32_t readWrite = open(HGFS_MODE_READ_WRITE);
    shares.all.at("pub").mayWrite = false;
    server->InvalidateObjects();
    EXPECT_EQ(Read(readOnly), "text");
    // The handle that could write ends with the right to write, though the share may still be
    // read. The other one goes on until reading is forbidden too.
    EXPECT_EQ(Read(readWrite), "(2)");
    shares.all.at("pub").mayRead = false;
    server->InvalidateObjects();
    EXPECT_EQ(Read(readOnly), "(2)");
}

TEST_F(HgfsServerTest, AttributesAreThoseOfTheFile) {
    ASSERT_EQ(Open("pub\0.x"s, HGFS_MODE_READ_WRITE, HGFS_OPEN_CREATE_NEW, 7).status, 0u);
    std::vector<uint8_t> payload;
    HgfsAttr wanted;
    wanted.mask =
        HGFS_ATTR_SPECIAL_PERMS | HGFS_ATTR_OWNER_PERMS | HGFS_ATTR_SIZE | HGFS_ATTR_WRITE_TIME;
    // The first number has the bits for set-user-id and set-group-id (4 + 2) and the second gives
    // the owner all rights. The check below expects only the latter to arrive.
    wanted.perms = {6, 7, 0, 0};
    wanted.size = 4000;
    wanted.writeTime = HgfsTimeToWire({1'000'000'000, 500});
    HgfsWriter(&payload)
        .Put(HGFS_ATTR_HINT_SET_WRITE_TIME)
        .AttrV2(wanted)
        .Zeros(8)
        .LongName({.name = "pub\0.x"s});
    EXPECT_EQ(Send(HGFS_OP_SETATTR_V3, payload).status, 0u);
    struct stat status;
    ASSERT_EQ(stat(Host("pub/.x").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & (S_ISUID | S_ISGID | S_IRWXU), static_cast<mode_t>(S_IRWXU));
    EXPECT_EQ(status.st_size, 4000);
    EXPECT_EQ(status.st_mtim.tv_sec, 1'000'000'000);

    const Reply reply = ByName(HGFS_OP_GETATTR_V3, "pub\0.x"s);
    const HgfsAttr attr = HgfsReader(reply.payload).AttrV2();
    EXPECT_EQ(attr.mask, 0x2FFFFu);
    // The file's name begins with a dot, which is how the host hides files.
    EXPECT_EQ(attr.flags, HGFS_FLAG_HIDDEN_BY_NAME);
    EXPECT_EQ(attr.size, 4000u);
    EXPECT_EQ(attr.writeTime, wanted.writeTime);
    EXPECT_EQ(attr.fileId, status.st_ino);

    // New files of a directory get its group.
    ASSERT_EQ(mkdir(Host("pub/dir").c_str(), 0700), 0);
    // The host has set this bit, not the guest. The request below changes the permissions of owner
    // and group and doesn't mention the special ones, so the bit must stay.
    ASSERT_EQ(chmod(Host("pub/dir").c_str(), S_ISGID | 0700), 0);
    payload.clear();
    wanted.mask = HGFS_ATTR_OWNER_PERMS | HGFS_ATTR_GROUP_PERMS;
    wanted.perms = {0, 7, 5, 0};
    HgfsWriter(&payload).Zeros(8).AttrV2(wanted).Zeros(8).LongName({.name = "pub\0dir"s});
    EXPECT_EQ(Send(HGFS_OP_SETATTR_V3, payload).status, 0u);
    ASSERT_EQ(stat(Host("pub/dir").c_str(), &status), 0);
    // Owner 7 and group 5 come from the request. The others aren't in its mask and keep the 0 that
    // they had.
    EXPECT_EQ(status.st_mode & 07777, S_ISGID | 0750u);
    ASSERT_EQ(stat(Host("pub/.x").c_str(), &status), 0);

    // The target is given in components too and becomes a path with slashes on the host. "../x"
    // has 4 characters, the length that the attributes below report.
    EXPECT_EQ(TwoNames(HGFS_OP_CREATE_SYMLINK_V3, "pub\0l"s, "..\0x"s).status, 0u);
    EXPECT_EQ(fs::read_symlink(Host("pub/l")), "../x");
    EXPECT_EQ(ByName(HGFS_OP_GETATTR_V3, "pub\0l"s).At<uint32_t>(112), 4u);
    fs::remove_all(Host("ro"));
    // The share is known but its directory has gone, which is a different answer from that for a
    // share that doesn't exist.
    EXPECT_EQ(ByName(HGFS_OP_GETATTR_V3, "ro").status, HGFS_STATUS_GENERIC_ERROR);
    EXPECT_EQ(ByName(HGFS_OP_GETATTR_V3, "none").status, HGFS_STATUS_NO_SUCH_FILE_OR_DIR);
}

TEST_F(HgfsServerTest, CaseIsRepairedOnlyWhereAsked) {
    fs::create_directory(Host("pub/dir"));
    WriteFile(Host("pub/dir/file.TXT"), "text");
    EXPECT_EQ(Open("pub\0Dir\0FILE.txt"s, 0, 0).status, HGFS_STATUS_NO_SUCH_FILE_OR_DIR);
    EXPECT_EQ(Open("pub\0Dir\0FILE.txt"s, 0, 0, 0, HGFS_CASE_INSENSITIVE).status, 0u);
    const uint32_t create = HGFS_OPEN_CREATE_NEW;
    // The directory "Dir" is found as "dir", but the new file has no counterpart to be matched
    // with and keeps the case that the guest gave.
    EXPECT_EQ(Open("pub\0Dir\0New"s, 2, create, 0, HGFS_CASE_INSENSITIVE).status, 0u);
    EXPECT_TRUE(fs::exists(Host("pub/dir/New")));
}

TEST_F(HgfsServerTest, DirectoriesAreListed) {
    // The second name stands for "b/c". The third isn't valid UTF-8 and is missing from the
    // expected list.
    for (const char* name : {"a", "b!%c", "bad\xFF"}) {
        WriteFile(Host("pub/"s + name), name);
    }
    const auto openSearch = [&](const std::string& name) {
        std::vector<uint8_t> payload;
        HgfsWriter(&payload).Zeros(8).LongName({.name = name});
        return Send(HGFS_OP_SEARCH_OPEN_V3, payload);
    };
    // Names with the file that they stand for on the host.
    const auto list = [&](uint32_t handle) {
        std::map<std::string, uint64_t> names;
        // An entry without a name marks the end. The bound of 100 keeps a server that never sends
        // one from hanging the test.
        for (uint32_t i = 0; i < 100; i++) {
            std::vector<uint8_t> payload;
            HgfsWriter(&payload).Put(handle).Put(i).Zeros(12);
            const Reply reply = Send(HGFS_OP_SEARCH_READ_V3, payload);
            // The attributes begin at byte 20, the length of the name is at 16 + 108 = 124 and the
            // name itself at 140.
            const uint32_t length = reply.At<uint32_t>(16 + 108);
            EXPECT_EQ(reply.payload.size(), 17 + length + 128);
            if (length == 0) {
                break;
            }
            const auto name = reply.payload.begin() + 16 + 108 + 16;
            const HgfsAttr attr = HgfsReader(std::span(reply.payload).subspan(20)).AttrV2();
            names[{name, name + length}] = attr.fileId;
        }
        return names;
    };
    const uint32_t handle = openSearch("pub").At<uint32_t>(0);
    struct stat status;
    const auto fileId = [&](const char* name) {
        EXPECT_EQ(stat(Host(name).c_str(), &status), 0);
        return status.st_ino;
    };
    const uint64_t top = fileId("pub");  // and nothing is told of what is above
    EXPECT_EQ(list(handle),
              (std::map<std::string, uint64_t>{
                  {".", top}, {"..", top}, {"a", fileId("pub/a")}, {"b/c", fileId("pub/b!%c")}}));
    EXPECT_EQ(openSearch("wo").status, HGFS_STATUS_ACCESS_DENIED);
    const uint32_t all = openSearch("").At<uint32_t>(0);
    // The list of shares shows "wo" too, but its file number is 0, as the guest may not read
    // there. The entries "." and ".." stand for no directory at all.
    EXPECT_EQ(list(all), (std::map<std::string, uint64_t>{
                             {".", 0}, {"..", 0}, {"pub", top}, {"ro", fileId("ro")}, {"wo", 0}}));
    shares.Add({"late", Host("pub"), true, true, 0});
    // The same handle is read again from index 0, which lists the shares anew, so a share that was
    // added after the search began is seen.
    EXPECT_EQ(list(all).count("late"), 1u);

    // Programs that end in the midst of it keep nobody from his directories.
    for (int i = 0; i < 1000; i++) {
        EXPECT_EQ(openSearch("pub").status, 0u);
    }
    EXPECT_EQ(list(openSearch("pub").At<uint32_t>(0)).size(), 4u);
    std::vector<uint8_t> read;
    HgfsWriter(&read).Put(handle).Zeros(16);
    // This search is older than the thousand and hasn't been used since, so it was among those
    // that went.
    EXPECT_EQ(Send(HGFS_OP_SEARCH_READ_V3, read).status, HGFS_STATUS_INVALID_HANDLE);
}

// A program opens files in sequential mode and ends. Others go on, as does one that reads so
// itself.
TEST_F(HgfsServerTest, APositionOutlivesItsDescriptor) {
    Start({.maxCachedNodes = 3});
    WriteFile(Host("pub/file"), "0123456789");
    const auto open = [&] {
        const Reply reply = Open("pub\0file"s, HGFS_MODE_SEQUENTIAL | HGFS_MODE_READ_WRITE, 0);
        EXPECT_EQ(reply.status, 0u);
        return reply.At<uint32_t>(0);
    };
    const auto read = [&](uint32_t handle) {
        std::vector<uint8_t> payload;
        // Each read sends offset 0. In sequential mode it is ignored, and the position goes on
        // from 0 to 3 to 6.
        HgfsWriter(&payload).Put(handle).Put<uint64_t>(0).Put<uint32_t>(3).Zeros(8);
        const Reply reply = Send(HGFS_OP_READ_V3, payload);
        return std::string(reply.payload.begin() + 12,
                           reply.payload.begin() + 12 + reply.At<uint32_t>(0));
    };
    const uint32_t handle = open();
    EXPECT_EQ(read(handle), "012");
    // Ten more files with room for three descriptors push out the first one's, and with it the
    // position that the kernel kept. The server has to carry that over when it opens the file
    // again.
    for (int i = 0; i < 10; i++) {
        open();
    }
    EXPECT_EQ(read(handle), "345");
    EXPECT_EQ(Write(handle, 0, "x").status, 0u);
    // The write also sent offset 0 but landed at 6, behind the two reads of 3 bytes.
    EXPECT_EQ(ReadFile(Host("pub/file")), "012345x789");
}

// The one that has the most loses its oldest.
TEST_F(HgfsServerTest, HandlesThatNobodyClosesMakeRoom) {
    WriteFile(Host("pub/file"), "text");
    // A second channel to the same server, so both draw on the same table of open files. The swaps
    // below make the helpers speak for one or the other.
    std::unique_ptr<HgfsTransport> other = server->Connect(0, 65'536);
    const auto open = [&] { return Open("pub\0file"s, 0, 0).At<uint32_t>(0); };
    const uint32_t mine = open();
    std::swap(transport, other);
    const uint32_t first = open();
    const uint32_t second = open();
    // With the two before, this session opens 65,537 files and passes the limit. Its oldest handle
    // goes.
    for (int i = 0; i < 65'535; i++) {
        open();
    }
    EXPECT_EQ(Read(first), "(2)");
    EXPECT_EQ(Read(second), "text");
    std::swap(transport, other);
    // This handle is older than all the others, but its session has only the one, so it isn't the
    // one to pay.
    EXPECT_EQ(Read(mine), "text");
}

std::vector<uint8_t> PacketV4(uint32_t operation, uint64_t session,
                              const std::vector<uint8_t>& payload) {
    std::vector<uint8_t> packet;
    HgfsWriter writer(&packet);
    // Nine fields of 4 bytes, the session's 8 and 8 zeros make up the 52 bytes of the header. The
    // packet gives both its whole size and that of the header.
    writer.Put<uint32_t>(2).Put(HGFS_V4_MARKER).Put(static_cast<uint32_t>(52 + payload.size()));
    writer.Put<uint32_t>(52).Put<uint32_t>(9).Put(operation).Put<uint32_t>(0).Put<uint32_t>(1);
    writer.Put<uint32_t>(0).Put(session).Zeros(8);
    packet.insert(packet.end(), payload.begin(), payload.end());
    return packet;
}

TEST_F(HgfsServerTest, SessionsBeginAndEnd) {
    std::vector<uint8_t> reply(4096);
    std::vector<uint8_t> data(4096);
    const auto send = [&](uint32_t operation, uint64_t session, std::vector<uint8_t> payload) {
        const std::vector<uint8_t> request = PacketV4(operation, session, payload);
        HgfsPacket packet = {.request = request, .reply = reply, .data = data};
        EXPECT_GE(transport->Receive(&packet), 52u);
        data.resize(4096);
        // Replies have their status at byte 24 and their payload from 52, where a new session's
        // reply begins with its id.
        return LoadLittleEndian<uint32_t>(&reply[24]);
    };
    const std::vector<uint8_t> create(16);
    EXPECT_EQ(send(HGFS_OP_CREATE_SESSION_V4, 0, create), 0u);
    const auto session = LoadLittleEndian<uint64_t>(&reply[52]);

    std::vector<uint8_t> search;
    HgfsWriter(&search).Zeros(8).LongName({.name = "pub"});
    EXPECT_EQ(send(HGFS_OP_SEARCH_OPEN_V3, session, search), 0u);
    const auto handle = LoadLittleEndian<uint32_t>(&reply[52]);
    std::vector<uint8_t> read;
    HgfsWriter(&read).Put<uint32_t>(1).Zeros(4).Put(handle).Put<uint32_t>(4096).Zeros(4);
    EXPECT_EQ(send(HGFS_OP_SEARCH_READ_V4, session, read), 0u);
    // The directory is empty, so the entries are "." and "..", and the end is told in the same
    // reply.
    EXPECT_EQ(LoadLittleEndian<uint32_t>(&reply[52]), 2u);
    EXPECT_EQ(LoadLittleEndian<uint32_t>(&reply[60]), HGFS_SEARCH_END);
    EXPECT_EQ(LoadLittleEndian<uint32_t>(&data[0]), 160u);  // 152, the name and its NUL, aligned

    EXPECT_EQ(send(HGFS_OP_SET_WATCH_V4, session, search), HGFS_STATUS_PROTOCOL_ERROR);
    // The number is beyond the table of operations and gets the same answer as the watch, which
    // has a row there.
    EXPECT_EQ(send(60, session, search), HGFS_STATUS_PROTOCOL_ERROR);
    EXPECT_EQ(send(HGFS_OP_DESTROY_SESSION_V4, session, create), 0u);
    // A V4 request that names an ended session is refused, where an older one would simply get a
    // new session.
    EXPECT_EQ(send(HGFS_OP_SEARCH_READ_V4, session, read), HGFS_STATUS_STALE_SESSION);
    // The limit is 1024, and all places are free: the one session has been destroyed and no V3
    // packet was sent here, which would have begun a default session.
    for (int i = 0; i < 1024; i++) {
        ASSERT_EQ(send(HGFS_OP_CREATE_SESSION_V4, 0, create), 0u);
    }
    EXPECT_EQ(send(HGFS_OP_CREATE_SESSION_V4, 0, create), HGFS_STATUS_TOO_MANY_SESSIONS);
}

TEST_F(HgfsServerTest, AReplyStaysInItsBuffer) {
    WriteFile(Host("pub/file"), std::string(100, 'x'));
    const uint32_t handle = Open("pub\0file"s, 0, 0).At<uint32_t>(0);
    std::vector<uint8_t> payload;
    HgfsWriter(&payload).Put(handle).Zeros(8).Put<uint32_t>(100).Zeros(8);
    EXPECT_EQ(Send(HGFS_OP_READ_V3, payload, 8 + 113).status, 0u);
    // The read needs 8 bytes of header, 12 before the data, the 100 asked for and one more, 121 in
    // all. With 120 it is refused.
    EXPECT_EQ(Send(HGFS_OP_READ_V3, payload, 8 + 112).status, HGFS_STATUS_INVALID_NAME);
    payload.clear();
    HgfsWriter(&payload).Zeros(16).LongName({.name = "pub"});
    // Behind the header 92 bytes are left, too few for the attributes. The operation's success
    // becomes an error while the reply is put together.
    EXPECT_EQ(Send(HGFS_OP_GETATTR_V3, payload, 100).status, HGFS_STATUS_GENERIC_ERROR);
}

// Packets with fields changed at random reach every operation; none may touch what is outside.
TEST_F(HgfsServerTest, ChangedPacketsDoNoHarm) {
    // A fixed seed gives the same packets in each run, so a failure can be repeated.
    std::mt19937 random(1);
    fs::create_directory_symlink(Host("public"), Host("pub/up"));
    const std::string names[] = {"pub", "pub\0up\0secret"s, "pub\0up"s, "pub\0f"s, "ro\0f"s, ""};
    std::vector<uint8_t> reply(8192);
    std::vector<uint8_t> data(8192);
    for (int i = 0; i < 30000; i++) {
        const uint32_t operation = random() % 49;
        std::vector<uint8_t> payload;
        HgfsWriter writer(&payload);
        // Sizes of the fields that stand before a name in the various requests, such as 16 for a
        // deletion and 64 for opening a file. Only with the right one does the server find the
        // name where it looks.
        constexpr size_t heads[] = {0, 8, 9, 12, 16, 17, 20, 54, 64, 72, 120, 124};
        writer.Zeros(heads[random() % std::size(heads)]);
        for (int name = 0; name < 2; name++) {
            const std::string& text = names[random() % std::size(names)];
            operation < HGFS_OP_OPEN_V3 ? writer.ShortName(text) : writer.LongName({.name = text});
        }
        writer.Zeros(random() % 100);
        for (uint32_t changes = random() % 6; changes > 0; changes--) {
            // Two in three changes write a value from 0 to 7. Modes, flags and the like are that
            // small, so more packets get past the first checks than with random bytes alone.
            payload[random() % payload.size()] =
                static_cast<uint8_t>(random() % 3 == 0 ? random() : random() % 8);
        }
        std::vector<uint8_t> request = payload;
        if (operation < HGFS_OP_OPEN_V3) {
            // V1 and V2 have their header in the first 8 bytes of the packet, so the operation is
            // written over what the payload has there.
            request.resize(std::max<size_t>(request.size(), 8));
            StoreLittleEndian(&request[4], operation);
        } else {
            request = PacketV4(operation, 0, payload);
            if (operation <= HGFS_OP_WRITE_WIN32_STREAM_V3) {
                // Leaves the last 8 of the header's 52 bytes, which are zero, and makes them the
                // short header of V3 with the operation at byte 4.
                request.erase(request.begin(), request.begin() + 44);
                StoreLittleEndian(&request[4], operation);
            }
        }
        HgfsPacket packet = {.request = request, .reply = reply, .data = data};
        ASSERT_LE(transport->Receive(&packet), reply.size());
    }
    EXPECT_EQ(ReadFile(Host("public/secret")), "secret");
    // "public" must still hold its one file, although pub/up leads there and both names of a
    // request could go through it.
    EXPECT_EQ(std::distance(fs::directory_iterator(Host("public")), {}), 1);
}

}  // namespace
