/*
 * Tests the tickets on real files in a temporary directory, to which the fixture redirects
 * `ticketDirectory` before each test. The tests go through the public functions, and also look at
 * the files themselves or change them: their modes, a cut last line, an old modification time.
 * Refusals are told apart by the captured log, since the functions return the same empty result
 * for all of them.
 */
#include "lib/ticket/ticket.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <utime.h>

#include <filesystem>
#include <fstream>

#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/ticket/ticketInt.h"

using testing::HasSubstr;

namespace {

// 20 characters: 16 go into the file's name and "-one" is found only inside the file.
constexpr char kTicket[] = "0123456789abcdef-one";

class TicketTest : public testing::Test {
  protected:
    void SetUp() override {
        // Points into a member of the fixture, which is new for each test, so it is set again each
        // time.
        ticketDirectory = path_.c_str();
        capturedLog.clear();
    }
    std::string FileOf(const std::string& ticket) const {
        return path_ + "vmtck-" + ticket.substr(0, 16);
    }
    static mode_t Mode(const std::string& path) {
        // Zeroed, so that a file that can't be examined has mode 0 and fails the comparison.
        struct stat status = {};
        stat(path.c_str(), &status);
        return status.st_mode & 0777;
    }

    // Must stay before `path_`, which is initialized from it.
    const TestDirectory directory_;
    const std::string path_ = directory_.Path("tickets/");
};

TEST_F(TicketTest, TellsItsOwner) {
    const auto plain = Ticket_Create("/vm/a b.qev");
    const auto service = Ticket_CreateForService("/vm/c.qev", "usb");
    ASSERT_TRUE(plain && service);
    // A UUID in text form: 32 digits and 4 hyphens.
    EXPECT_EQ(plain->size(), 36u);
    EXPECT_EQ(Mode(path_), 0700u);
    EXPECT_EQ(Mode(FileOf(*plain)), 0600u);

    const auto owner = Ticket_Check(*plain);
    ASSERT_TRUE(owner);
    EXPECT_EQ(owner->configFile, "/vm/a b.qev");
    EXPECT_EQ(owner->service, "");
    EXPECT_EQ(Ticket_Check(*service)->service, "usb");
    EXPECT_TRUE(Ticket_Check(*service));  // a check doesn't use it up

    EXPECT_TRUE(Ticket_Delete(*service));
    EXPECT_FALSE(Ticket_Check(*service));
    EXPECT_FALSE(Ticket_Delete(*service));
}

// Both tickets begin with the same 16 characters, so the second write replaces the first one's
// file. The shortened "-sec" finds that file too, but isn't its whole first line.
TEST_F(TicketTest, TheLastOfTwoWithOneFileCounts) {
    EXPECT_TRUE(Ticket_WriteForService("a", "s", "0123456789abcdef-first"));
    EXPECT_TRUE(Ticket_WriteForService("b", "s", "0123456789abcdef-second"));
    EXPECT_FALSE(Ticket_Check("0123456789abcdef-first"));
    EXPECT_FALSE(Ticket_Check("0123456789abcdef-sec"));
    EXPECT_EQ(Ticket_Check("0123456789abcdef-second")->configFile, "b");
}

TEST_F(TicketTest, Refusals) {
    ASSERT_TRUE(Ticket_WriteForService("a", "s", kTicket));
    // The rows stop at different steps of the check. The ticket of 17 characters finds the file of
    // kTicket but differs from its first line. The one with 200 more characters has 220 and finds
    // it as well, but the file has only 25 bytes, which is decided before any comparison.
    const struct {
        std::string ticket;
        const char* told;
    } cases[] = {
        {"0123456789abcde", "[Ticket] Ticket is too short. Actual 15, expected at least 16\n"},
        {std::string(256, 'x'), "[Ticket] Ticket too long.\n"},
        {"0123456789abcdef one", "[Ticket] Non-graphic character in the ticket.\n"},
        {"0123456789abcdef\x7f", "[Ticket] Non-graphic character in the ticket.\n"},
        {"0123456789abcdef\xc3\xa4", "[Ticket] Non-graphic character in the ticket.\n"},
        {"../../../etc/passwd", "[Ticket] Illegal character in the ticket.\n"},
        {"0123456789abcdefg", "[Ticket] Invalid ticket.\n"},
        {std::string(kTicket) + std::string(200, 'x'), "[Ticket] Invalid ticket - too long.\n"},
        {"fedcba9876543210", "[Ticket] Ticket not found: "},
    };
    for (const auto& row : cases) {
        capturedLog.clear();
        EXPECT_FALSE(Ticket_Check(row.ticket)) << row.ticket;
        EXPECT_THAT(capturedLog, HasSubstr(row.told)) << row.ticket;
    }
    // Exactly 16 characters: long enough for a check, one too few for writing.
    EXPECT_FALSE(Ticket_WriteForService("a", "s", "0123456789abcdef"));
    // A second line would name another service.
    EXPECT_FALSE(Ticket_Create("a\nroot-service"));

    // Replaces the file by one whose service line lacks its line feed. The unnamed stream is
    // closed at the end of the statement, so the text is on disk before the check.
    std::ofstream(FileOf(kTicket)) << kTicket << "\na.qev\nus";
    capturedLog.clear();
    EXPECT_FALSE(Ticket_Check(kTicket));
    EXPECT_EQ(capturedLog, "[Ticket] Cannot read service name: ticket on disk is truncated.\n");
}

TEST_F(TicketTest, StaleTicketsGo) {
    const auto fresh = Ticket_Create("a");
    const auto stale = Ticket_Create("b");
    std::ofstream(path_ + "other").close();
    // The limit is 120 seconds and an age of exactly that still passes, so 121 is the first to go.
    // "other" gets the same age but lacks the prefix.
    const utimbuf old = {.actime = time(nullptr) - 121, .modtime = time(nullptr) - 121};
    utime(FileOf(*stale).c_str(), &old);
    utime((path_ + "other").c_str(), &old);
    // Ticket_Reap isn't called directly: checking the fresh ticket has to remove the stale one.
    EXPECT_TRUE(Ticket_Check(*fresh));
    EXPECT_FALSE(std::filesystem::exists(FileOf(*stale)));
    EXPECT_TRUE(std::filesystem::exists(path_ + "other"));
}

}  // namespace
