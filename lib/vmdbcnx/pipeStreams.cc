// Pipes over sockets: overlapped reads and writes behind two buffers.
#include "lib/vmdbcnx/pipeStreams.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/runtime/ovlStream.h"
#include "lib/vmdb/pipeBuf.h"

namespace {

constexpr size_t kReadBytes = 16 << 10;  // as much as a TLS record holds
// A wait watches one direction's descriptor. This is how long the other direction may go unserved
// meanwhile.
constexpr int kPollStepMs = 100;
constexpr uint64_t kNsPerMs = 1000 * 1000;

OvlDirection OvlOf(VmdbPipeDirection direction) {
    return direction == VmdbPipeDirection::Read ? OvlDirection::Read : OvlDirection::Write;
}

// Text is collected in one buffer until a flush ends the message, and received bytes gather in the
// other until a message is complete. Neither WriteStr nor ReadStr touches the stream; after a
// flush, the caller has to keep calling ProcessIO or BlockTimeout until the writer is idle.
class StreamPipe final : public VmdbPipe {
  public:
    // Takes over the stream and destroys it in the end.
    explicit StreamPipe(OvlStream* stream) : stream_(stream) {}
    ~StreamPipe() override { OvlStream_Destroy(stream_); }

    VmdbError WriteStr(std::string_view text) override {
        // A pending write still uses the bytes in the buffer, so nothing may be added until it's
        // done.
        if (!writerIdle_) {
            return VMDB_PIPE_WOULD_BLOCK;
        }
        return BreakOn(outgoing_.WriteStr(text));
    }

    VmdbError Flush() override {
        if (!writerIdle_) {
            return VMDB_PIPE_WOULD_BLOCK;
        }
        if (outgoing_.IsEmpty()) {
            return VMDB_SUCCESS;
        }
        // Once per message: what is left after this first attempt is continued by ProcessIO, which
        // doesn't come here. Success therefore doesn't mean that everything has been sent.
        outgoing_.EndMessage();
        return Write("Couldn't initiate write");
    }

    VmdbError ReadStr(std::string* text, size_t maxLength) override {
        return BreakOn(incoming_.ReadStr(text, maxLength));
    }

    // Success means that bytes have moved, VMDB_FALSE that none have. BlockTimeout relies on the
    // difference.
    VmdbError ProcessIO() override {
        const VmdbError read = PumpRead();
        VMDB_TRY(read);
        if (writerIdle_) {
            return read;
        }
        // A write that stays pending also returns success, so progress is judged by the size: 100
        // bytes before and 40 after is progress, 100 and 100 isn't.
        const size_t before = outgoing_.Pending().size();
        VMDB_TRY(Write("Couldn't complete write"));
        return outgoing_.Pending().size() != before ? VMDB_SUCCESS : read;
    }

    VmdbError BlockTimeout(VmdbPipeDirection direction, int64_t timeoutMs) override {
        const bool reading = direction == VmdbPipeDirection::Read;
        uint64_t lastProgressNs = Hostinfo_MonotonicTimeNS();
        while (reading ? !IsReadable() : !writerIdle_) {
            // Measured from the last progress in either direction, so a slow but steady transfer
            // may take far longer than the timeout. The product is unsigned: -1 becomes 2^64 -
            // 1000000 ns, which is never reached in practice.
            if (Hostinfo_MonotonicTimeNS() - lastProgressNs > timeoutMs * kNsPerMs) {
                return VMDB_TIMED_OUT;
            }
            pollfd watched{GetEvent(direction), static_cast<short>(reading ? POLLIN : POLLOUT), 0};
            // The result doesn't matter, as ProcessIO tries both directions in any case.
            poll(&watched, 1, kPollStepMs);
            const VmdbError moved = ProcessIO();
            VMDB_TRY(moved);
            if (moved == VMDB_SUCCESS) {
                lastProgressNs = Hostinfo_MonotonicTimeNS();
            }
        }
        return VMDB_SUCCESS;
    }

    void EndReading() override {
        shutdown(OvlStream_GetEvent(stream_, OvlDirection::Read), SHUT_RD);
        // Lets PumpRead stop when the stream has nothing left. Otherwise it would run into the end
        // of the stream and mark the pipe as broken.
        ended_ = true;
    }

    bool IsReadable() const override { return incoming_.IsReadable(); }
    bool IsWriterIdle() const override { return writerIdle_; }
    bool IsBroken() const override { return broken_; }
    int GetEvent(VmdbPipeDirection direction) const override {
        return OvlStream_GetEvent(stream_, OvlOf(direction));
    }

  private:
    VmdbError BreakOn(VmdbError result) {
        // These two leave the buffer usable, and the caller can try again. Any other failure is
        // final, since the flag is never cleared.
        broken_ |= result < 0 && result != VMDB_PIPE_WOULD_BLOCK && result != VMDB_BUFFER_TOO_SMALL;
        return result;
    }

    // Goes on with the operation that is pending in the direction, or else starts one.
    OvlResult Move(OvlDirection direction, void* buffer, size_t length, size_t* count) {
        // The buffer counts only when a new operation starts. A pending one goes on with the
        // buffer it was given, which has to stay in place until then.
        const OvlResult result = OvlStream_Continue(stream_, direction, count);
        return result == OVL_NOTHING_PENDING
                   ? OvlStream_Start(stream_, direction, buffer, length, count)
                   : result;
    }

    // Stops at a complete message, so that a peer that keeps sending gets its answers meanwhile.
    VmdbError PumpRead() {
        if (broken_) {
            return VMDB_PIPE_BROKEN;
        }
        VmdbError result = VMDB_FALSE;
        while (!IsReadable() && !(ended_ && OvlStream_CountReadable(stream_) == 0)) {
            size_t count;
            const OvlResult moved = Move(OvlDirection::Read, chunk_, sizeof chunk_, &count);
            if (moved == OVL_PENDING) {
                // Keeps the success of an earlier turn, if there was one.
                break;
            }
            if (moved != OVL_DONE) {
                return Fail(moved, VMDB_PIPE_READ_FAILED, "Couldn't read");
            }
            VMDB_TRY(BreakOn(incoming_.AddReceived({chunk_, count})));
            result = VMDB_SUCCESS;
        }
        return result;
    }

    VmdbError Write(const char* failure) {
        while (!outgoing_.IsEmpty()) {
            const std::string_view rest = outgoing_.Pending();
            size_t count;
            const OvlResult moved =
                Move(OvlDirection::Write, const_cast<char*>(rest.data()), rest.size(), &count);
            // Set even if the write finishes at once; the buffer must be empty before the writer
            // is idle again. Of 10 bytes with 4 written, the next turn offers the remaining 6.
            writerIdle_ = false;
            if (moved == OVL_PENDING) {
                return VMDB_SUCCESS;
            }
            if (moved != OVL_DONE) {
                return Fail(moved, VMDB_PIPE_WRITE_FAILED, failure);
            }
            outgoing_.Consume(count);
        }
        writerIdle_ = true;
        return VMDB_SUCCESS;
    }

    VmdbError Fail(OvlResult result, VmdbError error, const char* text) {
        // Saved first, because logging and reading may change it.
        const int number = errno;
        if (error == VMDB_PIPE_WRITE_FAILED) {
            // What the peer sent before it went away still counts.
            Log("%s: write failed, draining reads\n", "VmdbPipeStreamsOvlError");
            // Must come before the pipe is marked as broken, or PumpRead would refuse at once. It
            // can't lead back here a second time, as its own failures are read failures.
            static_cast<void>(PumpRead());
        }
        if (result == OVL_END_OF_STREAM) {
            Log("%s %s: OVL_STATUS_EOF (remote disconnect)\n", "VmdbPipeStreamsOvlError", text);
        } else if (result == OVL_SYSTEM_ERROR) {
            Log("%s %s: (%d) %s.\n", "VmdbPipeStreamsOvlError", text, number, strerror(number));
        }
        broken_ = true;
        return error;
    }

    OvlStream* const stream_;
    VmdbPipeBuf incoming_;
    VmdbPipeBuf outgoing_;
    bool writerIdle_ = true;
    bool broken_ = false;
    bool ended_ = false;  // nothing comes any more
    // A member and not a local array, because a pending read fills it after PumpRead has returned.
    char chunk_[kReadBytes];
};

}  // namespace

std::unique_ptr<VmdbPipe> VmdbPipeStreams_Create(int fd) {
    return std::make_unique<StreamPipe>(OvlStream_Create(fd));
}

std::unique_ptr<VmdbPipe> VmdbPipeStreams_Create(SSLSock* socket) {
    return std::make_unique<StreamPipe>(OvlStream_Create(socket));
}
