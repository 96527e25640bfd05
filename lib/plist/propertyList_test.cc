// plistutil, an implementation of its own, writes some of the lists.
#include "lib/plist/propertyList.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "lib/misc/testing/testDirectory.h"

namespace {

// The element must be well-formed XML, though it may be an invalid value: `error` has to be null
// in either case.
std::optional<CFType> Parse(const std::string& element) {
    const char* error;
    std::optional<CFType> value =
        CFPropertyListCreateFromXMLData("<plist>" + element + "</plist>", &error);
    EXPECT_EQ(error, nullptr);
    return value;
}

// The value in a short form.
std::string Show(const CFType* type) {
    if (type == nullptr) {
        return "none";
    }
    std::ostringstream out;
    // 17 digits tell any two doubles apart, and they keep dates such as -978307199 from being
    // shortened to an exponent.
    out.precision(17);
    if (const auto* boolean = CFType_Get<bool>(type)) {
        out << (*boolean ? "true" : "false");
    } else if (const auto* integer = CFType_Get<int64_t>(type)) {
        out << *integer;
    } else if (const auto* real = CFType_Get<double>(type)) {
        out << "real " << *real;
    } else if (const auto* date = CFType_Get<CFDate>(type)) {
        out << "date " << date->absoluteTime;
    } else if (const auto* text = CFType_Get<std::string>(type)) {
        out << '"' << *text << '"';
    } else if (const auto* data = CFType_Get<CFData>(type)) {
        out << "data " << std::string(data->begin(), data->end());
    } else if (const auto* array = CFType_Get<CFArray>(type)) {
        out << "[ ";
        // Each member is followed by a space, hence "[ ]" for an empty array and "[ true [ 1 ] ]"
        // for a nested one.
        for (const CFType& value : *array) {
            out << Show(&value) << " ";
        }
        out << "]";
    } else {
        out << "{ ";
        // The last type left in the variant, so the pointer can't be null. The map is sorted, so
        // keys appear in their own order and not in the document's.
        for (const auto& [key, value] : *CFType_Get<CFDictionary>(type)) {
            out << key << "=" << Show(&value) << " ";
        }
        out << "}";
    }
    return out.str();
}

}  // namespace

TEST(PropertyList, ConvertsEveryKindOfElement) {
    // The dates count from 2001: one second into 1970 is 1 - 978307200 = -978307199. The repeated
    // key "b" shows both that the later value wins and that "a" is printed first.
    const struct {
        std::string element;
        const char* expected;
    } kCases[] = {
        {"<true/>", "true"},
        {"<FALSE/>", "false"},
        {"<integer>-9223372036854775808</integer>", "-9223372036854775808"},
        {"<integer>0x10</integer>", "16"},
        {"<integer>12abc</integer>", "none"},
        {"<real>-1.5e3</real>", "real -1500"},
        {"<date>2001-01-01T00:00:00Z</date>", "date 0"},
        {"<date>1970-01-01T00:00:01Z</date>", "date -978307199"},
        {"<date>2002</date>", "date 31536000"},
        {"<date></date>", "date 0"},
        {"<date>-1-1-1</date>", "none"},
        {"<data>\n\taGVs\n\tbG8=\n</data>", "data hello"},
        {"<data>*</data>", "none"},
        {"<string>a &amp; <![CDATA[<b>]]> \xc3\xa9</string>", "\"a & <b> \xc3\xa9\""},
        {"<string/>", "\"\""},
        {"<array/>", "[ ]"},
        {"<array><!-- c --><true/>text<array><integer>1</integer></array></array>",
         "[ true [ 1 ] ]"},
        {"<array><true/><unknown/></array>", "none"},
        {"<dict><key>b</key><true/><key>a</key><integer>1</integer><key>b</key><false/></dict>",
         "{ a=1 b=false }"},
        {"<dict><key>a</key><true/><key>last</key></dict>", "{ a=true }"},
        {"<dict><key>a</key><key>b</key><true/></dict>", "none"},
        {"<dict><true/></dict>", "none"},
        {"<dict><key>a</key><unknown/></dict>", "none"},
        {"<true/><false/>", "true"},
        {"no element", "none"},
    };
    for (const auto& test : kCases) {
        const std::optional<CFType> value = Parse(test.element);
        // A refused element shows as "none", so one table covers valid and invalid input.
        EXPECT_EQ(Show(value ? &*value : nullptr), test.expected) << test.element;
    }
}

TEST(PropertyList, RefusesWhatIsNoPropertyList) {
    // Entities that grow a thousand times with each line.
    std::string bomb = "<!DOCTYPE plist [<!ENTITY a0 \"aaaaaaaaaa\">";
    // Each entity names the one before it 1000 times, so a9 would expand to 10 * 1000^9 = 10^28
    // characters from about 36 KB of text.
    for (int i = 1; i < 10; i++) {
        const std::string inner = "&a" + std::to_string(i - 1) + ";";
        bomb += "<!ENTITY a" + std::to_string(i) + " \"";
        for (int j = 0; j < 1000; j++) {
            bomb += inner;
        }
        bomb += "\">";
    }
    bomb += "]><plist><string>&a9;</string></plist>";
    // Only the last case is well-formed XML without entities. Its root has the wrong name, which
    // is reported by a null error.
    const struct {
        std::string xml;
        const char* error;
    } kCases[] = {
        {"", "Could not parse XML data."},
        {"<plist><true/>", "Could not parse XML data."},
        {"<plist><true/></plist><plist><true/></plist>", "Could not parse XML data."},
        {bomb, "Could not parse XML data."},
        {"<list><true/></list>", nullptr},
    };
    for (const auto& test : kCases) {
        // Starts as neither null nor a real message, so a match proves that the function has set
        // it.
        const char* error = "unset";
        // Cut short, so that a failure doesn't print all of the entities.
        EXPECT_FALSE(CFPropertyListCreateFromXMLData(test.xml, &error)) << test.xml.substr(0, 99);
        EXPECT_STREQ(error, test.error);
    }
    // Takes a path that stores a message, with no place given for it.
    EXPECT_FALSE(CFPropertyListCreateFromXMLData("", nullptr));
}

TEST(PropertyList, ReadsWhatAnotherImplementationWrites) {
    const TestDirectory directory;
    const std::string source = directory.Path("source.plist");
    std::ofstream(source) << R"(<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict><key>resource-fork</key><dict><key>blkx</key><array><dict>
<key>Attributes</key><string>0x0050</string><key>Data</key><data>bWlzaA==</data>
<key>ID</key><string>-1</string><key>Size</key><integer>4096</integer><key>Ratio</key><real>0.5</real>
<key>When</key><date>2010-02-03T04:05:06Z</date><key>Open</key><false/>
</dict></array></dict></dict></plist>)";
    // plistutil turns XML into its binary form and back, so the text that is finally parsed was
    // written by plistutil and isn't the source above.
    const std::string binary = directory.Path("binary.plist");
    const std::string result = directory.Path("result.plist");
    ASSERT_EQ(system(("plistutil -i " + source + " -o " + binary + " && plistutil -i " + binary +
                      " -o " + result)
                         .c_str()),
              0);
    std::ostringstream xml;
    xml << std::ifstream(result).rdbuf();
    // The source has no DOCTYPE, so this one comes from plistutil. It declares no entities, and
    // such a document must be accepted.
    ASSERT_NE(xml.str().find("<!DOCTYPE"), std::string::npos);

    const std::optional<CFType> list = CFPropertyListCreateFromXMLData(xml.str(), nullptr);
    ASSERT_TRUE(list);
    const CFType* fork = CFDictionaryGetValue(&*list, "resource-fork");
    // The members come sorted by key, with Open before Ratio although it was written last. The
    // date is 3320 days and 14706 seconds after the origin: 3320 * 86400 + 14706 = 286862706.
    EXPECT_EQ(Show(CFDictionaryGetValue(fork, "blkx")),
              "[ { Attributes=\"0x0050\" Data=data mish ID=\"-1\" Open=false Ratio=real 0.5 "
              "Size=4096 When=date 286862706 } ]");
    // The inner lookup finds nothing, and the outer one passes that null on.
    EXPECT_EQ(CFDictionaryGetValue(CFDictionaryGetValue(fork, "absent"), "blkx"), nullptr);
    EXPECT_EQ(CFType_Get<CFArray>(fork), nullptr);
}

TEST(PropertyList, RefusesEntitiesOfItsOwn) {
    // This entity would expand to a single character. Declaring one is enough to be refused,
    // however small it is.
    EXPECT_FALSE(CFPropertyListCreateFromXMLData(
        "<!DOCTYPE plist [<!ENTITY a \"a\">]><plist><string>&a;</string></plist>", nullptr));
}
