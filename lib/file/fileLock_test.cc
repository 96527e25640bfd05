// Lock directories: exclusion between processes, members that the dead leave, and what stays behind
// when calls fail. Sleeping takes no time here, except in processes that contend.
#include "lib/file/fileLock.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "lib/file/fileLockInt.h"
#include "lib/file/skippedSleep.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/user/msgList.h"

namespace {

using Texts = std::vector<std::string>;

// Runs the public calls on a directory of the test's own and compares what they return with the
// member files that are then on disk. Tests lock through `Lock`, plant members of other holders
// with `PutMember`, and read the result back with `Members`. The ids of this host and process are
// taken from the code under test, so that a planted text can match the real ones or differ from
// them in a single field.
class FileLockTest : public testing::Test {
  protected:
    // Tries once unless told to wait, and passes no message list, so a failure shows in `error_`
    // alone. A token that the caller doesn't keep is released at the end of the statement.
    std::unique_ptr<FileLockToken> Lock(FileLockMode mode, uint32_t maxWaitMs = 0) {
        return FileLock_Lock(path_, mode, maxWaitMs, &error_, nullptr);
    }
    // A missing lock directory gives an empty list, since the iterator takes an error code and
    // doesn't throw. The names are sorted because directories list in no fixed order, and tests
    // compare two such lists.
    Texts Members() {
        Texts names;
        std::error_code none;
        for (const auto& entry : std::filesystem::directory_iterator(locks_, none)) {
            names.push_back(entry.path().filename());
        }
        std::ranges::sort(names);
        return names;
    }
    // Pads the text with zero bytes, or cuts it, to `size`; a size other than 512 makes a member
    // that isn't whole. Writing to a name that exists truncates the file but keeps its inode, so
    // locks and descriptors on it stay good.
    void PutMember(const std::string& name, std::string text, size_t size = kFileLockMemberSize) {
        std::filesystem::create_directory(locks_);
        text.resize(size);
        std::ofstream(locks_ + "/" + name) << text;
    }

    // Must stay ahead of the paths below: members are initialised in the order of their
    // declaration, and `locks_` is built from `path_`, which is built from this.
    const TestDirectory directory_;
    // Longer than strings keep inside themselves.
    const std::string path_ = directory_.Path("disk-with-a-long-name");
    const std::string locks_ = path_ + ".lck";
    const std::string& host_ = FileLockMachineID();
    const std::string& boot_ = FileLockBootID();
    const std::string& pidNamespace_ = FileLockPidNamespace();
    // Like "4711-98765(qev)". A running process has a signature, so `value()` doesn't throw here.
    const std::string self_ = FileLockProcessSignature(getpid()).value();
    // Not a value that the calls store on success, so a test that expects 0 sees that it was
    // really written.
    int error_ = -1;
};

TEST_F(FileLockTest, SharedLocksCoexistAndExclusiveOnesDoNot) {
    const auto shared = Lock(FileLockMode::Shared);
    ASSERT_NE(shared, nullptr);
    EXPECT_EQ(error_, 0);
    auto shared2 = Lock(FileLockMode::Shared);
    ASSERT_NE(shared2, nullptr);
    const Texts both = Members();
    EXPECT_EQ(both.size(), 2u);

    EXPECT_EQ(Lock(FileLockMode::Exclusive), nullptr);
    EXPECT_EQ(error_, EAGAIN);
    MsgList messages;
    const uint64_t before = skippedNs;
    EXPECT_EQ(FileLock_Lock(path_, FileLockMode::Exclusive, 30000, &error_, &messages), nullptr);
    // Of the 30000 ms asked for, at least 29.9 s must have been spent in sleeps that were counted
    // but not slept. Giving up early would fail here.
    EXPECT_GE(skippedNs - before, 29'900'000'000u);
    EXPECT_EQ(error_, EAGAIN);
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.fileLock.posix");
    // The waiter that ran out of time has taken its own member away again; just the two shared
    // ones are left.
    EXPECT_EQ(Members(), both);
    EXPECT_TRUE(FileLock_IsLocked(path_, nullptr, nullptr));

    EXPECT_TRUE(FileLock_Unlock(std::move(shared2), &error_, nullptr));
    // Takes the member of `shared` away, though its token lives on. A lock is what lies in the
    // directory, so the file now counts as free and the exclusive lock below is granted.
    std::filesystem::remove_all(locks_);
    EXPECT_FALSE(FileLock_IsLocked(path_, &error_, nullptr));
    EXPECT_EQ(error_, 0);
    auto exclusive = Lock(FileLockMode::Exclusive);
    ASSERT_NE(exclusive, nullptr);
    EXPECT_EQ(Lock(FileLockMode::Shared), nullptr);
    std::filesystem::remove_all(locks_);
    // The token is used up although this returns false; ENOENT tells that its member had gone
    // before.
    EXPECT_FALSE(FileLock_Unlock(std::move(exclusive), &error_, nullptr));
    EXPECT_EQ(error_, ENOENT);
}

// However a process names the file.
TEST_F(FileLockTest, PathsLeadToTheSameLock) {
    // The link leads back to the directory that holds it, so "link//link/" goes through it twice
    // and still ends at the same file.
    std::filesystem::create_symlink(directory_.Path(), directory_.Path("link"));
    const auto held = Lock(FileLockMode::Exclusive);
    ASSERT_NE(held, nullptr);
    const std::filesystem::path old = std::filesystem::current_path();
    std::filesystem::current_path(directory_.Path());
    const std::string name = std::filesystem::path(path_).filename();
    for (const std::string way : {"", "./", "link/", "link//link/"}) {
        EXPECT_EQ(FileLock_Lock(way + name, FileLockMode::Shared, 0, &error_, nullptr), nullptr)
            << way;
    }
    // The working directory belongs to the whole process, so later tests would start in a
    // directory that is deleted with this test.
    std::filesystem::current_path(old);
    EXPECT_EQ(Members().size(), 1u);
}

TEST_F(FileLockTest, JudgesMembers) {
    // The largest 32-bit id, beyond what Linux gives out, so looking it up finds no process.
    const std::string dead = "2147483647-5(gone)";
    // This process's id with a start time that isn't its own, as when an id has been given out
    // again: the lookup finds a process, but 1 differs from its start time.
    const std::string reused = std::to_string(getpid()) + "-1(other)";
    const std::string bare = std::to_string(getpid());
    // Cuts the start time out of the signature. For "4711-98765(qev)" the dash is at 4 and the
    // parenthesis at 10, so it takes 10 - 4 - 1 = 5 characters from 5 on: "98765".
    const std::string started =
        self_.substr(self_.find('-') + 1, self_.find('(') - bare.size() - 1);
    // `holds` says that the member keeps a shared lock from being granted and stays; the others
    // are removed by whoever locks. A wrong checksum discards a member of this host, while one of
    // another host stays in force with the same checksum. In the older form the process id stands
    // alone, and the parser joins it with the fifth field: "4711" and "98765" become "4711-98765",
    // which is then compared with the running process.
    const struct {
        std::string text;
        size_t size;
        bool holds;
    } rows[] = {
        {host_ + " " + self_ + " 1 X 5", 512, true},
        {host_ + " " + self_ + " 1 X 5 other=x", 512, true},
        {host_ + " " + dead + " 1 X 5 lc=1", 512, false},
        {host_ + " " + reused + " 1 X 5 lc=1", 512, false},
        {host_ + " " + self_ + " 1 X 5 lc=1", 512, false},  // copied with its directory
        {"uuid=4711 " + dead + " 1 X 5 lc=1", 512, true},
        {"AAAAAAAAAAAAAAAA " + dead + " 1 X 5 lc=1", 512, true},           // another host
        {"AAAAAAAAAAAAAAAA " + self_ + " 1 X 5 lc=1", 512, true},          // with the same process
        {"AAAAAAAAAAAAAAAA " + dead + " 4294967295 X 5", 512, true},       // the last place
        {host_ + " " + bare + " 1 X " + started + " other=x", 512, true},  // the older form
        {host_ + " " + bare + " 1 X 1 other=x", 512, false},
        {host_ + " " + self_ + " 1 Y 5", 512, false},
        {host_ + " " + self_ + " one X 5", 512, false},
        {host_ + " " + self_ + " 1 X 5 lc=", 512, false},
        {host_ + " " + self_ + " 1 X", 512, false},
        {host_ + " " + self_ + " 1 X 5", 511, false},
        {"", 512, false},
        {std::string(512, 'x'), 512, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        PutMember("M00007.lck", row.text, row.size);
        // The token is a temporary and is gone before the next line, so `Members` sees the planted
        // file or nothing.
        EXPECT_EQ(Lock(FileLockMode::Shared) == nullptr, row.holds);
        EXPECT_EQ(Members(), row.holds ? Texts{"M00007.lck"} : Texts{});
        std::filesystem::remove_all(locks_);
    }
}

// A host that has changed its name since is the same one until it boots again. Another pid
// namespace has other processes under the same ids.
TEST_F(FileLockTest, KnowsItsHostByTheBoot) {
    // Without these two ids, members are judged by the host's name alone, and the rows with the
    // old name would come out differently.
    if (boot_.empty() || pidNamespace_.empty()) {
        GTEST_SKIP() << "the host tells no boot id or pid namespace";
    }
    const std::string oldName = "AAAAAAAAAAAAAAAA ";
    const std::string name = host_ + " ";
    const std::string dead = "2147483647-5(gone) 1 X 5";
    const std::string reused = std::to_string(getpid()) + "-1(other) 1 X 5";
    const std::string alive = self_ + " 1 X 5";
    const std::string boot = " boot=" + boot_;
    const std::string otherBoot = " boot=00000000-0000-4000-8000-000000000000";
    const std::string pids = " pidns=" + pidNamespace_;
    const std::string otherPids = " pidns=1";
    const std::string host = " host=" + FileLockInstallationID();
    enum class Holder { None, ThisHost, OtherHost };
    // A member with this boot's id and a namespace is judged by the namespace, whatever name it
    // bears. If either is missing or the boot is another one, the host's name decides, and after
    // it the installation's id. So the old name with `dead + boot` and no namespace belongs to
    // another host, while the present name with another boot is looked up here and found dead.
    const struct {
        std::string text;
        Holder holder;
    } rows[] = {
        {oldName + alive + boot + pids, Holder::ThisHost},
        {oldName + dead + boot + pids, Holder::None},
        {oldName + reused + boot + pids, Holder::None},
        {oldName + dead + otherBoot + pids, Holder::OtherHost},
        {oldName + dead + boot + otherPids, Holder::OtherHost},
        {oldName + dead + boot, Holder::OtherHost},
        {oldName + dead + pids, Holder::OtherHost},
        {oldName + dead, Holder::OtherHost},
        // A sandbox with the host's name. Its process may be alive, whatever has its id here.
        {name + dead + boot + otherPids, Holder::OtherHost},
        {name + reused + boot + otherPids, Holder::OtherHost},
        {name + dead + otherBoot + otherPids, Holder::None},  // from before the host's reboot
        {name + dead + otherBoot + pids + host, Holder::None},
        {name + dead + otherBoot + pids + " host=1", Holder::OtherHost},  // a host of equal name
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        PutMember("M00007.lck", row.text);
        // The planted process is the test itself, so its own id is expected back. Dead members and
        // those of other hosts give no id.
        EXPECT_EQ(FileLock_GetLocalHolder(path_, FileLockMode::Shared),
                  row.holder == Holder::ThisHost ? std::optional(getpid()) : std::nullopt);
        MsgList messages;
        const auto token = FileLock_Lock(path_, FileLockMode::Shared, 0, &error_, &messages);
        EXPECT_EQ(token != nullptr, row.holder == Holder::None);
        const std::string told = MsgList_ToString(messages);
        // The user is told of the member and its directory just when another host is in the way; a
        // live process of this host is left to `FileLock_GetLocalHolder`.
        EXPECT_EQ(told.find("'M00007.lck' of the lock directory '" + locks_ + "'") != told.npos,
                  row.holder == Holder::OtherHost)
            << told;
        std::filesystem::remove_all(locks_);
    }
}

// Where process ids say nothing, since the holder is in a container or the host has booted since,
// its member file is locked as long as the holder lives.
TEST_F(FileLockTest, KnowsTheDeadByTheirFiles) {
    const std::string here = " boot=" + boot_;
    const std::string other = " boot=00000000-0000-4000-8000-000000000000";
    const std::string host = " host=" + FileLockInstallationID();
    if (boot_.empty() || FileLockInstallationID().empty()) {
        GTEST_SKIP() << "the host has no boot id or machine id";
    }
    struct stat around;
    ASSERT_EQ(stat(directory_.Path().c_str(), &around), 0);
    // Major number 0 means a file system without a device of its own, such as tmpfs. There a
    // matching installation id doesn't prove that a member from before a reboot is this host's, so
    // the row with `other + host` and a free file expects another result.
    const bool isOnDisk = major(around.st_dev) != 0;
    enum class File {
        Locked,
        ReadLocked,  // by somebody else, who may only read it
        Free,
        Copy,  // or seen through another file system
    };
    const struct {
        std::string host;
        File file;
        bool isDead;
        // Namespace 1 isn't this process's, so the id 7 isn't looked up and the lock on the file
        // has to decide.
        std::string process = "7-5(qev) 1 X 5 pidns=1";
        // What `FileLock_GetLocalHolder` returns when the file is locked: 0 for a holder in
        // another container, whose id means nothing here.
        pid_t holder = 0;
    } rows[] = {
        {here, File::Locked, false},
        {here, File::ReadLocked, true},
        {here, File::Free, true},
        {here, File::Copy, false},
        {other + host, File::Locked, false},  // a container with a boot id of its own
        {other + host, File::Free, isOnDisk},
        {other + host, File::Copy, false},
        {other + " host=1", File::Free, false},
        {other, File::Free, false},
        // Of an earlier sandbox that hid start times as well.
        {here, File::Free, true, std::to_string(getpid()) + "-0 1 X 0 pidns=" + pidNamespace_},
        // In another time namespace, where its start has another time.
        {here, File::Locked, false,
         std::to_string(getpid()) + "-1(qev) 1 X 1 pidns=" + pidNamespace_, getpid()},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.host + " " + std::to_string(static_cast<int>(row.file)));
        // The file has to exist first, because its text below must name its own device and inode.
        PutMember("M00007.lck", "");
        const Descriptor holder(open((locks_ + "/M00007.lck").c_str(), O_RDWR | O_CLOEXEC));
        struct flock whole = {};
        whole.l_type = row.file == File::Locked       ? F_WRLCK
                       : row.file == File::ReadLocked ? F_RDLCK
                                                      : F_UNLCK;
        // This lock belongs to the open file, not to the process, so the check meets it through
        // another descriptor of the same process, and closing that one doesn't drop it. A read
        // lock passes unnoticed, as the check asks for a read lock itself. For a free file F_UNLCK
        // changes nothing.
        ASSERT_EQ(fcntl(holder.Get(), F_OFD_SETLK, &whole), 0);
        struct stat status;
        ASSERT_EQ(fstat(holder.Get(), &status), 0);
        // One more than the real inode makes the text that of another file. Whether this one is
        // locked then says nothing, and the member has to be respected.
        const ino_t inode = status.st_ino + (row.file == File::Copy ? 1 : 0);
        // Writes to the same inode, so the lock taken above still covers the file.
        PutMember("M00007.lck", "AAAAAAAAAAAAAAAA " + row.process + row.host + " file=" +
                                    std::to_string(status.st_dev) + ":" + std::to_string(inode));
        EXPECT_EQ(FileLock_GetLocalHolder(path_, FileLockMode::Shared),
                  row.file == File::Locked ? std::optional(row.holder) : std::nullopt);
        EXPECT_EQ(Lock(FileLockMode::Exclusive) != nullptr, row.isDead);
        std::filesystem::remove_all(locks_);
    }
}

TEST_F(FileLockTest, TheDeadHoldNothingOnARenamedHost) {
    if (boot_.empty() || pidNamespace_.empty()) {
        GTEST_SKIP() << "the host tells no boot id or pid namespace";
    }
    // The child gives up its token without releasing it, so that its member outlives it, and
    // leaves with `_exit`, which runs no destructors: the test's directory stays for the parent.
    const pid_t child = fork();
    if (child == 0) {
        (void)Lock(FileLockMode::Exclusive).release();
        _exit(0);
    }
    ASSERT_EQ(waitpid(child, nullptr, 0), child);
    ASSERT_EQ(Members().size(), 1u);
    // Overwrites the 16 characters of the host's name in place. A stream opened for reading and
    // writing doesn't truncate, so the execution, boot and namespace behind it stay and still
    // identify the process.
    std::fstream(locks_ + "/" + Members()[0]) << std::string(host_.size(), 'A');
    EXPECT_NE(Lock(FileLockMode::Exclusive), nullptr) << error_;
}

// The lock directory admits whoever may write to the one around it, and is its owner's.
TEST_F(FileLockTest, FollowsTheRightsOfTheDirectoryAround) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root makes directories for others";
    }
    // Mode and owner of the directory around, and the mode that the lock directory should get.
    // With 0733 others may write there but not list; the lock directory comes out as 0777, so they
    // can read the members too. The 0777 inside 0770 opens nothing to strangers, who can't get
    // through the directory around it. The sticky bit of 01777 is carried over.
    const struct {
        mode_t around;
        uid_t owner;
        mode_t lock;
    } rows[] = {
        {0755, 0, 0755}, {0700, 0, 0700},   {0700, 1234, 0700}, {0775, 1234, 0775},
        {0733, 0, 0777}, {01777, 0, 01777}, {0770, 1234, 0777},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::oct << row.around << " of " << row.owner);
        ASSERT_EQ(0, chmod(directory_.Path().c_str(), row.around));
        ASSERT_EQ(0, chown(directory_.Path().c_str(), row.owner, row.owner));
        const auto held = Lock(FileLockMode::Exclusive);
        ASSERT_NE(held, nullptr);
        struct stat status;
        ASSERT_EQ(0, stat(locks_.c_str(), &status));
        // The mask drops the file type and keeps the sticky bit along with the permissions.
        EXPECT_EQ(status.st_mode & 07777, row.lock);
        EXPECT_EQ(status.st_uid, row.owner);
        EXPECT_EQ(status.st_gid, row.owner);
    }
    // An older version's, open to everybody. The owner of the directory around keeps his access.
    ASSERT_EQ(0, chmod(directory_.Path().c_str(), 0755));
    ASSERT_EQ(0, chown(directory_.Path().c_str(), 1234, 1234));
    PutMember("M00007.lck", host_ + " 2147483647-5(gone) 1 X 5");
    ASSERT_EQ(0, chmod(locks_.c_str(), 0777));
    // Takes over a directory that exists already: the dead member is no obstacle, and mode and
    // owner are brought into line with the directory around. The token is kept so that the
    // directory is still there for the checks below.
    const auto held = Lock(FileLockMode::Exclusive);
    EXPECT_EQ(std::filesystem::status(locks_).permissions(), std::filesystem::perms(0755));
    struct stat status;
    ASSERT_EQ(0, stat(locks_.c_str(), &status));
    EXPECT_EQ(status.st_uid, 1234U);
}

// Root's copy of a machine can keep the owner that it had elsewhere.
TEST_F(FileLockTest, RootLocksWhereTheOwnerCannot) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root gets everywhere";
    }
    const std::string machine = directory_.Path("machine");
    // User 1234 can't even reach `machine` now, so the lock can't depend on what that owner may
    // do. In the second round, with 0555, he may not write to it either.
    ASSERT_EQ(0, chmod(directory_.Path().c_str(), 0700));
    for (const mode_t mode : {0755, 0555}) {
        std::filesystem::create_directory(machine);
        ASSERT_EQ(0, chown(machine.c_str(), 1234, 1234));
        ASSERT_EQ(0, chmod(machine.c_str(), mode));
        int error = 0;
        const auto held =
            FileLock_Lock(machine + "/disk", FileLockMode::Exclusive, 0, &error, nullptr);
        EXPECT_NE(held, nullptr) << error;
    }
}

TEST_F(FileLockTest, ForeignEntriesCountForNothing) {
    const std::string other = directory_.Path("other");
    // A member of this live process, which would block the lock if it were found through one of
    // the links below.
    PutMember("M00006.lck", host_ + " " + self_ + " 1 X 5");
    std::filesystem::rename(locks_, other);
    std::filesystem::create_directory_symlink(other, locks_);
    EXPECT_NE(Lock(FileLockMode::Exclusive), nullptr) << error_;

    std::filesystem::create_directory(locks_);
    std::filesystem::create_symlink(other + "/M00006.lck", locks_ + "/M00007.lck");
    // Opening a FIFO to read waits until somebody opens it to write, so a reader of members that
    // didn't look at the type first could hang here.
    ASSERT_EQ(0, mkfifo((locks_ + "/M00008.lck").c_str(), 0600));
    std::filesystem::create_directories(locks_ + "/@index/of a file server");
    EXPECT_NE(Lock(FileLockMode::Exclusive), nullptr) << error_;
    // The live member behind the link hasn't been deleted in passing.
    EXPECT_TRUE(std::filesystem::exists(other + "/M00006.lck"));
}

// Who may only read leaves no trace, but waits for a writer all the same.
TEST_F(FileLockTest, ReadersRespectAnExclusiveLockOfOthers) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "needs a second user";
    }
    ASSERT_EQ(0, chmod(directory_.Path().c_str(), 0755));
    // With this mask, files get no rights for others unless they are set explicitly. The stranger
    // below must still be able to see the lock. The mask is the whole process's, so it's put back
    // at once.
    const mode_t mask = umask(077);
    auto held = Lock(FileLockMode::Exclusive);
    umask(mask);
    // On Linux `setfsuid` changes the user for file access of the calling thread alone, and
    // leaving 0 gives up root's override of permissions. The thread ends with it, so the test
    // itself stays root. A granted token is released inside the thread.
    const auto lockAsStranger = [&](FileLockMode mode) {
        int error = 0;
        std::thread([&] {
            setfsuid(1234);
            const auto token = FileLock_Lock(path_, mode, 0, &error, nullptr);
        }).join();
        return error;
    };
    EXPECT_EQ(EAGAIN, lockAsStranger(FileLockMode::Shared));
    EXPECT_EQ(EACCES, lockAsStranger(FileLockMode::Exclusive));
    held.reset();
    EXPECT_EQ(0, lockAsStranger(FileLockMode::Shared));
}

// Two paths that resolve to different names, as bind mounts do. A hard link plays them.
TEST_F(FileLockTest, RespectsItsOwnLockBehindABindMount) {
    const auto held = Lock(FileLockMode::Exclusive);
    ASSERT_NE(held, nullptr);
    const std::string name = Members().at(0);
    std::filesystem::create_directories(directory_.Path("bound/disk.lck"));
    const std::string bound = directory_.Path("bound/disk");
    // The same inode under a second lock directory. Its checksum is of the first directory's path,
    // which by itself would make it look like a copy, as in the `lc=1` row of `JudgesMembers`; it
    // must neither be ignored nor deleted.
    std::filesystem::create_hard_link(locks_ + "/" + name, bound + ".lck/" + name);
    EXPECT_EQ(FileLock_Lock(bound, FileLockMode::Exclusive, 0, &error_, nullptr), nullptr);
    EXPECT_EQ(error_, EAGAIN);
    EXPECT_TRUE(std::filesystem::exists(bound + ".lck/" + name));
}

// A member with a lease on it stops the process while it chooses its number.
TEST_F(FileLockTest, StartsAgainWhenTakenForDead) {
    std::filesystem::create_directory(locks_);
    // While the write lease stands, whoever opens this file is held up in the call, which stops
    // the locker at a known point.
    Descriptor lease(open((locks_ + "/M00007.lck").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // The holder is told of an opener by a signal; this one is ignored by default.
    if (fcntl(lease.Get(), F_SETSIG, SIGURG) != 0 || fcntl(lease.Get(), F_SETLEASE, F_WRLCK) != 0) {
        GTEST_SKIP() << "the file system of the test's directory has no leases";
    }
    std::unique_ptr<FileLockToken> token;
    std::thread locker([&] { token = Lock(FileLockMode::Exclusive, FILELOCK_WAIT_INFINITE); });
    // Three entries are the leased one and two that the locker has made, so it's now in the middle
    // of queueing.
    while (Members().size() < 3) {
        std::this_thread::yield();
    }
    // Does what another process would do that takes the locker for dead: both of its entries go
    // while it's stopped. If it went on regardless, it would hold a lock that nobody else can see.
    for (const std::string& name : Members()) {
        if (name != "M00007.lck") {
            std::filesystem::remove(locks_ + "/" + name);
        }
    }
    lease = {};  // goes on
    locker.join();
    EXPECT_NE(token, nullptr) << error_;
    // The locker's new member; the empty M00007.lck was no valid member and has been removed.
    EXPECT_EQ(Members().size(), 1u);
}

// Others on this host and elsewhere delete members that are being read here.
TEST_F(FileLockTest, MembersDisappearOnNfs) {
    // A shared lock of another host, which can't be judged dead but doesn't stand in the way of a
    // shared one.
    PutMember("M00007.lck", "AAAAAAAAAAAAAAAA 1-1(x) 1 S 5");
    std::filesystem::create_directory(locks_ + "/.nfs0001");  // can't be unlinked either
    // ESTALE is what NFS reports for an open file that was deleted on another host. It has to
    // count as a member that has gone, not as a failure of the lock.
    failingCalls = {.countdown = 1, .error = ESTALE, .only = "fstat"};
    EXPECT_NE(Lock(FileLockMode::Shared), nullptr) << error_;
    // Makes sure that the failure was really met; otherwise the test would pass without having
    // tried anything.
    EXPECT_EQ(failingCalls.failed, "fstat");
}

TEST_F(FileLockTest, WaitsForWhoeverIsAheadAlone) {
    PutMember("M00007.lck", host_ + " " + self_ + " 1 S 5");
    PutMember("foreign", "");
    // Chose its number before us, died, and left everything.
    PutMember("E01234.lck", "", 3);
    std::filesystem::create_directory(locks_ + "/D01234.lck");
    const uint64_t before = skippedNs;
    const auto shared = Lock(FileLockMode::Shared);
    EXPECT_NE(shared, nullptr);
    // The shared member ahead costs no time. The remains of the one that was choosing do, even
    // with a wait of 0: between 8 and 10 seconds, after which they no longer count.
    EXPECT_GE(skippedNs - before, 8'000'000'000u);
    EXPECT_LT(skippedNs - before, 10'000'000'000u);
    // The live member and our own. The foreign file and both remains have been cleared away.
    EXPECT_EQ(Members().size(), 2u);
}

TEST_F(FileLockTest, WhatStandsInTheWay) {
    // A plain file in the directory's place makes locking fail with EBUSY and is left for
    // `FileLock_RemoveLockDirectory`; the FIFO further down is replaced without complaint.
    std::ofstream(locks_) << "old style";
    EXPECT_EQ(Lock(FileLockMode::Shared), nullptr);
    EXPECT_EQ(error_, EBUSY);
    EXPECT_TRUE(FileLock_RemoveLockDirectory(path_, &error_, nullptr));
    EXPECT_TRUE(FileLock_RemoveLockDirectory(path_, &error_, nullptr));  // nothing there
    ASSERT_EQ(mkfifo(locks_.c_str(), 0600), 0);
    const auto token = Lock(FileLockMode::Exclusive);
    EXPECT_NE(token, nullptr);
    // Works while the token is held, too. The token then finds its member gone when it's released
    // at the end.
    EXPECT_TRUE(FileLock_RemoveLockDirectory(path_, &error_, nullptr));
    EXPECT_FALSE(std::filesystem::exists(locks_));
}

// A disk on a read-only medium.
TEST_F(FileLockTest, SharedLocksNeedNoWritableMedium) {
    for (const int error : {EROFS, EACCES}) {
        // The first `mkdir` fails as it would on such a medium. A shared lock is then granted with
        // nothing on disk, and releasing it succeeds although there is no member to delete.
        failingCalls = {.countdown = 1, .error = error, .only = "mkdir"};
        auto token = Lock(FileLockMode::Shared);
        EXPECT_NE(token, nullptr);
        EXPECT_FALSE(std::filesystem::exists(locks_));
        EXPECT_TRUE(FileLock_Unlock(std::move(token), &error_, nullptr));
        // Set again because the lock above has used up the one failure. An exclusive lock can't go
        // without a trace, so it hands on the system's error.
        failingCalls = {.countdown = 1, .error = error, .only = "mkdir"};
        EXPECT_EQ(Lock(FileLockMode::Exclusive), nullptr);
        EXPECT_EQ(error_, error);
    }
}

TEST_F(FileLockTest, LeavesNothingBehindWhateverFails) {
    for (const bool contended : {false, true}) {
        for (FailingCalls calls(EIO); calls.Next();) {
            std::filesystem::remove_all(locks_);
            if (contended) {
                PutMember("M00007.lck", "AAAAAAAAAAAAAAAA 1-1(x) 1 S 5");
            }
            const bool locked = calls.Run([&] {
                const auto token = Lock(FileLockMode::Shared);
                // Ends the failures, so that the checks and the release of the token run
                // undisturbed.
                failingCalls.countdown = 0;
                EXPECT_EQ(token != nullptr, error_ == 0);
                // The planted member, if there is one, plus our own if the lock was granted: 1 + 1
                // = 2 when contended and locked, 0 when neither.
                EXPECT_EQ(Members().size(), contended + (token != nullptr));
                return token != nullptr;
            });
            SCOPED_TRACE(calls.Failed());
            // The lock may succeed in spite of a failed call, but it may not fail without one.
            EXPECT_TRUE(locked || !calls.Failed().empty());
            // By now the token is released, so the directory remains just where the planted member
            // keeps it.
            EXPECT_EQ(std::filesystem::exists(locks_), contended);
        }
    }
}

// Nobody can remove the member of a living process but the process itself.
TEST_F(FileLockTest, IsFreeAfterAReleaseThatFailed) {
    // Once with the next locker arriving after the failed release, once with it queued already;
    // the member left behind must stop neither.
    for (const bool isAwaited : {false, true}) {
        SCOPED_TRACE(isAwaited);
        auto token = Lock(FileLockMode::Exclusive);
        ASSERT_NE(token, nullptr);
        std::unique_ptr<FileLockToken> next;
        const auto lockNext = [&] { next = Lock(FileLockMode::Exclusive, FILELOCK_WAIT_INFINITE); };
        std::thread waiter;
        if (isAwaited) {
            waiter = std::thread(lockNext);
            while (Members().size() < 2) {
                std::this_thread::yield();
            }
        }
        int error;
        // Set after the waiter has shown up, so that its first steps in the queue aren't the ones
        // to fail.
        failingCalls = {.countdown = 1, .error = EIO, .only = "unlink"};
        EXPECT_FALSE(FileLock_Unlock(std::move(token), &error, nullptr));
        EXPECT_EQ(error, EIO);
        isAwaited ? waiter.join() : lockNext();
        EXPECT_NE(next, nullptr);
        // The new holder's own. What the failed release left behind is gone, too.
        EXPECT_EQ(Members().size(), 1u);
    }
}

TEST_F(FileLockTest, PurgeRemovesWhatHostsHaveLeft) {
    const std::string other = "AAAAAAAAAAAAAAAA 1-1(x) 1 X 5";
    std::filesystem::create_directory(directory_.Path("nvram.lck"));
    // Padded to 512 bytes by hand, because `PutMember` writes to this file's lock directory and
    // not to a neighbour's.
    std::ofstream(directory_.Path("nvram.lck/M00001.lck"))
        << (other + std::string(512 - other.size(), '\0'));
    PutMember("M00001.lck", other);
    PutMember("M00002.lck", host_ + " 2147483647-1(x) 1 X 5");
    EXPECT_TRUE(FileLock_PurgeStale(path_, &error_, nullptr));
    EXPECT_FALSE(std::filesystem::exists(locks_));
    EXPECT_FALSE(std::filesystem::exists(directory_.Path("nvram.lck")));
    // Even a shared lock of this very process counts as use and stops the purge.
    const auto held = Lock(FileLockMode::Shared);
    EXPECT_FALSE(FileLock_PurgeStale(path_, &error_, nullptr));
    EXPECT_EQ(error_, EBUSY);
}

// Whoever comes next gets the lock at once, or after the time for the choice of a number.
TEST_F(FileLockTest, SurvivesACrashAtAnyStep) {
    bool crashed = true;
    // Crashes the child in its first call, then its second, and so on, until a child gets through
    // without reaching the chosen one.
    for (int call = 1; crashed; call++) {
        SCOPED_TRACE(call);
        const pid_t child = fork();
        if (child == 0) {
            failingCalls = {.countdown = call, .crash = true};
            // Releases as well, so that the crashes also fall into the steps of unlocking.
            Lock(FileLockMode::Exclusive).reset();
            _exit(0);
        }
        int status;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        crashed = WEXITSTATUS(status) == 99;
        // Exit status 99 marks the planned crash. A child killed by a signal has a status other
        // than 0 but no 99, so the two sides differ and the test fails.
        EXPECT_EQ(crashed, status != 0);
        EXPECT_NE(Lock(FileLockMode::Exclusive), nullptr) << error_;
        // The token of the line above was a temporary, so the lock is released and nothing of the
        // crashed child may be left.
        EXPECT_FALSE(std::filesystem::exists(locks_));
    }
}

TEST_F(FileLockTest, AProcessThatIsDeadButNotReapedHoldsNothing) {
    const pid_t child = fork();
    if (child == 0) {
        (void)Lock(FileLockMode::Exclusive).release();
        _exit(0);
    }
    siginfo_t info;
    // WNOWAIT waits for the child's end but leaves it a zombie. `kill` still finds such a process,
    // so it takes the state and thread count in /proc to see that it has ended.
    ASSERT_EQ(waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOWAIT), 0);
    EXPECT_TRUE(std::filesystem::exists(locks_));
    EXPECT_NE(Lock(FileLockMode::Exclusive), nullptr) << error_;
    // Reaped after the lock was granted, since reaping it earlier would make the process id vanish
    // and the test trivial.
    EXPECT_EQ(waitpid(child, nullptr, 0), child);
}

// Processes add to a number in a file, each step of it on its own.
TEST_F(FileLockTest, ProcessesTakeTurns) {
    constexpr int kProcesses = 4;
    constexpr int kSteps = 25;
    std::ofstream(path_) << 0;
    for (int process = 0; process < kProcesses; process++) {
        if (fork() == 0) {
            // The children wait without limit; if the test's process dies, they are killed instead
            // of staying behind.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            sleepDivisor = 50;
            for (int step = 0; step < kSteps; step++) {
                const auto token = Lock(FileLockMode::Exclusive, FILELOCK_WAIT_INFINITE);
                if (token == nullptr) {
                    _exit(1);
                }
                int number = -1;
                std::ifstream(path_) >> number;
                // Widens the gap between reading and writing. Were two processes in it at once,
                // both could read 41 and write 42, and a step would be missing from the sum.
                usleep(100);
                // The stream is a temporary, so the number is written out before the token is
                // released at the end of the step.
                std::ofstream(path_) << number + 1;
            }
            _exit(0);
        }
    }
    for (int process = 0; process < kProcesses; process++) {
        int status;
        ASSERT_GT(wait(&status), 0);
        EXPECT_EQ(status, 0);
    }
    int number;
    std::ifstream(path_) >> number;
    // 4 processes with 25 steps make 100; a smaller number means that two of them held the lock
    // together.
    EXPECT_EQ(number, kProcesses * kSteps);
    EXPECT_FALSE(std::filesystem::exists(locks_));
}

}  // namespace
