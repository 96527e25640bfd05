// The text of descriptors: what is read, what is refused, and that what is written comes back.
#include "lib/disklib/descriptor/descriptorText.h"

#include <gmock/gmock.h>

#include <random>

using testing::HasSubstr;

namespace {

// A header without extents, which is refused as it stands. Tests append kExtent or lines of their
// own.
const std::string kHead =
    "version=1\nencoding=\"UTF-8\"\nCID=0000abcd\ncreateType=\"monolithicFlat\"\n";
const std::string kExtent = "RW 2048 FLAT \"a-flat.vuvu\" 0\n";

DiskLibError Read(std::string_view text, DescriptorContents* contents) {
    bool outdated;
    return DescriptorReadHandleEncoding(text, DescriptorPlace::OwnFile, contents, &outdated);
}

// Takes a copy, since composing settles the version and encoding in what it is given. "refused"
// can't be mistaken for a text, as those start with a '#' line.
std::string Compose(DescriptorContents contents) {
    std::string text;
    const DiskLibError error =
        DescriptorComposeNormal(&contents, DescriptorProtection::Plain, &text);
    return DiskLib_Failed(error) ? "refused" : text;
}

TEST(DescriptorText, ReadsTheSpellingsOfOtherWriters) {
    using namespace std::string_literals;
    DescriptorContents contents;
    bool outdated;
    // Mixes all three line ends, both sorts of quotes, a bare value and keys in their old places.
    // The s suffix keeps the NUL in the string, and the junk behind it must not be read.
    ASSERT_EQ(DescriptorReadHandleEncoding(
                  "# note\r\n\r\nversion=1\rcid = 12AB\nunknown=1\n"
                  "ddb.createType = 'monolithicSparse'\n"
                  "ddb.parentFileName = \"a \"b\".vuvu\"\n"
                  "\trdonly  8 zero\nddb.encoding=\"UTF-8\"\nddb.x = bare \n\0junk"s,
                  DescriptorPlace::Embedded, &contents, &outdated),
              DISKLIB_SUCCESS);
    EXPECT_TRUE(outdated);
    EXPECT_EQ(contents.cid, 0x12abu);
    EXPECT_EQ(contents.createType, DISKLIB_TYPE_MONOLITHIC_SPARSE);
    EXPECT_EQ(contents.parentFileNameHint, "a \"b\".vuvu");
    EXPECT_EQ(contents.db.GetText("x"), "bare");
    // The words are written in capitals with single blanks, however they were read.
    EXPECT_THAT(Compose(contents), HasSubstr("\nRDONLY 8 ZERO"));
}

TEST(DescriptorText, RefusesWhatItCannotTrust) {
    // Most cases are a sound text with one line added or changed. The overlong entry fails because
    // its first piece of 8192 bytes has an opening quote and no closing one.
    const std::pair<std::string, DiskLibError> cases[] = {
        {kHead, DISKLIB_INVALIDDISK},
        {"version=7\n" + kExtent, DISKLIB_UNSUPPORTEDDISKVERSION},
        {"version=0\n" + kExtent, DISKLIB_INVALIDDISK},
        {kHead + kExtent + "CID=1\n", DISKLIB_INVALIDDISK},
        {kHead + kExtent + "parentCID=x\n", DISKLIB_INVALIDDISK},
        {"version=1\ncreateType=\"other\"\n" + kExtent, DISKLIB_INVALIDDISK},
        {kHead + kExtent + "RW 8 OTHER \"b\"\n", DISKLIB_INVALIDDISK},
        {kHead + kExtent + "ddb.a = \"open\n", DISKLIB_INVALIDDISK},
        {kHead + kExtent + "ddb.sidecars = \"a\"\n", DISKLIB_INVALIDDISK},
        {kHead + kExtent + "ddb.a = \"" + std::string(DESCRIPTOR_MAX_LINE, 'a') + "\"\n",
         DISKLIB_INVALIDDISK},
        {kHead + kExtent + "encoding=\"none\"\n", DISKLIB_ENCODING},
        {kHead + "RW 8 FLAT \"\xe9\" 0\n", DISKLIB_ENCODING},
    };
    for (const auto& [text, error] : cases) {
        DescriptorContents contents;
        EXPECT_EQ(Read(text, &contents), error) << text.substr(0, 200);
    }
}

TEST(DescriptorText, KeepsItsEncodingUntilANameNeedsMore) {
    DescriptorContents contents;
    // The second encoding line counts, as this key may be repeated, so the single byte e9 is read
    // as é.
    ASSERT_EQ(Read(kHead + "encoding=\"windows-1252\"\nRW 8 FLAT \"caf\xe9\" 0\n", &contents),
              DISKLIB_SUCCESS);
    EXPECT_EQ(contents.extents.front().text, "\"café\" 0");
    EXPECT_THAT(Compose(contents), HasSubstr("\"caf\xe9\""));
    // Cyrillic has no place in windows-1252, so all names must come out in UTF-8, the extent's
    // too.
    contents.parentFileNameHint = "диск.vuvu";
    EXPECT_THAT(Compose(contents),
                testing::AllOf(HasSubstr("encoding=\"UTF-8\""), HasSubstr("\"café\"")));
}

// Whatever bytes a descriptor holds: once it has been read and written, it stays as it is.
TEST(DescriptorText, DamagedTextIsRefusedOrComesBackUnchanged) {
    // The length keeps the NUL among the bytes. The literal is split because an 'a' right after
    // \xe9 would be read as another hex digit.
    constexpr std::string_view kBytes(
        "\n\r\"' =#\t\0\xe9"
        "a1.",
        13);
    const std::string sound =
        kHead + "parentCID=00000001\nparentFileNameHint=\"p.vuvu\"\n" + kExtent +
        "changeTrackPath=\"a-ctk.vuvu\"\nddb.uuid = \"60 00\"\nddb.a = \"\"\n";
    // The fixed seed gives the same sequence of numbers on every run.
    std::mt19937 random(1);
    int accepted = 0;
    for (int i = 0; i < 3000; i++) {
        std::string text = sound;
        for (int change = 0; change < 2; change++) {
            // One byte takes the place of none, one or two, so the text grows, keeps its length or
            // shrinks.
            text.replace(random() % text.size(), random() % 3, 1, kBytes[random() % kBytes.size()]);
        }
        DescriptorContents contents;
        if (DiskLib_Failed(Read(text, &contents)) || Compose(contents) == "refused") {
            continue;
        }
        accepted++;
        const std::string written = Compose(contents);
        ASSERT_EQ(Read(written, &contents), DISKLIB_SUCCESS) << text << "----\n" << written;
        ASSERT_EQ(Compose(contents), written) << text;
    }
    // Without this the test would also pass if every damaged text were refused.
    EXPECT_GT(accepted, 300);
}

}  // namespace
