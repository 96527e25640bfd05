/*
 * Checks MigrateSpec_Parse from both ends: one complete text whose fields must come out unchanged,
 * and a table of texts that must each be refused for the expected reason. Both tests build their
 * texts from the same address lines and go through Parse, as the source's side.
 */
#include "management/migrate/migrateSpec.h"

#include <gtest/gtest.h>

#include "lib/user/msgList.h"

namespace {

constexpr char kAddresses[] = "sourceAddress = \"192.0.2.1\"\ndestinationAddress = \"192.0.2.2\"\n";
// At 16 characters this is the shortest secret that is accepted, so the first test also covers the
// limit.
constexpr char kSecret[] = "secret = \"0123456789abcdef\"\n";

std::optional<MigrateSpec> Parse(const std::string& text, MsgList* messages) {
    return MigrateSpec_Parse({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, true,
                             messages);
}

TEST(MigrateSpec, IsReadFieldByField) {
    // The id is 2^53 + 1, which a double can't hold: it would come back as 9007199254740992 if it
    // went through one.
    const std::optional<MigrateSpec> spec =
        Parse(std::string(kAddresses) + kSecret +
                  "migrationId = \"9007199254740993\"\nmaxSwitchoverSeconds = \"30\"\n"
                  "priority = \"low\"\ninvalidateSourceConfig = \"TRUE\"\n",
              nullptr);
    ASSERT_TRUE(spec);
    EXPECT_EQ(9007199254740993u, spec->migrationId);
    EXPECT_EQ("192.0.2.1", MigrateSpec_AddressText(spec->source));
    EXPECT_EQ("192.0.2.2", MigrateSpec_AddressText(spec->destination));
    EXPECT_EQ("0123456789abcdef", spec->secret);
    EXPECT_EQ(30u, spec->maxSwitchoverSeconds);
    EXPECT_FALSE(spec->highPriority);
    EXPECT_TRUE(spec->invalidateSourceConfig);
    // The text has no "destinationName", so the destination's address takes its place.
    EXPECT_EQ("192.0.2.2", spec->destinationName);
}

TEST(MigrateSpec, RefusesWhatCannotBeDone) {
    const std::string id = "migrationId = \"5\"\n";
    const struct {
        std::string text;
        // The rows depend on the order of the checks. The first lacks everything, yet the address
        // is what it is refused for, because the id and the secret are looked at later.
        const char* message;
    } kCases[] = {
        {"", "msg.migrate.spec.address"},
        {kAddresses, "msg.migrate.spec.id"},
        {id + kAddresses, "msg.migrate.spec.secret"},
        {id + kAddresses + "secret = \"tooshort\"\n", "msg.migrate.spec.secret"},
        {id + "sourceAddress = \"::1\"\ndestinationAddress = \"::1\"\n",
         "msg.migrate.spec.address"},
        {id + "sourceAddress = \"192.0.2.1\"\n", "msg.migrate.spec.address"},
        {id + kAddresses + "migrateType = \"ftcpt\"\n", "msg.migrate.spec.kind"},
        {id + kAddresses + "migrateType = \"disksonly\"\n", "msg.migrate.spec.kind"},
        {id + kAddresses + "migrateType = \"instant_clone\"\n", "msg.migrate.spec.kind"},
        {id + kAddresses + "sharedConfig = \"TRUE\"\n", "msg.migrate.spec.kind"},
        {id + kAddresses + id, "msg.migrate.spec.invalid"},
        {std::string(2'000'000, '#'), "msg.migrate.spec.invalid"},
    };
    for (const auto& row : kCases) {
        MsgList messages;
        EXPECT_FALSE(Parse(row.text, &messages)) << row.text;
        // This must end the test, since the next line takes the first message of the list.
        ASSERT_FALSE(messages.messages.empty()) << row.text;
        EXPECT_EQ(row.message, messages.messages.front().id) << row.text;
    }
}

}  // namespace
