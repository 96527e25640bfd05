#include "devices/crosstalk/vmciFilterParse.h"

#include <gtest/gtest.h>

namespace {

const std::string kStream = "action=d,protocol=s,direction=g,dstport=";

TEST(FilterRules, TextsComeBackInTheirPlainForm) {
    const std::pair<std::string, std::string> cases[] = {
        {"  ", ""},
        {" dstport = * , direction=*,protocol=*,action=a",
         "action=a,protocol=*,direction=*,dstport=*"},
        {kStream + "0x10;" + kStream + "010-", kStream + "16;" + kStream + "8-"},
        {kStream + "0", kStream + "-0"},
        {kStream + "-4294967294", kStream + "*"},
        {"action=d,protocol=h,direction=*,dstport=0-20",
         "action=d,protocol=h,direction=h,dstport=12-20"},
        {"action=d,protocol=q,direction=g,dstport=7-7",
         "action=d,protocol=q,direction=h,dstport=7"},
    };
    for (const auto& [text, plain] : cases) {
        const auto records = FilterRules_Parse(text, nullptr);
        ASSERT_TRUE(records) << text;
        EXPECT_EQ(FilterRules_Format(*records), plain);
        EXPECT_EQ(FilterRules_Parse(plain, nullptr), records);
    }
    using R = VMCIFilterRecord;
    EXPECT_EQ(FilterRules_Parse(kStream + "3-5", nullptr),
              (std::vector<R>{{R::Action{1}, R::Protocol{4}, R::Direction{0}, 3, 5}}));
    for (const R bad :
         {R{R::Action{2}}, R{R::DENY, R::HYPERVISOR, R::HOST, 0, 11},
          R{R::DENY, R::STREAM, R::Direction{3}}, R{R::DENY, R::STREAM, R::HOST, 2, 1},
          R{R::DENY, R::STREAM, R::HOST, 2, UINT32_MAX}}) {
        EXPECT_FALSE(FilterRules_Format({&bad, 1}));
    }
}

TEST(FilterRules, NamesTheFaultAndItsFilter) {
    const std::pair<std::string, std::string> cases[] = {
        {"", "too short"},
        {"action", "missing ="},
        {"port=1", "port"},
        {"action=x", "invalid action value"},
        {"protocol=hq", "invalid protocol value"},
        {"direction=", "invalid direction value"},
        {"action=a,action=x", "duplicate action value"},
        {"dstport=1,dstport=1", "duplicate dstport value"},
        {"action=a,dstport=1", "missing protocol keyword"},
        {kStream, "invalid port/rid value"},
        {kStream + "-", "empty range"},
        {kStream + "4294967295", "invalid port/rid begin value"},
        {kStream + "x-1", "invalid port/rid begin value"},
        {kStream + "1-4294967295", "invalid port/rid end value"},
        {kStream + "1-0x100000005", "invalid port/rid end value"},
        {kStream + "1--1", "negative port/rid end value"},
        {kStream + "2-1", "invalid range specification"},
        {"action=d,protocol=h,direction=g,dstport=5", "cannot block reserved hypervisor range"},
    };
    for (const auto& [text, fault] : cases) {
        std::string error;
        EXPECT_FALSE(FilterRules_Parse(kStream + "1;" + text, &error));
        EXPECT_EQ(error, "error: " + fault + " in filter 2 when parsing filters.");
    }
}

}  // namespace
