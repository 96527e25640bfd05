// Two adapters from activation to a finished request: discovery, the link, and both queue pairs.
// The request has no data, so that no guest is needed.
#include <gmock/gmock.h>

#include "devices/zorud/zorudInt.h"
#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/ssl/testing/sslTest.h"

using testing::ElementsAre;

namespace {

struct Machine : ZORUDLinkedHost {
    Machine(uint8_t machineNumber, TestAuthority* signer)
        : number(machineNumber),
          authority(signer),
          device("Ethernet" + std::to_string(number), 18,
                 {.maxQPs = 64, .maxUserContexts = 1, .gidTypes = ZORUD_GID_ROUTABLE}, &shared,
                 this) {
        device.mac = {2, 0, 0, 0, 0, number};
        shared.gids[0] = {number, 1};
        EXPECT_TRUE(ZORUD_StartBackend(&device));
        device.state = ZORUDState::Active;
    }
    void AddQP(const Machine& peer) {
        VRDMAQP created = {.type = ZORUD_QP_RC, .device = &device};
        created.attributes = {.state = ZORUD_QPS_RTS,
                              .pathMTU = 5,
                              .destination = 2,
                              .access = ZORUD_ACCESS_REMOTE_WRITE};
        std::copy_n(peer.shared.gids[0].begin(), 16, created.attributes.address.gid);
        std::copy_n(peer.device.mac.begin(), 6, created.attributes.address.mac);
        qp = device.backend->qps.Add(created);
        ASSERT_EQ(qp->handle, 2u);
    }

    std::optional<std::string> GetUUID() override {
        return "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";
    }
    SSL_CTX* NewContext() override { return authority->Context(std::to_string(number).c_str()); }
    std::optional<std::array<uint8_t, 16>> GetAddress() override {
        return std::array<uint8_t, 16>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 127, 0, 0, 1};
    }
    void SendFrame(std::span<const uint8_t> frame) override {
        other->transport->ReceiveFrame(frame);
    }
    bool PostCompletion(VRDMACQ*, const ZORUDCompletion& completion, bool) override {
        statuses.push_back(completion.status);
        return true;
    }

    const uint8_t number;
    TestAuthority* const authority;
    ZORUDSharedState shared = {};
    ZORUDDevice device;
    Machine* other = nullptr;
    VRDMAQP* qp = nullptr;
    std::vector<uint32_t> statuses;
};

using ZORUDLinkedHostTest = AsyncSocketTest;

TEST_F(ZORUDLinkedHostTest, RequestsFindTheirWay) {
    TestAuthority authority;
    authority.Sign("1", "/CN=1", "");
    authority.Sign("2", "/CN=2", "");
    auto a = std::make_unique<Machine>(1, &authority);
    auto b = std::make_unique<Machine>(2, &authority);
    a->other = b.get();
    b->other = a.get();
    a->AddQP(*b);
    b->AddQP(*a);
    const ZORUDRequest write = {.wr = {.opcode = ZORUD_WR_WRITE, .flags = ZORUD_SEND_SIGNALED}};
    a->qp->connection.sending = write;
    VRDMAQP_Kick(a->qp);
    RunUntil([&] { return !a->statuses.empty(); });
    EXPECT_THAT(a->statuses, ElementsAre(0));
    EXPECT_EQ(b->qp->connection.lastAnswer, 1u);

    // The other process ends while a request is under way.
    a->statuses.clear();
    a->qp->connection.sending = write;
    VRDMAQP_Kick(a->qp);
    b.reset();
    RunUntil([&] { return !a->statuses.empty(); });
    EXPECT_THAT(a->statuses, ElementsAre(ZORUD_STATUS_GENERAL));
    EXPECT_EQ(a->qp->attributes.state, ZORUD_QPS_ERR);
}

}  // namespace
