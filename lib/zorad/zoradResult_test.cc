#include "lib/zorad/zoradResult.h"

#include "gtest/gtest.h"
#include "lib/vmdb/vmdbError.h"

TEST(ZoradResult, MergesErrorsInFrontAndTakesValuesWhole) {
    ZoradResult target;
    Zorad_ResultSetError(&target, "@&!*@*@(msg.one)One.");
    EXPECT_EQ(Zorad_ResultSetErrorString(&target, "@&!*@*@(msg.two)Two."), "Two.\nOne.\n");
    EXPECT_EQ(target.status, ZORAD_RESULT_ERROR);
    EXPECT_EQ(target.errorCode, VMDB_MESSAGE);

    ZoradResult source;
    Zorad_ResultMerge(&target, source);
    EXPECT_EQ(target.errorText, "Two.\nOne.\n");
    Zorad_ResultDeviceNotAvailable(&source, "disk");
    Zorad_ResultMerge(&target, source);
    EXPECT_EQ(target.errorText, "Device 'disk' is not available.\nTwo.\nOne.\n");

    source = {.status = ZORAD_RESULT_VALUES, .values = {1, 2}, .text = "text"};
    Zorad_ResultMerge(&target, source);
    EXPECT_EQ(target.status, ZORAD_RESULT_VALUES);
    EXPECT_EQ(target.values[1], 2U);
    EXPECT_EQ(target.text, "text");
    EXPECT_FALSE(MsgList_HasMsg(target.messages));

    source.status = 3;
    EXPECT_DEATH(Zorad_NormalizeError(&source), "unknown m_status \\(3\\)");
}

TEST(ZoradResult, NamesTheDevice) {
    MsgList messages;
    Zorad_ErrDoesNotExist(&messages, {});
    Zorad_ErrInvalidPciSlot(&messages, -5, "ethernet0");
    EXPECT_EQ(MsgList_ToString(messages),
              "PCI slot number -5 is invalid for device 'ethernet0'.\n"
              "Device '<null>' does not exist.\n");
    Zorad_ErrInvalidArgument(nullptr);
}
