#include "monitor/boot/testing/vmdbClient.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include "lib/connect/cnxUnix.h"
#include "lib/vmdb/cnx.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbcnx/pipeStreams.h"
#include "lib/vmdbpoll/onPoll.h"

namespace {

constexpr char kRoot[] = "/far/";
constexpr int32_t kTimeoutMs = 100'000;

// Hands one end of a new connection to the process, as the host's daemon would.
int HandOver(const std::string& configPath) {
    int ends[2];
    for (int attempt = 0; attempt < kTimeoutMs / 100; attempt++) {
        const int service = CnxUnix_ConnectToPath(configPath, "qev-vmdb-fd", 0, 10);
        if (service >= 0 && CnxUnix_SocketPair(&ends[0], &ends[1])) {
            const bool passed = CnxUnix_PassFD(service, ends[1], {});
            close(service);
            close(ends[1]);
            return passed ? ends[0] : -1;
        }
        usleep(100'000);
    }
    return -1;
}

}  // namespace

VmdbClient::VmdbClient() : db_(Vmdb_AllocDb()) {
    signal(SIGPIPE, SIG_IGN);  // the machine's process may end first
    EXPECT_EQ(VmdbAddSchema(db_.get(), kRoot, {}), 0);
    EXPECT_EQ(Vmdb_AllocCtx(db_.get(), std::nullopt, &ctx_), 0);
    Vmdb_SetCtxParam(ctx_.get(), {.wait = VmdbOnPoll_LoopFor});
    EXPECT_EQ(Vmdb_SetCurrentPath(ctx_.get(), kRoot), 0);
}

VmdbClient::~VmdbClient() { EXPECT_EQ(VmdbDbRemoveCnx(db_.get()), 0); }

bool VmdbClient::Connect(const std::string& configPath) {
    const std::shared_ptr<VmdbOnPoll> poll = VmdbOnPoll_CreateDefault();
    const int fd = HandOver(configPath);
    std::string connection;
    if (fd < 0 ||
        VmdbAddConnectionOnPipe(db_.get(), VmdbCnxType::Subscriber, VmdbPipeStreams_Create(fd),
                                poll, std::nullopt, 0, &connection) < 0) {
        ADD_FAILURE() << "no connection";
        return false;
    }
    const std::string state = connection + "type/sub/mountState/";
    std::string request;
    EXPECT_GE(Vmdb_NewArrayIndex(ctx_.get(), state + "req/#", &request), 0);
    EXPECT_EQ(Vmdb_GetAbsPath(ctx_.get(), request, &request), 0);
    EXPECT_EQ(Vmdb_BeginTransaction(ctx_.get()), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), request + "val/path/#1/local", "/far/m/"), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), request + "val/path/#1/remote", "/vm/#_QEV/"), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), request + "val/path/#1/present", "1"), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), state + "new", request), 0);
    EXPECT_EQ(Vmdb_EndTransaction(ctx_.get(), VmdbEnd::Commit), 0);
    EXPECT_EQ(Vmdb_WaitForValue(ctx_.get(), state + "new", "", VmdbWait::UntilEqual, kTimeoutMs),
              0);
    std::string status;
    EXPECT_EQ(Vmdb_Get(ctx_.get(), request + "status", &status), 0);
    EXPECT_EQ(status, "done");
    EXPECT_EQ(Vmdb_SetCurrentPath(ctx_.get(), "/far/m/"), 0);
    return status == "done";
}

std::string VmdbClient::Get(const std::string& path) const {
    std::string value;
    const VmdbError error = Vmdb_Get(ctx_.get(), path, &value);
    return error < 0 ? std::to_string(error) : value;
}

bool VmdbClient::Await(const std::string& path, const std::string& value) const {
    return Vmdb_WaitForValue(ctx_.get(), path, value, VmdbWait::UntilEqual, kTimeoutMs) == 0;
}

std::string VmdbClient::Request(
    const std::string& path, const std::vector<std::pair<std::string, std::string>>& values) const {
    std::string request;
    EXPECT_GE(Vmdb_NewArrayIndex(ctx_.get(), path + "/req/#", &request), 0);
    EXPECT_EQ(Vmdb_GetAbsPath(ctx_.get(), request, &request), 0);
    for (const auto& [name, value] : values) {
        EXPECT_EQ(Vmdb_Set(ctx_.get(), request + name, value), 0) << name;
    }
    EXPECT_EQ(Vmdb_Set(ctx_.get(), path + "/new", request), 0);
    EXPECT_TRUE(Await(path + "/new", ""));
    std::string status;
    EXPECT_EQ(Vmdb_Get(ctx_.get(), request + "status", &status), 0);
    if (status == "done" && Get(request + "status/done/warningsPosted") == "1") {
        status += ", warnings";
    }
    return status;
}
