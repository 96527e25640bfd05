// Overlapped reads and writes on one stream: started now, finished when the stream is ready.
//
// A stream is a non-blocking descriptor or a TLS socket. Each direction has at most one operation
// outstanding: OvlStream_Start tries it once, and where it would block remembers it for
// OvlStream_Continue, which is called when the poll loop reports the direction's descriptor ready.
// The buffer must live until then. A stream belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>

struct OvlStream;
struct SSLSock;

enum OvlResult : int32_t {
    OVL_DONE = 0,             // the count is stored
    OVL_PENDING = 1,          // the operation would block and has been remembered
    OVL_BUSY = 2,             // another operation is pending in that direction
    OVL_NOTHING_PENDING = 3,  //
    OVL_END_OF_STREAM = 4,    //
    OVL_NO_MEMORY = 5,        //
    OVL_INVALID = 6,          //
    OVL_SYSTEM_ERROR = 9,     // errno tells which
};

enum class OvlDirection : int { Read = 0, Write = 1 };

bool Ovl_Init();
void Ovl_Exit();

// The stream owns the descriptor or socket and closes it with OvlStream_Destroy.
OvlStream* OvlStream_Create(int fd);
OvlStream* OvlStream_Create(SSLSock* socket);
void OvlStream_Destroy(OvlStream* stream);

// The descriptor whose readiness the direction waits for.
int OvlStream_GetEvent(const OvlStream* stream, OvlDirection direction);
// The bytes that have come, encrypted or not; 0 when a read would meet the end or wait.
size_t OvlStream_CountReadable(const OvlStream* stream);

OvlResult OvlStream_Start(OvlStream* stream, OvlDirection direction, void* buffer, size_t length,
                          size_t* count);
OvlResult OvlStream_Continue(OvlStream* stream, OvlDirection direction, size_t* count);
