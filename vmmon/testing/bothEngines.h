// For tests whose cases run on the software processor and, where the host has it, on KVM:
//
//     class Sums : public BothEngines {};
//     TEST_P(Sums, ComeOut) { SmallGuest guest(GetParam()); ... }
//     INSTANTIATE_FOR_BOTH_ENGINES(Sums);
#pragma once

#include <gtest/gtest.h>

#include "vmmon/testing/bareMachine.h"

class BothEngines : public testing::TestWithParam<BareEngine> {
  protected:
    void SetUp() override {
        if (!BareEngine_IsAvailable(GetParam())) {
            GTEST_SKIP() << "no KVM";
        }
    }
    bool IsSoftware() const { return GetParam() == BareEngine::Software; }
};

#define INSTANTIATE_FOR_BOTH_ENGINES(Suite)                                                        \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(BareEngine::Software, BareEngine::HostsKVM), \
                             [](const auto& info) { return BareEngine_Name(info.param); })
