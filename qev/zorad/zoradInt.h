// What the files of the management server share.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/vmdb/vmdb.h"
#include "qev/main/vui.h"
#include "qev/zorad/zorad.h"

struct ZoradFrame;
struct ZoradTransportClient;

// "zorad.global": guards the open requests and the attached devices. Never held while a request is
// carried out or answered.
MXUserRecLock* Zorad_GetLock();

struct ZoradRequestState {
    Device* device = nullptr;  // null: the module isn't there
    std::string deviceName;
    std::string operation;
    bool isBegun = false;      // its handler has been called
    bool outlives = false;     // it goes on after a restart of the machine
    bool isDoneAtEnd = false;  // a power-off, which has what it wants when the machine ends before

    // Of a command in the tree database: the path of its "op" node, and a context there.
    std::string commandPath;
    std::unique_ptr<VmdbCtx> context;

    // Of a command that came over the socket.
    std::shared_ptr<ZoradTransportClient> client;
    uint64_t sequence = 0;
    std::string operationId;
    std::vector<uint8_t> payload;

    // Guarded by the lock.
    bool open = false;
    int lastPercent = -1;
    uint64_t lastReportUs = 0;  // 0: never. So also the next one
    uint64_t lastPumpUs = 0;

    // Work that waits in the poll loop. Main thread.
    ZoradWorkFn work = nullptr;
    const void* workArgument = nullptr;
    uint32_t workFlags = 0;
    uint64_t workClasses = 0;
    std::unique_ptr<VUIUrgentRequest> urgent;  // null for those that questions may hold up
};

// Questions to the user give way to the request until its work has been called.
void ZoradRequest_HoldOffQuestions(const ZoradRequest& request, VUIEnd end);

// Makes it one of the open requests.
ZoradRequest ZoradRequest_Open(std::unique_ptr<ZoradRequestState> state);
// The open requests, oldest first.
std::vector<ZoradRequest> ZoradRequest_ListOpen();

// Carries out a request of the socket.
void Zorad_ClientRequestCb(const std::shared_ptr<ZoradTransportClient>& client,
                           const ZoradFrame& frame);
