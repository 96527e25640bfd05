// Each server has one or two lines, that is, connections of the HTTP client. Their callbacks run
// under the lock of the line and only note the answer; completions run later, without any lock,
// where a request that its line has failed may move to the other one.
#include "lib/aioManagers/aioHttp.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "lib/aioManagers/keptRequest.h"
#include "lib/aiomgr/aioMgrInterface.h"
#include "lib/http/httpIO.h"
#include "lib/http/httpUtil.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "lib/thread/vthread.h"

namespace {

constexpr int kRetries = 3;
constexpr int kTimeoutMs = 15'000;
constexpr size_t kMaxLines = 2;
constexpr uint64_t kBusyBytes = 4096;  // in flight on the average line, past which a second opens

// A lost server; its later requests fail at once.
constexpr AIOMgrError kServerFailed = AIOMgr_Error(AIOMGR_KIND_HTTP, HTTP_DISCONNECTED);

AIOMgrError ErrorOfHttp(HttpError error) {
    return error == HTTP_SUCCESS ? AIOMGR_SUCCESS
                                 : AIOMgr_Error(AIOMGR_KIND_HTTP, static_cast<uint64_t>(error));
}

// The manager's lock guards all but `http` and `lock`.
struct Line {
    // The connection closes when the last LinePtr goes: the server's, a request's, or that of a
    // thread using the line. This must not happen under the manager's lock, which the connection's
    // callbacks take. The body runs before the members end, so `lock` outlives the connection that
    // was given it.
    ~Line() {
        if (http != nullptr) {
            (void)HttpIO_Close(http);
        }
    }

    const std::unique_ptr<MXUserRecLock> lock{MXUser_CreateRecLock("aioHttpCnxLock", 0xf0006000)};
    HttpIOConnection* http = nullptr;
    uint64_t bytesInFlight = 0;
    bool hasAnswered = false;
    bool failed = false;  // and not among its server's any more
};
using LinePtr = std::shared_ptr<Line>;

struct Server {
    std::string host;
    uint16_t port;
    bool isHTTPS;
    std::string options;  // how the server is verified
    // Guarded by the manager's lock:
    uint32_t handles = 0;
    // MayMove keeps the last line even when it has failed, so ChooseLine can divide by the number
    // of lines and finds one to return.
    std::vector<LinePtr> lines;  // never empty
    bool failed = false;
    // Off while a thread opens a second line, and after a line was taken out.
    bool mayAddLine = true;
};

struct HttpFile : AIOHandle {
    std::string url;
    std::shared_ptr<Server> server;
    // Counts the ForceSyncMode calls that are on, so that they can nest. Queue and isAsync read it
    // without the lock.
    std::atomic<int32_t> forceSync = 0;
};

struct Request {
    HttpFile& file;
    const KeptRequest io;
    const DirectBuffer bounce;  // null when the data is in one piece
    uint8_t* const data;
    const uint64_t number;  // for the log
    LinePtr line;           // null until it is sent
    HttpError error = HTTP_SUCCESS;
    // 0 while the request waits for its answer, or for a thread to pick the answer up. Wait tells
    // by it whether a completion is running, and whether it runs on the waiting thread itself.
    VThreadID completer = 0;  // the thread that runs the completion
};

// From the manager's registration to its end.
struct Manager {
    const std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("aioHttpMgrLock", 0xf0006100)};
    const std::unique_ptr<MXUserCondVar> progress{MXUser_CreateCondVarExclLock(lock.get())};
    // Guarded by the lock:
    std::vector<std::shared_ptr<Server>> servers;  // with open handles
    std::vector<Request*> requests;                // from Queue to the end of the completion
    std::deque<Request*> answered;  // of them, whose answers nobody has looked at yet
    bool deliveryScheduled = false;
    uint64_t lastNumber = 0;
};
std::unique_ptr<Manager> manager;

MXUserExclLock* Lock() { return manager->lock.get(); }

// ---- Lines --------------------------------------------------------------------------------------

// Blocks.
HttpError OpenLine(const std::string& url, LinePtr* line) {
    auto opened = std::make_shared<Line>();
    const HttpError error =
        HttpIO_Open(url, kRetries, kTimeoutMs, opened->lock.get(), {}, &opened->http);
    if (error != HTTP_SUCCESS) {
        Log("AIOHTTP: Failed to connect for url '%s' : %s (%d).\n", HttpUtil_HideLogin(url).c_str(),
            Http_Err2String(error), int{error});
        return error;
    }
    *line = std::move(opened);
    return HTTP_SUCCESS;
}

// The line with the least to do; a second one when there is much to do.
LinePtr ChooseLine(Server& server) {
    LinePtr best;
    {
        const ExclLockScope scope(Lock());
        uint64_t bytes = 0;
        for (const LinePtr& line : server.lines) {
            bytes += line->bytesInFlight;
            // On a tie the later line wins: of two idle lines, the one added last is taken.
            if (best == nullptr || line->bytesInFlight <= best->bytesInFlight) {
                best = line;
            }
        }
        // The average decides. With one line and 10000 bytes in flight, 10000 / 1 is over 4096 and
        // a second line opens; with 3000 in flight, the request joins the first line. The sum
        // holds what Send has counted, not the blocking calls of AskNow.
        if (bytes / server.lines.size() <= kBusyBytes || server.lines.size() >= kMaxLines ||
            !server.mayAddLine) {
            return best;
        }
        server.mayAddLine = false;  // for other threads meanwhile
    }
    auto added = std::make_shared<Line>();
    // The lock is released while the connection is made. `best` keeps its line alive even if
    // another thread takes that line out of the list meanwhile.
    added->http = HttpIO_OpenAnother(best->http, added->lock.get());
    const ExclLockScope scope(Lock());
    server.lines.push_back(added);
    server.mayAddLine = true;
    return added;
}

// After a request failed on the line. True when it may be tried on another one.
bool MayMove(Server& server, const LinePtr& line, HttpError error) {
    // Other errors are taken to belong to the request: they leave the line in use and are reported
    // as they are.
    if (error != HTTP_IO && error != HTTP_DISCONNECTED) {
        return false;
    }
    const ExclLockScope scope(Lock());
    // Several requests can fail on one line, and the first to get here takes it out. With lines A
    // and B, three failed requests of B all get true, while B is removed once. If they then fail
    // on A too, A is the last line, so the server is marked as failed and they get false.
    if (!line->failed) {
        if (server.lines.size() == 1) {
            // The last line stays in the list. A request that fails on it keeps its own error;
            // those queued later get kServerFailed.
            server.failed = true;
            return false;
        }
        line->failed = true;
        std::erase(server.lines, line);
        server.mayAddLine = false;  // the server may not want as many
        if (!line->hasAnswered) {
            Log("AIOHTTP: Failed to add another connection to server '%s' during load balancing.\n",
                server.host.c_str());
        }
    }
    return !server.failed;
}

// ---- Requests -----------------------------------------------------------------------------------

void Deliver(void*);

// The manager's lock is held.
void ScheduleDelivery() {
    if (!std::exchange(manager->deliveryScheduled, true)) {
        (void)Poll_Callback(PollMaskMain, 0, Deliver, nullptr, PollRTime, 0, nullptr);
    }
}

// The line's lock is held.
void Answered(void* data, uint64_t, HttpError error) {
    // No completion runs here, as it may queue or wait and so need the locks that are held. The
    // order of locks is the line's first, then the manager's, so code that holds the manager's
    // lock must not call into a connection. Once this lock is released, another thread may
    // complete and delete the request.
    auto* const request = static_cast<Request*>(data);
    const ExclLockScope scope(Lock());
    request->error = error;
    request->line->bytesInFlight -= request->io.size;
    request->line->hasAnswered |= error == HTTP_SUCCESS;
    manager->answered.push_back(request);
    MXUser_BroadcastCondVar(manager->progress.get());
    ScheduleDelivery();
}

// Serves new requests and those that move after a failure. The local `line` keeps the connection
// alive through the call, even if the request is answered, completed and deleted before it
// returns.
void Send(Request* request) {
    const LinePtr line = ChooseLine(*request->file.server);
    LinePtr before;  // closes outside the lock, which its callbacks take
    {
        const ExclLockScope scope(Lock());
        before = std::exchange(request->line, line);
        // Counted before the read starts, since Answered may subtract the same size before
        // HttpIO_Read returns.
        line->bytesInFlight += request->io.size;
    }
    const KeptRequest& io = request->io;
    // The request may be gone when the call returns, unless it is refused.
    const HttpError error = HttpIO_Read(line->http, request->file.url, io.offset, request->data,
                                        io.size, Answered, request);
    if (error != HTTP_SUCCESS) {
        Log("AIOHTTP: %s: Couldn't queue async request for url = '%s', startOffset = %lu, "
            "numBytes = %lu : %s (%d).\n",
            "HttpAIOMgrQueueAsyncInt", request->file.url.c_str(), io.offset, io.size,
            Http_Err2String(error), int{error});
        // A refused read takes the usual way through `answered`, where DeliverAnswers may still
        // move it to the other line.
        Answered(request, 0, error);
    }
    const ExclLockScope scope(Lock());
    MXUser_BroadcastCondVar(manager->progress.get());  // threads that wait can serve the line now
}

void Complete(Request* request) {
    const KeptRequest& io = request->io;
    const bool success = request->error == HTTP_SUCCESS;
    if (success && request->bounce != nullptr) {
        IOV_ScatterFromBuffer(request->data, io.size, io.entries);
    }
    io.done(io.clientData, io.id, success ? io.size : 0, ErrorOfHttp(request->error));
    {
        const ExclLockScope scope(Lock());
        // The request leaves the list only after `done` has returned, because Wait, and Close
        // through it, take a listed request for unfinished. From here on the file may be gone, so
        // nothing below touches `request->file`.
        std::erase(manager->requests, request);
        MXUser_BroadcastCondVar(manager->progress.get());
    }
    // Outside the lock, since this may drop the last reference to a line and close it.
    delete request;
}

// Runs the completions of what is answered by now. True when there was anything.
bool DeliverAnswers() {
    size_t left;
    {
        const ExclLockScope scope(Lock());
        // The number is fixed at the start, so that completions that queue more reads can't keep
        // this loop going. With 3 answers at the start, a fourth that arrives meanwhile is left
        // for the next round.
        left = manager->answered.size();
    }
    bool any = false;
    for (; left > 0; left--) {
        Request* request;
        {
            const ExclLockScope scope(Lock());
            // Other threads take from the same list, so it can run dry before `left` does.
            if (manager->answered.empty()) {
                break;
            }
            request = manager->answered.front();
            manager->answered.pop_front();
            // Set in the same locked step that takes the request off the list, so that Wait
            // doesn't take it for one whose line still has to be drained.
            request->completer = VThread_CurID();
        }
        any = true;
        if (request->error != HTTP_SUCCESS) {
            Log("AIOHTTP: Failed to complete async request ioId = %lu, totalBytes = %lu, "
                "bytesProcessed = %lu : %s (%d).\n",
                request->number, request->io.size, uint64_t{0}, Http_Err2String(request->error),
                int{request->error});
            if (MayMove(*request->file.server, request->line, request->error)) {
                {
                    const ExclLockScope scope(Lock());
                    // The request is under way again: Wait must count it and drain its line, and
                    // must not take this thread for one that runs a completion.
                    request->completer = 0;
                }
                Send(request);
                continue;
            }
        }
        Complete(request);
    }
    return any;
}

// In the poll loop.
void Deliver(void*) {
    {
        const ExclLockScope scope(Lock());
        // Cleared first, so that an answer that arrives while completions run can schedule the
        // next delivery.
        manager->deliveryScheduled = false;
    }
    DeliverAnswers();
    const ExclLockScope scope(Lock());
    if (!manager->answered.empty()) {
        ScheduleDelivery();
    }
}

// Runs `ask` on a line, and on another one when the first breaks. Blocks.
template <typename Ask>
HttpError AskNow(HttpFile& file, Ask ask) {
    // Goes around only when MayMove has made sure that the failed line can't be chosen again. If
    // the last line fails, its own error is returned; later calls stop at the check below and
    // touch no connection.
    while (true) {
        {
            const ExclLockScope scope(Lock());
            if (file.server->failed) {
                return HTTP_DISCONNECTED;
            }
        }
        const LinePtr line = ChooseLine(*file.server);
        const HttpError error = ask(line->http);
        if (error == HTTP_SUCCESS || !MayMove(*file.server, line, error)) {
            return error;
        }
    }
}

// ---- The manager's calls ------------------------------------------------------------------------

// Takes a handle's place at the server that is the same. The manager's lock is held.
std::shared_ptr<Server> FindServer(const Server& wanted) {
    // The handle is counted under the same lock as the search, so that a Close on another thread
    // can't take the server out between finding and using it. Host names compare without regard to
    // case, options exactly.
    for (const std::shared_ptr<Server>& server : manager->servers) {
        if (server->port == wanted.port && server->isHTTPS == wanted.isHTTPS &&
            server->options == wanted.options && StrUtil_EqualsNoCase(server->host, wanted.host)) {
            server->handles++;
            return server;
        }
    }
    return nullptr;
}

AIOMgrError Open(const std::string& url, uint32_t, FileIOAction, AIOHandle** handle) {
    const auto parsed = HttpUtil_ParseHTTPURL(url);
    if (!parsed) {
        Log("AIOHTTP: Failed to parse url '%s'.\n", HttpUtil_HideLogin(url).c_str());
        return ErrorOfHttp(HTTP_INVALID);
    }
    // Serves as the key for FindServer, and becomes the server itself when none matches. The
    // options are the URL's fragment.
    const auto created =
        std::make_shared<Server>(Server{.host = parsed->host,
                                        .port = parsed->port,
                                        .isHTTPS = parsed->isHTTPS,
                                        .options = HttpURI_Parse(url).fragment.value_or("")});
    std::shared_ptr<Server> server;
    {
        const ExclLockScope scope(Lock());
        server = FindServer(*created);
    }
    if (server == nullptr) {
        LinePtr line;
        const AIOMgrError result = ErrorOfHttp(OpenLine(url, &line));
        if (result != AIOMGR_SUCCESS) {
            Log("AIOHTTP: Failed to open new connection to '%s' : %s (%lx).\n",
                created->host.c_str(), AIOMgr_Err2String(result), uint64_t{result});
            return result;
        }
        // OpenLine blocks, so it ran without the lock. If another thread has added the same server
        // meanwhile, `created` and its line end when the function returns, after the lock is
        // released, and the handle shares the other's lines.
        created->lines.push_back(std::move(line));
        const ExclLockScope scope(Lock());
        server = FindServer(*created);  // another thread may have been faster
        if (server == nullptr) {
            server = created;
            server->handles = 1;
            manager->servers.push_back(server);
        }
    }
    auto* const file = new HttpFile;
    file->url = url;
    file->server = std::move(server);
    *handle = file;
    return AIOMGR_SUCCESS;
}

// The ids are ignored: the wait is for all requests of the handle. The result tells whether there
// was something to wait for. DeliverAnswers takes answers as they come, so completions of other
// handles may run in here too.
bool Wait(AIOHandle* handle, std::span<const uint32_t>) {
    const VThreadID self = VThread_CurID();
    bool waited = false;
    while (true) {
        std::vector<LinePtr> lines;
        {
            // Completions that wait don't wait for each other.
            const ExclLockScope scope(Lock());
            const auto& requests = manager->requests;
            const bool inCompletion =
                std::any_of(requests.begin(), requests.end(),
                            [=](const Request* r) { return r->completer == self; });
            bool any = false;
            for (const Request* request : requests) {
                // If two threads each run a completion of this handle and both wait, each finds
                // its own request and the other's with `completer` set and skips them. On a thread
                // outside completions those count, so that `done` has returned when the wait ends.
                if (&request->file == handle && (request->completer == 0 || !inCompletion)) {
                    any = true;
                    if (request->line != nullptr && request->completer == 0) {
                        lines.push_back(request->line);
                    }
                }
            }
            if (!any) {
                return waited;
            }
        }
        waited = true;
        bool progress = DeliverAnswers();
        for (const LinePtr& line : lines) {
            progress = HttpIO_Drain(line->http) || progress;
        }
        if (!progress) {
            // The rest is in the hands of other threads, whose signal may have come already.
            const ExclLockScope scope(Lock());
            MXUser_TimedWaitCondVarExclLock(Lock(), manager->progress.get(), 10);
        }
    }
}

AIOMgrError Close(AIOHandle* handle) {
    // Requests refer to the file, so none may be left when it is deleted.
    Wait(handle, {});
    const std::unique_ptr<HttpFile> file(static_cast<HttpFile*>(handle));
    const ExclLockScope scope(Lock());
    if (--file->server->handles == 0) {  // the server ends with `file`, after the lock
        Log("AIOHTTP:Closing ServerHandle for '%s'\n", file->server->host.c_str());
        std::erase(manager->servers, file->server);
    }
    return AIOMGR_SUCCESS;
}

AIOMgrError Queue(AIOHandle* handle, const AIORequest& io) {
    auto& file = *static_cast<HttpFile*>(handle);
    if (io.write) {
        return AIOMgr_ErrorFromErrno(EPERM);
    }
    if (io.size == 0 || !Hold(io.entries, io.size)) {
        return AIOMgr_ErrorFromErrno(EINVAL);
    }
    // The connection fills one piece of memory. A read of 100 bytes into entries of 33 and 67
    // needs the bounce buffer, as 33 < 100; a first entry of 100 or more is used directly.
    const bool direct = io.entries[0].iov_len >= io.size;
    DirectBuffer bounce = direct ? nullptr : AllocateDirectBuffer(io.size);
    uint8_t* const data = direct ? static_cast<uint8_t*>(io.entries[0].iov_base) : bounce.get();

    // There are two ways to be synchronous. Without `done`, the result is the return value. In
    // forced sync mode `done` runs on this thread before Queue returns, and the caller still gets
    // AIOMGR_PENDING.
    if (io.done == nullptr || file.forceSync > 0) {
        const HttpError error = AskNow(file, [&](HttpIOConnection* http) {
            const HttpError result =
                HttpIO_Read(http, file.url, io.offset, data, io.size, nullptr, nullptr);
            if (result != HTTP_SUCCESS) {
                Log("AIOHTTP: %s: Sync request failed for url = '%s', startOffset = %lu, "
                    "numBytes = %lu : %s (%d).\n",
                    "HttpAIOMgrQueue", file.url.c_str(), io.offset, io.size,
                    Http_Err2String(result), int{result});
            }
            return result;
        });
        const bool success = error == HTTP_SUCCESS;
        if (success && !direct) {
            IOV_ScatterFromBuffer(data, io.size, io.entries);
        }
        if (io.done == nullptr) {
            return ErrorOfHttp(error);
        }
        io.done(io.clientData, io.id, success ? io.size : 0, ErrorOfHttp(error));
        return AIOMGR_PENDING;
    }

    Request* request = nullptr;
    {
        const ExclLockScope scope(Lock());
        // Checked and listed under one lock. For a lost server no request is made, and `done` runs
        // below, without the lock.
        if (!file.server->failed) {
            request = new Request{.file = file,
                                  .io = KeptRequest(io),
                                  .bounce = std::move(bounce),
                                  .data = data,
                                  .number = ++manager->lastNumber};
            manager->requests.push_back(request);
        }
    }
    if (request == nullptr) {
        io.done(io.clientData, io.id, 0, kServerFailed);
    } else {
        Send(request);
    }
    return AIOMGR_PENDING;
}

void ForceSyncMode(AIOHandle* handle, bool on) {
    // Counted up before the wait, so that requests queued from then on don't add to what it waits
    // for. After on, on, off the count is 1 and the mode still holds.
    static_cast<HttpFile*>(handle)->forceSync += on ? 1 : -1;
    if (on) {
        Wait(handle, {});
    }
}

AIOMgrError GetSize(AIOHandle* handle, uint64_t* size) {
    auto& file = *static_cast<HttpFile*>(handle);
    return ErrorOfHttp(AskNow(file, [&](HttpIOConnection* http) {
        const HttpError error = HttpIO_GetSize(http, file.url, size);
        if (error != HTTP_SUCCESS) {
            Log("AIOHTTP: Failed to get file size of '%s', %s (%d).\n", file.url.c_str(),
                Http_Err2String(error), int{error});
        }
        return error;
    }));
}

AIOMgrError GetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize) {
    if (logicalSize == nullptr && allocatedSize == nullptr) {
        return AIOMGR_SUCCESS;
    }
    uint64_t size = 0;
    const AIOMgrError result = GetSize(handle, &size);
    for (uint64_t* output : {logicalSize, allocatedSize}) {
        // One size serves both outputs; on failure neither is written.
        if (output != nullptr && result == AIOMGR_SUCCESS) {
            *output = size;
        }
    }
    return result;
}

// ---- Start and end ------------------------------------------------------------------------------

bool Init() {
    if (!HttpIO_Init()) {
        return false;
    }
    FileIO_OptionsInit();
    manager = std::make_unique<Manager>();
    return true;
}

void Exit() {
    // A callback left in the poll loop would run Deliver on a manager that is gone. The flag is
    // read without the lock, so no other thread may be using the manager by now.
    if (manager->deliveryScheduled) {
        Poll_CallbackRemove(PollMaskMain, 0, Deliver, nullptr, PollRTime);
    }
    manager.reset();
}

}  // namespace

// Calls that don't apply to web files return AIOMGR_UNSUPPORTED at once, and `ioctl` doesn't call
// its completion. A handle counts as asynchronous while no ForceSyncMode is on.
const AIOMgrInterface gHttpAIOMgr = {
    .name = "Http",
    .init = Init,
    .exit = Exit,
    .open = Open,
    .close = Close,
    .queue = Queue,
    .ioctl = [](AIOHandle*, uint64_t, void*, uint32_t, AIOMgrCompletionFn,
                void*) { return AIOMGR_UNSUPPORTED; },
    .wait = Wait,
    .getSize = GetSize,
    .truncate = [](AIOHandle*, uint64_t) { return AIOMGR_UNSUPPORTED; },
    .sync = [](AIOHandle*) { return AIOMGR_UNSUPPORTED; },
    .isAsync = [](AIOHandle* handle) { return static_cast<HttpFile*>(handle)->forceSync == 0; },
    .forceSyncMode = ForceSyncMode,
    .supportsFileSize = [](AIOHandle*, uint64_t) { return true; },
    .getAllocSize = GetAllocSize,
    .getAccessFlags =
        [](AIOHandle*, uint32_t* flags) {
            *flags = 0;
            return AIOMGR_SUCCESS;
        },
};
