#include "lib/uuid/uuid.h"

#include "lib/uuid/smbios.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr char SPACED[] = "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";

TEST(UUID, TextIsReadStrictlyAndKeepsItsOrder) {
    const struct {
        const char* text;
        const char* rfc4122;  // null: not the spaced form
    } cases[] = {
        {SPACED, "00112233-4455-6677-8899-aabbccddeeff"},
        {"0 11 22 33 44 55 66 77-88 99 AA bb cc dd ee ff ", "00112233-4455-6677-8899-aabbccddeeff"},
        {"00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff x", nullptr},
        {"00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee 100", nullptr},
        {"00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee", nullptr},
        {"00 11 22 33 44 55 66 77 88 99 aa bb cc dd ee ff", nullptr},
        {"00112233-4455-6677-8899-aabbccddeeff", nullptr},
        {"", nullptr},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.text);
        const auto text = UUID_SpacedToRFC4122(row.text);
        EXPECT_EQ(text.has_value(), row.rfc4122 != nullptr);
        EXPECT_EQ(text.value_or(""), row.rfc4122 != nullptr ? row.rfc4122 : "");
    }
    EXPECT_EQ(UUID_FormatSpaced(*UUID_ParseSpaced(SPACED)), SPACED);

    const EFIGuid guid = {
        0x00112233, 0x4455, 0x6677, {0x88, 0x99, 0xaa, 0xbb, 0xcc, 0xdd, 0xee, 0xff}};
    EXPECT_EQ(UUID_ParseGuid("00112233-4455-6677-8899-aabbccddeeff"), guid);
    EXPECT_EQ(UUID_ParseGuid("00112233-4455-6677-8899-aabbccddeef"), std::nullopt);
    EXPECT_EQ(UUID_ParseGuid("00112233-4455-6677-8899-aabbccddeexx"), std::nullopt);
}

TEST(UUID, NewOnesAreOfTheirKind) {
    const struct {
        UUIDKind kind;
        bool matches;
    } cases[] = {{UUIDKind::Location, false},
                 {UUIDKind::Random, false},
                 {UUIDKind::B, true},
                 {UUIDKind::P, true}};
    for (const auto& row : cases) {
        const UUID uuid = *UUID_ParseSpaced(UUID_CreateRandomOfKind(7, row.kind));
        EXPECT_EQ(UUID_GetKind(uuid), row.kind);
        EXPECT_EQ(UUID_MatchesKind(uuid, 7), row.matches);
        EXPECT_FALSE(UUID_MatchesKind(uuid, 8));
    }
    EXPECT_NE(UUID_CreateRandom(), UUID_CreateRandom());
    for (int i = 0; i < 50; i++) {
        const UUID uuid = UUID_CreateRandomRFC4122V4();
        EXPECT_EQ(uuid[6] >> 4, 4);
        EXPECT_EQ(uuid[8] >> 6, 2);
        EXPECT_EQ(UUID_CreateRandomEFI().data3 >> 12, 4);
    }
}

TEST(UUID, ALocationKeepsItsUUID) {
    const std::string location = UUID_CreateLocation("/usr");
    EXPECT_EQ(UUID_GetKind(*UUID_ParseSpaced(location)), UUIDKind::Location);
    EXPECT_EQ(UUID_CreateLocation("/usr/bin/.."), location);
    EXPECT_NE(UUID_CreateLocation("/usr/bin"), location);
    EXPECT_NE(UUID_CreateLocation("/no such file"), UUID_CreateLocation("/no such file either"));
}

// A structure with its strings.
std::vector<uint8_t> Structure(uint8_t type, uint8_t length, uint8_t fill, bool isSet = true) {
    std::vector<uint8_t> bytes(length, fill);
    bytes[0] = type;
    bytes[1] = length;
    if (isSet && length > 8) {
        bytes[8] = 1;
    }
    for (const char c : {'n', '\0', 'm', '\0', '\0'}) {
        bytes.push_back(static_cast<uint8_t>(c));
    }
    return bytes;
}

TEST(Smbios, TheLastSystemUUIDThatIsSetCounts) {
    std::vector<uint8_t> table;
    for (const auto& structure :
         {Structure(0, 24, 5), Structure(1, 24, 6), Structure(1, 23, 7), Structure(1, 27, 8),
          Structure(1, 24, 0xFF, false), Structure(2, 30, 9)}) {
        table.insert(table.end(), structure.begin(), structure.end());
    }
    const auto found = [&](size_t length, uint32_t count) {
        // A copy of its own length, so that reading past its end shows.
        const std::vector<uint8_t> cut(table.begin(), table.begin() + static_cast<long>(length));
        const std::optional<UUID> uuid = SmbiosFindUUID(cut, count);
        return uuid ? (*uuid)[15] : 0;
    };
    EXPECT_EQ(found(table.size(), 100), 8);
    EXPECT_EQ(found(table.size(), 3), 6);
    EXPECT_EQ(found(table.size(), 1), 0);
    for (size_t length = 0; length < table.size(); length++) {
        EXPECT_EQ(found(length, 100), length < 53 ? 0 : length < 113 ? 6 : 8) << length;
    }
}

TEST(Smbios, LegacyFirmwareIsFoundByAValidEntryPoint) {
    std::vector<uint8_t> area(0x100);
    const uint8_t entryPoint[] = {'_', 'D', 'M', 'I', '_', 0, 0x34, 0x12, 1, 2, 3, 4, 9, 0, 0x24};
    std::copy(std::begin(entryPoint), std::end(entryPoint), area.begin() + 0x20);  // a wrong sum
    EXPECT_FALSE(SmbiosFindLegacy(area));
    std::copy(std::begin(entryPoint), std::end(entryPoint), area.begin() + 0xF0);
    uint8_t sum = 0;
    for (const uint8_t byte : entryPoint) {
        sum = static_cast<uint8_t>(sum + byte);
    }
    area[0xF5] = static_cast<uint8_t>(-sum);
    const std::optional<SmbiosTable> table = SmbiosFindLegacy(area);
    ASSERT_TRUE(table);
    EXPECT_EQ(table->address, 0x04030201u);
    EXPECT_EQ(table->length, 0x1234u);
    EXPECT_EQ(table->count, 9u);
}

}  // namespace
