// Connections to web servers that stay open for many requests.
//
// Asynchronous reads don't wait for each other's answers, unless the server closes after each one.
// They are answered in their order: each calls back in the poll loop (main class), or inside Drain.
// All other requests block until they are answered; what was asked before is answered first, and
// calls back later. A connection that breaks is made again, up to `numRetries` times for a request,
// and what has no answer yet is sent again: servers may see a request more than once.
//
// A connection reaches one server, directly or through the proxy of HttpUtil_GetProxy; in plain
// HTTP a proxy reaches every server. Redirections aren't followed and answers in chunks not
// understood.
//
// TLS servers are verified. The fragment of their URLs may say how; it is never sent:
//
//     https://example.org/disk.iso#thumbprint=A9:4A:...&peerName=example.com&verify
//
// Threads: with a lock, every call takes it and every callback runs with it held; without one, the
// connection is used on the thread of the poll loop, or by one thread at a time that no callback of
// the poll loop can meet. Opening blocks, for some `timeoutMs` when nobody answers; connections
// that break are made again without holding up the poll loop.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lib/http/httpError.h"

struct HttpIOConnection;
struct MXUserRecLock;

// `bytes` is the whole count, or 0 on failure. The connection may be closed in here.
using HttpIODoneFn = void (*)(void* clientData, uint64_t bytes, HttpError result);

// Before any other call, which else return HTTP_NOT_INITIALIZED. Any thread, any number of times.
[[nodiscard]] bool HttpIO_Init();

// `numRetries` is 1 to 4. `lock` may be null. `trustedCAs` are PEM certificates that replace those
// which the host trusts. On success the connection is established and is the caller's.
HttpError HttpIO_Open(const std::string& url, int numRetries, int timeoutMs, MXUserRecLock* lock,
                      const std::optional<std::vector<std::string>>& trustedCAs,
                      HttpIOConnection** connection);
// One more to the server of a connection, with everything as there but the lock. Doesn't block: it
// is established for the first request.
HttpIOConnection* HttpIO_OpenAnother(HttpIOConnection* connection, MXUserRecLock* lock);
// Requests without an answer are dropped and don't call back.
HttpError HttpIO_Close(HttpIOConnection* connection);

// Blocks until every request is answered and has called back. False when there was none. A callback
// may close the connection, which ends the call.
bool HttpIO_Drain(HttpIOConnection* connection);

// Exactly these bytes of the file. With `done`, success means that it will be called; without, the
// call blocks. `buffer` must live until then.
HttpError HttpIO_Read(HttpIOConnection* connection, const std::string& url, uint64_t offset,
                      void* buffer, uint64_t count, HttpIODoneFn done, void* clientData);

HttpError HttpIO_GetSize(HttpIOConnection* connection, const std::string& url, uint64_t* size);
// The server's clock, as its "Date" header has it.
HttpError HttpIO_GetDate(HttpIOConnection* connection, const std::string& url, std::string* date);

// The answer's body goes to `buffer`, of which `count` is the size, then the used part. Both may be
// null.
HttpError HttpIO_Get(HttpIOConnection* connection, const std::string& url, void* buffer,
                     uint64_t* count);
HttpError HttpIO_Put(HttpIOConnection* connection, const std::string& url, const void* body,
                     size_t bodyLength, void* buffer, uint64_t* count);
HttpError HttpIO_Delete(HttpIOConnection* connection, const std::string& url, void* buffer,
                        uint64_t* count);
