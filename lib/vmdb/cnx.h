// Connections: subtrees of the database that other processes share.
//
// A publisher owns the data. It sends its peer the schema and the values of the paths that the peer
// asks for, then every later change, and applies the peer's commits. A subscriber mounts such paths
// in its own database, keeps the copies current, and forwards the commits that are made there.
//
// The database shows a connection as the element "/db/connection/#n": its type, user, tag, mounts
// and "lastError", which is negative once the connection has failed. A publisher's element goes
// away together with its peer, in that same commit; unsetting the element closes the connection.
//
// The work is done on the thread of the poll adaptor. These calls may be made on any thread, but
// not while it holds the database's lock.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/vmdb/pipe.h"
#include "lib/vmdb/vmdb.h"

enum class VmdbCnxType : int { Subscriber = 0, Publisher = 1 };

enum VmdbCnxOptions : uint32_t {
    // Schemas that arrive are only compared with the declared one, and values without a declaration
    // are skipped.
    VMDB_CNX_KEEP_SCHEMA = 1,
    // Close a publisher whose peer is found not reading for the third time, at looks every two
    // minutes. Such a peer does no harm but that it keeps its connection.
    VMDB_CNX_LIMIT_SENDS = 2,
};

// How long a blocking wait of a connection may go without progress.
inline constexpr int64_t kVmdbCnxTimeoutMs = 180'000;

// The security policy judges the peer by `user`. `path` receives the connection's element, with its
// final "/", and may be null. A publisher is served from now on; a subscriber first greets its
// peer, and blocks until that has answered. The pipe is closed on failure.
VmdbError VmdbAddConnectionOnPipe(VmdbDb* db, VmdbCnxType type, std::unique_ptr<VmdbPipe> pipe,
                                  std::shared_ptr<VmdbOnPoll> poll,
                                  std::optional<std::string_view> user, uint32_t options,
                                  std::string* path);

// A subscriber that doesn't block: `done` is called once, with the handshake's result, also when
// the call fails.
VmdbError Vmdb_AddConnectionAsync_Secure(VmdbDb* db, std::unique_ptr<VmdbPipe> pipe,
                                         std::shared_ptr<VmdbOnPoll> poll,
                                         std::optional<std::string_view> user,
                                         std::function<void(VmdbError)> done, std::string* path);

// Sends all that a publisher has to say, and blocks until it is written, for about ten seconds at
// most. VMDB_FALSE when the path names no publisher. Without a path, all publishers: one that
// fails, or whose peer doesn't read, is closed and doesn't stop the others.
VmdbError VmdbDbFlushCnx(VmdbDb* db, std::optional<std::string_view> path = std::nullopt);

// Ends the incoming half of all publishers: the peers of local sockets can't ask for anything more,
// and all that they have asked for is in the database when the call returns. One that doesn't read
// what it gets is closed after about ten seconds.
void VmdbDbEndReading(VmdbDb* db);

// Closes a connection and removes it from the database; without a path, all of them.
VmdbError VmdbDbRemoveCnx(VmdbDb* db, std::optional<std::string_view> path = std::nullopt);

// The subscriber whose mount holds an absolute path. VMDB_FALSE and an empty text when there is
// none.
VmdbError VmdbDbGetCnxPath(VmdbDb* db, std::string_view path, std::string* connectionPath);
