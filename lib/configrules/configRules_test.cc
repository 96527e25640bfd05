#include "lib/configrules/configRules.h"

#include <gtest/gtest.h>

#include <fstream>
#include <vector>

#include "lib/misc/testing/testDirectory.h"
#include "lib/user/msg.h"

namespace {

const TestDirectory& Directory() {
    static const TestDirectory directory;
    return directory;
}

ConfigRulesLoad Load(ConfigRules* rules, const std::string& text,
                     ConfigRulesErrors errors = ConfigRulesErrors::Stop) {
    const std::string path = Directory().Path("rules");
    std::ofstream(path) << text;
    return ConfigRules_LoadFile(rules, path, errors);
}

ConfigRulesPtr Rule(const std::string& body) {
    ConfigRulesPtr rules = ConfigRules_Create();
    EXPECT_EQ(Load(rules.get(), "rule \"r\"\n{\n" + body + "\n}\n"), ConfigRulesLoad::Loaded)
        << body;
    return rules;
}

}  // namespace

TEST(ConfigRules, TestsValues) {
    const struct {
        const char* test;
        const char* value;
        bool holds;
    } rows[] = {
        {"prefix \"ab\"", "ABc", true},
        {"prefix_case \"ab\"", "ABc", false},
        {"!prefix \"ab\"", "a", true},
        {"suffix \"bc\"", "aBC", true},
        {"suffix_case \"bc\"", "aBC", false},
        {"suffix \"abc\"", "bc", false},
        {"!suffix \"abc\"", "bc", true},
        {"match \"ab\"", "AB", true},
        {"match \"ab\"", "abc", false},
        {"match_case \"ab\"", "AB", false},
        {"regex \"b+$\"", "aBB", true},
        {"regex_case \"b+$\"", "aBB", false},
        {"!regex \"^(a|b)$\"", "c", true},
        {"match \"say \"\"x\"\"\"", "say \"x\"", true},
        {"match \"a # b\"   # why", "a # b", true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.test);
        const ConfigRulesPtr rules = Rule("key match \"k\"\naccept " + std::string(row.test));
        EXPECT_EQ(ConfigRules_Validate(rules.get(), nullptr, "K", row.value), row.holds);
        EXPECT_EQ(Msg_HasPending(), !row.holds);
        Msg_Reset(false);
        EXPECT_TRUE(ConfigRules_Validate(rules.get(), nullptr, "other", row.value));
        EXPECT_TRUE(ConfigRules_Validate(rules.get(), nullptr, "k", nullptr));
    }
}

TEST(ConfigRules, RejectsBeforeItAccepts) {
    const ConfigRulesPtr rules =
        Rule("vm suffix \".qev\"\nkey !match \"log\"\naccept prefix \"a\"\nreject match \"ab\"");
    EXPECT_TRUE(ConfigRules_Validate(rules.get(), "x.qev", "k", "aa"));
    EXPECT_FALSE(ConfigRules_Validate(rules.get(), "x.qev", "k", "ab"));
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.configrules.validate.failed.reject");
    EXPECT_FALSE(ConfigRules_Validate(rules.get(), "x.qev", "k", "b"));
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.configrules.validate.failed.accept");
    EXPECT_TRUE(ConfigRules_Validate(rules.get(), "x.qev", "LOG", "b"));
    EXPECT_TRUE(ConfigRules_Validate(rules.get(), "x.cfg", "k", "b"));
    ConfigRules_Prune(rules.get(), "x.cfg", nullptr);
    EXPECT_EQ(ConfigRules_GetRuleIds(rules.get(), {}), 0);
}

TEST(ConfigRules, ShowsNoSecrets) {
    const ConfigRulesPtr rules = Rule("key regex \"\"\nreject match \"s3cret\"");
    EXPECT_FALSE(ConfigRules_Validate(rules.get(), nullptr, "dataFileKey", "s3cret"));
    EXPECT_EQ(MsgList_ToString(Msg_TakeList()).find("s3cret"), std::string::npos);
}

TEST(ConfigRules, RefusesBrokenFiles) {
    for (const char* text : {
             "rule r\n{\n}\n",
             "rule \"r\" x\n{\n}\n",
             "rule\n{\n}\n",
             "Rule \"r\"\n{\n}\n",
             "rule \"r\"\n{ x\n}\n",
             "rule \"r\"\nkey match \"k\"\n",
             "rule \"r\"\n{\n} x\n",
             "rule \"r\"\n{\nkey like \"k\"\n}\n",
             "rule \"r\"\n{\nkey match k\n}\n",
             "rule \"r\"\n{\nkey match \"k\"x\n}\n",
             "rule \"r\"\n{\nkey match \"k\n}\n",
             "rule \"r\"\n{\nkey match\n}\n",
             "rule \"r\"\n{\naccept regex \"(\"\n}\n",
             "rule \"r\"\n{\nallow match \"k\"\n}\n",
             "rule \"r\"\n{\nkey match \"k\" \"l\"\n}\n",
             "rule \"r\"\n{\nkey\n}\n",
             "rule \"r\"\n{\n",
             "rule \"r\"\n",
         }) {
        SCOPED_TRACE(text);
        const ConfigRulesPtr rules = ConfigRules_Create();
        EXPECT_EQ(Load(rules.get(), text), ConfigRulesLoad::Errors);
    }
    EXPECT_EQ(ConfigRules_LoadFile(ConfigRules_Create().get(), Directory().Path("none"),
                                   ConfigRulesErrors::Stop),
              ConfigRulesLoad::NoFile);
}

TEST(ConfigRules, KeepsRulesAroundErrors) {
    const std::string text =
        "# rules\nrule \"a\"\"b\"\n\n{\n  key match \"k\"\n}\nnonsense\nrule \"c\"\n{\n}\n";
    const ConfigRulesPtr rules = ConfigRules_Create();
    EXPECT_EQ(Load(rules.get(), text, ConfigRulesErrors::Skip), ConfigRulesLoad::Errors);
    std::vector<int> ids(1);
    EXPECT_EQ(ConfigRules_GetRuleIds(rules.get(), ids), 2);
    EXPECT_EQ(ConfigRules_GetRuleName(rules.get(), ids[0]), "a\"b");
    EXPECT_EQ(ConfigRules_GetRuleName(rules.get(), -1), std::nullopt);
}
