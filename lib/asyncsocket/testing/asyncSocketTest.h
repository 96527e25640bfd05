// A poll loop and an owner of sockets for the tests.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "gtest/gtest.h"
#include "lib/asyncsocket/asyncSocket.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/ssl/ssl.h"

class AsyncSocketTest : public testing::Test {
  protected:
    static void SetUpTestSuite() { SSL_Init(nullptr, nullptr, nullptr); }  // ignores broken pipes
    void SetUp() override { PollDefault_Init(); }
    void TearDown() override { Poll_Exit(); }

    // Runs the loop until the condition holds; the test fails when that takes too long.
    template <typename Condition>
    static void RunUntil(Condition condition) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!condition()) {
            ASSERT_LT(std::chrono::steady_clock::now(), end) << "nothing came";
            Poll_LoopTimeout(false, nullptr, PollClassMain, 20'000);
        }
    }
    // What is due now, and nothing that comes later.
    static void RunPasses(int passes = 5) {
        for (int i = 0; i < passes; i++) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
    }
};

// Receives whatever comes on a socket and notes its errors.
struct SocketOwner {
    AsyncSocket* asock = nullptr;
    std::string received;
    std::vector<int> lengths;  // of each receive
    std::vector<int> errors;
    std::vector<int> sent;  // lengths of buffers that came back
    char buffer[65536];

    ~SocketOwner() { Close(); }

    void Take(AsyncSocket* socket) {
        if (asock != socket) {
            Close();
        }
        asock = socket;
        AsyncSocket_SetErrorFn(asock, Failed, this);
    }
    void Start(AsyncSocket* socket) {
        Take(socket);
        EXPECT_EQ(ASOCKERR_SUCCESS, RecvPartial());
    }
    AsyncSocketError RecvPartial() {
        return AsyncSocket_RecvPartial(asock, buffer, sizeof buffer, Received, this);
    }
    AsyncSocketError Recv(int length) {
        return AsyncSocket_Recv(asock, buffer, length, Received, this);
    }
    AsyncSocketError Send(const std::string& text) {  // which must stay
        return AsyncSocket_Send(asock, text.data(), static_cast<int>(text.size()), Sent, this);
    }
    void Close() {
        if (asock != nullptr) {
            AsyncSocket_Close(std::exchange(asock, nullptr));
        }
    }

    // Callbacks.
    static void Connected(AsyncSocket* socket, void* owner) {
        static_cast<SocketOwner*>(owner)->Start(socket);
    }
    static void Received(void* data, int length, AsyncSocket*, void* owner) {
        auto self = static_cast<SocketOwner*>(owner);
        self->received.append(static_cast<char*>(data), static_cast<size_t>(length));
        self->lengths.push_back(length);
    }
    static void Sent(const void*, int length, AsyncSocket*, void* owner) {
        static_cast<SocketOwner*>(owner)->sent.push_back(length);
    }
    static void Failed(AsyncSocketError error, AsyncSocket*, void* owner) {
        static_cast<SocketOwner*>(owner)->errors.push_back(error);
    }
};
