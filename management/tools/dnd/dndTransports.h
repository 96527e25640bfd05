// The ways of drag-and-drop messages (lib/dnd/dndRpc.h): to the guest's tools as commands of guest
// RPC, and to the user interface as commands in the tree database.
//
// Main thread. Packets from the guest come on its virtual CPUs' threads and wait for the main one;
// those of a transport that has ended meanwhile are dropped.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>

#include "lib/dnd/dndRpc.h"
#include "lib/vmdb/vmdb.h"

// For guests of version 3 and 4: "dnd.transport" and "copypaste.transport", both ways.
std::unique_ptr<DnDCPTransport> DnDTransportGuestRpc_Create();
// For guests of version 2, whose messages are commands of their own.
std::unique_ptr<DnDCPTransport> DnDTransportGuestRpcCompat_Create();

// The user interface sends a packet with a command "send", and fetches one with "recv", which waits
// until there is one. The owner of the command arrays hands the commands in.
class DnDTransportVmdb final : public DnDCPTransport {
  public:
    void SetListener(DnDCPKind kind, Listener listener) override;
    bool Transmit(DnDCPKind kind, std::span<const uint8_t> packet) override;

    // With a context at the command's element; `op` is its "op" node.
    void Send(DnDCPKind kind, VmdbCtx* context, const std::string& op);
    void Receive(DnDCPKind kind, VmdbCtx* context, const std::string& op);

    // A client has gone. True when it was the user interface of this kind: its session has ended,
    // and what waits for it is dropped.
    bool Forget(DnDCPKind kind, const std::string& client);

  private:
    struct Channel {
        std::string client;  // the last one that sent something
        Listener listener;
        std::string waiting;  // the "op" node of the newest command that waits
        std::deque<std::vector<uint8_t>> packets;
        size_t queuedBytes = 0;
    };
    std::map<DnDCPKind, Channel> channels_;
};

// Writes the status of the command at the context's path. One that is over leaves this database;
// the client has its own copy.
enum class DnDCmdStatus { Done, InProgress, Error, Busy };
void DnDCP_SetVmdbResultCode(VmdbCtx* context, DnDCmdStatus status, int32_t errorCode = -1,
                             const std::string& error = {});
